import type { PIIMatch, PIIMatchMeta, RuleTraceEntry, TextSpan } from '#shared/entities/pii-match.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleEntryV1, RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import { createSpanCover, type SpanCover } from '../matches/span-cover.ts';
import type { CanonicalRuleDocument } from './canonical-rule-locations.ts';
import {
  CORRECTION_OPERATION,
  CORRECTION_SOURCE,
  candidatePool,
  correctionPlaces,
  forceByCorrection,
} from './correction-placement.ts';
import { isRuleSetApplicable } from './rule-set-record.ts';
import { findRuleTexts } from './rule-text-search.ts';

const RULE_SET_SOURCE = 'ruleset-force-detect';

function originalOf(match: PIIMatch): string {
  return match.original ?? match.text ?? '';
}

function spanOf(match: PIIMatch): TextSpan {
  const start = match.position?.start ?? match.start ?? 0;
  return { start, end: match.position?.end ?? match.end ?? start + originalOf(match).length };
}

/** Of a rule and of the findings that it means. */
export function valueKey(type: string, text: string): string {
  return `${normalizeRuleEntityType(type)}|${normalizeRuleMatchText(text)}`;
}

function traceOf(entry: RuleEntryV1, ruleSet: RuleSetV1): RuleTraceEntry {
  return {
    ruleId: entry.id,
    rulesetId: ruleSet.id,
    source: entry.source,
    action: entry.kind,
    matchMode: entry.matchMode,
  };
}

/** The characters that findings of each type take, for the types that are asked for. */
function coverByType(matches: readonly PIIMatch[], types: Iterable<string>, textLength: number) {
  const covers = new Map<string, SpanCover>();
  for (const type of types) covers.set(type, createSpanCover(textLength));
  for (const match of matches) covers.get(normalizeRuleEntityType(match.type))?.add(spanOf(match));
  return covers;
}

/** Imposes the rule set on the detectors' findings. */
function applyRuleSet(
  matches: readonly PIIMatch[],
  text: string,
  ruleSet: RuleSetV1 | null | undefined,
  routeKey: string,
): PIIMatch[] {
  if (!ruleSet || !isRuleSetApplicable(ruleSet, routeKey)) return [...matches];
  const entries = ruleSet.entries.filter(({ enabled }) => enabled);
  const forced = entries.filter(({ kind }) => kind === 'forceDetect');
  const skipped = new Set(
    entries
      .filter(({ kind }) => kind === 'forceSkip')
      .map(({ entityType, pattern }) => valueKey(entityType, pattern)),
  );
  const tracesOf = new Map<string, RuleTraceEntry[]>();
  for (const entry of forced) {
    const key = valueKey(entry.entityType, entry.pattern);
    tracesOf.set(key, [...(tracesOf.get(key) ?? []), traceOf(entry, ruleSet)]);
  }

  const result: PIIMatch[] = [];
  for (const match of matches) {
    const key = valueKey(match.type, originalOf(match));
    if (skipped.has(key)) continue;
    const ruleTrace = tracesOf.get(key);
    result.push(ruleTrace ? { ...match, meta: { ...match.meta, ruleTrace: [...ruleTrace] } } : match);
  }
  if (!text || forced.length === 0) return result;

  const typeOf = (entry: RuleEntryV1) => normalizeRuleEntityType(entry.entityType);
  const covers = coverByType(result, forced.map(typeOf), text.length);
  const occurrences = findRuleTexts(
    text,
    forced.map(({ pattern }) => pattern),
  );
  for (const entry of forced) {
    const type = typeOf(entry);
    const cover = covers.get(type)!;
    for (const span of occurrences.get(entry.pattern) ?? []) {
      if (cover.touches(span)) continue;
      cover.add(span);
      result.push(forcedByRuleSet(type, text.slice(span.start, span.end), span, traceOf(entry, ruleSet)));
    }
  }
  return result;
}

/** Has no mask, page or box yet: the steps behind this pass give it what its document needs. */
function forcedByRuleSet(type: string, original: string, span: TextSpan, trace: RuleTraceEntry): PIIMatch {
  const match: Omit<PIIMatch, 'masked'> = {
    type,
    original,
    text: original,
    position: { ...span },
    ...span,
    confidence: 1,
    source: RULE_SET_SOURCE,
    meta: { source: RULE_SET_SOURCE, ruleTrace: [trace] },
  };
  return match as PIIMatch;
}

/** Stands for a text that must be masked and that has no place; the review lists it under its key. */
function unanchoredPlaceholder(type: string, patternKey: string): PIIMatch {
  const meta: PIIMatchMeta = {
    anchorStatus: 'missing',
    anchorReason: 'forced_rule_unanchored',
    operationSource: CORRECTION_OPERATION,
    forceDetectUnanchored: true,
    forceDetectPatternKey: patternKey,
  };
  return { type, meta } as PIIMatch;
}

export interface ResolvedCorrectionRule {
  correctionId: string;
  entityType: string;
  pattern: string;
  /** As the engine's runtime rules say it: whitelist always masks, blacklist never does. */
  ruleType: 'whitelist' | 'blacklist';
}

export interface CorrectionConflictReport {
  keptKind: 'forceDetect';
  droppedKind: 'forceSkip';
  keptCorrectionId: string;
  droppedCorrectionId: string;
  reason: 'same-value-opposite-pair';
}

const MAX_CORRECTIONS = 2000;

/** One rule per type and text. Of two corrections that say the opposite, always masking wins. */
export function resolveWorkspaceCorrectionRules(
  corrections: readonly WorkspaceCorrection[] | null | undefined,
  onConflict?: (report: CorrectionConflictReport) => void,
): ResolvedCorrectionRule[] {
  if (!Array.isArray(corrections)) return [];
  const enabled = (corrections as readonly WorkspaceCorrection[]).filter(
    (correction) => correction?.enabled === true,
  );
  const rules = new Map<string, ResolvedCorrectionRule>();
  for (const correction of enabled.slice(0, MAX_CORRECTIONS)) {
    const entityType = normalizeRuleEntityType(correction.entityType);
    const pattern = String(correction.pattern ?? '').trim();
    if (!entityType || !pattern || correction.matchMode !== 'exact') continue;

    const key = `${entityType}|${normalizeRuleMatchText(pattern)}`;
    const correctionId = String(correction.id ?? '');
    const ruleType = correction.kind === 'forceDetect' ? 'whitelist' : 'blacklist';
    const earlier = rules.get(key);
    if (!earlier) {
      rules.set(key, { correctionId, entityType, pattern, ruleType });
      continue;
    }
    if (earlier.ruleType === ruleType) continue;
    const laterWins = ruleType === 'whitelist';
    const report = laterWins ? [correctionId, earlier.correctionId] : [earlier.correctionId, correctionId];
    // Replacing the value of a key keeps its place in the order.
    if (laterWins) rules.set(key, { correctionId, entityType, pattern, ruleType });
    onConflict?.({
      keptKind: 'forceDetect',
      droppedKind: 'forceSkip',
      keptCorrectionId: report[0],
      droppedCorrectionId: report[1],
      reason: 'same-value-opposite-pair',
    });
  }
  return [...rules.values()];
}

/** Imposes what the user decided in reviews; it outranks the detectors, and leaves nothing that the rule set masks. */
function applyCorrections(
  matches: readonly PIIMatch[],
  text: string,
  corrections: readonly WorkspaceCorrection[] | null | undefined,
  document: CanonicalRuleDocument | null | undefined,
): PIIMatch[] {
  const rules = resolveWorkspaceCorrectionRules(corrections);
  const keyOf = ({ entityType, pattern }: ResolvedCorrectionRule) => valueKey(entityType, pattern);
  const skipped = new Set(rules.filter(({ ruleType }) => ruleType === 'blacklist').map(keyOf));
  const result = matches
    .filter(
      (match) => isRuleSetForceDetectMatch(match) || !skipped.has(valueKey(match.type, originalOf(match))),
    )
    .map((match) => ({ ...match, meta: { ...match.meta } }));
  const forced = rules.filter(({ ruleType }) => ruleType === 'whitelist');
  if (forced.length === 0) return result;

  const places = correctionPlaces(
    forced.map(({ pattern }) => pattern),
    text,
    document,
  );
  const candidatesOf = new Map<string, number[]>(forced.map((rule) => [keyOf(rule), []]));
  result.forEach((match, index) => {
    // The pictures of a Word file lie outside its text; on pages every finding may name this region.
    const isOutsideText = !places.needsAnchor && match.meta.region === 'image_ocr';
    if (isOutsideText || match.meta.forceDetectUnanchored) return;
    candidatesOf.get(valueKey(match.type, originalOf(match)))?.push(index);
  });

  for (const rule of forced) {
    const { correctionId, entityType, pattern } = rule;
    const candidates = candidatesOf.get(keyOf(rule))!;
    const locations = places.locate(pattern);
    if (places.needsAnchor && locations.length === 0) {
      for (const index of candidates) result[index] = forceByCorrection(result[index], correctionId);
      const patternKey = normalizeRuleMatchText(pattern);
      const isListed = ({ type, meta }: PIIMatch) =>
        meta.forceDetectPatternKey === patternKey && normalizeRuleEntityType(type) === entityType;
      if (candidates.length === 0 && places.occurs(pattern) && !result.some(isListed)) {
        result.push(unanchoredPlaceholder(entityType, patternKey));
      }
      continue;
    }
    const assigned = candidatePool(result, candidates).assign(locations);
    for (const location of locations) {
      const index = assigned.get(location);
      if (index !== undefined) {
        result[index] = forceByCorrection(result[index], correctionId, location);
        continue;
      }
      const { start, end } = location;
      const added: PIIMatch = {
        type: entityType,
        original: location.original || pattern,
        masked: '*'.repeat(Math.max(1, end - start)),
        confidence: 1,
        position: { start, end },
        meta: {},
      };
      result.push(forceByCorrection(added, correctionId, location));
    }
  }
  return result;
}

/**
 * The user's word over the detectors'. Where the rule set and the corrections of reviews differ, masking wins.
 * `text` is the text to which the offsets of the matches refer.
 */
export function applyUserRulePrecedenceToFinalMatches(
  matches: readonly PIIMatch[],
  text: string,
  ruleSet: RuleSetV1 | null | undefined,
  routeKey: string,
  corrections: readonly WorkspaceCorrection[] | null | undefined,
  canonicalDocument?: CanonicalRuleDocument | null,
): PIIMatch[] {
  const found = applyRuleSet(Array.isArray(matches) ? matches : [], text, ruleSet, routeKey);
  return applyCorrections(found, text, corrections, canonicalDocument);
}

/** The same for the findings of one page while detection still runs: it removes and marks, and adds nothing. */
export function applyUserRulePrecedenceToStreamingMatches(
  matches: readonly PIIMatch[],
  ruleSet: RuleSetV1 | null | undefined,
  routeKey: string,
  corrections: readonly WorkspaceCorrection[] | null | undefined,
): PIIMatch[] {
  return applyUserRulePrecedenceToFinalMatches(matches, '', ruleSet, routeKey, corrections);
}

export function isRuleSetForceDetectMatch({ source, meta }: PIIMatch): boolean {
  const isForced = ({ action, productKind }: RuleTraceEntry & { productKind?: string }) =>
    action === 'forceDetect' || productKind === 'forceDetect';
  return (
    [source, meta?.source, meta?.detectionSource].includes(RULE_SET_SOURCE) ||
    (Array.isArray(meta?.ruleTrace) && meta.ruleTrace.some(isForced))
  );
}

export function isWorkspaceCorrectionForceDetectMatch({ meta }: PIIMatch): boolean {
  return (
    meta?.operationSource === CORRECTION_OPERATION ||
    [meta?.detectionSource, meta?.source].includes(CORRECTION_SOURCE)
  );
}
