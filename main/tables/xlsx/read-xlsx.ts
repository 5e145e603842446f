/*
 * Reads a workbook into a book while its rows go to the caller in batches. Styles and shared
 * strings come first, because cells are resolved against them as their row is parsed. The sheets
 * follow in the order declared, and what stands beside their rows comes back as a tree for the
 * text sheet. Previews and the names for formulas need the sheets to be known. The text sheet
 * joins last, so that those steps don't take it for a sheet of the workbook.
 */
import { localName } from '#main/base/xml/xml-reader.ts';
import { relationshipId, treeListener, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { emptySheet, type TableBook, type TableSheet, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { rangeOrNothing } from '../formulas/formula-references.ts';
import { formulaLiterals, shiftedFormula } from '../formulas/formula-text.ts';
import { fixedAddress, quotedSheet } from '../formulas/plain-references.ts';
import { TABLE_STREAM_LIMITS, tableFormatError, tableLimit } from '../table-limits.ts';
import {
  type FormulaName,
  isStreamed,
  type PackageParts,
  type RowSink,
  type StoredCell,
  type StoredRow,
} from '../table-source.ts';
import { besideRows } from './beside-rows.ts';
import { type CellStyle, cellStyles } from './cell-styles.ts';
import { formatValue } from './number-format.ts';
import {
  child,
  children,
  isTrue,
  ofKind,
  ownText,
  partStream,
  readPackageXml,
  readPartRelationships,
  WORKBOOK_PART,
  workbookPart,
} from './package-parts.ts';
import { readLongPart, readSharedStrings, type SharedStringStore } from './shared-strings.ts';
import { SheetParser } from './sheet-parser.ts';
import { addPreviews, readPictures } from './sheet-pictures.ts';
import { TextSheet } from './text-sheet.ts';

/** xl/externalLinks/externalLink1.xml */
const UNREVIEWED_PART = /pivotCache|cellimages|(?:externalLinks|richData|embeddings)\//i;
/** A large sheet has tens of thousands of these, and nobody writes in them. */
const WORDLESS = /^(?:mergeCell|hyperlink|brk|col|cellWatch|ignoredError)$/;

/** So many go on together: enough to spare the taker work, and few enough to be gone soon. */
const BATCH_CELLS = 100;

/**
 * For an index that the shared strings don't have: the cell becomes empty and adds no weight to
 * its row.
 */
const NO_STRING = { value: '', weight: 0 };

/**
 * The text for hidden content starts with a blank because the sheet's name is put before it.
 */
const MEMORY_TEXTS = {
  macros: '首期不支持含宏的工作簿',
  unreviewed: '包含外部链接、透视缓存、新式图片或其他复杂对象；其内容未自动审查，原格式导出保留未处理对象。',
  hidden: ' 包含隐藏内容，审查视图展开显示并标记原隐藏状态。',
};
const STREAMED_TEXTS: typeof MEMORY_TEXTS = {
  macros: '暂不支持含宏的工作簿',
  unreviewed: '包含外部链接或其他复杂对象，其内容未自动审查；原格式导出按现有安全限制处理。',
  hidden: ' 包含隐藏内容，审查视图展开显示。',
};

export interface XlsxReading {
  /**
   * Filled before the first sheet is read, then looked up by the index that a cell holds.
   */
  strings: SharedStringStore;
  /**
   * Called with whole rows, and its result isn't awaited.
   */
  onRows: RowSink;
  /**
   * Awaited before the next sheet starts. The text sheet gets this call too, but no progress call.
   */
  onSheetRead?(sheet: TableSheet): void | Promise<void>;
  /** After each sheet: how many have been read, and how many the workbook declares. For callers outside the application. */
  onSheetProgress?(read: number, declared: number): void;
}

/** Fills in the book, all but its cells and their count, and answers the defined names. */
export async function readXlsx(
  parts: PackageParts,
  book: TableBook,
  reading: XlsxReading,
): Promise<FormulaName[]> {
  const texts = isStreamed({ book }) ? STREAMED_TEXTS : MEMORY_TEXTS;
  if (parts.entries.has('xl/vbaProject.bin')) throw tableFormatError(texts.macros);
  const { root: workbook } = await readPackageXml(parts, WORKBOOK_PART);
  if (!child(workbook, 'sheets')) throw tableFormatError('XLSX 工作表清单无效');
  if (isTrue(child(workbook, 'workbookPr')?.attributes.date1904)) book.date1904 = true;
  if ([...parts.entries.keys()].some((name) => UNREVIEWED_PART.test(name)))
    book.warnings.push(texts.unreviewed);

  const stylesPath = await workbookPart(parts, 'styles');
  const styleOf = cellStyles(stylesPath ? (await readPackageXml(parts, stylesPath)).root : undefined);
  const stringsPath = await workbookPart(parts, 'sharedStrings');
  if (stringsPath) await readSharedStrings(parts.entryStream(stringsPath), reading.strings);

  const textSheet = new TextSheet();
  const worksheets = ofKind(await readPartRelationships(parts, WORKBOOK_PART), 'worksheet');
  const declared = children(child(workbook, 'sheets'), 'sheet');
  for (const element of declared) {
    // A sheet is tied to its part by relationship id, and only worksheets are looked through. A
    // chart sheet finds no path, so just its name is kept, with a warning.
    const path = worksheets.find(({ id }) => id === relationshipId(element))?.target;
    if (!path) {
      (book.otherSheets ??= []).push(element.attributes.name ?? '');
      book.warnings.push('有不支持的工作表载体，未进入审查。');
      continue;
    }
    const { sheetId = '', name = '', state } = element.attributes;
    // Marks name their sheet by its id, and the export by its part.
    if (sheetId === TEXT_SHEET.id || book.sheets.some((other) => other.id === sheetId || other.path === path))
      throw tableFormatError('XLSX 工作表清单无效');
    const sheet = emptySheet(sheetId, name, path, state === 'hidden' || state === 'veryHidden');
    book.sheets.push(sheet);
    textSheet.addSheet(sheet, await readSheet(partStream(parts, path), book, sheet, styleOf, reading));
    await readPictures(parts, book, sheet);
    if (sheet.hidden || sheet.hiddenRows.length > 0 || sheet.hiddenCols.length > 0)
      book.warnings.push(name + texts.hidden);
    await reading.onSheetRead?.(sheet);
    reading.onSheetProgress?.(book.sheets.length, declared.length);
  }
  // Has to come before the text sheet is added, or a workbook of nothing but chart sheets could
  // pass with that one.
  if (book.sheets.length === 0) throw tableFormatError('没有可审查的工作表');
  await addPreviews(parts, book);
  // Two chart sheets, for example, have pushed the same sentence twice.
  book.warnings = [...new Set(book.warnings)];
  // Tables are looked up by the path of each sheet in the book, so this too must precede the text
  // sheet.
  const names = [...readFormulaNames(workbook), ...(await readTableNames(parts, book))];
  await textSheet.addParts(parts, workbook);
  await addTextSheet(textSheet, book, reading);
  return names;
}

/**
 * Treats the text sheet like one that was read: into the book, then its rows, here in a single
 * batch, then onSheetRead. If there was nothing to tell, the book stays as it is.
 */
async function addTextSheet(textSheet: TextSheet, book: TableBook, reading: XlsxReading): Promise<void> {
  const found = textSheet.finish();
  if (!found) return;
  const { sheet, rows } = found;
  book.sheets.push(sheet);
  reading.onRows(sheet, rows);
  await reading.onSheetRead?.(sheet);
  // One comment is no header of the next.
  sheet.structure = [];
}

async function readTableNames(parts: PackageParts, { sheets }: TableBook): Promise<FormulaName[]> {
  const names: FormulaName[] = [];
  for (const { path, name: sheetName } of sheets) {
    for (const { target } of ofKind(await readPartRelationships(parts, path), 'table')) {
      // A damaged table costs its formulas, not the workbook.
      const table = await readPackageXml(parts, target).catch(() => undefined);
      if (!table) continue;
      const { root } = table;
      // displayName goes before name. A table that has neither, or whose ref is no range, gives no
      // entry.
      const { displayName: name = root.attributes.name, ref = '' } = root.attributes;
      const range = rangeOrNothing(ref);
      if (!name || !range) continue;
      const columns = children(child(root, 'tableColumns'), 'tableColumn').map(({ attributes }) =>
        (attributes.name ?? '').replaceAll('_x000a_', '\n').toLowerCase(),
      );
      const formula = quotedSheet(sheetName) + fixedAddress(range);
      names.push({ name, formula, table: { sheetName, range, columns } });
    }
  }
  return names;
}

function readFormulaNames(workbook: XmlElement): FormulaName[] {
  const sheets = children(child(workbook, 'sheets'), 'sheet');
  return children(child(workbook, 'definedNames'), 'definedName').flatMap((element) => {
    const { name = '', localSheetId } = element.attributes;
    const formula = ownText(element);
    if (localSheetId === undefined) return [{ name, formula }];
    // localSheetId is a position in the list of sheets counted from 0, not a sheetId: 1 means the
    // second sheet. A name whose sheet doesn't exist is dropped rather than made valid for the
    // whole workbook.
    const sheet = /^\d+$/.test(localSheetId) ? sheets[Number(localSheetId)] : undefined;
    return sheet ? [{ name, formula, sheetName: sheet.attributes.name }] : [];
  });
}

/** Answers what stands beside the rows. */
async function readSheet(
  chunks: AsyncIterable<Uint8Array>,
  book: TableBook,
  sheet: TableSheet,
  styleOf: (styleId: number) => CellStyle,
  { strings, onRows }: XlsxReading,
): Promise<XmlElement> {
  const formulas = sheetFormulas(isStreamed({ book }));
  let batch: StoredRow[] = [];
  let batchCells = 0;
  const handOver = () => {
    if (batch.length > 0) onRows(sheet, batch);
    // Starts a new array instead of emptying the old one, which the taker may still hold.
    batch = [];
    batchCells = 0;
  };
  const parser = new SheetParser(sheet, styleOf, (row) => {
    if (row.cells.length === 0) return;
    for (const cell of row.cells) {
      // <c t="s"/> is an empty cell; as an index its text would name the first string of the workbook.
      if (cell.type === 's' && cell.text !== '') {
        cell.sharedIndex = Number(cell.text);
        const { value, weight } = strings.get(cell.sharedIndex) ?? NO_STRING;
        cell.text = value;
        row.weight += weight;
      }
      row.weight += cell.richXml?.length ?? 0;
      // Must follow the lookup of the string, since until then the text of such a cell is its
      // index.
      cell.display = displayOf(cell, book);
      if (cell.formula === undefined) continue;
      book.hasFormulas = true;
      formulas.complete(cell);
    }
    batch.push(row);
    batchCells += row.cells.length;
    // Rows aren't split, so a batch may exceed the limit: two rows of 60 cells go on together as
    // 120.
    if (batchCells >= BATCH_CELLS) handOver();
  });
  const rest = treeListener({
    closed({ name, parent }) {
      // Relies on the element just closed being its parent's last child.
      if (WORDLESS.test(localName(name))) parent?.children.pop();
    },
  });
  await readLongPart(chunks, besideRows(parser, rest), () => parser.finished);
  handOver();
  // Fills in formulas of cells whose rows were handed over before, by changing the same objects. A
  // taker that had copied them would miss the result.
  formulas.finish();
  return rest.document().root;
}

function displayOf({ type, text, numberFormat = 'General' }: StoredCell, { date1904 }: TableBook): string {
  if (type === 'b') return isTrue(text) ? 'TRUE' : 'FALSE';
  return formatValue(text, type, numberFormat, date1904);
}

/** Gives each cell of a shared group its own formula. Cells that went to disk can't wait for a later master. */
function sheetFormulas(cellsLeave: boolean) {
  // Keyed by the group's number in the sheet, so each sheet needs a fresh set.
  const masters = new Map<string | undefined, { formula: string; ref: string }>();
  const waiting: StoredCell[] = [];
  const inherit = (cell: StoredCell) => {
    const master = masters.get(cell.formulaGroup);
    // With the master A2&"x" in C2, the cell C1 gets A1&"x". A group whose master never came gives
    // #REF!.
    cell.formula = master ? shiftedFormula(master.formula, master.ref, cell.ref) : '#REF!';
    cell.literals = formulaLiterals(cell.formula);
  };
  return {
    complete(cell: StoredCell): void {
      const { formula = '', formulaKind, formulaGroup, ref } = cell;
      // A cell with text of its own keeps it, and becomes the master if it is shared. A shared
      // cell without text inherits, or waits when its master hasn't come yet; if cells leave for
      // disk, it is refused instead.
      if (formula || formulaKind !== 'shared') {
        cell.literals = formulaLiterals(formula);
        if (formulaKind === 'shared') masters.set(formulaGroup, { formula, ref });
        if (cellsLeave && masters.size > TABLE_STREAM_LIMITS.formulaGroups)
          tableLimit('共享公式组过多，请拆分工作簿');
      } else if (masters.has(formulaGroup)) inherit(cell);
      else if (cellsLeave)
        throw tableFormatError('共享公式主单元格缺失或顺序不受支持，请在 Excel/WPS 中另存副本');
      else waiting.push(cell);
    },
    finish: () => waiting.forEach(inherit),
  };
}
