// What the checks and writers ask of an opened table, whether its cells lie in memory or on disk.
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { type SheetCell, type TableBook, type TableSheet, TEXT_SHEET } from '#shared/tables/workbook.ts';

/** A cell with what only the writers need; it never leaves for the page. */
export interface StoredCell extends SheetCell {
  /** CSV: the bytes of the raw field, quotes included. */
  sourceStart?: number;
  sourceEnd?: number;
  quoted?: boolean;
  /** XLSX: the shared string that the value came from. */
  sharedIndex?: number;
  /** XLSX: the runs of a formatted text that is no shared string, as the content of an `is` element without prefixes. */
  richXml?: string;
}

export interface StoredRow {
  cells: StoredCell[];
  /** About its size in the source. */
  weight: number;
}

/** Takes the rows of a sheet as a reader finds them: ascending, and none without a cell. */
export type RowSink = (sheet: TableSheet, rows: StoredRow[]) => void;

/** Whole rows of one sheet, ascending. */
export interface CellBlock {
  sheetId: string;
  cells: StoredCell[];
}

/** What a pass needs when it changes only some rows: to make the other cells takes most of its time. */
export interface RowChoice {
  has(row: number): boolean;
  /** Hears of the shared strings in the cells that are left out. */
  onLeftOut?(sharedIndex: number): void;
}

export interface FormulaName {
  name: string;
  formula: string;
  /** Of a name that is local to a sheet. */
  sheetName?: string;
  /** Of the name of a formatted table. */
  table?: { sheetName: string; range: CellRange /** In lower case. */; columns: string[] };
}

export type CsvEncoding = 'utf8' | 'utf16le' | 'utf16be' | 'gb18030' | 'big5hkscs';

export interface SourceBytes {
  size: number;
  /** The whole source by default. */
  sourceChunks(start?: number, end?: number): AsyncIterable<Uint8Array>;
}

/** The ZIP archive of a workbook; a CSV file has no entries. */
export interface PackageParts {
  /** By name, in archive order, with the unpacked size. */
  entries: ReadonlyMap<string, { size: number }>;
  entryStream(name: string): AsyncIterable<Uint8Array>;
}

export const NO_PARTS: PackageParts = {
  entries: new Map(),
  entryStream(name) {
    throw new Error(`A CSV file has no part ${name}`);
  },
};

export interface TableSource extends SourceBytes, PackageParts {
  /** The cells of its sheets are not read. */
  book: TableBook;
  formulaNames: readonly FormulaName[];
  csvEncoding?: CsvEncoding;
  /** The length of the byte order mark. */
  csvBom?: number;
  /** XLSX: the runs of a formatted shared string. */
  runsOfShared?(index: number): string | undefined;
  /**
   * Sheets in book order. Throws before the next block once the signal has fired. A cell without a formula may be left out
   * when its row isn't chosen.
   */
  iterate(sheetId?: string, signal?: AbortSignal, rows?: RowChoice): AsyncIterable<CellBlock>;
}

const fileSheets = new WeakMap<TableSource, TableSource>();

/** The same source without the sheet of texts, which a writer must not take for one of the file. */
export function withoutTextSheet(source: TableSource): TableSource {
  const sheets = source.book.sheets.filter(({ id }) => id !== TEXT_SHEET.id);
  if (sheets.length === source.book.sheets.length) return source;
  const known = fileSheets.get(source);
  if (known) return known;
  const own: TableSource = {
    ...source,
    book: { ...source.book, sheets },
    async *iterate(sheetId, signal, rows) {
      for (const { id } of sheets)
        if (sheetId === undefined || sheetId === id) yield* source.iterate(id, signal, rows);
    },
  };
  fileSheets.set(source, own);
  return own;
}

export function publicCell({
  sourceStart,
  sourceEnd,
  quoted,
  sharedIndex,
  richXml,
  ...cell
}: StoredCell): SheetCell {
  return cell;
}

export function isStreamed({ book }: Pick<TableSource, 'book'>): boolean {
  return book.storage === 'disk';
}
