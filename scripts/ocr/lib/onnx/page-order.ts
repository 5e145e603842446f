// Long images in slices, and the lines of an image in the order in which they are read.
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import { splitIntoColumns } from '#shared/geometry/text-columns.ts';
import { median } from '#shared/numbers.ts';
import type { TurnedLine } from './line-reading.ts';

const SLICED_ABOVE = 4000;
const SLICE_HEIGHT = 3000;
const OVERLAP = 80;

export function slicesOf(height: number): [top: number, bottom: number][] {
  if (height <= SLICED_ABOVE) return [[0, height]];
  return Array.from({ length: Math.ceil(height / SLICE_HEIGHT) }, (_, index) => [
    Math.max(0, index * SLICE_HEIGHT - OVERLAP),
    Math.min(height, (index + 1) * SLICE_HEIGHT),
  ]);
}

/** As seen by a reader who has turned the page back by this angle, in radians. */
function extentOf(line: OcrLine, angle = 0) {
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
export function joinSlices<Line extends OcrLine>(slices: readonly Line[][]): Line[] {
  const extents = slices.map((lines) => lines.map((line) => extentOf(line)));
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
  return slices.flat().filter((line) => !dropped.has(line));
}

/** The page is taken to lie as most of its characters do: on its side or head, and askew. */
export function quartersOfPage(lines: readonly TurnedLine[]): number {
  const votes = [0, 0, 0, 0];
  for (const { quarters, text } of lines) votes[quarters] += text.length;
  return votes.indexOf(Math.max(...votes));
}

function angleOfPage(lines: readonly TurnedLine[]): number {
  const turn = quartersOfPage(lines);
  const skews = lines.flatMap(({ bbox, text }) => {
    const [from, to] = [bbox[turn], bbox[(turn + 1) % 4]];
    const angle = Math.atan2(to[1] - from[1], to[0] - from[0]) - (turn * Math.PI) / 2;
    return Array<number>(text.length).fill(Math.asin(Math.sin(angle)));
  });
  return (turn * Math.PI) / 2 + (skews.length > 0 ? median(skews) : 0);
}

/** Rows are those of the page as it was written, so that a name which wraps stays in one piece. */
export function inReadingOrder(lines: readonly TurnedLine[]): OcrLine[] {
  const angle = angleOfPage(lines);
  const pieces = lines.map(({ quarters: _, ...line }) => {
    const extent = extentOf(line, angle);
    const { left, right, top, height } = extent;
    return { extent, text: line.text, rect: { x: left, y: top, width: right - left, height } };
  });
  return splitIntoColumns(pieces).flatMap((column) => rowByRow(column.map(({ extent }) => extent)));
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
