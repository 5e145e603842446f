// What the user can do before a review, and to add documents to one.
import { defineStore } from 'pinia';
import { computed, onScopeDispose, ref } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { useDetectionQueue } from '../detection/queue.ts';
import { useReuse } from '../detection/reuse/reuse.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { usePanels } from '../documents/panels.ts';
import { useSession } from '../documents/session.ts';
import {
  changedSinceImport,
  type IncomingFile,
  incomingFileOf,
  localPathOf,
  releaseUnlisted,
  selectFiles,
} from '../documents/sources.ts';
import { useReviewFileDialogs } from '../review-file/dialogs.ts';
import { useReviewProfile } from '../review-file/review-profile.ts';
import { type IntakeTask, useIntakeActivity } from './activity.ts';
import type { DroppedItems } from './files/dropped-items.ts';
import { useImporting } from './files/importing.ts';
import { addReplacing, replaceList, unlistedOf, withoutListed } from './files/listing.ts';
import { importScannedFolder } from './files/scanned-folder.ts';
import { unreadableRefusal } from './files/supported-formats.ts';
import { loadSettings } from './load-settings.ts';
import { useRouting } from './routes/routing.ts';

export const useIntake = defineStore('workbench-intake', () => {
  const documents = useDocuments();
  const session = useSession();
  const activity = useIntakeActivity();
  const importing = useImporting();
  const routing = useRouting();
  const scope = useEntityScope();
  const queue = useDetectionQueue();
  const panels = usePanels();
  const profiles = useProfilesStore();

  const settingsOpen = ref(false);

  const enterDesensitizationTask = () =>
    activity.run(async () => {
      if (!(await loadSettings())) return;
      documents.taskEntered = true;
      await useReviewFileDialogs().offerRecovery();
    });

  /**
   * The documents that an outside assistant asked for take the place of the list. False when one of them could not be
   * imported; then the list stays.
   */
  async function importForAiJob(jobId: string, files: readonly IncomingFile[]): Promise<boolean> {
    activity.abandon();
    let isComplete = false;
    await activity.run(async (task) => {
      const items = await importing.importFiles(files, task);
      isComplete = items.length === files.length && !task.signal.aborted;
      if (!isComplete) return releaseUnlisted(items);
      const isOwnList = documents.isNextReview(files.map(({ path }) => path));
      replaceList(items);
      // What the user has chosen for other documents was not agreed for these.
      if (!isOwnList) {
        scope.dropOwnChoice();
        useReuse().resetReuseState();
      }
      documents.aiJobId = jobId;
    });
    return isComplete;
  }

  async function appendToList(files: readonly IncomingFile[], task: IntakeTask): Promise<void> {
    addReplacing(await importing.importFiles(await unlistedOf(files), task));
  }

  const pickFiles = (mode: 'replace' | 'append') =>
    activity.run(async (task) => {
      const files = await selectFiles();
      if (mode === 'append') await appendToList(files, task);
      else replaceList(await importing.importFiles(files, task));
    });

  const pickFolder = () =>
    activity.run((task) => importScannedFolder(pelno().desensitization.selectFolder(), task));

  /** It brings its own documents, and so takes the place of the list. */
  async function openDroppedReviewFile(files: readonly File[]): Promise<void> {
    if (files.length > 1) return showToast('审查文件请单独拖入，不要与其他文件一起拖入', 'warning');
    const path = await localPathOf(files[0]);
    if (path) await useReviewFileDialogs().openRecentReviewFile(path);
    else showToast('无法取得审查文件的本地路径，请从“审查记录”中打开', 'error');
  }

  async function handleFileDrop(dropped: DroppedItems): Promise<void> {
    if (activity.busy) return showToast('正在处理中，暂不能调整文件', 'warning');
    if (dropped.kind === 'mixed') {
      return showToast('每次请只拖入一个文件夹，不要与其他文件或文件夹混合拖入', 'warning');
    }
    if (dropped.kind === 'files' && dropped.files.some(({ name }) => /\.qav$/i.test(name)))
      return openDroppedReviewFile(dropped.files);
    if (documents.reviewing) {
      if (dropped.kind === 'files') return addDocumentsToReview(dropped.files);
      return showToast('审查中不能加入文件夹，请打开文件夹后拖入其中的文件', 'warning');
    }
    await activity.run(async (task) => {
      if (!documents.taskEntered && !(await loadSettings())) return;
      documents.taskEntered = true;
      if (dropped.kind === 'files') {
        const files = await Promise.all(dropped.files.map(incomingFileOf));
        if (!documents.isLeftOver) return appendToList(files, task);
        return replaceList(await importing.importFiles(files, task));
      }
      const folderPath = await localPathOf(dropped.folder);
      if (!folderPath) return showToast('无法取得拖入文件夹的本地路径，请从资源管理器重新拖入', 'error');
      task.report('正在扫描所选文件夹，仅收集文件名、格式、大小和相对位置...');
      await importScannedFolder(pelno().desensitization.scanDroppedFolder({ folderPath }), task);
    });
  }

  function removeFile(item: BatchItem): void {
    if (documents.batchItems.length > 1) void session.removeDocuments([item]);
    else void session.resetRunState();
  }

  function clearFiles(): void {
    if (documents.folderBatch) showToast('已清除整个文件夹批次');
    void session.resetToHome();
  }

  function returnToTaskSelection(): void {
    void session.resetToHome();
    documents.taskEntered = false;
  }

  async function areSettingsFit(): Promise<boolean> {
    // The upload view can also be reached by leaving a review file, which has loaded none of them.
    if (!(await loadSettings())) return false;
    if (!profiles.inUse)
      showToast('暂时无法载入脱敏方案，请重新打开方案列表核对；本次尚未应用方案。', 'error');
    // The documents of an assistant's job may come with types of their own.
    const hasTypes = scope.tickedIds.length > 0 || documents.aiJobId !== null;
    if (hasTypes && useReuse().prepareStart()) return true;
    settingsOpen.value = true;
    if (!hasTypes) showToast('请选择至少一种实体类型再开始审查', 'warning');
    return false;
  }

  /** The user may have corrected documents while they were listed. False when a new version can't be read. */
  async function renewChanged(task: IntakeTask): Promise<boolean> {
    const files = (await changedSinceImport(documents.batchItems)).map(({ file }) => file);
    if (files.length === 0) return true;
    return addReplacing(await importing.importFiles(files, task)).length === files.length;
  }

  const startDesensitizationInline = () =>
    activity.run(async (task) => {
      // The review file takes the place of the list as soon as it is read.
      if (useReviewFileDialogs().busy) return showToast('正在打开审查文件，请稍候', 'info');
      if (!(await renewChanged(task))) return;
      const items = documents.batchItems;
      if (items.length === 0 || documents.reviewing || !(await areSettingsFit()) || task.signal.aborted)
        return;
      if (!(await routing.detectRoutesForItems(items, task))) return;
      if (!documents.isBatch && items[0].detectError) {
        importing.refusal = unreadableRefusal(`${items[0].file.name}：${items[0].detectError}`);
        return;
      }
      // An assistant has said of what type its documents are, or leaves it to the application.
      const confirmed = documents.aiJobId
        ? items
        : await routing.ask({ items, asTable: documents.isBatch }, removeFile);
      if (!confirmed) return;
      profiles.ofReview = profiles.inUse;
      documents.reviewing = true;
      void queue.enqueue(confirmed);
    });

  /** The new documents join the list only once their types are confirmed, so that a cancel leaves no trace. */
  const addDocumentsToReview = (dropped?: readonly File[]) =>
    activity.run(async (task) => {
      const picked = dropped ? await Promise.all(dropped.map(incomingFileOf)) : await selectFiles();
      const imported = await importing.importFiles(await unlistedOf(picked), task);
      const items = await withoutListed(imported);
      if (items.length > 0 && (await routing.detectRoutesForItems(items, task))) {
        const confirmed = await routing.ask({ items, asTable: true }, () => {});
        if (confirmed) void queue.enqueue(addReplacing(confirmed));
      }
      await releaseUnlisted(imported);
    });

  onScopeDispose(
    panels.onProfileChosen(async (id) => {
      const isTaken = documents.reviewing
        ? await useReviewProfile().switchReviewProfile(id)
        : await scope.switchProfile(id);
      if (isTaken) panels.close();
    }).off,
  );
  session.onHome(() => {
    settingsOpen.value = false;
  });

  return {
    busy: computed(() => activity.busy),
    settingsOpen,
    loadSettings,
    enterDesensitizationTask,
    returnToTaskSelection,
    pickFiles,
    pickFolder,
    handleFileDrop,
    importForAiJob,
    areSettingsFit,
    removeFile,
    clearFiles,
    startDesensitizationInline,
    addDocumentsToReview,
  };
});
