import { groupBy } from '#shared/group-by.ts';
import { containsExcelCell } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import {
  applyCellReplacements,
  maskedSpans,
  selectedExcelEntities,
  type TableEntity,
} from '#shared/tables/table-entities.ts';
import type { SheetCell, TableSheet } from '#shared/tables/workbook.ts';
import { daysOf } from '#shared/tables/written-date.ts';
import { withAllDigits } from '../xlsx/number-format.ts';
import { renamedSheets } from '../xlsx/words-beside-cells.ts';
import { type FoundText, textFinder } from './text-finder.ts';

/** 1.10101199003071E+17: what A1&"" makes of an identity number that was typed as a number. */
const WITH_EXPONENT = /[1-9](?:\.\d+)?E\+?\d+/g;

const TELLING = /\p{L}{2}|\d{6}/u;

type Cover = TableEntity & { range: CellRange };

/** The live entities of a request, as the writers ask for them: cell by cell. */
export class TableMasks {
  readonly live: TableEntity[];
  readonly #byCell: Map<string, Map<string, TableEntity[]>>;
  readonly #coversByRow = new Map<string, Map<number, Cover[]>>();
  readonly #byText: Map<string, TableEntity[]>;
  #find: ((text: string) => FoundText[]) | undefined;

  /** The entities have passed their check. */
  constructor(entities: readonly TableEntity[], date1904?: boolean) {
    this.live = selectedExcelEntities(entities);
    const inText = this.live.filter(({ target }) => target !== 'image');
    const bySheet = [...groupBy(inText, ({ sheetId }) => sheetId)];
    this.#byCell = new Map(bySheet.map(([id, own]) => [id, groupBy(own, ({ cellRef }) => cellRef)]));
    this.#byText = groupBy(inText, ({ text }) => text);
    // The result of a formula repeats a date as the number that it is kept as.
    for (const [text, own] of [...this.#byText]) {
      const days = daysOf(text, date1904);
      if (days !== undefined) this.#byText.set(String(days), own);
    }
    for (const cover of this.live.filter((entity): entity is Cover => entity.target === 'image')) {
      const rows = this.#coversByRow.get(cover.sheetId) ?? new Map<number, Cover[]>();
      this.#coversByRow.set(cover.sheetId, rows);
      for (let row = cover.range.r1; row <= cover.range.r2; row++)
        rows.set(row, [...(rows.get(row) ?? []), cover]);
    }
  }

  entitiesOn(sheetId: string, ref: string): TableEntity[] | undefined {
    return this.#byCell.get(sheetId)?.get(ref);
  }

  /** Where texts that are masked in some cell stand in this one. A single character says nothing inside a longer text. */
  maskedTextsIn(text: string): FoundText[] {
    this.#find ??= textFinder(this.#byText.keys());
    const found = this.#find(text).filter((one) => one.text.length > 1 || text.length === 1);
    for (const { 0: written, index: start } of text.matchAll(WITH_EXPONENT)) {
      const digits = withAllDigits(written);
      if (digits !== written && this.#byText.has(digits))
        found.push({ text: digits, start, end: start + written.length });
    }
    return found;
  }

  /** For what people write beside the cells. A few digits there mostly mean something else: the 12 of "12月". */
  inWords(text: string): string {
    let written = '';
    let done = 0;
    for (const found of this.maskedTextsIn(text).sort((a, b) => a.start - b.start)) {
      if (found.start < done || !TELLING.test(found.text)) continue;
      const [{ replacement }] = this.#byText.get(found.text) as TableEntity[];
      // Rules for cells would take an asterisk for any text.
      written += text.slice(done, found.start) + replacement.replaceAll('*', '＊');
      done = found.end;
    }
    return written + text.slice(done);
  }

  renamedSheets(sheets: readonly Pick<TableSheet, 'name'>[]): Map<string, string> {
    return renamedSheets(
      sheets.map(({ name }) => name),
      (text) => this.inWords(text),
    );
  }

  /** As an export writes them. */
  sheetNames(sheets: readonly Pick<TableSheet, 'name'>[]): string[] {
    const renamed = this.renamedSheets(sheets);
    return sheets.map(({ name }) => renamed.get(name) ?? name);
  }

  /**
   * What is replaced in a cell that is written as a value; nothing for a cell without marks. The saved result of a
   * formula repeats what it read, so it also loses the texts that are masked elsewhere.
   */
  spansOn(sheetId: string, cell: SheetCell): TableEntity[] | undefined {
    const own = this.entitiesOn(sheetId, cell.ref);
    const marked = own && maskedSpans(cell, own);
    // A name in the formula alone leaves its result the number or date that it is.
    const spans = marked?.length ? marked : undefined;
    if (cell.formula === undefined || cell.type === 'b') return spans;
    const repeated = this.maskedTextsIn(cell.text)
      // Some digits of a sum are no copy of a number.
      .filter(({ text }) => cell.type !== 'n' || text === cell.text)
      .filter(({ start, end }) => !spans?.some((span) => span.start < end && start < span.end))
      .map(
        (found): TableEntity => ({
          ...(this.#byText.get(found.text) as TableEntity[])[0],
          ...found,
          text: cell.text.slice(found.start, found.end),
          target: 'value',
        }),
      );
    return repeated.length > 0 ? [...(spans ?? []), ...repeated] : spans;
  }

  maskedText(sheetId: string, cell: SheetCell): string | undefined {
    const spans = this.spansOn(sheetId, cell);
    return spans && applyCellReplacements(cell.text, spans);
  }

  /** Of a cell under a masked picture: the replacement in the first cell, the empty text in the others. */
  coverText(sheetId: string, row: number, col: number): string | undefined {
    const cover = this.#coversByRow
      .get(sheetId)
      ?.get(row)
      ?.find(({ range }) => containsExcelCell(range, row, col));
    return cover && (cover.range.r1 === row && cover.range.c1 === col ? cover.replacement : '');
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
