// Repairs text that a script wrote or read in the wrong code page.
import { loadIconv } from '#main/base/late-packages.ts';
import { type OcrImageResult, ocrMetaOf } from '../ocr-result.ts';

/** What common Chinese words become when their UTF-8 is read as GBK. */
const GARBLED_TEXT_FRAGMENTS = (
  '锛 銆 紝 绛旓 闂\uFFFD 鐨 浜屽 鍎匡 閮\uFFFD 鑻辨 宀侊 鍦ㄦ 睍澶 村競 钃濆 ぉ灏 忓\uFFFD ﹁\uFFFD 讳功 鐢靛 瓙鍗 峰畻 涓嶄 綔涓 ' +
  '鸿瘉 妗堜 娇鐢 鎴戝 嚭鐢 熶簬 娌冲 崡鐪 攼娌 鍘胯 佸\uFFFD 惰\uFFFD 垵涓 姣曚 笟灏 辫緧 鍒戜 簨鎷 樼暀 浜嗐 绗\uFFFD 椤碉 鍏\uFFFD'
).split(' ');

const FRAGMENT = new RegExp(GARBLED_TEXT_FRAGMENTS.join('|'), 'g');
const UPPER_LATIN = /[\u00a1-\u00ff]/g;
const CHINESE = /[\u3400-\u9fff，。；：！？“”‘’]/g;
const REPLACEMENT = /\uFFFD/g;
/** GBK writes a Chinese character with two such letters, of which Frédéric has single ones. */
const UPPER_LATIN_PAIR = /[\u00a1-\u00ff]{2}/;
const BEYOND_LATIN = /[\u0100-\uffff]/;
/** Signs that real lines hold several of, as in "¥5×3" or "买买提·艾力·江". */
const EVERYDAY_SIGN = /[¥£§°±²³·×÷©®]/g;
const MIN_GAIN = 4;

const count = (text: string, pattern: RegExp) => text.match(pattern)?.length ?? 0;

function score(text: string): number {
  const faults = count(text, FRAGMENT) + count(text, REPLACEMENT);
  return 3 * count(text, CHINESE) - 2 * count(text, UPPER_LATIN) - 10 * faults;
}

/** Text that was read as Latin-1 holds nothing beyond it; converting such characters would destroy them. */
function looksLikeLatin1(text: string): boolean {
  const latin = count(text, UPPER_LATIN);
  return (
    UPPER_LATIN_PAIR.test(text) &&
    latin / text.length >= 0.2 &&
    !BEYOND_LATIN.test(text) &&
    count(text, EVERYDAY_SIGN) < latin
  );
}

export function repairGarbledOcrText(text: string): string {
  const candidates: string[] = [];
  if (looksLikeLatin1(text)) candidates.push(loadIconv().decode(Buffer.from(text, 'latin1'), 'gbk'));
  const fragments = count(text, FRAGMENT);
  if (fragments >= 2) {
    const candidate = loadIconv().encode(text, 'gbk').toString('utf8');
    const gone = fragments - count(candidate, FRAGMENT);
    if (gone >= 2 && count(candidate, REPLACEMENT) <= count(text, REPLACEMENT) + gone + 1) return candidate;
    candidates.push(candidate);
  }
  const [best] = candidates.sort((a, b) => score(b) - score(a));
  return best !== undefined && score(best) >= score(text) + MIN_GAIN ? best : text;
}

/** The same record when nothing needed repair. */
export function repairGarbledOcrResult(result: OcrImageResult): OcrImageResult {
  if (!result.success) return result;
  let changed = false;
  const repair = (text: string) => {
    const repaired = repairGarbledOcrText(text);
    changed ||= repaired !== text;
    return repaired;
  };
  const texts = result.texts.map((line) => ({
    ...line,
    text: repair(line.text),
    ...(line.charBoxes && { charBoxes: line.charBoxes.map((box) => ({ ...box, char: repair(box.char) })) }),
  }));
  if (!changed) return result;
  return { ...result, texts, meta: { ...result.meta, total_chars: ocrMetaOf(texts).total_chars } };
}

/** A console program on a Chinese Windows may answer in code page 936 whatever it is told. */
export function decodeOcrOutput(bytes: Buffer, platform = process.platform): string {
  const text = bytes.toString('utf8');
  return platform === 'win32' && text.includes('\uFFFD') ? loadIconv().decode(bytes, 'gbk') : text;
}
