import { boundsOfPoints, centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { SourceCharBox } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';

/** Longer than any number that somebody has. */
const JOINED = /\d{20,}/g;
/** Of the usual distance between two digits. */
const GAP = 1.2;

/** Recognition reads the numbers of neighbouring cells as one, of which no rule knows anything. */
export function partJoinedNumbers<Line extends { text: string; charBoxes?: SourceCharBox[] }>(
  line: Line,
): Line {
  const { text, charBoxes = [] } = line;
  if (charBoxes.map(({ char }) => char).join('') !== text || charBoxes.length !== text.length) return line;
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
  return { ...line, text: parted };
}
