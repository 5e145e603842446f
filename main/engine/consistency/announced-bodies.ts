// 云汐里招聘店长, NGO海口砺行、云汐社创始人: who hires, and what somebody has founded, is a body, though nothing in its name says so.

import { wordsOf } from '#main/entities/dictionary.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { ENDS_LIKE_ORGANISATION } from '../named-by-text/doubtful-organisations.ts';
import { isProperName, orgMatch } from '../named-by-text/named-organisations.ts';
import { nameStart } from '../named-by-text/org-name-start.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { lastPartyEnd } from '../named-by-text/person-roles.ts';
import { findFirmShortNames } from './firm-short-names.ts';
import { withWholeFindings } from './whole-findings.ts';

const SIGN =
  /(?<hires>(?:诚聘|急聘|招聘)(?!用))|的?(?:联合)?(?:创始人|创办人|主理人|(?<heads>负责人|发起人|总干事|理事长))/g;
const REACH = 60;
/** 云汐里 with the town behind it */
const LONGEST_RUN = 12;
const CONFIDENCE = 0.88;
/** 云汐里 of 云汐里海口招聘 */
const HIRES_IN = new RegExp(`(?<=..)(?:${REGION_NAMES.join('|')})$`);
/** With what stands before it in a list: only behind NGO does a comma go on with it, and 负责人 tell of a body. */
const FOUNDED =
  /(?:NGO(?:组织|机构)?|公益(?:组织|机构))(?<all>(?:(?!的|[曾现担兼]任)[\u4e00-\u9fa5、，])+)$|(?<listed>[\u4e00-\u9fa5、]+)$/;
/** 我校拟, 青州市, 收银员; 八极拳 has a founder, too. */
const NO_BODY =
  /^(?:[贵本该我你他她这那此其某各每几两第一二三四五六七八九十]|[上下]周)|(?:联网|区块链|[现拟急需想要在将已欲会可并省市县区国年后前时学派宗教拳掌功道法论术剧舞画币员师工岗手长嫂姐哥妹徒一二三四五六七八九十])$/;

/** 云汐里: characters that make no word. 海州市公开 ends in one. */
const isBody = (name: string): boolean =>
  name.length > 2 &&
  name.length < 9 &&
  isProperName(name) &&
  !NO_BODY.test(name) &&
  wordsOf(name).at(-1)!.word.length === 1;

function announcedBodies(text: string): TextSpan[] {
  return [...text.matchAll(SIGN)].flatMap(({ index, groups }) => {
    const before = text.slice(Math.max(0, index - REACH), index);
    if (groups!.hires) {
      const run = /[\u4e00-\u9fa5]+$/.exec(before)?.[0] ?? '';
      const hirer = run.length > LONGEST_RUN ? '' : run.replace(HIRES_IN, '');
      // 被告 and 通过 stand in front of a body; 在, 为 and 由 may begin its name.
      const [party, lead] = [lastPartyEnd(hirer), nameStart(hirer)];
      const from = lead - party > 1 ? lead : party;
      const name = hirer.slice(from);
      const start = index - run.length + from;
      return isBody(name) ? { start, end: start + name.length } : [];
    }
    const { all, listed = '' } = FOUNDED.exec(before)?.groups ?? {};
    const list = all ?? (groups!.heads ? '' : listed);
    let end = index - list.length - 1;
    return list.split(/[、，]/).flatMap((item) => {
      const start = end + 1;
      end = start + item.length;
      const name = item.slice(nameStart(item));
      const isNamed = isBody(name) || (all && isProperName(name) && ENDS_LIKE_ORGANISATION.test(name));
      return isNamed ? { start: end - name.length, end } : [];
    });
  });
}

export function withAnnouncedBodies(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const found = announcedBodies(text).map((place) =>
    orgMatch(text, place, CONFIDENCE, shortFormOf(text.slice(place.start, place.end))),
  );
  // 砺行 of 海口砺行
  return withWholeFindings(matches, [...found, ...findFirmShortNames(text, found)]);
}
