// 设计人, 学号, 群体, 小⟦计总⟧计: what a form says itself, and words of the language that stand where somebody's name could. No list holds
// all of them; the dictionary, the labels that the application knows and the missing surname tell.

import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { isForcedFinding, isIntroducedPerson, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import {
  isNobodysName,
  isPetName,
  MANNERS,
  WORDS_FOR_PEOPLE,
} from '#main/entities/people/non-person-name-words.ts';
import { meaningAt } from '#main/entities/people/person-places.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { isTransliteratedName } from '#main/entities/people/transliterated-names.ts';
import { words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { PROVINCE_NAMES } from '#shared/entities/region-names.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { mayBeginName, ROLES } from '../named-by-text/person-roles.ts';
import { isProgram } from '../validators/org-noise.ts';
import { isNamesake } from './namesakes.ts';

/** 昵称：春天, 微信名 over a column: people call themselves by any word. */
const CALLS_HIMSELF =
  /[昵网外花小艺笔化别绰群号户][名号称主]|微信|QQ|粉丝|称呼|会员|买家|客户|用户|[叫“"‘「]$/i;
const REACH = 12;
/** Rules that look for such names */
const OF_NICKNAMES: ReadonlySet<string> = new Set(['nickname', 'transcript_strong_name']);
/** 小红, 阿花, 老大, 三妹 */
const FAMILIAR = /^[小阿老大幺二三四五六]/;

/** 石立人, whose given name begins with the second half of a word */
const endsInGivenName = (name: string): boolean =>
  /^[^成][树立达济哲伟惠佳丽可玉]人$/.test(name) && matchSurname(name, 'full') !== undefined;

/** 代书记员, 副审判长, 诸被告 */
const isDeputy = (name: string): boolean => /^[代副诸]/.test(name) && ROLES.includes(name.slice(1));

/** 发明人, 标注员: what somebody does, and not who he is */
const isDuty = (name: string): boolean =>
  isDeputy(name) ||
  /^(?:参赛|带队|领队|指导|评审|获奖)(?:队员|选手|老师|教师|学生|学校|高校)$/.test(name) ||
  (/^[\u4e00-\u9fa5]{2,5}[人员者]$/.test(name) &&
    isDictionaryWord(name.slice(0, -1)) &&
    !endsInGivenName(name));

/** 群体, 叔侄, 战友, 长辈; 建国 and 新民 are words as well, and somebody without his surname. */
const OF_MANY = /(?:[体侄友妹弟属辈户众]|(?<![爱为利惠新卫安育济益佑])民)$/;

/** 全称, and what recognition makes of it; 段号 */
const LABEL_ENDING = /^[\u4e00-\u9fa5][称号]$/;
/** 简 and 车 are surnames as well. */
const HEAD_OF_LABEL = /^[全简单房段项席车班管连通符信金]/;
/** But 陈号 is somebody. */
const isHalfLabel = (name: string): boolean =>
  LABEL_ENDING.test(name) && (HEAD_OF_LABEL.test(name) || matchSurname(name, 'full') === undefined);
/** 时效性, 通常会: a word and what makes another one of it; but 王国会 is somebody. */
const isWordWithEnding = (name: string): boolean =>
  /^[\u4e00-\u9fa5]{3}$/.test(name) &&
  (name.endsWith('性')
    ? isDictionaryWord(name.slice(0, 2))
    : /[会能要就都才]$/.test(name) && MANNERS.has(name.slice(0, 2)));
/**
 * Who is spoken to, 解决与否, 明细, what recognition makes of 写私信 and 吱口令, and offices and groups that look like 沈局 and 小王
 */
const NEVER_NAMED = /[您你妳]|与否$|^.?私信$|^.口令$|^(?:某某|明细|税局|小队)$/;
/** Whoever is left unnamed, and the year above a stamp: 二零 */
const NOBODY = /^(?:某某|二[零〇][\u4e00-\u9fa5]?)$/;
/** In the committee of an estate, where each stands before a name */
const OFFICE = /^[主财监设环安网契稽常]委$/;

/** 清水健太, 中川翔子: the names of Japanese look like two words; but neither 基本概念 nor 农村建设 */
const JAPANESE =
  /^(?!(?:[基成样版文资课剧]本|[出进窗人接路缺]口|[农乡]村|[用供排薪防污废]水|[国室校市场境]内|土木|登山))[\u4e00-\u9fa5][田村川山本野木井藤岛原崎口桥谷水泽垣内边上森]/;

const FORM_NOUN =
  /(?:题目|名称|简介|内容|说明|编号|类[别型]|情况|方向|时间|地点|单位|日期|期限|意见|成果|经历|备注|信息)$/;

/** 学号, 群体, 姐妹 */
function isWordOfForms(name: string): boolean {
  if (NEVER_NAMED.test(name)) return true;
  if (WORDS_FOR_PEOPLE.has(name) && matchSurname(name, 'full') === undefined) return true;
  if (!/^(?!.*某)[\u4e00-\u9fa5]{2,6}$/.test(name) || FAMILIAR.test(name) || isPetName(name)) return false;
  if (isDuty(name) || isHalfLabel(name)) return true;
  if (matchSurname(name, 'full') !== undefined) return false;
  // 作品题目 below the names of a column
  const isHeading =
    FORM_NOUN.test(name) || (!JAPANESE.test(name) && wordsOf(name).every(({ word }) => word.length === 2));
  if (name.length === 4 && isHeading && !isTransliteratedName(name)) return true;
  // 学号 is no word of the dictionary.
  const isWord =
    name.length > 2 ? wordsOf(name)[0].word.length > 1 : isDictionaryWord(name) || name.endsWith('别');
  return isWord && (OF_MANY.test(name) || fieldNamed(name) !== undefined);
}

const isWordOrSum = (text: string): boolean =>
  /^[\u4e00-\u9fa5]{2}$/.test(text) &&
  (isDictionaryWord(text) || (!text.endsWith('欠') && fieldNamed(text) === '金额'));

/** 小⟦计总⟧计, 阶⟦段通⟧知: the end of one word and the beginning of the next */
function isBetweenWords(text: string, { original, position: { start, end } }: PIIMatch): boolean {
  const name = withoutSpace(original);
  if (name.length !== 2) return false;
  // A narrow column sets one character on each line.
  const read = name === original ? (piece: string) => piece : withoutSpace;
  const before = read(text.slice(Math.max(0, start - REACH), start));
  const behind = read(text.slice(end, end + REACH));
  // 队长江海 has come.
  if (mayBeginName(before, before.length)) return false;
  return isWordOrSum(before.slice(-1) + name[0]) && isWordOrSum(name[1] + behind.charAt(0));
}

/** 21:53 above 周一, in a list of calls or journeys */
const WEEKDAY = /^(?:周|星期)[一二三四五六日天]$/;
const CLOCK_BEFORE = /\d{1,2}[:：]\d{2}\s*$/;
const CLOCK_BEHIND = /^\s*\d{1,2}[:：]\d{2}/;

/** 3月5号/星六, of which a narrow cell has put 期 on another line */
const CUT_WEEKDAY = /^星[一二三四五六日天]$/;
const DAY_BEFORE = /\d\s?[日号]\s?[/／]?\s*$/;

function isWeekday(text: string, { original, position: { start, end } }: PIIMatch): boolean {
  const before = text.slice(Math.max(0, start - REACH), start);
  if (CUT_WEEKDAY.test(original)) return DAY_BEFORE.test(before);
  return (
    WEEKDAY.test(original) && (CLOCK_BEFORE.test(before) || CLOCK_BEHIND.test(text.slice(end, end + REACH)))
  );
}

/** 致以真诚的祝福 */
const isWish = (text: string, { original, position: { start } }: PIIMatch): boolean =>
  /^祝[福愿贺]$/.test(original) &&
  /(?:[诚心好挚切]|节日|新[年春])\s?的\s?$/.test(text.slice(Math.max(0, start - 6), start));

/** 吉林仍以玉米为主 */
const REGIONS: ReadonlySet<string> = new Set([
  ...PROVINCE_NAMES,
  // Of the other cities, some are names as well: 海东, 安康
  ...words('沈阳 南京 武汉 广州 深圳 成都 杭州 济南 郑州 长沙 合肥 南昌 昆明 贵阳 哈尔滨'),
]);
/** Somebody may be called so, too. */
const REGION_OR_PERSON: ReadonlySet<string> = new Set(
  words('沈阳 宁夏 安徽 江西 江苏 云南 成都 武汉 吉林 海南 甘肃 郑州 济南'),
);
const LIKELY = 0.7;
/** 沈阳-青州, the journey on a receipt */
const JOURNEY_BEHIND = new RegExp(`^ ?[-—–~] ?(?:${[...REGIONS].join('|')})`);
const LEADS_TO_REGION = /(?:[在到去往从至赴回离抵]|位于|来自)$/;
const BEHIND_REGION = /^(?:的|[省市至话站]|地区|等地|一带)/;

/** 吉林的玉米, but neither 吉林的妻子 nor 和沈阳是邻居 */
function isRegion(text: string, match: PIIMatch): boolean {
  const { original, position, meta } = match;
  if (!REGIONS.has(original) || isIntroducedPerson(match)) return false;
  if (!REGION_OR_PERSON.has(original)) return true;
  if (meaningAt(text, position) === 'person') return false;
  const before = text.slice(Math.max(0, position.start - REACH), position.start);
  const behind = text.slice(position.end, position.end + REACH);
  return (
    (meta?.ner?.score ?? 0) < LIKELY ||
    LEADS_TO_REGION.test(before) ||
    BEHIND_REGION.test(behind) ||
    JOURNEY_BEHIND.test(behind)
  );
}

/** 高家屯, 曲区: a locality in a list of journeys or shops */
const LOCALITY = /^[\u4e00-\u9fa5](?:家[塘湾屯沟寨堡洼冲坝铺]|区)$/;

/** Java Server, but not Tom Jenkins */
const isProgramName = (name: string): boolean =>
  /^[A-Za-z]+(?: [A-Za-z]+)*$/.test(name) && isProgram(name.split(' ')[0]);

/** Visualization, Dashboard, Library */
const ENGLISH_NOUN = /^(?:[A-Za-z]{3,}(?:[ts]ion|board|ware)s?|Library|Camera|Socket|JWT Token)$/i;
const ENGLISH_LABEL =
  /^(?:(?:Registrant|Registrar|Applicant|Inventor|Assignee|Payee|Payer|Drawer|Remitter|Beneficiary|Insured|Policy|Holder|Sales|Channel|Person|Name|Order|Invoice|Contract|Serial|Number|No|Date|E-?mail|Phone|Fax|Thank|You|Dear|Sir|Madam)(?: |$)){1,6}$/i;
/** Finance Office, behind Attn:, but neither Kevin Hall Office nor Linden Family Office */
const ENGLISH_OFFICE =
  /^(?:(?:Finance|Financial|Accounts?|Accounting|Payable|Receivable|Billing|Legal|Human|Resources?|Personnel|Sales|Marketing|Purchasing|Procurement|Admissions?|Registrar|Admin|Administration|Administrative|General|Head|Main|Regional|Project|Audit|Customer|Service|Technical|Engineering|Research|Development|Public|Relations|International|Student|Academic|Affairs|Organi[sz]ing|Steering|Executive|Compliance|and|of) ){1,4}(?:Office|Department|Division|Committee|Secretariat)$/;
/** IEEE Fellow, behind the name of a speaker */
const ENGLISH_TITLE =
  /^(?:(?:IEEE|ACM|IET|IAPR|AAAI|Fellow|Member|Professor|Lecturer|Scientist|Senior|Life|Distinguished|Associate|Assistant|Visiting|Adjunct|of)(?: |$)){1,5}$/;
/** May alone is somebody. */
const ENGLISH_ADDRESS = /^(?=.*(?:Whom|Concern))(?:(?:To|Whom|It|May|Concern)(?: |$)){1,5}$/i;

/** 各类实验班 in a column of names */
const EVERY_KIND = /^各[类種种项級级]/;

/** Behind 昵称, which heads the column before it */
const NEXT_LABEL = /^(?:真实|本人|中文|英文)姓名$/;

/** ABCD★ABCD★ABCD: the border of a certificate */
const ORNAMENT = /([A-Z]{3,})[^\p{L}\d]{0,3}\1[^\p{L}\d]{0,3}\1/u;

/** 阿莫西林, 左氧氟沙星; but 欧阳西林 and 古丽西林 are somebody. */
const IS_DRUG =
  /(?:(?:阿莫|氨苄|哌拉|美洛|阿洛|苯唑|氯唑|双氯|氟氯|替卡|磺苄)西林|(?:氧氟|诺氟|环丙|莫西|加替|依诺|洛美|培氟|司帕|恩诺|吉米|氟罗)沙星|(?:硝苯|氨氯|非洛|尼莫|尼群|尼卡|拉西|贝尼|乐卡)地平|(?:缬|氯|厄贝|替米|坎地|奥美|依普罗)沙坦|(?:布|酮|氟比|洛索)洛芬|^[\u4e00-\u9fa5]{1,6}(?:霉素|他汀|拉唑|替丁|硝唑))$/;

/** 被告饶恕，男，: verbs like that begin with a surname, and now and then somebody is called so. */
const SEX_BEHIND = /^\s?[，,、（(]?\s?[男女](?:[，,、。；;）)\s]|$)/;

/** By its wording alone, for a cell of a table; `before` is what announces it. */
export function isNobodyByWording(match: PIIMatch, before = '', behind = ''): boolean {
  if (match.type !== 'name_cn' || isForcedFinding(match)) return false;
  const { original, meta } = match;
  if (
    [
      ENGLISH_NOUN,
      ENGLISH_LABEL,
      ENGLISH_OFFICE,
      ENGLISH_TITLE,
      ENGLISH_ADDRESS,
      EVERY_KIND,
      ORNAMENT,
      NEXT_LABEL,
    ].some((words) => words.test(original))
  )
    return true;
  if (IS_DRUG.test(original) || (isProgramName(original) && !isIntroducedPerson(match))) return true;
  const label = `${meta?.label ?? ''} ${meta?.colHeaderText ?? ''} ${before}`;
  const name = withoutSpace(original);
  if ((NOBODY.test(name) || isNobodysName(name)) && !CALLS_HIMSELF.test(label) && !SEX_BEHIND.test(behind))
    return true;
  if (isSureFinding(match)) return false;
  if (LOCALITY.test(original) || OFFICE.test(original)) return true;
  if (meta?.source !== 'nickname' && isWordWithEnding(name)) return true;
  if (OF_NICKNAMES.has(meta?.source ?? '')) return false;
  return isWordOfForms(name) && !CALLS_HIMSELF.test(label);
}

/** 记录人、⟦监标⟧人等: the piece of a duty */
const isCutDuty = (text: string, { original, position: { end } }: PIIMatch): boolean =>
  /^[\u4e00-\u9fa5]{2}$/.test(original) &&
  matchSurname(original, 'full') === undefined &&
  /^[人员](?:[、，,：:（(]|等)/.test(text.slice(end, end + 2));

/** 甲、乙、丙、⟦丁四方⟧签订本协议: a letter for a party, and how many there are */
const isParty = (text: string, { original, position: { start } }: PIIMatch): boolean =>
  /^丁(?:[双两三四五六七八各][方人]|共同)$/.test(original) &&
  /乙[、，,]?\s?丙[、，,和及与]?\s?$/.test(text.slice(Math.max(0, start - 6), start));

/** 修复⟦沈兰路⟧等三条道路, but not 王小路等3条投诉 */
const isRoad = (text: string, { original, position: { end } }: PIIMatch): boolean =>
  original.endsWith('路') &&
  /^等[\d一二两三四五六七八九十]{1,3}条(?:道路|公路|路|街)/.test(text.slice(end, end + 7));

/** 决定钢筋折价: goods that no list holds; whoever has a surname stays. */
const SOLD_BEHIND = /^(?:[折作单]价|价[格款]|数量|每[吨斤根棵株米箱])/;
/** 收购春燕等6个品牌 */
const BRAND_BEHIND = /^等[\d一二两三四五六七八九十]{1,3}[个种款]?(?:品[牌种]|规格|型号|货物|商品)/;
const isGoods = (text: string, { original, position: { end } }: PIIMatch): boolean => {
  const behind = text.slice(end, end + REACH);
  if (!/^[\u4e00-\u9fa5]{2}$/.test(original)) return false;
  return (
    BRAND_BEHIND.test(behind) || (SOLD_BEHIND.test(behind) && matchSurname(original, 'full') === undefined)
  );
};

/** ⟦从搬入⟧第一天起, ⟦从签约⟧之日, but not ⟦从玉兰⟧当日签收 */
const SINCE_BEHIND = /^(?:之日|(?:[当首]日|第[一1]天)(?:起|开始))/;

/** 经酒精, 将钱花光, 边说边走, 审理记录段全文： a piece of a sentence or of a label that begins with a surname */
function isCutSentence(text: string, { original, position: { start, end } }: PIIMatch): boolean {
  if (/^从[\u4e00-\u9fa5]{2}$/.test(original) && SINCE_BEHIND.test(text.slice(end, end + 5))) return true;
  const isSentence =
    /^经/.test(original) || (/^钱[花存取转汇借还交]/.test(original) && /[将把]/.test(text.charAt(start - 1)));
  if (/^边[\u4e00-\u9fa5]边$|^能(?:如实|坦白|主动|自愿|积极|认罪)|^段(?:全文|原文|正文|内容)$/.test(original))
    return true;
  return isSentence && original.length === 3 && isDictionaryWord(original.slice(1));
}

/** ⟦陆家⟧嘴, 经营⟦范国⟧ and 史⟦纲要⟧: words that no given name holds, also as recognition reads them, behind half a word that is a surname, too */
const isMisreadWord = (text: string, { original, position: { start, end } }: PIIMatch): boolean =>
  (original === '陆家' && text.charAt(end) === '嘴') ||
  /^[\u4e00-\u9fa5](?:真伪|纲要|概论|概述|简介|须知|附则|总则|摘要)$/.test(original) ||
  (/^范[国固园圈图]$/.test(original) &&
    /(?:经营|业务|许可|服务|适用|参考|职责)\s?$/.test(text.slice(Math.max(0, start - 3), start)));

/** ⟦丰硕⟧的成果, ⟦慕道⟧朋友, ⟦由北向⟧ 南左拐 */
const isSetPhrase = (text: string, { original, position: { end } }: PIIMatch): boolean =>
  /^丰硕⟧的?.{0,4}(?:成果|成绩|收获|果实)|^慕道⟧(?:朋?友|者|班)|^[由自从][东南西北]{1,2}[向往]⟧/.test(
    `${original}⟧${text.slice(end, end + REACH)}`,
  );

/** 很多家长⟦都吐槽⟧过, 学生⟦都兴奋地⟧说, but neither 业主都晓岚 nor 原告都建国; ⟦温良恭⟧俭让 */
const OF_MANY_BEFORE = /(?:多数|所有|很多|许多|不少|大家|全体)[\u4e00-\u9fa5]{0,4}$/;
function isAdverbAndVerb(text: string, { original, position: { start } }: PIIMatch): boolean {
  if (/^温良恭[俭谦]让/.test(text.slice(start, start + 5))) return true;
  const before = text.slice(Math.max(0, start - REACH), start);
  if (!/^都[\u4e00-\u9fa5]{2}地?$/.test(original) || !/[\u4e00-\u9fa5]$/.test(before)) return false;
  // Names are words as well: 建国. But nobody of that name stands before 地说.
  const isAdverb = /^地(?![址点处块])/.test(text.slice(start + 3, start + 5));
  return OF_MANY_BEFORE.test(before) || (isAdverb && isDictionaryWord(original.slice(1, 3)));
}

/** 简单的介绍, 简单介绍 */
const IN_SHORT =
  /^的?(?:介绍|说明|讲解|解释|回顾|总结|分析|描述|概括|概述|了解|交流|沟通|[说讲谈聊]一?[说讲谈聊下些])/;

/** 队长⟦严肃地⟧批评, 医生⟦温柔⟧地问, 书记⟦严肃⟧认真地传达: how somebody acts, but not 学生方圆地理成绩优秀 */
function isManner(text: string, { original, position: { end } }: PIIMatch): boolean {
  if (original === '简单') return IN_SHORT.test(text.slice(end, end + 5));
  const manner = /^([\u4e00-\u9fa5]{2})(地?)$/.exec(original);
  if (!manner) return false;
  const behind = (manner[2] ?? '') + text.slice(end, end + 5);
  const rest = /^([\u4e00-\u9fa5]{2})?(地[\u4e00-\u9fa5])/.exec(behind);
  if (!rest || isDictionaryWord(rest[2]!)) return false;
  return MANNERS.has(manner[1]!) && (!rest[1] || isDictionaryWord(rest[1]));
}

/** Charles抓包工具, but Kelly 软件工程师 is somebody. */
const isNamedProgram = (text: string, { original, position: { end } }: PIIMatch): boolean =>
  /^[A-Za-z]+$/.test(original) && /^ ?(?:抓包|工具(?!人))/.test(text.slice(end, end + 5));

/** 教授级⟦高工⟧, 表现⟦尚可⟧, and 佳⏎⟦尚可⟧⏎缺席 in a list of marks */
const RANK_BEFORE = /(?:教授|研究员)级$|职[称务位]\s?[：:]\s?$/;
const MARK = '(?:[优佳良好差]|优[良秀]|良好|一般|普通|[较很]?[好差]|不?合格|缺席)';
const MARK_BEFORE = new RegExp(
  `(?:表现|成绩|效果|情况|状况|质量|外观|能力|态度|水平|关系|身体|味道)$|(?:^|[\\s：:、，,/|])${MARK}[\\s、，,/|]+(?:尚可[\\s、，,/|]+)*$`,
);
const MARK_BEHIND = new RegExp(`^(?:[\\s、，,/|]+尚可)*[\\s、，,/|]+${MARK}(?:[\\s、，,/|]|$)`);

function isRankOrMark(text: string, { original, position: { start, end } }: PIIMatch): boolean {
  const before = text.slice(Math.max(0, start - REACH), start);
  if (original === '高工') return RANK_BEFORE.test(before);
  return original === '尚可' && (MARK_BEFORE.test(before) || MARK_BEHIND.test(text.slice(end, end + REACH)));
}

/** 看看他的手 */
const isRepeatedVerb = (text: string, { original, position: { end } }: PIIMatch): boolean =>
  /^([摸看听想说问试尝闻抱拍])\1$/.test(original) && /^[我你他她它]的/.test(text.slice(end, end + 2));

/** ⟦文职干⟧部, ⟦陆续还⟧款: such a word with the first half of the next one; but 付清明 may know something. */
const endsInNextWord = (text: string, { type, original, position: { end } }: PIIMatch): boolean =>
  type === 'name_cn' &&
  original.length === 3 &&
  !original.startsWith('付') &&
  isNobodysName(original.slice(0, 2)) &&
  isDictionaryWord(original[2] + text.charAt(end));

export function isNobody(match: PIIMatch, text: string): boolean {
  const { position } = match;
  if (isForcedFinding(match)) return false;
  if (match.type === 'name_cn' && isNamesake(text, match)) return true;
  if (isWeekday(text, match)) return true;
  if (
    match.type === 'name_cn' &&
    [
      isRoad,
      isParty,
      isMisreadWord,
      isSetPhrase,
      isAdverbAndVerb,
      isWish,
      isRepeatedVerb,
      isManner,
      isNamedProgram,
      isRankOrMark,
    ].some((test) => test(text, match))
  )
    return true;
  if (match.type === 'name_cn' && isRegion(text, match)) return true;
  if (
    !isSureFinding(match) &&
    [isBetweenWords, isCutDuty, isGoods, isCutSentence, endsInNextWord].some((test) => test(text, match))
  )
    return true;
  const before = text.slice(Math.max(0, position.start - REACH), position.start);
  return isNobodyByWording(match, before, text.slice(position.end, position.end + REACH));
}
