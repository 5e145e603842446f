// Finds a finding's text again on the lines that a second engine read in its block.
import { characterBoxesOf } from '#main/ocr/pages/match-location.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import {
  boundingBoxOfBoxes,
  centreXOf,
  centreYOf,
  horizontalOverlapRatio,
} from '#shared/geometry/box-math.ts';
import type { Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { estimateCharRangeGeometry } from '#shared/geometry/char-ranges.ts';
import { withoutSpace } from '#shared/without-space.ts';

const SAME_COLUMN = 0.3;

/** In page units. */
export interface RecognizedLine {
  text: string;
  rect: Rect;
  charBoxes?: SourceCharBox[];
}

interface Letter extends TextSpan {
  line: RecognizedLine;
}

const comparable = (text: string) => withoutSpace(text.normalize('NFKC')).toUpperCase();

/**
 * One rectangle for each line that the text runs over. Of several occurrences, the nearest to `prior`. Nothing when
 * the lines have the text less often than `firstReading`: the misread one may be the one that is asked for.
 */
export function matchEntityOnOcrLines(
  text: string,
  lines: readonly RecognizedLine[],
  prior: Rect | undefined,
  { refuseColumnJoins = false, firstReading = '' } = {},
): Rect[] | undefined {
  const wanted = comparable(text);
  if (!wanted) return undefined;
  // In a table a cell goes on below itself, not in its neighbour.
  const readings = refuseColumnJoins
    ? lines.map((line, at) => columnFrom(line, lines.slice(at + 1)))
    : [lines];
  const hits = readings.flatMap((reading) => occurrences(wanted, reading));
  const places = new Set(hits.map((hit) => JSON.stringify(hit))).size;
  if (places < comparable(firstReading).split(wanted).length - 1) return undefined;
  if (!prior) return places === 1 ? hits[0] : undefined;
  const distance = ([first]: Rect[]) =>
    Math.hypot(centreXOf(first) - centreXOf(prior), centreYOf(first) - centreYOf(prior));
  return hits.sort((a, b) => distance(a) - distance(b))[0];
}

function columnFrom(first: RecognizedLine, later: readonly RecognizedLine[]): RecognizedLine[] {
  return [first, ...later.filter(({ rect }) => horizontalOverlapRatio(rect, first.rect) >= SAME_COLUMN)];
}

function occurrences(wanted: string, lines: readonly RecognizedLine[]): Rect[][] {
  let stream = '';
  const letters: Letter[] = [];
  for (const line of lines) {
    let start = 0;
    for (const character of line.text) {
      stream += comparable(character);
      while (letters.length < stream.length) letters.push({ line, start, end: start + character.length });
      start += character.length;
    }
  }
  const hits: Rect[][] = [];
  for (let at = stream.indexOf(wanted); at >= 0; at = stream.indexOf(wanted, at + 1)) {
    const spans = new Map<RecognizedLine, TextSpan>();
    for (const { line, start, end } of letters.slice(at, at + wanted.length)) {
      spans.set(line, { start: spans.get(line)?.start ?? start, end });
    }
    hits.push([...spans].map(([line, span]) => rectOf(line, span)));
  }
  return hits;
}

function rectOf(line: RecognizedLine, span: TextSpan): Rect {
  const exact = characterBoxesOf(line, span);
  if (exact?.length) return boundingBoxOfBoxes(exact);
  const { offset, width } = estimateCharRangeGeometry(line.text, span.start, span.end, line.rect.width);
  return { ...line.rect, x: line.rect.x + offset, width };
}
