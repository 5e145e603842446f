// What is masked because the user said so, whatever the detectors find.
import type { PIIMatch, RuleTraceEntry } from '../entities/pii-match.ts';

export const RULE_SET_SOURCE = 'ruleset-force-detect' as const;
export const CORRECTION_SOURCE = 'workspace_correction_force_detect' as const;
export const CORRECTION_OPERATION = 'workspace-correction';

type Finding = Partial<Pick<PIIMatch, 'source' | 'meta'>>;

/** Holds a text that the user's black list masks, whatever else is chosen. */
export function isRuleSetForceDetectMatch({ source, meta }: Finding): boolean {
  const isForced = ({ action, productKind }: RuleTraceEntry & { productKind?: string }) =>
    action === 'forceDetect' || productKind === 'forceDetect';
  return (
    [source, meta?.source, meta?.detectionSource].includes(RULE_SET_SOURCE) ||
    (Array.isArray(meta?.ruleTrace) && meta.ruleTrace.some(isForced))
  );
}

/** Learned from earlier reviews. */
export function isWorkspaceCorrectionForceDetectMatch({ meta }: Finding): boolean {
  return (
    meta?.operationSource === CORRECTION_OPERATION ||
    [meta?.detectionSource, meta?.source].includes(CORRECTION_SOURCE)
  );
}

/** By a list, a lesson or a rule pack. What lies within such a text counts again when the user takes it back. */
export function isWantedByUser(finding: Finding): boolean {
  return (
    finding.meta?.forceDetected === true ||
    isWorkspaceCorrectionForceDetectMatch(finding) ||
    isRuleSetForceDetectMatch(finding)
  );
}
