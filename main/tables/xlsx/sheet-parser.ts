import { localName, type XmlAttributes, type XmlListener } from '#main/base/xml/xml-reader.ts';
import { withAllDigits } from '#shared/tables/all-digits.ts';
import { excelAddress, excelPosition, excelRange } from '#shared/tables/cell-address.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import { MAX_SHEET_COLUMNS, MAX_SHEET_ROWS } from '#shared/tables/table-limits.ts';
import type { TableSheet } from '#shared/tables/workbook.ts';
import { rowLimit, TABLE_STREAM_LIMITS, tableFormatError, tableLimit } from '../table-limits.ts';
import type { StoredCell, StoredRow } from '../table-source.ts';
import type { CellStyle } from './cell-styles.ts';
import { isTrue } from './package-parts.ts';
import { StringCollector } from './shared-strings.ts';

const PIXELS_PER_POINT = 4 / 3;
/** About what a cell's tags take. */
const CELL_WEIGHT = 40;

export function widenSheet(sheet: TableSheet, { r2, c2 }: Pick<CellRange, 'r2' | 'c2'>): void {
  sheet.rows = Math.max(sheet.rows, r2 + 1);
  sheet.cols = Math.max(sheet.cols, c2 + 1);
}

/**
 * Turns a worksheet part into rows, and enters its layout into the sheet. Each row is handed on at once: the sooner its cells
 * go, the less the garbage collector has to copy. They still lack what needs other cells or parts: shared strings, shared
 * formulas, and with them `display` and `literals`.
 */
export class SheetParser implements XmlListener {
  /** Rows, and elements outside of them, where a part may be long without harm. */
  finished = 0;
  readonly #sheet: TableSheet;
  readonly #styleOf: (styleId: number) => CellStyle;
  readonly #onRow: (row: StoredRow) => void;
  readonly #hiddenCols = new Set<number>();
  #hasRoot = false;
  #inData = false;
  #views = 0;
  #columnsDescribed = 0;
  #rowIndex = -1;
  #row: StoredRow | undefined;
  #cell: StoredCell | undefined;
  #reading: 'v' | 'f' | undefined;
  #inline: StringCollector | undefined;

  constructor(
    sheet: TableSheet,
    styleOf: (styleId: number) => CellStyle,
    onRow: (row: StoredRow) => void = () => undefined,
  ) {
    this.#sheet = sheet;
    this.#styleOf = styleOf;
    this.#onRow = onRow;
  }

  open(name: string, attributes: XmlAttributes): void {
    const local = localName(name);
    if (this.#inline) this.#inline.open(local, attributes);
    else if (this.#cell) this.#openInCell(this.#cell, local, attributes);
    else if (!this.#inData) this.#openLayout(local, attributes);
    else if (local === 'row') this.#openRow(attributes);
    else if (local === 'c') this.#openCell(attributes);
  }

  text(text: string): void {
    if (this.#inline) this.#inline.text(text);
    else if (this.#cell && this.#reading === 'v') this.#cell.text += text;
    else if (this.#cell && this.#reading === 'f') this.#cell.formula += text;
  }

  close(name: string): void {
    const local = localName(name);
    this.#reading = undefined;
    if (this.#cell) this.#closeInCell(this.#cell, local);
    else if (local === 'sheetData') this.#inData = false;
    else if (local === 'row' && this.#row) {
      this.finished += 1;
      this.#onRow(this.#row);
      this.#row = undefined;
    }
  }

  #openRow({ r, hidden, ht }: XmlAttributes): void {
    const index = r === undefined ? this.#rowIndex + 1 : Number(r) - 1;
    // Of two cells at one address the review would show only one.
    if (this.#row || !Number.isInteger(index) || index <= this.#rowIndex || index >= MAX_SHEET_ROWS) {
      throw tableFormatError('工作表行地址重复或无序，请另存副本后导入');
    }
    this.#rowIndex = index;
    this.#row = { cells: [], weight: 0 };
    if (isTrue(hidden)) this.#sheet.hiddenRows.push(index);
    if (Number(ht) >= 0) this.#sheet.rowHeights[index] = Number(ht) * PIXELS_PER_POINT;
  }

  #openCell({ r, t: type = 'n', s }: XmlAttributes): void {
    const previous = this.#row?.cells.at(-1)?.col ?? -1;
    // A row or cell without an address follows the one before it.
    const ref = r ?? excelAddress(this.#rowIndex, previous + 1);
    const { row, col } = excelPosition(ref);
    if (!this.#row || row !== this.#rowIndex || col <= previous) {
      throw tableFormatError('工作表单元格地址重复或无序，请另存副本后导入');
    }
    const styleId = Number(s) || 0;
    const { numberFormat, css } = this.#styleOf(styleId);
    this.#cell = {
      ref,
      row,
      col,
      text: '',
      display: '',
      type,
      styleId,
      numberFormat,
      hasCachedResult: false,
      css,
      literals: [],
    };
    this.#row.cells.push(this.#cell);
    widenSheet(this.#sheet, { r2: row, c2: col });
  }

  #openInCell(cell: StoredCell, local: string, attributes: XmlAttributes): void {
    if (local === 'is') this.#inline = new StringCollector();
    else if (local === 'v') {
      cell.hasCachedResult = true;
      this.#reading = local;
    } else if (local === 'f') {
      cell.formula = '';
      if (attributes.t) cell.formulaKind = attributes.t;
      if (attributes.si) cell.formulaGroup = attributes.si;
      if (attributes.ref) cell.formulaRange = attributes.ref;
      this.#reading = local;
    }
  }

  #closeInCell(cell: StoredCell, local: string): void {
    if (this.#inline) {
      if (local !== 'is') {
        this.#inline.close(local);
        return;
      }
      const { value, xml } = this.#inline.record;
      if (cell.type === 'inlineStr') cell.text = value;
      if (cell.type === 'inlineStr' && xml) cell.richXml = xml;
      this.#inline = undefined;
    } else if (local === 'c' && this.#row) {
      const { cellText } = TABLE_STREAM_LIMITS;
      if (cell.text.length > cellText) tableLimit(`单元格超过 ${cellText} 字符，请整理副本后导入`);
      if (cell.type === 'n') {
        cell.text = withAllDigits(cell.text);
        // Many a library writes an empty one beside its formulas.
        if (!cell.text) cell.hasCachedResult = false;
      }
      this.#row.weight += CELL_WEIGHT + cell.text.length + (cell.formula?.length ?? 0);
      if (this.#row.weight > TABLE_STREAM_LIMITS.rowBytes) rowLimit();
      this.#cell = undefined;
    }
  }

  #openLayout(local: string, attributes: XmlAttributes): void {
    if (!this.#hasRoot && local !== 'worksheet') throw tableFormatError('工作表 XML 无效');
    this.#hasRoot = true;
    this.finished += 1;
    const sheet = this.#sheet;
    if (local === 'sheetData') this.#inData = true;
    else if (local === 'col') this.#describeColumns(attributes);
    else if (local === 'sheetView' || local === 'customSheetView') this.#views++;
    else if (local === 'pane' && this.#views === 1 && attributes.state?.startsWith('frozen')) {
      sheet.freezeRows = Number(attributes.ySplit) || 0;
      sheet.freezeCols = Number(attributes.xSplit) || 0;
    } else if (local === 'mergeCell') {
      const range = excelRange(attributes.ref ?? '');
      if (sheet.merges.push(range) > TABLE_STREAM_LIMITS.merges) tableLimit('合并单元格过多，请拆分工作簿');
      widenSheet(sheet, range);
    }
  }

  #describeColumns({ min, max, hidden, width }: XmlAttributes): void {
    const end = Math.min(Number(max), MAX_SHEET_COLUMNS);
    for (let col = Math.max(Math.trunc(Number(min)) - 1, 0); col < end; col++) {
      // A file that describes every column over and over would keep the loop busy for hours.
      if (++this.#columnsDescribed > 100 * MAX_SHEET_COLUMNS) throw tableFormatError('工作表 XML 无效');
      if (Number(width) >= 0) this.#sheet.colWidths[col] = 7 * Number(width) + 5;
      if (!isTrue(hidden) || this.#hiddenCols.has(col)) continue;
      this.#hiddenCols.add(col);
      this.#sheet.hiddenCols.push(col);
    }
  }
}
