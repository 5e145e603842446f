// Walks the syntax tree once and collects, in reading order, every text that detection scans, with the tables and
// the syntax around it, and the embedded content that can't be scanned.
import type { Code, Image, ImageReference, Link, LinkReference, Nodes, Parents, Root, Table } from 'mdast';
import type {
  MarkdownBlocker,
  MarkdownRegionKind,
  MarkdownSourceSidecar,
  MarkdownSyntaxContainer,
} from '#shared/markdown/source-sidecar.ts';
import { readFrontMatter } from './front-matter.ts';
import { readHtmlBlock } from './html-tables.ts';
import { footnoteLabel, type Label } from './labels.ts';
import { gfmTable, type UnplacedTable } from './markdown-tables.ts';
import { isMarkupOnly } from './source-mapping.ts';
import { plainTextOf, sourceRangeOf } from './syntax-tree.ts';
import {
  cutText,
  type LocatedText,
  locateSourceValue,
  matchAt,
  type SourceRange,
  wholeText,
} from './value-location.ts';

export interface CollectedRegion {
  text: LocatedText;
  kind: MarkdownRegionKind;
  nodeType: string;
  /** Stands on a line of its own in the scanned text. */
  separated: boolean;
  containerIds: readonly string[];
  /** The link, definition or image that it belongs to. */
  container?: SourceRange;
  fallbackText?: string;
  referenceIdentifier?: string;
}

interface CollectedBlocker extends Omit<MarkdownBlocker, 'id' | 'altScanStart' | 'altScanEnd'> {
  alt?: LocatedText;
}

export type CollectedContainer = Omit<MarkdownSyntaxContainer, 'scanStart' | 'scanEnd'>;

export interface CollectedMarkdown {
  regions: CollectedRegion[];
  containers: CollectedContainer[];
  tables: UnplacedTable[];
  blockers: CollectedBlocker[];
  frontmatter: MarkdownSourceSidecar['frontmatter'];
  labels: Label[];
}

/** Reviews of old were made on texts in which these left nothing, so that a number ran into the next one. */
export interface CollectOptions {
  /** Tables drawn with dashes, a grid or tabs were running text, and those in code blocks code. */
  undrawnTables?: boolean;
  /** Within HTML, the cells of a table in a cell. The marks of a quote stood in its text. */
  legacyNesting?: boolean;
  /** Bare addresses, which ran on to the next blank. */
  longAddresses?: boolean;
  legacyHardBreaks?: boolean;
  /** Tags that begin a line or a block. */
  legacyJoints?: boolean;
  /** The text of <p> and <center>, and marks of highlights beside a character reference. */
  legacyHtml?: boolean;
  /** What parts two texts of a line: an address, a picture, or the markup between two numbers. Marks of highlights stay. */
  joinsLines?: boolean;
  /** What viewers leave out: words behind the fence of a code block, and comments and numbers of a front matter. */
  shownOnly?: boolean;
  /** Long numbers of a front matter too, unless they stand in quotes. */
  omitsNumbers?: boolean;
}

interface Walk extends CollectedMarkdown {
  source: string;
  options: CollectOptions;
  lastBlock?: string;
}

/** What the nodes above a node say about it. */
interface Place {
  kind: 'text' | 'footnote' | 'table';
  inLabel: boolean;
  containerIds: readonly string[];
  /** Texts of one block are read as one run. */
  block: string;
}

type Region = Pick<CollectedRegion, 'text' | 'kind' | 'nodeType'> & Partial<CollectedRegion>;

const BLOCKS: ReadonlySet<string> = new Set([
  'paragraph',
  'heading',
  'tableCell',
  'code',
  'yaml',
  'blockquote',
  'listItem',
  'footnoteDefinition',
]);
const REMOVED_KINDS: ReadonlySet<string> = new Set(['link_destination', 'image_alt']);
/** A mobile number or that of an identity card, which ends a text or begins it. */
const WHOLE_NUMBER_END = /(?<!\d)(?:1[3-9]\d{9}|\d{18})$/;
const WHOLE_NUMBER_START = /^(?:1[3-9]\d{9}|\d{17}[\dXx])(?!\d)/;
const LONGEST_NUMBER = 19;
const LINE_BREAK_TAG = /^<br\s{0,100}\/?>$/i;
/** <br class="a">, </p>, <div>: what stands behind it is another line. */
const SEPARATING_TAG =
  /^<\/?(?:br|hr|p|div|li|ul|ol|dl|dt|dd|tr|td|th|h[1-6]|section|article|blockquote|pre)(?![a-z0-9-])/i;
/** Between two texts of one block of HTML, all other tags part lines. */
const INLINE_TAGS =
  /<\/?(?:a|abbr|b|big|cite|code|del|em|font|i|ins|kbd|label|mark|q|s|small|span|strike|strong|sub|sup|time|tt|u|var)(?![a-z0-9-])[^>]*>|<!--[\s\S]*?-->/gi;
/** More than blanks and the marks of a quote. */
const HAS_MARKUP = /[^\s>]/;
/** "==甲==": many editors draw it as a highlight, but to the parser it is text, and to the name model no name. */
const HIGHLIGHT_MARK = /(?<![=a-z0-9])==(?!=)|(?<!=)==(?![=a-z0-9])/gi;
/** Blocks that hold texts and no other blocks. */
const INLINE_BLOCK = /^(?:paragraph|heading|tableCell):/;
/** "## **" and the like, between the start of a node and its text. */
const LONGEST_MARKUP = 32;
/** "```js 张三" */
const FENCE_WORDS = /(?:`{3,}|~{3,})[ \t]*(\S+)(?:[ \t]+(\S.*))?/dy;
/** What the export writes behind its own fences. */
const OWN_FENCE_WORD = 'text';
/** "88886666. ": the number of a list item, or of a telephone. */
const LONG_ITEM_NUMBER = /\d{7,9}[.)]/y;
/** An empty address, behind which a title may stand: "[甲](<> "乙")" */
const NO_ADDRESS = '<>';

export function collectMarkdown(tree: Root, source: string, options: CollectOptions = {}): CollectedMarkdown {
  const walk: Walk = {
    source,
    options,
    regions: [],
    containers: [],
    tables: [],
    blockers: [],
    frontmatter: { present: false, valid: true, errors: [] },
    labels: [],
  };
  const place: Place = { kind: 'text', inLabel: false, containerIds: [], block: 'root' };
  visitChildren(walk, tree, { start: 0, end: source.length }, place);
  return walk;
}

function visitChildren(walk: Walk, parent: Parents, range: SourceRange, place: Place): void {
  let cursor = range.start;
  for (const child of parent.children) {
    const own = sourceRangeOf(child) ?? findUnplacedNode(walk.source, child, cursor, range);
    if (!own) continue;
    visitNode(walk, child, own, place);
    cursor = own.end;
  }
}

/** The parser splits a text around some bare addresses and leaves the pieces without a place. */
function findUnplacedNode(
  source: string,
  node: Nodes,
  cursor: number,
  parent: SourceRange,
): SourceRange | undefined {
  const text = plainTextOf(node);
  if (!text) return undefined;
  const next = source.slice(cursor, Math.min(parent.end, cursor + LONGEST_MARKUP + text.length));
  const offset = next.indexOf(text);
  if (offset >= 0 && isMarkupOnly(next.slice(0, offset))) {
    return { start: cursor + offset, end: cursor + offset + text.length };
  }
  const { sourceStart, sourceEnd } = locateSourceValue(source, text, parent);
  return { start: sourceStart, end: sourceEnd };
}

function visitNode(walk: Walk, node: Nodes, range: SourceRange, above: Place): void {
  const place = BLOCKS.has(node.type) ? { ...above, block: `${node.type}:${range.start}` } : above;
  const { source } = walk;
  switch (node.type) {
    case 'text': {
      const text = locateSourceValue(source, node.value, range);
      for (const part of walk.options.joinsLines ? [text] : withoutHighlightMarks(text, walk.options)) {
        addRegion(walk, place, { text: part, kind: kindOf(place), nodeType: 'text' });
      }
      return;
    }
    case 'break':
      if (walk.options.legacyHardBreaks) return;
      addRegion(walk, place, {
        text: wholeText('\n', range, false),
        kind: kindOf(place),
        nodeType: 'break',
      });
      return;
    case 'code':
    case 'inlineCode':
      addRegion(walk, place, {
        text: locateSourceValue(source, node.value, range),
        kind: 'code',
        nodeType: node.type,
        separated: node.type === 'code' && addFenceWords(walk, node, range, place),
      });
      return;
    case 'emphasis':
    case 'strong':
    case 'delete': {
      const id = `md-container-${range.start}-${range.end}-${node.type}`;
      walk.containers.push({ id, nodeType: node.type, sourceStart: range.start, sourceEnd: range.end });
      visitChildren(walk, node, range, { ...place, containerIds: [...place.containerIds, id] });
      return;
    }
    case 'link':
      visitLink(walk, node, range, place);
      return;
    case 'linkReference':
      visitLinkReference(walk, node, range, place);
      return;
    case 'definition':
      addRegion(walk, place, {
        text: locateSourceValue(source, node.url || (walk.options.shownOnly ? '' : NO_ADDRESS), range),
        kind: 'link_destination',
        nodeType: 'definition',
        separated: true,
        container: range,
        fallbackText: '',
        referenceIdentifier: identifierOf(node),
      });
      return;
    case 'image':
    case 'imageReference':
      visitImage(walk, node, range, place);
      return;
    case 'html':
      visitHtml(walk, node.value, range, place, lineOf(node));
      return;
    case 'yaml': {
      const { state, texts, labels } = readFrontMatter(source, node.value, range, walk.options);
      walk.frontmatter = state;
      walk.labels.push(...labels);
      for (const { text, nodeType } of texts) {
        addRegion(walk, place, { text, kind: 'frontmatter', nodeType, separated: nodeType !== 'yaml' });
      }
      return;
    }
    case 'table':
      visitTable(walk, node, range, { ...place, kind: 'table' });
      return;
    case 'footnoteReference':
      walk.labels.push(...footnoteLabel(source, node, range));
      return;
    case 'listItem': {
      const number = walk.options.shownOnly ? '' : matchAt(LONG_ITEM_NUMBER, source, range.start);
      const text = wholeText(number, { start: range.start, end: range.start + number.length }, true);
      addRegion(walk, place, { text, kind: kindOf(place), nodeType: node.type });
      visitChildren(walk, node, range, place);
      return;
    }
    case 'footnoteDefinition':
      walk.labels.push(...footnoteLabel(source, node, range));
      visitChildren(walk, node, range, { ...place, kind: place.kind === 'table' ? 'table' : 'footnote' });
      return;
    default:
      if ('children' in node) visitChildren(walk, node, range, place);
  }
}

/** Answers whether there are any. */
function addFenceWords(walk: Walk, { lang, meta }: Code, range: SourceRange, place: Place): boolean {
  if (!lang || walk.options.shownOnly || (lang === OWN_FENCE_WORD && !meta)) return false;
  FENCE_WORDS.lastIndex = range.start;
  const places = FENCE_WORDS.exec(walk.source)?.indices ?? [];
  for (const [index, value] of [lang, meta].entries()) {
    const own = places[index + 1];
    if (!own || !value) continue;
    const text = locateSourceValue(walk.source, value, { start: own[0], end: own[1] });
    addRegion(walk, place, { text, kind: 'code', nodeType: 'code', separated: index > 0 });
  }
  return true;
}

function withoutHighlightMarks(text: LocatedText, { legacyHtml }: CollectOptions): LocatedText[] {
  const isInPieces = text.exact || (!legacyHtml && text.segments.length > 1);
  const marks = isInPieces ? [...text.value.matchAll(HIGHLIGHT_MARK)] : [];
  if (marks.length === 0) return [text];
  const ends = [...marks.map(({ index }) => index), text.value.length];
  return ends.map((end, number) => cutText(text, number > 0 ? ends[number - 1] + 2 : 0, end));
}

function kindOf({ inLabel, kind }: Place): MarkdownRegionKind {
  return inLabel ? 'link_label' : kind;
}

function identifierOf({ identifier }: { identifier: string }): string {
  return identifier.trim().toLowerCase();
}

function lineOf({ position }: Nodes): number {
  return position?.start.line ?? 1;
}

function addRegion(walk: Walk, { block, containerIds }: Place, region: Region): void {
  if (!region.text.value) return;
  const startsBlock = walk.lastBlock !== undefined && walk.lastBlock !== block;
  walk.lastBlock = block;
  const separated = region.separated || startsBlock || standsApart(walk, region);
  walk.regions.push({ ...region, separated, containerIds });
}

/**
 * An address or the text of a picture stands apart from what is beside it, and so do two numbers that only markup
 * parts: "[甲](tel:138…)139…", "~~138…~~139…", "138…[1](a.cn)".
 */
function standsApart({ regions, options }: Walk, { kind, text: { value } }: Region): boolean {
  const last = regions.at(-1);
  if (!last || options.joinsLines || value.startsWith('\n')) return false;
  if (REMOVED_KINDS.has(kind) || REMOVED_KINDS.has(last.kind)) return true;
  const before = last.text.value.slice(-LONGEST_NUMBER);
  const after = value.slice(0, LONGEST_NUMBER);
  if (!/\d$/.test(before) || !/^\d/.test(after)) return false;
  // Of a number that is emphasised in part, neither part is whole.
  return kind !== last.kind || WHOLE_NUMBER_END.test(before) || WHOLE_NUMBER_START.test(after);
}

function visitLink(walk: Walk, node: Link, range: SourceRange, place: Place): void {
  visitChildren(walk, node, range, { ...place, inLabel: true });
  const hidesTitle = node.title && !walk.options.shownOnly;
  addRegion(walk, place, {
    text: locateSourceValue(walk.source, node.url || (hidesTitle ? NO_ADDRESS : ''), range),
    kind: 'link_destination',
    nodeType: 'link',
    separated: true,
    container: range,
    fallbackText: plainTextOf(node),
  });
}

function visitLinkReference(walk: Walk, node: LinkReference, range: SourceRange, place: Place): void {
  const first = walk.regions.length;
  visitChildren(walk, node, range, { ...place, inLabel: true });
  const reference = {
    container: range,
    fallbackText: plainTextOf(node),
    referenceIdentifier: identifierOf(node),
  };
  for (const region of walk.regions.slice(first)) {
    if (region.kind === 'link_label') Object.assign(region, reference);
  }
}

function visitImage(walk: Walk, node: Image | ImageReference, range: SourceRange, place: Place): void {
  const altText = node.alt ?? '';
  const alt = locateSourceValue(walk.source, altText, range);
  walk.blockers.push({
    kind: 'image',
    nodeType: node.type,
    sourceStart: range.start,
    sourceEnd: range.end,
    line: lineOf(node),
    altText,
    ...(altText && { alt }),
  });
  addRegion(walk, place, { text: alt, kind: 'image_alt', nodeType: node.type, container: range });
}

function visitTable(walk: Walk, node: Table, range: SourceRange, place: Place): void {
  const table = gfmTable(node, range, walk.tables.length);
  walk.tables.push(table);
  const cells = new Map(table.cells.map((cell) => [cell.sourceStart, cell]));
  for (const row of node.children) {
    for (const cell of row.children) {
      const own = sourceRangeOf(cell);
      if (!own) continue;
      const first = walk.regions.length;
      visitNode(walk, cell, own, place);
      // What an address or a picture adds stands in the scanned text, but not in the cell.
      const shown = walk.regions
        .slice(first)
        .filter(({ kind }) => kind !== 'link_destination' && kind !== 'image_alt');
      cells.get(own.start)?.segments.push(...shown.map(({ text }) => text));
    }
  }
}

function visitHtml(walk: Walk, value: string, range: SourceRange, place: Place, line: number): void {
  if (place.kind === 'table') {
    if (LINE_BREAK_TAG.test(value.trim())) {
      addRegion(walk, place, { text: wholeText('\n', range, false), kind: 'table', nodeType: 'htmlBreak' });
    } else addLooseTag(walk, value, range, place, line);
    return;
  }
  const { legacyJoints, legacyHtml, legacyNesting } = walk.options;
  const isInText = INLINE_BLOCK.test(place.block);
  const html = walk.source.slice(range.start, range.end);
  const block = readHtmlBlock(html, range.start, walk.tables.length, {
    joinsBlocks: legacyJoints,
    joinsCells: legacyNesting,
    tablesOnly: legacyHtml || isInText,
    shown: legacyNesting ? html : withoutQuoteMarks(html, value),
  });
  if (!block) {
    addLooseTag(walk, value, range, place, line);
    return;
  }
  const pieces = [
    ...block.tables.map((table) => ({ table, start: table.sourceStart, end: table.sourceEnd })),
    ...block.texts.map((text) => ({ text, start: text.sourceStart, end: text.sourceEnd })),
  ].sort((a, b) => a.start - b.start);
  let cursor = range.start;
  let tableCount = 0;
  /** The texts that no table parts are written as one piece. */
  let run: SourceRange | undefined;
  for (const piece of pieces) {
    const gap = { start: cursor, end: piece.start };
    addHtmlBlocker(walk, gap, line);
    cursor = piece.end;
    if ('table' in piece) {
      const { table } = piece;
      run = undefined;
      tableCount++;
      walk.tables.push(table);
      if (table.caption) addTableTexts(walk, place, `${table.id}:caption`, table.caption.segments);
      for (const { id, segments } of table.cells) addTableTexts(walk, place, id, segments);
      continue;
    }
    const container = run ?? {
      start: gap.start,
      end: block.tables[tableCount]?.sourceStart ?? range.end,
    };
    const own = { ...place, block: `html:${container.start}` };
    if (run && HAS_MARKUP.test(walk.source.slice(gap.start, gap.end).replace(INLINE_TAGS, ''))) {
      addRegion(walk, own, {
        text: wholeText('\n', gap, false),
        kind: kindOf(place),
        nodeType: 'htmlBreak',
        container,
      });
    }
    addRegion(walk, own, { text: piece.text, kind: kindOf(place), nodeType: 'htmlText', container });
    run = container;
  }
  addHtmlBlocker(walk, { start: cursor, end: range.end }, line);
}

/** The lines of the value begin behind the marks, in whose place blanks keep its offsets. */
function withoutQuoteMarks(html: string, value: string): string {
  const own = value.split('\n');
  const lines = html.split('\n').map((line, index) => {
    const margin = Math.max(0, line.length - (own[index] ?? line).length);
    return line.slice(0, margin).replaceAll('>', ' ') + line.slice(margin);
  });
  return lines.join('\n');
}

function addLooseTag(walk: Walk, value: string, range: SourceRange, place: Place, line: number): void {
  const separates = INLINE_BLOCK.test(place.block) && SEPARATING_TAG.test(value.trim());
  const isBreak = !walk.options.legacyJoints && separates;
  if (!isBreak || !LINE_BREAK_TAG.test(value.trim())) addHtmlBlocker(walk, range, line);
  if (!isBreak) return;
  addRegion(walk, place, { text: wholeText('\n', range, false), kind: kindOf(place), nodeType: 'htmlBreak' });
}

function addTableTexts(walk: Walk, place: Place, block: string, texts: readonly LocatedText[]): void {
  for (const text of texts) {
    addRegion(walk, { ...place, block }, { text, kind: 'table', nodeType: 'htmlText' });
  }
}

function addHtmlBlocker(walk: Walk, { start, end }: SourceRange, line: number): void {
  if (!HAS_MARKUP.test(walk.source.slice(start, end))) return;
  walk.blockers.push({ kind: 'html', nodeType: 'html', sourceStart: start, sourceEnd: end, line });
}
