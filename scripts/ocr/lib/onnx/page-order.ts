// Long images in slices, and the lines of an image in the order in which they are read.
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import { isPoorlyRead } from '#main/ocr/pages/poor-reading.ts';
import { holdsCentre, rightOf } from '#shared/geometry/box-math.ts';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import { partCrossing, skewOf } from '#shared/geometry/crossing-text.ts';
import { splitIntoColumns } from '#shared/geometry/text-columns.ts';
import { groupBy } from '#shared/group-by.ts';
import { median } from '#shared/numbers.ts';
import { worthOf } from './line-decoding.ts';
import type { InkRun } from './line-geometry.ts';
import type { TurnedLine } from './line-reading.ts';
import { sizeOfQuad } from './raster.ts';

const SLICED_ABOVE = 4000;
const SLICE_HEIGHT = 3000;
const OVERLAP = 80;
/** In radians. */
const SAME_ANGLE = 0.15;
/** The box of a character or two doesn't tell how they lie. */
const MIN_CHARACTERS = 3;
/** Where one writing crosses another, what is worth less and touches a line is a scrap of either. */
const LEGIBLE = 0.8;
/** Of a confidence below it, seals and ornaments leave many such readings, and dotted or pale print hardly any. */
const LEAST_CONFIDENCE = 0.5;
/** Characters that a surer reading lacks: a name has two. */
const FEWEST_LOST = 2;
const LONG_RATIO = 4;
/** Of the height of a line's box. */
const CHARACTER_SHARE = 0.7;

export function slicesOf(height: number): [top: number, bottom: number][] {
  if (height <= SLICED_ABOVE) return [[0, height]];
  return Array.from({ length: Math.ceil(height / SLICE_HEIGHT) }, (_, index) => [
    Math.max(0, index * SLICE_HEIGHT - OVERLAP),
    Math.min(height, (index + 1) * SLICE_HEIGHT),
  ]);
}

/** As seen by a reader who has turned the page back by this angle, in radians. */
function extentOf<Line extends OcrLine>(line: Line, angle = 0) {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const xs = line.bbox.map(([x, y]) => x * cos + y * sin);
  const ys = line.bbox.map(([x, y]) => y * cos - x * sin);
  const [top, bottom] = [Math.min(...ys), Math.max(...ys)];
  const height = Math.max(1, bottom - top);
  return {
    line,
    left: Math.min(...xs),
    right: Math.max(...xs),
    top,
    bottom,
    centre: (top + bottom) / 2,
    height,
  };
}

/**
 * A line that two slices saw is kept once, with the taller box. The same words at another place are another line:
 * dropping them would leave a name unmasked.
 */
export function joinSlices(slices: readonly TurnedLine[][]): TurnedLine[] {
  const extents = slices.map((lines, index) =>
    lines.filter((line) => !isRestOfCutLine(line, index, slices)).map((line) => extentOf(line)),
  );
  const dropped = new Set<OcrLine>();
  for (let index = 1; index < extents.length; index++) {
    for (const lower of extents[index]) {
      const twin = extents[index - 1].find(
        (upper) =>
          upper.line.text.trim() === lower.line.text.trim() &&
          Math.abs(upper.centre - lower.centre) < Math.max(upper.height, lower.height) / 2 &&
          upper.left < lower.right &&
          lower.left < upper.right,
      );
      if (twin) dropped.add(twin.height < lower.height ? twin.line : lower.line);
    }
  }
  return extents.flat().flatMap(({ line }) => (dropped.has(line) ? [] : line));
}

/** It reads as other words, which would part a number that wraps from its end. The slice beside it saw the whole line. */
function isRestOfCutLine(line: TurnedLine, index: number, slices: readonly TurnedLine[][]): boolean {
  const { top, bottom } = extentOf(line);
  const [start, end] = [index * SLICE_HEIGHT, (index + 1) * SLICE_HEIGHT];
  const { [index - 1]: above = [], [index + 1]: below = [] } = slices;
  return (
    (bottom < start &&
      above.some((whole) => extentOf(whole).top < start - OVERLAP && isPartOf(line, whole))) ||
    (top > end - OVERLAP && below.some((whole) => extentOf(whole).bottom > end && isPartOf(line, whole)))
  );
}

/** The longest boxes first, but before them those that lie straight: the longest may be a watermark's. */
export function byLength(boxes: readonly Point[][]): Point[][] {
  const sized = boxes.map((box) => {
    const { width, height } = sizeOfQuad(box);
    const [short, length] = [Math.min(width, height), Math.max(width, height)];
    const isStraight = length > LONG_RATIO * short && Math.abs(skewOf(angleOfSide(box, 0))) < SAME_ANGLE;
    return { box, length, isStraight };
  });
  return sized
    .sort((a, b) => Number(b.isStraight) - Number(a.isStraight) || b.length - a.length)
    .map(({ box }) => box);
}

/** The page is taken to lie as most of its characters do: on its side or head, and askew. */
export function quartersOfPage(lines: readonly TurnedLine[]): number {
  const votes = [0, 0, 0, 0];
  for (const { quarters, text } of lines) votes[quarters] += text.length;
  return votes.indexOf(Math.max(...votes));
}

/** How far the text is from lying straight when the page is held upright, in radians. */
export function skewOfPage(lines: readonly TurnedLine[], turn = quartersOfPage(lines)): number {
  const skews = lines.flatMap(({ bbox, text }) => {
    const angle = angleOfSide(bbox, turn) - (turn * Math.PI) / 2;
    return Array<number>(text.length).fill(Math.asin(Math.sin(angle)));
  });
  return skews.length > 0 ? median(skews) : 0;
}

function angleOfSide(box: readonly Point[], side: number): number {
  const [from, to] = [box[side], box[(side + 1) % 4]];
  return Math.atan2(to[1] - from[1], to[0] - from[0]);
}

/**
 * A line that was read twice is kept as it was read best. Another may cross it: a watermark runs over names.
 * @param isOverlaid Only then are there scraps of one writing in the other.
 */
export function joinReadings(readings: readonly TurnedLine[], isOverlaid: boolean): TurnedLine[] {
  const joined = joinAll(readings, isOverlaid);
  // On a blurred page every line is as unsure as a scrap.
  return isOverlaid && isPoorlyRead(joined) ? joinAll(readings, false) : joined;
}

function joinAll(readings: readonly TurnedLine[], isOverlaid: boolean): TurnedLine[] {
  const worth = ({ confidence, text }: OcrLine) => worthOf(confidence, text.length);
  const kept: TurnedLine[] = [];
  const dropped: TurnedLine[] = [];
  const read = readings.filter(({ confidence }) => !isOverlaid || confidence >= LEAST_CONFIDENCE);
  for (const line of read.sort((a, b) => worth(b) - worth(a))) {
    const isScrap = isOverlaid && worth(line) < LEGIBLE;
    const isPart = kept.some((longer) => (isScrap ? reaches(line, longer, 1) : isPartOf(line, longer)));
    (isPart ? dropped : kept).push(line);
  }
  return dropped.reduce(withFuller, kept);
}

/** 法定代表人 alone is read more surely than 法定代表人王小明 where the name is blurred, and the name would be lost. */
function withFuller(kept: TurnedLine[], line: TurnedLine): TurnedLine[] {
  const parts = kept.filter((part) => isPartOf(part, line));
  const length = parts.reduce((sum, { text }) => sum + text.length, 0);
  // Of a blurred value may be left a single wrong character. One character alone is found in a line by chance.
  const begins = ({ text }: OcrLine) =>
    text.length > 1 && line.text.includes(text.length > MIN_CHARACTERS ? text.slice(0, -1) : text);
  const isFuller = parts.length > 0 && line.text.length >= length + FEWEST_LOST && parts.every(begins);
  return isFuller ? [...kept.filter((part) => !parts.includes(part)), line] : kept;
}

function isPartOf(line: TurnedLine, longer: TurnedLine): boolean {
  const isAlike =
    Math.abs(Math.sin(angleOfSide(line.bbox, line.quarters) - angleOfSide(longer.bbox, longer.quarters))) <
      SAME_ANGLE ||
    (line.text.length < MIN_CHARACTERS && longer.text.includes(line.text));
  return isAlike && reaches(line, longer, 0);
}

/** @param share Of the line, around its middle: whether that stands in the row of the longer one, and meets it. */
function reaches(line: TurnedLine, longer: TurnedLine, share: number): boolean {
  const angle = angleOfSide(longer.bbox, longer.quarters);
  const [whole, part] = [extentOf(longer, angle), extentOf(line, angle)];
  const [middle, half] = [(part.left + part.right) / 2, (share * (part.right - part.left)) / 2];
  return (
    Math.abs(part.centre - whole.centre) < whole.height / 2 &&
    middle - half < whole.right &&
    middle + half > whole.left
  );
}

/** Rows are those of the page as it was written, so that a name which wraps stays in one piece. */
export function inReadingOrder(lines: readonly TurnedLine[]): OcrLine[] {
  const [level, crossing] = partCrossing(lines, ({ bbox, quarters, text }) =>
    text.length < MIN_CHARACTERS ? undefined : angleOfSide(bbox, quarters),
  );
  if (crossing.length > 0) return [...inReadingOrder(level), ...inReadingOrder(crossing)];
  const turn = quartersOfPage(lines);
  const angle = (turn * Math.PI) / 2 + skewOfPage(lines, turn);
  return partedAtGutters(lines, angle).flatMap((column) => {
    const pieces = column.map(({ quarters: _, runs: __, ...line }) => {
      const extent = extentOf(line, angle);
      const { left, right, top, height } = extent;
      return { extent, text: line.text, rect: { x: left, y: top, width: right - left, height } };
    });
    return splitIntoColumns(pieces).flatMap((part) => rowByRow(part.map(({ extent }) => extent)));
  });
}

/**
 * Columns that stand close together are found as one line, and a number that wraps would be torn in two. Lines are cut
 * only between columns: the blanks in a form or in a name stay. The boxes of columns end with their ink, so that whoever
 * orders the lines again finds the gutter too.
 */
function partedAtGutters(lines: readonly TurnedLine[], angle: number): TurnedLine[][] {
  const pieces = lines.flatMap((line) =>
    line.runs.map((run) => {
      const part = partOf(line, run);
      const { left, right, top, height } = extentOf(part, angle);
      const size = CHARACTER_SHARE * height;
      const rect = { x: left, y: top + (height - size) / 2, width: right - left, height: size };
      return { line, run, text: part.text, rect };
    }),
  );
  // The box of a line may reach into the column beside it, whose own line ends with that character.
  const isScrap = ({ line, text, rect }: (typeof pieces)[number]) =>
    text.length === 1 &&
    line.runs.length > 1 &&
    pieces.some(
      (other) => other.line !== line && holdsCentre(other.rect, rect) && endsWith(other.rect, rect),
    );
  const columns = splitIntoColumns(
    pieces.filter((piece) => !isScrap(piece)),
    { partsCells: false },
  );
  if (columns.length < 2) return [[...lines]];
  return columns.map((column) =>
    [...groupBy(column, ({ line }) => line)].map(([line, own]) => {
      const runs = own.map(({ run }) => run).sort((a, b) => a.first - b.first);
      const { end, to } = runs[runs.length - 1];
      return partOf(line, { ...runs[0], end, to });
    }),
  );
}

function endsWith(whole: Rect, end: Rect): boolean {
  const [left, right] = [whole.x - end.x, rightOf(whole) - rightOf(end)];
  return Math.min(Math.abs(left), Math.abs(right)) < end.height / 2;
}

function partOf(line: TurnedLine, run: InkRun): TurnedLine {
  const { quarters, bbox, charBoxes } = line;
  const [topLeft, topRight, bottomRight, bottomLeft] = [...bbox.slice(quarters), ...bbox.slice(0, quarters)];
  const between = ([x, y]: Point, [toX, toY]: Point, share: number): Point => [
    Math.round(x + (toX - x) * share),
    Math.round(y + (toY - y) * share),
  ];
  const corners = [
    between(topLeft, topRight, run.from),
    between(topLeft, topRight, run.to),
    between(bottomLeft, bottomRight, run.to),
    between(bottomLeft, bottomRight, run.from),
  ];
  return {
    ...line,
    text: [...line.text].slice(run.first, run.end).join(''),
    bbox: [...corners.slice(4 - quarters), ...corners.slice(0, 4 - quarters)],
    ...(charBoxes && { charBoxes: charBoxes.slice(run.first, run.end) }),
    runs: [run],
  };
}

function rowByRow(extents: ReturnType<typeof extentOf>[]): OcrLine[] {
  const rows: ReturnType<typeof extentOf>[][] = [];
  for (const item of extents.sort((a, b) => a.centre - b.centre || a.left - b.left)) {
    const row = rows.at(-1) ?? [];
    const centre = row.reduce((sum, member) => sum + member.centre, 0) / row.length;
    const height = Math.min(item.height, Math.max(...row.map((member) => member.height)));
    if (row.length > 0 && Math.abs(item.centre - centre) <= Math.max(2, 0.6 * height)) row.push(item);
    else rows.push([item]);
  }
  return rows.flatMap((row) =>
    row.sort((a, b) => a.left - b.left || a.centre - b.centre).map(({ line }) => line),
  );
}
