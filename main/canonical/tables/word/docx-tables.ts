// The tables of a Word file as one flat list of cells, the form in which table detection reads every kind of table.
import { unzipSync } from 'fflate';
import { normalizeForMatch } from '#main/canonical/normalize-for-match.ts';
import { childNamed, type DocxElement, docxXmlParser, textBelow } from './docx-xml.ts';

const MAIN_PART = 'word/document.xml';
const TABLE = 'w:tbl';
const PARAGRAPH = 'w:p';
const CONTEXT_PARAGRAPHS = 3;
const CONTEXT_LENGTH = 600;
/** Word knows at most 63 columns; a damaged file must not make us count to billions. */
const MOST_COLUMNS = 1024;

/** A cell with text; empty cells have no record. */
export interface TableCell {
  /** The kind of document that it comes from: "docx", "markdown-gfm". */
  source: string;
  /** Counts the tables of the document from 0. */
  tableId: number;
  rowIndex: number;
  /** The grid column where the cell starts. */
  colIndex: number;
  /** In the form of `normalizeForMatch`, trimmed. */
  text: string;
  rowSpan: number;
  colSpan: number;
  /** The last paragraphs before the table. */
  tableContextBefore?: string;
  /** Continues a vertical merge and repeats the text of its first cell. */
  isMergedContinuation?: boolean;
  mergeOwnerRowIndex?: number;
  /** The column's label in the same table on the page before. */
  inheritedColumnLabel?: string;
}

/** Names a cell throughout table detection. Matches carry the coordinates of their cell in `meta`. */
export function tableCellKey(
  cell: Pick<TableCell, 'tableId' | 'rowIndex' | 'colIndex'> | Record<string, unknown>,
): string {
  return `${cell.tableId}:${cell.rowIndex}:${cell.colIndex}`;
}

/** Fails when the file is no ZIP package or its main part no XML. */
export function extractDocxTableCells(docx: Uint8Array): TableCell[] {
  const part = unzipSync(docx, { filter: ({ name }) => name === MAIN_PART })[MAIN_PART];
  if (!part) return [];
  const document = childNamed(docxXmlParser.parse(new TextDecoder().decode(part)), 'w:document');
  const body = childNamed(document, 'w:body');
  if (!body) return [];
  const contexts = readTableContexts(body);
  return collectDocxTables(body).flatMap((table, tableId) =>
    readTableCells(table, tableId, contexts.get(table)),
  );
}

/**
 * Numbers the tables. An element's own tables come before those that lie deeper in it, and those deeper ones are
 * taken tag by tag: table numbers are part of stored unit ids, so this order must stay.
 */
function collectDocxTables(element: DocxElement, found: DocxElement[] = []): DocxElement[] {
  const others = new Map<string, DocxElement[]>();
  for (const child of element.children) {
    if (child.name === TABLE) {
      found.push(child);
      collectDocxTables(child, found);
    } else if (child.children.length > 0) {
      const sameName = others.get(child.name);
      if (sameName) sameName.push(child);
      else others.set(child.name, [child]);
    }
  }
  for (const group of others.values()) for (const child of group) collectDocxTables(child, found);
  return found;
}

/** What stands before each table. A paragraph counts for what follows it in the same element, at any depth. */
function readTableContexts(body: DocxElement): Map<DocxElement, string> {
  const contexts = new Map<DocxElement, string>();
  const visit = (element: DocxElement, before: readonly string[]) => {
    let paragraphs = before;
    for (const child of element.children) {
      if (child.name === TABLE) contexts.set(child, paragraphs.join('\n').slice(-CONTEXT_LENGTH));
      visit(child, paragraphs);
      const text = child.name === PARAGRAPH && flattenDocxParagraphText(child);
      if (text) paragraphs = [...paragraphs, text].slice(-CONTEXT_PARAGRAPHS);
    }
  };
  visit(body, []);
  return contexts;
}

function flattenDocxParagraphText(paragraph: DocxElement): string {
  return normalizeForMatch(textBelow(paragraph)).trim();
}

/** A table inside the cell has its own records. */
function flattenDocxCellText(cell: DocxElement): string {
  return normalizeForMatch(textBelow(cell, TABLE)).trim();
}

interface CellSpan {
  colSpan: number;
  merge: 'start' | 'continuation' | 'none';
}

function readDocxCellSpan(cell: DocxElement): CellSpan {
  const properties = childNamed(cell, 'w:tcPr');
  const columns = Number.parseInt(childNamed(properties, 'w:gridSpan')?.attributes['w:val'] ?? '', 10);
  const merge = childNamed(properties, 'w:vMerge');
  const startsMerge = merge?.attributes['w:val'] === 'restart';
  return {
    colSpan: Math.min(Math.max(1, columns || 1), MOST_COLUMNS),
    merge: merge ? (startsMerge ? 'start' : 'continuation') : 'none',
  };
}

interface OpenMerge {
  text: string;
  /** Known in the first column of the merge only. */
  ownerRowIndex?: number;
}

function readTableCells(table: DocxElement, tableId: number, context: string | undefined): TableCell[] {
  const cells: TableCell[] = [];
  const openMerges = new Map<number, OpenMerge>();
  const rows = table.children.filter(({ name }) => name === 'w:tr');
  for (const [rowIndex, row] of rows.entries()) {
    let colIndex = 0;
    for (const element of row.children) {
      if (element.name !== 'w:tc') continue;
      const { colSpan, merge } = readDocxCellSpan(element);
      const opened = merge === 'continuation' ? openMerges.get(colIndex) : undefined;
      const text = merge === 'continuation' ? (opened?.text ?? '') : flattenDocxCellText(element);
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
          ...(context && { tableContextBefore: context }),
          ...(merge === 'continuation' && { isMergedContinuation: true }),
          ...(opened?.ownerRowIndex !== undefined && { mergeOwnerRowIndex: opened.ownerRowIndex }),
        });
      }
      colIndex += colSpan;
    }
  }
  return cells;
}
