// How content runs on from page to page, and the notes that tell so to whoever reads the copy page by page.

import { isNote } from '#main/markdown/copy/layout/layout-items.ts';
import type { LayoutRow } from '#main/markdown/copy/layout/layout-rows.ts';
import type { PageMetrics } from '#main/markdown/copy/layout/page-metrics.ts';
import { isClosed, reachesMargin } from '#main/markdown/copy/layout/paragraph-lines.ts';
import { startsNewBlock } from '#main/markdown/copy/layout/text-tests.ts';
import type { StructureLayoutBlock } from '#main/markdown/copy/records/structure-layout.ts';
import { bottomOf } from '#shared/geometry/box-math.ts';

const note = (text: string) => `【系统定位说明：${text}】`;

export const PAGE_CONTINUATION_NOTE = note('以下内容接续上一页，请结合上下页理解。');
export const SAME_HEADER_NOTE = note(
  '本页表格与上一页表格的列标题一致，请结合上下页阅读；重复表头不代表新增数据。',
);

/**
 * A split row gets the longer wording, since its first cells finish what the page before began.
 * The sentence on the header is added independently of that.
 */
export function tableContinuationNote({
  splitTableRow,
  repeatedHeader,
}: Pick<StructureLayoutBlock, 'splitTableRow' | 'repeatedHeader'>): string {
  const table = splitTableRow
    ? '接续上一页同一张表，含上一页同一行或单元格的后续内容。'
    : '接续上一页同一张表。';
  return note(table + (repeatedHeader ? '表头为重复展示，不代表新增数据。' : ''));
}

interface BlockOfPage extends Pick<StructureLayoutBlock, 'kind'> {
  text: string;
  rows: readonly LayoutRow[];
}

/**
 * Kind and wording are tested before geometry: both blocks must be paragraphs, neither touching
 * row may hold a note, the text above must still be open and the text below must not look like the
 * start of a block.
 */
export function continuesAcrossPages(
  previous: BlockOfPage | undefined,
  first: BlockOfPage,
  previousMetrics: PageMetrics | undefined,
  metrics: PageMetrics,
): boolean {
  const above = previous?.rows.at(-1);
  const below = first.rows[0];
  if (!previous || !above || !below || !previousMetrics) return false;
  if (previous.kind !== 'paragraph' || first.kind !== 'paragraph') return false;
  if ([...above.items, ...below.items].some(isNote)) return false;
  if (isClosed(previous.text) || startsNewBlock(first.text)) return false;
  // On pages 1000 high with text 10 high, the upper row must end at 820 or lower down the page and
  // reach the margin, and the lower row must begin within the top 200, at most 23 to either side
  // of the body's left edge, which leaves room for an indent.
  return (
    bottomOf(above) >= 0.82 * previousMetrics.height &&
    below.y <= 0.2 * metrics.height &&
    reachesMargin(above, previousMetrics) &&
    Math.abs(below.x - metrics.bodyLeft) <= 2.3 * metrics.typicalTextHeight
  );
}
