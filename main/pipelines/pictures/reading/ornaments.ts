// The meander around a certificate is read as well: 田 below 田 and 目, each a line of its own at the edge of the picture. Among the
// lines of the text such scraps are taken for names.
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import { boundsOfPoints, centreXOf } from '#shared/geometry/box-math.ts';

/** Of the picture's width. */
const EDGE = 0.08;
/** 沈岚 in the last column of a ledger stands at the edge again and again, too. */
const LONGEST_SCRAP = 1;
const FEWEST_SCRAPS = 6;
/** Print that stands upright in a margin is read with more, and hardly ever repeats a character. */
const DOUBTFUL = 0.6;
const REPEATED = 3;

/** The lines lie in a picture of that width. */
export function withoutOrnaments<Line extends Pick<OcrLine, 'text' | 'confidence' | 'bbox'>>(
  lines: readonly Line[],
  width: number,
): readonly Line[] {
  const scraps = lines.filter(({ text }) => text.trim().length <= LONGEST_SCRAP);
  if (scraps.length < FEWEST_SCRAPS) return lines;
  const placeOf = ({ bbox }: Line) => centreXOf(boundsOfPoints(bbox)) / width;
  const atSides = [
    scraps.filter((line) => placeOf(line) < EDGE),
    scraps.filter((line) => placeOf(line) > 1 - EDGE),
  ];
  const ornaments = new Set(atSides.filter(isOrnament).flat());
  return ornaments.size > 0 ? lines.filter((line) => !ornaments.has(line)) : lines;
}

function isOrnament(scraps: readonly Pick<OcrLine, 'text' | 'confidence'>[]): boolean {
  const isRepeated = (text: string) => scraps.filter((other) => other.text === text).length >= REPEATED;
  const doubtful = scraps.filter(({ text, confidence }) => confidence < DOUBTFUL || isRepeated(text));
  return scraps.length >= FEWEST_SCRAPS && 2 * doubtful.length > scraps.length;
}
