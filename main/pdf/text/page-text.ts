// The plain text layer of one page: its blocks and its text.
import { assemblePdfTextLines } from '#main/canonical/pdf/line-assembly.ts';
import { groupPdfTextRows } from '#main/canonical/pdf/text-rows.ts';
import { centreYOf, rightOf } from '#shared/geometry/box-math.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import type { PdfTextContentItem } from '#shared/pdf/text-item-roles.ts';
import { loadPdfLibrary, type PdfDocument, type PdfPage } from '../library/pdf-library.ts';
import { extractVectorTableHints, pickVectorTableCell } from '../ruled-tables/table-hints.ts';
import { looksLikeVectorTablePage } from '../ruled-tables/table-page.ts';
import { sortTextItems, type TextItemGeometry, textItemGeometry, textItemToBlock } from './text-items.ts';

const PAGE_NUMBER = /^\d{1,4}$/;
const MAX_PAGE_NUMBER_HEIGHT = 14;
const TOP_MARGIN = 0.07;
const BOTTOM_MARGIN = 0.88;

// 京 A 12345
const SPACED_PLATE =
  /([京津沪渝冀豫云辽黑湘皖鲁新苏浙赣鄂桂甘晋蒙陕吉闽贵粤青藏川宁琼])\s*([A-Z])\s*([A-Z0-9]{5})/g;
// - 12 -
const DASHED_PAGE_NUMBER = /^-\s*\d+\s*-/gm;
// 原 告
const SPACE_IN_CHINESE = /(?<=[\u4e00-\u9fa5])[^\S\r\n]+(?=[\u4e00-\u9fa5])/g;
// 审 判 长, also where the signature block breaks it over lines
const SPACED_ROLE = /审\s*判\s*[长员]|法\s*官\s*助理|书\s*记\s*员|人\s*民\s*陪\s*审\s*员/g;

export interface PageTextLayer {
  pageNumber: number;
  /** The item strings as they are, page numbers included. */
  itemText: string;
  /** The text in which the blocks know their offsets. */
  rowText: string;
  textBlocks: PdfTextBlock[];
  pageWidth: number;
  pageHeight: number;
}

function isPageNumberItem(text: string, place: TextItemGeometry, pageHeight: number): boolean {
  return (
    PAGE_NUMBER.test(text.trim()) &&
    place.fontHeight < MAX_PAGE_NUMBER_HEIGHT &&
    (place.baseline < TOP_MARGIN * pageHeight || place.baseline > BOTTOM_MARGIN * pageHeight)
  );
}

/**
 * Without the page's number. A number in the margin that belongs to a cell or a line stays, unless the page is read
 * `withTables` false, which spares the search for ruled tables.
 */
export async function readPageTextLayer(
  document: PdfDocument,
  pageNumber: number,
  withTables = true,
): Promise<PageTextLayer> {
  const page = await document.getPage(pageNumber);
  try {
    const viewport = page.getViewport({ scale: 1 });
    const content = await page.getTextContent();
    const items = sortTextItems(content.items as PdfTextContentItem[], viewport);
    const blocks = new Set<PdfTextBlock>();
    const numbers: PdfTextBlock[] = [];
    for (const item of items) {
      const place = textItemGeometry(item, viewport);
      const block = textItemToBlock(item, place, content.styles, pageNumber);
      if (!block) continue;
      blocks.add(block);
      if (isPageNumberItem(block.text, place, viewport.height)) numbers.push(block);
    }
    if (withTables) await assignTableCells(page, [...blocks]);
    for (const number of numbers.reverse()) {
      if (!withTables || !(number.vectorTableCell || hasNeighbour(number, blocks))) blocks.delete(number);
    }
    const textBlocks = assemblePdfTextLines([...blocks]);
    return {
      pageNumber,
      itemText: items.map(({ str }) => str).join(''),
      rowText: groupPdfTextRows(textBlocks).text,
      textBlocks,
      pageWidth: viewport.width,
      pageHeight: viewport.height,
    };
  } finally {
    try {
      page.cleanup();
    } catch {
      // What stays behind goes with the document.
    }
  }
}

async function assignTableCells(page: PdfPage, blocks: PdfTextBlock[]): Promise<void> {
  if (!looksLikeVectorTablePage(blocks.map(({ text }) => text).join(''), blocks.length, blocks)) return;
  // The text is whole without the hints.
  const hints = await extractVectorTableHints(page, await loadPdfLibrary()).catch(() => []);
  for (const block of blocks) {
    const cell = pickVectorTableCell(block, hints);
    if (cell) block.vectorTableCell = cell;
  }
}

function hasNeighbour(block: PdfTextBlock, blocks: Iterable<PdfTextBlock>): boolean {
  for (const other of blocks) {
    const gap = Math.max(other.x - rightOf(block), block.x - rightOf(other));
    const isOnLine =
      Math.abs(centreYOf(other) - centreYOf(block)) <= 0.7 * Math.min(other.height, block.height);
    if (other !== block && isOnLine && gap <= Math.max(other.height, block.height)) return true;
  }
  return false;
}

/** Closes up licence plates and drops page numbers between dashes. */
export function tidyPageText(rowText: string): string {
  return rowText.replace(SPACED_PLATE, '$1$2$3').replace(DASHED_PAGE_NUMBER, '');
}

export function closeUpChineseText(text: string): string {
  return text.replace(SPACE_IN_CHINESE, '').replace(SPACED_ROLE, (role) => role.replace(/\s/g, ''));
}
