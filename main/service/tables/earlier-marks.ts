import { TABLE_STREAM_LIMITS } from '#main/tables/table-limits.ts';
import { withAllDigits } from '#main/tables/xlsx/number-format.ts';
import { tableCellKey } from '#shared/tables/cell-address.ts';
import type { ExcelReviewEntity } from '#shared/workspace/drafts.ts';
import type { TableHandle } from './table-handle.ts';

/**
 * An earlier review has marked a number as its file writes it, such as 1200.0, where the cell is now read as 1200. Left so,
 * the mark would fit no longer and stop the export.
 */
export async function marksOnPlainNumbers(
  marks: ExcelReviewEntity[],
  table: Pick<TableHandle, 'book' | 'read'>,
): Promise<ExcelReviewEntity[]> {
  if (table.book.sourceFormat === 'csv') return marks;
  const plain = new Map<ExcelReviewEntity, ExcelReviewEntity>();
  for (const mark of marks) {
    const text = mark.target === 'value' && mark.start === 0 ? withAllDigits(mark.text) : mark.text;
    if (text !== mark.text) plain.set(mark, { ...mark, text, end: text.length });
  }
  const refs = [...plain.keys()].map(({ sheetId, cellRef }) => ({ sheetId, cellRef }));
  const texts = new Map<string, string>();
  const { resultCells } = TABLE_STREAM_LIMITS;
  for (let from = 0; from < refs.length; from += resultCells) {
    const { sheets } = await table.read({ refs: refs.slice(from, from + resultCells) });
    for (const { id, cells } of sheets)
      for (const { ref, text } of cells) texts.set(tableCellKey(id, ref), text);
  }
  return marks.map((mark) => {
    const fitting = plain.get(mark);
    return fitting && texts.get(tableCellKey(mark.sheetId, mark.cellRef)) === fitting.text ? fitting : mark;
  });
}
