// An address or a number over two paragraphs is one finding, but no single paragraph holds its text.

import { localName } from '#main/base/xml/xml-reader.ts';
import type { XmlElement } from '#main/base/xml/xml-tree.ts';
import type { DocxMaskEntity } from '#shared/docx/masking-run.ts';
import { isCertainOverBreaks, isMaskedOverBreaks } from '#shared/docx/paragraph-breaks.ts';
import {
  createLookup,
  findHits,
  type HitFilter,
  type LiteralLookup,
  writtenText,
} from '../literals/literal-lookup.ts';
import { searchText } from '../literals/masking-entities.ts';
import { type StoryParagraph, textOf } from './story-text.ts';

/** Stands between paragraphs and counts as white space; no text of a document holds it. */
const BREAK = '\u2029';

/** Notes in the paragraphs which part of such a text each of them holds. */
export function shareAcrossParagraphs(
  paragraphs: readonly StoryParagraph[],
  entities: readonly DocxMaskEntity[],
): void {
  const breakable = entities.filter((entity) => {
    const search = searchText(entity);
    return /\S\s+\S/.test(search) || isCertainOverBreaks(search);
  });
  if (breakable.length === 0) return;
  const lookup = createLookup(breakable);
  const forms = paragraphs.map(({ element }) => formAround(element));
  const inOrderOf = (other: Form) => paragraphs.filter((_, index) => forms[index] !== other);
  shareInOrder(inOrderOf('Fallback'), lookup);
  if (forms.includes('Fallback')) shareInOrder(inOrderOf('Choice'), lookup);
}

/** A text box stands in the file twice: as a drawing, and as a copy for older programs. */
type Form = 'Choice' | 'Fallback';

function formAround(element: XmlElement | null): Form | undefined {
  if (!element) return undefined;
  const name = localName(element.tag);
  return name === 'Choice' || name === 'Fallback' ? name : formAround(element.parent);
}

function shareInOrder(paragraphs: readonly StoryParagraph[], lookup: LiteralLookup): void {
  const texts = paragraphs.map(textOf);
  const text = texts.join(BREAK);
  const accepts: HitFilter = ({ search }, start, end) => {
    const pieces = text.slice(start, end).split(BREAK);
    return pieces.length > 1 && isMaskedOverBreaks(pieces, search);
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
        const share = { start: from - paragraphStart, end: to - paragraphStart };
        const { shares } = paragraphs[index];
        // What runs on into a text box runs on into both of its forms.
        if (!shares.some((known) => known.start < share.end && share.start < known.end)) {
          shares.push({
            ...share,
            written: isFirst ? writtenText(lookup, hit) : '',
            original: isFirst ? text.slice(start, end).replaceAll(BREAK, '\n') : '',
          });
        }
        isFirst = false;
      }
      // The next text may begin behind this one in the same paragraph.
      if (end <= paragraphEnd) break;
      paragraphStart = paragraphEnd + BREAK.length;
      index += 1;
    }
  }
}
