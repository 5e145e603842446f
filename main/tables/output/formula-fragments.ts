// LEFT(C2,14) shows most of an identity number without holding the masked text, so no mark and no search finds it.
import { excelAddress } from '#shared/tables/cell-address.ts';
import { applyCellReplacements } from '#shared/tables/table-entities.ts';
import type { SheetCell, TableLeftover } from '#shared/tables/workbook.ts';
import type { TableSource } from '../table-source.ts';
import type { TableMasks } from './table-masks.ts';

/** Long enough to say something about a person: 19491231, wangjg, 建国 */
const TELLING_RUN = /[0-9A-Za-z]{6,}|\p{Script=Han}{2,}/gu;
/** A shorter sum would be found in some identity number by chance. */
const TELLING_NUMBER = /^\d{8,}$/g;
/** So many results are held before they are compared. */
const BATCH = 100_000;

/** The results of formulas that are a part of a masked text and are written as they stand, by column. */
export async function leftoversInFormulaResults(
  source: TableSource,
  masks: TableMasks,
  signal?: AbortSignal,
): Promise<TableLeftover[]> {
  if (!source.book.hasFormulas || masks.live.length === 0) return [];
  const masked = new Set(masks.live.filter(({ target }) => target !== 'image').map(({ text }) => text));
  const leftovers: TableLeftover[] = [];
  for (const { id, name } of source.book.sheets) {
    const columnsOfRun = new Map<string, Set<number>>();
    const found = new Map<number, Set<string>>();
    const compare = () => {
      for (const run of partsOf(masked, columnsOfRun)) {
        for (const col of columnsOfRun.get(run) ?? []) found.set(col, (found.get(col) ?? new Set()).add(run));
      }
      columnsOfRun.clear();
    };
    for await (const { cells } of source.iterate(id, signal)) {
      for (const cell of cells) {
        for (const run of readableRuns(id, cell, masks))
          columnsOfRun.set(run, (columnsOfRun.get(run) ?? new Set()).add(cell.col));
      }
      if (columnsOfRun.size >= BATCH) compare();
    }
    compare();
    for (const [col, texts] of [...found].sort(([a], [b]) => a - b)) {
      const place = `公式结果，${excelAddress(0, col).slice(0, -1)} 列`;
      leftovers.push({ place, sheetName: name, texts: [...texts] });
    }
  }
  return leftovers;
}

function readableRuns(sheetId: string, cell: SheetCell, masks: TableMasks): string[] {
  if (cell.formula === undefined || cell.type === 'b' || cell.type === 'e') return [];
  if (masks.coverText(sheetId, cell.row, cell.col) !== undefined) return [];
  const gaps = (masks.spansOn(sheetId, cell) ?? []).map((span) => ({ ...span, replacement: '*' }));
  // What the formula spells out itself is not taken from a masked cell: the 先生 of LEFT(A2,1)&"先生".
  const taken = cell.literals.reduce(
    (rest, { text }) => (text.length > 1 ? rest.replaceAll(text, '*') : rest),
    applyCellReplacements(cell.text, gaps),
  );
  return taken.match(cell.type === 'n' ? TELLING_NUMBER : TELLING_RUN) ?? [];
}

function partsOf(texts: Iterable<string>, runs: ReadonlyMap<string, unknown>): Set<string> {
  const lengths = new Set([...runs.keys()].map(({ length }) => length));
  const parts = new Set<string>();
  for (const text of texts) {
    for (const length of lengths) {
      for (let start = 0; start + length <= text.length; start++) {
        const part = text.slice(start, start + length);
        if (runs.has(part)) parts.add(part);
      }
    }
  }
  return parts;
}
