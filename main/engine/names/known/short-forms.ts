// What somebody whom a matter names in full may be called elsewhere, whatever the text there says.
import type { KnownName } from '#shared/entities/known-names.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { toSimplified } from '#shared/entities/traditional-script.ts';
import { shortFormsOfFirm } from './firm-short-names.ts';
import { familiarNamesOf, givenNameOf } from './given-names.ts';
import { ownWords } from './latin-short-forms.ts';

/** It covers nothing in any text. */
const ELSEWHERE: TextSpan = { start: -1, end: -1 };

export const seedOf = ({ type, text }: KnownName): PIIMatch => ({
  type,
  original: toSimplified(text),
  position: ELSEWHERE,
  confidence: 1,
  meta: {},
});

/** For a text that is too long to be read for them: it is searched for these first. */
export function shortFormsOf(known: readonly KnownName[]): KnownName[] {
  return known.flatMap((name) => {
    const seed = seedOf(name);
    const forms =
      name.type === 'org_name'
        ? shortFormsOfFirm(seed.original)
        : name.type === 'name_cn'
          ? [givenNameOf(seed) ?? [], familiarNamesOf(seed)].flat()
          : [];
    const isLatin = forms.length === 0 && (name.type === 'org_name' || name.type === 'name_cn');
    return [...forms, ...(isLatin ? ownWords(name.text) : [])].map((text) => ({ type: name.type, text }));
  });
}
