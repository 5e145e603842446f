// Theo Grant 与 Tom Reed: the model passes over one of two founders. Who is joined to somebody is somebody too.
import { isEnglishGivenName } from '#main/engine/names/stated/latin-people.ts';
import { spansOverlap } from '#main/engine/text/span-index.ts';
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { type RecognitionChunk, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const NAME = '[A-Z][a-z]{1,15} [A-Z][a-z]{1,15}';
const FULL_NAME = new RegExp(`^${NAME}$`);
/** Two names in Latin letters, and nothing else between the marks around them */
const PAIR = new RegExp(
  `(?<![A-Za-z\\d&] ?)(?<one>${NAME})(?<joint>\\s?(?:&|与|和|及)\\s?)(?<other>${NAME})(?! ?[A-Za-z\\d&])`,
  'gd',
);

/** 张三&常青, 张三和常青; a + joins what somebody has bought. */
const TOGETHER = /^\s*\p{Script=Han}{2,4}(?:\s?[&＆和与]\s?\p{Script=Han}{2,4}){1,3}\s*$/u;
const SINGLE = /\p{Script=Han}{2,4}(?=\s?(?:[&＆和与]\s?\p{Script=Han}{2}|$))/gu;

/** Of a cell that names several people, those whose name is a word as well */
function wordsBesidePeople({ value, start }: RecognitionSpan, found: readonly PIIMatch[]): PIIMatch[] {
  const isSure = ({ type, original }: PIIMatch) =>
    type === 'name_cn' && isPlausibleShortName(original) && !isDictionaryWord(original);
  if (!found.some(isSure)) return [];
  return [...value.trimEnd().matchAll(SINGLE)].flatMap(({ 0: original, index }): PIIMatch[] => {
    const position = { start: start + index, end: start + index + original.length };
    const isFree = !found.some((match) => spansOverlap(match.position, position));
    return isFree && isPlausibleShortName(original) ? [tableMatch('name_cn', original, position)] : [];
  });
}

/** They are sought in the whole text at once, since few cells have them. */
export function partnersOfPeople(
  { text, spans }: RecognitionChunk,
  findings: readonly PIIMatch[],
): PIIMatch[] {
  const pairs = [...text.matchAll(PAIR)];
  const together = spans.filter(({ target, value }) => target === 'value' && TOGETHER.test(value));
  if (pairs.length + together.length === 0) return [];
  const people = new Set(
    findings.flatMap(({ type, original }) =>
      type === 'name_cn' && FULL_NAME.test(original) ? original : [],
    ),
  );
  const bySpan = groupBy(findings, ({ position }) => spanAround(spans, position));
  const inChinese = together.flatMap((span) => wordsBesidePeople(span, bySpan.get(span) ?? []));
  const inLatin = pairs.flatMap(({ groups, indices }): PIIMatch[] => {
    const { one, other } = groups as Record<string, string>;
    if (![one, other].some((name) => people.has(name) || isEnglishGivenName(name.split(' ')[0]))) return [];
    people.add(one).add(other);
    return ['one', 'other'].flatMap((key) => {
      const [start, end] = indices?.groups?.[key] ?? [0, 0];
      const span = spanAround(spans, { start, end });
      const position = { start, end };
      const isFree = !(bySpan.get(span) ?? []).some((match) => spansOverlap(match.position, position));
      const original = text.slice(start, end);
      return span?.target === 'value' && isFree ? [tableMatch('name_cn', original, position)] : [];
    });
  });
  return [...inChinese, ...inLatin];
}
