// What a place of a returned Markdown file means to its viewer.
import type { Nodes } from 'mdast';
import { endBareAddresses } from '#main/markdown/bare-addresses.ts';
import { parseSyntaxTree, sourceRangeOf } from '#main/markdown/syntax-tree.ts';
import { firstPassing } from '#shared/first-passing.ts';

interface Range {
  start: number;
  end: number;
}

export interface MarkdownPlaces {
  /** Shown as it stands. The export writes addresses in this way. Programs may draw what other code blocks describe. */
  isPlainCode(place: Range): boolean;
  /** Neither code nor part of a link. */
  isText(place: Range): boolean;
}

/** More would take too long. */
const MOST_CHARACTERS = 1_000_000;
const NO_TEXT: ReadonlySet<string> = new Set([
  'code',
  'inlineCode',
  'yaml',
  'html',
  'link',
  'linkReference',
  'definition',
  'image',
  'imageReference',
]);

/** Nothing is said of a document that can't be read. */
export function readMarkdownPlaces(source: string): MarkdownPlaces {
  const plainCode: Range[] = [];
  const noText: Range[] = [];
  const visit = (node: Nodes): void => {
    const range = sourceRangeOf(node);
    if (range && NO_TEXT.has(node.type)) {
      noText.push(range);
      const isPlain = node.type === 'code' && (!node.lang || node.lang === 'text');
      if (isPlain || node.type === 'inlineCode') plainCode.push(range);
    } else if ('children' in node) for (const child of node.children) visit(child);
  };
  let isRead = source.length <= MOST_CHARACTERS;
  try {
    if (isRead) visit(endBareAddresses(parseSyntaxTree(source), source));
  } catch (error) {
    // Thousands of quotes or lists inside one another exhaust the stack.
    if (!(error instanceof RangeError)) throw error;
    isRead = false;
  }
  return {
    isPlainCode: (place) => isRead && holds(plainCode, place),
    isText: (place) => isRead && !holds(noText, place),
  };
}

function holds(ranges: readonly Range[], { start, end }: Range): boolean {
  const last = ranges[firstPassing(ranges.length, (index) => ranges[index].start > start) - 1];
  return last !== undefined && last.end >= end;
}
