// The one record of a workbook that readers, writers, recognition and the page all see. Rows and columns count from 0.
import type { Replacement } from '../replace-spans.ts';
import type { CSV_DELIMITERS, ExcelReviewEntity } from '../workspace/drafts.ts';
import type { CellRange } from './recognition-progress.ts';
import type { TableFormat } from './table-format.ts';

export type CsvDelimiter = (typeof CSV_DELIMITERS)[number];

export interface CellAddress {
  sheetId: string;
  cellRef: string;
}

/** Its offsets are those in the formula, quotes included. */
export interface FormulaLiteral {
  text: string;
  start: number;
  end: number;
}

export interface CellCss {
  color?: string;
  backgroundColor?: string;
  fontSize?: string;
  fontWeight?: string;
  fontStyle?: string;
  textAlign?: string;
  whiteSpace?: string;
}

export interface SheetCell {
  ref: string;
  row: number;
  col: number;
  /** The stored value; of a formula, its saved result. */
  text: string;
  display: string;
  /** As in the file: "n", "s", "str", "inlineStr", "b", "e" or "d". */
  type: string;
  styleId: number;
  numberFormat?: string;
  /** Without the equals sign. */
  formula?: string;
  /** "shared", "array" or "dataTable". */
  formulaKind?: string;
  formulaGroup?: string;
  formulaRange?: string;
  hasCachedResult: boolean;
  /** Cells of one style share this record. */
  css: CellCss;
  literals: FormulaLiteral[];
}

export interface TableImage {
  /** Sheet id, drawing path and the anchor's place in the drawing, joined by colons. */
  id: string;
  sheetId: string;
  range: CellRange;
  mediaPath: string;
  drawingPath: string;
  relationshipId: string;
  /** Whether it can be masked. */
  supported: boolean;
  dataUrl?: string;
}

/** A table within a sheet, as the analysis of its structure finds it. */
export interface SheetRegion {
  id: string;
  range: CellRange;
  headerRows: number[];
  /** Its values stand behind their labels, so that its columns say nothing. */
  isForm?: boolean;
  /** The columns whose words say what stands to their right, though the table has headings. */
  labels?: number[];
  /** By column, top to bottom. */
  headers: Record<number, string[]>;
  fields: Record<number, string>;
  /** By column, how much speaks for each kind of values. */
  weights?: Record<number, Readonly<Record<string, number>>>;
}

export interface TableSheet {
  id: string;
  name: string;
  path: string;
  hidden: boolean;
  /** Row by row. */
  cells: SheetCell[];
  images: TableImage[];
  merges: CellRange[];
  hiddenRows: number[];
  hiddenCols: number[];
  /** In pixels, as are the widths. */
  rowHeights: Record<number, number>;
  colWidths: Record<number, number>;
  /** The used extent, at least 1. */
  rows: number;
  cols: number;
  freezeRows: number;
  freezeCols: number;
  structure?: SheetRegion[];
}

/**
 * What people have written beside the cells is reviewed as one more sheet, which no file has: a row for each comment, text
 * box, header or choice. A real sheet can't have a slash in its name.
 */
export const TEXT_SHEET = { id: 'texts-beside-cells', name: '批注/其他文字' } as const;

export interface TableBook {
  /** SHA-256 of the source. */
  sourceFingerprint: string;
  /** Unset means XLSX. */
  sourceFormat?: TableFormat;
  csvDelimiter?: CsvDelimiter;
  /** Dates count from 1904. */
  date1904?: boolean;
  sheets: TableSheet[];
  /** The names of those that hold a chart alone, and the like. */
  otherSheets?: string[];
  warnings: string[];
  cellCount: number;
  hasFormulas?: boolean;
  /** The lists of cells are an excerpt. */
  paged?: boolean;
  /** Of all cells, where the lists are an excerpt. */
  tokensInText?: string[];
  storage?: 'disk';
}

export interface FormulaPlan {
  /** Formulas that will be written as their saved result. */
  affected: (CellAddress & { result: string })[];
  /** Masked cells that some formula reads. */
  sources: CellAddress[];
  /** Why the workbook can't be written with its formulas. */
  blockers: string[];
  /** The one of them that other formats don't help with. */
  missingResult?: string;
}

export type TableOutputFormat = TableFormat | 'values' | 'md';

/** What leaves the tabs beside the texts that the workbook itself masks, by the name of the sheet. */
export type SheetNameMarks = Record<string, SheetNameMark[]>;

interface SheetNameMark extends Replacement {
  /** A restore may name who is meant, even where stars stand for several that share a short name. */
  isRestorable?: boolean;
}

/** A place outside the cells where a masked text still stands after an export. */
export interface TableLeftover {
  /** For the user: "批注", "页眉页脚". */
  place: string;
  sheetName?: string;
  /** Empty for a place that recognition has not read. */
  texts: string[];
}

export interface TableOutputResult {
  leftovers: TableLeftover[];
  /** The pictures in the file, which nothing has read. */
  uncheckedImages?: number;
  /** For the user: what the file doesn't hold any more, beside what is masked. */
  removed?: string[];
  /** The tabs that have changed, by their names in the source. */
  renamedSheets?: ReadonlyMap<string, string>;
  /** From pseudonyms that were written as one to the text that they stand for. */
  joinedPseudonyms?: ReadonlyMap<string, string>;
  /** The keys of the cells that held a number before they got pseudonyms. A CSV file knows of no numbers. */
  numberCells?: ReadonlySet<string>;
  /** On the results of formulas that showed a part of a masked text. */
  marksOnResults?: readonly ExcelReviewEntity[];
  /** By the key of a cell, where the link led that left with its text. */
  cellLinks?: ReadonlyMap<string, string>;
}

export interface CellRestoreFallback {
  reason: 'excel-cell-count-mismatch' | 'excel-cell-queue-invalid';
  token: string;
  cellKey: string;
  documentCount: number;
  mappingCount: number;
}

export interface TableRestoreCounts {
  replacements: number;
  restoreFallbacks: CellRestoreFallback[];
  cellQueuedReplacements: number;
  /** The texts in formulas that may keep a pseudonym. */
  leftInFormulas?: string[];
  /** Those in cells, of a table that is worked on from the disk. */
  leftInCells?: string[];
  /** For the user: what could have sent the originals out. */
  removed?: string[];
}

export function emptySheet(id: string, name: string, path: string, hidden = false): TableSheet {
  return {
    id,
    name,
    path,
    hidden,
    cells: [],
    images: [],
    merges: [],
    hiddenRows: [],
    hiddenCols: [],
    rowHeights: {},
    colWidths: {},
    rows: 1,
    cols: 1,
    freezeRows: 0,
    freezeCols: 0,
  };
}
