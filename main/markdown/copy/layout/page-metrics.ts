// How a page is set: the height of its lines, the gaps between them and the margins of its text.

import { canonicalPageNumbers } from '#main/canonical/sidecar/canonical-pages.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { LayoutRow } from './layout-rows.ts';

export interface PageMetrics extends Size {
  typicalTextHeight: number;
  typicalVerticalGap: number;
  bodyLeft: number;
  bodyRight: number;
  /** Where its longest lines end. */
  lineEnd: number;
}

const DEFAULT_PAGE: Size = { width: 612, height: 792 };
const DEFAULT_TEXT_HEIGHT = 16;
const BODY_TEXT_LENGTH = 12;
const BODY_WIDTH_SHARE = 0.28;

export const documentPageNumbers = canonicalPageNumbers;

export function measurePage(
  { pages }: Pick<CanonicalDocumentSidecar, 'pages'>,
  pageNumber: number,
  rows: readonly LayoutRow[],
): PageMetrics {
  // A document may have no page records. A record without a reading size gives its own width and
  // height.
  const page = pages?.find((record) => record.pageNumber === pageNumber);
  const size = page?.readingSize ?? page;
  const width = positive(size?.width) ?? DEFAULT_PAGE.width;
  const height = positive(size?.height) ?? DEFAULT_PAGE.height;
  // Short lines would shift the margins. On a page 612 wide, a row counts from 12 characters and a
  // width of about 171.
  const body = rows.filter(
    (row) => row.text.length >= BODY_TEXT_LENGTH && row.width >= BODY_WIDTH_SHARE * width,
  );
  const bodyLeft = median(body.map(({ x }) => x));
  // Without body rows, the row that reaches furthest right decides, but never less than 0.9 of the
  // page width. The left margin falls back likewise, to at most 0.1 of it.
  const bodyRight =
    median(body.map(({ right }) => right)) ||
    rows.reduce((most, { right }) => Math.max(most, right), 0.9 * width);
  // The line end starts from the right margin, so it never lies left of it.
  return {
    width,
    height,
    ...measureLines(rows),
    bodyLeft: bodyLeft || rows.reduce((least, { x }) => Math.min(least, x), 0.1 * width),
    bodyRight,
    lineEnd: body.reduce((most, { right }) => Math.max(most, right), bodyRight),
  };
}

export function measureLines(
  rows: readonly Pick<Rect, 'y' | 'height'>[],
): Pick<PageMetrics, 'typicalTextHeight' | 'typicalVerticalGap'> {
  const typicalTextHeight =
    median(rows.map(({ height }) => height).filter((height) => height > 0)) || DEFAULT_TEXT_HEIGHT;
  // After `slice(1)`, `index` points to the row before. Rows at 100 and 126, each 16 high, are 10
  // apart. Overlaps and gaps of more than four text heights are left out, as they say nothing
  // about line spacing.
  const gaps = rows
    .slice(1)
    .map(({ y }, index) => y - rows[index].y - rows[index].height)
    .filter((gap) => gap >= 0 && gap <= 4 * typicalTextHeight);
  // With no usable gap, a text height of 16 gives 10.4.
  return {
    typicalTextHeight,
    typicalVerticalGap: gaps.length > 0 ? median(gaps) : 0.65 * typicalTextHeight,
  };
}

/**
 * Zero and negative sizes become undefined too, so that `??` can put the default in their place.
 */
const positive = (value: number | undefined) => (value && value > 0 ? value : undefined);
