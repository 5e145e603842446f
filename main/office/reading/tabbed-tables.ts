// Tables without any lines, whose columns only tabs set apart, as typists and programs that recognise pages write them.
import {
  CONTEXT_LENGTH,
  CONTEXT_PARAGRAPHS,
  type TableCell,
} from '#main/canonical/document-tables/word/docx-tables.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { StoryParagraph } from './story.ts';
import { normalizeDocxText } from './text-form.ts';

/** Two lines may be a letterhead, or a single signature. */
const LEAST_ROWS = 3;
const LONGEST_REST = 10;
const PARAGRAPH_END = '\n\n';

interface Row {
  /** Of the paragraph, among those with text. */
  line: number;
  parts: string[];
}

/**
 * Their cells, each with its place in the text of the document.
 * @param firstId The number of the first table.
 */
export function readTabbedTables(paragraphs: readonly StoryParagraph[], firstId: number): TableCell[] {
  const written = paragraphs.filter(({ text }) => text.trim() !== '');
  const tables = findTables(written);
  if (tables.length === 0) return [];
  const lines = written.map(({ text }) => normalizeDocxText(text));
  const starts: number[] = [];
  let length = 0;
  for (const line of lines) {
    starts.push(length);
    length += line.length + PARAGRAPH_END.length;
  }
  return tables.flatMap((rows, index) => {
    const top = rows[0].line;
    const above = lines.slice(Math.max(0, top - CONTEXT_PARAGRAPHS), top);
    const tableContextBefore = above.join('\n').slice(-CONTEXT_LENGTH);
    return rows.flatMap(({ line, parts }, rowIndex) =>
      cellsOf(parts, lines[line], starts[line]).map((cell) => ({
        source: 'docx',
        tableId: firstId + index,
        rowIndex,
        ...cell,
        rowSpan: 1,
        colSpan: 1,
        ...(tableContextBefore && { tableContextBefore }),
      })),
    );
  });
}

function findTables(written: readonly StoryParagraph[]): Row[][] {
  const tables: Row[][] = [];
  let rows: Row[] = [];
  const finish = () => {
    if (rows.length >= LEAST_ROWS && isTable(rows) && !isContents(rows)) tables.push(rows);
    rows = [];
  };
  written.forEach(({ text, inTable, textbox }, line) => {
    const parts = text.split('\t');
    // A tab may also indent a line.
    const isRow = !inTable && !text.includes('\n') && parts.filter((part) => part.trim()).length > 1;
    const above = rows.at(-1);
    const isBelow = above?.line === line - 1;
    // G7671 below 高铁: what didn't fit in its cell.
    if (isBelow && !inTable && parts.length === 1 && text.length <= LONGEST_REST) return;
    const goesOn = above?.parts.length === parts.length && written[above.line].textbox === textbox;
    if (above && !(goesOn && (isBelow || !hasHeading(parts)))) finish();
    if (isRow) rows.push({ line, parts });
    else finish();
  });
  finish();
  return tables;
}

/**
 * Two columns are seldom more than a text behind its number, or two signatures: only a heading tells a list. What is the same
 * in all rows is no column: “甲方” → 指 → 恒达公司
 */
function isTable(rows: readonly Row[]): boolean {
  const [{ parts }] = rows;
  const columns = parts.filter((_, column) => new Set(rows.map((row) => row.parts[column].trim())).size > 1);
  return columns.length > 2 || hasHeading(parts);
}

const hasHeading = (parts: readonly string[]): boolean =>
  parts.some((part) => isListedLabel(normalizeDocxText(part).trim()));

const PAGE_NUMBER = /^[-–\s]*(\d{1,3})[-–\s]*$/;

/** 2.1 → 付款 → 7 */
function isContents(rows: readonly Row[]): boolean {
  const pages = rows.map(({ parts }) => Number(PAGE_NUMBER.exec(parts.at(-1)!)?.[1]));
  return pages.every((page, index) => page >= (pages[index - 1] ?? 0));
}

function cellsOf(parts: readonly string[], line: string, lineStart: number) {
  let at = 0;
  return parts.flatMap((part, colIndex) => {
    const text = normalizeDocxText(part).trim();
    if (!text) return [];
    // Between two words the line has a blank in place of the tab, or nothing.
    while (line[at]?.trim() === '') at++;
    const start = at;
    for (let left = withoutSpace(text).length; left > 0 && at < line.length; at++)
      if (line[at].trim()) left--;
    return [{ colIndex, text, position: { start: lineStart + start, end: lineStart + at } }];
  });
}
