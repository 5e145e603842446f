// 61.5 and 408 15 below ￥18.70: recognition loses the sign or the point of a sum, or parts it by a blank. The column in which it stands
// still shows what it is, also where no rules make a table of it.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import { placesOf } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { centreXOf, centreYOf, holdsCentre, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { findingInColumn } from './headed-cells.ts';

/** 61.5, +84. 0, 51.704.36, 705. and 73 45; but neither 2031.05.07 nor 3.2.1 */
const TORN =
  /^[|+±¥￥-]{0,2}\s?(?!(?:19|20)\d\d\s?[.,，\s]\s?[01]?\d(?!\d))(?=.*[1-9])\d{1,3}(?:\s?[.,，]\s?\d{3}|\s\d{3})*(?:\s?[.,，]\s?\d{0,2}|\s\d{2})\|?$/;
/** A sum whose point is lost has as many digits as one beside it. */
const WITHOUT_POINT = /^\d{5,12}$/;
/** 温度计, 典藏版本 and 评价返现 have a price. */
const OTHER_QUANTITY =
  /率|天|量|时|里程|重|面积|分|比例|号|日期|码|次|人数|折|评价(?!返)|距离|温度(?!计)|(?:^|系统|软件|当前)版本|邮编/;
/** In heights of the line */
const SAME_EDGE = 0.6;
const MOST_DISTANCE = 4;

const digitsOf = (text: string): number => text.replace(/\D/g, '').length;

const isAcross = (a: Rect, b: Rect): boolean => rightOf(a) > b.x && a.x < rightOf(b);

function isInColumn(a: Rect, b: Rect): boolean {
  const apart = [b.x - a.x, rightOf(b) - rightOf(a), centreXOf(b) - centreXOf(a)].map(Math.abs);
  return Math.min(...apart) <= SAME_EDGE * Math.min(a.height, b.height);
}

/** The positions of the matches are in the text of the lines. */
export function withSumsInColumns(matches: readonly PIIMatch[], lines: readonly OcrTextLine[]): PIIMatch[] {
  const known = placesOf(matches);
  const amounts = placesOf(matches.filter(({ type }) => type === 'contract_amount'));
  const spanOf = ({ text, charOffsets: [from] }: OcrTextLine) => {
    const start = from + text.length - text.trimStart().length;
    return { start, end: start + text.trim().length };
  };
  const level = [...lines].sort((a, b) => a.bbox.y - b.bbox.y);
  const sums = new Set(
    level.filter((line) => /\d/.test(line.text) && amounts.firstContaining(spanOf(line)) !== undefined),
  );
  if (sums.size === 0) return [...matches];
  const added: PIIMatch[] = [];
  const look = (at: number, step: 1 | -1) => {
    const line = level[at];
    const { bbox } = line;
    const original = line.text.trim();
    const isTorn = TORN.test(original);
    if ((!isTorn && !WITHOUT_POINT.test(original)) || sums.has(line) || known.overlaps(spanOf(line))) return;
    let next = level[at + step];
    for (let to = at + step; next && !isAcross(next.bbox, bbox); to += step) next = level[to + step];
    if (!next || !sums.has(next) || !isInColumn(bbox, next.bbox)) return;
    if (Math.abs(centreYOf(next.bbox) - centreYOf(bbox)) > MOST_DISTANCE * bbox.height) return;
    if (!isTorn && !(/[.．]\d/.test(next.text) && digitsOf(next.text) === original.length)) return;
    const row = { x: 0, y: bbox.y, width: bbox.x, height: bbox.height };
    const before = level.filter((other) => other !== line && holdsCentre(row, other.bbox));
    if (OTHER_QUANTITY.test(before.sort((a, b) => b.bbox.x - a.bbox.x)[0]?.text ?? '')) return;
    sums.add(line);
    added.push(findingInColumn('contract_amount', original, spanOf(line)));
  };
  for (let at = 0; at < level.length; at++) look(at, -1);
  for (let at = level.length - 1; at >= 0; at--) look(at, 1);
  return [...matches, ...added];
}
