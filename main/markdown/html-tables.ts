// Tables are the one kind of raw HTML that a Markdown document may keep: their text can be read cell by cell and
// written anew. Of other blocks, such as <p> and <center>, the text stays and the tags go.
import { type DefaultTreeAdapterTypes as Html, parseFragment } from 'parse5';
import type { MarkdownTableCell } from '#shared/markdown/source-sidecar.ts';
import { locateHtmlText } from './html-text.ts';
import {
  cellId,
  tableId,
  type UnplacedCell,
  type UnplacedTable,
  type UnplacedText,
} from './markdown-tables.ts';
import { type LocatedText, type SourceRange, wholeText } from './value-location.ts';

type Section = MarkdownTableCell['section'];

interface TableRow {
  section: Section;
  element: Html.Element;
}

interface HtmlSource {
  html: string;
  /** Where it begins in the document. */
  sourceStart: number;
  /** For reviews of old: <p>a</p><p>b</p> is ab. */
  joinsBlocks: boolean;
  /** And so are the cells of a table within a cell. */
  joinsCells: boolean;
}

/** Columns that a cell of an earlier row reaches down into. */
interface RowSpan {
  firstColumn: number;
  endColumn: number;
  endRow: number;
}

/** What an HTML block holds, in the order of the source. */
export interface HtmlBlock {
  tables: UnplacedTable[];
  texts: LocatedText[];
}

const MOST_SPANNED = 1000;
/** Nearly all raw HTML is single tags: no need to build a tree for them. */
const HAS_TEXT = />\s*[^\s<]/;
const INVISIBLE = /display\s*:\s*none|visibility\s*:\s*hidden/i;
const WITHOUT_TEXT = new Set([
  'script',
  'style',
  'iframe',
  'object',
  'embed',
  'svg',
  'math',
  'template',
  'noscript',
]);
const BLOCKS = new Set([
  'p',
  'div',
  'li',
  'ul',
  'ol',
  'dl',
  'dt',
  'dd',
  'section',
  'article',
  'blockquote',
  'pre',
]);
const CELLS = new Set(['td', 'th', 'caption']);
const SECTIONS: Partial<Record<string, Section>> = { thead: 'head', tbody: 'body', tfoot: 'foot' };

/**
 * Reads one piece of raw HTML; nothing when it shows none that can be read. `shown` has blanks for what is no part of it.
 */
export function readHtmlBlock(
  html: string,
  sourceStart: number,
  firstTableNumber: number,
  { joinsBlocks = false, joinsCells = false, tablesOnly = false, shown = html } = {},
): HtmlBlock | undefined {
  if (!/<table/i.test(html) && (tablesOnly || !HAS_TEXT.test(shown))) return undefined;
  const source = { html, sourceStart, joinsBlocks, joinsCells };
  const fragment = parseFragment(shown, { sourceCodeLocationInfo: true });
  const elements = collectTables(fragment);
  const ranges = elements.map((element) => rangeOf(element, sourceStart));
  if (!ranges.every((range) => range !== undefined)) return undefined;
  const tables = elements.map((element, index) =>
    readTable(element, ranges[index], firstTableNumber + index, source),
  );
  const texts = tablesOnly
    ? []
    : readParts(fragment, source, isLeftOut).flatMap(({ text }) => (text.value.trim() ? text : []));
  return tables.length + texts.length > 0 ? { tables, texts } : undefined;
}

function isElement(node: Html.Node): node is Html.Element {
  return 'tagName' in node;
}

function rangeOf({ sourceCodeLocation }: Html.Element, sourceStart: number): SourceRange | undefined {
  if (!sourceCodeLocation) return undefined;
  const { startOffset, endOffset } = sourceCodeLocation;
  return { start: sourceStart + startOffset, end: sourceStart + endOffset };
}

function collectTables(parent: Html.ParentNode): Html.Element[] {
  return parent.childNodes.filter(isElement).flatMap((element) => {
    if (element.tagName === 'table') return [element];
    return WITHOUT_TEXT.has(element.tagName) ? [] : collectTables(element);
  });
}

/** Tables are read by themselves, and what no reader of the page sees must not show in the copy. */
function isLeftOut({ tagName, attrs }: Html.Element): boolean {
  const isHidden = attrs.some(
    ({ name, value }) => name === 'hidden' || (name === 'style' && INVISIBLE.test(value)),
  );
  return isHidden || ['table', 'title', 'textarea', 'select', 'dialog'].includes(tagName);
}

function readTable(
  element: Html.Element,
  range: SourceRange,
  number: number,
  source: HtmlSource,
): UnplacedTable {
  const cells: UnplacedCell[] = [];
  let rowSpans: RowSpan[] = [];
  collectRows(element).forEach((row, rowIndex) => {
    rowSpans = rowSpans.filter(({ endRow }) => endRow > rowIndex);
    const spansOfRow: RowSpan[] = [];
    let column = 0;
    let nextSpan = 0;
    for (const cell of row.element.childNodes) {
      if (!isElement(cell) || (cell.tagName !== 'th' && cell.tagName !== 'td')) continue;
      const text = readText(cell, source);
      if (!text) continue;
      for (; nextSpan < rowSpans.length && rowSpans[nextSpan].firstColumn <= column; nextSpan++) {
        column = Math.max(column, rowSpans[nextSpan].endColumn);
      }
      const rowSpan = spanOf(cell, 'rowspan');
      const colSpan = spanOf(cell, 'colspan');
      cells.push({
        ...text,
        id: cellId(number, rowIndex, column),
        tableId: number,
        rowIndex,
        colIndex: column,
        rowSpan,
        colSpan,
        header: cell.tagName === 'th',
        section: row.section,
      });
      if (rowSpan > 1) {
        spansOfRow.push({ firstColumn: column, endColumn: column + colSpan, endRow: rowIndex + rowSpan });
      }
      column += colSpan;
    }
    if (spansOfRow.length > 0) {
      rowSpans = [...rowSpans, ...spansOfRow].sort((a, b) => a.firstColumn - b.firstColumn);
    }
  });
  const captionElement = element.childNodes.find((child) => isElement(child) && child.tagName === 'caption');
  const caption = captionElement && readText(captionElement as Html.Element, source);
  return {
    id: tableId(number),
    tableId: number,
    format: 'html',
    sourceStart: range.start,
    sourceEnd: range.end,
    cells,
    ...(caption && { caption }),
  };
}

function collectRows(parent: Html.Element, section: Section = 'body'): TableRow[] {
  return parent.childNodes.filter(isElement).flatMap((element) => {
    if (element.tagName === 'table') return [];
    if (element.tagName === 'tr') return [{ section, element }];
    return collectRows(element, SECTIONS[element.tagName] ?? section);
  });
}

function spanOf({ attrs }: Html.Element, name: string): number {
  const value = Number.parseInt(attrs.find((attribute) => attribute.name === name)?.value ?? '', 10);
  return value > 0 ? Math.min(value, MOST_SPANNED) : 1;
}

function readText(element: Html.Element, source: HtmlSource): UnplacedText | undefined {
  const range = rangeOf(element, source.sourceStart);
  if (!range) return undefined;
  const parts = readParts(element, source);
  const segments = source.joinsBlocks ? parts.filter(({ isJoint }) => !isJoint) : betweenTexts(parts);
  return { sourceStart: range.start, sourceEnd: range.end, segments: segments.map(({ text }) => text) };
}

interface CellPart {
  text: LocatedText;
  /** Stands for a tag: <p>, </li> */
  isJoint?: boolean;
}

/** One joint between two texts, and none at the ends. */
function betweenTexts(parts: readonly CellPart[]): CellPart[] {
  const last = parts.findLastIndex(({ isJoint }) => !isJoint);
  return parts.filter(
    ({ isJoint }, index) => !isJoint || (index > 0 && index < last && !parts[index - 1].isJoint),
  );
}

function readParts(
  parent: Html.ParentNode,
  source: HtmlSource,
  leavesOut: (element: Html.Element) => boolean = () => false,
): CellPart[] {
  const { html, sourceStart } = source;
  return parent.childNodes.flatMap((node): CellPart[] => {
    if (node.nodeName === '#text') {
      const { value, sourceCodeLocation } = node as Html.TextNode;
      if (!value || !sourceCodeLocation) return [];
      const { startOffset, endOffset } = sourceCodeLocation;
      return [{ text: locateHtmlText(html.slice(startOffset, endOffset), value, sourceStart + startOffset) }];
    }
    if (!isElement(node) || WITHOUT_TEXT.has(node.tagName) || leavesOut(node)) return [];
    if (node.tagName === 'br') {
      const range = rangeOf(node, sourceStart);
      return range ? [{ text: wholeText('\n', range, false) }] : [];
    }
    const parts = readParts(node, source, leavesOut);
    if (!BLOCKS.has(node.tagName) && (source.joinsCells || !CELLS.has(node.tagName))) return parts;
    const { startTag, endTag } = node.sourceCodeLocation ?? {};
    return [...jointAt(startTag, sourceStart), ...parts, ...jointAt(endTag, sourceStart)];
  });
}

function jointAt(
  tag: { startOffset: number; endOffset: number } | undefined,
  sourceStart: number,
): CellPart[] {
  if (!tag) return [];
  const range = { start: sourceStart + tag.startOffset, end: sourceStart + tag.endOffset };
  return [{ text: wholeText('\n', range, false), isJoint: true }];
}
