// An address or a number over two paragraphs is one finding, but no single paragraph holds its text.

import { foldedText } from '#main/office/reading/folded-text.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { createLookup, findHits, type HitFilter, writtenText } from '../literals/literal-lookup.ts';
import { searchText } from '../literals/masking-entities.ts';
import { type StoryParagraph, textOf } from './story-text.ts';

/** Stands between paragraphs and counts as white space; no text of a document holds it. */
const BREAK = '\u2029';
/** Two paragraphs never make up such a text by chance, wherever they cut it. */
const LEAST_CERTAIN = 8;

/** Notes in the paragraphs which part of such a text each of them holds. */
export function shareAcrossParagraphs(
  paragraphs: readonly StoryParagraph[],
  entities: readonly DocxMaskEntity[],
): void {
  const breakable = entities.filter((entity) => {
    const search = searchText(entity);
    return /\S\s+\S/.test(search) || isCertain(foldedText(search));
  });
  if (breakable.length === 0) return;
  const lookup = createLookup(breakable);
  const texts = paragraphs.map(textOf);
  const text = texts.join(BREAK);
  const accepts: HitFilter = ({ search, normalized }, start, end) => {
    const source = text.slice(start, end);
    return source.includes(BREAK) && (isCertain(normalized) || breaksWhereSpaced(source, search));
  };
  let index = 0;
  let paragraphStart = 0;
  for (const hit of findHits(lookup, text, accepts)) {
    const { start, end } = hit;
    let isFirst = true;
    while (paragraphStart < end) {
      const paragraphEnd = paragraphStart + texts[index].length;
      const from = Math.max(start, paragraphStart);
      const to = Math.min(end, paragraphEnd);
      if (from < to) {
        paragraphs[index].shares.push({
          start: from - paragraphStart,
          end: to - paragraphStart,
          written: isFirst ? writtenText(lookup, hit) : '',
          original: isFirst ? text.slice(start, end).replaceAll(BREAK, '\n') : '',
        });
        isFirst = false;
      }
      // The next text may begin behind this one in the same paragraph.
      if (end <= paragraphEnd) break;
      paragraphStart = paragraphEnd + BREAK.length;
      index += 1;
    }
  }
}

function isCertain(normalized: string): boolean {
  return normalized.length >= LEAST_CERTAIN;
}

/**
 * Of a short text a paragraph may end only where the finding itself has white space: a name is never put together from
 * the end of one paragraph and the beginning of the next.
 */
function breaksWhereSpaced(source: string, search: string): boolean {
  const offsetsOf = (text: string, gap: RegExp): number[] =>
    [...text.matchAll(gap)].map(({ index }) => foldedText(text.slice(0, index)).length);
  const spaces = new Set(offsetsOf(search, /\s+/g));
  return offsetsOf(source, new RegExp(BREAK, 'g')).every((offset) => spaces.has(offset));
}
