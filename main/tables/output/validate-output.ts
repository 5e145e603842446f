/*
 * Decides whether an export may be written, and throws with the reason if not. One pass over the
 * sheets gathers the marked cells and the first formula without a saved result. The checks of the
 * entities, a trial replacement in each marked cell and, for xlsx, the plan for the formulas then
 * work on what it found. A request that passed is remembered for its source, so asking again costs
 * only a hash.
 */
import { createHash } from 'node:crypto';
import { codedError } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import {
  excelRedactedCellText,
  selectedExcelEntities,
  type TableEntity,
  withCellIssue,
} from '#shared/tables/table-entities.ts';
import { validateTableEntities } from '#shared/tables/validate-entities.ts';
import type { CellAddress, SheetCell, TableOutputFormat } from '#shared/tables/workbook.ts';
import { demandFewCovers, formulaPlan, lacksSavedResult } from '../formulas/formula-plan.ts';
import type { TableSource } from '../table-source.ts';
import { markedRows } from './table-masks.ts';

const UNSAVED = '存在缺少已保存结果的公式，请在 Excel/WPS 中计算并保存后重试';

/** An export asks before it lets the user choose a file, and again when it writes. */
const lastPassed = new WeakMap<TableSource, string>();

/** Refuses before any file exists. `consent` is the user's word that affected formulas may become their results. */
export async function validateTableOutput(
  source: TableSource,
  entities: readonly TableEntity[],
  format: TableOutputFormat,
  consent: boolean,
  signal?: AbortSignal,
): Promise<void> {
  const live = selectedExcelEntities(entities);
  // The digest covers format, consent and the live entities in their order; a change in any of
  // them runs the checks again. Only a pass is stored, so a refused request is checked anew.
  const hash = createHash('sha256').update(`${format} ${consent}`);
  for (const entity of live) hash.update(JSON.stringify(entity));
  const digest = hash.digest('hex');
  if (lastPassed.get(source) === digest) return;
  await demandWritable(source, live, format, consent, signal);
  lastPassed.set(source, digest);
}

async function demandWritable(
  source: TableSource,
  live: TableEntity[],
  format: TableOutputFormat,
  consent: boolean,
  signal?: AbortSignal,
): Promise<void> {
  const { marked, unsaved } = await markedCells(source, live, signal);
  validateTableEntities(source.book, live, (sheet, ref) => marked.get(sheet.id)?.get(ref)?.cell);
  demandFewCovers(live);
  for (const [sheetId, cells] of marked) {
    for (const [cellRef, { cell, own }] of cells) {
      try {
        // The text is thrown away: the call is made for its errors, which then name the cell.
        excelRedactedCellText(cell, own);
      } catch (error) {
        throw withCellIssue(error, { sheetId, cellRef });
      }
    }
  }
  // These formats write results in place of formulas, so one without a result leaves nothing to
  // write.
  if (unsaved && (format === 'md' || format === 'values')) {
    throw codedError('EXCEL_VALUE_CACHE_MISSING', UNSAVED, { issue: unsaved });
  }
  if (format !== 'xlsx') return;

  const { affected, blockers, missingResult } = await formulaPlan(source, live, signal);
  if (blockers.length > 0) {
    const code = missingResult ? 'EXCEL_VALUE_CACHE_MISSING' : 'EXCEL_COMPLEX_OUTPUT';
    throw codedError(code, blockers.join('\n'));
  }
  if (affected.length > 0 && !consent)
    throw new Error('本次脱敏有关联公式，请先确认将受影响公式固定为当前已保存结果');
}

/** One pass finds the cells that carry entities, and the first formula without a result. */
async function markedCells(source: TableSource, live: TableEntity[], signal?: AbortSignal) {
  const bySheet = groupBy(live, ({ sheetId }) => sheetId);
  const marked = new Map<string, Map<string, { cell: SheetCell; own: TableEntity[] }>>();
  let unsaved: CellAddress | undefined;
  for (const { id: sheetId } of source.book.sheets) {
    // A sheet without entities is still read if the book has formulas, as one there may lack its
    // result.
    if (!bySheet.has(sheetId) && !source.book.hasFormulas) continue;
    const entities = bySheet.get(sheetId) ?? [];
    const rows = markedRows(entities);
    const byRef = groupBy(entities, ({ cellRef }) => cellRef);
    marked.set(sheetId, new Map());
    for await (const { cells } of source.iterate(sheetId, signal, rows)) {
      for (const cell of cells) {
        const own = rows.has(cell.row) ? byRef.get(cell.ref) : undefined;
        // The text of a cell itself would keep that of its whole block in memory.
        if (own) marked.get(sheetId)?.set(cell.ref, { cell: structuredClone(cell), own });
        if (lacksSavedResult(cell)) unsaved ??= { sheetId, cellRef: cell.ref };
      }
    }
  }
  return { marked, unsaved };
}
