// The text of recognised page images: lines in reading order, a page text made of them, and the text that
// detection reads, with a map back.

import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isWrappedEmail } from '#main/entities/fields/wrapped-email.ts';
import { boundingBoxOfBoxes, boundsOfPoints, centreYOf, isValidRect } from '#shared/geometry/box-math.ts';
import type { Point, Rect, SourceCharBox } from '#shared/geometry/boxes.ts';
import { type SpeltText, uprightColumns } from '#shared/geometry/upright-text.ts';
import { groupBy } from '#shared/group-by.ts';
import type { VectorTableCell } from '#shared/pdf/source-page.ts';
import { canGoOn, isSplitLabel, opensLicenceField, opensMessage, runUpTo } from './line-joints.ts';
import { normalizeOcrDetectionText, shouldDropOcrWhitespace } from './ocr-whitespace.ts';
import { arrangeTextRows } from './pdf/text-rows.ts';

export interface OcrTextItem {
  text: string;
  confidence: number;
  bbox: Point[];
  charBoxes?: SourceCharBox[];
  /** Of a ruled table in the picture. */
  cell?: VectorTableCell;
}

/** The fields of an OCR result of one image that are read here. */
interface OcrTextSource {
  success: boolean;
  texts?: OcrTextItem[];
}

interface OcrLineBox extends Rect {
  coordinateType: 'canvas';
  polygon?: Point[];
}

export interface OcrTextLine {
  text: string;
  lineIndex: number;
  bbox: OcrLineBox;
  confidence: number;
  /** [start, end) in the page's fullText. */
  charOffsets: [number, number];
  charBoxes?: SourceCharBox[];
  vectorTableCell?: VectorTableCell;
  normalizedText: string;
  /** [start, end) in the page's normalizedText. */
  normalizedCharOffsets: [number, number];
  /** For each character of normalizedText, its offset in the line's text. */
  offsetMap: number[];
}

export interface OcrTextPage {
  /** Position of the page's result in the input; failed results count. */
  pageIndex: number;
  fullText: string;
  normalizedText: string;
  /** For each character of normalizedText, its offset in fullText. */
  offsetMap: number[];
  lines: OcrTextLine[];
  bbox?: { width: number; height: number; scaleX?: number; scaleY?: number };
}

export interface OcrTextDocument {
  fileId: string;
  version: string;
  source: 'ocr';
  pages: OcrTextPage[];
  meta: {
    totalPages: number;
    totalChars: number;
    avgConfidence: number;
    extractedAt: string;
    ocrModel: string;
  };
}

interface OcrTextSummary {
  totalPages: number;
  totalLines: number;
  totalChars: number;
  avgConfidence: number;
  avgCharsPerPage: number;
  avgLinesPerPage: number;
}

const VERSION = '1.0.0';
const OCR_MODEL = 'PaddleOCR-3.3.2';

const NO_BOX: Rect = { x: 0, y: 0, width: 0, height: 0 };
const MIN_ROW_TOLERANCE = 2;
const ROW_TOLERANCE = 0.6;
// A line continues the one above when the gap, in line heights, lies in this range.
const MIN_CONTINUED_GAP = -0.3;
const MAX_CONTINUED_GAP = 0.8;
// 法定代表人： opens a field of its own.
const FIELD_LABEL = /^[\u3400-\u9FFFA-Za-z][\u3400-\u9FFFA-Za-z0-9 ()（）_-]{0,31}[：:]/;
// 3 违约责任, 第三条 违约责任
const NUMBERED_HEADING = /^(?:[0-9]{1,2} *|第[一二三四五六七八九十]{1,3}[条章] )[\u3400-\u9FFF]{2,16}$/;

function isFinitePoint(point: unknown): point is Point {
  return Array.isArray(point) && Number.isFinite(point[0]) && Number.isFinite(point[1]);
}

interface ReadingPlace<T> {
  item: T;
  /** On the page held upright; not valid for an item without a box. */
  rect: Rect;
  /** Between it and the text before, where the cells of a table tell. */
  separator?: string;
}

interface Piece<T> extends SpeltText {
  source: T;
  cell?: VectorTableCell;
}

/** Among the lines of the page, a table has the place of a tall one. */
interface Table<T> extends SpeltText {
  members: Piece<T>[];
}

function inRows<T>(column: ReadingPlace<T>[]): ReadingPlace<T>[] {
  const rows: { members: ReadingPlace<T>[]; centreSum: number; tallest: number }[] = [];
  for (const place of column.sort((a, b) => centreYOf(a.rect) - centreYOf(b.rect) || a.rect.x - b.rect.x)) {
    const row = rows.at(-1);
    const [centre, height] = [centreYOf(place.rect), Math.max(1, place.rect.height)];
    const tolerance = Math.max(MIN_ROW_TOLERANCE, ROW_TOLERANCE * Math.min(row?.tallest ?? 0, height));
    if (row && Math.abs(centre - row.centreSum / row.members.length) <= tolerance) {
      row.members.push(place);
      row.centreSum += centre;
      row.tallest = Math.max(row.tallest, height);
    } else {
      rows.push({ members: [place], centreSum: centre, tallest: height });
    }
  }
  return rows.flatMap(({ members }) => members.sort((a, b) => a.rect.x - b.rect.x));
}

/** Items without a box come last. */
function readingPlaces<T extends Partial<OcrTextItem>>(items: readonly T[]): ReadingPlace<T>[] {
  const pieces = items.map((source): Piece<T> => {
    const points = Array.isArray(source.bbox) ? source.bbox.filter(isFinitePoint) : [];
    const rect = points.length > 0 ? boundsOfPoints(points) : NO_BOX;
    const characters = source.charBoxes?.map(({ bbox }) => bbox);
    return { source, text: source.text ?? '', rect, characters, cell: source.cell };
  });
  const placed = pieces.filter(({ rect }) => rect !== NO_BOX);
  const tables = groupBy(
    placed.filter(({ cell }) => cell),
    ({ cell }) => cell!.tableId,
  );
  const onPage: (Piece<T> | Table<T>)[] = placed.filter(({ cell }) => !cell);
  for (const members of tables.values()) {
    onPage.push({ text: '', rect: boundingBoxOfBoxes(members.map(({ rect }) => rect)), members });
  }
  return [
    ...uprightColumns(onPage)
      .flatMap(inRows)
      .flatMap(({ item, rect }) => ('members' in item ? placesInTable(item) : { item: item.source, rect })),
    ...pieces.filter(({ rect }) => rect === NO_BOX).map(({ source, rect }) => ({ item: source, rect })),
  ];
}

/** Cell by cell: read across the page, the lines of a narrow cell would lie among those of its neighbours. */
function placesInTable<T>({ members }: Table<T>): ReadingPlace<T>[] {
  return Array.from(arrangeTextRows(members), ({ item, separator }, index) => ({
    item: item.source,
    rect: item.rect,
    separator: index === 0 ? '\n' : separator,
  }));
}

function sortOcrTextItemsReadingOrder<T extends Partial<OcrTextItem>>(items: readonly T[]): T[] {
  return readingPlaces(items).map(({ item }) => item);
}

function lineBox(points: Point[] | undefined): OcrLineBox {
  if (Array.isArray(points) && points.length > 0 && points.every(isFinitePoint)) {
    const bounds = boundsOfPoints(points);
    if (bounds.width > 0 && bounds.height > 0) {
      return { ...bounds, coordinateType: 'canvas', polygon: points };
    }
  }
  return { x: 0, y: 0, width: 0, height: 0, coordinateType: 'canvas' };
}

type PlacedText = Pick<OcrTextItem, 'text' | 'cell'> & { rect: Rect; separator?: string };

/** @param run What stands in the row of `line` up to its end. */
function separatorAfter(line: PlacedText, [next, below]: readonly PlacedText[], run: Rect): string {
  if (next?.separator !== undefined) return next.separator;
  const box = line.rect;
  if (!next || line.cell || !isValidRect(box) || !isValidRect(next.rect)) return '\n';
  if (isWrappedEmail(line, next) || isSplitLabel(line, next)) return '';
  const gap = next.rect.y - (box.y + box.height);
  const height = Math.max(box.height, next.rect.height, 1);
  if (gap >= MAX_CONTINUED_GAP * height || gap < MIN_CONTINUED_GAP * height) return '\n';
  const opening = next.text.trim();
  if (opensMessage(line.text) || opensMessage(opening, below?.text)) return '\n';
  if (opensLicenceField(opening) || !canGoOn(run, next.rect)) return '\n';
  return FIELD_LABEL.test(opening) || NUMBERED_HEADING.test(opening) ? '\n' : ' ';
}

function buildPage(pageIndex: number, items: OcrTextItem[]): OcrTextPage {
  const read = readingPlaces(items).map(({ item, ...place }) => ({
    ...item,
    ...place,
    bbox: lineBox(item.bbox),
  }));
  const pieces: string[] = [];
  const starts: number[] = [];
  const cellEnds = new Set<number>();
  let cursor = 0;
  let run: Rect | undefined;
  for (const [index, line] of read.entries()) {
    starts.push(cursor);
    run = runUpTo(run, line.rect);
    const separator = separatorAfter(line, read.slice(index + 1, index + 3), run);
    pieces.push(line.text, separator);
    // 1204房 13862745698: joined, the address would take in a part of the number.
    if (line.cell && line.cell !== read[index + 1]?.cell) cellEnds.add(cursor + line.text.length);
    cursor += line.text.length + separator.length;
  }
  const fullText = pieces.join('').trimEnd();
  const { text: normalizedText, offsetMap } = normalizeOcrDetectionText(fullText, cellEnds);

  let normalizedCursor = 0;
  const lines = read.map((line, lineIndex): OcrTextLine => {
    const start = starts[lineIndex];
    const end = start + line.text.length;
    while (offsetMap[normalizedCursor] < start) normalizedCursor++;
    const from = normalizedCursor;
    while (offsetMap[normalizedCursor] < end) normalizedCursor++;
    const found = normalizedCursor > from;
    return {
      text: line.text,
      lineIndex,
      bbox: line.bbox,
      confidence: line.confidence,
      charOffsets: [start, end],
      ...(line.charBoxes?.length && {
        charBoxes: line.charBoxes.map(({ char, bbox }) => ({ char, bbox })),
      }),
      ...(line.cell && { vectorTableCell: line.cell }),
      normalizedText: normalizedText.slice(from, normalizedCursor),
      normalizedCharOffsets: found ? [from, normalizedCursor] : [0, 0],
      offsetMap: offsetMap.slice(from, normalizedCursor).map((offset) => offset - start),
    };
  });

  const boxes = lines.map((line) => line.bbox).filter(isValidRect);
  return {
    pageIndex,
    fullText,
    normalizedText,
    offsetMap,
    lines,
    ...(boxes.length > 0 && {
      bbox: {
        width: boxes.reduce((edge, box) => Math.max(edge, box.x + box.width), 0),
        height: boxes.reduce((edge, box) => Math.max(edge, box.y + box.height), 0),
      },
    }),
  };
}

function fromOCR(results: readonly OcrTextSource[], fileId: string): OcrTextDocument {
  const pages = results.flatMap((result, index) =>
    result?.success === true ? [buildPage(index, result.texts ?? [])] : [],
  );
  const lines = pages.flatMap((page) => page.lines);
  return {
    fileId,
    version: VERSION,
    source: 'ocr',
    pages,
    meta: {
      totalPages: pages.length,
      totalChars: sum(lines.map((line) => line.text.length)),
      avgConfidence: lines.length > 0 ? sum(lines.map((line) => line.confidence)) / lines.length : 0,
      extractedAt: new Date().toISOString(),
      ocrModel: OCR_MODEL,
    },
  };
}

const sum = (values: number[]): number => values.reduce((total, value) => total + value, 0);

async function save(document: OcrTextDocument, path: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, JSON.stringify(document, null, 2), 'utf8');
}

/** The stored record, or null when there is none that this version can use. */
async function load(path: string): Promise<OcrTextDocument | null> {
  try {
    const document = JSON.parse(await readFile(path, 'utf8')) as OcrTextDocument | null;
    return document?.version === VERSION ? document : null;
  } catch {
    return null;
  }
}

function getLine(document: OcrTextDocument, page: number, lineIndex: number): OcrTextLine | undefined {
  return document.pages[page]?.lines[lineIndex];
}

function getTextRange(document: OcrTextDocument, page: number, firstLine: number, lastLine: number): string {
  const lines = document.pages[page]?.lines ?? [];
  return lines
    .slice(Math.max(0, firstLine), Math.max(0, lastLine + 1))
    .map((line) => line.text)
    .join('\n');
}

function findLineByCharOffset(
  document: OcrTextDocument,
  page: number,
  offset: number,
): OcrTextLine | undefined {
  return document.pages[page]?.lines.find(({ charOffsets: [start, end] }) => offset >= start && offset < end);
}

function getAllText(document: OcrTextDocument, separator = '\n\n'): string {
  return document.pages.map((page) => page.fullText).join(separator);
}

function getSummary(document: OcrTextDocument): OcrTextSummary {
  const { totalPages, totalChars, avgConfidence } = document.meta;
  const totalLines = sum(document.pages.map((page) => page.lines.length));
  const pages = document.pages.length;
  return {
    totalPages,
    totalLines,
    totalChars,
    avgConfidence,
    avgCharsPerPage: pages > 0 ? totalChars / pages : 0,
    avgLinesPerPage: pages > 0 ? totalLines / pages : 0,
  };
}

export const OcrTextDocument = {
  VERSION,
  OCR_MODEL,
  fromOCR,
  sortOcrTextItemsReadingOrder,
  normalizeOcrDetectionText,
  shouldDropOcrWhitespace,
  save,
  load,
  getLine,
  getTextRange,
  findLineByCharOffset,
  getAllText,
  getSummary,
};
