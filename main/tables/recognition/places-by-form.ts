// 纺织厂家属楼, 312国道旁, 柳沟工业区: places that have no door, and that the engine overlooks in what a table says of a flat or a
// workshop.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { wordsOf } from '#main/entities/dictionary.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import type { RecognitionChunk } from './recognition-chunks.ts';
import { tableMatch } from './table-match.ts';

const MAY_HOLD = /家属[楼院区]|[国省县]道|交[叉汇界会]|工业[园区集]/;

/** What stands before a place in a sentence or an offer */
const LEAD =
  /^.*(?:出售|出租|转让|[急求整合][售租购]|位于|坐落于?|地处|对面|附近|隔壁|旁边?|后面|[现还]?有|[在到距离的])(?=..)/u;
const HOUSING = /(\p{Script=Han}{2,14})家属[楼院区](?:\d{1,3}[号栋幢]楼?)?/gu;
/** 单位家属院, 教师家属楼, 我校家属院: every school has them. */
const ANY_HOUSING =
  /^(?:[我本该贵各某][校院厂局所矿]|教师|教?职工|员工|单位|学校|工厂|机关|干部|军人|老旧?|新|本|该|原|各|某|后|前)+$/u;
const NUMBERED_ROAD =
  /(?<![\d.])(?:[GSX]?\d{3}|[一二三四五六七八九〇零]{3})(?:国|省|县)道(?:旁边?|边|沿线|路口|附近|[东南西北]侧)/gu;
const ROAD = '(?:[路街道巷河江渠]|大[道街堤])';
const CROSSING = new RegExp(
  `(\\p{Script=Han}{1,16}${ROAD})(?:与|和|、|-)?\\p{Script=Han}{1,6}${ROAD}(?:交叉(?:路?口|处)|交汇(?:处|口)|交界处|交会处)`,
  'gu',
);
const INDUSTRY = /(\p{Script=Han}{2,10})工业(?:园区?|集中区|小?区)/gu;
const REGION = new RegExp(`^(?:(?:${REGION_NAMES.join('|')})[省市]?)+`);

/** 我市, which the dictionary takes apart */
const OWN_REGION = /^[我本该贵各某全][省市县区镇乡村]/;

/** 柳沟, but neither 现代 nor 附近 */
function isCalledSo(front: string): boolean {
  const words = wordsOf(front.replace(REGION, '').replace(OWN_REGION, '')).map(({ word }) => word);
  return words.some((word, index) => word.length === 1 && words[index + 1]?.length === 1);
}

/** Of a match whose first group is what the place is called by */
function placeIn({ 0: found, 1: front = '' }: RegExpExecArray, isNamed: (front: string) => boolean) {
  const lead = LEAD.exec(front)?.[0].length ?? 0;
  return front === '' || isNamed(front.slice(lead)) ? { lead, text: found.slice(lead) } : undefined;
}

const FORMS: readonly (readonly [RegExp, (front: string) => boolean])[] = [
  [HOUSING, (front) => front.length > 1 && !ANY_HOUSING.test(front)],
  [NUMBERED_ROAD, () => true],
  [CROSSING, (front) => front.length > 1],
  [INDUSTRY, isCalledSo],
];

/** Each with what `findings` know of the same place. */
export function placesByForm({ text, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
  const places = spans.flatMap(({ target, value, start }) =>
    target !== 'value' || !MAY_HOLD.test(value)
      ? []
      : FORMS.flatMap(([form, isNamed]) =>
          [...value.matchAll(form)].flatMap((found) => {
            const place = placeIn(found, isNamed);
            const from = start + found.index + (place?.lead ?? 0);
            return place ? [{ start: from, end: from + place.text.length }] : [];
          }),
        ),
  );
  if (places.length === 0) return [];
  const known = findings.flatMap(({ type, position }) => (type === 'address' ? [position] : []));
  return places.map((place) => {
    const met = [place, ...known.filter((position) => spansOverlap(position, place))];
    const position = {
      start: Math.min(...met.map(({ start }) => start)),
      end: Math.max(...met.map(({ end }) => end)),
    };
    return tableMatch('address', text.slice(position.start, position.end), position);
  });
}
