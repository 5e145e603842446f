// What a Markdown text holds out of its reader's sight. Whoever pastes it elsewhere passes that on too.

import { decodeHTML } from 'entities/decode';
import type { Nodes } from 'mdast';
import type { MarkdownParseResult } from '#main/markdown/markdown-input-adapter.ts';
import { collectUnscannedText } from '#main/markdown/unscanned-text.ts';
import type { MarkdownTable } from '#shared/markdown/source-sidecar.ts';
import { nodesOf } from './syntax-nodes.ts';

/** "<td>", "<img alt='x'>", "<!-- x -->" */
const TAG = /<[^>]*>/g;
/** Says nothing but how a table is laid out. */
const CELL_SPAN = /\b(?:row|col)span="?\d+"?/gi;
/** The numbers of notes and lists. */
const COUNTER = /^\d{1,3}$/;

/** Where links and pictures lead. An address that stands in the text for itself is seen there. */
export function linkTargets({ source, scanText, sidecar, tree }: MarkdownParseResult): string[] {
  const ofLinks = sidecar.regions
    .filter(
      ({ kind, containerSourceStart }) =>
        kind === 'link_destination' && source[containerSourceStart ?? 0] === '[',
    )
    .map(({ scanStart, scanEnd }) => scanText.slice(scanStart, scanEnd));
  const ofPictures = nodesOf(tree).flatMap((node) => (node.type === 'image' ? node.url : []));
  return [...ofLinks, ...ofPictures];
}

export function hiddenTexts(parsed: MarkdownParseResult): string[] {
  const { source, sidecar, tree } = parsed;
  const ofPictures = sidecar.blockers.map(({ altText = '' }) => altText);
  const rawHtml = sidecar.blockers
    .filter(({ kind }) => kind === 'html')
    .map(({ sourceStart, sourceEnd }) => source.slice(sourceStart, sourceEnd));
  const aroundCells = sidecar.tables
    .filter(({ format }) => format === 'html')
    .map((table) => withoutCellTexts(source, table));
  return [
    ...collectUnscannedText(parsed).split('\0'),
    ...ofPictures,
    ...[...rawHtml, ...aroundCells].flatMap(textsOfHtml),
    ...nodesOf(tree).map(unreadText),
  ].filter((text) => text.trim() !== '' && !COUNTER.test(text));
}

function unreadText(node: Nodes): string {
  // A line that begins with "2024. " is read as an item with that number.
  if (node.type === 'list') return String(node.start ?? '');
  // No copy has a front matter on purpose, and its comments may stand anywhere.
  return node.type === 'yaml' ? node.value : '';
}

function withoutCellTexts(source: string, { sourceStart, sourceEnd, caption, cells }: MarkdownTable): string {
  const seen = [...(caption ? [caption] : []), ...cells]
    .flatMap(({ segments }) => segments)
    // Where the parser puts two texts together, a comment may stand between them.
    .filter(({ exact }) => exact)
    .sort((a, b) => a.sourceStart - b.sourceStart);
  const parts: string[] = [];
  let cursor = sourceStart;
  for (const segment of seen) {
    parts.push(source.slice(cursor, segment.sourceStart));
    cursor = segment.sourceEnd;
  }
  return [...parts, source.slice(cursor, sourceEnd)].join('');
}

/** The text that its tags enclose, in one piece, and the tags with all that they carry. */
function textsOfHtml(html: string): string[] {
  const tags = html.match(TAG) ?? [];
  const texts = [html.replace(TAG, ''), tags.join('').replace(CELL_SPAN, '')];
  // "&#13800138000" is a number to a person.
  return texts.flatMap((text) => [...new Set([text, decodeHTML(text)])]);
}
