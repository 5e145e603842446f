// The tables of a Word file as one flat list of cells, the form in which table detection reads every kind of table.
import { decodeXml } from '#main/base/xml/xml-reader.ts';
import { childNamed, isElement, newChild, parseXml, type XmlElement } from '#main/base/xml/xml-tree.ts';
import { openZip } from '#main/base/zip/memory-zip.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { withFieldTexts } from '#shared/docx/field-texts.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { clamp } from '#shared/numbers.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { unitBetween } from '../numbers/amount-values.ts';

const MAIN_PART = 'word/document.xml';
const TABLE = 'w:tbl';
const PARAGRAPH = 'w:p';
const CELL = 'w:tc';
const CELL_PROPERTIES = 'w:tcPr';
export const CONTEXT_PARAGRAPHS = 3;
export const CONTEXT_LENGTH = 600;
const LONGEST_NOTE = 200;
/** Word knows at most 63 columns; a damaged file must not make us count to billions. */
const MOST_COLUMNS = 1024;
/** Two texts side by side may be anything. */
const LEAST_HEADINGS = 3;

/** A cell with text; empty cells have no record. */
export interface TableCell {
  /** The kind of document that it comes from: "docx", "markdown-gfm". */
  source: string;
  /** Counts the tables of the document from 0. */
  tableId: number;
  rowIndex: number;
  /** The grid column where the cell starts. */
  colIndex: number;
  /** In the form of `normalizeForMatch`, trimmed. Of its line ends only those before a label are kept. */
  text: string;
  rowSpan: number;
  colSpan: number;
  /** Its place in the text of the document, where the reader knows it. */
  position?: TextSpan;
  /** The last paragraphs before the table. */
  tableContextBefore?: string;
  /** The unit of its numbers, where a text beside the table gives it: 单位：万元 below its last row */
  unitOutside?: string;
  /** Continues a vertical merge and repeats the text of its first cell. */
  isMergedContinuation?: boolean;
  mergeOwnerRowIndex?: number;
  /** The column's label in the same table on the page before. */
  inheritedColumnLabel?: string;
  /** The headings of its table, where they stand in an earlier part of it. Their rows count up to -1. */
  headingsAbove?: readonly TableCell[];
}

/** Names a cell throughout table detection. Matches carry the coordinates of their cell in `meta`. */
export function tableCellKey(cell: Partial<Pick<TableCell, 'tableId' | 'rowIndex' | 'colIndex'>>): string {
  return `${cell.tableId}:${cell.rowIndex}:${cell.colIndex}`;
}

/** Fails when the file is no ZIP package or its main part no XML. */
export function extractDocxTableCells(docx: Uint8Array, mainPart = MAIN_PART): TableCell[] {
  // Whoever reads the text has judged the other entries.
  const zip = openZip(docx, { faults: new Map() });
  const part = zip.entries.get(mainPart);
  if (!part) return [];
  const { root } = parseXml(withFieldTexts(decodeXml(zip.read(part))), { closed: keepTextOnly });
  const body = root.name === 'w:document' ? childNamed(root, 'w:body') : undefined;
  if (!body) return [];
  const contexts = readTableContexts(body);
  const headers = new Map<XmlElement | undefined, readonly TableCell[]>();
  return collectDocxTables(body).flatMap((table, tableId) => {
    const context = contexts.get(table);
    const cells = readTableCells(table, tableId, context);
    const first = cells.filter(({ rowIndex }) => rowIndex === 0);
    const isHeader =
      first.some(({ text }) => isListedLabel(text)) || !first.some(({ text }) => VALUE.test(text));
    const goesOn = !isHeader && gridOf(table) === gridOf(context?.above);
    const header = (goesOn && headers.get(context?.above)) || headingsInTabs(table, context, cells) || first;
    headers.set(table, header);
    if (header === first) return cells;
    const labels = new Map(header.map(({ colIndex, text }) => [colIndex, text]));
    const headingsAbove = header.map((cell) => ({ ...cell, tableId, rowIndex: -1 }));
    return cells.map((cell) => ({
      ...cell,
      inheritedColumnLabel: labels.get(cell.colIndex),
      headingsAbove,
    }));
  });
}

/** Converters set a table's headings above it, when no lines surround them: 日期 → 起点 → 交通费 */
function headingsInTabs(
  table: XmlElement,
  context: TableContext | undefined,
  cells: readonly TableCell[],
): TableCell[] | undefined {
  const texts = (context?.lineAbove ?? '')
    .trim()
    .split(TAB)
    .map((text) => inOneLine(text).trim());
  const columns = childNamed(table, 'w:tblGrid')?.children.filter(isElement).length;
  if (texts.length < LEAST_HEADINGS || texts.length !== columns) return undefined;
  if (!texts.some(isListedLabel) || texts.some((text) => /[\d：:]/.test(text))) return undefined;
  const top = cells.filter(({ rowIndex }) => rowIndex === cells[0].rowIndex);
  const holdsValues = top.some(({ text }) => /\d/.test(text));
  const isHeader = !holdsValues && top.length === columns;
  if (isHeader || top.some(({ text }) => isListedLabel(text))) return undefined;
  // Of 基本工资 in a narrow column the second line is the first row of the table.
  const rests = new Map(holdsValues ? [] : top.map((cell) => [cell.colIndex, cell.text]));
  return texts.flatMap((upper, colIndex) => {
    const text = upper + (rests.get(colIndex) ?? '');
    return text ? { source: 'docx', tableId: -1, rowIndex: -1, colIndex, text, rowSpan: 1, colSpan: 1 } : [];
  });
}

/** A header holds no number but years: 指标 | 2021 | 2022 */
const VALUE = /^(?!(?:19|20)\d\d$)[¥￥]?\d[\d,.]*[万元]{0,2}$/;

/** The widths of its columns, which a table keeps when it is cut in two. */
function gridOf(table: XmlElement | undefined): string | undefined {
  const columns = childNamed(table, 'w:tblGrid')?.children.filter(isElement);
  return columns?.map(({ attributes }) => attributes['w:w']).join();
}

/**
 * Numbers the tables. An element's own tables come before those that lie deeper in it, and those deeper ones are
 * taken tag by tag: table numbers are part of stored unit ids, so this order must stay.
 */
function collectDocxTables(element: XmlElement, found: XmlElement[] = []): XmlElement[] {
  const others = new Map<string, XmlElement[]>();
  for (const child of element.children) {
    if (!isElement(child)) continue;
    if (child.name === TABLE) {
      found.push(child);
      collectDocxTables(child, found);
    } else if (child.children.some(isElement)) {
      const sameName = others.get(child.name);
      if (sameName) sameName.push(child);
      else others.set(child.name, [child]);
    }
  }
  for (const group of others.values()) for (const child of group) collectDocxTables(child, found);
  return found;
}

interface TableContext {
  before: string;
  unitOutside?: string;
  /** The table that ends right before this one. */
  above?: XmlElement;
  /** The last line of the paragraph right before it, with its tabs. */
  lineAbove?: string;
}

/** What stands around each table. A paragraph counts for what follows it in the same element, at any depth. */
function readTableContexts(body: XmlElement): Map<XmlElement, TableContext> {
  const contexts = new Map<XmlElement, TableContext>();
  const visit = (element: XmlElement, before: readonly string[]) => {
    let paragraphs = before;
    let above: TableContext | undefined;
    let last: XmlElement | undefined;
    let lineAbove: string | undefined;
    for (const child of element.children) {
      if (!isElement(child)) continue;
      if (child.name === TABLE) {
        above = { before: paragraphs.join('\n').slice(-CONTEXT_LENGTH), above: above && last, lineAbove };
        last = child;
        lineAbove = undefined;
        contexts.set(child, above);
      }
      visit(child, paragraphs);
      const text = child.name === PARAGRAPH && flattenDocxParagraphText(child);
      if (!text) continue;
      lineAbove = textBelow(child, UNREAD_IN_PARAGRAPHS)
        .split(LINE_END)
        .findLast((line) => line.trim());
      if (above) above.unitOutside = unitBetween(above.before, text.slice(0, LONGEST_NOTE));
      above = undefined;
      paragraphs = [...paragraphs, text].slice(-CONTEXT_PARAGRAPHS);
    }
  };
  visit(body, []);
  return contexts;
}

/** What the running text leaves out as well: what a revision took away, reading aids, older copies of drawings. */
const UNREAD = ['w:del', 'w:moveFrom', 'w:rt', 'mc:Fallback'];
const UNREAD_IN_PARAGRAPHS: ReadonlySet<string> = new Set(UNREAD);
/** A table inside the cell has its own records. */
const UNREAD_IN_CELLS: ReadonlySet<string> = new Set([...UNREAD, TABLE]);

/** Word's own sign for a line break. No XML can hold it. */
const LINE_END = '\v';
/** Nor this one. */
const TAB = '\f';
/**
 * The lines of a narrow cell are one text, but 目前情况： below 现居地址：北京市朝阳区 begins another value. The label is all in
 * one line: 建国 between 姓名：欧阳 and 性别： is no part of it.
 */
const BEFORE_LABEL =
  /(?<!\v)\v+(?=[^\S\v]*(?:\p{Script=Han}[^\S\v]*){2,10}(?:[（(][^（）()\v]{1,16}[）)][^\S\v]*)?[：:])/u;

/** The text below an element in document order. */
function textBelow({ name, children }: XmlElement, unread: ReadonlySet<string>): string {
  if (name === 'w:noBreakHyphen') return '-';
  if (name === 'w:br') return LINE_END;
  if (name === 'w:t' || name === 'm:t') return children.join('');
  let text = '';
  for (const child of children) {
    if (!isElement(child) || unread.has(child.name)) continue;
    // A tab stop of the paragraph's format has the same name.
    text += name === 'w:r' && child.name === 'w:tab' ? TAB : textBelow(child, unread);
  }
  return name === PARAGRAPH ? text + LINE_END : text;
}

/** 维修 above 基金：45600 in a narrow cell */
const OVER_TWO_LINES = /(?<=^|\v)[^\v：:]{1,8}\v+[^\v（(：:]{1,10}(?=[（(：:])/gu;
const withWholeLabels = (text: string): string =>
  text.replace(OVER_TWO_LINES, (lines) => {
    const label = withoutSpace(lines);
    return isListedLabel(label) ? label : lines;
  });

const inOneLine = (text: string): string => normalizeForMatch(text.replace(/[\v\f]/g, ''));

function holdsTable({ children }: XmlElement): boolean {
  return children.some((child) => isElement(child) && (child.name === TABLE || holdsTable(child)));
}

/** A long table has more runs and paragraphs than memory is quickly found for, and only the text of its cells is read. */
function keepTextOnly(element: XmlElement): void {
  const { name, children } = element;
  if (name !== PARAGRAPH && name !== CELL) return;
  if (!children.some(isElement) || holdsTable(element)) return;
  const text = newChild(element, 't', [textBelow(element, UNREAD_IN_PARAGRAPHS)]);
  const properties = name === CELL ? childNamed(element, CELL_PROPERTIES) : undefined;
  element.children = properties ? [properties, text] : [text];
}

function flattenDocxParagraphText(paragraph: XmlElement): string {
  return inOneLine(textBelow(paragraph, UNREAD_IN_PARAGRAPHS)).trim();
}

function flattenDocxCellText(cell: XmlElement): string {
  const text = withWholeLabels(textBelow(cell, UNREAD_IN_CELLS).replaceAll(TAB, ''));
  return text.split(BEFORE_LABEL).map(inOneLine).join('\n').trim();
}

interface CellSpan {
  colSpan: number;
  merge: 'start' | 'continuation' | 'none';
}

function readDocxCellSpan(cell: XmlElement): CellSpan {
  const properties = childNamed(cell, CELL_PROPERTIES);
  const columns = Number.parseInt(childNamed(properties, 'w:gridSpan')?.attributes['w:val'] ?? '', 10);
  const merge = childNamed(properties, 'w:vMerge');
  const startsMerge = merge?.attributes['w:val'] === 'restart';
  return {
    colSpan: clamp(columns || 1, 1, MOST_COLUMNS),
    merge: merge ? (startsMerge ? 'start' : 'continuation') : 'none',
  };
}

/** What the fields of a form stand in, also whole rows and cells. */
const CONTROLS: ReadonlySet<string> = new Set(['w:sdt', 'w:sdtContent', 'w:customXml']);

/** The children with a name, also those within content controls. */
function childrenNamed({ children }: XmlElement, name: string): XmlElement[] {
  return children.filter(isElement).flatMap((child) => {
    if (child.name === name) return child;
    return CONTROLS.has(child.name) ? childrenNamed(child, name) : [];
  });
}

interface OpenMerge {
  text: string;
  /** Known in the first column of the merge only. */
  ownerRowIndex?: number;
}

function readTableCells(
  table: XmlElement,
  tableId: number,
  { before, unitOutside }: TableContext = { before: '' },
): TableCell[] {
  const cells: TableCell[] = [];
  const openMerges = new Map<number, OpenMerge>();
  for (const [rowIndex, row] of childrenNamed(table, 'w:tr').entries()) {
    let colIndex = 0;
    for (const element of childrenNamed(row, CELL)) {
      const { colSpan, merge } = readDocxCellSpan(element);
      const own = flattenDocxCellText(element);
      // Some programs leave a text in the cells that a merge hides, and it leaves with the file.
      const opened = merge === 'continuation' && !own ? openMerges.get(colIndex) : undefined;
      const text = own || (opened?.text ?? '');
      if (merge !== 'continuation') {
        for (let column = colIndex; column < colIndex + colSpan; column++) openMerges.delete(column);
      }
      if (merge === 'start' && text) {
        for (let column = colIndex; column < colIndex + colSpan; column++) openMerges.set(column, { text });
        openMerges.set(colIndex, { text, ownerRowIndex: rowIndex });
      }
      if (text) {
        cells.push({
          source: 'docx',
          tableId,
          rowIndex,
          colIndex,
          text,
          rowSpan: merge === 'start' ? 2 : 1,
          colSpan,
          ...(before && { tableContextBefore: before }),
          ...(unitOutside && { unitOutside }),
          ...(opened && { isMergedContinuation: true }),
          ...(opened?.ownerRowIndex !== undefined && { mergeOwnerRowIndex: opened.ownerRowIndex }),
        });
      }
      colIndex += colSpan;
    }
  }
  return cells;
}
