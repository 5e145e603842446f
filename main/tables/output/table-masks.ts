import { spansOverlap } from '#main/engine/text/span-index.ts';
import { groupBy } from '#shared/group-by.ts';
import { joinedPseudonyms, type PseudonymMark } from '#shared/joined-pseudonyms.ts';
import { maskedParts } from '#shared/masked-parts.ts';
import { type Replacement, replaceSpans } from '#shared/replace-spans.ts';
import { withAllDigits } from '#shared/tables/all-digits.ts';
import { containsExcelCell, tableCellKey } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import {
  applyCellReplacements,
  inStoredText,
  maskedSpans,
  selectedExcelEntities,
  type TableEntity,
} from '#shared/tables/table-entities.ts';
import { type SheetCell, type SheetNameMarks, type TableBook, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { daysOf } from '#shared/tables/written-date.ts';
import type { TableSource } from '../table-source.ts';
import { renamedSheets, tabsOf } from '../xlsx/words-beside-cells.ts';
import { type FoundText, textFinder } from './text-finder.ts';

/** 1.10101199003071E+17: what A1&"" makes of an identity number that was typed as a number. */
const WITH_EXPONENT = /[1-9](?:\.\d+)?E\+?0*1\d(?!\d)/g;

const TELLING = /\p{L}{2}|\d{6}/u;

type Cover = TableEntity & { range: CellRange };
type Tabs = Pick<TableBook, 'sheets' | 'otherSheets'>;

/** Finds the texts of some marks wherever they stand. */
class MarkedTexts {
  readonly #byText: Map<string, TableEntity[]>;
  #find: ((text: string) => FoundText[]) | undefined;

  constructor(marks: readonly TableEntity[], date1904?: boolean) {
    this.#byText = groupBy(marks, ({ text }) => text);
    // The result of a formula repeats a date as the number that it is kept as.
    for (const [text, own] of [...this.#byText]) {
      const days = daysOf(text, date1904);
      if (days !== undefined) this.#byText.set(String(days), own);
    }
  }

  /** A single character says nothing inside a longer text. */
  in(text: string): (FoundText & { mark: TableEntity })[] {
    this.#find ??= textFinder(this.#byText.keys());
    const found = this.#find(text).filter((one) => one.text.length > 1 || text.length === 1);
    for (const { 0: written, index: start } of text.matchAll(WITH_EXPONENT)) {
      const digits = withAllDigits(written);
      if (digits !== written && this.#byText.has(digits))
        found.push({ text: digits, start, end: start + written.length });
    }
    return found.map((one) => ({ ...one, mark: (this.#byText.get(one.text) as TableEntity[])[0] }));
  }
}

/** Rules for cells would take an asterisk for any text. */
const withWideStars = (text: string) => text.replaceAll('*', '＊');

/**
 * The rows in which some entity stands, counted from 0. The address of a cell is a text, and to look up those of all cells
 * takes as long as to read them.
 */
export const markedRows = (entities: readonly TableEntity[]): Set<number> =>
  new Set(entities.map(({ cellRef }) => Number(/\d+$/.exec(cellRef)?.[0]) - 1));

/** The entities of a request, as the writers ask for them: cell by cell. */
export class TableMasks {
  /** On cells, and not on what stands beside them. */
  readonly live: TableEntity[];
  readonly #besideCells: TableEntity[];
  /** By the whole text of a comment, a header or a paragraph. */
  readonly #marksOfTexts = new Map<string, TableEntity[]>();
  readonly #byCell: Map<string, Map<string, TableEntity[]>>;
  readonly #markedRows: Map<string, Set<number>>;
  /** By the key of a cell, the marks that the user has deleted there. */
  readonly #keptByCell: Map<string, TableEntity[]>;
  readonly #coversByRow = new Map<string, Map<number, Cover[]>>();
  readonly #inCells: MarkedTexts;
  readonly #anywhere: MarkedTexts;
  #onResults = new Map<string, TableEntity[]>();
  readonly #marksOfSheetNames: Map<string, SheetNameMarks[string]>;
  /** From pseudonyms that overlap beside the cells, as they are written there, to the text that they cover. */
  readonly joinedPseudonyms = new Map<string, string>();
  /** The keys of the cells so far in which pseudonyms took the place of a number. */
  readonly numberCells = new Set<string>();

  /** The entities have passed their check. */
  constructor(entities: readonly TableEntity[], date1904?: boolean, sheetNameMarks: SheetNameMarks = {}) {
    this.#marksOfSheetNames = new Map(Object.entries(sheetNameMarks));
    const live = selectedExcelEntities(entities);
    this.#besideCells = live.filter(({ sheetId }) => sheetId === TEXT_SHEET.id);
    this.live = this.#besideCells.length > 0 ? live.filter(({ sheetId }) => sheetId !== TEXT_SHEET.id) : live;
    const inText = this.live.filter(({ target }) => target !== 'image');
    const bySheet = [...groupBy(inText, ({ sheetId }) => sheetId)];
    this.#byCell = new Map(bySheet.map(([id, own]) => [id, groupBy(own, ({ cellRef }) => cellRef)]));
    this.#markedRows = new Map(bySheet.map(([id, own]) => [id, markedRows(own)]));
    this.#keptByCell = groupBy(
      entities.filter(({ deleted, target }) => deleted && target !== 'image'),
      ({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef),
    );
    this.#inCells = new MarkedTexts(inText, date1904);
    this.#anywhere =
      this.#besideCells.length > 0
        ? new MarkedTexts([...inText, ...this.#besideCells], date1904)
        : this.#inCells;
    for (const cover of this.live.filter((entity): entity is Cover => entity.target === 'image')) {
      const rows = this.#coversByRow.get(cover.sheetId) ?? new Map<number, Cover[]>();
      this.#coversByRow.set(cover.sheetId, rows);
      for (let row = cover.range.r1; row <= cover.range.r2; row++)
        rows.set(row, [...(rows.get(row) ?? []), cover]);
    }
  }

  get isEmpty(): boolean {
    return this.live.length + this.#besideCells.length === 0;
  }

  /** Due before the first word beside the cells is masked. `source` has its sheet of texts. */
  async readTexts(source: TableSource, signal?: AbortSignal): Promise<void> {
    if (this.#besideCells.length === 0) return;
    const byRef = groupBy(this.#besideCells, ({ cellRef }) => cellRef);
    for await (const { cells } of source.iterate(TEXT_SHEET.id, signal)) {
      for (const { ref, text } of cells) {
        const own = byRef.get(ref);
        if (!own) continue;
        // Two comments may say the same.
        const known = this.#marksOfTexts.get(text) ?? [];
        const added = own.filter(
          ({ start, end }) => !known.some((other) => other.start === start && other.end === end),
        );
        this.#marksOfTexts.set(text, [...known, ...added]);
      }
    }
  }

  /** On the saved results of formulas, beside what they repeat whole. */
  addToResults(marks: readonly TableEntity[]): void {
    this.#onResults = groupBy(marks, ({ sheetId, cellRef }) => tableCellKey(sheetId, cellRef));
  }

  entitiesOn(sheetId: string, ref: string): TableEntity[] | undefined {
    return this.#byCell.get(sheetId)?.get(ref);
  }

  /** What the user wants to be read in a cell: nobody has to warn him of it. */
  keptOn(sheetId: string, ref: string): readonly TableEntity[] {
    return (this.#keptByCell.size > 0 && this.#keptByCell.get(tableCellKey(sheetId, ref))) || [];
  }

  /** Where texts stand that are masked in some cell, or beside the cells. */
  maskedTextsIn(text: string): FoundText[] {
    return this.#anywhere.in(text);
  }

  /** The same for copies of cells: a text that is masked in a comment alone was left readable there. */
  cellTextsIn(text: string): FoundText[] {
    return this.#inCells.in(text);
  }

  /** The marks on a text beside the cells itself. */
  marksOn(text: string): readonly TableEntity[] | undefined {
    return this.#marksOfTexts.get(text);
  }

  /**
   * For what people write beside the cells. Whatever is masked in a cell or in another comment is masked there as well.
   * A few digits from elsewhere mostly mean something else: the 12 of "12月".
   */
  inWords(text: string): string {
    const repeated = this.#anywhere
      .in(text)
      .filter((one) => TELLING.test(one.text))
      .map(({ start, end, mark }) => ({ ...mark, start, end }));
    const marks = [...(this.marksOn(text) ?? []), ...repeated].map(
      ({ start, end, replacement, action }): PseudonymMark => {
        const isPseudonym = action === 'pseudonym' && /[^*]/.test(replacement);
        return { start, end, replacement, isPseudonym };
      },
    );
    for (const { token, original } of joinedPseudonyms(text, marks))
      this.joinedPseudonyms.set(withWideStars(token), original);
    // 建国 marked in a comment lays nothing bare of the 王建国 that is masked in a cell.
    const parts = maskedParts<Replacement>(text, [...marks, ...(this.#marksOfSheetNames.get(text) ?? [])]);
    return replaceSpans(
      text,
      parts.map((part) => ({ ...part, replacement: withWideStars(part.replacement) })),
    );
  }

  renamedSheets(book: Tabs, removed?: Set<string>): Map<string, string> {
    return renamedSheets(tabsOf(book), (text) => this.inWords(text), removed);
  }

  /** As an export writes them. */
  sheetNames(book: Tabs): string[] {
    const renamed = this.renamedSheets(book);
    return book.sheets.map(({ name }) => renamed.get(name) ?? name);
  }

  /**
   * What is replaced in a cell that is written as a value; nothing for a cell without marks. The saved result of a
   * formula repeats what it read, so it also loses the texts that are masked elsewhere.
   */
  spansOn(sheetId: string, cell: SheetCell): TableEntity[] | undefined {
    const spans = this.#findSpans(sheetId, cell);
    if (cell.type === 'n' && spans?.some(({ action }) => action === 'pseudonym'))
      this.numberCells.add(tableCellKey(sheetId, cell.ref));
    return spans;
  }

  #findSpans(sheetId: string, cell: SheetCell): TableEntity[] | undefined {
    const isMarked = this.#markedRows.get(sheetId)?.has(cell.row);
    const own = isMarked ? this.entitiesOn(sheetId, cell.ref) : undefined;
    const marked = own && maskedSpans(cell, own);
    // A name in the formula alone leaves its result the number or date that it is.
    const spans = marked?.length ? marked : undefined;
    if (cell.formula === undefined || cell.type === 'b') return spans;
    const repeated = this.#inCells
      .in(cell.text)
      // Some digits of a sum are no copy of a number.
      .filter(({ text }) => cell.type !== 'n' || text === cell.text)
      .filter((found) => !spans?.some((span) => spansOverlap(span, found)))
      .map(
        ({ start, end, mark }): TableEntity => ({
          ...mark,
          start,
          end,
          text: cell.text.slice(start, end),
          target: 'value',
        }),
      );
    const parts = this.#onResults.size > 0 && this.#onResults.get(tableCellKey(sheetId, cell.ref));
    if (parts) repeated.push(...parts.map((mark) => inStoredText(cell, mark)));
    return repeated.length > 0 ? [...(spans ?? []), ...repeated] : spans;
  }

  maskedText(sheetId: string, cell: SheetCell): string | undefined {
    const spans = this.spansOn(sheetId, cell);
    return spans && applyCellReplacements(cell.text, spans);
  }

  /** Whether something may change in it, apart from the cells that hold a formula. */
  isOnRow(sheetId: string, row: number): boolean {
    const isMarked = this.#markedRows.get(sheetId)?.has(row) ?? false;
    return isMarked || (this.#coversByRow.get(sheetId)?.has(row) ?? false);
  }

  /** Of a cell under masked pictures: the replacement of those that begin in it, the empty text in the others. */
  coverText(sheetId: string, row: number, col: number): string | undefined {
    const covers = this.#coversByRow
      .get(sheetId)
      ?.get(row)
      ?.filter(({ range }) => containsExcelCell(range, row, col));
    if (!covers?.length) return undefined;
    const beginning = covers.filter(({ range }) => range.r1 === row && range.c1 === col);
    return beginning.map(({ replacement }) => replacement).join('');
  }

  /** Ascending. */
  coveredRows(sheetId: string): number[] {
    return [...(this.#coversByRow.get(sheetId)?.keys() ?? [])].sort((a, b) => a - b);
  }

  coveredColumns(sheetId: string, row: number): Set<number> {
    const columns = new Set<number>();
    for (const { range } of this.#coversByRow.get(sheetId)?.get(row) ?? []) {
      for (let col = range.c1; col <= range.c2; col++) columns.add(col);
    }
    return columns;
  }
}
