import type { Nodes, Root } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { frontmatterFromMarkdown } from 'mdast-util-frontmatter';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { frontmatter } from 'micromark-extension-frontmatter';
import { gfm } from 'micromark-extension-gfm';
import type { SourceRange } from './value-location.ts';

const BYTE_ORDER_MARK = '\uFEFF';

export function parseSyntaxTree(source: string): Root {
  // The parser drops one leading mark and counts its offsets without it. The file's own is gone by now: a further
  // one is text.
  return fromMarkdown(BYTE_ORDER_MARK + source, {
    extensions: [gfm(), frontmatter(['yaml'])],
    mdastExtensions: [gfmFromMarkdown(), frontmatterFromMarkdown(['yaml'])],
  });
}

export function sourceRangeOf({ position }: Nodes): SourceRange | undefined {
  const start = position?.start.offset;
  const end = position?.end.offset;
  return start === undefined || end === undefined || end < start ? undefined : { start, end };
}

export function plainTextOf(node: Nodes): string {
  if ('value' in node) return node.value;
  if ('alt' in node && node.alt) return node.alt;
  return 'children' in node ? node.children.map(plainTextOf).join('') : '';
}
