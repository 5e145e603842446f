// #接龙⏎请填一下名字⏎山外听雨⏎walnut⏎3. 大脸猫 2份: in a group chat everybody copies the list and adds a line with his nickname, which may
// be any word.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { fieldNamed } from './field-vocabulary.ts';

/** 成语接龙 goes on with words, 关于接龙报名工作的通知 with its sections, and 接龙镇 is a place; but 关于周六聚餐的接龙报名 asks for names. */
const HEADING =
  /^(?![^\n#]*(?:通知|方案|办法|须知|制度)[ \t]*$(?![\s\S]{0,80}[填写留][^\n]{0,8}(?:姓名|昵称))|[^\n]*(?:成[语語]|[诗詩][词詞句]|歌[词詞]|[单單][词詞]|[词詞][语語]|游[戏戲]|故事))[^\n]{0,60}接[龙龍](?![镇鎮乡鄉村街路桥橋])[^\n]{0,60}$/gm;
const ASKS_FOR_NAMES =
  /#\s?接[龙龍]|[报報]名|(?:[填写寫留][^\n]{0,8}|加上?)(?:名字|姓名|昵[称稱]|暱稱|[网網]名|群名|ID)/g;
const LONGEST_LEAD = 160;
/** 2份, +1, 3, 13812345678, （两大一小） */
const NOTE =
  '(?:[ \\t]*(?:[+＋x×*]\\s?\\d{1,3}|\\d{1,3}\\s?[份个箇個斤箱盒人位件套只張张瓶袋桶]|(?<=\\s)\\d{1,3}|1[3-9]\\d{9}|[（(][^()（）\\n]{1,12}[）)])){0,2}';
const ENTRY = new RegExp(
  `^[ \\t]*(?:(?<number>\\d{1,3})[.、．）)][ \\t]?)?(?<name>(?=\\S)(?=[^\\n]*\\p{L})[^\\s，。；;！!？?：:#][^\\n，。；;！!？?：:#]{0,23}?)${NOTE}[ \\t]*$`,
  'du',
);
/** 豆包妈妈, which the heading of a column may be called, too */
const RELATIVE = /.(?:妈妈?|爸爸?|奶奶|爷爷|外[婆公]|家长)$/;
/** 收货地址, but neither 豆包妈妈 nor 想去看海的人: longer names only end like labels. */
const LONGEST_LABEL = 5;
const isLabel = (name: string): boolean =>
  name.length <= LONGEST_LABEL && !RELATIVE.test(name) && fieldNamed(name) !== undefined;
const FEWEST = 3;

interface Line extends TextSpan {
  number?: string;
}

/** The names in the lines from `start` on, up to the first that holds something else */
function entriesFrom(text: string, start: number): Line[] {
  const entries: Line[] = [];
  let gaps = 0;
  for (let at = start; at < text.length; ) {
    const next = text.indexOf('\n', at);
    const end = next < 0 ? text.length : next;
    const line = text.slice(at, end);
    const found = ENTRY.exec(line);
    const name = found?.groups?.name ?? '';
    if (found && !isLabel(name)) {
      const [from, to] = found.indices!.groups!.name!;
      entries.push({ start: at + from, end: at + to, number: found.groups!.number });
      gaps = 0;
    } else if (line.trim() !== '' || (entries.length > 0 && ++gaps > 1)) break;
    at = end + 1;
  }
  return entries;
}

export function findSignedUp(text: string): TextSpan[] {
  if (!/接[龙龍]/.test(text)) return [];
  // Where each line says 接龙报名, the first list holds all others.
  let read = 0;
  return [...text.matchAll(HEADING)].flatMap(({ index }, at, headings) => {
    if (index < read) return [];
    // Below a short list the next one asks for names.
    const lines = text.slice(index, Math.min(index + LONGEST_LEAD, headings[at + 1]?.index ?? Infinity));
    const isShortList = lines.split('\n').length > FEWEST + 1;
    const lead = isShortList ? lines : text.slice(index, index + LONGEST_LEAD);
    const asks = [...lead.matchAll(ASKS_FOR_NAMES)].at(-1);
    if (!asks) return [];
    // The example or the first of a numbered list tells where it begins, and else the request.
    const first = /\n[ \t]*(?:例|1)[.、．）) ]/.exec(lead);
    const lineEnd = text.indexOf('\n', index + asks.index);
    const entries = lineEnd < 0 ? [] : entriesFrom(text, first ? index + first.index + 1 : lineEnd + 1);
    if (entries.length < FEWEST) return [];
    // But the last of them may be the heading of the next list.
    read = text.lastIndexOf('\n', entries.at(-1)!.start) + 1;
    return entries;
  });
}
