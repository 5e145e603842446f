import { applyDesensitization } from '#main/engine/finishing/text-masking.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupByPage, type PdfText, shiftMatch } from './pdf-text.ts';

/** The masked pages, with an empty line between them. */
export function buildMaskedText({ pages, index }: PdfText, matches: readonly PIIMatch[]): string {
  const byPage = groupByPage(matches.filter(standsInText));
  const masked = pages.map(({ pageNumber, text }, pageIndex) => {
    const onPage = (byPage.get(pageNumber) ?? [])
      .map((match) => shiftMatch(match, -index.pageOffsets[pageIndex]))
      .filter(({ position: { start, end } }) => start >= 0 && end > start && end <= text.length);
    return applyDesensitization(text, onPage);
  });
  return masked.join('\n\n');
}

/** A finding of a table that has no place in the text says that it starts at 0. */
function standsInText({ type, position, meta }: PIIMatch): boolean {
  return type !== 'seal' && !meta.no_text_replace && (!meta.visualTable || position.start > 0);
}
