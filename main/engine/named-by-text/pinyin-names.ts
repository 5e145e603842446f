// This is to certify that Yu Lan, registered byLinXiao Zhou: Chinese names in an English text. The model misses some, most of all
// where recognition has lost the blanks around them.

import { isPinyinName } from '#main/entities/people/pinyin.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, CONFIDENCE, nameMatch } from './named-people.ts';

const WORD = '[A-Z][a-z]{1,5}(?:[A-Z]?[a-z]{1,6})?';
const NAME = `(?<name>${WORD}(?:,? ${WORD}){1,2})(?![A-Za-z])`;
const INTRODUCED = [
  // certify that Yu Lan, registered byLinXiao Zhou
  new RegExp(
    `(?<![A-Za-z])(?:(?:certify|certifies|certified|prove|confirm) ?that|(?:registered|signed|issued|prepared|approved|written|completed|submitted|owned|paid|held) ?by|undersigned,?|awarded ?to|granted ?to|presented ?to|employee|student|candidate|applicant|Registrant|Applicant|Student|Candidate|Holder|Author)[ \\t]*[:：]?\\s{0,2}${NAME}`,
    'dg',
  ),
  // Yours sincerely, Yu Lan
  new RegExp(`(?:[Ss]incerely|[Ff]aithfully|[Tt]ruly|[Rr]egards)(?: yours)?,?[\\s_.]{1,12}${NAME}`, 'dg'),
  // LIN XIAOZHOU at the head of a resume or a letter, above a telephone or an address
  /^\s{0,20}(?:(?:RESUME|Resume|CURRICULUM VITAE|Curriculum Vitae|CV)\s{1,20})?(?<name>[A-Z]{2,7} [A-Z]{2,14}|[A-Z][a-z]{1,13} [A-Z][a-z]{1,13})[ \t]*\r?\n(?=(?:[^\n]{0,80}\n){0,4}[^\n]{0,80}(?:@|\d{7}|\d{3}[ -]\d{3,4}[ -]\d{4}))/dg,
  // Yu Lan, male, born on
  new RegExp(
    `(?<![A-Za-z])${NAME}(?=[ \\t]?[,(（，][ \\t]?(?:(?:[Ff]e)?[Mm]ale|born|gender|ID|passport)\\b)`,
    'dg',
  ),
];

export function findPinyinNames(text: string): PIIMatch[] {
  return INTRODUCED.flatMap((pattern) => [...text.matchAll(pattern)]).flatMap(({ groups, indices }) => {
    const [start, end] = indices!.groups!.name!;
    if (!isPinyinName(groups!.name!)) return [];
    return asIntroduced(nameMatch(text, { start, end }, CONFIDENCE.bounded, 'nickname'));
  });
}
