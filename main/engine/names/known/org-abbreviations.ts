import { isOrgFragment } from '#main/entities/organisations/org-name-validation.ts';
import { orgPropagationContext } from '#main/entities/organisations/org-surface-tiers.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { indexOrgSpans, propagatedOrg } from './org-consistency.ts';

export const DEFINITION_ENDINGS = words(`
  有限责任公司 股份有限公司 集团有限公司 有限合伙企业 有限合伙 合伙企业 有限公司 集团公司 集团 公司 银行
  证券 保险 事务所 研究院 研究所 基金会 基金 合作社 中心
`);

/** Words that a contract or report defines as well, and that name no organisation. */
export const NEVER_SHORT_FORMS: ReadonlySet<string> = new Set(
  words(`
    本次 本公司 本集团 本预案 本报告 本协议 本合同 本规则 本制度 本所 本行 本企业 公司 集团
    甲方 乙方 丙方 丁方 双方 各方 全体 上述 前述 标的公司 目标公司 标的资产 标的股权 标的股份 标的债权
    标的物业 上市公司 交易对方 交易对手 对方 对手方 关联方 第三方 发行人 认购方 转让方 受让方 出让方
    出资方 投资方 融资方 借款方 担保方 委托方 受托方 供应商 服务商 承包方 发包方 监管机构 主管部门
  `),
);

export const PUNCTUATION = /[，。；！？、,.;:：()（）【】]/;
const QUOTES = /[“”"『』]/;

const BRACKET_REACH = 24;
const BRACKETED = /（([^）]{1,16})）|\(([^)]{1,16})\)|“([^”]{1,16})”|"([^"]{1,16})"|『([^』]{1,16})』/g;
const ENCLOSING_QUOTES = /^(?:“([^”]*)”|"([^"]*)"|『([^』]*)』)$/;
const FINAL_PARENTHESES = /\s*[（(][^（）()]*[）)]\s*$/;

/** Spreads a short form written in brackets or quotes right after a full name: 北京甲乙科技有限公司（甲乙）. */
export function backfillOrgBracketAbbreviations(matches: PIIMatch[], text: string): PIIMatch[] {
  if (!text || matches.length === 0) return matches;
  const isMeantHere = orgPropagationContext(text);
  const fullNames = new Map<string, PIIMatch>();
  for (const match of matches) {
    const { start, end } = match.position;
    const name = match.original.trim();
    if (match.type !== 'org_name' || fullNames.has(name)) continue;
    if (isFullName(name) && isMeantHere(start, end)) fullNames.set(name, match);
  }
  if (fullNames.size === 0) return matches;

  const seeds = new Map<string, PIIMatch>();
  const places = findPatternMatches(text, [...fullNames.keys()]);
  for (const [name, seed] of fullNames) {
    for (const { end } of places.get(name) ?? []) {
      const shortForm = bracketedShortForm(text.slice(end, end + BRACKET_REACH), name);
      if (shortForm && !seeds.has(shortForm)) seeds.set(shortForm, seed);
    }
  }

  const taken = indexOrgSpans(matches);
  const occurrences = findPatternMatches(text, [...seeds.keys()]);
  for (const [shortForm, seed] of seeds) {
    const confidence = Math.min(seed.confidence ?? 0.9, 0.95);
    for (const span of occurrences.get(shortForm) ?? []) {
      if (taken.overlaps(span)) continue;
      taken.add(span, span);
      matches.push(
        propagatedOrg(text, shortForm, span, confidence, {
          source: 'org_abbrev_bracket_backfill',
          seedSource: seed.meta?.source,
          matchMode: 'bracket_abbrev',
        }),
      );
    }
  }
  return matches;
}

/** Whether the characters of the short form occur in the name in their order, not necessarily adjacent. */
export function standsInOrder(shortForm: string, name: string): boolean {
  let index = -1;
  return [...shortForm].every((character) => (index = name.indexOf(character, index + 1)) >= 0);
}

function isFullName(text: string): boolean {
  const name = text.replace(FINAL_PARENTHESES, '');
  return name.length >= 6 && name.length <= 40 && endsWithAny(name, DEFINITION_ENDINGS);
}

function bracketedShortForm(following: string, fullName: string): string | undefined {
  const name = fullName.replace(FINAL_PARENTHESES, '');
  for (const [, ...groups] of following.matchAll(BRACKETED)) {
    const inner = groups.find((group) => group !== undefined)!.trim();
    const quoted = ENCLOSING_QUOTES.exec(inner);
    const shortForm = (quoted ? (quoted[1] ?? quoted[2] ?? quoted[3] ?? '') : inner).trim();
    if (isBracketShortForm(shortForm) && shortForm !== name && standsInOrder(shortForm, name)) {
      return shortForm;
    }
  }
  return undefined;
}

function isBracketShortForm(text: string): boolean {
  if (text.length < 2 || text.length > 4 || PUNCTUATION.test(text) || QUOTES.test(text)) return false;
  // 北京甲乙科技有限公司（北京）
  if (REGION_NAMES.includes(text.replace(/[省市]$/, ''))) return false;
  return !NEVER_SHORT_FORMS.has(text) && !endsWithAny(text, DEFINITION_ENDINGS) && !isOrgFragment(text);
}
