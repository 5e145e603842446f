import { finalizeDetectedTextMatches } from '#main/engine/names/dropped/gate.ts';
import { propagateNameConsistency } from '#main/engine/names/known/name-consistency.ts';
import { propagateOrgConsistency } from '#main/engine/names/known/org-consistency.ts';
import { findEveryOccurrence } from '#main/engine/text/literal-occurrences.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import type { PIIMatch, SourceChainStep, TextSpan } from '#shared/entities/pii-match.ts';
import type { LongWork } from '#shared/long-work.ts';
import { applyFinalOrgBoundaryGate } from '../completion/boundary-repair.ts';
import { backfillGlossaryAbbreviations } from '../completion/glossary-abbreviations.ts';
import { detectKinshipAndRoleNames } from '../completion/kinship-names.ts';
import { consolidateOrgVariants, extendTruncatedNames } from './match-extension.ts';
import { extractPartyListNames, isSuspectSplitName } from './party-list-names.ts';
import { extractHighConfidenceSeeds, type HighConfidenceSeed, type RescanEntity } from './seed-entities.ts';

const SOURCE = 'high_confidence_rescan';
const HEADER_LENGTH = 500;
const HIGH_FREQUENCY = 5;

interface RescanResult extends RescanEntity {
  confidence: number;
  meta: PIIMatch['meta'];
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
    const entities = matches.map(toEntity);
    const seeds = extractHighConfidenceSeeds(entities, text, new Set(names));
    yield;
    const found = rescanFullText(seeds, text, entities);
    const results = found.filter((result) => documentType !== 'contract' || !isSplitName(result, text));
    yield;
    const added = newMatches(results, matches, text);
    const merged = added.length > 0 ? filter([...matches, ...added]) : matches;
    return consolidateOrgVariants(extendTruncatedNames(merged, text), text);
  } catch {
    return matches;
  }
}

function toEntity({ original, type, position: { start, end }, meta }: PIIMatch): RescanEntity {
  return {
    text: original || '',
    type,
    start,
    end,
    source: meta?.source || meta?.detectionSource || 'unknown',
  };
}

function isSplitName({ type, text: name, start, end }: RescanResult, text: string): boolean {
  return type === 'name_cn' && isSuspectSplitName(name.trim(), textAround(text, start, end, 40));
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
      position: { start: result.start, end: result.end },
      confidence: result.confidence,
      context: textAround(text, result.start, result.end, 30),
      meta: result.meta,
    });
  }
  return added;
}

// The rescan itself

const SHORT_ORG_ENDING =
  /(?:公司|集团|银行|法院|检察院|事务所|研究院|研究所|中心|协会|学院|大学|医院|分公司|分行|支行)$/;
// 北京甲乙科技有限公司 + 深圳分公司: the seed names the parent of a branch.
const BRANCH_AFTER =
  /^[\u4e00-\u9fa5]{0,10}(?:分公司|子公司|支公司|分行|支行|分局|支局|分店|分校|分院|办事处|代表处)/;

const ROLE_LABEL = new RegExp(
  '^(?:原审|一审|二审|再审)?' +
    '(?:原告|被告|第三人|申请人|被申请人|上诉人|被上诉人|再审申请人|再审被申请人|抗诉人|复议申请人|申请再审人|债权人|债务人)' +
    '(?:[（(][^（）()]{0,20}[）)])?[\\s、，,:：]*',
);
const ORG_AFTER_ROLE =
  /(?:公司|集团|银行|法院|检察院|公安|局|院|所|中心|委员会|协会|事务所|学校|医院|研究院|分行|支行|分局|派出所|公证处|交易所|仲裁委)$/;
const SWALLOWED_PREFIX = /^(?:收受|单位|贿罪被|羁押于|本案由|存入|转入|支付给)/;
const SWALLOWED_NAME_SUFFIX = /[任现之的]$/;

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
    const isHighFrequency = seed.tpCount >= HIGH_FREQUENCY;
    for (const place of occurrences.get(seed.text) ?? []) {
      if (seed.type === 'org_name' && BRANCH_AFTER.test(text.slice(place.end, place.end + 30))) continue;
      const span = trimSpan(seed, place, text);
      const key = `${span.start}-${span.end}`;
      if (taken.has(key)) continue;
      const container = index.firstContaining(span);
      const name = text.slice(span.start, span.end);
      if (
        container &&
        !isTailOfLongerOrg(container, seed, span.end, name) &&
        !isInPartyPhrase(container, seed, name)
      )
        continue;
      const isHeader = place.start < HEADER_LENGTH;
      const isSupported =
        container !== undefined ||
        isHighFrequency ||
        isHeader ||
        seed.relaxedContext ||
        isValidLegalContext(place.start, text);
      if (!isSupported) continue;
      taken.add(key);
      results.push(toResult(seed, span, text, isHeader, isHighFrequency));
    }
  }
  return results;
}

function trimSpan({ text: name, type }: HighConfidenceSeed, place: TextSpan, text: string): TextSpan {
  let { start, end } = place;
  if (type === 'org_name') {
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

// Why a place inside a longer match may still be one of its own

function isTailOfLongerOrg(
  container: RescanEntity,
  { type, tpCount }: HighConfidenceSeed,
  end: number,
  name: string,
): boolean {
  if (type !== 'org_name' || container.type !== 'org_name' || tpCount < 3) return false;
  if (name.length < 4 || name.length > 8 || !SHORT_ORG_ENDING.test(name)) return false;
  return container.text.endsWith(name) && container.end === end;
}

// 张三丰诉被告李四光
function isInPartyPhrase(container: RescanEntity, { type }: HighConfidenceSeed, name: string): boolean {
  if (type !== 'name_cn' || name.length < 2 || name.length > 4) return false;
  if (container.text.length <= name.length + 4 || !container.text.includes(name)) return false;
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
  const step: SourceChainStep = {
    phase: 'rescan',
    source: SOURCE,
    action: 'detected',
    reason: 'HighConfidenceRescan',
    positionSnapshot: { start, end },
  };
  return {
    text: found,
    type,
    start,
    end,
    source: SOURCE,
    confidence: isHighFrequency ? 0.98 : isHeader ? 0.97 : 0.95,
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
