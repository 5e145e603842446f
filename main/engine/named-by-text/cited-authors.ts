// [3]林晓舟,沈方.云上的账本[J]. and [4] L. Tam and R. Moss. On Ledgers.: in a list of literature everything before the first stop is who has
// written it.

import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, isName, nameMatch } from './named-people.ts';

const NUMBER = '^[ \\t\\u3000]*[[［【(（]?\\d{1,3}[\\]］】)）.．、]?[ \\t\\u3000]*';
const ENTRY = new RegExp(
  `${NUMBER}(?<authors>[\\u4e00-\\u9fa5][\\u4e00-\\u9fa5,，、;； ]{1,60})[.．](?=[^\\n]{2,200}[[［](?:[JMNDCRPSZ]|EB|DB)(?:\\/OL)?[\\]］])`,
  'dgm',
);
const WITH_INITIALS = '(?:[A-Z]\\.[ -]?){1,3}[A-Z][A-Za-z-]{1,20}';
const LATIN_ENTRY = new RegExp(
  `^[ \\t]*[[(]\\d{1,3}[\\])][ \\t]*(?<authors>${WITH_INITIALS}(?:(?:, and |, | and | & )(?:${WITH_INITIALS}|[A-Z][a-z]{2,20})){0,12})\\. (?=[A-Z])`,
  'dgm',
);

/** 国家统计局 writes as well. */
function isAuthor(name: string): boolean {
  if (/[A-Z]/.test(name)) return true;
  const given = name.length - (matchSurname(name, 'full')?.length ?? 0);
  return given > 0 && given < 3 && isName(name);
}

export function findCitedAuthors(text: string): PIIMatch[] {
  return [ENTRY, LATIN_ENTRY].flatMap((entry) =>
    [...text.matchAll(entry)].flatMap(({ groups, indices }) => {
      const from = indices!.groups!.authors![0];
      const authors = groups!.authors!.matchAll(
        /[\u4e00-\u9fa5]+|(?!and )[A-Z][A-Za-z. -]*?(?=,| and | & |$)/g,
      );
      return [...authors].flatMap(({ 0: written, index }) => {
        const name = written.replace(/(?<=..)等$/, '');
        if (!isAuthor(name)) return [];
        const span = { start: from + index, end: from + index + name.length };
        return asIntroduced(nameMatch(text, span, CONFIDENCE.bounded, 'role_line'));
      });
    }),
  );
}
