// A hidden layer may lie over the print and still misread it, or belong to another page. Before it is trusted, a few
// of its words are read again, which takes a fraction of the time that reading the page would.
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { type PdfOcrLine, rotateOcrLinesToPage } from '#main/canonical/pdf/source-pages.ts';
import { arrangeTextRows } from '#main/canonical/pdf/text-rows.ts';
import { transformBoxFromRotatedToOriginal } from '#main/ocr/pages/ocr-items.ts';
import { turnSize } from '#main/pipelines/turned-back.ts';
import { boundingBoxOfBoxes, centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import type { PositionedText } from '#shared/geometry/text-columns.ts';
import { clamp } from '#shared/numbers.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import { readingTurnOf } from '../upright-pages.ts';
import { type GreyRegion, pixelsIn } from './grey-region.ts';
import { grownBy } from './hidden-layer.ts';

const SAMPLES = 4;
/** In line heights. */
const MAX_LENGTH = 14;
const MARGIN = 0.2;
/** Pixels of white around each strip. */
const GAP = 12;
/** Recognition itself gets one character of fifty wrong. */
const MAX_WRONG = 0.06;
/** The boxes of a layer tell only roughly how many of a row's characters a strip shows. */
const MIN_READ = 0.7;

interface Row extends PositionedText {
  pieces: PositionedText[];
}

interface Strip {
  /** What the layer says of the whole row; the strip may show a part of it. */
  row: string;
  expectedLength: number;
  isCut: { before: boolean; after: boolean };
  /** In pixels of the sample. */
  bottom: number;
}

export interface LayerSample extends Size {
  png: Uint8Array;
  strips: Strip[];
}

// Marks are small, and engines write them in different ways.
const lettersOf = (text: string): string => text.normalize('NFKC').replace(/[^\p{L}\p{N}]/gu, '');

const longestNumber = (text: string): number =>
  Math.max(0, ...(text.match(/\d+/g) ?? []).map((digits) => digits.length));

const bestOf = <T extends PositionedText>(items: readonly T[]): T =>
  items.reduce((best, item) => (longestNumber(item.text) > longestNumber(best.text) ? item : best));

function rowsOf(lines: readonly PdfOcrLine[]): Row[] {
  const rows: PositionedText[][] = [];
  const pieces = lines.map(({ text, bbox }) => ({ text, rect: bbox }));
  for (const { item, separator } of arrangeTextRows(pieces)) {
    if (rows.length === 0 || separator === '\n') rows.push([item]);
    else rows[rows.length - 1].push(item);
  }
  return rows.map((row) => ({
    pieces: row,
    text: row.map(({ text }) => text).join(''),
    rect: boundingBoxOfBoxes(row.map(({ rect }) => rect)),
  }));
}

/** From all over the page; numbers first, since a wrong digit hides a whole number from the rules. */
function chooseRows(rows: readonly Row[]): Row[] {
  const count = Math.min(SAMPLES, rows.length);
  const from = (index: number) => Math.floor((index * rows.length) / count);
  return Array.from({ length: count }, (_, index) => bestOf(rows.slice(from(index), from(index + 1))));
}

function windowIn({ pieces, rect }: Row): Rect {
  const { text, rect: piece } = bestOf(pieces);
  const [number = ''] = text.match(/\d+/g)?.sort((a, b) => b.length - a.length) ?? [];
  const middle = (text.indexOf(number) + number.length / 2) / Math.max(1, text.length);
  const width = Math.min(rect.width, MAX_LENGTH * rect.height);
  const x = clamp(piece.x + middle * piece.width - width / 2, rect.x, rightOf(rect) - width);
  return { ...rect, x, width };
}

function lettersWithin(window: Rect, pieces: readonly PositionedText[]): number {
  return pieces.reduce((sum, { text, rect }) => {
    const shown = Math.min(rightOf(rect), rightOf(window)) - Math.max(rect.x, window.x);
    return sum + lettersOf(text).length * clamp(shown / rect.width, 0, 1);
  }, 0);
}

/** Nothing when the layer has no words. */
export async function takeLayerSample(
  lines: readonly PdfOcrLine[],
  region: GreyRegion,
  structure: PdfPageStructure,
): Promise<LayerSample | undefined> {
  const turn = readingTurnOf(structure, []);
  const upright = turnSize(structure, turn);
  const uprightLines = rotateOcrLinesToPage(lines, (360 - turn) % 360, upright.width, upright.height);
  const rows = chooseRows(rowsOf(uprightLines).filter(({ text }) => lettersOf(text).length >= 2));
  const picture = { raw: { width: region.width, height: region.height, channels: 1 as const } };
  const strips: Strip[] = [];
  const pieces: { input: Buffer; left: number; top: number }[] = [];
  let [width, height] = [0, GAP];
  for (const row of rows) {
    const window = windowIn(row);
    const onPage = transformBoxFromRotatedToOriginal(window, turn, structure.width, structure.height);
    const pixels = pixelsIn(region, grownBy(onPage, MARGIN * window.height));
    if (pixels.width === 0 || pixels.height === 0) continue;
    const cut = imageLibrary(region.greys, picture).extract(pixels).rotate(turn).png();
    const { data, info } = await cut.toBuffer({ resolveWithObject: true });
    pieces.push({ input: data, left: GAP, top: height });
    width = Math.max(width, info.width + 2 * GAP);
    height += info.height + GAP;
    strips.push({
      row: lettersOf(row.text),
      expectedLength: lettersWithin(window, row.pieces),
      isCut: { before: window.x > row.rect.x, after: rightOf(window) < rightOf(row.rect) - 1 },
      bottom: height - GAP / 2,
    });
  }
  if (strips.length === 0) return undefined;
  const sheet = imageLibrary({ create: { width, height, channels: 3, background: 'white' } });
  return { png: await sheet.composite(pieces).png().toBuffer(), width, height, strips };
}

/** Whether the words that were read in the sample are those of the layer. */
export function confirmsLayer({ strips }: LayerSample, read: readonly PdfOcrLine[]): boolean {
  let wrong = 0;
  let all = 0;
  let top = 0;
  for (const { row, expectedLength, isCut, bottom } of strips) {
    const words = read
      .filter(({ bbox }) => centreYOf(bbox) >= top && centreYOf(bbox) < bottom)
      .sort((a, b) => a.bbox.x - b.bbox.x);
    top = bottom;
    // The cut may have gone through a character.
    const letters = lettersOf(words.map(({ text }) => text).join(''));
    const whole = letters.slice(isCut.before ? 1 : 0, letters.length - (isCut.after ? 1 : 0));
    const missing = Math.round(MIN_READ * expectedLength) - letters.length;
    wrong += Math.max(missing, differencesWithin(row, whole));
    all += Math.max(expectedLength, whole.length);
  }
  return wrong <= MAX_WRONG * all;
}

/** The fewest characters to add, drop or change before `part` stands somewhere in `text`. */
function differencesWithin(text: string, part: string): number {
  let costs = new Array<number>(text.length + 1).fill(0);
  for (const character of part) {
    const next = [costs[0] + 1];
    for (let at = 1; at <= text.length; at++) {
      const same = text[at - 1] === character ? 0 : 1;
      next.push(Math.min(costs[at - 1] + same, costs[at] + 1, next[at - 1] + 1));
    }
    costs = next;
  }
  return Math.min(...costs);
}
