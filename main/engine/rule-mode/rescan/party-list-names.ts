import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { endsWithAny, literalPattern, words } from '#main/entities/word-matching.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { findNarrativeNameLists, isPartyName, type PartyNameBlock } from './narrative-names.ts';
import { nameInListPiece } from './party-name-cleaning.ts';

/** Of two words that begin alike the one that comes first in the list is taken. */
const PARTY_ROLE_WORDS = words(`
  原告 原审原告 原审被告 被告 第三人 原审第三人 申请人 被申请人 上诉人 被上诉人 申诉人 被申诉人 被执行人 申请执行人 案外人
  被告人 当事人 原审当事人 证人 诉讼代理人 委托代理人 法定代理人 指定代理人 鉴定人 翻译人员 勘验人 专家辅助人
  法定代表人 执行董事 董事长 总经理 副总经理 财务负责人 监事 股东 实际控制人 负责人
  审判长 审判员 代理审判员 人民陪审员 法官助理 书记员 执行员 助理审判员 检察官 公诉人 检察员 检察长 助理检察员
`);
const ROLE_WORDS = PARTY_ROLE_WORDS.join('|');

const NAME = '([一-鿿]{2,4})';
const REMARK = '(?:[（(][^)）]{0,20}[)）])?';
const PARTY = '被告人|原告|被告|第三人|上诉人|被上诉人|申请人|被申请人';

interface NamePattern {
  readonly pattern: RegExp;
  /** The role 代理人 counts only when 委托 stands before it in the same line. */
  readonly readsAgents?: boolean;
}

const EXPLICIT_NAMES: readonly NamePattern[] = [
  // 原告（反诉被告）：张明，男，
  {
    pattern: new RegExp(`(${PARTY}|代理人)${REMARK}[：:]\\s*${NAME}[，,]\\s*[男女][，,]`, 'g'),
    readsAgents: true,
  },
  // 委托诉讼代理人：张明，某某律师事务所
  {
    pattern: new RegExp(
      `(诉讼代理人|法定代理人|代理人)[：:]\\s*${NAME}[，,](?![一-鿿]{0,10}[男女][，,])`,
      'g',
    ),
    readsAgents: true,
  },
  // 原告张明，男，45岁
  { pattern: new RegExp(`(${PARTY})${NAME}[，,][男女][，,]\\d{1,3}岁`, 'g') },
  // 法定代表人：张明，总经理
  { pattern: new RegExp(`(法定代表人|执行董事|董事长|总经理|负责人)[：:]\\s*${NAME}[，,]`, 'g') },
  // 原告：张明。
  {
    pattern: new RegExp(`(${PARTY}|代理人)${REMARK}[：:]\\s*${NAME}。(?:[^一-鿿]|$)`, 'g'),
    readsAgents: true,
  },
];
/** 以上二被告，张明、李华， */
const COUNTED_PARTIES =
  /以上[一二三四五六七八九十\d]{1,10}(?:被申请人|被告|原告|上诉人|被上诉人|当事人)[，,]\s*((?:[一-鿿]{2,4}[、，,]\s*)*[一-鿿]{2,4})[，,]/g;
/** 婚生长子"张明" */
const QUOTED_NAME = /"([一-鿿]{2,4})"/g;

const LEADING_ROLE = new RegExp(`^(?:${ROLE_WORDS})${REMARK}\\s*(?:[：:,，]\\s*)?`);
const BEGINS_WITH_ROLE = new RegExp(`^\\s*(?:${ROLE_WORDS})`);
const ROLE_WITH_COLON = new RegExp(`(?:${ROLE_WORDS})\\s*[：:（(]`);
/** 一、驳回原告的诉讼请求 */
const JUDGMENT_ITEM = /^[一二三四五六七八九十\d]{1,10}[、.]?\s*(?:驳回|判令|裁定|支持|确认|认定|准许)/;
const CASE_NUMBER = /[（([〔【]\d{4}[)）\]〕】]\S{5,20}号\s*/;

const LIST_MARK = /[、，,；;和及与]/g;
const MAX_FOLLOWING_LINES = 4;

/** 张明和李华 are two names, 张和平 is one. */
const LIST_SEPARATOR =
  /[、，,；;]\s*|(?<=[^和及与\P{Script=Han}][^和及与\P{Script=Han}])[和及与](?=\p{Script=Han}{2})/u;
const JOINT_APPEARANCE = /共同(?=提出|请求|主张|申请|起诉|诉请|到庭|参加)/g;
const LONG_REMARK = /[（(][^)）]{0,40}[)）]/g;
const AGENT_TITLE = /(?:证人|委托代理人|诉讼代理人|法定代理人|指定代理人)(?=[^一-鿿]*[一-鿿]{2,4})/g;

/** Where these words crowd, the lines list evidence and not persons. */
const EVIDENCE_WORDS = words(`
  账目 贴花 收据 电子 维修 订单 短信 退费 问题 开除 录用 罚款 调查 证言 证明 依据 原因 法律 规定 条款 协议 合同 凭证 发票
`);
const MAX_EVIDENCE_DENSITY = 5;

const COURT_TITLES = words('审判长 审判员 代理审判员 人民陪审员 法官助理 书记员 执行员 助理审判员');

interface Line {
  text: string;
  start: number;
  isRole: boolean;
}

/** Whether a line opens the entry of a litigant, a representative or a member of the court. */
export function isPartyRoleLine(line: string): boolean {
  if (JUDGMENT_ITEM.test(line)) return false;
  const rest = line.replace(CASE_NUMBER, '');
  return BEGINS_WITH_ROLE.test(rest) || ROLE_WITH_COLON.test(rest);
}

function splitLines(text: string): Line[] {
  const lines: Line[] = [];
  let start = 0;
  for (const { 0: separator, index } of text.matchAll(/\r?\n|$/g)) {
    const line = text.slice(start, index);
    lines.push({ text: line, start, isRole: isPartyRoleLine(line) });
    start = index + separator.length;
  }
  return lines;
}

/** How many lines behind a role line still belong to its entry. */
function followingLines(lines: readonly Line[], first: number): number {
  const isList = ({ text }: Line) => (text.match(LIST_MARK)?.length ?? 0) >= 2;
  let count = 0;
  while (count < MAX_FOLLOWING_LINES) {
    const line = lines[first + count + 1];
    if (!line || line.isRole || !/[一-鿿]{2}/.test(line.text)) break;
    const before = lines[first + count];
    const continues = isList(line) || isList(before) || /(?:[、，,：:；;]|等)$/.test(before.text.trimEnd());
    if (count > 0 && !continues) break;
    count += 1;
  }
  return count;
}

/** Answers, for ascending offsets, whether 委托 stands before one in its line. */
function entrustedBefore(text: string): (offset: number) => boolean {
  const marks = text.matchAll(/委托|\n/g);
  let next = marks.next();
  let isEntrusted = false;
  return (offset) => {
    while (!next.done && next.value.index < offset) {
      isEntrusted = next.value[0] !== '\n';
      next = marks.next();
    }
    return isEntrusted;
  };
}

function explicitNames(text: string): string[] {
  const found = EXPLICIT_NAMES.flatMap(({ pattern, readsAgents }) => {
    const isEntrusted = readsAgents ? entrustedBefore(text) : () => true;
    return [...text.matchAll(pattern)]
      .filter(({ index, 1: role }) => role !== '代理人' || isEntrusted(index))
      .map((match) => match[2]);
  });
  for (const match of text.matchAll(COUNTED_PARTIES)) found.push(...match[1].split(/[、，,]\s*/));
  for (const match of text.matchAll(QUOTED_NAME)) {
    // Quotation marks hold much else than the names of children.
    if (matchSurname(match[1], 'full')) found.push(match[1]);
  }
  return [...new Set(found.filter(isPartyName))];
}

function listedNames(text: string): string[] {
  const pieces = text
    .replace(JOINT_APPEARANCE, '，')
    .replace(LONG_REMARK, ' ')
    .replace(AGENT_TITLE, '')
    .split(LIST_SEPARATOR)
    .map((piece) => piece.trim())
    .filter((piece) => piece !== '');
  const names = [...new Set(pieces.map(nameInListPiece).filter(isPartyName))];
  if (names.length === 0) return names;
  const evidence = EVIDENCE_WORDS.filter((word) => text.includes(word)).length;
  return (evidence / text.length) * 100 > MAX_EVIDENCE_DENSITY ? [] : names;
}

function roleBlocks(normalized: string): PartyNameBlock[] {
  const lines = splitLines(normalized);
  const blocks: PartyNameBlock[] = [];
  lines.forEach((line, index) => {
    if (!line.isRole) return;
    const behind = index + followingLines(lines, index) + 1;
    const end = lines[behind]?.start ?? normalized.length;
    const text = lines
      .slice(index, behind)
      .map((member) => member.text.replace(LEADING_ROLE, ''))
      .join('\n')
      .trim();
    const explicit = explicitNames(normalized.slice(line.start, end));
    const names = explicit.length > 0 ? explicit : listedNames(text);
    if (names.length > 0) blocks.push({ start: line.start, end, text, names });
  });
  return blocks;
}

/** 审 判 长　王小明: the title, then the shortest name behind which a date, another title or nothing follows. */
const COURT_PERSONNEL = COURT_TITLES.map(
  (title) =>
    new RegExp(
      `${[...title].join('\\s*')}\\s+([一-鿿](?:\\s*[一-鿿]){1,3}?)(?=[^\\S\\r\\n]*(?:[\\r\\n]|$)|\\s*(?:[二一三四五六七八九十〇○零书记法官助审判代执人员]|[^\\s一-鿿]))`,
      'g',
    ),
);

/** Names behind the titles at the end of a judgment, placed at their first occurrence in the normalised text. */
function findCourtPersonnelNames(text: string, normalized: string): PartyNameBlock[] {
  const names = COURT_PERSONNEL.flatMap((pattern) =>
    [...text.matchAll(pattern)].map((match) => match[1].replace(/\s/g, '')),
  ).filter(isPartyName);
  const occurrences = findPatternMatches(normalized, names);
  return names.flatMap((name) => {
    const first = occurrences.get(name)?.[0];
    return first ? [{ start: first.start, end: first.end, text: name, names: [name] }] : [];
  });
}

/** The persons that a judgment names in its party section, its narrative lists and its signatures. */
export function extractPartyListNames(text: string): PartyNameBlock[] {
  const normalized = normalizeForMatch(text);
  if (!normalized) return [];
  return [
    ...roleBlocks(normalized),
    ...findNarrativeNameLists(normalized),
    ...findCourtPersonnelNames(text, normalized),
  ];
}

const ROLE_BEFORE_NAME =
  '(?:原告|被告|上诉人|被上诉人|申请人|被申请人|再审申请人|法定代表人|负责人|代理人|委托诉讼代理人|辩护人|律师|证人|审\\s*判\\s*长|审\\s*判\\s*员|法\\s*官\\s*助\\s*理|书\\s*记\\s*员)[：:，,\\s]*';
const LABEL_BEFORE_NAME =
  '(?:签署人|法定代表人|法定代表|委托代理人|授权代表|项目负责人|联系人|紧急联系人|收款人|收件人|收货人|开户人|户名|姓名|员工|甲方|乙方|丙方|丁方|业主|联络人|起草人|复核人|编制人|审核人|审批人|批准人)(?:[（(][^)）\\r\\n]{0,10}[)）])?(?:签字|签章|盖章|指印)?[：:]\\s*';
const BEHIND_LABELLED_NAME = '(?=$|[\\s，,。；;、/）)])';

const NOISE_ENDINGS = words(`
  款及内容 及时汇 及时交流 全程跟 双方 利益 公章 竞业禁止 生产 同意 删除或转 标的转 愿意受 水电等 取暖期 技术等相 元整作 承诺其
  可依法 女方名义 项目总监 全面履行 严重失职 文件 股票并 一家专注 业主或 有意转 个人 负责办理 何一方 施计划 关于装饰 任何时候 保工期
`);

/** Whether a name that was searched for again is only a piece of the text around it. */
export function isSuspectSplitName(name: string, context: string): boolean {
  const literal = literalPattern(name);
  if (new RegExp(ROLE_BEFORE_NAME + literal).test(context)) return false;
  if (new RegExp(LABEL_BEFORE_NAME + literal + BEHIND_LABELLED_NAME).test(context)) return false;
  return name.length === 4 || endsWithAny(name, NOISE_ENDINGS);
}
