// 批准：郝, 一个姓佘的: people of whom the text shows nothing but the surname. One character stands in too many other words
// to be masked or looked for by itself, so the word that shows it to be a surname is part of the finding.

import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { SpanIndex } from '../text/span-index.ts';
import { nameMatch } from './named-people.ts';
import { SIGNING_DUTIES } from './person-roles.ts';

const HAN = '[\\u4e00-\\u9fa5]';
const BEHIND = `(?=[ \\u00a0\\u3000]{2}|[ \\u00a0\\u3000]?(?:[\\r\\n，,。；;、（(）)”"]|$|(?:${SIGNING_DUTIES})[：:]))`;
const SIGNER = `${SIGNING_DUTIES}|经手|签[字名收发]|验收|[人员]|主任|经理|代表|会计|[队厂站组]长|(?:建设|施工|监理|收货|发货)单位`;
const LONE_SURNAMES = [
  // 批准：郝  校对：沙, 收货人（签字）：蔡
  new RegExp(
    `(?:(?<!${HAN})${HAN}{0,6}?(?:${SIGNER})|(?<=[：:]${HAN}{1,4})(?:${SIGNING_DUTIES}))(?:[（(][^（）()\\n]{1,8}[）)])?[：:][ \\u00a0\\u3000]{0,8}(?<surname>${HAN})${BEHIND}`,
    'g',
  ),
  // 他姓庞，, but not 百姓的
  new RegExp(`(?<!百)姓(?<surname>${HAN})(?:(?=的)|${BEHIND})`, 'g'),
];
/** 联系人：同, 审核：全 */
const NO_SURNAME = '同全有空原双单是';
const CONFIDENCE = 0.86;

export function findLoneSurnames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const taken = new SpanIndex();
  for (const { position } of matches) taken.add(position, position);
  return LONE_SURNAMES.flatMap((pattern) => [...text.matchAll(pattern)]).flatMap(
    ({ 0: found, index: start, groups }) => {
      const surname = groups!.surname;
      const span = { start, end: start + found.length };
      if (NO_SURNAME.includes(surname) || matchSurname(surname, 'full') !== surname || taken.overlaps(span))
        return [];
      return [nameMatch(text, span, CONFIDENCE, 'nickname')];
    },
  );
}
