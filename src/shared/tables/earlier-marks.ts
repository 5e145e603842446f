import type { ExcelReviewEntity } from '../workspace/drafts.ts';
import { withAllDigits } from './all-digits.ts';
import { tableCellKey } from './cell-address.ts';
import type { TableBookPage } from './table-queries.ts';

/** As many as a table hands out at once. */
const MOST_CELLS = 50_000;

export type CellReader = (
  refs: { sheetId: string; cellRef: string }[],
) => Promise<{ sheets: readonly { id: string; cells: readonly { ref: string; text: string }[] }[] }>;

/**
 * An earlier review has marked a number as its file writes it, such as 1200.0, where the cell is now read as 1200. Left so,
 * the mark would fit no longer and stop the export.
 */
export async function marksOnPlainNumbers(
  marks: ExcelReviewEntity[],
  { sourceFormat }: Pick<TableBookPage, 'sourceFormat'>,
  readCells: CellReader,
): Promise<ExcelReviewEntity[]> {
  if (sourceFormat === 'csv') return marks;
  const plain = new Map<ExcelReviewEntity, ExcelReviewEntity>();
  for (const mark of marks) {
    const text = mark.target === 'value' && mark.start === 0 ? withAllDigits(mark.text) : mark.text;
    if (text !== mark.text) plain.set(mark, { ...mark, text, end: text.length });
  }
  const refs = [...plain.keys()].map(({ sheetId, cellRef }) => ({ sheetId, cellRef }));
  const texts = new Map<string, string>();
  for (let from = 0; from < refs.length; from += MOST_CELLS) {
    const { sheets } = await readCells(refs.slice(from, from + MOST_CELLS));
    for (const { id, cells } of sheets)
      for (const { ref, text } of cells) texts.set(tableCellKey(id, ref), text);
  }
  return marks.map((mark) => {
    const fitting = plain.get(mark);
    return fitting && texts.get(tableCellKey(mark.sheetId, mark.cellRef)) === fitting.text ? fitting : mark;
  });
}
