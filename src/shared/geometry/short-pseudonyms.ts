// 【王某】 for 【法定代表人王某】: what a mask says that is too small for the whole pseudonym.
import { surnameOf } from '../entities/surnames.ts';

const MASKED_GIVEN_NAME = /^某{1,3}\d*$/;

function withoutTitle(pseudonym: string): string | undefined {
  const inner = /^【(.+)】$/s.exec(pseudonym)?.[1] ?? '';
  for (let start = 1; start < inner.length - 1; start++) {
    const rest = inner.slice(start);
    const surname = surnameOf(rest);
    if (surname && MASKED_GIVEN_NAME.test(rest.slice(surname.length))) return `【${rest}】`;
  }
  return undefined;
}

/** By the whole pseudonym. Left out are those by which the reader would take two people for one. */
export function shortPseudonymsOf(
  named: Iterable<{ text: string; pseudonym: string }>,
): ReadonlyMap<string, string> {
  const shortForms = new Map<string, string>();
  const ownerOf = new Map<string, string | null>();
  for (const { text, pseudonym } of named) {
    const short = withoutTitle(pseudonym);
    if (short) shortForms.set(pseudonym, short);
    const form = short ?? pseudonym;
    ownerOf.set(form, ownerOf.has(form) && ownerOf.get(form) !== text ? null : text);
  }
  return new Map([...shortForms].filter(([, short]) => ownerOf.get(short) !== null));
}
