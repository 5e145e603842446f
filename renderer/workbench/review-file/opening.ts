// Turns the project that the workspace store has just read into the workbench's documents.

import { defineStore } from 'pinia';
import { nextTick } from 'vue';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import { normalizeMaterialRouteKey } from '#renderer/review/policy/material-routes.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { JOB_REVIEW_FILE } from '#shared/aicollab/job-ids.ts';
import { messageOf } from '#shared/errors.ts';
import { pathExtensionOf } from '#shared/file-kinds.ts';
import type { ExportMode } from '#shared/profiles/desensitization-profile.ts';
import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { useOlderReadings } from '../detection/older-readings.ts';
import { useDetectionQueue } from '../detection/queue.ts';
import { useRuleSetInReview } from '../detection/rule-set-in-review.ts';
import {
  type BatchItem,
  createBatchItem,
  findingsDraftOf,
  isViewable,
  sheetDraftOf,
} from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { unreadPagesOf } from '../documents/page-reading.ts';
import { useSession } from '../documents/session.ts';
import { readItemSource } from '../documents/source-bytes.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useAiJob } from '../job/ai-job.ts';
import { useOrgExemptions } from '../job/org-exemptions.ts';
import { DOCUMENT_KINDS, isReviewableKind, textKindOf } from '../kinds/document-kinds.ts';
import { releaseSpreadsheetSession } from '../kinds/tables/table-session.ts';
import { setItemExportMode } from '../unified/document-settings.ts';
import { useNumbering } from '../unified/numbering.ts';
import { takeOriginalsOfDamaged } from './damaged-documents.ts';
import { findJobOfReview } from './reopened-review.ts';
import { useSaving } from './saving.ts';
import { useSnapshot } from './snapshot.ts';
import { takeFacts } from './stored-facts.ts';
import { storedDetectStatus } from './stored-progress.ts';
import { restoreUnifiedProject } from './unified-project.ts';

/**
 * Fits a stored mode to what the document's kind can do. `full_star` becomes `default_star` where
 * masks are painted, as for a PDF, and `default_pseudonym` turns into `custom_pseudonym` for every
 * kind.
 */
function modeInForce(item: BatchItem, mode: ExportMode): ExportMode {
  if (mode === 'default_pseudonym') return 'custom_pseudonym';
  return mode === 'full_star' && textKindOf(item).export.paintsMasks ? 'default_star' : mode;
}

export const useOpening = defineStore('workbench-opening', () => {
  const workspace = useWorkspaceStore();
  const profiles = useProfilesStore();
  const documents = useDocuments();
  const session = useSession();
  const activeReview = useActiveReview();
  const snapshot = useSnapshot();
  const saving = useSaving();
  const entityScope = useEntityScope();
  const queue = useDetectionQueue();
  const olderReadings = useOlderReadings();
  const ruleSetInReview = useRuleSetInReview();
  const orgExemptions = useOrgExemptions();
  // It ends unified mode with the session, also when the session ends before the review is on screen.
  useNumbering();

  /** A plain review file brings bytes, which the back end has yet to take. */
  async function sourceRefOf({ id, fileName, legacyOffice }: WorkspaceDocument) {
    if (workspace.sourceRefs[id]) return workspace.sourceRefs[id];
    const fileBuffer = workspace.sources[id];
    // An empty buffer counts as missing too, so the user reads which file lacks its source.
    if (!fileBuffer?.byteLength) throw new Error(`脱敏审查文件缺少源文件：${fileName}`);
    const answer = await pelno().desensitization.registerSource({
      fileName,
      fileBuffer,
      legacyOffice: legacyOffice && { ...legacyOffice, normalizationVersion: 3 },
    });
    if (!answer.success) throw new Error(`脱敏审查文件无法读取原始文件数据：${answer.error}`);
    return answer.sourceRef;
  }

  // Rebuilds one stored document as a workbench item. It throws on an unsupported kind or a
  // missing source, and a single such failure stops the opening of the whole project.
  async function batchItemFromWorkspaceDocument(document: WorkspaceDocument): Promise<BatchItem> {
    const { id, fileName: name, fileKind, relativePath, route, exportState } = document;
    if (!isReviewableKind(fileKind)) throw new Error(`不支持的批量审查文档：${name}`);
    const file = {
      name,
      relativePath,
      size: 0,
      type: pathExtensionOf(name),
      sourceRef: await sourceRefOf(document),
    };
    // The stored id is kept, because the project's active document is looked up by it later.
    const item = createBatchItem(file, fileKind, id);
    item.selectedRouteKey = normalizeMaterialRouteKey(route.selectedKey);
    item.systemRouteKey = normalizeMaterialRouteKey(route.systemKey);
    item.systemRouteConfidence = route.systemConfidence;
    // The status decides what happens after opening: a document that comes out as `queued` is
    // handed to detection again.
    item.detectStatus = storedDetectStatus(document);
    item.streamMessage = item.detectStatus === 'ready' ? '' : '等待继续识别';
    takeFacts(item, document);
    // The kind gets a function instead of bytes, so the source is read only if the kind asks for
    // it. What it returns is laid over the item last and wins over fields set above.
    Object.assign(
      item,
      await DOCUMENT_KINDS[fileKind].fromStored(document, () => readItemSource(item), item),
    );
    // A file may say that its documents were to leave in another way than their drafts show.
    if (workspace.snapshot?.documents.length !== 1 && exportState.mode && findingsDraftOf(item))
      setItemExportMode(item, modeInForce(item, exportState.mode));
    return item;
  }

  /** The pages on screen look finished, while there are more to come. */
  function announceRest(waiting: readonly BatchItem[]): void {
    for (const { pages } of waiting) {
      // Pages count as restored only if some were completed. With 1 of 3 done the toast says 1 and
      // 2; with none done or none missing it stays silent.
      const missing = unreadPagesOf(pages).length;
      if (pages.completedPages.length > 0 && missing > 0)
        showToast(`已恢复 ${pages.completedPages.length} 页，正在继续识别剩余 ${missing} 页`, 'info');
    }
  }

  /** null: no table has been searched yet. */
  function wereAmountsSearched(items: readonly BatchItem[]): boolean | null {
    // Only tables whose detection is complete are asked. One ready sheet without `contract_amount`
    // gives false, whereas sheets still waiting give null.
    const sheets = items.flatMap((item) => (item.detectStatus === 'ready' ? (sheetDraftOf(item) ?? []) : []));
    return sheets.length > 0
      ? sheets.some(({ enabledTypes }) => enabledTypes.includes('contract_amount'))
      : null;
  }

  /** Answers why the project cannot be shown, or the empty text. What it takes the place of goes once it is read. */
  async function openReceivedWorkspace(): Promise<string> {
    const items: BatchItem[] = [];
    // Tells the error branch how far the opening came, and so how much has to be taken back.
    let isRead = false;
    try {
      await takeOriginalsOfDamaged();
      const project = workspace.snapshot;
      if (!project?.documents.length) throw new Error('脱敏审查文件缺少审查文档');
      // What the user saves of it gets a place of its own.
      if (JOB_REVIEW_FILE.test(workspace.filePath ?? '')) workspace.filePath = null;
      // The marks of its tables are written anew, as this profile says. Early files have none.
      profiles.ofReview = project.profileSnapshot ?? (await profiles.ensureSelected().catch(() => null));
      // A failed lookup counts as no job, so the review still opens.
      const job = await findJobOfReview(project.documents).catch(() => null);
      // Built one after another in the file's order. Each is listed as soon as it exists, so that
      // an error in a later document can still release the earlier ones.
      for (const document of project.documents) items.push(await batchItemFromWorkspaceDocument(document));
      // From here on the former review gives way, so an error can no longer be undone by clearing
      // the workspace alone.
      isRead = true;

      // Not awaited: a source that the new documents share with the former ones is kept only if they are listed.
      void session.resetRunState();
      entityScope.restoreSelection(project, wereAmountsSearched(items));
      inheritedPseudonymRegistry.set(project.inheritedPseudonymProfile ?? null);
      if (project.orgExemptions) orgExemptions.takeStored(project.orgExemptions);
      documents.add(items);
      documents.aiJobId = job?.jobId ?? null;
      documents.folderBatch = project.folderBatch ? { ...project.folderBatch, scanSessionId: '' } : null;
      documents.taskEntered = true;
      // Awaited before `reviewing` is set, so that the project's unified state is back before the
      // review counts as under way.
      await restoreUnifiedProject(project.projectModeSnapshot, items);
      documents.reviewing = true;
      if (job) await useAiJob().handleAiCollabJob(job);

      const viewable = items.filter(isViewable);
      // Falls back to the first viewable document when the active one is gone or cannot be shown.
      // If none can be shown, the opening still succeeds.
      const first = viewable.find(({ id }) => id === project.activeDocumentId) ?? viewable[0];
      if (first) await activeReview.showDocument(first);
      // Lets the updates that follow from showing the document run first. What they change belongs
      // to the opened state; marked earlier, it would look like work to save.
      await nextTick();
      snapshot.markAsCurrent();
      saving.scheduleAutosave();
      // Picked after the state was marked as current, so what detection adds from now on is new
      // content compared with the opened file.
      const waiting = items.filter(({ detectStatus }) => detectStatus === 'queued');
      // Only a single document gets the toast; a batch would bring one for each unfinished file.
      if (!documents.isBatch) announceRest(waiting);
      queue.enqueue(waiting);
      // Runs on after the opening has answered. It gets `keepSaved` so that what it adds to a
      // saved review doesn't make the file need saving.
      void olderReadings.readLeftOut(items, snapshot.keepSaved);
      void ruleSetInReview.offerChanged();
      return '';
    } catch (error) {
      const reason = messageOf(error, '打开审查文件失败');
      // Collected before the cleanup below, which may empty the workspace that holds them.
      const sourceIds = Object.values(workspace.sourceRefs).map(({ id }) => id);
      // After the change of reviews the whole session goes home. Before it, only the profile and
      // the workspace that were set for this project are taken back.
      if (isRead) await session.resetToHome();
      else {
        profiles.ofReview = null;
        workspace.clear();
      }
      // The items may hold open table sessions even if they never reached the document list, so
      // they are released here one by one, before their sources.
      await Promise.all(items.map(releaseSpreadsheetSession));
      await pelno().desensitization.releaseSources({ sourceIds });
      showToast(reason, 'error');
      return reason;
    }
  }

  return { openReceivedWorkspace };
});
