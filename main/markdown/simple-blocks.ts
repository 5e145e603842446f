// Reads paragraphs of one line, headings and tables that hold nothing but text and words in bold. Nearly all of a
// contract is made of these, and the parser, which weighs every character against all that Markdown knows, takes far
// longer.
import type { Heading, Paragraph, PhrasingContent, Table, TableCell, TableRow } from 'mdast';

type SimpleBlock = Paragraph | Heading | Table;
type Position = NonNullable<Paragraph['position']>;

interface Line {
  number: number;
  /** Where it begins. */
  offset: number;
}

/** Begins no other block than a paragraph. */
const TEXT_START = /^(?:[\p{L}\u2010-\u2027\u3000-\u303F\uFF01-\uFF5E]|\*\*|\\[!-/:-@[-`{-~]|\d(?!\d*[.)]))/u;
const HEADING = /^(#{1,6}) (?=[^ ])/;
const PIECE = /\*\*(?!\*)|<br\/>|(?:[^\\*_`~<&[\]\r\t]+|\\[!-/:-@[-`{-~])+/y;
const ESCAPE = /\\(.)/g;
/** Read as a link, also without a mark. */
const ADDRESS = /@|https?:\/\/|www\./i;
const PUNCTUATION = /[\p{P}\p{S}]/u;

/** Nothing when the source may mean more, or no empty line follows the block. */
export function readSimpleBlock(source: string, start: number): SimpleBlock | undefined {
  const isTable = source[start] === '|';
  let end = source.indexOf('\n', start);
  while (isTable && end >= 0 && source[end + 1] === '|') end = source.indexOf('\n', end + 1);
  if (end < 0) end = source.length;
  if (end + 1 < source.length && source[end + 1] !== '\n') return undefined;
  if (source[end - 1] === ' ') return undefined;
  const text = source.slice(start, end);
  return isTable ? readTable(text) : readLine(text);
}

function readLine(text: string): Paragraph | Heading | undefined {
  const line = { number: 1, offset: 0 };
  const position = between(line, 0, text.length);
  const mark = HEADING.exec(text);
  if (!mark) {
    const children = TEXT_START.test(text) ? readInline(text, line, 0) : undefined;
    return children && { type: 'paragraph', children, position };
  }
  const depth = mark[1].length as Heading['depth'];
  const children = text.endsWith('#') ? undefined : readInline(text.slice(depth + 1), line, depth + 1);
  return children && { type: 'heading', depth, children, position };
}

function readTable(text: string): Table | undefined {
  const rows: TableRow[] = [];
  let offset = 0;
  const lines = text.split('\n').map((written, index) => {
    const line = { number: index + 1, offset };
    offset += written.length + 1;
    return { written, line };
  });
  const [header, separator, ...others] = lines;
  if (!separator?.written.startsWith('| --- |')) return undefined;
  for (const { written, line } of [header, ...others]) {
    const row = readRow(written, line);
    if (!row) return undefined;
    rows.push(row);
  }
  const align = rows[0].children.map(() => null);
  if (separator.written !== `|${' --- |'.repeat(align.length)}`) return undefined;
  const last = lines[lines.length - 1];
  const { end } = between(last.line, 0, last.written.length);
  return { type: 'table', align, children: rows, position: { start: between(header.line, 0, 0).start, end } };
}

function readRow(written: string, line: Line): TableRow | undefined {
  const cells: TableCell[] = [];
  for (let at = 0, bar = 0; at < written.length; at = bar) {
    bar = nextBar(written, at + 1);
    if (bar < 0) return undefined;
    let [start, end] = [at + 1, bar];
    while (start < end && written[start] === ' ') start++;
    while (start < end && written[end - 1] === ' ') end--;
    const children = readInline(written.slice(start, end), line, start);
    if (!children) return undefined;
    // The last cell has the bar that closes the row.
    if (bar === written.length - 1) bar++;
    cells.push({ type: 'tableCell', children, position: between(line, at, bar) });
  }
  return { type: 'tableRow', children: cells, position: between(line, 0, written.length) };
}

function nextBar(text: string, from: number): number {
  for (let at = from; at < text.length; at++) {
    if (text[at] === '|') return at;
    if (text[at] === '\\') at++;
  }
  return -1;
}

/** @param from Where the text begins in its line. */
function readInline(text: string, line: Line, from: number): PhrasingContent[] | undefined {
  const children: PhrasingContent[] = [];
  let bold: { children: PhrasingContent[]; at: number } | undefined;
  for (let at = 0; at < text.length; at = PIECE.lastIndex) {
    PIECE.lastIndex = at;
    const piece = PIECE.exec(text)?.[0];
    if (!piece) return undefined;
    const end = PIECE.lastIndex;
    const position = between(line, from + at, from + end);
    if (piece === '<br/>') (bold?.children ?? children).push({ type: 'html', value: piece, position });
    else if (piece !== '**') {
      const value = piece.replace(ESCAPE, '$1');
      if (ADDRESS.test(value)) return undefined;
      (bold?.children ?? children).push({ type: 'text', value, position });
    } else if (!bold) {
      if (!isBoundTo(text[end], text[at - 1])) return undefined;
      bold = { children: [], at };
    } else {
      if (!isBoundTo(text[at - 1], text[end])) return undefined;
      const whole = between(line, from + bold.at, from + end);
      children.push({ type: 'strong', children: bold.children, position: whole });
      bold = undefined;
    }
  }
  return bold ? undefined : children;
}

/** Whether a mark belongs to the character on its one side, by what stands on the other. */
function isBoundTo(inside = ' ', outside = ' '): boolean {
  if (/\s/.test(inside)) return false;
  return !PUNCTUATION.test(inside) || /\s/.test(outside) || PUNCTUATION.test(outside);
}

function between({ number, offset }: Line, start: number, end: number): Position {
  const pointAt = (at: number) => ({ line: number, column: at + 1, offset: offset + at });
  return { start: pointAt(start), end: pointAt(end) };
}
