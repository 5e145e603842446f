import { applyDesensitization } from '#main/engine/finishing/text-masking.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfText } from './pdf-text.ts';

/**
 * The masked pages, with an empty line between them. What goes on over a page end is masked on both pages, together with what
 * the text has between its parts.
 */
export function buildMaskedText({ pages, index }: PdfText, matches: readonly PIIMatch[]): string {
  const foundAt = overlapFinder(matches.filter(standsInText), ({ position }) => position);
  const masked = pages.map(({ text }, pageIndex) => {
    const offset = index.pageOffsets[pageIndex];
    const onPage = foundAt({ start: offset, end: offset + text.length }).map((match) => {
      const { start, end } = match.position;
      const position = { start: Math.max(0, start - offset), end: Math.min(text.length, end - offset) };
      return { ...match, position };
    });
    return applyDesensitization(text, onPage);
  });
  return masked.join('\n\n');
}

/** A finding of a table that has no place in the text says that it starts at 0. */
function standsInText({ type, position, meta }: PIIMatch): boolean {
  return type !== 'seal' && !meta.no_text_replace && (!meta.visualTable || position.start > 0);
}
