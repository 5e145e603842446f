// What a page is made of: its lines, read from top to bottom, as titles, headings, fields, lists, paragraphs and
// tables.

import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { StructureBlockKind, StructureLayoutTable } from '../records/structure-layout.ts';
import { barPartsOf, gfmTable, tableCellText } from './block-texts.ts';
import { isNote, type LayoutItem } from './layout-items.ts';
import { buildLayoutRow, columnsOfRow, type LayoutRow, textRows } from './layout-rows.ts';
import { measurePage, type PageMetrics } from './page-metrics.ts';
import { type PageTables, tablesOfPage } from './page-tables.ts';
import {
  continuesParagraph,
  endsWithField,
  goesOnWithColon,
  joinsFragments,
  type ParagraphLines,
  returnsToMargin,
} from './paragraph-lines.ts';
import { isPageNumberRow, kindOfRow, type RowKind } from './row-kinds.ts';
import { joinParagraphText, type SensitiveBoundaryIndex } from './sensitive-boundary.ts';
import { isLabel, isSectionHeading, numberedItemOf } from './text-tests.ts';

/**
 * A block that carries `lines` is still open: readLine may append the next row to it in place, but
 * only while it is the last one in the list.
 */
export interface PageBlock {
  kind: StructureBlockKind;
  /** Plain text, except for tables, which are Markdown. */
  text: string;
  unitIds: string[];
  lines?: ParagraphLines;
  headingLevel?: number;
  virtualColumnCount?: number;
  table?: StructureLayoutTable;
}

interface Page {
  documentText: string;
  rows: readonly LayoutRow[];
  metrics: PageMetrics;
  tables: PageTables;
  index: SensitiveBoundaryIndex;
}

/** A line without what stands in a table. */
interface Line {
  row: LayoutRow;
  /**
   * Index among the rows of the page. It stays right when `row` is a rebuilt copy, which could not
   * be found in the rows or in the map of tables.
   */
  position: number;
}

/** Blocks that a line begins, and how many lines they take. */
interface Reading {
  blocks: PageBlock[];
  /**
   * At least 1, because the loop over the page moves on by this number.
   */
  lineCount: number;
}

/** The first that makes something of a line decides. */
const READERS: readonly ((line: Line, page: Page) => Reading | undefined)[] = [
  readBarTable,
  readFields,
  readPageNumber,
];

export function classifyPageBlocks(
  document: CanonicalDocumentSidecar,
  pageNumber: number,
  rows: readonly LayoutRow[],
  items: readonly LayoutItem[],
  index: SensitiveBoundaryIndex,
): PageBlock[] {
  // The tables come first, since the margins are measured without the rows that hold their units.
  const tables = tablesOfPage(items, rows, index);
  const metrics = measurePage(document, pageNumber, textRows(rows, tables.unitIds));
  const page: Page = { documentText: document.text, rows, metrics, tables, index };
  const blocks: PageBlock[] = [];
  for (let position = 0; position < rows.length; ) {
    // The map goes by the row object itself, so it is asked with the original row before a copy
    // without table texts is built. A table thus precedes whatever else stands on its first row.
    for (const table of page.tables.atRow.get(rows[position]) ?? []) blocks.push({ kind: 'table', ...table });
    const row = withoutTables(rows[position], page);
    // A row whose texts all belong to tables leaves nothing to read and is passed over.
    position += row ? readLine({ row, position }, page, blocks) : 1;
  }
  return blocks;
}

function withoutTables(row: LayoutRow, { tables, index }: Page): LayoutRow | undefined {
  const items = row.items.filter(({ unitId }) => !tables.unitIds.has(unitId));
  // The same object comes back when nothing was taken out. Otherwise text, box and weight are
  // worked out anew from the texts that remain.
  if (items.length === row.items.length) return row;
  return items.length > 0 ? buildLayoutRow(items, index) : undefined;
}

/** Returns how many lines have been read. */
function readLine(line: Line, page: Page, blocks: PageBlock[]): number {
  for (const read of READERS) {
    const reading = read(line, page);
    if (!reading) continue;
    blocks.push(...reading.blocks);
    return reading.lineCount;
  }
  const { row, position } = line;
  // The neighbours are whole rows, table texts included, while `row` itself has lost them.
  const place = { row, previous: page.rows[position - 1], next: page.rows[position + 1] };
  const open = blocks.at(-1);
  // The open block has to be known before the kind is settled, as a list number is judged by the
  // item before it.
  const kind = withOwnNumber(kindOfRow(place, page.metrics), row, open);
  if (open?.lines && continuesBlock(open, open.lines, { row, kind: kind.kind }, page)) {
    extendBlock(open, row, page.index);
  } else {
    blocks.push({ ...kind, text: row.text, unitIds: unitIdsOf(row), lines: { first: row, last: row } });
  }
  return 1;
}

/** Readers count the items of a list themselves, so a number that they would change stays text. */
function withOwnNumber(found: RowKind, { text }: LayoutRow, previous: PageBlock | undefined): RowKind {
  // After an item numbered 3, a 4 stays a list item, while a 5 becomes a paragraph. Without a
  // number on either side there is nothing to compare, and the kind stands.
  const number = numberedItemOf(text)?.number;
  const before = previous?.kind === 'list' ? numberedItemOf(previous.text)?.number : undefined;
  const isCountedOn = !number || !before || Number(number) === Number(before) + 1;
  return found.kind === 'list' && !isCountedOn ? { ...found, kind: 'paragraph' } : found;
}

/** Lines such as "姓名 | 年龄", of which at least two have the same number of parts. */
function readBarTable({ row, position }: Line, { rows, tables }: Page): Reading | undefined {
  const first = barPartsOf(row.text);
  if (!first || tables.atRow.has(rows[position])) return undefined;
  const parts = [first];
  const unitIds = unitIdsOf(row);
  // `parts.length` is also the distance to the next unread row: with three lines taken, the fourth
  // is at `position + 3`.
  for (let next = rows[position + 1]; next; next = rows[position + parts.length]) {
    const nextParts = barPartsOf(next.text);
    const isApart = tables.atRow.has(next) || next.items.some(({ unitId }) => tables.unitIds.has(unitId));
    // A line with another number of parts ends the table. It is not counted, so the page loop
    // reads it afresh.
    if (isApart || nextParts?.length !== first.length || isSectionHeading(next.text)) break;
    parts.push(nextParts);
    unitIds.push(...unitIdsOf(next));
  }
  if (parts.length < 2) return undefined;
  const text = gfmTable(parts.map((cells) => cells.map(tableCellText)));
  const table: PageBlock = { kind: 'table', text, unitIds, virtualColumnCount: first.length };
  return { blocks: [table], lineCount: parts.length };
}

/** "姓名：张三" beside "年龄：40" */
function readFields({ row }: Line, { index }: Page): Reading | undefined {
  if (row.items.length < 2) return undefined;
  // Where each text is a label by itself, each becomes a field even without a wide gap. Otherwise
  // pieces that stand close together are joined into columns first.
  const fields = row.items.every(({ text }) => isLabel(text))
    ? row.items.map((item) => buildLayoutRow([item], index))
    : columnsOfRow(row, index);
  // One column that is no label is enough to leave the whole row to the later readers.
  if (fields.length < 2 || !fields.every(({ text }) => isLabel(text))) return undefined;
  const blocks = fields.map(
    (field): PageBlock => ({
      kind: 'field',
      text: field.text,
      unitIds: unitIdsOf(field),
      lines: { first: field, last: field },
    }),
  );
  return { blocks, lineCount: 1 };
}

/**
 * Comes after the fields and before any joining, so that a page number neither opens a paragraph
 * nor extends the one above.
 */
function readPageNumber({ row }: Line, { metrics }: Page): Reading | undefined {
  if (!isPageNumberRow(row, metrics)) return undefined;
  // Without its line, no text can join it.
  const block: PageBlock = {
    kind: 'paragraph',
    text: row.text,
    unitIds: unitIdsOf(row),
  };
  return { blocks: [block], lineCount: 1 };
}

const RUNNING_KINDS: ReadonlySet<StructureBlockKind> = new Set(['paragraph', 'field', 'list']);

function continuesBlock(
  block: PageBlock,
  lines: ParagraphLines,
  { row, kind }: { row: LayoutRow; kind: StructureBlockKind },
  { metrics, documentText }: Page,
): boolean {
  const { items } = lines.last;
  // Titles, headings and tables take no further line, and a note on either side keeps the two
  // apart.
  if (!RUNNING_KINDS.has(block.kind) || [...items, ...row.items].some(isNote)) return false;
  // Asked before the kind of the line counts, because a line back at the margin may look like a
  // heading or a field and still belong to the paragraph.
  if (returnsToMargin(lines, row, metrics)) return true;
  if (kind === 'field') return goesOnWithColon(lines.last, row, metrics);
  if (kind !== 'paragraph' || (block.kind === 'field' && endsWithField(lines.last, row, metrics)))
    return false;
  // Either the shape of the lines speaks for going on, or the last piece above and the first piece
  // here adjoin in the document's text. The second reason holds for paragraphs alone.
  return (
    continuesParagraph(lines.last, row, metrics) ||
    (block.kind === 'paragraph' && joinsFragments(items.at(-1)!, row.items[0], documentText))
  );
}

/**
 * The first row is kept because the indent is measured from it; the last one moves on, as the next
 * line is compared with it.
 */
function extendBlock(block: PageBlock, row: LayoutRow, index: SensitiveBoundaryIndex): void {
  block.text = joinParagraphText(block.text, row.text, index);
  block.unitIds.push(...unitIdsOf(row));
  block.lines = { first: block.lines?.first ?? row, last: row };
}

const unitIdsOf = ({ items }: LayoutRow): string[] => items.map(({ unitId }) => unitId);
