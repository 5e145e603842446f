// Tables that are none to most readers of Markdown: pandoc draws them with dashes or as a grid, whoever copies from a
// spreadsheet has tabs, and assistants put theirs into code blocks.

import type { TextSpan } from '#shared/entities/pii-match.ts';
import { barsIn, cutAtColumns, type Line, MEASURES } from './text-columns.ts';

export interface DrawnCell {
  /** Where it begins, also without a text. */
  at: number;
  /** What each of its lines holds, without the blanks around it. */
  texts: TextSpan[];
}

type Row = DrawnCell[];

export interface DrawnTable {
  firstLine: number;
  /** The one behind its last. */
  endLine: number;
  rows: Row[];
}

/** `rows` are missing where these lines only begin as a table does. */
interface Reading {
  endLine: number;
  rows?: Row[];
}

/** "+-----+=====+" and "├─────┼─────┤", of two columns or more */
export const GRID_BORDER = /^ *[+┌├└╔╠╚](?:[-=:─═]+[+┬┼┴┤┐┘╦╬╩╣╗╝]){2,} *$/;
const GRID_ROW = /^ *[|│║].*[|│║] *$/;
/** "------- ----" */
export const DASHED_COLUMNS = /^ *-{2,}(?: +-{2,})+ *$/;
/** Above and below a table whose cells may have several lines. */
export const DASHED_EDGE = /^ *-{5,} *$/;
/** "| --- | :-: |" */
const PIPE_RULE = /^ *\|(?: *:?-+:? *\|)+ *$/;
const PIPE_ROW = /^ *\|.*\| *$/;
/** What two blanks part. */
const WORDS = /\S+(?: \S+)*/g;
/** 7, 2015-2018, but not 30天以内 */
const VALUE = /^ *\d[^年月天]*$/;
const TALLEST_HEADING = 12;
const FEWEST_TABBED = 3;

const isBlank = (line: Line | undefined): boolean => !line?.text.trim();
const isFilled = ({ texts }: DrawnCell): boolean => texts.length > 0;

/** @param isCode Whether pipe tables are looked for, too: elsewhere the parser reads them. */
export function findDrawnTables(lines: readonly Line[], isCode: boolean): DrawnTable[] {
  const tables: DrawnTable[] = [];
  for (let at = 0; at < lines.length; ) {
    const reading = isBlank(lines[at])
      ? undefined
      : (readGrid(lines, at) ??
        readDashed(lines, at) ??
        (isCode ? readPipes(lines, at) : undefined) ??
        readTabs(lines, at));
    if (reading?.rows) tables.push({ firstLine: at, endLine: reading.endLine, rows: reading.rows });
    at = reading?.endLine ?? at + 1;
  }
  return tables;
}

function cellOf({ text, start }: Line, from: number, to: number): DrawnCell {
  const own = text.slice(from, to);
  const first = start + from + own.search(/\S|$/);
  const end = first + own.trim().length;
  return { at: start + from, texts: end > first ? [{ start: first, end }] : [] };
}

/** A row of several lines. */
const joined = (lines: readonly Row[]): Row =>
  lines[0].map(({ at }, column) => ({ at, texts: lines.flatMap((row) => row[column].texts) }));

function cellsAtBars(line: Line, border: string): Row {
  const bars = barsIn(line.text, border);
  return bars.slice(1).map((end, index) => cellOf(line, bars[index] + 1, end));
}

function readGrid(lines: readonly Line[], first: number): Reading | undefined {
  if (!GRID_BORDER.test(lines[first].text)) return undefined;
  const bands: Row[][] = [];
  /** "+====+" below the headings, as pandoc draws it, who has a line between all rows. */
  let hasRule = false;
  let endLine = first;
  for (; endLine < lines.length; endLine++) {
    const line = lines[endLine];
    if (GRID_BORDER.test(line.text)) {
      bands.push([]);
      hasRule ||= line.text.includes('=');
    } else if (GRID_ROW.test(line.text)) bands[bands.length - 1].push(cellsAtBars(line, lines[first].text));
    else break;
  }
  const isClosed = bands.pop()?.length === 0;
  const filled = bands.filter((band) => band.length > 0);
  const width = filled[0]?.[0].length ?? 0;
  if (!isClosed || width < 2 || filled.flat().some((row) => row.length !== width)) return { endLine };
  // Databases draw a line below the headings and above the totals, and none between the rows.
  const isRow = (row: Row) => {
    const count = row.filter(isFilled).length;
    return hasRule ? count === width : isFilled(row[0]) || 2 * count > width;
  };
  const [headings, ...lists] = filled;
  const isList = headings.length === 1 && (lists.length === 1 || !hasRule) && lists.flat().every(isRow);
  return { endLine, rows: isList ? filled.flat() : filled.map(joined) };
}

function readDashed(lines: readonly Line[], first: number): Reading | undefined {
  const isAt = (pattern: RegExp, at: number) => at < lines.length && pattern.test(lines[at].text);
  const hasEdge = isAt(DASHED_EDGE, first);
  const top = hasEdge ? first + 1 : first;
  let rule = top;
  while (rule < top + (hasEdge ? TALLEST_HEADING : 1) && !isBlank(lines[rule]) && !isAt(DASHED_COLUMNS, rule))
    rule++;
  if (!isAt(DASHED_COLUMNS, rule)) return undefined;

  const endsAtGap = !hasEdge && rule > top;
  const isEdge = (at: number) => isAt(DASHED_EDGE, at) || isAt(DASHED_COLUMNS, at);
  let end = rule + 1;
  while (end < lines.length && !isEdge(end) && !(endsAtGap && isBlank(lines[end]))) end++;
  if (!endsAtGap && end === lines.length) return undefined;

  const headings = lines.slice(top, rule);
  const body = lines.slice(rule + 1, end);
  const cells = cellsBelowDashes(lines[rule].text, [...headings, ...body.filter((line) => !isBlank(line))]);
  if (!cells) return undefined;
  const rows = headings.length > 0 ? [joined(cells.splice(0, headings.length))] : [];
  // Empty lines part the rows, where some of them have several lines.
  const hasGaps = body.some(isBlank);
  let isNew = true;
  let next = 0;
  for (const line of body) {
    if (!isBlank(line)) {
      const row = cells[next++];
      rows.push(isNew || !hasGaps ? row : joined([rows.pop()!, row]));
    }
    isNew = isBlank(line);
  }
  const isTable = rows.length > 1 && rows[0].filter(isFilled).length > 1;
  return isTable ? { endLine: isEdge(end) ? end + 1 : end, rows } : undefined;
}

/** Nothing where the lines don't keep to the columns. */
function cellsBelowDashes(rule: string, lines: readonly Line[]): Row[] | undefined {
  const starts = Array.from(rule.matchAll(/-+/g), ({ index }) => index);
  for (const measure of MEASURES) {
    const cuts = lines.map(({ text }) => cutAtColumns(text, starts, measure));
    if (cuts.every((own) => own !== undefined))
      return lines.map((line, index) =>
        cuts[index].map((from, column) => cellOf(line, from, cuts[index][column + 1] ?? line.text.length)),
      );
  }
  // Assistants don't always hit the column.
  const rows = lines.map((line) =>
    Array.from(line.text.matchAll(WORDS), ({ 0: { length }, index }) => cellOf(line, index, index + length)),
  );
  return rows.every((row) => row.length === starts.length) ? rows : undefined;
}

function readPipes(lines: readonly Line[], first: number): Reading | undefined {
  const isRow = (at: number) => at < lines.length && PIPE_ROW.test(lines[at].text);
  const rule = lines[first + 1]?.text;
  if (!isRow(first) || !isRow(first + 1) || !PIPE_RULE.test(rule)) return undefined;
  let endLine = first + 2;
  while (isRow(endLine)) endLine++;
  const rows = [lines[first], ...lines.slice(first + 2, endLine)].map((line) => cellsAtBars(line, rule));
  return { endLine, ...(rows[0].length > 1 && { rows }) };
}

/** Source code begins its lines with tabs. */
function readTabs(lines: readonly Line[], first: number): Reading | undefined {
  const tabsIn = (at: number) => (lines[at]?.text.split('\t').length ?? 0) - 1;
  const count = tabsIn(first);
  if (count < 1) return undefined;
  let endLine = first + 1;
  while (tabsIn(endLine) === count) endLine++;
  const written = lines.slice(first, endLine).map(({ text }) => text.split('\t'));
  const rows = written.map((cells, row) => {
    let from = 0;
    return cells.map(({ length }) => {
      const cell = cellOf(lines[first + row], from, from + length);
      from += length + 1;
      return cell;
    });
  });
  const begun = rows.filter(([cell]) => isFilled(cell));
  const isTable =
    rows.length >= FEWEST_TABBED &&
    isFilled(rows[0][0]) &&
    2 * begun.length > rows.length &&
    // 第一章, a tab and its page head nothing, nor do a year and an employer.
    !written[0].some((cell) => VALUE.test(cell)) &&
    // Two columns with words in both are labels and what stands behind them.
    (count > 1 || !written.slice(1).some(([, value]) => /\p{L}{2}/u.test(value)));
  return { endLine, ...(isTable && { rows }) };
}
