// The library reports the text of a page twice: as operators that draw it and as items with their positions.
// Here each item gets the role of the operators that draw it.

import { intersectionArea } from '../geometry/box-math.ts';
import type { Rect } from '../geometry/boxes.ts';
import { type DrawnText, type PlacedRun, partAtCellStarts } from './cell-starts.ts';
import { compactText } from './compact-text.ts';
import { advancesOf } from './glyph-advances.ts';
import type { InkHeight } from './ink-reach.ts';
import { boxOfLine, lineOfItem } from './item-line.ts';
import { IDENTITY_TRANSFORM, type PdfMatrix, readTransform6 } from './page-geometry.ts';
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
  /** For each character, how much of the line is its own. */
  advances?: number[];
  /** How much taller the tallest character is than the first; absent when none is. */
  growth?: number;
  isVertical?: boolean;
  /** However close it stands to the text before it. */
  startsCell?: boolean;
  /** As far as its glyphs were looked at. */
  ink?: InkHeight;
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

export function assignItemRoles(input: {
  pageNumber: number;
  items: readonly PdfTextContentItem[];
  runs: readonly TextRun[];
  imageBoxes: readonly ImageBox[];
  toViewport: Readonly<PdfMatrix>;
  styles: Readonly<Record<string, { vertical?: boolean }>>;
}): ItemRoles {
  const { pageNumber, imageBoxes, toViewport, styles } = input;
  const { text: runText, placed } = joinRuns(input.runs);
  const items: PdfStructureItem[] = [];
  const coveredCharacters = new Map<number, number>();
  let hasUnmappedText = false;
  const texts = drawnTextsOf(input.items, runText, placed);
  for (const { source, start, end, drawnBy, startsCell } of partAtCellStarts(texts, toViewport)) {
    if (drawnBy.length > 0 && drawnBy.every(({ run }) => run.isSwitchedOff)) continue;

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
    if (styles[item.fontName]?.vertical) item.isVertical = true;
    if (startsCell) item.startsCell = true;
    const first = drawnBy[0]?.run;
    if (first && drawnBy.every(({ run }) => run.role === first.role)) {
      item.role = first.role as PdfStructureItem['role'];
      item.angle = first.angle;
      item.textGroup = first.textObject;
      item.sourceId = `p${pageNumber}:op${first.operator}:item${items.length}`;
      measureItem(item, drawnBy, [start, end]);
      if (item.role === 'watermark') {
        for (const { run, start: runStart, end: runEnd } of drawnBy) {
          const overlap = Math.min(end, runEnd) - Math.max(start, runStart);
          coveredCharacters.set(run.textObject, (coveredCharacters.get(run.textObject) ?? 0) + overlap);
        }
      }
      if (item.role === 'body' && isHidden(boxOfItem(item, toViewport), first.operator, imageBoxes))
        item.role = 'unknown';
      if (item.role === 'body' || item.role === 'hidden_ocr') {
        item.str = visibleText(item, drawnBy, [start, end]);
        if (item.str.trim() === '') continue;
      }
    }
    hasUnmappedText ||= item.role === 'unknown';
    items.push(item);
  }
  return { items, hasUnmappedText, coveredCharacters };
}

function drawnTextsOf(
  items: readonly PdfTextContentItem[],
  runText: string,
  placed: readonly PlacedRun[],
): DrawnText<PdfTextContentItem>[] {
  const texts: DrawnText<PdfTextContentItem>[] = [];
  let cursor = 0;
  let firstRun = 0;
  for (const source of items) {
    const { str } = source;
    const text = typeof str === 'string' ? compactText(str) : '';
    if (typeof str !== 'string' || text === '') continue;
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
    texts.push({ source: { ...source, str }, start, end, drawnBy });
  }
  return texts;
}

/** On the page. */
export const boxOfItem = (item: PdfStructureItem, toViewport: Readonly<PdfMatrix>): Rect =>
  boxOfLine(lineOfItem(item, toViewport), ASCENT, DESCENT);

/** The library takes the scale of a piece's first character for all of it. */
function measureItem(
  item: PdfStructureItem,
  drawnBy: readonly PlacedRun[],
  [start, end]: [number, number],
): void {
  const tallest = Math.max(...drawnBy.map(({ run }) => run.fontHeight));
  const growth = tallest / drawnBy[0].run.fontHeight;
  if (growth > 1 && Number.isFinite(growth)) item.growth = growth;
  const places = drawnBy.flatMap(({ run, start: from }) =>
    run.places.length === run.text.length ? run.places.slice(Math.max(0, start - from), end - from) : [],
  );
  if (places.length !== end - start) return;
  item.advances = advancesOf(item.str, places, lineOfItem(item, IDENTITY_TRANSFORM));
  if (item.advances)
    item[item.isVertical ? 'height' : 'width'] = item.advances.reduce((sum, own) => sum + own, 0);
}

/** With a blank for each character that nobody can see. */
function visibleText(
  { str, advances }: PdfStructureItem,
  drawnBy: readonly PlacedRun[],
  [start, end]: [number, number],
): string {
  // Without advances, the same text may stand elsewhere too, and it isn't known which of them is hidden.
  if (!advances || !drawnBy.some(({ run }) => run.hidden)) return str;
  const hidden = drawnBy.flatMap(({ run, start: from }) => {
    const own = run.hidden ?? new Array<boolean>(run.text.length).fill(false);
    return own.slice(Math.max(0, start - from), end - from);
  });
  let next = 0;
  return Array.from(str, (character) => {
    const { length } = compactText(character);
    next += length;
    return length > 0 && hidden.slice(next - length, next).every(Boolean) ? ' ' : character;
  }).join('');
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

/** True when a picture that is painted after the text lies over it. */
function isHidden(box: Rect, operator: number, imageBoxes: readonly ImageBox[]): boolean {
  const area = box.width * box.height;
  return imageBoxes.some(
    (image) => image.operator > operator && intersectionArea(image, box) >= HIDING_SHARE * area,
  );
}
