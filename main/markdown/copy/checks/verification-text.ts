// What a reader of a Markdown text sees, so that neither escapes nor syntax can hide a text or fake one.

import { MarkdownInputAdapter, type MarkdownParseResult } from '#main/markdown/markdown-input-adapter.ts';
import { firstPassing } from '#shared/first-passing.ts';
import type { MarkdownRegion } from '#shared/markdown/source-sidecar.ts';

/** A run of visible text and its stretch of the Markdown. */
interface VisiblePiece {
  region: MarkdownRegion;
  text: string;
  startsBlock: boolean;
}

export interface MarkdownReading {
  parsed: MarkdownParseResult;
  /** Each block begins on a line of its own. */
  text: string;
  /** The same for each block: a paragraph, a heading, a table cell. */
  blocks: string[];
  /** What is seen of a stretch of the Markdown. */
  textBetween: (start: number, end: number) => string;
}

interface HasMarkdown {
  markdown: string;
}

const adapter = new MarkdownInputAdapter();
const readings = new WeakMap<HasMarkdown, { markdown: string; reading: MarkdownReading }>();

export function markdownVerificationText(markdown: string): string {
  return readMarkdown({ markdown }).text;
}

/** Reading is most of what a check costs, and every check of a candidate needs it: each is read once. */
export function readMarkdown(holder: HasMarkdown): MarkdownReading {
  const { markdown } = holder;
  const known = readings.get(holder);
  if (known?.markdown === markdown) return known.reading;
  const parsed = adapter.parse('verification.md', Buffer.from(markdown), {
    joinsLines: true,
    shownOnly: true,
  });
  const pieces = visiblePieces(parsed);
  const blocks = joinBlocks(pieces);
  const reading = {
    parsed,
    // Most checks do with the blocks.
    get text() {
      return blocks.join('\n');
    },
    blocks,
    textBetween: (start: number, end: number) =>
      textBetween(pieces, start, end) ?? markdownVerificationText(markdown.slice(start, end)),
  };
  readings.set(holder, { markdown, reading });
  return reading;
}

/** Where a link leads and what stands for a picture is not read: the texts beside them meet. */
function visiblePieces({ scanText, sidecar }: MarkdownParseResult): VisiblePiece[] {
  const pieces: VisiblePiece[] = [];
  let end = 0;
  let startsBlock = false;
  for (const region of sidecar.regions) {
    const { kind, nodeType, scanStart, scanEnd } = region;
    // The target of a link is always set apart, which says nothing of blocks.
    if (nodeType !== 'link') startsBlock ||= scanStart > end;
    end = scanEnd;
    if (kind === 'link_destination' || kind === 'image_alt') continue;
    pieces.push({ region, text: scanText.slice(scanStart, scanEnd), startsBlock });
    startsBlock = false;
  }
  return pieces;
}

function joinBlocks(pieces: readonly VisiblePiece[]): string[] {
  const blocks: string[][] = [];
  for (const { text, startsBlock } of pieces) {
    if (startsBlock || blocks.length === 0) blocks.push([text]);
    else blocks[blocks.length - 1].push(text);
  }
  return blocks.map((texts) => texts.join(''));
}

/** Nothing when an end of the stretch falls into a piece that can't be cut. */
function textBetween(pieces: readonly VisiblePiece[], start: number, end: number): string | undefined {
  const parts: VisiblePiece[] = [];
  const first = firstPassing(pieces.length, (index) => pieces[index].region.sourceEnd > start);
  for (let index = first; index < pieces.length; index++) {
    const piece = pieces[index];
    const { sourceStart, sourceEnd } = piece.region;
    if (sourceStart >= end) break;
    const text = sourceStart < start || sourceEnd > end ? cutPiece(piece, start, end) : piece.text;
    if (text === undefined) return undefined;
    parts.push({ ...piece, text });
  }
  return joinBlocks(parts).join('\n');
}

function cutPiece({ region, text }: VisiblePiece, start: number, end: number): string | undefined {
  const parts: string[] = [];
  for (const { scanStart, scanEnd, sourceStart, sourceEnd, exact } of region.sourceMap) {
    const from = Math.max(start, sourceStart);
    const to = Math.min(end, sourceEnd);
    if (from >= to) continue;
    const isWhole = from === sourceStart && to === sourceEnd;
    if (!isWhole && (!exact || scanEnd - scanStart !== sourceEnd - sourceStart)) return undefined;
    const first = scanStart - region.scanStart;
    parts.push(
      isWhole
        ? text.slice(first, scanEnd - region.scanStart)
        : text.slice(first + from - sourceStart, first + to - sourceStart),
    );
  }
  return parts.join('');
}
