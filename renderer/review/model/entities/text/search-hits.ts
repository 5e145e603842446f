import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { getEffectiveEntityText } from '../ocr-correction.ts';
import { BLANK_CLASS, withoutBlanks } from './blank-text.ts';
import { entitySpanOf } from './text-ranges.ts';

const PATTERN_SIGNS = /[.*+?^${}()|[\]\\]/g;
const EQUIVALENT_CLASS_OF: Record<string, string> = {
  '(': '[（(]',
  ')': '[）)]',
  ',': '[，,]',
  '.': '[。.]',
  ':': '[：:]',
  ';': '[；;]',
};

function literal(text: string): string {
  return text.replace(PATTERN_SIGNS, '\\$&');
}

export function normalizeDocxTreeSearchText(text: string): string {
  return text.replaceAll('（', '(').replaceAll('）', ')').replaceAll('，', ',').replaceAll('。', '.');
}

/** Finds the text whatever blanks stand between its characters, and with marks of either width. */
export function buildDocxTreeMatchRegex(text: string): RegExp | null {
  // The gaps stand for the text's own blanks too; a blank between two gaps would make the pattern backtrack.
  const units = withoutBlanks(text)
    .split('')
    .map((unit) => EQUIVALENT_CLASS_OF[unit] ?? literal(unit));
  return units.length > 0 ? new RegExp(units.join(`${BLANK_CLASS}*`), 'g') : null;
}

/** By a pattern, not in a lower-case copy, whose offsets can differ from those of the text. */
export function findSearchHits(text: string, query: string): TextSpan[] {
  if (!query) return [];
  const matches = text.matchAll(new RegExp(literal(query), 'gi'));
  return Array.from(matches, (match) => ({ start: match.index, end: match.index + match[0].length }));
}

/** Under a corrected finding the picture says what the user typed, no longer what OCR read. */
export function withCorrectedHits(
  hits: TextSpan[],
  corrected: readonly ReviewEntity[],
  query: string,
): TextSpan[] {
  const wanted = withoutBlanks(query).toLowerCase();
  let result = hits;
  for (const entity of corrected) {
    const span = entitySpanOf(entity);
    if (!span) continue;
    const others = result.filter((hit) => hit.end <= span.start || hit.start >= span.end);
    if (!withoutBlanks(getEffectiveEntityText(entity)).toLowerCase().includes(wanted)) result = others;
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
