// What one detection works with: an engine of its own that knows the user's rules, and the way to its page.

import type { DesensitizationProgressEvent, PageProcessedEvent } from '#bridge/contract/detection.ts';
import { sendToPage } from '#main/base/channels.ts';
import { appendCrashLog } from '#main/base/crash-log.ts';
import { withMasks } from '#main/engine/finishing/match-masks.ts';
import { applyCapabilityProfile } from '#main/engine/user-rules/capability-registry.ts';
import { checkMatchIntegrity, isAcceptedOrganisation } from '#main/entities/matches/match-integrity.ts';
import { withoutOuterBrackets } from '#main/entities/matches/outer-brackets.ts';
import { valueKey } from '#main/entities/user-rules/match-values.ts';
import { assertRuleSetV1, isRuleSetApplicable } from '#main/entities/user-rules/rule-set-record.ts';
import {
  applyUserRulePrecedenceToFinalMatches,
  applyUserRulePrecedenceToStreamingMatches,
  type CorrectionConflictReport,
  resolveWorkspaceCorrectionRules,
} from '#main/entities/user-rules/user-rule-precedence.ts';
import type { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import type { DocumentResult } from '#main/pipelines/document-results.ts';
import type { AppPage } from '#platform/types.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { RuleEntryV1, RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import type { ServiceParts } from '../service-state.ts';
import type { RequestRegistry, RunningRequest } from '../tasks/long-tasks.ts';
import { findingForPage } from './for-page.ts';
import { integrityDocumentKind } from './integrity-kind.ts';

const ROUTE_OF_DOCUMENT_TYPE: ReadonlyMap<string | undefined, string> = new Map([
  ['judgment', 'judgment'],
  ['complaint', 'pleading'],
  ['reply', 'pleading'],
  ['contract', 'contract'],
  ['official_letter', 'official_letter'],
]);

/** The route by which a rule set says to which documents it applies. */
export function routeKeyOf(request: {
  materialRouteKey?: string;
  overrideDocType?: string;
  hint?: string;
}): string {
  if (request.materialRouteKey) return request.materialRouteKey;
  if (request.hint === 'screenshot') return 'screenshot';
  return ROUTE_OF_DOCUMENT_TYPE.get(request.overrideDocType) ?? 'general';
}

export interface EngineRequest {
  enabledRules?: readonly string[];
  /** null: no rule set; absent: the active one. */
  ruleSetSnapshot?: unknown;
  workspaceCorrections?: readonly WorkspaceCorrection[] | null;
}

/** The user's word over the detectors, for one document. */
class UserRules {
  readonly #ruleSet: RuleSetV1 | null;
  readonly #routeKey: string;
  readonly #corrections: readonly WorkspaceCorrection[] | null | undefined;

  constructor(ruleSet: RuleSetV1 | null, routeKey: string, { workspaceCorrections }: EngineRequest) {
    this.#ruleSet = ruleSet;
    this.#routeKey = routeKey;
    this.#corrections = workspaceCorrections;
  }

  /** For findings that the page shows while detection still runs. */
  applyToStreamed(matches: readonly PIIMatch[]): PIIMatch[] {
    // What the final check refuses must not show meanwhile: a recovery point would make a correction of it.
    return applyUserRulePrecedenceToStreamingMatches(
      matches,
      this.#ruleSet,
      this.#routeKey,
      this.#corrections,
    )
      .filter(isAcceptedOrganisation)
      .map(findingForPage);
  }

  applyToFinal(
    matches: readonly PIIMatch[],
    text: string,
    canonicalDocument?: Parameters<typeof applyUserRulePrecedenceToFinalMatches>[5],
  ): PIIMatch[] {
    return applyUserRulePrecedenceToFinalMatches(
      matches,
      text,
      this.#ruleSet,
      this.#routeKey,
      this.#corrections,
      canonicalDocument,
    );
  }
}

/** The last steps of every detection, whatever it has read. */
export function finalFindings(
  { rules, fileName }: { rules: UserRules; fileName: string },
  { matches, originalText = '' }: DocumentResult,
  canonicalDocument: DocumentResult['canonicalDocument'],
  anchor = (ruled: PIIMatch[]) => ruled,
) {
  const found = matches.map(withoutOuterBrackets);
  const ruled = withMasks(rules.applyToFinal(found, originalText, canonicalDocument), originalText);
  const documentKind = integrityDocumentKind(fileName);
  return checkMatchIntegrity(anchor(ruled), { documentKind, originalText });
}

export interface PreparedEngine {
  engine: DesensitizationEngine;
  rules: UserRules;
}

export async function prepareEngine(
  { engines, ruleSets, capabilities }: ServiceParts,
  request: EngineRequest,
  routeKey: string,
): Promise<PreparedEngine> {
  const engine = await engines.forTask();
  const ruleSet = await chooseRuleSet(ruleSets, request, routeKey);
  const listed = ruleSet?.entries.filter(({ enabled, kind }) => enabled && kind === 'forceDetect') ?? [];
  for (const { entityType, pattern } of listed) {
    engine.applyRuntimeRuleUpdate({ entityType, pattern, ruleType: 'whitelist' });
  }
  applyCapabilityProfile(engine, capabilities);
  applyWorkspaceCorrections(engine, request.workspaceCorrections, listed);
  switchRules(engine, request.enabledRules);
  return { engine, rules: new UserRules(ruleSet, routeKey, request) };
}

export async function chooseRuleSet(
  ruleSets: ServiceParts['ruleSets'],
  request: Pick<EngineRequest, 'ruleSetSnapshot'>,
  routeKey: string,
): Promise<RuleSetV1 | null> {
  const { ruleSetSnapshot } = request;
  if (ruleSetSnapshot === undefined) return (await ruleSets.getActive(routeKey)) ?? null;
  if (ruleSetSnapshot === null) return null;
  assertRuleSetV1(ruleSetSnapshot);
  return isRuleSetApplicable(ruleSetSnapshot, routeKey) ? ruleSetSnapshot : null;
}

/** @param listed What the user's list masks, and no correction leaves. */
function applyWorkspaceCorrections(
  engine: DesensitizationEngine,
  corrections: EngineRequest['workspaceCorrections'],
  listed: readonly RuleEntryV1[],
): void {
  const masked = new Set(listed.map(({ entityType, pattern }) => valueKey(entityType, pattern)));
  for (const { entityType, pattern, ruleType } of resolveWorkspaceCorrectionRules(corrections, logConflict)) {
    if (ruleType === 'whitelist') engine.applyRuntimeRuleUpdate({ entityType, pattern, ruleType });
    else if (!masked.has(valueKey(entityType, pattern)))
      engine.registerWorkspaceForceSkip(entityType, pattern);
  }
}

function logConflict(conflict: CorrectionConflictReport): void {
  appendCrashLog(
    [
      'workspace-correction 仲裁 (必遮优先)',
      `  kept: ${conflict.keptKind} ${conflict.keptCorrectionId}`,
      `  dropped: ${conflict.droppedKind} ${conflict.droppedCorrectionId}`,
      `  reason: ${conflict.reason}`,
    ].join('\n'),
  );
}

/** An engine starts with rules of its own choice; a request names all that it wants. */
export function switchRules(
  engine: DesensitizationEngine,
  enabledRules: readonly string[] | undefined,
): void {
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  for (const id of enabledRules ?? []) engine.setRuleEnabled(id, true);
}

export function newRequest(
  kind: 'detect-only' | 'docx-image-ocr',
  sender: AppPage,
  { fileName, sessionId }: { fileName?: unknown; sessionId?: unknown },
): RunningRequest {
  return {
    kind,
    controller: new AbortController(),
    sender,
    cleanupPaths: new Set(),
    ...(typeof fileName === 'string' && { fileName }),
    ...(typeof sessionId === 'string' && { sessionId: sessionId.trim() }),
  };
}

/** Keeps a request cancellable for as long as it runs. */
export async function whileRegistered<T>(
  requests: RequestRegistry,
  requestId: string,
  entry: RunningRequest,
  work: () => Promise<T>,
): Promise<T> {
  requests.set(requestId, entry);
  try {
    return await work();
  } finally {
    // A page may have sent the same id again meanwhile.
    if (requests.get(requestId) === entry) requests.delete(requestId);
  }
}

/** Sends the events of one request to the page that made it; a page that went away misses them. */
export class TaskEvents {
  readonly #page: AppPage;
  readonly #requestId: string;

  constructor(page: AppPage, requestId: string) {
    this.#page = page;
    this.#requestId = requestId;
  }

  progress(event: DesensitizationProgressEvent): void {
    try {
      sendToPage(this.#page, 'desensitization:progress', { ...event, requestId: this.#requestId });
    } catch {
      // See above.
    }
  }

  page(event: PageProcessedEvent): void {
    try {
      sendToPage(this.#page, 'desensitization:page-processed', { ...event, requestId: this.#requestId });
    } catch {
      // See above.
    }
  }
}
