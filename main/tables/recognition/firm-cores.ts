// 杭州岚舟贸易有限公司 stands under 供应商, and in a remark "岚舟还没开票": the middle of a firm's name is enough to know it by.
import { wordsOf } from '#main/entities/dictionary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGION_NAMES, REGIONS } from '#shared/entities/region-names.ts';
import { GOODS } from './header-fields.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { KeysByText } from './seed-presence.ts';
import { tableMatch } from './table-match.ts';

const ENDS = '公司|集团|企业|商行|速运|快[递运]|速递|物流|货运|大?(?:酒[店楼家]|饭店|餐厅|宾馆|食府)';
const FIRM = new RegExp(`(?:${ENDS})$`);
const NO_PART_OF_CORE = new RegExp(`[（(][^（）()]*[）)]|(?:股份|有限|责任|${ENDS})+$`, 'g');
/** 凤仪酒店-东门店 */
const BRANCH = /[-－–—].{1,10}店$/;
const REGION_BEFORE = new RegExp(`^(?:(?:${REGION_NAMES.join('|')})[省市区县]?)+`);
const PLACE = /[省市区县乡镇村路街]$/;
const PLACE_BEHIND = /^[省市区县乡镇村路街]/;
const ONE_CHARACTER = /^\p{Script=Han}$/u;
const [SHORTEST, LONGEST] = [2, 3];
const REACH = 4;

/** 岚舟 of 杭州岚舟贸易有限公司: the dictionary takes only what somebody has coined apart into single characters. */
function coreOf(name: string): string | undefined {
  const firm = name.replace(BRANCH, '');
  if (!FIRM.test(firm)) return undefined;
  const stem = firm.replace(NO_PART_OF_CORE, '').replace(REGION_BEFORE, '');
  const parts = wordsOf(stem);
  const words = parts.findIndex(({ word }) => !ONE_CHARACTER.test(word));
  const core = words < 0 ? stem : stem.slice(0, parts[words].index);
  const isCoined = core.length >= SHORTEST && core.length <= LONGEST;
  return isCoined && !PLACE.test(core) && !REGIONS.has(core) ? core : undefined;
}

/** The names of goods keep their brand, which their buyers know. */
const isAsked = ({ target, isGoods, field }: RecognitionSpan) =>
  target === 'value' && !isGoods && field !== GOODS && field !== '产品名称';

export class FirmCores {
  readonly #known = new Set<string>();
  readonly #keys = new KeysByText();

  learn(findings: readonly PIIMatch[]): void {
    for (const { type, original } of findings) {
      if (type !== 'org_name' || this.#known.has(original)) continue;
      this.#known.add(original);
      const core = coreOf(original.trim());
      if (!core || this.#known.has(core)) continue;
      this.#known.add(core);
      this.#keys.add(core, core);
    }
  }

  /** Those that `findings` leave readable. */
  placesIn({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    const present = this.#keys.presentIn(text);
    if (present.length === 0) return [];
    const taken = new Uint8Array(text.length);
    for (const { position } of findings) taken.fill(1, position.start, position.end);
    return present.flatMap((original) => {
      const places: PIIMatch[] = [];
      for (let start = text.indexOf(original); start >= 0; start = text.indexOf(original, start + 1)) {
        const position = { start, end: start + original.length };
        if (taken.subarray(start, position.end).includes(1)) continue;
        const span = spanAround(spans, position);
        if (!span || !isAsked(span) || PLACE_BEHIND.test(text.slice(position.end, span.end))) continue;
        if (isOfWords(text.slice(Math.max(span.start, start - REACH), position.end + REACH), original))
          continue;
        places.push(tableMatch('org_name', original, position));
      }
      return places;
    });
  }
}

/** 中通 in 其中通过: its characters belong to the words around it. */
function isOfWords(around: string, core: string): boolean {
  const from = around.indexOf(core);
  return wordsOf(around).some(
    ({ word, index }) => word.length > 1 && index < from + core.length && from < index + word.length,
  );
}
