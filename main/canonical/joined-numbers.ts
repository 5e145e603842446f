import { boundsOfPoints, centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { SourceCharBox } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';

/** Longer than any number that somebody has. */
const JOINED = /\d{20,}/g;
/** Of the usual distance between two digits. */
const GAP = 1.2;

/** 20310413000408 and 2031.04.13 in one piece look like a credit code, but only a date has such points. */
const DATE_BEHIND =
  /(?<=(?:^|[^\w./=&%-])\d{6,20})(?=(?:19|20)\d\d([./-])(?:0?[1-9]|1[0-2])\1(?:0?[1-9]|[12]\d|3[01])(?!\d))/g;
/** 电话：13862745698 and 0202. A digit more may be misread, and belongs to the number. */
const BEHIND_PHONE = /(?<=(?:电话|手机)(?:号码?)?\s?[:：]?\s?1[3-9]\d{9})(?=\d{2,8}(?!\d))/g;

const partKnownNumbers = (text: string): string =>
  /\d{12}/.test(text) ? text.replace(DATE_BEHIND, ' ').replace(BEHIND_PHONE, ' ') : text;

/** Recognition reads the numbers of neighbouring cells as one, of which no rule knows anything. */
export function partJoinedNumbers<Line extends { text: string; charBoxes?: SourceCharBox[] }>(
  line: Line,
): Line {
  const { text, charBoxes = [] } = line;
  if (charBoxes.map(({ char }) => char).join('') !== text || charBoxes.length !== text.length)
    return { ...line, text: partKnownNumbers(text) };
  const centres = charBoxes.map(({ bbox }) => boundsOfPoints(bbox));
  const distance = (at: number) =>
    Math.hypot(
      centreXOf(centres[at]) - centreXOf(centres[at - 1]),
      centreYOf(centres[at]) - centreYOf(centres[at - 1]),
    );
  const parted = text.replace(JOINED, (digits, start: number) => {
    const distances = Array.from(digits, (_, at) => (at > 0 ? distance(start + at) : 0));
    const usual = median(distances.slice(1));
    return Array.from(digits, (digit, at) => (distances[at] > GAP * usual ? ` ${digit}` : digit)).join('');
  });
  return { ...line, text: partKnownNumbers(parted) };
}
