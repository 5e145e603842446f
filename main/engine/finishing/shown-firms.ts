// 新兴 and 蓝岛 are words like any other, until the text speaks of 青州新兴贸易有限公司 or of the owner of 蓝岛.

import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** 蓝岛公司, 蓝岛的老板 */
const SAYS_FIRM = /公司|集团|的?(?:老板|股东|法定代表人|货款|欠款|尾款)/g;
/** 以下简称“装修公司” */
const SHORT_NAME = /(?:简称|下称)[为：:]?\s?[“"「『]?([\u4e00-\u9fa5]{2,8})(?=[”"」』）)，,。])/g;
/** 星岚航空有限公司（以下简称“SLA”）, Silver Lake Apparel Ltd (SLA), but not 服务等级协议（以下简称“SLA”） */
const LETTERS =
  /(?:公司|集团|Ltd\.?|Limited|Inc\.?|LLC|GmbH)\s?[（(][^（）()]{0,12}?[“"「『]?([A-Z]{2,8})(?=[”"」』）)，,])/g;
/** Not those of schools and associations, which are full of words: 极地研究中心 */
const FULL_NAME = /(?:公司|集团|事务所|合伙企业|合伙[)）])$/;
export const PARTY_BEFORE = /(?:[甲乙丙丁]方|[原被]告|第三人|[请诉]人)(?:[（(][^（）()]{1,6}[）)])?[：:]\s*$/;
/** 数控刀具尚欠货款, SMT诉称: what only a party does */
const PARTY_BEHIND = /^(?:尚?欠(?!款)|拖欠|开具|[诉辩]称)/;
const REACH = 16;
const SHORTEST = 2;
const LONGEST = 6;

/** What stands in the full name of a firm or before such a word, so that one pass answers for all names. */
function partsOfFirms(text: string, matches: readonly PIIMatch[]): ReadonlySet<string> {
  const parts = new Set<string>();
  for (const { index } of text.matchAll(SAYS_FIRM))
    for (let length = SHORTEST; length <= Math.min(LONGEST, index); length++)
      parts.add(text.slice(index - length, index));
  for (const naming of [SHORT_NAME, LETTERS])
    for (const { 1: name } of text.matchAll(naming)) parts.add(name);
  for (const { type, original, position } of matches) {
    if (type !== 'org_name' || original.length > LONGEST) continue;
    const before = text.slice(Math.max(0, position.start - REACH), position.start);
    if (PARTY_BEFORE.test(before) || PARTY_BEHIND.test(text.slice(position.end, position.end + 4)))
      parts.add(original);
  }
  const fullNames = new Set(
    matches.flatMap(({ type, original }) =>
      type === 'org_name' && FULL_NAME.test(original) ? original : [],
    ),
  );
  for (const name of fullNames)
    for (let start = 0; start < name.length; start++)
      for (let length = SHORTEST; length <= LONGEST && start + length < name.length; length++)
        parts.add(name.slice(start, start + length));
  return parts;
}

/** Whether the text shows elsewhere that a short name is that of a firm. */
export function shownFirms(text: string, matches: readonly PIIMatch[]): (name: string) => boolean {
  let parts: ReadonlySet<string> | undefined;
  return (name) => {
    parts ??= partsOfFirms(text, matches);
    return parts.has(name);
  };
}
