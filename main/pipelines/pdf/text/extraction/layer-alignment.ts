// A layer gives its characters the widths of its own font, which need not be that of the print. Half a digit beside a
// mask tells which one it is, so their places are corrected by the blanks between the printed characters.
import type { PdfOcrLine } from '#main/canonical/pdf/source-pages.ts';
import { boundsOfPoints, cornersOf } from '#shared/geometry/box-math.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { displayWeight, glyphBoxes } from '#shared/pdf/span-location.ts';
import { type GreyRegion, INK_BELOW, pixelsIn } from './grey-region.ts';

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

export function alignToPrint({ text, bbox, block }: LayerLine, region: GreyRegion): PdfOcrLine {
  const characters = [...text];
  const ink = inkAlong(block, region);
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
  const charBoxes = glyphBoxes({ ...block, advances }).map(({ char, bbox }) => {
    const { x, y, width, height } = boundsOfPoints(bbox);
    const [column, row] = isOnItsSide(block) ? [0, SLACK] : [SLACK, 0];
    const wider = { x: x - column, y: y - row, width: width + 2 * column, height: height + 2 * row };
    return { char, bbox: cornersOf(wider) };
  });
  return { text, bbox, charBoxes };
}

function isOnItsSide({ sourceDirection: [across, down] = [1, 0] }: PdfTextBlock): boolean {
  return Math.abs(down) > Math.abs(across);
}

/** The dark pixels of each column of a line, in the order in which it is read. */
function inkAlong(block: PdfTextBlock, region: GreyRegion): number[] {
  const { left, top, width, height } = pixelsIn(region, block);
  const turned = isOnItsSide(block);
  const ink = new Array<number>(turned ? height : width).fill(0);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (region.greys[(top + y) * region.width + left + x] < INK_BELOW) ink[turned ? y : x]++;
    }
  }
  const [across, down] = block.sourceDirection ?? [1, 0];
  return (turned ? down : across) < 0 ? ink.reverse() : ink;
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
