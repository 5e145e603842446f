// What a line of a page is, by its text, its size and its place.

import { bottomOf, centreXOf } from '#shared/geometry/box-math.ts';
import type { StructureBlockKind } from '../records/structure-layout.ts';
import { isNote } from './layout-items.ts';
import type { LayoutRow } from './layout-rows.ts';
import type { PageMetrics } from './page-metrics.ts';
import { fillsLine } from './paragraph-lines.ts';
import {
  canBeHeading,
  isLabel,
  isSectionHeading,
  pageNumberOf,
  sectionLevel,
  startsList,
  startsWithNumbering,
} from './text-tests.ts';

/** "（一）" */
const BRACKETED_CHAPTER = /^[（(][一二三四五六七八九十百]+[)）]/;
/** "1.2 定义", "3、定义", "4 定义", but not "2024年度" */
const NUMBERED_TITLE = /^\d+(?:(?:\.\d+)+[.、．]?\s*|[.、．]\s*|\s+)\D/;
const TITLE_LENGTH = 40;
const NUMBERED_HEADING_LENGTH = 48;
const SHORT_HEADING_LENGTH = 30;

/** A recognised line is as high as its ink, and so some look larger than they are. */
const INK_TOLERANCE = 1.15;

export interface RowKind {
  kind: StructureBlockKind;
  headingLevel?: number;
}

/** A line among the lines of its page. */
export interface PlacedRow {
  row: LayoutRow;
  previous?: LayoutRow;
  next?: LayoutRow;
}

export function kindOfRow(place: PlacedRow, metrics: PageMetrics): RowKind {
  const { row } = place;
  const level = headingLevelOf(row, metrics);
  const headingLevel = level !== undefined && isSetApart(place, metrics) ? level : undefined;
  const kind = isDocumentTitle(row, metrics)
    ? 'title'
    : headingLevel !== undefined
      ? 'heading'
      : isLabel(row.text)
        ? 'field'
        : startsList(row.text)
          ? 'list'
          : 'paragraph';
  return { kind, ...(headingLevel !== undefined && { headingLevel }) };
}

export function isPageNumberRow(row: LayoutRow, { width, height }: PageMetrics): boolean {
  return (
    pageNumberOf(row.text) !== undefined &&
    row.width <= 12 * row.height &&
    !row.items.some((item) => item.vectorTableCell || isNote(item)) &&
    isCentred(row, width, 0.16) &&
    (row.y <= 0.08 * height || bottomOf(row) >= 0.88 * height)
  );
}

function isDocumentTitle(row: LayoutRow, metrics: PageMetrics): boolean {
  const { text, pageNumber, y, height, bold } = row;
  return (
    pageNumber === 1 &&
    text.length >= 2 &&
    text.length <= TITLE_LENGTH &&
    !isSectionHeading(text) &&
    !isLabel(text) &&
    !startsWithNumbering(text) &&
    isCentred(row, metrics.width, 0.13) &&
    y <= 0.34 * metrics.height &&
    (bold || height >= 1.2 * metrics.typicalTextHeight)
  );
}

const isCentred = (row: LayoutRow, pageWidth: number, tolerance: number) =>
  Math.abs(centreXOf(row) - pageWidth / 2) <= tolerance * pageWidth;

function headingLevelOf(row: LayoutRow, metrics: PageMetrics): number | undefined {
  const { text, bold } = row;
  if (!canBeHeading(text)) return undefined;
  if (isSectionHeading(text)) return sectionLevel(text);
  const standsOut = bold || isLarger(row, 1.18, metrics);
  if (!standsOut || text.length > NUMBERED_HEADING_LENGTH) return undefined;
  if (BRACKETED_CHAPTER.test(text)) return 4;
  return NUMBERED_TITLE.test(text) ? 5 : undefined;
}

function isLarger({ height, items }: LayoutRow, share: number, metrics: PageMetrics): boolean {
  const isRead = items.some(({ source }) => source !== 'pdf-native');
  return height >= (isRead ? INK_TOLERANCE : 1) * share * metrics.typicalTextHeight;
}

/** "第三条" also opens lines in the middle of a paragraph. */
function isSetApart({ row, previous, next }: PlacedRow, metrics: PageMetrics): boolean {
  const { typicalTextHeight, typicalVerticalGap, width } = metrics;
  const gapBetween = (above?: LayoutRow, below?: LayoutRow) =>
    above && below ? below.y - bottomOf(above) : 2 * typicalVerticalGap;
  const gap = Math.max(gapBetween(previous, row), gapBetween(row, next));
  const isFarFromOthers = gap >= Math.max(1.18 * typicalVerticalGap, 0.48 * typicalTextHeight);
  return (
    row.bold ||
    isLarger(row, 1.08, metrics) ||
    // The first line of a paragraph is as far from the one before and, in large print, as short, but it is full.
    (!fillsLine(row, metrics) &&
      (isFarFromOthers || (row.text.length <= SHORT_HEADING_LENGTH && row.width <= 0.72 * width)))
  );
}
