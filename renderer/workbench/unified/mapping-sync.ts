// In unified mode the tokens belong to the project, and the drafts of the documents follow it.

import { defineStore } from 'pinia';
import { onScopeDispose, ref, watch } from 'vue';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { isAmountFigure } from '#renderer/project/pseudonyms/project-pseudonyms.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { type PseudonymEntry, writesToken } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { createSlices } from '#renderer/shell/yield-to-page.ts';
import {
  type BatchItem,
  type FindingsDraft,
  isSpreadsheet,
  type ReviewDraft,
} from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { textKindOf } from '../kinds/document-kinds.ts';
import { projectDocumentOf, withProjectTokens, withProjectTokensInCells } from './document-tokens.ts';
import { createSyncCoordinator, type SyncRequest, type SyncWork } from './sync-coordinator.ts';

export const SYNC_FAILED = '统一假名同步未完成，请核对当前假名和审查进度后再试。';

const takesPart = ({ detectStatus, reviewDraft }: BatchItem) =>
  detectStatus === 'ready' && reviewDraft !== null;

/** A first preview would choose another mode than the one that the documents have together. */
const inChosenMode = <Draft extends ReviewDraft>(draft: Draft): Draft =>
  draft.hasVisitedPreview ? draft : { ...draft, hasVisitedPreview: true };

const withOwnTokens = <Draft extends ReviewDraft>(draft: Draft): Draft => ({
  ...draft,
  // A range or rough figure follows the profile.
  pseudonymEntries: draft.pseudonymEntries.map((entry) =>
    isAmountFigure(entry.key, entry.currentValue) ? entry : { ...entry, locked: true },
  ),
});

export const useMappingSync = defineStore('workbench-mapping-sync', () => {
  const documents = useDocuments();
  const activeReview = useActiveReview();
  const project = useProjectModeStore();

  /** The mode is off only for as long as one document is left. */
  const isResting = ref(false);
  /** Drafts are being rewritten. */
  const isReapplying = ref(false);
  /** How far the work on all documents is; empty when there is none. */
  const progressText = ref('');
  /** The revision at which the project last heard of a document. */
  let heard = new WeakMap<BatchItem, number>();
  /** `documents.revision` when it last knew of every change: until that grows, nobody has to look for news. */
  let upToDateAt = -1;

  /** All documents are looked at again. */
  function startOver(): void {
    heard = new WeakMap();
    upToDateAt = -1;
  }

  /** In slices, since a large batch would freeze the page. */
  async function forEachDocument(
    items: readonly BatchItem[],
    activity: string,
    work: (item: BatchItem) => void,
  ): Promise<void> {
    const nextSlice = createSlices();
    try {
      for (const [index, item] of items.entries()) {
        progressText.value = `${activity} ${index + 1}/${items.length}`;
        work(item);
        await nextSlice();
      }
    } finally {
      progressText.value = '';
    }
  }

  const isHeard = (item: BatchItem) => heard.get(item) === item.revision;
  const hasNews = (item: BatchItem) => !isHeard(item) && takesPart(item);

  function itemsWithNews(): BatchItem[] {
    if (documents.revision === upToDateAt) return [];
    const unheard = documents.batchItems.filter((item) => !isHeard(item));
    if (unheard.length === 0) upToDateAt = documents.revision;
    return unheard.filter(takesPart);
  }

  function register(item: BatchItem): void {
    const { entities, context } = projectDocumentOf(item);
    project.registerFileEntities(item.id, item.file.name, entities, context);
    heard.set(item, item.revision);
  }

  const tokensFor = (item: BatchItem): PseudonymEntry[] => {
    const { entities, context } = projectDocumentOf(item);
    return project.buildPseudonymEntriesForFile(item.id, entities, context);
  };

  const withTokens = <Draft extends FindingsDraft>(item: BatchItem, draft: Draft): Draft =>
    withProjectTokens(draft, tokensFor(item), textKindOf(item).export.paintsMasks);

  /** Tells the project which of the user's tokens the document uses. */
  function applyUnifiedDocumentStyle<Draft extends FindingsDraft>(item: BatchItem, draft: Draft): Draft {
    if (!draft.enablePseudonymization) return draft;
    const keys = draft.pseudonymEntries.filter((entry) => writesToken(entry, draft)).map(({ key }) => key);
    const isChanged = project.setDocumentPseudonymStyle(item.id, draft.pseudonymStyle, keys);
    return isChanged ? withTokens(item, draft) : draft;
  }

  /** Its own change of a document is no news. */
  function rewrite(item: BatchItem, change: () => void): void {
    const isKnown = !hasNews(item);
    const isUpToDate = documents.revision === upToDateAt;
    documents.unasked(change);
    if (isKnown) heard.set(item, item.revision);
    if (isKnown && isUpToDate) upToDateAt = documents.revision;
  }

  function syncTextIntoUnifiedMapping(item: BatchItem): void {
    rewrite(item, () =>
      activeReview.editFindings(item, (draft) =>
        applyUnifiedDocumentStyle(item, withTokens(item, inChosenMode(draft))),
      ),
    );
  }

  function syncSpreadsheetIntoUnifiedMapping(item: BatchItem): void {
    const amounts = amountDisplayOf(resolveItemProfile(item));
    rewrite(item, () =>
      activeReview.editSheet(item, (draft) =>
        withProjectTokensInCells(inChosenMode(draft), tokensFor(item), amounts),
      ),
    );
  }

  /** For one document, at once. The others follow with the next run. */
  function syncItemIntoUnifiedMapping(item: BatchItem): void {
    if (!project.isUnifiedMode || !takesPart(item)) return;
    if (hasNews(item)) register(item);
    if (isSpreadsheet(item)) syncSpreadsheetIntoUnifiedMapping(item);
    else syncTextIntoUnifiedMapping(item);
  }

  function documentsToSync({ fullRebuild, dirtyKeys, dirtyFileIds }: SyncWork): BatchItem[] {
    const changedKeys = project.takeChangedTokens();
    if (fullRebuild) return documents.batchItems.filter(takesPart);
    const keys = new Set([...dirtyKeys, ...changedKeys]);
    const ids = new Set(dirtyFileIds);
    for (const key of keys) {
      for (const { fileId } of project.getFileOccurrencesForKey(key)) ids.add(fileId);
    }
    return [...ids].flatMap((id) => documents.findItemById(id) ?? []).filter(takesPart);
  }

  const issuedTokens = () =>
    documents.batchItems.flatMap(({ issuedPseudonyms }) => issuedPseudonyms.map(([, token]) => token));

  /** Tells the project what is new, and answers whose findings that were. */
  async function registerDocuments(): Promise<BatchItem[]> {
    activeReview.syncActiveReviewIntoItem();
    const told = itemsWithNews();
    if (told.length === 0) return told;
    // Of all documents, before the first text claims that it holds one of them.
    project.reserveTokens(issuedTokens());
    await forEachDocument(told, '正在汇总各文档实体', (item) => {
      // Meanwhile the user may have left the mode.
      if (project.isUnifiedMode && hasNews(item)) register(item);
    });
    return told;
  }

  async function runUnifiedMappingSync(work: SyncWork): Promise<void> {
    if (!project.isUnifiedMode) return;
    isReapplying.value = true;
    try {
      const told = await registerDocuments();
      const dirtyFileIds = new Set([...work.dirtyFileIds, ...told.map(({ id }) => id)]);
      const items = documentsToSync({ ...work, dirtyFileIds });
      await forEachDocument(items, '正在统一各文档假名', syncItemIntoUnifiedMapping);
    } catch (error) {
      startOver();
      throw error;
    } finally {
      isReapplying.value = false;
    }
  }

  /** A run changes one document after the other: to look at all after each would take as long as the run. */
  let hasOverlookedNews = false;
  async function runAndLookForNews(work: SyncWork): Promise<void> {
    await runUnifiedMappingSync(work);
    if (hasOverlookedNews) requestNews();
    hasOverlookedNews = false;
  }

  const coordinator = createSyncCoordinator(runAndLookForNews, () => showToast(SYNC_FAILED, 'error'));
  onScopeDispose(coordinator.dispose);

  /** Of all documents, soon, and together with what else is asked for meanwhile. */
  function requestUnifiedMappingSync(): void {
    if (project.isUnifiedMode) coordinator.request();
  }

  /** Resolves when every draft shows the tokens in force. */
  async function flushUnifiedMappingSync(request?: SyncRequest): Promise<void> {
    if (project.isUnifiedMode) await coordinator.flush(request);
  }

  const rebuildUnifiedMapping = () => flushUnifiedMappingSync({ fullRebuild: true });

  const idsWithNews = () => itemsWithNews().map(({ id }) => id);

  function requestNews(): void {
    if (!project.isUnifiedMode) return;
    const dirtyFileIds = idsWithNews();
    if (dirtyFileIds.length > 0) coordinator.request({ dirtyFileIds });
  }

  /** Resolves when what has changed until now has reached every document. */
  async function settleUnifiedMapping(): Promise<void> {
    activeReview.syncActiveReviewIntoItem();
    await flushUnifiedMappingSync({ dirtyFileIds: idsWithNews() });
  }

  // Another project knows nothing of the documents.
  watch(() => project.sharedMapping, startOver, { flush: 'sync' });
  // The profile says how amounts and roles are written.
  watch(
    () => resolveItemProfile(),
    () => {
      startOver();
      requestUnifiedMappingSync();
    },
    { deep: true },
  );
  watch(
    () => documents.revision,
    () => {
      if (isReapplying.value) hasOverlookedNews = true;
      else requestNews();
    },
  );

  /** The last document goes on with the pseudonyms that it has, as if they had been typed there: others may join it again. */
  function leaveUnifiedMode(): void {
    activeReview.syncActiveReviewIntoItem();
    project.reset();
    for (const item of documents.batchItems)
      if (item.reviewDraft) activeReview.editReview(item, withOwnTokens);
  }

  const session = useSession();
  session.onReset(() => {
    isResting.value = false;
    project.reset();
  });
  session.onRemove((items) => {
    if (!project.isUnifiedMode) return;
    isResting.value = documents.batchItems.length === 1;
    if (isResting.value) leaveUnifiedMode();
    else for (const { id } of items) project.unregisterFile(id);
  });

  return {
    isResting,
    leaveUnifiedMode,
    isReapplying,
    progressText,
    forEachDocument,
    registerDocuments,
    requestUnifiedMappingSync,
    flushUnifiedMappingSync,
    rebuildUnifiedMapping,
    settleUnifiedMapping,
  };
});
