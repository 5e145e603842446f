// The library reports the text of a page twice: as operators that draw it and as items with their positions.
// Here each item gets the role of the operators that draw it.

import { boundsOfPoints, intersectionArea } from '../geometry/box-math.ts';
import type { Rect } from '../geometry/boxes.ts';
import { compactText } from './compact-text.ts';
import { advancesOf } from './glyph-advances.ts';
import { applyTransform, multiplyPdfMatrices, type PdfMatrix, readTransform6 } from './page-geometry.ts';
import type { ImageBox, TextRun } from './text-runs.ts';

export interface PdfTextContentItem {
  str?: string;
  transform?: ArrayLike<number>;
  width?: number;
  height?: number;
  fontName?: string;
}

export interface PdfStructureItem {
  str: string;
  transform: PdfMatrix;
  width: number;
  height: number;
  /** For each character of visible text, how much of the width is its own. */
  advances?: number[];
  fontName: string;
  sourceId: string;
  /** The text object that draws the item, or -1. */
  textGroup: number;
  role: 'body' | 'hidden_ocr' | 'watermark' | 'unknown';
  angle: number;
}

export interface ItemRoles {
  items: PdfStructureItem[];
  /** True when some text could not be traced to operators that can be trusted. */
  hasUnmappedText: boolean;
  /** For each text object of a watermark, how many of its characters the items hold. */
  coveredCharacters: Map<number, number>;
}

const HIDING_SHARE = 0.9;
const ASCENT = 0.9;
const DESCENT = 0.1;

interface PlacedRun {
  run: TextRun;
  start: number;
  end: number;
}

export function assignItemRoles(input: {
  pageNumber: number;
  items: readonly PdfTextContentItem[];
  runs: readonly TextRun[];
  imageBoxes: readonly ImageBox[];
  toViewport: Readonly<PdfMatrix>;
}): ItemRoles {
  const { pageNumber, imageBoxes, toViewport } = input;
  const { text: runText, placed } = joinRuns(input.runs);
  const items: PdfStructureItem[] = [];
  const coveredCharacters = new Map<number, number>();
  let hasUnmappedText = false;
  let cursor = 0;
  let firstRun = 0;

  for (const source of input.items) {
    const text = typeof source.str === 'string' ? compactText(source.str) : '';
    if (typeof source.str !== 'string' || text === '') continue;

    const start = runText.indexOf(text, cursor);
    const end = start + text.length;
    const drawnBy: PlacedRun[] = [];
    if (start >= 0) {
      cursor = end;
      while (firstRun < placed.length && placed[firstRun].end <= start) firstRun++;
      for (let index = firstRun; index < placed.length && placed[index].start < end; index++) {
        drawnBy.push(placed[index]);
      }
    }

    const transform = readTransform6(source.transform);
    if (!transform) {
      hasUnmappedText = true;
      continue;
    }
    const item: PdfStructureItem = {
      str: source.str,
      transform,
      width: Number(source.width) || 0,
      height: Number(source.height) || 0,
      fontName: source.fontName === undefined ? '' : String(source.fontName),
      sourceId: `p${pageNumber}:item${items.length}`,
      textGroup: -1,
      role: 'unknown',
      angle: 0,
    };
    const first = drawnBy[0]?.run;
    if (first && drawnBy.every(({ run }) => run.role === first.role)) {
      item.role = first.role as PdfStructureItem['role'];
      item.angle = first.angle;
      item.textGroup = first.textObject;
      item.sourceId = `p${pageNumber}:op${first.operator}:item${items.length}`;
      if (item.role === 'body') {
        const steps = drawnBy.flatMap(({ run, start: from }) =>
          run.steps?.length === run.text.length ? run.steps.slice(Math.max(0, start - from), end - from) : [],
        );
        const fontSize = Math.hypot(transform[0], transform[1]);
        if (steps.length === text.length) item.advances = advancesOf(item.str, steps, fontSize, item.width);
      }
      if (item.role === 'watermark') {
        for (const { run, start: runStart, end: runEnd } of drawnBy) {
          const overlap = Math.min(end, runEnd) - Math.max(start, runStart);
          coveredCharacters.set(run.textObject, (coveredCharacters.get(run.textObject) ?? 0) + overlap);
        }
      }
      if (item.role === 'body' && isHidden(itemBox(item, toViewport), first.operator, imageBoxes)) {
        item.role = 'unknown';
      }
    }
    hasUnmappedText ||= item.role === 'unknown';
    items.push(item);
  }
  return { items, hasUnmappedText, coveredCharacters };
}

function joinRuns(runs: readonly TextRun[]): { text: string; placed: PlacedRun[] } {
  const placed: PlacedRun[] = [];
  let length = 0;
  for (const run of runs) {
    if (run.role === 'annotation' || run.text === '') continue;
    placed.push({ run, start: length, end: length + run.text.length });
    length += run.text.length;
  }
  return { text: placed.map(({ run }) => run.text).join(''), placed };
}

function itemBox(item: PdfStructureItem, toViewport: Readonly<PdfMatrix>): Rect {
  const [a, b, c, d, x, y] = multiplyPdfMatrices(toViewport, item.transform);
  const height = Math.max(1, Math.sqrt(c * c + d * d));
  const length = Math.max(0.001, Math.sqrt(a * a + b * b));
  // The item's own axes: along the baseline, and down from it.
  const upright: PdfMatrix = [a / length, b / length, -b / length, a / length, x, y];
  const box = boundsOfPoints([
    applyTransform(upright, 0, -ASCENT * height),
    applyTransform(upright, item.width, -ASCENT * height),
    applyTransform(upright, 0, DESCENT * height),
    applyTransform(upright, item.width, DESCENT * height),
  ]);
  return { ...box, width: Math.max(1, box.width), height: Math.max(1, box.height) };
}

/** True when a picture that is painted after the text lies over it. */
function isHidden(box: Rect, operator: number, imageBoxes: readonly ImageBox[]): boolean {
  const area = box.width * box.height;
  return imageBoxes.some(
    (image) => image.operator > operator && intersectionArea(image, box) >= HIDING_SHARE * area,
  );
}
