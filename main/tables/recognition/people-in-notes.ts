// 1水利办邵, 青禾中心钱总（售楼）, 薛：QH2010 in a calendar, 正本寄江浩: whom a note names in passing, by less than a whole name.
import { placesOf } from '#main/engine/text/span-index.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGIONS } from '#shared/entities/region-names.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { isPersonsName } from './sheet-structure.ts';
import { SURNAMES } from './surname-columns.ts';
import { tableMatch } from './table-match.ts';

const ENDS = '(?=$|[\\s\\d，。；、,;）)])';
/** The 邵 of 1水利办邵 and 晚：邵; but 地下室梁 is a part of a building. */
const AT_OFFICE = new RegExp(
  `(?<=\\p{Script=Han}[办局科部处所委站院室队厂司]|[早中晚午白夜]班?[：:]\\s?)[${SURNAMES.replace('梁', '')}]${ENDS}`,
  'gu',
);
/** The 钱总 of 青禾中心钱总（售楼） */
const TITLED = new RegExp(
  `(?<=\\p{Script=Han}{2})[${SURNAMES}钱张黄林何周苏叶程戴曾秦][总工哥姐](?=$|[\\s，。；、,;（(）)])`,
  'gu',
);
/** 兵兵 alone in a cell */
const DOUBLED =
  /^\s*([兵军涛强鹏磊斌辉勇超凯浩杰晨娜婷芳玲莉萍燕霞敏娟艳倩丹莹琳萌佳欣雯薇蓉珊菲媛楠晶颖慧蕾])\1\s*$/;
/** 寄江浩 behind 找邵红; but in 找平层 nobody is sought. */
const SENT_TO = /(?<=[寄找])\p{Script=Han}{2,3}(?=$|[\s，。；、,;）)])/gu;

/** 薛：QH2010 or 薛： in a line of its own */
const BEFORE_COLON = /^[ \t]*\p{Script=Han}(?=[：:])/gmu;
/** What stands so in other lists: 注：手洗, 高：120, 问：… */
const LABELS =
  '注附问答男女共总计合高宽长重厚深收付进出借贷东南西北中上下左右前后早晚午日月年春夏秋冬甲乙丙丁';
const FEWEST_LINES = 3;

interface Place {
  name: string;
  start: number;
}

const placesIn = (text: string, pattern: RegExp): Place[] =>
  [...text.matchAll(pattern)].map(({ 0: found, index }) => {
    const name = found.trimStart();
    return { name, start: index + found.length - name.length };
  });

/** Where one of them is surely a surname, 辰： in as many cells is a colleague as well. */
function beforeColons(spans: readonly RecognitionSpan[]): Place[] {
  const found = spans.flatMap(({ target, value, start, isHeading }) =>
    target === 'value' && !isHeading && /[：:]/.test(value)
      ? placesIn(value, BEFORE_COLON).map((place) => ({ ...place, start: start + place.start }))
      : [],
  );
  const often = [...groupBy(found, ({ name }) => name)].filter(([, lines]) => lines.length >= FEWEST_LINES);
  if (!often.some(([name]) => SURNAMES.includes(name))) return [];
  return often.flatMap(([name, lines]) => (LABELS.includes(name) ? [] : lines));
}

/** What `findings` leave readable. */
export function peopleInNotes({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const withPeople = new Set(
    findings.flatMap(({ type, position }) => (type === 'name_cn' ? (spanAround(spans, position) ?? []) : [])),
  );
  const holdsOther = (span?: RecognitionSpan) => span !== undefined && withPeople.has(span);
  const isTitled = ({ name, start }: Place) =>
    // 奖金总, 上周总, 施工
    !isDictionaryWord(name) && !isDictionaryWord(text.slice(start - 1, start + 1));
  const isSentTo = ({ name, start }: Place) =>
    isPersonsName(name) &&
    matchSurname(name) !== undefined &&
    !REGIONS.has(name) &&
    wordsOf(name).every(({ word }) => word.length === 1) &&
    holdsOther(spanAround(spans, { start, end: start + name.length }));
  const places = [
    ...placesIn(text, AT_OFFICE),
    ...placesIn(text, TITLED).filter(isTitled),
    ...placesIn(text, SENT_TO).filter(isSentTo),
    ...beforeColons(spans),
    ...spans.flatMap(({ value, start }) =>
      DOUBLED.test(value) ? [{ name: value.trim(), start: start + value.search(/\S/) }] : [],
    ),
  ];
  const taken = placesOf(findings);
  return places.flatMap(({ name: original, start }) => {
    const position = { start, end: start + original.length };
    const span = spanAround(spans, position);
    if (taken.overlaps(position) || span?.target !== 'value' || span.isHeading || span.isGoods) return [];
    return [tableMatch('name_cn', original, position)];
  });
}
