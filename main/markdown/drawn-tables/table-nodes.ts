// Puts the drawn tables of a document into its syntax tree, in which they are paragraphs, lines and code.

import type { Code, Nodes, PhrasingContent, Root, RootContent, Table, TableCell } from 'mdast';
import { oncePer } from '#main/base/lazily.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { movePositions, parseWhole } from '../syntax-tree.ts';
import { type DrawnCell, type DrawnTable, findDrawnTables } from './find-tables.ts';
import { type Line, linesOf } from './text-columns.ts';

/** Nearly all documents have none, and are left at once. */
const MAY_DRAW = /^[ \t]*(?:[+┌╔][-=:─═]|--+ +--|\|[ :]*-)|\t/m;
/** What the parser takes the lines of such a table for. */
const LINES: ReadonlySet<string> = new Set(['paragraph', 'thematicBreak', 'heading', 'list', 'code']);
/**
 * tablesWithin goes down into these. A list is among LINES as well, so it is first tried as lines
 * of a table and searched for fenced code only when no table touches it.
 */
const HOLDS_BLOCKS: ReadonlySet<string> = new Set(['list', 'listItem', 'blockquote']);
/** They are tied to other places of the document. */
const REFERENCES: ReadonlySet<string> = new Set(['linkReference', 'imageReference', 'footnoteReference']);
const FENCE = /^(?:`{3}|~{3})/;
/**
 * A cell without any of these signs becomes one text node and is never handed to the parser.
 */
const HAS_MARKUP = /[\\*_`~<&[\]@]|:\/\/|www\./i;
/** So that "1." and "#" at the start of a cell are read as text. */
const BEFORE_CELL = 'x ';

/**
 * Holds the nodes themselves, so a copy of a table made with a spread is no longer known as drawn.
 */
const drawnTables = new WeakSet<Table>();
export const isDrawnTable = (table: Table): boolean => drawnTables.has(table);

export function withDrawnTables(tree: Root, source: string): Root {
  // Passing the test only starts the search. The given tree stays as it is, since root and lists
  // are copied wherever their children may change.
  return MAY_DRAW.test(source) ? { ...tree, children: withTables(tree.children, source) } : tree;
}

const rangeOf = ({ position }: Nodes): TextSpan => ({
  start: position!.start.offset!,
  end: position!.end.offset!,
});

const isFenced = (node: Nodes, source: string): node is Code =>
  node.type === 'code' && FENCE.test(source.slice(rangeOf(node).start, rangeOf(node).start + 3));

function withTables(nodes: readonly RootContent[], source: string): RootContent[] {
  // Even places hold runs of possible table lines, odd ones a single other node. Paragraph,
  // heading, fenced code, paragraph become [p, h], [code], [p]; two other nodes in a row have an
  // empty run between them.
  const runs: RootContent[][] = [[]];
  for (const node of nodes) {
    if (LINES.has(node.type) && !isFenced(node, source)) runs[runs.length - 1].push(node);
    else runs.push([node], []);
  }
  return runs.flatMap((run, index) =>
    index % 2 === 0 ? tablesInText(run, source) : tablesWithin(run[0], source),
  );
}

/** In the code blocks of lists, too. */
function tablesWithin(node: RootContent, source: string): RootContent[] {
  if (isFenced(node, source)) return tablesInCode(node, source);
  if (!HOLDS_BLOCKS.has(node.type) || !('children' in node)) return [node];
  const children = (node.children as RootContent[]).flatMap((child) => tablesWithin(child, source));
  return [{ ...node, children } as RootContent];
}

/** Some lines of a document. */
interface Stretch {
  source: string;
  lines: readonly Line[];
  /** Of the first line. */
  number: number;
}

const numberAt = ({ lines, number }: Stretch, offset: number): number =>
  number + firstPassing(lines.length, (index) => lines[index].end >= offset);

function tablesInText(nodes: readonly RootContent[], source: string): RootContent[] {
  if (nodes.length === 0) return [];
  // Back to the start of the line, as the node may begin behind an indent and the columns are
  // counted from the line's first character.
  const start = source.lastIndexOf('\n', rangeOf(nodes[0]).start - 1) + 1;
  const lines = linesOf(source.slice(start, rangeOf(nodes[nodes.length - 1]).end), start);
  const stretch = { source, lines, number: nodes[0].position!.start.line };
  const tables = findDrawnTables(lines, false).flatMap((table) => {
    const span = spanOf(stretch, table);
    const blocks = [...blocksAt(nodes, span)];
    return canBeTable(blocks, span.start, source)
      ? tableNode(
          stretch,
          table,
          blocks.every(({ type }) => type === 'code'),
        )
      : [];
  });
  const read: RootContent[] = [];
  let next = 0;
  // Where the last table ended. A table may reach over several nodes, and those after the first
  // must not give its text again: with nodes 0–30 and 32–60 and a table 20–60, the first gives
  // 0–20 and the table, the second nothing.
  let done = start;
  for (const node of nodes) {
    const { start, end } = rangeOf(node);
    let from = Math.max(start, done);
    // Touched by no table, neither one from an earlier node nor the next. Such a node is kept
    // instead of being parsed again.
    const isFree = from === start && (next === tables.length || rangeOf(tables[next]).start >= end);
    if (isFree) {
      read.push(...tablesWithin(node, source));
      continue;
    }
    // A title may stand right above its table, and be one paragraph with it.
    for (; next < tables.length && rangeOf(tables[next]).start < end; next++) {
      const table = rangeOf(tables[next]);
      if (from < table.start) read.push(...readAt(stretch, from, table.start));
      read.push(tables[next]);
      from = table.end;
    }
    if (from < end) read.push(...readAt(stretch, from, end));
    done = from;
  }
  return read;
}

/**
 * endLine is the line after the last, so the span ends with the text of the line before it,
 * without its line end.
 */
const spanOf = ({ lines }: Stretch, { firstLine, endLine }: DrawnTable): TextSpan => ({
  start: lines[firstLine].start,
  end: lines[endLine - 1].end,
});

function* blocksAt(nodes: readonly RootContent[], { start, end }: TextSpan): Generator<RootContent> {
  // Relies on the nodes standing in source order.
  const first = firstPassing(nodes.length, (index) => rangeOf(nodes[index]).end > start);
  for (let at = first; at < nodes.length && rangeOf(nodes[at]).start < end; at++) {
    const node = nodes[at];
    // A list is judged by the blocks in its items, so canBeTable never gets the list itself.
    if (node.type === 'list' || node.type === 'listItem') yield* blocksAt(node.children, { start, end });
    else yield node;
  }
}

function canBeTable(blocks: readonly RootContent[], start: number, source: string): boolean {
  // Where the first row is an item of a list, the others are, too.
  const isItem = blocks.length === 0 || source.slice(start, rangeOf(blocks[0]).start).trim() !== '';
  // Without blocks it is refused, too. For "- a  b" the table would start at 0 and the paragraph
  // at 2; the "- " between them shows the item. A block that begins above the table leaves an
  // empty slice and passes.
  return (
    !isItem &&
    blocks.every((block) => LINES.has(block.type) && !isFenced(block, source) && !refersElsewhere(block))
  );
}

/**
 * Cells and leftover text are parsed again on their own, where the definition that a reference
 * needs can't be found. One reference at any depth is enough to refuse the table.
 */
const refersElsewhere = oncePer((block: Nodes): boolean => {
  const open = [block];
  for (let node = open.pop(); node; node = open.pop()) {
    if (REFERENCES.has(node.type)) return true;
    if ('children' in node) for (const child of node.children) open.push(child);
  }
  return false;
});

function tablesInCode(node: Code, source: string): RootContent[] {
  const { start, end } = rangeOf(node);
  const values = node.value.split('\n');
  const [fence, ...others] = linesOf(source.slice(start, end), start);
  // The lines after the opening fence match those of the value one to one; the cut drops the
  // closing fence.
  const lines = others.slice(0, values.length);
  const tables = findDrawnTables(lines, true);
  if (tables.length === 0) return [node];
  // The first of these lines stands one below the fence.
  const stretch = { source, lines, number: node.position!.start.line + 1 };
  const read: RootContent[] = [];
  let from = 0;
  // Writes the code between the last table and this line. The first piece carries the opening
  // fence with its language, and is written even when empty, as when a table follows the fence at
  // once. Later pieces without text are dropped.
  const readTo = (line: number) => {
    const value = values.slice(from, line).join('\n');
    const isFirst = read.length === 0;
    if (!value && !isFirst) return;
    const span = { start: isFirst ? start : lines[from].start, end: (lines[line - 1] ?? fence).end };
    const words = isFirst && { lang: node.lang, meta: node.meta };
    read.push({ type: 'code', value, ...words, position: positionOf(stretch, span) });
  };
  for (const table of tables) {
    readTo(table.firstLine);
    read.push(tableNode(stretch, table, true));
    from = table.endLine;
  }
  readTo(values.length);
  return read;
}

function positionOf(stretch: Stretch, { start, end }: TextSpan): NonNullable<Nodes['position']> {
  // Columns are not worked out, so only line and offset tell a place.
  const pointAt = (offset: number) => ({ line: numberAt(stretch, offset), column: 1, offset });
  return { start: pointAt(start), end: pointAt(end) };
}

function tableNode(stretch: Stretch, table: DrawnTable, isCode: boolean): Table {
  const children = table.rows.map((cells) => ({
    type: 'tableRow' as const,
    children: cells.map((cell) => cellNode(stretch, cell, isCode)),
  }));
  const position = positionOf(stretch, spanOf(stretch, table));
  const node: Table = { type: 'table', children, position };
  // Tables enter the set here alone, which is what isDrawnTable answers from.
  drawnTables.add(node);
  return node;
}

function cellNode(stretch: Stretch, { at, texts }: DrawnCell, isCode: boolean): TableCell {
  // One entry for each line of the cell. A single line gives its content directly, several become
  // paragraphs, which the cast allows although the type of a cell knows no blocks. An empty cell
  // gets a position of no length at its place.
  const lines = texts.map((span) => (isCode ? [codeAt(stretch, span)] : textAt(stretch, span)));
  // In the text of a cell, too, its lines stand below each other.
  const blocks = lines.map((children, index) => ({
    type: 'paragraph' as const,
    children,
    position: positionOf(stretch, texts[index]),
  }));
  return {
    type: 'tableCell',
    children: (blocks.length > 1 ? blocks : lines.flat()) as PhrasingContent[],
    position: positionOf(stretch, texts[0] ?? { start: at, end: at }),
  };
}

function codeAt(stretch: Stretch, span: TextSpan): PhrasingContent {
  const value = stretch.source.slice(span.start, span.end);
  return { type: 'inlineCode', value, position: positionOf(stretch, span) };
}

function textAt(stretch: Stretch, span: TextSpan): PhrasingContent[] {
  const value = stretch.source.slice(span.start, span.end);
  if (!HAS_MARKUP.test(value)) return [{ type: 'text', value, position: positionOf(stretch, span) }];
  // "1. *a*" is parsed as "x 1. *a*", which keeps it a paragraph instead of a list.
  const [paragraph] = parseWhole(BEFORE_CELL + value, 1).children;
  const children = paragraph.type === 'paragraph' ? paragraph.children : [];
  const [first] = children;
  if (first?.type !== 'text') return [{ type: 'text', value, position: positionOf(stretch, span) }];
  first.value = first.value.slice(BEFORE_CELL.length);
  // The start moves behind the prefix, and the shift below takes the prefix off again. For a span
  // at 50 the text goes from 0 to 2 and then to 50, the emphasis from 5 to 53.
  if (first.position) first.position.start.offset! += BEFORE_CELL.length;
  movePositions(children, span.start - BEFORE_CELL.length, numberAt(stretch, span.start) - 1);
  // For "*a*" the first text held nothing but the prefix, so its empty node is left out.
  return first.value ? children : children.slice(1);
}

/** What a table leaves of the blocks around it. */
function readAt(stretch: Stretch, start: number, end: number): RootContent[] {
  const { children } = parseWhole(stretch.source.slice(start, end), 1);
  movePositions(children, start, numberAt(stretch, start) - 1);
  return children;
}
