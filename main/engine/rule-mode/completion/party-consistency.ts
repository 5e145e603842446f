import { indexOrgSpans, propagatedOrg } from '#main/engine/names/known/org-consistency.ts';
import { isJudgmentLike } from '#main/engine/routing/judgment-text.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';

/** A judgment names its parties before this point. */
const HEAD_LENGTH = 4200;
const CONTRACT_HEAD_LENGTH = 5200;
/** The cover of a model text, whose examples are no parties. */
const COVER_LENGTH = 1800;

const ROLE_WORD =
  /原告|被告|上诉人|被上诉人|申请人|被申请人|再审申请人|被执行人|执行人|第三人|公诉机关|委托诉讼代理人|诉讼代理人|法定代表人|负责人|甲方|乙方|丙方|丁方|买方|卖方|出租人|承租人|委托人|受托人|发包人|承包人|联系人|签署人|签约人|授权代表/;
const BOILERPLATE = /示范文本|使用说明|制定|发布|表格格式|醒目位置|购物活动|服务窗口|邮政编码|开户名称/;

const ORG_ENDINGS = words(`
  有限责任公司 股份有限公司 集团有限公司 集团公司 有限公司 公司 银行 信用社 保险公司 证券公司 基金会
  委员会 协会 学会 研究院 研究所 事务所 中心 医院 学校 大学 学院 合作社 厂 局 厅 院 所
`);

// 原告（反诉被告）：北京甲乙科技有限公司，住所地…
const HEAD_LINE = new RegExp(
  '^[^\\S\\r\\n]*(?:原告|被告|上诉人|被上诉人|申请人|被申请人|再审申请人|申请执行人|被执行人|第三人|公诉机关' +
    '|甲方|乙方|丙方|丁方|买方|卖方|出租人|承租人|委托人|受托人|发包人|承包人|法定代表人|负责人|联系人|授权代表)' +
    '(?:[（(][^（）()\\r\\n]{0,16}[）)])?[^\\S\\r\\n]*[：:、]?[^\\S\\r\\n]*(.{2,90})',
  'gm',
);
const HEAD_ORG = new RegExp(`[\u4e00-\u9fa5A-Za-z0-9·（）()-]{4,50}(?:${ORG_ENDINGS.join('|')})`);

/** Spreads the organisations named at the head of a judgment through its whole text. */
export function applyPrimaryPartyConsistency(
  matches: PIIMatch[],
  text: string,
  documentType: string,
): PIIMatch[] {
  if (!text || matches.length === 0 || !isJudgmentLike(text, documentType)) return matches;
  spreadOrgs(matches, text, collectSeeds(matches, text, documentType));
  return matches;
}

function collectSeeds(
  matches: readonly PIIMatch[],
  text: string,
  documentType: string,
): Map<string, PIIMatch> {
  const seeds = new Map<string, PIIMatch>();
  const first = new Map<string, PIIMatch>();
  for (const match of matches) {
    if (match.type !== 'org_name') continue;
    const name = match.original.trim();
    if (!first.has(name)) first.set(name, match);
    if (isSeed(match, name, text)) seeds.set(name, match);
  }
  const head = text.slice(0, documentType === 'contract' ? CONTRACT_HEAD_LENGTH : HEAD_LENGTH);
  for (const [, party] of head.matchAll(HEAD_LINE)) {
    const org = HEAD_ORG.exec(party!.trim())?.[0];
    if (org && isPartyName(org) && first.has(org)) seeds.set(org, first.get(org)!);
  }
  return seeds;
}

function isSeed({ meta, position: { start, end } }: PIIMatch, name: string, text: string): boolean {
  if (!isPartyName(name)) return false;
  if (meta?.source === 'role_line_org') return true;
  return start <= HEAD_LENGTH && ROLE_WORD.test(textAround(text, start, end, 36));
}

function isPartyName(name: string): boolean {
  return name.length >= 6 && name.length <= 40 && endsWithAny(name, ORG_ENDINGS);
}

function spreadOrgs(matches: PIIMatch[], text: string, seeds: ReadonlyMap<string, PIIMatch>): void {
  const taken = indexOrgSpans(matches);
  const occurrences = findPatternMatches(text, [...seeds.keys()]);
  for (const [name, seed] of seeds) {
    const places = occurrences.get(name) ?? [];
    if (places.length < 2) continue;
    for (const span of places) {
      const around = textAround(text, span.start, span.end, 36);
      if (span.start < COVER_LENGTH && BOILERPLATE.test(around)) continue;
      if (taken.overlaps(span)) continue;
      taken.add(span, span);
      matches.push(
        propagatedOrg(text, name, span, ROLE_WORD.test(around) ? 0.94 : 0.9, {
          source: 'primary_party_consistency_org',
          seedSource: seed.meta?.source,
          seedStart: seed.position.start,
        }),
      );
    }
  }
}
