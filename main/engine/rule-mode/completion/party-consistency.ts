import { isJudgmentLike } from '#main/engine/routing/judgment-text.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import { maskNameAfterFirst } from '#main/engine/validators/person-name.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { endsWithAny, includesAny, words } from '#main/entities/word-matching.ts';
import { maskOrgNameStarContext } from '#shared/entities/org-mask.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

/** A judgment names its parties before this point. */
const HEAD_LENGTH = 4200;
const CONTRACT_HEAD_LENGTH = 5200;
/** The cover of a model text, whose examples are no parties. */
const COVER_LENGTH = 1800;
const MAX_OCCURRENCES_WITHOUT_ROLE = 12;

const ROLE_WORD =
  /原告|被告|上诉人|被上诉人|申请人|被申请人|再审申请人|被执行人|执行人|第三人|公诉机关|委托诉讼代理人|诉讼代理人|法定代表人|负责人|甲方|乙方|丙方|丁方|买方|卖方|出租人|承租人|委托人|受托人|发包人|承包人|联系人|签署人|签约人|授权代表/;
const BOILERPLATE = /示范文本|使用说明|制定|发布|表格格式|醒目位置|购物活动|服务窗口|邮政编码|开户名称/;

const ORG_ENDINGS = words(`
  有限责任公司 股份有限公司 集团有限公司 集团公司 有限公司 公司 银行 信用社 保险公司 证券公司 基金会
  委员会 协会 学会 研究院 研究所 事务所 中心 医院 学校 大学 学院 合作社 厂 局 厅 院 所
`);
const NOT_PARTIES: ReadonlySet<string> = new Set(
  words('甲方 乙方 丙方 丁方 双方 各方 本院 本公司 合同 协议 签字 盖章 姓名 性别 住所 地址 电话 日期'),
);

// 原告（反诉被告）：张三丰，男，…
const HEAD_LINE = new RegExp(
  '^[^\\S\\r\\n]*(?:原告|被告|上诉人|被上诉人|申请人|被申请人|再审申请人|申请执行人|被执行人|第三人|公诉机关' +
    '|甲方|乙方|丙方|丁方|买方|卖方|出租人|承租人|委托人|受托人|发包人|承包人|法定代表人|负责人|联系人|授权代表)' +
    '(?:[（(][^（）()\\r\\n]{0,16}[）)])?[^\\S\\r\\n]*[：:、]?[^\\S\\r\\n]*(.{2,90})',
  'gm',
);
const HEAD_ORG = new RegExp(`[\u4e00-\u9fa5A-Za-z0-9·（）()-]{4,50}(?:${ORG_ENDINGS.join('|')})`);
const HEAD_NAME = /^[\u4e00-\u9fa5]{2,4}(?=[,，;；。\s男女住]|身份证|公民身份|户籍|电话|联系|$)/;
const NOT_PERSON_ENDING = /(?:公司|银行|法院|检察院|委员会|事务所|中心)$/;

const PERSON_NAME = /^[\u4e00-\u9fa5]{2,4}$/;
// "ner" and "ner:name", but not "ner_direct"
const MODEL_SOURCE = /ner_crossval|onnx_per|ner(?![A-Za-z0-9_])/;
const PARTY_NAME_SOURCES = words(`
  party_list_extractor party_list_bracket_role party_list_inline_role role_line role_line_postnominal
  role_person_list role_person_anchor_rescan pattern1-party-keyword pattern5-signatory signature representative
`);
const PARTY_ORG_SOURCES = words(`
  role_line_org party_list pattern1 pattern1.5-label-fullname pattern1.55-parenthesized-field-org
  pattern2-fullname-definition contract_defined_fullname_reference defined_in_document legal-structured
  structured_org
`);

/** Spreads the parties named at the head of a judgment through its whole text. */
export function applyPrimaryPartyConsistency(
  matches: PIIMatch[],
  text: string,
  documentType: string,
): PIIMatch[] {
  if (!text || matches.length === 0 || !isJudgmentLike(text, documentType)) return matches;
  const seeds = collectSeeds(matches, text, documentType);
  spreadNames(matches, text, seeds);
  spreadOrgs(matches, text, seeds.orgs);
  return matches;
}

interface PartySeeds {
  names: Map<string, PIIMatch>;
  orgs: Map<string, PIIMatch>;
  /** Names that the model saw somewhere, whatever found the seed. */
  modelNames: Set<string>;
}

function collectSeeds(matches: readonly PIIMatch[], text: string, documentType: string): PartySeeds {
  const seeds: PartySeeds = { names: new Map(), orgs: new Map(), modelNames: new Set() };
  const firstNames = new Map<string, PIIMatch>();
  const firstOrgs = new Map<string, PIIMatch>();
  for (const match of matches) {
    const name = match.original.trim();
    if (match.type === 'name_cn') {
      if (!firstNames.has(name)) firstNames.set(name, match);
      if (!PERSON_NAME.test(name)) continue;
      if (MODEL_SOURCE.test(sourceString(match))) seeds.modelNames.add(name);
      if (isNameSeed(match, name, text)) seeds.names.set(name, match);
    } else if (match.type === 'org_name') {
      if (!firstOrgs.has(name)) firstOrgs.set(name, match);
      if (isOrgSeed(match, name, text)) seeds.orgs.set(name, match);
    }
  }
  const head = text.slice(0, documentType === 'contract' ? CONTRACT_HEAD_LENGTH : HEAD_LENGTH);
  for (const [, rest] of head.matchAll(HEAD_LINE)) {
    const party = rest!.trim();
    const org = HEAD_ORG.exec(party)?.[0];
    if (org && isPartyOrgName(org) && firstOrgs.has(org)) seeds.orgs.set(org, firstOrgs.get(org)!);
    const name = HEAD_NAME.exec(party)?.[0];
    if (!name || NOT_PARTIES.has(name) || NOT_PERSON_ENDING.test(name)) continue;
    if (firstNames.has(name)) seeds.names.set(name, firstNames.get(name)!);
  }
  return seeds;
}

function isNameSeed(match: PIIMatch, name: string, text: string): boolean {
  const { start, end } = match.position;
  if (start > HEAD_LENGTH || NOT_PARTIES.has(name)) return false;
  return (
    includesAny(sourceString(match), PARTY_NAME_SOURCES) || ROLE_WORD.test(textAround(text, start, end, 32))
  );
}

function isOrgSeed(match: PIIMatch, name: string, text: string): boolean {
  const { start, end } = match.position;
  if (!isPartyOrgName(name)) return false;
  if (includesAny(sourceString(match), PARTY_ORG_SOURCES)) return true;
  return start <= HEAD_LENGTH && ROLE_WORD.test(textAround(text, start, end, 36));
}

function isPartyOrgName(name: string): boolean {
  return name.length >= 6 && name.length <= 40 && endsWithAny(name, ORG_ENDINGS);
}

function spreadNames(matches: PIIMatch[], text: string, { names, modelNames }: PartySeeds): void {
  const taken = new SpanIndex();
  for (const { position } of matches) taken.add(position, position);
  const occurrences = findPatternMatches(text, [...names.keys()]);
  for (const [name, seed] of names) {
    const places = occurrences.get(name) ?? [];
    // Two characters turn up inside other words too often.
    if (places.length < 2 || name.length === 2) continue;
    const seedSource = sourceString(seed);
    if (!modelNames.has(name) && !MODEL_SOURCE.test(seedSource)) continue;
    for (const { start, end } of places) {
      const hasRole = ROLE_WORD.test(textAround(text, start, end, 18));
      if (!hasRole && places.length > MAX_OCCURRENCES_WITHOUT_ROLE) continue;
      if (taken.overlaps({ start, end })) continue;
      taken.add({ start, end }, { start, end });
      matches.push({
        type: 'name_cn',
        original: name,
        masked: maskNameAfterFirst(name),
        position: { start, end },
        confidence: hasRole ? 0.94 : 0.9,
        context: textAround(text, start, end, 24),
        meta: { source: 'primary_party_consistency_name', seedSource, seedStart: seed.position.start },
      });
    }
  }
}

function spreadOrgs(matches: PIIMatch[], text: string, orgs: ReadonlyMap<string, PIIMatch>): void {
  const taken = new SpanIndex();
  for (const { type, position } of matches) if (type === 'org_name') taken.add(position, position);
  const occurrences = findPatternMatches(text, [...orgs.keys()]);
  for (const [name, seed] of orgs) {
    const places = occurrences.get(name) ?? [];
    if (places.length < 2) continue;
    for (const { start, end } of places) {
      const around = textAround(text, start, end, 36);
      if (start < COVER_LENGTH && BOILERPLATE.test(around)) continue;
      if (taken.overlaps({ start, end })) continue;
      taken.add({ start, end }, { start, end });
      matches.push({
        type: 'org_name',
        original: name,
        masked: maskOrgNameStarContext(name),
        position: { start, end },
        confidence: ROLE_WORD.test(around) ? 0.94 : 0.9,
        context: textAround(text, start, end, 24),
        meta: {
          source: 'primary_party_consistency_org',
          seedSource: sourceString(seed),
          seedStart: seed.position.start,
        },
      });
    }
  }
}

/** Every tag that says where a match comes from, in one text. */
function sourceString({ meta }: PIIMatch): string {
  const listed = Array.isArray(meta?.sources) ? meta.sources : [];
  const records = [
    [meta?.source, meta?.detectionSource, meta?.reason],
    ...listed.map((entry: { name?: unknown; source?: unknown; reason?: unknown } | null) => [
      entry?.name,
      entry?.source,
      entry?.reason,
    ]),
  ];
  return records
    .flat()
    .filter((tag) => typeof tag === 'string' && tag !== '')
    .join('|');
}
