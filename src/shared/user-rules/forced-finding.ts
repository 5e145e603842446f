import type { PIIMatch, RuleTraceEntry } from '../entities/pii-match.ts';

export const RULE_SET_SOURCE = 'ruleset-force-detect' as const;

/** Holds a text that the user's black list masks, whatever else is chosen. */
export function isRuleSetForceDetectMatch({
  source,
  meta,
}: Partial<Pick<PIIMatch, 'source' | 'meta'>>): boolean {
  const isForced = ({ action, productKind }: RuleTraceEntry & { productKind?: string }) =>
    action === 'forceDetect' || productKind === 'forceDetect';
  return (
    [source, meta?.source, meta?.detectionSource].includes(RULE_SET_SOURCE) ||
    (Array.isArray(meta?.ruleTrace) && meta.ruleTrace.some(isForced))
  );
}
