// The project's panel in the workbench: what it shows, and what becomes of the user's wishes.

import { defineStore } from 'pinia';
import { computed, nextTick, ref, shallowRef, watch } from 'vue';
import type {
  AuditRequest,
  CategoryExemption,
  ProjectPanelAudit,
  ProjectPanelRow,
} from '#renderer/project/panel/panel-contract.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { PSEUDONYM_UI_TEXTS } from '#renderer/review/components/pseudonyms/pseudonym-texts.ts';
import { isExemptibleOrgCategory } from '#renderer/review/model/org-exemption.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { messageOf } from '#shared/errors.ts';
import { isBeingDetected } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { addAuditMatches } from './audit/add-matches.ts';
import {
  auditEntityAcrossProject,
  type ProjectAuditResult,
  projectAuditRows,
} from './audit/project-audit.ts';
import { SYNC_FAILED, useMappingSync } from './mapping-sync.ts';
import { projectPanelEntities } from './panel-entities.ts';
import { useProjectNotice } from './project-notice.ts';
import { useTokenEdits } from './token-edits.ts';

/**
 * A request that has to name its document, unlike the one for adding misses, where leaving it out
 * means all documents.
 */
type WithDocument = AuditRequest & { fileId: string };

/**
 * Changes of tokens go to the project first, and the drafts then follow through the mapping sync;
 * failures there end in a toast and do not reach the caller. The result of a project-wide check
 * lives in `audit`, apart from the rows.
 */
export const useEntityPanel = defineStore('workbench-entity-panel', () => {
  const documents = useDocuments();
  const activeReview = useActiveReview();
  const orgExemptions = useOrgExemptions();
  const project = useProjectModeStore();
  const profiles = useProfilesStore();
  const sync = useMappingSync();
  const tokenEdits = useTokenEdits();
  const projectNotice = useProjectNotice();

  // What the user asked for. Whether the panel can be seen also depends on the mode and the
  // preview, so this stays true while a preview hides it.
  const isOpen = ref(false);
  // Shallow, so only a new object is noticed: replace the value, never change it in place. Null
  // means that there is no check to show.
  const audit = shallowRef<ProjectPanelAudit | null>(null);
  // Belongs to the latest check. A new check or closing the panel aborts it, so that a late answer
  // is dropped.
  let running = new AbortController();

  const someDetecting = computed(() =>
    documents.batchItems.some((item) => isBeingDetected(item) || item.detectStatus === 'queued'),
  );
  /** A preview shows the finished document, and nothing to edit beside it. The panel waits for its end. */
  const isShown = computed(
    () => isOpen.value && project.isUnifiedMode && !activeReview.view?.isPreviewMode(),
  );
  // While the panel is hidden the project's entities pass through as they are. Documents and
  // profile are not read then, so their changes cause no recomputing.
  const buildProjectPanelEntities = computed((): readonly ProjectPanelRow[] =>
    isShown.value
      ? projectPanelEntities(project.allProjectEntities, documents.batchItems, {
          profile: resolveItemProfile(),
          orgExemptions: orgExemptions.inForce,
        })
      : project.allProjectEntities,
  );

  // Preview is left first, because the panel would otherwise be open and still not shown.
  function openProjectEntityPanel(): void {
    if (!project.isUnifiedMode || someDetecting.value) return;
    if (activeReview.view?.isPreviewMode()) activeReview.view.setPreviewMode(false);
    isOpen.value = true;
  }

  function close(): void {
    isOpen.value = false;
    running.abort();
    audit.value = null;
  }
  // The mode can be left from elsewhere, for instance when only one document remains, and an open
  // flag would bring the panel back on return.
  watch(
    () => project.isUnifiedMode,
    (isUnified) => {
      if (!isUnified) close();
    },
  );
  useSession().onReset(close);

  /** The rows show the tokens of the project at once; a document that did not follow is tried again later. */
  async function syncDocuments(work: Promise<unknown>): Promise<boolean> {
    // Answers whether the work succeeded, so that callers announce a change only then. The error
    // stops here, and what the project has already taken on is not rolled back.
    try {
      await work;
      return true;
    } catch (error) {
      console.warn(error);
      showToast(SYNC_FAILED, 'error');
      return false;
    }
  }

  // The sync looks up which documents the key occurs in, so the others need not be rewritten for
  // it.
  const syncKey = (key: string) => syncDocuments(sync.flushUnifiedMappingSync({ dirtyKeys: [key] }));

  function tellTokenChange(members: number): void {
    projectNotice.show(
      members > 1
        ? PSEUDONYM_UI_TEXTS.tokenUpdatedSyncFeedback(members)
        : PSEUDONYM_UI_TEXTS.tokenUpdatedFeedback,
    );
  }

  // The project must have the token before the sync, which builds the entries of each draft from
  // what the project holds. If the typed text is not accepted, neither drafts nor notice follow.
  async function updateToken(key: string, typed: string, members: number): Promise<void> {
    const isUsed = await tokenEdits.useTypedToken(key, typed, async (token) => {
      project.updateToken(key, token);
      return true;
    });
    if (!isUsed) return;
    tokenEdits.refreshDraftsForKey(key);
    if (await syncKey(key)) tellTokenChange(members);
  }

  async function resetToken(key: string, members: number): Promise<void> {
    if (await syncDocuments(tokenEdits.resetProjectTokens([{ key }]))) tellTokenChange(members);
  }

  // An entity that is split has several tokens under one key, so the old token says which of them
  // is replaced.
  async function updateSplitToken(key: string, oldToken: string, typed: string): Promise<void> {
    const isUsed = await tokenEdits.useTypedToken(key, typed, async (token) => {
      project.updateSplitToken(key, oldToken, token);
      return true;
    });
    if (!isUsed) return;
    tokenEdits.refreshDraftsForKey(key);
    await syncKey(key);
  }

  // A merge that the user declines is no failure: it resolves and leaves the groups as they were.
  async function merge(keys: readonly string[], token: string): Promise<void> {
    await syncDocuments(tokenEdits.mergeProjectKeys(keys, token));
  }

  /** Whose name a short name is, the texts say; so the documents are read again once the two stand apart. */
  async function takeApart(key: string, work: () => void): Promise<void> {
    // Collected before the work, since afterwards the key may no longer lead to the same
    // documents. An id without a document yields an empty list, which flatMap drops.
    const holders = project.getFileOccurrencesForKey(key).flatMap(({ fileId }) => {
      return documents.findItemById(fileId) ?? [];
    });
    work();
    tokenEdits.noteChange([key]);
    // A document marked as changed counts as news, so the rebuild registers it with the project
    // again before it rewrites the drafts.
    for (const item of holders) documents.markChanged(item);
    await syncDocuments(sync.rebuildUnifiedMapping());
  }

  const split = (key: string, fileIds: readonly string[]) =>
    takeApart(key, () => project.split(key, fileIds));

  async function splitMerged({
    canonicalKey,
    keys,
  }: {
    canonicalKey: string;
    keys: string[];
  }): Promise<void> {
    // Without a leading key or any key to take out, nothing is touched and no rebuild starts.
    if (canonicalKey && keys.length > 0)
      await takeApart(canonicalKey, () => project.splitMergedKeys(canonicalKey, keys));
  }

  // The nonce grows with each new state, even for the same key, so that a repeated result can be
  // told from the last. A first check loads under 1 and shows its result under 2.
  function showResult(key: string, result: ProjectAuditResult): void {
    audit.value = {
      key,
      nonce: (audit.value?.nonce ?? 0) + 1,
      loading: false,
      submitting: false,
      rows: projectAuditRows(result),
      skippedFiles: result.skippedFiles,
    };
  }

  async function auditEntity({ key, text, type }: AuditRequest): Promise<void> {
    if (!project.isUnifiedMode) return;
    running.abort();
    running = new AbortController();
    // Kept locally, because `running` may belong to a newer check by the time this one answers.
    const { signal } = running;
    const nonce = (audit.value?.nonce ?? 0) + 1;
    audit.value = { key, nonce, loading: true, submitting: false, rows: [], skippedFiles: [] };
    try {
      const result = await auditEntityAcrossProject(text, type, signal);
      if (!signal.aborted) showResult(key, result);
    } catch (error) {
      // An aborted check must not clear `audit` or report an error: the state may already be that
      // of its successor.
      if (signal.aborted) return;
      console.warn(error);
      audit.value = null;
      showToast('全文档检查未完成，请稍后重试', 'error');
    }
  }

  async function fixAuditMisses({
    key,
    text,
    type,
    fileId,
  }: AuditRequest & { fileId?: string }): Promise<void> {
    const current = audit.value;
    // Only the check on display can be completed, and only once at a time: a second click finds
    // `submitting` set and does nothing.
    if (!project.isUnifiedMode || current?.key !== key || current.loading || current.submitting) return;
    audit.value = { ...current, submitting: true };
    try {
      // Searched afresh instead of taken from the rows on display, since the documents may have
      // changed since that check.
      let result = await auditEntityAcrossProject(text, type);
      const misses = result.uncoveredMatches.filter((match) => !fileId || match.fileId === fileId);
      if (misses.length > 0) {
        const count = await addAuditMatches(misses, text, type);
        projectNotice.show(
          fileId
            ? PSEUDONYM_UI_TEXTS.auditFixedFeedback(misses[0].fileName, count)
            : PSEUDONYM_UI_TEXTS.auditFixedAllFeedback(count),
        );
        // A further search after adding, so that the rows show what is still uncovered. With no
        // misses the first result is shown as it is.
        result = await auditEntityAcrossProject(text, type);
      }
      // Meanwhile the panel may have been closed or another entity checked, and its state is not
      // to be overwritten.
      if (audit.value?.key === key) showResult(key, result);
    } catch (error) {
      console.warn(error);
      showToast('补录未完成，请重新检查后再试', 'error');
    } finally {
      // After a success the new result has already cleared the flag. This is for a failure, where
      // the earlier rows stay and can be submitted again.
      if (audit.value?.key === key && audit.value.submitting)
        audit.value = { ...audit.value, submitting: false };
    }
  }

  /** To the first place that nothing masks, with the menu that adds it there; to the others the search leads. */
  async function jumpToAuditMatch({ fileId, text, type }: Omit<WithDocument, 'key'>): Promise<void> {
    const item = documents.findItemById(fileId);
    if (item?.detectStatus !== 'ready') return;
    await activeReview.showDocument(item);
    await nextTick();
    const { view } = activeReview;
    // The user may have gone to another document during the waits, and the jump must not act on
    // that one.
    if (item !== documents.activeBatchItem || !view) return;
    if (view.openProjectAuditSearch) {
      view.openProjectAuditSearch(text);
      await view.showProjectMissedCandidate?.({ text, type });
      return;
    }
    // A view without the search is led to a cell instead: the first miss in this document that
    // carries a spreadsheet match.
    const { uncoveredMatches } = await auditEntityAcrossProject(text, type || 'other');
    const miss = uncoveredMatches.find((match) => match.fileId === fileId);
    // The view is read again, as it may have been replaced during the search.
    if (miss && 'excelMatch' in miss) activeReview.view?.locateAuditMatch?.(miss.excelMatch);
  }

  /** For all reviews to come. A preset can't be changed, so the user gets a copy of it first. */
  async function persistOrgExemption({ category, exempted }: CategoryExemption): Promise<void> {
    if (!isExemptibleOrgCategory(category)) return;
    // A review file that the system has opened brings its own profile, and none has been asked for yet.
    if (!profiles.current) await profiles.ensureSelected().catch(() => {});
    // Noted before duplicating, which puts the editable copy in place of the preset. The toast
    // still needs to know it at the end.
    const isCopied = profiles.current?.readonly === true;
    if (isCopied) {
      // Compared while both can still be the preset. If the review used it too, the review moves
      // on to the copy as well.
      const isOfReview = profiles.ofReview?.id === profiles.current?.id;
      try {
        const copy = await profiles.duplicate();
        if (isOfReview) profiles.ofReview = copy;
      } catch (error) {
        return showToast(`机构豁免方案复制失败：${messageOf(error)}`, 'error');
      }
    }
    const profile = profiles.current;
    if (!profile) return showToast('暂时无法读取脱敏方案，请稍后重试', 'error');
    // The profile is changed before it is saved, so the earlier value is kept to be put back if
    // saving fails.
    const earlier = profile.orgExemption;
    profile.orgExemption = { ...earlier, [category]: exempted };
    await profiles.save().then(
      () => {
        // The review may hold a profile object of its own, which saving the current one does not
        // alter; the category is set there too, so that the open review follows at once.
        const { ofReview } = profiles;
        if (ofReview)
          profiles.ofReview = {
            ...ofReview,
            orgExemption: { ...ofReview.orgExemption, [category]: exempted },
          };
        // What was chosen for this review only would hide the change.
        if (orgExemptions.run.categoryOverrides[category] === !exempted)
          orgExemptions.toggleOrgCategory({ category, exempted });
        documents.markChanged();
        const place = isCopied ? '已复制为自定义方案' : '写入方案';
        showToast(exempted ? `已设为长期保留（${place}）` : `已设为长期必遮（${place}）`);
      },
      (error) => {
        profile.orgExemption = earlier;
        showToast(`机构豁免方案保存失败：${messageOf(error)}`, 'error');
      },
    );
  }

  return {
    isOpen,
    isShown,
    audit,
    someDetecting,
    buildProjectPanelEntities,
    openProjectEntityPanel,
    close,
    updateToken,
    resetToken,
    updateSplitToken,
    merge,
    split,
    splitMerged,
    auditEntity,
    fixAuditMisses,
    jumpToAuditMatch,
    persistOrgExemption,
  };
});
