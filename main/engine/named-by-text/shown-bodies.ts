// 青师大同学, 云舟金融：地址：, 云舟工作室为其前身: bodies without any ending that would tell the name model what they are. A few words around
// them do.

import { wordsOf } from '#main/entities/dictionary.ts';
import { isListedLabel } from '#main/entities/fields/field-vocabulary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { isPlausibleShortName } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withShownFindings } from '../consistency/whole-findings.ts';
import { placesOf } from '../text/span-index.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import { isProperName, orgMatch } from './named-organisations.ts';
import { shortFormOf } from './org-short-forms.ts';
import { mayBeginName } from './person-roles.ts';

/** 水中 of 水中老师 says nothing of 水中 elsewhere: what is less sure isn't sought in the rest of the text. */
const CONFIDENCE = 0.88;

/** 理工大同事, 青中老师, 青禾附小校友; but neither 高中同学, 班中同学 nor 伟大老师 */
const SCHOOL =
  /(?<![\u4e00-\u9fa5])(?:[\u4e00-\u9fa5]{0,3}(?:(?:(?![初高职其集家班心手空途眼校院组会当之命年期场群程])[\u4e00-\u9fa5]|附|高级|实验)中|附[中小]|(?:实验?|中心|[一二三四五六七八九十])小)|[\u4e00-\u9fa5]{0,2}(?![最多高伟重强老加龄力量扩放较全很太越巨浩庞宏长广各几一二两三四五六七八九十])[\u4e00-\u9fa5]大)(?=(?:老?同[事学]|老师|校友)(?![\u4e00-\u9fa5]))/g;
/** 他是师大同学, 原青中老师 */
const LEAD = /^(?:联系|通知|咨询|感谢|邀请)?[他她我你您也都就是在找从跟和与的问给请约见原前]*(?=.{2})/;
/** 工作中老师, 课堂教学中老师 */
const DURING = /^(?<what>.{2,4})中$/;
const ANY_SCHOOL = /^(?:中心|实验?|高级)[中小]$/;

/** - 云舟金融：地址：苕溪路 */
const HOLDER =
  /^[ \t]*(?:(?:[-–—•·●*]|\d{1,2}[.、)）])[ \t]*)?(?<holder>[\u4e00-\u9fa5]{3,12})(?=[：:][ \t]*(?:联系|办公|通讯)?地址[：:])/gm;
/** 北京校区：地址：, 开标时间：地址： */
const PART = /(?:[校地片]区|时间|[总分]部|考点|会场|办公室|[点处方人])$/;

/** 云舟工作室为其前身, 前身为苕禾读书会，; but a road, a law and a house have been something before, too. */
const BODY = '[\\u4e00-\\u9fa5A-Za-z\\d]{2,10}(?:团队|工作室|公司|学[校院会]|[社厂店坊馆会])';
const FORMER = new RegExp(
  `(?<![\\u4e00-\\u9fa5A-Za-z\\d])${BODY}(?=[”"」]?[为是]其前身)|(?<=前身[为是系][“"「]?)(?![一原由我\\d])${BODY}(?=[”"」，,。；;（(])`,
  'g',
);

/** 云岭纺织, but not 公司科技 */
const NAMES_TRADE =
  /^(?!公司|单位|快递|企业).{2,}(?:金融|科技|实业|贸易|商贸|纺织|物流|传媒|置业|地产|医药|资本|证券|银行|保险)$/;
const hasOwnCharacter = (name: string) =>
  /[A-Z]/.test(name) || wordsOf(name).some(({ word }) => word.length === 1 && !isFunctionWord(word, 0));

const isNameOfSchool = (name: string) => isProperName(name) || (name.length > 2 && hasOwnCharacter(name));

/** 班主任李中老师 */
const endsInPerson = (text: string, start: number, written: string) =>
  [2, 3].some(
    (length) =>
      length < written.length &&
      isPlausibleShortName(written.slice(-length)) &&
      mayBeginName(text, start + written.length - length),
  );

/** 师大同学 and 林大校友 study there, though somebody might be called so. */
const KIND_OF_SCHOOL = /^[师农林工理科医财民]大$/;

export function withShownBodies(text: string, found: readonly PIIMatch[]): PIIMatch[] {
  const schools = [...text.matchAll(SCHOOL)].flatMap(({ index, 0: written }) => {
    const during = DURING.exec(written)?.groups?.what;
    if (ANY_SCHOOL.test(written) || (during && !isNameOfSchool(during))) return [];
    if (endsInPerson(text, index, written)) return [];
    const lead = LEAD.exec(written)?.[0].length ?? 0;
    return { index: index + lead, 0: written.slice(lead) };
  });
  const holders = [...text.matchAll(HOLDER)].flatMap(({ index, 0: line, groups }) => {
    const { holder } = groups!;
    const isHolder =
      !PART.test(holder) && !isListedLabel(holder) && (NAMES_TRADE.test(holder) || isProperName(holder));
    return isHolder ? { index: index + line.length - holder.length, 0: holder } : [];
  });
  const former = [...text.matchAll(FORMER)].filter(({ 0: name }) => hasOwnCharacter(name));
  const bodies = [...schools, ...holders, ...former].map(({ index: start, 0: name }) =>
    orgMatch(text, { start, end: start + name.length }, CONFIDENCE, shortFormOf(name)),
  );
  const shown = placesOf(bodies);
  const isSchool = (match: PIIMatch) =>
    match.type === 'name_cn' &&
    KIND_OF_SCHOOL.test(match.original) &&
    !isForcedFinding(match) &&
    shown.firstContaining(match.position) !== undefined;
  return withShownFindings(
    found.filter((match) => !isSchool(match)),
    bodies,
  );
}
