// The words by which a legal document says who somebody is: 原告, 甲方, 证人.

const LITIGATION_ROLE_TERMS =
  `原告 被告 上诉人 被上诉人 申请人 被申请人 申请执行人 被执行人 第三人 再审申请人 再审被申请人 原审原告 原审被告
  抗诉机关 反诉原告 反诉被告`.split(/\s+/);
const CONTRACT_PARTY_TERMS =
  `甲方 乙方 丙方 丁方 发包方 承包方 委托方 受托方 出租方 承租方 买方 卖方 买受方 出售方 债权人 债务人 保证人 抵押人
  抵押权人 出借人 借款人 委托人 受托人 出租人 承租人 买受人 出卖人 发包人 承包人`.split(/\s+/);
const REPRESENTATIVE_TERMS = '法定代表人 法定代理人 负责人 经办人 联系人'.split(' ');
/** These say who a person is, not which party. */
const IDENTITY_ROLE_TERMS = '证人 代理人 鉴定人 法官 审判长 书记员 翻译人员'.split(' ');
const ROLE_TERM_ALIASES: ReadonlyMap<string, string> = new Map([['被告人', '被告']]);
/** A term's place is its rank. */
export const PARTY_ROLE_TERMS = [...LITIGATION_ROLE_TERMS, ...CONTRACT_PARTY_TERMS, ...REPRESENTATIVE_TERMS];

export const isSideInCourt = (term: string): boolean => LITIGATION_ROLE_TERMS.includes(term);
/** 甲方 may be the plaintiff as well as the defendant. */
export const isContractParty = (term: string): boolean => CONTRACT_PARTY_TERMS.includes(term);

const ALL_TERMS = new Set([...PARTY_ROLE_TERMS, ...IDENTITY_ROLE_TERMS, ...ROLE_TERM_ALIASES.keys()]);
const LONGEST_TERM = 6;
const LOOK_BACK = 16;
const LONGEST_BRACKET = 40;
const CLOSER_OF: Record<string, string> = { '（': '）', '(': ')' };

const SENTENCE_END = /[。\n\r；;！？]/;
const SIDE_LETTER = /^[甲乙丙丁]方?$/;
const TRAILING_SEPARATORS = /[：:、，,\s]+$/;
const TRAILING_LABEL = /[（(]([^（）()]{1,8})[）)]$/; // 原告（甲方）

interface RoleTermMatch {
  term: string;
  family: string | null;
  identity: boolean;
  end: number;
}

/** 被上诉人（原审被告） has one outer and one bracketed term. */
export interface PartyTerms {
  end: number;
  outer: string[];
  bracketed: string[];
  identity: string[];
}

/** One of the two is set. */
export interface RoleAtName {
  roleFamily?: string;
  identityTerm?: string;
}

export function roleFamilyOf(term: string): string | null {
  return ROLE_TERM_ALIASES.get(term) ?? (PARTY_ROLE_TERMS.includes(term) ? term : null);
}

function matchRoleTermAt(text: string, offset: number): RoleTermMatch | null {
  for (let end = Math.min(text.length, offset + LONGEST_TERM); end > offset; end--) {
    const term = text.slice(offset, end);
    if (!ALL_TERMS.has(term)) continue;
    const family = roleFamilyOf(term);
    // 原告方 is a side, 第三人称 is grammar.
    if ((family && text[end] === '方') || (term === '第三人' && text[end] === '称')) continue;
    return { term, family, identity: !family, end };
  }
  return null;
}

function bracketAt(text: string, offset: number): { inside: string; end: number } | null {
  const closer = CLOSER_OF[text[offset]];
  const length = closer ? text.slice(offset + 1, offset + 1 + LONGEST_BRACKET).indexOf(closer) : -1;
  return length < 0
    ? null
    : { inside: text.slice(offset + 1, offset + 1 + length), end: offset + length + 2 };
}

const isRoleLabel = (label: string) => SIDE_LETTER.test(label) || ALL_TERMS.has(label);

export function readPartyTerms(text: string, offset: number): PartyTerms | null {
  const terms: PartyTerms = { end: offset, outer: [], bracketed: [], identity: [] };
  for (;;) {
    const match = matchRoleTermAt(text, terms.end);
    if (!match || text[match.end] === '方') break;
    (match.identity ? terms.identity : terms.outer).push(match.term);
    terms.end = match.end;
    const bracket = bracketAt(text, match.end);
    if (!bracket) continue;
    const labels = bracket.inside.split(/[、，,\s]+/).filter(Boolean);
    if (labels.length === 0 || !labels.every(isRoleLabel)) break;
    for (const label of labels) {
      if (!SIDE_LETTER.test(label)) (roleFamilyOf(label) ? terms.bracketed : terms.identity).push(label);
    }
    terms.end = bracket.end;
  }
  return terms.end > offset ? terms : null;
}

export function mainPartyTerm({ outer, bracketed }: PartyTerms): string | null {
  const byRank = (a: string, b: string) => PARTY_ROLE_TERMS.indexOf(a) - PARTY_ROLE_TERMS.indexOf(b);
  return outer[0] ?? bracketed.toSorted(byRank)[0] ?? null;
}

/** 原告 of 【原告张某】 */
export function roleInToken(token: string): string | null {
  const terms = readPartyTerms(token, Number(token.startsWith('【')));
  return terms && (mainPartyTerm(terms) ?? terms.identity[0]);
}

export function skipBlanks(text: string, offset: number): number {
  let end = offset;
  while (end < text.length && /\s/.test(text[end])) end++;
  return end;
}

/** Where the name stands in "：（以下简称甲方）张三"; null without the colon. */
export function nameStartAfterColon(text: string, offset: number): number | null {
  const colon = skipBlanks(text, offset);
  if (text[colon] !== '：' && text[colon] !== ':') return null;
  const start = skipBlanks(text, colon + 1);
  const bracket = bracketAt(text, start);
  return bracket?.inside.startsWith('以下简称') ? bracket.end : start;
}

/** The role word that stands right before a name: 原告张三. */
function findRoleBeforeName(text: string, offset: number): RoleAtName | null {
  if (offset <= 0) return null;
  const from = Math.max(0, offset - LOOK_BACK);
  const before = text.slice(from, offset).replace(TRAILING_SEPARATORS, '');
  const label = TRAILING_LABEL.exec(before);
  const edge = from + (label && isRoleLabel(label[1]) ? label.index : before.length);
  for (let start = Math.max(0, edge - LONGEST_TERM); start < edge; start++) {
    const match = matchRoleTermAt(text, start);
    if (match?.end === edge)
      return match.family ? { roleFamily: match.family } : { identityTerm: match.term };
  }
  return null;
}

/** No row of role words with their brackets is longer, so a text without full stops is not walked for every name. */
const LONGEST_DECLARATION = 256;

/** The role that the declaration at the start of the name's sentence gives it. */
function roleContextAt(text: string, offset: number): RoleAtName | null {
  if (offset <= 0) return null;
  let start = offset;
  while (start > 0 && !SENTENCE_END.test(text[start - 1])) {
    if (offset - --start > LONGEST_DECLARATION) return null;
  }
  const terms = readPartyTerms(text, skipBlanks(text, start));
  if (!terms || nameStartAfterColon(text, terms.end) !== offset) return null;
  const title = mainPartyTerm(terms);
  return title ? { roleFamily: roleFamilyOf(title) ?? title } : { identityTerm: terms.identity[0] };
}

export function roleAtName(text: string, offset: number): RoleAtName | null {
  return findRoleBeforeName(text, offset) ?? roleContextAt(text, offset);
}

/** 答辩人 says nothing of the side, the bracket behind it does: 答辩人（被告）：张三 */
const RESPONDENT = /答辩人[（(]([^（）()]{1,8})[）)]\s*[：:]\s*$/;

export function respondentRoleAt(text: string, offset: number): RoleAtName | null {
  const label = RESPONDENT.exec(text.slice(Math.max(0, offset - LOOK_BACK), offset))?.[1];
  const roleFamily = label && roleFamilyOf(label);
  return roleFamily ? { roleFamily } : null;
}
