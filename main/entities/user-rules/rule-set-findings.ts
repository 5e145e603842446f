// What a rule set makes of the detectors' findings: some go, some are marked as asked for, and what is missing is added.
import type { PIIMatch, RuleTraceEntry } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { RULE_SET_SOURCE } from '#shared/user-rules/forced-finding.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { RuleEntryV1, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import { matchesShareLocation } from '../matches/match-location.ts';
import type { CanonicalRuleDocument, RuleTextLocation } from './canonical-rule-locations.ts';
import {
  type CorrectionPlaces,
  candidatePool,
  correctionPlaces,
  unanchoredPlaceholder,
} from './correction-placement.ts';
import { ForcedPlaces } from './forced-places.ts';
import { originalOf, valueKey } from './match-values.ts';
import { isRuleSetApplicable } from './rule-set-record.ts';
import { findRuleTexts } from './rule-text-search.ts';

/** An entry that always masks, as the findings know it. */
interface ForcedEntry {
  type: string;
  pattern: string;
  trace: RuleTraceEntry;
}

function toForcedEntry(entry: RuleEntryV1, ruleSet: RuleSetV1): ForcedEntry {
  return {
    type: normalizeRuleEntityType(entry.entityType),
    pattern: entry.pattern,
    trace: {
      ruleId: entry.id,
      rulesetId: ruleSet.id,
      source: entry.source,
      action: entry.kind,
      matchMode: entry.matchMode,
    },
  };
}

function traced(match: PIIMatch, trace: RuleTraceEntry): PIIMatch {
  const earlier = match.meta?.ruleTrace ?? [];
  if (earlier.some(({ ruleId }) => ruleId === trace.ruleId)) return match;
  return { ...match, meta: { ...match.meta, ruleTrace: [...earlier, trace] } };
}

/** Imposes the rule set on the detectors' findings. */
export function applyRuleSet(
  matches: readonly PIIMatch[],
  text: string,
  ruleSet: RuleSetV1 | null | undefined,
  routeKey: string,
  document: CanonicalRuleDocument | null | undefined,
): PIIMatch[] {
  if (!ruleSet || !isRuleSetApplicable(ruleSet, routeKey)) return [...matches];
  // Invisible characters alone are no text.
  const entries = ruleSet.entries.filter(
    ({ enabled, pattern }) => enabled && normalizeRuleMatchText(pattern),
  );
  const forced = entries
    .filter(({ kind }) => kind === 'forceDetect')
    .map((entry) => toForcedEntry(entry, ruleSet));
  // A text that one entry masks isn't opened by another of some other type.
  const forcedTexts = new Set(forced.map(({ pattern }) => normalizeRuleMatchText(pattern)));
  const skipped = new Set(
    entries
      .filter(
        ({ kind, pattern }) => kind === 'forceSkip' && !forcedTexts.has(normalizeRuleMatchText(pattern)),
      )
      .map(({ entityType, pattern }) => valueKey(entityType, pattern)),
  );
  const entriesOf = groupBy(forced, ({ type, pattern }) => valueKey(type, pattern));
  const kept = matches.flatMap((match) => {
    const key = valueKey(match.type, originalOf(match));
    if (skipped.has(key)) return [];
    return (entriesOf.get(key) ?? []).reduce((marked, { trace }) => traced(marked, trace), match);
  });
  if (!text || forced.length === 0) return kept;
  const places = correctionPlaces(
    forced.map(({ pattern }) => pattern),
    text,
    document,
  );
  return places.needsAnchor ? addOnPages(kept, forced, places) : addInText(kept, forced, text);
}

function addInText(matches: readonly PIIMatch[], forced: readonly ForcedEntry[], text: string): PIIMatch[] {
  const occurrences = findRuleTexts(
    text,
    forced.map(({ pattern }) => pattern),
  );
  const places = new ForcedPlaces(
    matches,
    forced.map(({ type }) => type),
    text.length,
  );
  const added: PIIMatch[] = [];
  const holding = new Map<PIIMatch, RuleTraceEntry[]>();
  for (const { type, pattern, trace } of forced) {
    for (const occurrence of occurrences.get(pattern) ?? []) {
      const { holder, span } = places.claim(type, occurrence);
      if (holder) holding.set(holder, [...(holding.get(holder) ?? []), trace]);
      else {
        const match = forcedByRuleSet(type, text.slice(span.start, span.end), span, trace);
        places.add(match);
        added.push(match);
      }
    }
  }
  return [...matches, ...added]
    .filter((match) => !places.isReplaced(match))
    .map((match) => (holding.get(match) ?? []).reduce(traced, match));
}

/** On pages a finding needs its box, and the offsets of a run over some of them are its own. */
function addOnPages(
  matches: readonly PIIMatch[],
  forced: readonly ForcedEntry[],
  places: CorrectionPlaces,
): PIIMatch[] {
  const result = [...matches];
  const indicesOf = groupBy(result.keys(), (index) =>
    valueKey(result[index].type, originalOf(result[index])),
  );
  const byType = groupBy(result.keys(), (index) => normalizeRuleEntityType(result[index].type));
  for (const { type, pattern, trace } of forced) {
    const own = indicesOf.get(valueKey(type, pattern)) ?? [];
    const locations = places.locate(pattern);
    if (locations.length === 0) {
      if (own.length === 0 && places.occurs(pattern))
        result.push(traced(unanchoredPlaceholder(type, normalizeRuleMatchText(pattern)), trace));
      continue;
    }
    const assigned = candidatePool(result, own).assign(locations);
    const form = normalizeRuleMatchText(pattern);
    const longer = (byType.get(type) ?? []).filter((index) =>
      normalizeRuleMatchText(originalOf(result[index])).includes(form),
    );
    for (const location of locations) {
      if (assigned.has(location)) continue;
      const match = forcedByRuleSet(type, location.original, location, trace);
      const holder = longer.find((index) => matchesShareLocation(result[index], match));
      if (holder === undefined) result.push(match);
      else result[holder] = traced(result[holder], trace);
    }
  }
  return result;
}

/** In a text it has neither page nor box: the steps behind this pass give it what its document needs. */
function forcedByRuleSet(
  type: string,
  original: string,
  { start, end, pageNumber, bbox, bboxes }: Omit<RuleTextLocation, 'original'>,
  trace: RuleTraceEntry,
): PIIMatch {
  const place = { ...(pageNumber && { pageNumber }), ...(bbox && { bbox }), ...(bboxes && { bboxes }) };
  return {
    type,
    original,
    text: original,
    position: { start, end },
    start,
    end,
    ...place,
    confidence: 1,
    source: RULE_SET_SOURCE,
    meta: { source: RULE_SET_SOURCE, ruleTrace: [trace], ...place },
  };
}
