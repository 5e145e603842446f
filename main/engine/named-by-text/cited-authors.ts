// [3]林晓舟,沈方.云上的账本[J]. and [4] L. Tam and R. Moss. On Ledgers.: in a list of literature everything before the first stop is who has
// written it.

import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, isName, nameMatch } from './named-people.ts';

/** Word counts the entries itself. */
const NUMBER = '^[ \\t\\u3000]*(?:[[［【(（]?\\d{1,3}[\\]］】)）.．、]?[ \\t\\u3000]*)?';
const ENTRY = new RegExp(
  `${NUMBER}(?<authors>[\\u4e00-\\u9fa5][\\u4e00-\\u9fa5,，、;； ]{1,60})[.．](?=[^\\n]{2,200}[[［](?:[JMNDCRPSZ]|EB|DB)(?:\\/OL)?[\\]］])`,
  'dgm',
);
const SURNAME = "\\p{Lu}[\\p{Script=Latin}\\p{M}'’]+(?:-\\p{Script=Latin}+)*";
const INITIALS = '\\p{Lu}\\.(?:[ -]?\\p{Lu}\\.){0,2}';
const PLAIN_INITIALS = '\\p{Lu}(?:[ -]?\\p{Lu}){0,2}(?!\\p{Script=Latin})';
const AND = '(?:[,;] ?(?:and |& )?| and | & )';
/** L. Tam, Moss and Okoro. On Ledgers: the others may have none. */
const WITHOUT_INITIALS = `${AND}${SURNAME}(?:${AND}(?:${INITIALS} ?)?${SURNAME}){0,12}(?=\\. \\p{Lu})`;
/** U.S. Survey and P.O. Box, but U.S. Moss is somebody. */
const NO_INITIALS =
  'U\\.[SK]\\. ?(?:Air|Army|Bureau|Census|Congress|Dep|Energy|Environmental|Federal|Fish|Food|Forest|General|Geological|Government|House|National|Navy|Office|Patent|Public|Securities|Senate|Steel|Survey)|P\\.O\\. ?Box';
/** How a list writes its authors: L. Tam, Tam, L. or Tam L; but not Party A. */
const AUTHORS = [
  `(?!${NO_INITIALS})${INITIALS} ?(?:${SURNAME} )?${SURNAME}`,
  `${SURNAME}, ?${INITIALS}`,
  `(?<!\\(\\d{1,3}\\) ?)(?!(?:Party|Plan|Type|Class|Table|Fig|Figure|Annex|Appendix|Schedule|Exhibit|Option|Part|Section|Grade|Group|Phase|Building|Block|Vitamin|Hepatitis|Series|Model|Item|Unit) )${SURNAME} (?:${INITIALS}|${PLAIN_INITIALS})`,
].map((author, form) => ({
  author: new RegExp(`${author}|(?<=(?:and|&|,|;) ?)${SURNAME}`, 'gu'),
  entries: [
    `[[(]\\d{1,3}[\\])][ \\t]*(?<authors>${author}(?:${AND}${author}){0,30}(?:${form === 0 ? `${WITHOUT_INITIALS}|` : ''},? (?:and|&) ${SURNAME}(?=\\.))?)(?=[.,;等]| et al| \\(|(?<=\\.) \\p{Lu})`,
    // Without a number several of them and a year tell, but not of Room A and Room B.
    `(?!(?<thing>\\p{Lu}\\p{Ll}+) A${AND}\\k<thing> B(?!\\p{L}))(?<authors>${author}(?:${AND}${author}){1,30})(?=,? et al|等| \\((?:19|20)\\d\\d|\\.? ?\\p{Lu}[^\\n]{10,300}(?:19|20)\\d\\d)`,
  ].map((entry) => new RegExp(`^[ \\t]*${entry}`, 'dgmu')),
}));

/** 国家统计局 writes as well. */
function isAuthor(name: string): boolean {
  const given = name.length - (matchSurname(name, 'full')?.length ?? 0);
  return given > 0 && given < 3 && isName(name);
}

export function findCitedAuthors(text: string): PIIMatch[] {
  const authorsIn = (entry: RegExp, author: RegExp) =>
    [...text.matchAll(entry)].flatMap(({ groups, indices }) =>
      [...groups!.authors!.matchAll(author)].map(({ 0: name, index }) => ({
        name,
        start: indices!.groups!.authors![0] + index,
      })),
    );
  const chinese = authorsIn(ENTRY, /[\u4e00-\u9fa5]+/g)
    .map(({ name, start }) => ({ name: name.replace(/(?<=..)等$/, ''), start }))
    .filter(({ name }) => isAuthor(name));
  const latin = AUTHORS.flatMap(({ entries, author }) =>
    entries.flatMap((entry) => authorsIn(entry, author)),
  );
  return [...chinese, ...latin].map(({ name, start }) =>
    asIntroduced(nameMatch(text, { start, end: start + name.length }, CONFIDENCE.bounded, 'role_line')),
  );
}
