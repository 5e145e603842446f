// 在青州市云岭社区有两间民房, 位于8号楼301室房屋: the model and the address rules read on into the words that say what stands there.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { maskAddressByRegion } from '#shared/entities/type-masks.ts';

const HOUSE = '(?:平房|民房|瓦房|楼房|住房|房屋|房产|住宅|房子|门面房?)';
// 3幢住宅 tells which building it is.
const TAIL = new RegExp(
  `(?:[内里]?(?:现?有|的)?(?<!\\d)[一二两三四五六七八九十\\d]{1,3}[间套处][\\u4e00-\\u9fa5]{0,4}?${HOUSE}|` +
    `(?<=[\\d号室层楼栋幢座元户])的?${HOUSE}|\\s?[(（](?:详细|具体)?地[址点][)）])$`,
);
/** 云岭县安居镇人，农民, and (云岭路8号)6.3 of which the last digit numbers the next clause; 云岭路8号 31.25 of the next cell */
const OF_SENTENCE: readonly (readonly [RegExp, RegExp])[] = [
  [/(?<=[省市区县旗乡镇村])人$/, /^(?:[^\u4e00-\u9fa5]|$)/],
  [/(?:(?<=[)）号室楼层])\d{1,2}|\s\d{1,9})$/, /^[.．]\d/],
  [/(?<=[)）号室楼层])\d{1,2}[.．]\d{1,2}[\u4e00-\u9fa5]{2,}$/, /^/],
];
const SHORTEST = 3;

export function withoutHouse(match: PIIMatch, text: string): PIIMatch {
  const { type, original, position } = match;
  if (type !== 'address' || isForcedFinding(match)) return match;
  const behind = text.slice(position.end, position.end + 2);
  const ofSentence = OF_SENTENCE.find(([end, next]) => next.test(behind) && end.test(original))?.[0];
  const tail = (TAIL.exec(original) ?? ofSentence?.exec(original))?.[0].length ?? 0;
  const isWritten = text.slice(position.start, position.end) === original;
  if (tail === 0 || !isWritten || original.length - tail < SHORTEST) return match;
  const address = original.slice(0, -tail);
  return {
    ...match,
    original: address,
    masked: maskAddressByRegion(address),
    position: { start: position.start, end: position.end - tail },
  };
}
