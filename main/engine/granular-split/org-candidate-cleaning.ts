/**
 * Cuts a raw organisation candidate down to the name inside it, or rejects it. cleanOrgCandidate
 * feeds the trimmed candidate through the cleaning steps in their fixed order, each taking the
 * result of the one before, and then tests ending, length and script. The contract flag matters
 * for these last tests, while the text and the match start serve to win back a first character
 * that stands just before the match.
 */
export interface OrgCandidateContext {
  text: string;
  isContract: boolean;
  /** Where the match that holds the candidate begins. */
  matchStart: number;
}

type CleaningStep = (candidate: string, context: OrgCandidateContext) => string;

// 单位名称北京甲乙科技有限公司: what stands before the organisation and is none of it
const FIELD_LEADS = [
  '单位名称',
  '公司名称',
  '机构名称',
  '签章单位',
  '签发单位',
  '盖章单位',
  '公诉机关',
  '代理机构',
  '内设机构',
  '情况以及对',
  '双方约定',
  '该争议',
  '此争议',
];

/**
 * One phrase at most is cut, the first in the list that fits, so a longer phrase must stand before
 * its own beginning: 送达给了 before 送达, 内设机构情况以及对 before 内设机构.
 */
const LEADING_PHRASES = [
  '甲方所在地',
  '乙方所在地',
  '双方约定',
  '该争议',
  '此争议',
  '其争议',
  '应提交',
  '须提交',
  '提交',
  '担任',
  '内设机构情况以及对',
  '内设机构',
  '情况以及对',
  '公诉机关',
  '代理机构',
  '共同享受和承担',
  '生效文书确认',
  '一栏除盖有',
  '除盖有',
  '案涉南组团房产系',
  '案涉',
  '事裁定书送达给了',
  '送达给了',
  '送达',
  '收益归',
  '均应以',
  '承担',
  '移送',
  '将该案移送',
  '至',
  '向',
  '给',
];

// 京市朝阳区…: names whose first character fell out of the match
const LOST_FIRST_CHARACTERS: readonly (readonly [RegExp, string])[] = [
  [/^京[市区县]/, '北'],
  [/^(?:国证券|央机构|央编)/, '中'],
  [/^济贸易/, '经'],
  [/^海[^\u4e00-\u9fa5]/, '上'],
];

const TRAILING_WORDS = [
  ...'律师 法官 检察官 警察 职员 员工 经理 总监 主任 主管 科长 处长 局长 厅长 部长 院长 校长'.split(' '),
  ...'董事 总裁 总经理 副总 秘书 助理 顾问 专家 教授 博士 硕士 学士 先生 女士 同志 师傅 老师'.split(' '),
  ...'主席 会长 理事 成员 代表 委员 议员 的 地 之 等 及 与 和 或'.split(' '),
];

const CONTRACT_ORG_ENDING = new RegExp(
  `(?:${[
    ...'股份有限公司 有限责任公司 有限公司 集团 公司 银行 支行 分行 分公司 总公司 律师事务所'.split(' '),
    ...'会计师事务所 人民法院 人民检察院 检察院 法院 有限合伙 合伙企业 交易所 交易中心'.split(' '),
    ...'业主委员会 业委会 委员会 监察委员会 公证处 仲裁委员会'.split(' '),
  ].join('|')})$`,
);

/** Endings without a name, and words with which a text speaks of a company that it named before. */
const NAMELESS = new Set([
  ...'管理服务有限公司 有限公司 有限责任公司 股份有限公司 集团公司 公司 银行 法院'.split(' '),
  ...'我公司 本公司 贵公司 该公司 公司各部门'.split(' '),
]);

/**
 * Brackets and Latin letters are outside the character class, so the head of 3M中国有限公司 is found at
 * index 2 and that of 甲乙（中国）科技有限公司 at index 6. cutBeforeOrgHead has to decide whether what stands
 * before belongs to the name.
 */
const ORG_HEAD =
  /[\u4e00-\u9fa5]{2,20}(?:人民法院|检察院|律师事务所|公司|银行|业主委员会|业委会|委员会|事务所|看守所|政府|学院|大学|医院)/;
const LEADING_WORD_BEFORE_COURT =
  /^(?:在|送|为|由|向|经|根据|解读|读|据)(?=[\u4e00-\u9fa5]{2,60}(?:省高级人民法院|市中级人民法院|区人民法院|县人民法院|人民法院))/;
const AFFILIATION_TAIL = /系关联(?:公司|企业|单位|机构)?$/;
// 张三诉被告（反诉原告）…
const LEADING_PARTY =
  /^[\u4e00-\u9fa5]{2,4}[诉与](?:原告|被告|第三人|上诉人|被上诉人|申请人|被申请人|再审申请人|再审被申请人|抗诉人)(?:[（(][^（）()]{0,20}[）)])?/;
// 二〇二三年五月
const LEADING_DATE = /^[0-9零一二三四五六七八九十〇○]+[年月日号届]+/;
/**
 * 张三担任北京甲乙科技有限公司 loses 张三担任.
 */
const LEADING_ROLE = /^[\u4e00-\u9fa5]{2,4}(?:的|担任|委托|受|利用)/;

const CLEANING_STEPS: readonly CleaningStep[] = [
  cutBeforeOrgHead,
  restoreFirstCharacter,
  (candidate) => cutFirstLead(candidate, LEADING_PHRASES),
  (candidate) => candidate.replace(LEADING_WORD_BEFORE_COURT, ''),
  (candidate) => candidate.replace(AFFILIATION_TAIL, ''),
  restoreTestSite,
  (candidate) => candidate.replace(LEADING_PARTY, ''),
  cutLeadingDates,
  (candidate) => candidate.replace(LEADING_ROLE, ''),
  cutTrailingWords,
];

/** The organisation inside a raw candidate, or nothing when there is none. */
export function cleanOrgCandidate(raw: string, context: OrgCandidateContext): string | undefined {
  // Most steps look at the very beginning or end of the candidate, so what one step cuts decides
  // what the next can see.
  const candidate = CLEANING_STEPS.reduce((text, step) => step(text, context), raw.trim());
  if (context.isContract && !CONTRACT_ORG_ENDING.test(candidate)) return undefined;
  // This also rejects a candidate that the steps have emptied.
  if (NAMELESS.has(candidate) || candidate.length < (context.isContract ? 5 : 4)) return undefined;
  return /[\u4e00-\u9fa5]/.test(candidate) ? candidate : undefined;
}

function cutBeforeOrgHead(candidate: string): string {
  const index = ORG_HEAD.exec(candidate)?.index ?? 0;
  const before = candidate.slice(0, index);
  // A bracket before the head is part of the name, as in 甲乙（中国）科技有限公司, which stays whole.
  if (index === 0 || /[(（]/.test(before)) return candidate;
  const isLead = index > 10 || FIELD_LEADS.some((lead) => before.startsWith(lead));
  return isLead ? candidate.slice(index) : candidate;
}

function restoreFirstCharacter(candidate: string): string {
  return LOST_FIRST_CHARACTERS.reduce(
    (text, [beginning, first]) => (beginning.test(text) ? first + text : text),
    candidate,
  );
}

function cutFirstLead(candidate: string, leads: readonly string[]): string {
  const lead = leads.find((word) => candidate.startsWith(word));
  return lead ? candidate.slice(lead.length) : candidate;
}

function restoreTestSite(candidate: string, { text, matchStart }: OrgCandidateContext): string {
  const lostFirst = candidate.startsWith('龙考试场') && matchStart > 0;
  // The match start is that of the whole match, so this can succeed just for a candidate at its
  // very beginning.
  return lostFirst && text.startsWith('九龙考试场', matchStart - 1) ? '九龙考试场' : candidate;
}

function cutLeadingDates(candidate: string): string {
  let rest = candidate;
  // Each pass takes one run of numerals with its unit: 二〇二三年五月 needs two, first 二〇二三年, then 五月.
  while (LEADING_DATE.test(rest)) rest = rest.replace(LEADING_DATE, '');
  return rest === candidate ? candidate : rest.trimStart();
}

function cutTrailingWords(candidate: string): string {
  let rest = candidate;
  // Words can stand in a row: 北京甲乙科技有限公司总监等 loses 等 and then 总监.
  for (let word = trailingWord(rest); word; word = trailingWord(rest)) rest = rest.slice(0, -word.length);
  return rest;
}

function trailingWord(text: string): string | undefined {
  return TRAILING_WORDS.find((word) => text.endsWith(word));
}
