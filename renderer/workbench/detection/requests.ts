// What every request to the engine carries, and how one is stopped.

import { defineStore } from 'pinia';
import { toRaw } from 'vue';
import type { DetectionFailure, DetectOnlyRequest, DetectOnlyResult } from '#bridge/contract/detection.ts';
import { materialRouteFor } from '#renderer/review/policy/material-routes.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { pageId } from '#renderer/shell/page-id.ts';
import { createAbortError } from '#shared/abort-error.ts';
import { CodedError } from '#shared/errors.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import type { MaterialRouteKey, RuleSetV1 } from '#shared/user-rules/rule-set.ts';
import type { StoredCorrection } from '#shared/workspace/snapshot.ts';
import { type BatchItem, pageDraftOf, sheetDraftOf } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { type ChoiceId, detectionTypesFor } from '../documents/entity-choices.ts';
import { showToast } from '../documents/notices.ts';
import { useReviewRules } from '../documents/review-rules.ts';
import { withinTime } from '../documents/within-time.ts';
import { useAiJob } from '../job/ai-job.ts';
import { getItemEntities } from '../kinds/item-facts.ts';
import { whiteListTest } from '../unified/audit/rule-set-edits.ts';
import { useReuse } from './reuse/reuse.ts';

const CANCEL_LIMIT_MS = 10_000;

export type ItemRequest = DetectOnlyRequest & { requestId: string };

/**
 * A deletion holds for its own document, where the finding itself keeps it. What follows from it elsewhere, also from
 * one of an earlier review, is deleted where the user sees it (`project-deletions.ts`).
 */
const reachesOthers = ({ kind }: StoredCorrection) => kind === 'forceDetect';

/** Without what was learned from the document's own marks: they stay in its draft, and would hide what lies under them. */
function learnedElsewhere(corrections: readonly StoredCorrection[], item: BatchItem): StoredCorrection[] {
  const isOwn = (decisionId: string) => decisionId.includes(`:${item.id}:`);
  return corrections.filter(
    ({ origin, sourceDecisionIds }) => origin !== 'automatic' || !sourceDecisionIds.every(isOwn),
  );
}

/** A checkpoint holds only under the same rules. So the notes of a correction, which change with every save, are left out. */
const correctionsForTable = (corrections: readonly StoredCorrection[], item: BatchItem) =>
  learnedElsewhere(corrections, item).map(({ id, kind, pattern, entityType, matchMode, enabled }) => ({
    id,
    kind,
    pattern,
    entityType,
    matchMode,
    enabled,
  }));

/** What an assistant names can add to the user's own list, and free nothing. */
function withAddedNames(own: RuleSetV1 | null, asked: RuleSetV1): RuleSetV1 {
  const added = asked.entries.filter(({ kind }) => kind === 'forceDetect');
  return { ...(own ?? asked), entries: [...(own?.entries ?? []), ...added] };
}

export const useDetectionRequests = defineStore('workbench-detection-requests', () => {
  const documents = useDocuments();
  const rules = useReviewRules();
  const reuse = useReuse();
  const aiJob = useAiJob();
  const warnedRuleSetRoutes = new Set<string>();

  function ruleSetSnapshotForRoute(routeKey: MaterialRouteKey): RuleSetV1 | null {
    const ruleSet = rules.inForce;
    if (!ruleSet) return null;
    const { mode, materialRouteKeys } = ruleSet.applicability;
    if (mode === 'all' || materialRouteKeys.includes(routeKey)) return toRaw(ruleSet);
    const pair = `${ruleSet.id}:${routeKey}`;
    if (!warnedRuleSetRoutes.has(pair)) {
      warnedRuleSetRoutes.add(pair);
      const { label } = materialRouteFor(routeKey);
      showToast(
        `“${ruleSet.name}”不适用于${label}，本材料按无黑白名单识别；可在黑白名单管理中改选`,
        'warning',
      );
    }
    return null;
  }

  /** For all that is read of a document. The review itself has `inForce`, and stores it. */
  function ruleSetFor(item: BatchItem): RuleSetV1 | null {
    const ofJob = rules.picked === undefined && aiJob.aiJobDocumentSettings(item)?.ruleSet;
    const own = ruleSetSnapshotForRoute(item.selectedRouteKey);
    return ofJob ? withAddedNames(own, toRaw(ofJob)) : own;
  }

  /**
   * What only an earlier black list had the documents mask, they would go on teaching each other, and so what the white
   * list in force leaves readable. The user's own additions stay masked.
   */
  function toFind(item: BatchItem): StoredCorrection[] {
    const isLeft = whiteListTest(ruleSetFor(item));
    const lessons = reuse.corrections.filter(
      (lesson) =>
        reachesOthers(lesson) && (lesson.origin !== 'automatic' || lesson.isExplicit || !isLeft(lesson)),
    );
    const { texts, unread } = rules.dropped;
    if (texts.size === 0) return lessons;
    const read = documents.batchItems.filter(
      (each) => !unread.has(each) && !sheetDraftOf(each)?.automaticDetectionIncomplete,
    );
    const found = new Set(read.flatMap(getItemEntities).map(({ text }) => normalizeRuleMatchText(text)));
    return lessons.filter(({ origin, isExplicit, pattern }) => {
      const form = normalizeRuleMatchText(pattern);
      return origin !== 'automatic' || isExplicit || !texts.has(form) || found.has(form);
    });
  }

  /** Pages and pictures may hold a text that nobody has seen yet, so it is searched for what the user has added too. */
  function requestFor(
    item: BatchItem,
    idPrefix: string,
    typeIds: readonly ChoiceId[],
    readsNewText = !!pageDraftOf(item),
  ): ItemRequest {
    const { sourceRef, name } = item.file;
    if (!sourceRef) throw new Error('缺少待审查文件数据，请重新选择文件');
    if (typeIds.length === 0) throw new Error('请至少勾选一种实体类型');
    const { routeKey, overrideDocType, hint } = materialRouteFor(item.selectedRouteKey);
    return {
      requestId: pageId(idPrefix, 12),
      sourceRef,
      fileName: name,
      enabledRules: detectionTypesFor(typeIds),
      materialRouteKey: routeKey,
      overrideDocType,
      hint,
      manualPageRotations: pageDraftOf(item)?.pageRotations,
      workspaceCorrections: readsNewText ? toFind(item) : learnedElsewhere(toFind(item), item),
      ruleSetSnapshot: ruleSetFor(item),
    };
  }

  const tableRequestFor = (item: BatchItem) => ({
    requestId: pageId('detectOnly_batch_excel', 12),
    workspaceCorrections: correctionsForTable(toFind(item), item),
    ruleSetSnapshot: ruleSetFor(item),
  });

  return { ruleSetFor, requestFor, tableRequestFor };
});

/**
 * The successful answer of a request. When the signal fires, the request is cancelled and given a while to end, so
 * that its source is not released under it; then the signal's reason is thrown, whatever the answer says.
 */
export async function answerOf<Result extends { success: boolean }>(
  requestId: string,
  sent: Promise<Result | DetectionFailure>,
  signal: AbortSignal,
): Promise<Result> {
  let stop = () => {};
  const stopped = new Promise<null>((resolve) => {
    stop = () => resolve(null);
    signal.addEventListener('abort', stop);
  });
  try {
    const answer = await Promise.race([sent, stopped]);
    if (!answer || signal.aborted) {
      const cancelled = pelno().desensitization.cancel({ requestId });
      await withinTime(Promise.allSettled([cancelled, sent]), CANCEL_LIMIT_MS);
      throw signal.reason;
    }
    if (answer.success) return answer as Result;
    const { error, errorCode, canceled } = answer as DetectionFailure;
    if (canceled) throw createAbortError();
    throw errorCode ? new CodedError(errorCode, error) : new Error(error || '检测失败');
  } finally {
    signal.removeEventListener('abort', stop);
  }
}

export function detectOnly(request: ItemRequest, signal: AbortSignal): Promise<DetectOnlyResult> {
  // Only a request for seals alone has another answer.
  const sent = pelno().desensitization.detectOnly(request) as Promise<DetectOnlyResult | DetectionFailure>;
  return answerOf(request.requestId, sent, signal);
}
