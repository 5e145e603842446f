// QLF 实业品牌委员会 in the head of a page, 中岳云矿总工办 above the date: whom a text comes from is said without a legal form, and
// nothing else in it names the firm.

import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isProgram } from '../validators/org-noise.ts';
import { isProperName, orgMatch } from './named-organisations.ts';
import { shortFormOf } from './org-short-forms.ts';

const CONFIDENCE = 0.9;
/** QLF 实业, but not AI科技 */
const BRAND =
  /(?<![A-Za-z\d.@_-])(?!(?:IT|AI|VR|AR|PC|IC|IoT|STEM|Bio|Web|[A-Z]?[Xx]+) ?\p{Script=Han})(?<brand>[A-Z][A-Za-z]{1,12}) ?(?:实业|集团|重工|置业|地产|传媒|资本|证券|商贸|制药|科技)(?![有股公园馆学类化]|行业|领域|产业|市场)/gu;
const SIGNED =
  /(?<=^[ \t\u3000]{0,200})(?<stem>[\u4e00-\u9fa5]{3,10})(?:总工办|办公室|指挥部|项目部|工程部|经理部)(?=[ \t\u3000]*(?:\r?\n\s{0,8})(?:19|20)\d\d ?[年./-])/gm;

/** 特此公告。⏎青禾优采平台⏎2031年9月16日 */
const BELOW_NOTICE =
  /特此(?:公告|通告|通知|公示|声明|说明|函告|函复)[。！!.]?[ \t\u3000]*\r?\n\s{0,40}(?<signer>(?!联系|附件|全体|请)[\u4e00-\u9fa5]{5,20})(?=[ \t\u3000]*\r?\n\s{0,40}(?:(?:19|20)\d\d ?[年./-]|二[〇○零O]))/dg;

export function findSigningBodies(text: string): PIIMatch[] {
  const found = [
    ...[...text.matchAll(BRAND)].filter(({ groups }) => !isProgram(groups!.brand!)),
    ...[...text.matchAll(SIGNED)].filter(({ groups }) => isProperName(groups!.stem!)),
  ];
  const signers = [...text.matchAll(BELOW_NOTICE)].filter(({ groups }) => isProperName(groups!.signer!));
  return [
    ...found.map(({ index, 0: name }) =>
      orgMatch(text, { start: index, end: index + name.length }, CONFIDENCE, { source: 'role_line_org' }),
    ),
    ...signers.map(({ groups, indices }) => {
      const [start, end] = indices!.groups!.signer!;
      return orgMatch(text, { start, end }, CONFIDENCE, shortFormOf(groups!.signer!));
    }),
  ];
}
