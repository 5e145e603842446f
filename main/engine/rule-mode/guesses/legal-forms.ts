// Organisations that the text itself shows by the end of their names: a legal form, a bank's branch, a school. The name
// model often stops in the middle of a long name.

import { nameStart } from '#main/engine/names/bounds/org-name-start.ts';
import { orgMatch } from '#main/engine/names/matches.ts';
import {
  isUnbalanced,
  LATIN_COMPANY,
  LONGEST_STEM,
  PARTNERSHIP,
  STEM,
  wrapped,
} from '#main/engine/names/stated/legal-forms.ts';
import { BANKS } from '#main/engine/validators/bank-name.ts';
import { isOrgFragment } from '#main/entities/organisations/org-name-validation.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isProperName } from './name-shapes.ts';

// ---- Full names

const BRANCH = '(?:分公司|支公司|中支|分行|支行|分社|支社|营业部|营业所|营业室|分理处|储蓄所|信用社)';
const LEGAL_FORM = new RegExp(
  `(?:${[
    wrapped('有限责任公司'),
    wrapped('有限公司'),
    wrapped('律师事务所'),
    `会计师事务所|公证处|${PARTNERSHIP}`,
    '银行(?:股份有限公司)?|农商行|信用(?:合作)?联社',
    // 平安财险柳州中支
    '财险|产险|寿险|人寿(?!命)',
    '(?:经营|门市|批发|零售|私营|服务)部|加工[坊厂店]|工作室|合作社|批发行|商行|花坊|大排档',
    '(?:公安|司法|财政|民政|教育|税务|审计|统计|水利|林业|海洋|市场监督管理|生态环境|自然资源|城市管理|住房和城乡建设|人力资源和社会保障|卫生健康|交通运输|农业农村|应急管理|医疗保障|综合行政执法)局(?:[\\u4e00-\\u9fa5]{2,6}分局)?',
  ].join(
    '|',
  )})(?:${PARTNERSHIP})?(?:(?:(?![与和及向在由的、])[\\u4e00-\\u9fa5]){0,14}?\\n?(?:(?![与和及向在由的、])[\\u4e00-\\u9fa5]){0,8}?${BRANCH}(?:营业部|营业室)?)?`,
  'g',
);
const BRANCH_END = new RegExp(`${BRANCH}$`);
const BANK = /^(?:银行|农商行|信用)/;
const KNOWN_BANK = new RegExp(BANKS.join('|'));
const BANK_NAME = new RegExp(
  `^(?:${BANKS.join('|')})|(?:农商|商业|合作|村镇)银行|农商行|信用|股份有限公司$|^(?:${REGION_NAMES.join('|')})银行$`,
);
/** “青州市水质检测服务中心”: marks show both ends of a body whose name is made of common words. */
const QUOTED_BODY =
  /(?<=[“"「])[\u4e00-\u9fa5]{2,4}[省市县区][\u4e00-\u9fa5]{4,24}(?:中心|研究院|研究所|实验室|协会|学会|商会|联合会|基金会|合作社|医院|学校)(?=[”"」])/g;
/** University of Norva, University of Science and Technology of Norva */
const LATIN_SCHOOL =
  /(?<![A-Za-z])Universit(?:y of|é de) (?:the )?[A-Z][a-zé]+(?:(?:,| and| of| at| de)? [A-Z][a-zé]+|-[A-Z][a-z]+){0,4}(?![A-Za-z])/g;

/** 海外中文笔会, but not 迎春书画笔会, which is an event */
const WRITERS_CLUB = /(?:独立|自由|海外|世界|国际|香港|澳门|台湾|[亚欧美澳非]洲|北美)[中华]文笔会(?:中心)?/g;

/** [Kirmo科技] as the text of a link, but neither AI科技 nor Web科技 */
const LATIN_BRAND =
  /(?<![A-Za-z\d.])(?!(?:Web|App|Tech|Data|Smart|Bio|Fin[Tt]ech)[\u4e00-\u9fa5])[A-Z][a-z]{1,11}(?:科技|传媒)(?![\u4e00-\u9fa5])/g;

export const NO_NAME =
  /^(?:类?型|本|该|贵|我|其|某|各|两|原审|当地|上述|涉案|案涉|用人|关联|物业|保险|担保|建筑|施工|股份|集团|责任|售后|客户|技术|市场|销售|维修|下属)?(?:有限(?:责任)?公司(?:分公司)?|银行|经营部|服务部|工作室|公证处|(?:律师|会计师)事务所)$|^(?:国有|股份制|城市|农村|其他|[中外]资|[该各某])?商业银行$|^(?:农民专业|村)合作社$|^(?:[路街河]边|附近|楼下|隔壁|对面|门口)/;

/** 名⏎称青禾商贸有限公司, as a licence sets its label, and 男⏎网络学院 of two columns */
function withoutLabel(text: string, run: string, end: number): string {
  const start = end - run.length;
  const isLabel = run.startsWith('称') && /名\s*$/.test(text.slice(Math.max(0, start - 6), start));
  return isLabel ? run.slice(1) : run.replace(/^[男女]\n/, '');
}

const RESEARCH_BODY = '(?:重点(?:学科)?实验室|工程(?:技术)?(?:研究)?中心|研究基地|协同创新中心)';
/** 兼任云岭省低空飞行与应急通信重点实验室主任: somebody heads it, so that it is one body, however long its name is. */
const HEADED_BODY = new RegExp(
  `${RESEARCH_BODY}(?=(?:常务|执行|学术委员会|副)*(?:主任|院长|理事长|负责人)(?!办公|会议|基金))`,
  'g',
);
const LONGEST_BODY = 40;
/** Also 他被任命为 and 牵头组建的 */
const POST_BEFORE =
  /^.*(?:[兼担现曾历前]任|主任|[院所校处会]长|教授|研究员|工程师|兼|(?:任命|聘任?|选|评|确定)为|(?:[组筹]建|建[立设]|成立|设立|申[报请])的)/;
/** 国家重点实验室, 我校工程研究中心, 建设多个重点实验室 */
const ANY_BODY = /[多两几各]个|^(?:(?:国家|教育部|科技部|[省市部校院]|[该本我]所?|所在|依托)级?)*$/;

function* headedBodies(text: string): Iterable<TextSpan> {
  for (const { index, 0: ending } of text.matchAll(HEADED_BODY)) {
    const run = /[\u4e00-\u9fa5]*$/.exec(text.slice(Math.max(0, index - LONGEST_BODY), index))![0];
    const stem = run.replace(POST_BEFORE, '').replace(/^[和与及其的]+/, '');
    if (stem.length > 3 && !ANY_BODY.test(stem))
      yield { start: index - stem.length, end: index + ending.length };
  }
}

export function findLegalForms(text: string): PIIMatch[] {
  const found: PIIMatch[] = [];
  let reached = 0;
  for (const { index, 0: form } of text.matchAll(LEGAL_FORM)) {
    const end = index + form.length;
    const run = withoutLabel(
      text,
      STEM.exec(text.slice(Math.max(reached, index - LONGEST_STEM), index))?.[0] ?? '',
      index,
    );
    // 打到我桂林银行的卡上
    const stem = BANK.test(form) ? run.replace(/^.*[我你他她]们?/s, '') : run;
    const bank = BANK.test(form) ? KNOWN_BANK.exec(stem + form)?.index : undefined;
    const start = index - stem.length + (bank ?? nameStart(stem));
    const name = text.slice(start, end);
    if (start >= index && !BANK.test(form)) continue;
    if (BANK.test(form) && !isBank(name) && !isLocalBank(text, name, end)) continue;
    if (NO_NAME.test(name) || withoutSpace(name).length < 4 || isUnbalanced(name)) continue;
    if (isOrgFragment(withoutSpace(name))) continue;
    found.push(orgMatch(text, { start, end }, 0.9, { source: 'role_line_org' }));
    reached = end;
  }
  for (const { index, 0: name } of [QUOTED_BODY, LATIN_COMPANY, LATIN_SCHOOL, WRITERS_CLUB].flatMap(
    (pattern) => [...text.matchAll(pattern)],
  )) {
    found.push(orgMatch(text, { start: index, end: index + name.length }, 0.9, { source: 'role_line_org' }));
  }
  for (const { index, 0: name } of text.matchAll(LATIN_BRAND))
    found.push(orgMatch(text, { start: index, end: index + name.length }, 0.95, { source: 'role_line_org' }));
  for (const place of headedBodies(text)) found.push(orgMatch(text, place, 0.9, { source: 'role_line_org' }));
  return found;
}

/** 文武斌银行账户: an account at a bank, not a bank of that name. */
function isBank(name: string): boolean {
  return BANK_NAME.test(name) || BRANCH_END.test(name);
}

/** 尚欠银行贷款, 开证银行, 两家银行 */
const NO_LOCAL_BANK = /^[各每几两同]|[欠还证兑卡单贷付款收存汇转具]银行$/;

/** 在青禾银行的贷款: characters that make no word name the bank, unless it is somebody's account there. */
function isLocalBank(text: string, name: string, end: number): boolean {
  return (
    /^[\u4e00-\u9fa5]{2,4}银行$/.test(name) &&
    !NO_LOCAL_BANK.test(name) &&
    !/^(?:[账帐卡流转存柜]|客户)/.test(text.slice(end, end + 2)) &&
    isProperName(name.slice(0, -2))
  );
}
