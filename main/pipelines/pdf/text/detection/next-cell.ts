// 0571-88123456 in one cell and 1200 in the next one: with a blank between them, they read like a telephone with its extension.

import { blockFinder } from '#main/pipelines/pdf/pdf-match-places.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';

/** With a column for them, what stands beside a telephone is one. */
const HAS_EXTENSIONS = /分机/;
const TWO_NUMBERS = /\d\s+\d/;
/** Of a whole number; one that is cut goes on behind the blank. */
const TELEPHONE = /^(?:(?:00)?86)?(?:1[3-9]\d{9}|0?(?:10|2\d|[3-9]\d\d)\d{7,8})$/;

/** The findings of a page, with positions in its text, where telephones end with their own piece of it. */
export function withoutNextCell(
  { text, textBlocks }: Pick<PdfSourcePage, 'text' | 'textBlocks'>,
  matches: PIIMatch[],
): PIIMatch[] {
  const mayReachOver = ({ type, original }: PIIMatch) =>
    normalizeEntityType(type) === 'phone' && TWO_NUMBERS.test(original);
  if (!matches.some(mayReachOver) || HAS_EXTENSIONS.test(text)) return matches;
  const blocksAt = blockFinder({ textBlocks });
  return matches.map((match) => {
    if (!mayReachOver(match)) return match;
    const { start } = match.position;
    const ends = blocksAt(match.position).map(({ textEnd = 0 }) => textEnd);
    const end = ends
      .slice(0, -1)
      // 0571-8812345 may go on in the next line.
      .find((end) => /[^\S\n]/.test(text[end]) && TELEPHONE.test(text.slice(start, end).replace(/\D/g, '')));
    if (end === undefined) return match;
    const original = text.slice(start, end);
    return { ...match, original, position: { start, end } };
  });
}
