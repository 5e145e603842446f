import { propagateNameConsistency } from '#main/engine/consistency/name-consistency.ts';
import { propagateOrgConsistency } from '#main/engine/consistency/org-consistency.ts';
import { finalizeDetectedTextMatches } from '#main/engine/finishing/match-filters.ts';
import { maskMainChainEntity } from '#main/engine/finishing/match-masks.ts';
import { findEveryOccurrence } from '#main/engine/text/literal-occurrences.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import { literalPattern } from '#main/entities/word-matching.ts';
import type { PIIMatch, SourceChainStep, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { applyFinalOrgBoundaryGate } from '../completion/boundary-repair.ts';
import { backfillGlossaryAbbreviations } from '../completion/glossary-abbreviations.ts';
import { detectKinshipAndRoleNames } from '../completion/kinship-names.ts';
import { consolidateOrgVariants, extendTruncatedNames } from './match-extension.ts';
import { extractPartyListNames, isSuspectSplitName } from './party-list-names.ts';
import {
  extractHighConfidenceSeeds,
  type HighConfidenceSeed,
  isOrgType,
  type RescanEntity,
} from './seed-entities.ts';

const SOURCE = 'high_confidence_rescan';
const HEADER_LENGTH = 500;
const HIGH_FREQUENCY = 5;

interface RescanSource {
  type: string;
  name: string;
  confidence: number;
  reason: string;
}

export interface RescanResult extends RescanEntity {
  sources: RescanSource[];
}

export type MatchFilter = (matches: PIIMatch[]) => PIIMatch[];

// The rescan inside the main chain

/** Closes the gaps that the detectors left, then runs the consistency passes and the final clean-up again. */
export function* applyHighConfidenceRescanToMainChain(
  text: string,
  matches: PIIMatch[],
  documentType: string,
  filter: MatchFilter,
): LongWork<PIIMatch[]> {
  const passes: ((current: PIIMatch[]) => PIIMatch[])[] = [
    (current) => propagateOrgConsistency(current, text, documentType),
    (current) => backfillGlossaryAbbreviations(current, text, documentType),
    (current) => detectKinshipAndRoleNames(current, text),
    (current) => propagateNameConsistency(current, text),
    (current) => finalizeDetectedTextMatches(applyFinalOrgBoundaryGate(current), text, documentType),
  ];
  let current = yield* rescanWork(text, matches, documentType, filter);
  for (const pass of passes) {
    yield;
    current = pass(current);
  }
  return current;
}

/** Never fails: a document keeps the matches that it had. */
export function* rescanWork(
  text: string,
  matches: PIIMatch[],
  documentType: string,
  filter: MatchFilter,
): LongWork<PIIMatch[]> {
  if (documentType === 'other' || !text || matches.length === 0) return matches;
  try {
    const names = extractPartyListNames(text).flatMap((block) => block.names.filter(Boolean));
    yield;
    const found = yield* new SeedEntityExtractor().fillGaps(matches.map(toEntity), text, new Set(names));
    const results = found.filter((result) => documentType !== 'contract' || !isSplitName(result, text));
    yield;
    const added = newMatches(results, matches, text);
    const merged = added.length > 0 ? filter([...matches, ...added]) : matches;
    return consolidateOrgVariants(extendTruncatedNames(merged, text), text);
  } catch {
    return matches;
  }
}

function toEntity({ original, type, position, confidence, meta }: PIIMatch): RescanEntity {
  return {
    text: original || '',
    type,
    start: position.start,
    end: position.end,
    source: meta?.source || meta?.detectionSource || '',
    confidence,
    meta,
  };
}

function isSplitName({ type, text: name, start, end, meta }: RescanResult, text: string): boolean {
  if (type !== 'name_cn') return false;
  const tags = [
    meta.source ?? '',
    ...(Array.isArray(meta.clusterInfo?.sources) ? meta.clusterInfo.sources : []),
    ...(Array.isArray(meta.evidence?.sourceNames) ? meta.evidence.sourceNames : []),
  ];
  return isSuspectSplitName(name.trim(), tags, 1, textAround(text, start, end, 40));
}

function newMatches(
  results: readonly RescanResult[],
  matches: readonly PIIMatch[],
  text: string,
): PIIMatch[] {
  const keyOf = (type: string, { start, end }: TextSpan) => `${start}-${end}-${type}`;
  const taken = new Set(matches.map(({ type, position }) => keyOf(type, position)));
  const added: PIIMatch[] = [];
  for (const result of results) {
    const original = result.text.trim();
    const key = keyOf(result.type, result);
    if (!original || taken.has(key)) continue;
    taken.add(key);
    added.push({
      type: result.type,
      original,
      masked: maskMainChainEntity(result.type, original),
      position: { start: result.start, end: result.end },
      confidence: result.confidence,
      context: textAround(text, result.start, result.end, 30),
      meta: result.meta,
    });
  }
  return added;
}

// The rescan itself

class SeedEntityExtractor {
  *fillGaps(
    entities: RescanEntity[],
    text: string,
    partyListNames: ReadonlySet<string>,
  ): LongWork<RescanResult[]> {
    const seeds = extractHighConfidenceSeeds(entities, text, partyListNames);
    yield;
    return rescanFullText(seeds, text, entities);
  }
}

const SHORT_ORG_ENDING =
  /(?:公司|集团|银行|法院|检察院|事务所|研究院|研究所|中心|协会|学院|大学|医院|分公司|分行|支行)$/;
const ABBREVIATION_SOURCE =
  /pattern2-abbrev-definition|pattern2\.5|defined_in_document_abbrev|org_abbrev_whitelist|alias_resolver|pattern10-abbr|doc_abbrev_fulltext/;

// 北京甲乙科技有限公司 + 深圳分公司: the seed names the parent of a branch.
const BRANCH_AFTER =
  /^[\u4e00-\u9fa5]{0,10}(?:分公司|子公司|支公司|分行|支行|分局|支局|分店|分校|分院|办事处|代表处)/;

/** Arguments about bankruptcy that speak of the company without naming a party to be masked there. */
const PROCEDURE_BLOCK =
  /应认定[^。；，]{0,18}应当具备|请求本院撤销原审裁定|仅对[^。；，]{0,24}申请破产条件|重新申请破产|仍可依法申请破产/;

const ROLE_LABEL = new RegExp(
  '^(?:原审|一审|二审|再审)?' +
    '(?:原告|被告|第三人|申请人|被申请人|上诉人|被上诉人|再审申请人|再审被申请人|抗诉人|复议申请人|申请再审人|债权人|债务人)' +
    '(?:[（(][^（）()]{0,20}[）)])?[\\s、，,:：]*',
);
const ORG_AFTER_ROLE =
  /(?:公司|集团|银行|法院|检察院|公安|局|院|所|中心|委员会|协会|事务所|学校|医院|研究院|分行|支行|分局|派出所|公证处|交易所|仲裁委)$/;
const SWALLOWED_PREFIX = /^(?:收受|单位|贿罪被|羁押于|本案由|存入|转入|支付给)/;
const SWALLOWED_NAME_SUFFIX = /[任现之的]$/;

const POLLUTED_CONTAINER = /打着|所签|给付|提交|改制为|认为|不服|撤销|申请成立|成立|与被告|原审原告|原审被告/;
const PARTY_PHRASE = /诉被告|诉原告|原告|被告|上诉人|被上诉人|诉/;

const LEGAL_CONTEXT =
  /(?:原告|被告|抗诉机关|申诉人|再审申请人|上诉人|判令).*[：:]|本院认为|经审理查明|认定事实|向.*发出|委托|作出.*判决|提起.*诉讼|签订.*合同/;

function isValidLegalContext(position: number, text: string): boolean {
  return LEGAL_CONTEXT.test(text.slice(Math.max(0, position - 50), position));
}

/** Every place where a seed stands and no match lies yet, as far as its surroundings allow it. */
export function rescanFullText(
  seeds: readonly HighConfidenceSeed[],
  text: string,
  entities: readonly RescanEntity[],
): RescanResult[] {
  const taken = new Set(entities.map(({ start, end }) => `${start}-${end}`));
  const index = new SpanIndex<RescanEntity>();
  for (const entity of entities) index.add(entity, entity);
  const longestFirst = [...seeds].sort((a, b) => b.text.length - a.text.length);
  const occurrences = findEveryOccurrence(
    text,
    longestFirst.map((seed) => seed.text),
  );
  const results: RescanResult[] = [];
  for (const seed of longestFirst) {
    const traits = describeSeed(seed);
    for (const place of occurrences.get(seed.text) ?? []) {
      if (isOrgType(seed.type) && BRANCH_AFTER.test(text.slice(place.end, place.end + 30))) continue;
      const span = trimSpan(seed, place, text);
      const key = `${span.start}-${span.end}`;
      if (taken.has(key) || isBlocked(traits, place, text)) continue;
      const container = index.firstContaining(span);
      const exception = container ? exceptionIn(container, traits, span, text) : undefined;
      if (container && !exception) continue;
      const isHeader = place.start < HEADER_LENGTH;
      const isSupported =
        exception !== undefined ||
        traits.isHighFrequency ||
        isHeader ||
        traits.isShortAbbreviation ||
        seed.relaxedContext ||
        isValidLegalContext(place.start, text);
      if (!isSupported) continue;
      taken.add(key);
      results.push(toResult(seed, span, text, isHeader, traits.isHighFrequency));
    }
  }
  return results;
}

interface SeedTraits {
  seed: HighConfidenceSeed;
  isHighFrequency: boolean;
  hasAbbreviationSource: boolean;
  /** A short form that the document defines and uses often. */
  isShortAbbreviation: boolean;
  referenceBlock?: RegExp;
}

function describeSeed(seed: HighConfidenceSeed): SeedTraits {
  const { text, type, tpCount, sources } = seed;
  const hasAbbreviationSource = sources.some((source) => ABBREVIATION_SOURCE.test(source));
  const isShortOrg = isOrgType(type) && text.length >= 4 && text.length <= 8 && SHORT_ORG_ENDING.test(text);
  const isShortAbbreviation = isShortOrg && tpCount >= 3 && hasAbbreviationSource;
  return {
    seed,
    isHighFrequency: tpCount >= HIGH_FREQUENCY,
    hasAbbreviationSource,
    isShortAbbreviation,
    ...(isShortAbbreviation && { referenceBlock: referenceBlockOf(text) }),
  };
}

/** Sentences that refer to a dispute with the company or to its people. */
function referenceBlockOf(abbreviation: string): RegExp {
  const name = literalPattern(abbreviation);
  return new RegExp(
    [
      `与${name}(?:另行解决|自行解决|另案解决)`,
      `对${name}关于`,
      `${name}对于此项内容的上诉请求`,
      `[、和及]${name}(?:仍是基于|认为)`,
      `${name}关于[^，。；\\n]{0,12}(?:计算|责任|请求|主张|认定)`,
      `${name}和[^，。；\\n]{0,12}(?:的法定代表人|的股东)`,
    ].join('|'),
  );
}

function isBlocked({ referenceBlock }: SeedTraits, { start, end }: TextSpan, text: string): boolean {
  if (!referenceBlock) return false;
  const around = textAround(text, start, end, 20, 36);
  return PROCEDURE_BLOCK.test(around) || referenceBlock.test(around);
}

function trimSpan({ text: name, type }: HighConfidenceSeed, place: TextSpan, text: string): TextSpan {
  let { start, end } = place;
  if (isOrgType(type)) {
    const label = ROLE_LABEL.exec(name)?.[0] ?? '';
    const rest = name.slice(label.length);
    if (rest.length >= 4 && ORG_AFTER_ROLE.test(rest)) start += label.length;
  }
  if (end - start > 5) start += SWALLOWED_PREFIX.exec(text.slice(start, end))?.[0].length ?? 0;
  const hasSuffix =
    type === 'name_cn' && end - start > 2 && SWALLOWED_NAME_SUFFIX.test(text.slice(start, end));
  if (hasSuffix) end--;
  return { start, end };
}

type ContainerException = (
  container: RescanEntity,
  traits: SeedTraits,
  span: TextSpan,
  text: string,
) => boolean;

/** Why a place inside a longer match may still be one of its own. */
const CONTAINER_EXCEPTIONS: readonly ContainerException[] = [
  isTailOfLongerOrg,
  isDefinedRightAfter,
  isInPollutedContainer,
  isNameInPartyPhrase,
];

function exceptionIn(
  container: RescanEntity,
  traits: SeedTraits,
  span: TextSpan,
  text: string,
): ContainerException | undefined {
  return CONTAINER_EXCEPTIONS.find((exception) => exception(container, traits, span, text));
}

function isTailOfLongerOrg(
  container: RescanEntity,
  { seed, hasAbbreviationSource }: SeedTraits,
  { start, end }: TextSpan,
  text: string,
): boolean {
  const name = text.slice(start, end);
  if (!isOrgType(seed.type) || !isOrgType(container.type)) return false;
  if (name.length < 4 || name.length > 8 || !SHORT_ORG_ENDING.test(name)) return false;
  return (
    container.text.endsWith(name) && container.end === end && (seed.tpCount >= 3 || hasAbbreviationSource)
  );
}

// 北京甲乙科技有限公司（以下简称甲乙公司）
function isDefinedRightAfter(
  container: RescanEntity,
  { isShortAbbreviation }: SeedTraits,
  { start, end }: TextSpan,
  text: string,
): boolean {
  const name = text.slice(start, end);
  if (!isShortAbbreviation || !isOrgType(container.type) || !container.text.includes(name)) return false;
  const definition = new RegExp(`(?:以下简称|下称|简称)[^）)"“”]{0,8}${literalPattern(name)}`);
  return definition.test(text.slice(end, end + 24));
}

function isInPollutedContainer(
  container: RescanEntity,
  { isShortAbbreviation }: SeedTraits,
  { start, end }: TextSpan,
): boolean {
  if (!isShortAbbreviation || container.end - container.start <= end - start + 2) return false;
  return POLLUTED_CONTAINER.test(container.text);
}

// 张三丰诉被告李四光
function isNameInPartyPhrase(
  container: RescanEntity,
  { seed }: SeedTraits,
  { start, end }: TextSpan,
  text: string,
): boolean {
  const length = end - start;
  if (seed.type !== 'name_cn' || length < 2 || length > 4) return false;
  if (container.text.length <= length + 4 || !container.text.includes(text.slice(start, end))) return false;
  return PARTY_PHRASE.test(container.text);
}

function toResult(
  seed: HighConfidenceSeed,
  { start, end }: TextSpan,
  text: string,
  isHeader: boolean,
  isHighFrequency: boolean,
): RescanResult {
  const { type, tpCount, sources } = seed;
  const found = text.slice(start, end);
  const reason = 'HighConfidenceRescan';
  const step: SourceChainStep = {
    phase: 'rescan',
    source: SOURCE,
    action: 'detected',
    reason,
    positionSnapshot: { start, end },
  };
  return {
    text: found,
    type,
    start,
    end,
    source: SOURCE,
    confidence: isHighFrequency ? 0.98 : isHeader ? 0.97 : 0.95,
    sources: (sources.length > 0 ? sources : [SOURCE]).map((name) => ({
      type: 'rescan',
      name,
      confidence: 0.95,
      reason,
    })),
    meta: {
      source: SOURCE,
      detectionSource: SOURCE,
      sourceChain: [step],
      evidence: {
        previewText: found.slice(0, 48),
        seedTPCount: tpCount,
        seedSources: sources.slice(0, 8),
      },
      seedTPCount: tpCount,
      seedSources: sources.join(','),
      isHeader,
      isHighFrequency,
    },
  };
}
