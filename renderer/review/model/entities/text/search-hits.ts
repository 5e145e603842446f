import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { foldFullWidth } from '#shared/entities/identity-text.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { getEffectiveEntityText } from '../ocr-correction.ts';
import { BLANK_CLASS } from './blank-text.ts';
import { entitySpanOf } from './text-ranges.ts';

const PATTERN_SIGNS = /[.*+?^${}()|[\]\\]/g;
const BLANK_RUN = new RegExp(`${BLANK_CLASS}+`);
/** A hit runs from one line or table cell into the next only where the query has a blank itself. */
const INLINE_GAP = `(?:(?![\\t\\n\\r])${BLANK_CLASS})*`;
/** U+FF01 to U+FFE6: all that has a narrow form. */
const WIDE_FORM_OF = new Map(
  Array.from({ length: 0xe6 }, (_, at) => String.fromCharCode(0xff01 + at)).map((wide) => [
    foldFullWidth(wide),
    wide,
  ]),
);

function inEitherWidth(character: string): string {
  const wide = WIDE_FORM_OF.get(character);
  const literal = character.replace(PATTERN_SIGNS, '\\$&');
  return wide && wide !== character ? `(?:${literal}|${wide})` : literal;
}

/**
 * Whatever the case, the width and the blanks: the list of findings shows "(2023)" for "（2023）", and a signature
 * writes 张　三. By a pattern, not in a folded copy, whose offsets would differ from those of the text.
 */
export function findSearchHits(text: string, query: string): TextSpan[] {
  const words = foldFullWidth(query).split(BLANK_RUN).filter(Boolean);
  if (words.length === 0) return [];
  const pattern = words.map((word) => [...word].map(inEitherWidth).join(INLINE_GAP)).join(`${BLANK_CLASS}*`);
  const matches = text.matchAll(new RegExp(pattern, 'gi'));
  return Array.from(matches, (match) => ({ start: match.index, end: match.index + match[0].length }));
}

/** Under a corrected finding the picture says what the user typed, no longer what OCR read. */
export function withCorrectedHits(
  hits: TextSpan[],
  corrected: readonly ReviewEntity[],
  query: string,
): TextSpan[] {
  let result = hits;
  for (const entity of corrected) {
    const span = entitySpanOf(entity);
    if (!span) continue;
    const others = result.filter((hit) => hit.end <= span.start || hit.start >= span.end);
    if (findSearchHits(getEffectiveEntityText(entity), query).length === 0) result = others;
    else if (others.length === result.length) result = [...others, span].sort((a, b) => a.start - b.start);
  }
  return result;
}

/** For each of the hits, which are in order: whether one live finding holds all of it. */
export function areHitsInEntities(hits: readonly TextSpan[], entities: readonly ReviewEntity[]): boolean[] {
  const live = entities.filter((entity) => !entity.deleted && entity.startOffset >= 0);
  live.sort((a, b) => a.startOffset - b.startOffset);
  let next = 0;
  let reach = -1;
  return hits.map((hit) => {
    for (; next < live.length && live[next].startOffset <= hit.start; next++) {
      reach = Math.max(reach, live[next].endOffset);
    }
    return reach >= hit.end;
  });
}
