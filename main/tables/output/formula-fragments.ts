// LEFT(C2,14) shows most of an identity number without holding the masked text, so no mark and no search finds it.
import { excelAddress, rangeArea } from '#shared/tables/cell-address.ts';
import { applyCellReplacements } from '#shared/tables/table-entities.ts';
import type { SheetCell, TableLeftover } from '#shared/tables/workbook.ts';
import { createFormulaReferenceResolver } from '../formulas/formula-references.ts';
import type { TableSource } from '../table-source.ts';
import type { TableMasks } from './table-masks.ts';

/** Long enough to say something about a person: 19491231, wangjg, 建国 */
const TELLING_RUN = /[0-9A-Za-z]{6,}|\p{Script=Han}{2,}/gu;
/** A shorter sum would be found in some identity number by chance. */
const TELLING_NUMBER = /^\d{8,}$/g;
/** RIGHT(B2,4): the tail of a phone number, to be looked for only in the cells that the formula cuts. */
const CUTS_TEXT = /\b(?:LEFT|RIGHT|MID|SUBSTITUTE|REPLACE)B?\s*\(/i;
const SHORT_PIECE = /[0-9A-Za-z]{4,}/g;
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
  const textsCutBy = cutTexts(source, masks);
  for (const { id, name } of source.book.sheets) {
    const columnsOfRun = new Map<string, Set<number>>();
    const found = new Map<number, Set<string>>();
    const note = (col: number, run: string) => found.set(col, (found.get(col) ?? new Set()).add(run));
    const compare = () => {
      for (const run of partsOf(masked, columnsOfRun)) {
        for (const col of columnsOfRun.get(run) ?? []) note(col, run);
      }
      columnsOfRun.clear();
    };
    for await (const { cells } of source.iterate(id, signal)) {
      for (const cell of cells) {
        const result = readableResult(id, cell, masks);
        for (const run of result.match(cell.type === 'n' ? TELLING_NUMBER : TELLING_RUN) ?? [])
          columnsOfRun.set(run, (columnsOfRun.get(run) ?? new Set()).add(cell.col));
        if (!CUTS_TEXT.test(cell.formula ?? '')) continue;
        const pieces = result.match(SHORT_PIECE) ?? [];
        const cut = pieces.length > 0 ? textsCutBy(cell.formula ?? '', name) : [];
        for (const piece of pieces) if (cut.some((text) => text.includes(piece))) note(cell.col, piece);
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

/** What is left to read in the result of a formula. */
function readableResult(sheetId: string, cell: SheetCell, masks: TableMasks): string {
  if (cell.formula === undefined || cell.type === 'b' || cell.type === 'e') return '';
  if (masks.coverText(sheetId, cell.row, cell.col) !== undefined) return '';
  const gaps = (masks.spansOn(sheetId, cell) ?? []).map((span) => ({ ...span, replacement: '*' }));
  // What the formula spells out itself is not taken from a masked cell: the 先生 of LEFT(A2,1)&"先生".
  return cell.literals.reduce(
    (rest, { text }) => (text.length > 1 ? rest.replaceAll(text, '*') : rest),
    applyCellReplacements(cell.text, gaps),
  );
}

/** Answers the masked texts of the single cells that a formula names. */
function cutTexts(source: TableSource, masks: TableMasks): (formula: string, sheetName: string) => string[] {
  const resolve = createFormulaReferenceResolver(
    source.formulaNames,
    source.book.sheets.map(({ name }) => name),
  );
  const idOf = new Map(source.book.sheets.map(({ id, name }) => [name.toLowerCase(), id]));
  return (formula, sheetName) =>
    resolve(formula, sheetName).refs.flatMap(({ sheet, range }) => {
      const id = rangeArea(range) === 1 ? idOf.get(sheet.toLowerCase()) : undefined;
      const marks = id === undefined ? undefined : masks.entitiesOn(id, excelAddress(range.r1, range.c1));
      return marks?.map(({ text }) => text) ?? [];
    });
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
