// A watermark says the same sentence again and again: 仅供云禾网站展示使用. Most of its marks are read in part, as 仅供云 or
// 展示使用, but any few characters of the sentence tell where its name stands.
import type { OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import { grownBy } from '#main/pipelines/pdf/text/extraction/hidden-layer.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import { partCrossing } from '#shared/geometry/crossing-text.ts';
import { matchBoxes } from '#shared/geometry/mask-geometry.ts';
import { median } from '#shared/numbers.ts';
import { preciseBoxesOf } from './line-boxes.ts';

const isName = ({ type }: PIIMatch): boolean => type === 'name_cn' || type === 'org_name';
/** 韦立群 13788001122: each has a place of its own in the sentence. */
export const MARKED_KINDS: readonly ((match: PIIMatch) => boolean)[] = [isName, (match) => !isName(match)];
/** In radians, against the lines of the page. Nobody tilts a photo for a watermark, so it may rise less than other crossing text. */
const LEAST_SLANT = 0.1;
/** They are compared with each other, all with all. */
const MOST_COMPARED = 60;
/** In pixels. No two marks are printed quite alike. */
const MARGIN = 2;
/** Characters of the sentence in a row of text, or half of a short one. */
const FEWEST_ALIKE = 3;
/** Once or twice, other words of the sentence may be taken for a name. */
const FEWEST_FOUND = 3;
/** What follows is a name, though its first character may be an everyday word: 仅供有云网站展示使用 */
const OPENING = /^.*[仅供限](?=.{0,3}$)/;

export interface WatermarkNames {
  /** The name in the mark that is read best. */
  match: PIIMatch;
  /** A box for each character covers less of the page than one around all. */
  boxes: readonly Rect[];
  /** Of the name, in characters. */
  length: number;
  /** Of the name in that mark. */
  centre: Point;
  /** Those that were read, in whole or in part. */
  marks: ReadMark[];
}

export interface ReadMark {
  line: OcrTextLine;
  /** Of the name, which may not have been read itself. */
  centre: Point;
  /** Characters of the sentence. */
  read: number;
}

interface Found {
  match: PIIMatch;
  line: OcrTextLine;
  /** In the line's text. */
  span: TextSpan;
}

interface Likeness {
  /** Of the other line's characters against those of the sentence. */
  shift: number;
  /** In the sentence. */
  same: number[];
}

/** Nothing unless several marks hold the same name, or the same number. */
export function findWatermarkNames(
  matches: readonly PIIMatch[],
  lines: readonly OcrTextLine[],
): WatermarkNames | undefined {
  const directionOf = ({ bbox: { polygon } }: OcrTextLine) =>
    polygon?.length === 4
      ? Math.atan2(polygon[1][1] - polygon[0][1], polygon[1][0] - polygon[0][0])
      : undefined;
  const [, crossing] = partCrossing(lines, directionOf, LEAST_SLANT);
  const compared = crossing.slice(0, MOST_COMPARED);
  const found = matches.flatMap((match) => foundIn(match, compared));
  if (found.length < FEWEST_FOUND) return undefined;
  const marksLike = ({ line }: Found, among: readonly OcrTextLine[]) =>
    among.flatMap((other) => {
      const likeness = likenessOf(line.text, other.text);
      return likeness ? { other, ...likeness } : [];
    });
  const [{ best }] = found
    .map((one) => ({ best: one, alike: alikeIn(marksLike(one, compared)) }))
    .sort((a, b) => b.alike - a.alike);
  const marks = marksLike(best, crossing);

  // Of a list that lies askew, the rows are alike, but not the names.
  const spans = found.flatMap(({ line, span }) => {
    const mark = marks.find(({ other }) => other === line);
    if (!mark) return [];
    const [start, end] = [span.start - mark.shift, span.end - mark.shift];
    const same = mark.same.filter((at) => at >= start && at < end);
    return 2 * same.length >= end - start ? { start, end } : [];
  });
  if (spans.length < FEWEST_FOUND) return undefined;
  const { text } = best.line;
  const [from, end] = [spans.map((span) => span.start), spans.map((span) => span.end)].map((ends) =>
    Math.min(text.length, Math.max(0, Math.round(median(ends)))),
  );
  const start = OPENING.exec(text.slice(0, from))?.[0].length ?? from;
  if (start >= end) return undefined;
  const name = Array.from({ length: end - start }, (_, at) => start + at);
  const centre = middleOf(best.line, name);
  return {
    match: best.match,
    boxes:
      preciseBoxesOf(best.line, { start, end })?.map((box) => grownBy(box, MARGIN)) ?? matchBoxes(best.match),
    length: name.length,
    centre,
    marks: marks.map(({ other, shift, same }) => {
      const [x, y] = middleOf(best.line, same);
      const [otherX, otherY] = middleOf(
        other,
        same.map((at) => at + shift),
      );
      return { line: other, centre: [centre[0] + otherX - x, centre[1] + otherY - y], read: same.length };
    }),
  };
}

function foundIn(match: PIIMatch, lines: readonly OcrTextLine[]): Found[] {
  const { start, end } = match.position;
  if (start >= end || matchBoxes(match).length === 0) return [];
  const line = lines.find(({ charOffsets: [from, to] }) => from <= start && end <= to);
  if (!line) return [];
  const [from] = line.charOffsets;
  return [{ match, line, span: { start: start - from, end: end - from } }];
}

/** Of a pale text some characters are misread or missing, now these and now those. */
function likenessOf(sentence: string, text: string): Likeness | undefined {
  let best: Likeness = { shift: 0, same: [] };
  for (let shift = 1 - sentence.length; shift < text.length; shift++) {
    const same: number[] = [];
    for (let at = Math.max(0, -shift); at < sentence.length && at + shift < text.length; at++) {
      if (sentence[at] === text[at + shift]) same.push(at);
    }
    if (same.length > best.same.length) best = { shift, same };
  }
  const { length } = best.same;
  return length >= FEWEST_ALIKE || 2 * length >= sentence.length ? best : undefined;
}

const alikeIn = (marks: readonly Likeness[]): number => marks.reduce((sum, { same }) => sum + same.length, 0);

function middleOf(line: OcrTextLine, characters: readonly number[]): Point {
  const places = characters.map((at) => placeOf(line, at));
  return [0, 1].map((axis) => places.reduce((sum, place) => sum + place[axis], 0) / places.length) as Point;
}

function placeOf({ text, charBoxes = [], bbox: { polygon = [] } }: OcrTextLine, at: number): Point {
  const isWhole = charBoxes.length === text.length;
  const [topLeft, topRight, bottomRight, bottomLeft] = isWhole ? charBoxes[at].bbox : polygon;
  const share = isWhole ? 0.5 : (at + 0.5) / text.length;
  const along = (axis: 0 | 1) =>
    ((topLeft[axis] + bottomLeft[axis]) * (1 - share) + (topRight[axis] + bottomRight[axis]) * share) / 2;
  return [along(0), along(1)];
}
