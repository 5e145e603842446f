/*
 * Finds inline Markdown links by one pattern, both to tell where their destinations stand and to
 * reduce chosen links to their labels.
 */
import type { TextSpan } from '#shared/entities/pii-match.ts';

// [合同](https://example.cn/a "标题")
const INLINE_LINK = /\[([^[\]]*)\]\(([^)\s]+)(?:\s+"[^"]*")?\)/g;

export function linkDestinations(markdown: string): TextSpan[] {
  return Array.from(markdown.matchAll(INLINE_LINK), ({ index, 1: label, 2: destination }) => {
    // The pattern allows nothing between label and destination but "](", so the label's length
    // gives the offset.
    const start = index + `[${label}](`.length;
    return { start, end: start + destination.length };
  });
}

/** Leaves of a link only what is read. */
export function withoutLinksTo(markdown: string, isHidden: (destination: string) => boolean): string {
  return markdown.replace(INLINE_LINK, (link, label: string, destination: string) =>
    isHidden(destination) ? label : link,
  );
}
