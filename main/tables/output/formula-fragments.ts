// LEFT(C2,14) shows most of an identity number without holding the masked text, so no mark and no search finds it.
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { groupBy } from '#shared/group-by.ts';
import { excelAddress, excelPosition, rangeArea, tableCellKey } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { applyCellReplacements, type TableEntity } from '#shared/tables/table-entities.ts';
import type { SheetCell, TableLeftover } from '#shared/tables/workbook.ts';
import { writtenDateOf } from '#shared/tables/written-date.ts';
import { formulaPlan } from '../formulas/formula-plan.ts';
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
/** What TEXT and DATE make of the 19900307 in an identity number: 1990-03-07, 1990年3月7日 */
const DATE = /(\d{4})[-/.年](\d{1,2})[-/.月](\d{1,2})日?/g;
const HAN = /\p{Script=Han}/u;
/** Looked up for somebody, an employee's number is found in some identity number by chance. */
const SHORT_NUMBER = /^\d{1,7}$/;
/** So many results are held before they are compared. */
const BATCH = 100_000;

/** What a result may show of a masked text, as it stands there. */
interface Piece {
  text: string;
  start: number;
  end: number;
}

type Result = Pick<SheetCell, 'ref' | 'text' | 'type' | 'display'>;

export interface FormulaFragments {
  /** On the results that become values. */
  marks: TableEntity[];
  /** What stays readable, by column. */
  leftovers: TableLeftover[];
}

/** The results of formulas that are a part of a masked text. */
export async function readFormulaFragments(
  source: TableSource,
  masks: TableMasks,
  signal?: AbortSignal,
): Promise<FormulaFragments> {
  const marks: TableEntity[] = [];
  const leftovers: TableLeftover[] = [];
  if (!source.book.hasFormulas || masks.live.length === 0) return { marks, leftovers };
  const { affected } = await formulaPlan(source, masks.live, signal);
  const values = new Map(
    affected.map(({ sheetId, cellRef, result }) => [tableCellKey(sheetId, cellRef), result]),
  );
  const inText = masks.live.filter(({ target }) => target !== 'image');
  const masked = new Map(inText.map((mark) => [mark.text, mark]));
  /** By the key of a result, the marks on the texts that it shows a part of. */
  const behind = new Map<string, TableEntity[]>();
  const results = affected.map(({ result, ...cell }) => ({ ...cell, text: result }));
  const cellsReadBy = cellReader(source, masks, [...inText, ...results], values, behind);
  for (const { id, name } of source.book.sheets) {
    const runs = new Map<string, { columns: Set<number>; results: [Result, Piece][] }>();
    const found = new Map<number, Set<string>>();
    const note = (col: number, run: string) => found.set(col, (found.get(col) ?? new Set()).add(run));
    const mask = (result: Result, piece: Piece, mark: TableEntity) => {
      const key = tableCellKey(id, result.ref);
      behind.set(key, [...(behind.get(key) ?? []), mark]);
      const own = markOnResult(id, result, piece, mark);
      if (own) marks.push(structuredClone(own));
    };
    const compare = () => {
      for (const [run, text] of partsOf(masked.keys(), runs)) {
        for (const col of runs.get(run)?.columns ?? []) note(col, run);
        for (const [result, piece] of runs.get(run)?.results ?? []) mask(result, piece, masked.get(text)!);
      }
      runs.clear();
    };
    for await (const { cells } of source.iterate(id, signal)) {
      for (const cell of cells) {
        const { formula = '', ref, text, type, display, col } = cell;
        const readable = readableResult(id, cell, masks);
        const isCut = CUTS_TEXT.test(formula);
        const telling = piecesIn(readable, type === 'n' ? TELLING_NUMBER : TELLING_RUN);
        const others = [...datesIn(readable, cell), ...(isCut ? piecesIn(readable, SHORT_PIECE) : [])];
        if (telling.length + others.length === 0) continue;
        const isValue = values.has(tableCellKey(id, ref));
        const read = isCut || isValue ? cellsReadBy(formula, name) : undefined;
        const kept = masks.keptOn(id, ref).filter(({ target }) => target === 'value');
        const taken: Piece[] = [];
        for (const piece of [...telling, ...others]) {
          if (taken.some((other) => spansOverlap(other, piece))) continue;
          // The region that is looked up for a company is no part of its name.
          const isPart = isCut || !HAN.test(piece.text);
          const mark = isPart ? read?.marks.find((one) => one.text.includes(piece.text)) : undefined;
          if (!mark && !telling.includes(piece)) continue;
          taken.push(piece);
          const isKept = kept.some(({ start, end }) => start <= piece.start && piece.end <= end);
          if (mark && isValue) mask(cell, piece, mark);
          else if (mark && !isKept) note(col, piece.text);
          else if (!mark) {
            const places = runs.get(piece.text) ?? { columns: new Set(), results: [] };
            runs.set(piece.text, places);
            // The region that is looked up for an identity number is a part of some address by chance.
            const isChance = HAN.test(piece.text)
              ? !read?.mayBeFound(piece.text)
              : !isCut && SHORT_NUMBER.test(piece.text);
            // The text of a cell itself would keep that of its whole block in memory.
            if (isValue && isPart && !isChance)
              places.results.push(structuredClone([{ ref, text, type, display }, piece]));
            else if (!isKept) places.columns.add(col);
          }
        }
      }
      if (runs.size >= BATCH) compare();
    }
    compare();
    for (const [col, texts] of [...found].sort(([a], [b]) => a - b)) {
      const place = `公式结果，${excelAddress(0, col).slice(0, -1)} 列`;
      leftovers.push({ place, sheetName: name, texts: [...texts] });
    }
  }
  return { marks, leftovers };
}

const piecesIn = (text: string, pattern: RegExp): Piece[] =>
  Array.from(text.matchAll(pattern), ({ 0: found, index }) => ({
    ...{ text: found, start: index, end: index + found.length },
  }));

function datesIn(readable: string, cell: SheetCell): Piece[] {
  const date = readable === cell.text ? writtenDateOf(cell) : undefined;
  return Array.from((date ?? readable).matchAll(DATE), ({ 0: found, 1: year, 2: month, 3: day, index }) => ({
    text: year + month.padStart(2, '0') + day.padStart(2, '0'),
    // The cell keeps a number for the whole of it.
    ...(date ? { start: 0, end: cell.text.length } : { start: index, end: index + found.length }),
  }));
}

/** Nothing for what the mask of the text shows too: the last digits of a phone number. */
function markOnResult(
  sheetId: string,
  result: Result,
  { text, start, end }: Piece,
  mark: TableEntity,
): TableEntity | undefined {
  const written = result.text.slice(start, end);
  const isPseudonym = mark.action === 'pseudonym' && /[^*]/.test(mark.replacement);
  if (!isPseudonym && mark.replacement.includes(text)) return undefined;
  const from = mark.text.indexOf(text);
  const isAligned = written === text && mark.replacement.length === mark.text.length;
  const stars = isAligned ? mark.replacement.slice(from, from + text.length) : '*'.repeat(end - start);
  return {
    ...mark,
    ...{ id: `${mark.id}-${sheetId}-${result.ref}-${start}`, sheetId, cellRef: result.ref, target: 'value' },
    ...{ start, end, text: (end - start === result.text.length && writtenDateOf(result)) || written },
    replacement: isPseudonym ? mark.replacement : stars,
  };
}

/** What is left to read in the result of a formula, each character at its place. */
function readableResult(sheetId: string, cell: SheetCell, masks: TableMasks): string {
  if (cell.formula === undefined || cell.type === 'b' || cell.type === 'e') return '';
  if (masks.coverText(sheetId, cell.row, cell.col) !== undefined) return '';
  const gaps = (masks.spansOn(sheetId, cell) ?? []).map((span) => ({
    ...span,
    replacement: '*'.repeat(span.end - span.start),
  }));
  // What the formula spells out itself is not taken from a masked cell: the 先生 of LEFT(A2,1)&"先生".
  return cell.literals.reduce(
    (rest, { text }) => (text.length > 1 ? rest.replaceAll(text, '*'.repeat(text.length)) : rest),
    applyCellReplacements(cell.text, gaps),
  );
}

interface CellsRead {
  /** On the single cells that a formula names. */
  marks: readonly TableEntity[];
  /**
   * Whether a piece may come from a masked text in the columns that it searches, as for LEFT(VLOOKUP(A2,名单!A:B,2,0),2), or
   * from what another formula has made of one.
   */
  mayBeFound: (piece: string) => boolean;
}

function cellReader(
  source: TableSource,
  masks: TableMasks,
  telling: readonly TellingCell[],
  values: ReadonlyMap<string, string>,
  behind: ReadonlyMap<string, readonly TableEntity[]>,
): (formula: string, sheetName: string) => CellsRead {
  const resolve = createFormulaReferenceResolver(
    source.formulaNames,
    source.book.sheets.map(({ name }) => name),
  );
  const idOf = new Map(source.book.sheets.map(({ id, name }) => [name.toLowerCase(), id]));
  let columns: TellingColumn[] | undefined;
  return (formula, sheetName) => {
    const { refs, unsupported } = resolve(formula, sheetName);
    const marks: TableEntity[] = [];
    const results: string[] = [];
    const searched: { id: string; range: CellRange }[] = [];
    for (const { sheet, range } of refs) {
      const id = idOf.get(sheet.toLowerCase());
      if (id === undefined) continue;
      if (rangeArea(range) > 1) {
        searched.push({ id, range });
        continue;
      }
      const ref = excelAddress(range.r1, range.c1);
      const key = tableCellKey(id, ref);
      marks.push(...(masks.entitiesOn(id, ref) ?? []), ...(behind.get(key) ?? []));
      results.push(values.get(key) ?? '');
    }
    const isSearched = ({ sheetId, col }: TellingColumn) =>
      searched.some(({ id, range }) => id === sheetId && range.c1 <= col && col <= range.c2);
    const mayBeFound = (piece: string) => {
      if (unsupported || results.some((result) => result.includes(piece))) return true;
      columns ??= columnsOf(telling);
      return columns.some((column) => isSearched(column) && column.texts.includes(piece));
    };
    return { marks, mayBeFound };
  };
}

/** A mark, or the result of a formula that reads one. */
type TellingCell = Pick<TableEntity, 'sheetId' | 'cellRef' | 'text'>;

interface TellingColumn {
  sheetId: string;
  col: number;
  texts: string;
}

function columnsOf(cells: readonly TellingCell[]): TellingColumn[] {
  const byColumn = groupBy(cells, ({ sheetId, cellRef }) => `${sheetId} ${cellRef.replace(/\d+$/, '')}`);
  return Array.from(byColumn.values(), (own) => ({
    sheetId: own[0].sheetId,
    col: excelPosition(own[0].cellRef).col,
    texts: own.map(({ text }) => text).join('\n'),
  }));
}

/** With the text that holds each. */
function partsOf(texts: Iterable<string>, runs: ReadonlyMap<string, unknown>): Map<string, string> {
  const lengths = new Set([...runs.keys()].map(({ length }) => length));
  const parts = new Map<string, string>();
  for (const text of texts) {
    for (const length of lengths) {
      for (let start = 0; start + length <= text.length; start++) {
        const part = text.slice(start, start + length);
        if (runs.has(part)) parts.set(part, text);
      }
    }
  }
  return parts;
}
