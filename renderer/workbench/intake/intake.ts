// What the user can do before a review, and to add documents to one.
import { defineStore } from 'pinia';
import { computed, onScopeDispose, ref } from 'vue';
import type { FolderScanAnswer } from '#bridge/contract/folders.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useRulesetsStore } from '#renderer/shell/rule-sets/rulesets-store.ts';
import { useEntityScope } from '../detection/entity-scope.ts';
import { followDeletions } from '../detection/project-deletions.ts';
import { useDetectionQueue } from '../detection/queue.ts';
import { useReuse } from '../detection/reuse/reuse.ts';
import { type BatchItem, batchItemIdOf, createBatchItem } from '../documents/batch-item.ts';
import { type FolderBatch, useDocuments } from '../documents/documents.ts';
import { showToast } from '../documents/notices.ts';
import { usePanels } from '../documents/panels.ts';
import { useSession } from '../documents/session.ts';
import {
  changedSinceImport,
  holdSameBytes,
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
import { folderQuestion, importablePart } from './files/folder-question.ts';
import { useImporting } from './files/importing.ts';
import { unreadableRefusal } from './files/supported-formats.ts';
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

  /** Without its rule set a blacklisted name would pass unseen, so only the user can say that work goes on without it. */
  async function loadSettings(): Promise<boolean> {
    const ruleSets = useRulesetsStore();
    await Promise.allSettled([ruleSets.refresh(), profiles.refresh().then(profiles.ensureSelected)]);
    const { unreadableName: name } = ruleSets;
    if (name === null) return true;
    const answer = await useConfirmStore().open({
      title: name ? `黑白名单“${name}”无法读取` : '无法确认正在使用的黑白名单',
      description:
        '文件可能已损坏，名单中的内容不会按名单脱敏。请打开黑白名单改选或重新导入；也可以停用名单后继续。',
      confirmText: '停用名单并继续',
      extraText: '打开黑白名单',
      cancelText: '取消',
      variant: 'warning',
      icon: 'warning',
    });
    if (answer === 'extra') panels.openDictionaryPanel();
    if (answer === true) await ruleSets.giveUpUnreadable();
    return answer === true;
  }

  const enterDesensitizationTask = () =>
    activity.run(async () => {
      if (!(await loadSettings())) return;
      documents.taskEntered = true;
      await useReviewFileDialogs().offerRecovery();
    });

  /** The former list goes only when there is something to put in its place. */
  function replaceList(items: readonly BatchItem[], folderBatch: FolderBatch | null = null): void {
    if (items.length === 0) return;
    void session.resetRunState();
    documents.add(items);
    documents.folderBatch = folderBatch;
  }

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
      const isOwnList = files.every(({ path }) =>
        documents.batchItems.some(({ file }) => file.path === path),
      );
      replaceList(items);
      // What the user has chosen for other documents was not agreed for these.
      if (!isOwnList) scope.dropOwnChoice();
      documents.aiJobId = jobId;
    });
    return isComplete;
  }

  const sayThatAllAreListed = () => showToast('所选材料已经在当前审查中', 'info');

  const listedAs = (file: IncomingFile): BatchItem | null =>
    documents.batchItems.find(({ file: { path } }) => path && path === file.path) ??
    documents.findItemById(batchItemIdOf(file));

  /** Those that the list lacks, and new versions that are to take the place of what is listed. */
  async function unlistedOf(files: readonly IncomingFile[]): Promise<IncomingFile[]> {
    const changed = await changedSinceImport(files.flatMap((file) => listedAs(file) ?? []));
    const answer =
      changed.length > 0 &&
      (await useConfirmStore().open({
        title: '文档已有新版本',
        description:
          '以下文档在加入后已被修改。要用新版本替换当前的旧版本吗？替换后将重新识别，旧版本的审查结果不再保留。',
        details: changed.map(({ file }) => ({ label: '文档', value: file.name })),
        confirmText: '用新版本替换',
        cancelText: '保留旧版本',
        icon: 'warning',
        variant: 'warning',
      }));
    const unlisted = files.filter((file) => {
      const listed = listedAs(file);
      return !listed || (answer === true && changed.includes(listed));
    });
    if (files.length > 0 && unlisted.length === 0 && changed.length === 0) sayThatAllAreListed();
    return unlisted;
  }

  /** What is listed under the path of a new document is its old version, and gives it its place in the list. */
  function addReplacing(items: readonly BatchItem[]): BatchItem[] {
    const listed = documents.batchItems;
    const successors = new Map<BatchItem, BatchItem>();
    const fresh = items.map((item) => {
      const old = listedAs(item.file);
      if (!old) return item;
      const { relativePath } = old.file;
      const renewed = createBatchItem({ ...item.file, relativePath }, item.fileKind, crypto.randomUUID());
      const { selectedRouteKey, systemRouteKey, systemRouteConfidence } = item;
      successors.set(old, renewed);
      return Object.assign(renewed, { selectedRouteKey, systemRouteKey, systemRouteConfidence });
    });
    const added = documents.add(fresh);
    followDeletions(added);
    if (successors.size === 0) return added;
    void session.removeDocuments([...successors.keys()]);
    const inPlace = listed.map((item) => successors.get(item) ?? item);
    documents.batchItems = [...new Set([...inPlace, ...documents.batchItems])];
    return added;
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

  async function importScannedFolder(
    scan: Promise<FolderScanAnswer | { canceled: true }>,
    task: IntakeTask,
  ): Promise<void> {
    const answer = await scan.catch(() => null);
    task.report('');
    if (task.signal.aborted || answer?.canceled) return;
    if (!answer || 'error' in answer) return showToast('文件夹扫描失败，请检查目录权限后重试', 'error');
    const folder = importablePart(answer);
    const leaving = documents.isLeftOver ? [] : documents.batchItems.map(({ file }) => file.name);
    if ((await useConfirmStore().open(folderQuestion(folder, leaving))) !== true) return;
    const { sessionId: scanSessionId, scannedAt } = answer;
    const files = folder.files.map(({ ext, relativeDirectory: _, ...file }) => ({ ...file, type: ext }));
    const items = await importing.importFiles(files, task, scanSessionId);
    const imported = new Set(items.map(({ file }) => file.relativePath));
    // The list of the export accounts for every file of the folder.
    const failed = files
      .filter(({ relativePath }) => !imported.has(relativePath))
      .map(({ relativePath, type }) => ({
        relativePath,
        extension: type,
        reasonCode: 'unreadable',
        reasonText: '导入失败',
      }));
    const skippedItems = [...folder.skipped, ...failed];
    replaceList(items, { scanSessionId, scannedAt, sourceRootName: folder.sourceRootName, skippedItems });
  }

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

  /** Those that a document from a review file has the name of: its path and size are known no more. */
  function namesakesOf({ file }: BatchItem): BatchItem[] {
    const name = file.name.toLowerCase();
    return documents.batchItems.filter(
      ({ file: listed }) => !listed.path && listed.name.toLowerCase() === name,
    );
  }

  async function isInReview(item: BatchItem): Promise<boolean> {
    for (const listed of namesakesOf(item))
      if (await holdSameBytes(item.file.sourceRef, listed.file.sourceRef)) return true;
    return false;
  }

  /** A document that was added twice would be reviewed and exported twice, and the two could not be told apart. */
  async function withoutListed(items: readonly BatchItem[]): Promise<BatchItem[]> {
    const fresh: BatchItem[] = [];
    for (const item of items) if (!(await isInReview(item))) fresh.push(item);
    if (items.length > 0 && fresh.length === 0) sayThatAllAreListed();
    const doubtful = fresh.filter((item) => namesakesOf(item).length > 0);
    if (doubtful.length === 0) return fresh;
    const answer = await useConfirmStore().open({
      title: '当前审查中已有同名文档',
      description:
        '所选材料与审查中的同名文档内容不一致，可能是修改后的版本，也可能是经过格式转换或解锁的同一份文档。要作为另一份文档加入吗？',
      confirmText: '仍要加入',
      cancelText: '不加入',
      icon: 'warning',
      details: doubtful.map(({ file }) => ({ label: '文档', value: file.name })),
    });
    return answer === true ? fresh : fresh.filter((item) => !doubtful.includes(item));
  }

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
    removeFile,
    clearFiles,
    startDesensitizationInline,
    addDocumentsToReview,
  };
});
