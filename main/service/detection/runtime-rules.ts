// A pattern that the user confirms during review reaches the detections that still run, so that the rest of the
// document honours it already.
import type { RuntimeRuleAnswer } from '#bridge/contract/detection.ts';
import { handle } from '#main/base/channels.ts';
import { trimmedTextOf } from '#shared/unknown-values.ts';
import type { RequestRegistry, RunningRequest, RuntimeRuleEngine } from '../tasks/long-tasks.ts';

type RuleScope = 'project' | 'spot' | 'file';

export async function updateRuntimeRules(
  requests: RequestRegistry,
  request: unknown,
): Promise<RuntimeRuleAnswer> {
  const fields = (request ?? {}) as Record<string, unknown>;
  const requestId = trimmedTextOf(fields.requestId);
  const sessionId = trimmedTextOf(fields.sessionId);
  const entityType = trimmedTextOf(fields.entityType);
  const pattern = trimmedTextOf(fields.pattern);
  const wantedScope = trimmedTextOf(fields.scope);
  const scope: RuleScope = wantedScope === 'project' || wantedScope === 'spot' ? wantedScope : 'file';
  const ruleType = trimmedTextOf(fields.ruleType) === 'blacklist' ? 'blacklist' : 'whitelist';
  if (!entityType || !pattern) return { success: false, error: '缺少 entityType 或 pattern' };

  const answer = { success: true, requestId, sessionId, scope, ruleType, appliedToTasks: 0 } as const;
  // Taking a pattern back applies to later runs only; a running engine can't forget what it has found.
  if (ruleType === 'blacklist') return { ...answer, deprecated: true };
  if (scope === 'spot') return { ...answer, immediateOnly: true };

  const targets = findTargets(requests, scope === 'project' ? sessionId : '', requestId);
  const outcomes = await Promise.all(
    targets.map((engine) => engine.applyRuntimeRuleUpdate({ entityType, pattern, ruleType })),
  );
  const applied = outcomes.filter((outcome) => outcome?.success);
  return {
    ...answer,
    appliedToTasks: applied.length,
    added: outcomes.some((outcome) => outcome?.added),
    whitelistApplied: outcomes.reduce((sum, outcome) => sum + (outcome?.whitelistApplied ?? 0), 0),
  };
}

/** Every running detection of a session, or the one request when no session is given. */
function findTargets(requests: RequestRegistry, sessionId: string, requestId: string): RuntimeRuleEngine[] {
  const chosen: (RunningRequest | undefined)[] = sessionId
    ? [...requests.values()].filter((request) => request.sessionId === sessionId)
    : [requests.get(requestId)];
  return chosen.flatMap((request) =>
    request?.kind === 'detect-only' && request.engine ? [request.engine] : [],
  );
}

export function registerRuntimeRuleChannel(requests: RequestRegistry): void {
  handle('desensitization:update-runtime-rules', (_page, request) => updateRuntimeRules(requests, request));
}
