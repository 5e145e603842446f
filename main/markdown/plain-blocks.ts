// Where a paragraph, a table or a piece of code can't keep its Markdown, it alone becomes plain text.

import type { Nodes, Root } from 'mdast';
import { firstPassing } from '#shared/first-passing.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { MarkdownRegion } from '#shared/markdown/source-sidecar.ts';
import type { MarkdownWriteIssue } from '#shared/markdown/write-report.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { gfmTable, tableCellText } from './copy/layout/block-texts.ts';
import { marginAt } from './html-text-output.ts';
import { codeBlock, codeSpan, escapeBlockText, escapeInlineText, holdsAddress } from './markdown-escapes.ts';
import type { OutputReading } from './output-check.ts';
import { applyPatches, type ReviewedDocument, type TextPatch } from './reviewed-document.ts';
import { findOverlappingSpans, type ScanSpan } from './source-mapping.ts';
import { sourceRangeOf } from './syntax-tree.ts';

/** A piece of a document that holds texts and no other pieces. */
interface Block extends TextPatch, ScanSpan {
  node: Nodes;
  /** As reviewed, and written as plain text in `text`. */
  reviewed: string;
}

/**
 * Carries two lists of patches with different offsets: `reviewedPatches` cut the scanned text and
 * `patches` cut the source. Both are walked with cursors that only move forward, so they have to
 * come in order.
 */
interface Plan {
  document: ReviewedDocument;
  tree: Root;
  /** Of the scanned text. */
  reviewedPatches: readonly TextPatch[];
  /** Of the source. */
  patches: readonly TextPatch[];
  /**
   * What the first round starts from; later rounds use what `check` found in their own output.
   */
  issues: readonly MarkdownWriteIssue[];
  readAgain: (output: string) => OutputReading;
  check: (reading: OutputReading) => MarkdownWriteIssue[];
}

/**
 * Each round parses the whole output again. The set of plain blocks grows with every round that
 * goes on, so this bounds the cost, not the end of the loop.
 */
const MOST_ATTEMPTS = 5;
/** Texts of HTML, front matters and code blocks. */
const OWN_LINES = /^(?:html|yaml|code$)/;
/**
 * These are entered; a table is not among them, so it turns plain as a whole and never cell by
 * cell.
 */
const HOLDS_BLOCKS: ReadonlySet<string> = new Set([
  'root',
  'blockquote',
  'list',
  'listItem',
  'footnoteDefinition',
]);

/** Nothing when some of it can't be written even so. */
export function writeWithPlainBlocks(plan: Plan): { text: string; plainCount: number } | undefined {
  const { document, patches, readAgain, check } = plan;
  const blocks = readBlocks(plan);
  const plain = new Set<Block>();
  let issues = plan.issues;
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    // Taken before both additions below, so that a block found by either of them earns another
    // round.
    const known = plain.size;
    for (const block of blocksOfIssues(document, blocks, issues)) plain.add(block);
    // Starts from the patches of the source each time, not from the last output, because the
    // offsets of blocks belong to the source.
    const all = withPlainBlocks(patches, blocks, plain);
    const output = applyPatches(document.source, all);
    const reading = readAgain(output);
    issues = check(reading);
    if (issues.length === 0) return { text: output, plainCount: plain.size };
    for (const block of changedBlocks(document, blocks, all, output, reading, issues)) plain.add(block);
    // The same set would give the same output again, so further rounds can't help.
    if (plain.size === known) return undefined;
  }
  return undefined;
}

function readBlocks({ document, tree, reviewedPatches }: Plan): Block[] {
  const { source, scanText, sidecar } = document;
  const blocks: Block[] = [];
  // Both cursors are shared by all visits and never go back, which works because blocks are
  // visited in the order of the source.
  let region = 0;
  let patch = 0;
  const visit = (node: Nodes): void => {
    if (HOLDS_BLOCKS.has(node.type) && 'children' in node) {
      for (const child of node.children) visit(child);
      return;
    }
    const range = sourceRangeOf(node);
    if (!range) return;
    // Past the last region the comparison with undefined is false, which ends the loop.
    while (sidecar.regions[region]?.sourceStart < range.start) region++;
    const first = region;
    while (sidecar.regions[region]?.sourceStart < range.end) region++;
    // A block without regions gets an empty span, where the next region begins or at the end of
    // the scanned text.
    const scanStart = sidecar.regions[first]?.scanStart ?? scanText.length;
    const scanEnd = region > first ? sidecar.regions[region - 1].scanEnd : scanStart;
    while (reviewedPatches[patch]?.end <= scanStart) patch++;
    const inside: TextPatch[] = [];
    // `patch` itself stays where it is, since a patch that reaches over the end of this block is
    // needed by the next one too.
    for (let at = patch; reviewedPatches[at]?.start < scanEnd; at++) inside.push(reviewedPatches[at]);
    const textBetween = (from: number, to: number) => {
      const own: TextPatch[] = [];
      let at = firstPassing(inside.length, (index) => inside[index].end > from);
      for (; inside[at]?.start < to; at++) {
        const { start, end, text } = inside[at];
        // What reaches in from the text before has been written there.
        const written = start < from ? '' : text;
        // Clipped to the piece: with a patch at 8 to 14 and a piece from 10 to 20, its first four
        // characters go and nothing takes their place.
        own.push({ start: Math.max(0, start - from), end: Math.min(to, end) - from, text: written });
      }
      return applyPatches(scanText.slice(from, to), own);
    };
    const reviewed = textBetween(scanStart, scanEnd);
    const shown = shownText(sidecar.regions.slice(first, region), textBetween);
    // The first line already stands behind its margin in the source, so just the lines after a
    // break are given one.
    const text = plainText(document, node, shown, textBetween).replaceAll(
      '\n',
      `\n${marginAt(source, range.start)}`,
    );
    blocks.push({ node, ...range, scanStart, scanEnd, reviewed, text });
  };
  visit(tree);
  return blocks;
}

/** The reviewed text has the texts on either side of an address on lines of their own. */
function shownText(
  regions: readonly MarkdownRegion[],
  textBetween: (from: number, to: number) => string,
): string {
  let text = '';
  let end = regions[0]?.scanStart;
  for (const { kind, nodeType, scanStart, scanEnd } of regions) {
    if (kind !== 'link_destination' && kind !== 'image_alt') {
      if (scanStart > end) text += OWN_LINES.test(nodeType) ? '\n' : ' ';
      text += textBetween(scanStart, scanEnd);
      end = scanEnd;
    } else end = scanEnd + 1;
  }
  return text;
}

function plainText(
  { sidecar }: ReviewedDocument,
  node: Nodes,
  reviewed: string,
  textBetween: (from: number, to: number) => string,
): string {
  const text = reviewed.trim();
  if (!text) return '';
  // Takes the untrimmed text, as the indentation of the first line belongs to the code.
  if (node.type === 'code' || node.type === 'yaml') return codeBlock(reviewed).trimEnd();
  const start = sourceRangeOf(node)?.start;
  const table = node.type === 'table' && sidecar.tables.find(({ sourceStart }) => sourceStart === start);
  if (table) {
    const rows = Array.from({ length: table.rowCount }, () => Array<string>(table.colCount).fill(''));
    for (const { rowIndex, colIndex, scanStart, scanEnd } of table.cells) {
      // Cells with a negative start have no place in the scanned text and stay empty, so the row
      // keeps its width.
      if (scanStart >= 0) rows[rowIndex][colIndex] = tableCellText(textBetween(scanStart, scanEnd).trim());
    }
    return gfmTable(rows);
  }
  // A blank line would end the paragraph and make two blocks of one.
  const lines = text.split('\n').filter((line) => line.trim());
  // A heading of this form ends with its line: depth 2 with the lines "甲" and "乙" gives "## 甲 乙".
  if (node.type === 'heading') return `${'#'.repeat(node.depth)} ${escapeInlineText(lines.join(' '))}`;
  // Within a code span, GFM makes no link of a bare address.
  return lines.map((line) => (holdsAddress(line) ? codeSpan(line) : escapeBlockText(line.trim()))).join('\n');
}

function blocksOfIssues(
  { replacements }: ReviewedDocument,
  blocks: readonly Block[],
  issues: readonly MarkdownWriteIssue[],
): Block[] {
  // Issues without an operation drop out here and point to no block.
  const ids = new Set(issues.flatMap(({ operationId }) => operationId ?? []));
  return replacements
    .filter((replacement) => replacement.ids.some((id) => ids.has(id)))
    .flatMap((replacement) => findOverlappingSpans(blocks, replacement));
}

function withPlainBlocks(
  patches: readonly TextPatch[],
  blocks: readonly Block[],
  plain: ReadonlySet<Block>,
): TextPatch[] {
  // Filters the blocks instead of listing the set, whose order is that of insertion, while the
  // cursor below needs the order of the source.
  const written = blocks.filter((block) => plain.has(block));
  let next = 0;
  const kept = patches.filter(({ start, end }) => {
    while (written[next]?.end <= start) next++;
    // An insertion counts as one character wide: for a block at 10 to 20, one at 10 is dropped and
    // one at 20 stays.
    return !(written[next]?.start < Math.max(end, start + 1));
  });
  // Of two that begin together the longer comes first, and `applyPatches` then skips the other.
  return [...kept, ...written].sort((a, b) => a.start - b.start || b.end - a.end);
}

/** Those that don't read as reviewed, or hold what was masked in a place that no reader sees. */
function changedBlocks(
  { replacements }: ReviewedDocument,
  blocks: readonly Block[],
  patches: readonly TextPatch[],
  output: string,
  { parsed }: OutputReading,
  issues: readonly MarkdownWriteIssue[],
): Block[] {
  if (!parsed) return [];
  const ids = new Set(issues.flatMap(({ operationId }) => operationId ?? []));
  const masked = replacements.filter((item) => item.ids.some((id) => ids.has(id)));
  // Searches the raw output, so originals are also found where no region covers them.
  const residues = [
    ...findPatternMatches(output, [...new Set(masked.map(({ original }) => original))]).values(),
  ]
    .flat()
    .sort((a, b) => a.start - b.start);
  const { scanText, sidecar } = parsed;
  const placeOf = outputPlaces(patches);
  let region = 0;
  let residue = 0;
  return blocks.filter((block) => {
    // Start and end are asked for block by block, in rising order, as `outputPlaces` can't go
    // back.
    const [start, end] = [placeOf(block.start), placeOf(block.end)];
    while (sidecar.regions[region]?.sourceStart < start) region++;
    let text = '';
    for (; sidecar.regions[region]?.sourceStart < end; region++) {
      const { scanStart, scanEnd } = sidecar.regions[region];
      text += scanText.slice(scanStart, scanEnd);
    }
    while (residues[residue]?.start < start) residue++;
    // Blocks already plain may turn up again, for instance because their addresses are gone; the
    // caller's set ignores them.
    return withoutSpace(text) !== withoutSpace(block.reviewed) || residues[residue]?.start < end;
  });
}

/** Where places of the source, asked for in their order, stand once the patches are applied. */
function outputPlaces(patches: readonly TextPatch[]): (offset: number) => number {
  let next = 0;
  let done = 0;
  let shift = 0;
  return (offset) => {
    for (; patches[next]?.end <= offset; next++) {
      const { start, end, text } = patches[next];
      // Skips the same patches as `applyPatches`, or the shift would count text that was never
      // written.
      if (start < done) continue;
      // With "****" in place of 3 to 5, offset 3 stays and offset 5 becomes 7.
      shift += text.length - (end - start);
      done = end;
    }
    return offset + shift;
  };
}
