// Theo Grant 与 Tom Reed: the model passes over one of two founders. Who is joined to somebody is somebody too.
import { isEnglishGivenName } from '#main/engine/named-by-text/latin-people.ts';
import { spansOverlap } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';

const NAME = '[A-Z][a-z]{1,15} [A-Z][a-z]{1,15}';
const FULL_NAME = new RegExp(`^${NAME}$`);
/** Two names in Latin letters, and nothing else between the marks around them */
const PAIR = new RegExp(
  `(?<![A-Za-z\\d&] ?)(?<one>${NAME})(?<joint>\\s?(?:&|与|和|及)\\s?)(?<other>${NAME})(?! ?[A-Za-z\\d&])`,
  'gd',
);

/** They are sought in the whole text at once, since few cells have them. */
export function partnersOfPeople(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  const pairs = [...text.matchAll(PAIR)];
  if (pairs.length === 0) return [];
  const people = new Set(
    findings.flatMap(({ type, original }) =>
      type === 'name_cn' && FULL_NAME.test(original) ? original : [],
    ),
  );
  const bySpan = groupBy(findings, ({ position }) => spanAround(spans, position));
  return pairs.flatMap(({ groups, indices }): PIIMatch[] => {
    const { one, other } = groups as Record<string, string>;
    if (![one, other].some((name) => people.has(name) || isEnglishGivenName(name.split(' ')[0]))) return [];
    people.add(one).add(other);
    return ['one', 'other'].flatMap((key) => {
      const [start, end] = indices?.groups?.[key] ?? [0, 0];
      const span = spanAround(spans, { start, end });
      const position = { start, end };
      const isFree = !(bySpan.get(span) ?? []).some((match) => spansOverlap(match.position, position));
      const original = text.slice(start, end);
      return span?.target === 'value' && isFree
        ? [{ type: 'name_cn', original, masked: '', position, confidence: 1, meta: {} }]
        : [];
    });
  });
}
