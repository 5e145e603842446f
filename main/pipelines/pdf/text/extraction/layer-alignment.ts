// A layer gives its characters the widths of its own font, which need not be that of the print. Half a digit beside a
// mask tells which one it is, so their places are corrected by the blanks between the printed characters. Nor has it their
// height, and the ink tells how far they reach.
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import { boundsOfPoints, unionRect } from '#shared/geometry/box-math.ts';
import type { Size } from '#shared/geometry/boxes.ts';
import { pointIn, type Strip, stretchOf } from '#shared/pdf/item-line.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { displayWeight, stripOf } from '#shared/pdf/span-location.ts';
import { type GreyRegion, INK_BELOW } from './grey-region.ts';

export interface LayerLine extends Pick<PdfOcrLine, 'text' | 'bbox'> {
  block: PdfTextBlock;
}

/** Of Latin letters and digits, in widths of a Chinese character. */
const LATIN_WIDTHS = Array.from({ length: 21 }, (_, step) => 0.44 + 0.01 * step);
/** What word processors leave between Chinese characters and the others, and the width of a blank. */
const SPACINGS = Array.from({ length: 8 }, (_, step) => 0.05 * step);
const IDEOGRAPH = /\p{Script=Han}/u;
const LATIN = /[0-9A-Za-z]/;
const MIN_BLANK = 0.25;
/** In points, on both sides of a character. */
const SLACK = 2;
/** Of the height of a line: how far beyond it its letters may stand. Those of a layer lie only roughly over the printed ones. */
export const LINE_MARGIN = 0.3;
/** In line heights, on both sides of a character: enough to tell its strokes from the blank between two lines. */
const AROUND = 2;
const BLANK_ROWS = 0.1;

/** The print under a line and around it, straightened. */
interface Print extends Size {
  /** 1 for ink, row by row. */
  ink: Uint8Array;
  /** Rows above the line, and as many below it. */
  margin: number;
  /** Pixels for a point. */
  scale: number;
}

export function alignToPrint({ text, bbox, block }: LayerLine, region: GreyRegion): PdfOcrLine {
  const characters = [...text];
  const strip = stripOf(block);
  const print = printUnder(strip, region);
  const ink = inkAlong(print);
  const inkAtEdges = (advances: readonly number[]) => {
    const total = advances.reduce((sum, advance) => sum + advance, 0);
    let passed = 0;
    return advances.slice(0, -1).reduce((sum, advance) => {
      passed += advance;
      return sum + (ink[Math.round((passed / total) * ink.length)] ?? 0);
    }, 0);
  };
  const layouts = [
    widthsOfLayer(characters, block.advances),
    ...LATIN_WIDTHS.flatMap((latin) => SPACINGS.map((spacing) => widthsInPrint(characters, latin, spacing))),
  ];
  const costs = layouts.map(inkAtEdges);
  const advances = layouts[costs.indexOf(Math.min(...costs))];
  const unit = strip.length / advances.reduce((sum, advance) => sum + advance, 0);
  let passed = 0;
  const charBoxes = characters.map((char, index) => {
    const from = passed;
    passed += advances[index] * unit;
    const { above, below } = inkBeside(print, from, passed);
    return {
      char,
      bbox: stretchOf(strip, from - SLACK, passed + SLACK, -above, strip.thickness + below),
    };
  });
  return { text, bbox: unionRect(bbox, boundsOfPoints(charBoxes.flatMap((box) => box.bbox))), charBoxes };
}

function printUnder(strip: Strip, region: GreyRegion): Print {
  const { scale, greys } = region;
  const [width, rows, margin] = [strip.length, strip.thickness, LINE_MARGIN * strip.thickness].map((length) =>
    Math.round(length * scale),
  );
  const height = rows + 2 * margin;
  const ink = new Uint8Array(width * height);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const place = pointIn(strip, (column + 0.5) / scale, (row + 0.5 - margin) / scale);
      const [x, y] = [Math.floor(place[0] * scale) - region.left, Math.floor(place[1] * scale) - region.top];
      const isInside = x >= 0 && x < region.width && y >= 0 && y < region.height;
      if (isInside && greys[y * region.width + x] < INK_BELOW) ink[row * width + column] = 1;
    }
  }
  return { ink, width, height, margin, scale };
}

/** The dark pixels of each column of a line. */
function inkAlong({ ink, width, height, margin }: Print): number[] {
  const columns = new Array<number>(width).fill(0);
  for (let row = margin; row < height - margin; row++) {
    for (let column = 0; column < width; column++) columns[column] += ink[row * width + column];
  }
  return columns;
}

/** How far the characters around a stretch stick out of their line, in points: up to the blank before the next one. */
function inkBeside(
  { ink, width, height, margin, scale }: Print,
  from: number,
  to: number,
): { above: number; below: number } {
  const around = AROUND * (height - 2 * margin);
  const [left, right] = [Math.max(0, from * scale - around), Math.min(width, to * scale + around)].map(
    Math.round,
  );
  const rows = Array.from({ length: height }, (_, row) => {
    let dark = 0;
    for (let column = left; column < right; column++) dark += ink[row * width + column];
    return dark;
  });
  // The line of a table that runs down beside the words.
  const least = Math.min(...rows);
  const blank = Math.ceil(BLANK_ROWS * (height - 2 * margin));
  const reach = (outwards: readonly number[]) => {
    let last = 0;
    for (let row = 0; row < outwards.length && row - last < blank; row++)
      if (outwards[row] > least) last = row + 1;
    // What is left of a stroke in the next row of pixels is paler.
    return last && (last + 1) / scale;
  };
  return { above: reach(rows.slice(0, margin).reverse()), below: reach(rows.slice(height - margin)) };
}

/** Many layers have a font with one width for all characters; only where each word begins and ends can be believed. */
function widthsOfLayer(characters: readonly string[], advances?: readonly number[]): number[] {
  if (advances?.length !== characters.length) return characters.map(displayWeight);
  const widths: number[] = [];
  for (let from = 0; from < advances.length; from = widths.length) {
    let end = from + 1;
    while (end < advances.length && Math.abs(advances[end] - advances[from]) < 0.01 * advances[from]) end++;
    const weights = characters.slice(from, end).map(displayWeight);
    const unit = (advances[from] * weights.length) / weights.reduce((sum, weight) => sum + weight, 0);
    widths.push(...weights.map((weight) => weight * unit));
  }
  return widths;
}

function widthsInPrint(characters: readonly string[], latin: number, spacing: number): number[] {
  return characters.map((character, index) => {
    if (character === ' ') return Math.max(spacing, MIN_BLANK);
    const next = characters[index + 1] ?? '';
    const isParted =
      (IDEOGRAPH.test(character) && LATIN.test(next)) || (LATIN.test(character) && IDEOGRAPH.test(next));
    return (displayWeight(character) === 2 ? 1 : latin) + (isParted ? spacing : 0);
  });
}
