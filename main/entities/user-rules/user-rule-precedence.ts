import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isRuleSetForceDetectMatch } from '#shared/user-rules/forced-finding.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import type { CanonicalRuleDocument } from './canonical-rule-locations.ts';
import {
  candidatePool,
  correctionPlaces,
  forceByCorrection,
  unanchoredPlaceholder,
} from './correction-placement.ts';
import { originalOf, valueKey } from './match-values.ts';
import { applyRuleSet } from './rule-set-findings.ts';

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
  const found = applyRuleSet(
    Array.isArray(matches) ? matches : [],
    text,
    ruleSet,
    routeKey,
    canonicalDocument,
  );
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
