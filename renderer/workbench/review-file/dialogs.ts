// The ways to a stored review: the list of recent files, the offer of a recovery point, a path from the system.

import { until } from '@vueuse/core';
import { defineStore } from 'pinia';
import { computed, ref } from 'vue';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useRecentLooks } from '#renderer/shell/workspace/recent-looks.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { needsPassword as isForPassword } from '#shared/password-codes.ts';
import { useDocuments } from '../documents/documents.ts';
import { RECENT_UNREADABLE } from '../documents/failure-texts.ts';
import { showToast } from '../documents/notices.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { useLeaving } from './leaving.ts';
import { formatDateTime, recentWorkspaceDisplayName, workspaceErrorMessage } from './messages.ts';
import { useOpening } from './opening.ts';

export const useReviewFileDialogs = defineStore('workbench-review-file-dialogs', () => {
  const workspace = useWorkspaceStore();
  const documents = useDocuments();
  const opening = useOpening();
  const leaving = useLeaving();
  const passwordGate = usePasswordGate();
  const confirm = useConfirmStore();

  const shown = ref<'recent' | 'recovery' | null>(null);
  const error = ref('');
  const recentListLoading = ref(false);
  const selectedRecoveryId = ref<string | null>(null);
  const isOpening = ref(false);
  let pathToRetry: string | null = null;
  let recoveryOffer: Promise<void> | undefined;

  /** The documents of an assistant may come while the question stands: it waits until they have gone. */
  const isRecoveryOffered = computed(() => shown.value === 'recovery' && documents.batchItems.length === 0);
  const busy = computed(() => workspace.busy || isOpening.value);
  /** A file that comes from the system has no dialog that would say so. */
  const isOpeningUnseen = computed(
    () => isOpening.value && !shown.value && !documents.reviewing && !passwordGate.open && !confirm.active,
  );
  const needsPassword = computed(() => error.value !== '' && isForPassword(workspace.lastError?.code));

  useRecentLooks(() => shown.value === 'recent');

  async function openReviewFileDialog(): Promise<void> {
    recentListLoading.value = true;
    // Who declines can still choose a file.
    await passwordGate.renewDeviceKey();
    error.value = (await workspace.listRecent()) ? '' : RECENT_UNREADABLE;
    recentListLoading.value = false;
    pathToRetry = null;
    shown.value = 'recent';
  }

  async function exclusively(work: () => Promise<void>): Promise<void> {
    if (isOpening.value) return;
    isOpening.value = true;
    try {
      await work();
    } finally {
      isOpening.value = false;
    }
  }

  /**
   * What a crash has left of the review whose file was just read would soon be replaced by the new work on it. Answers
   * whether a review is there to be shown.
   */
  async function decidesOnRecovery(): Promise<boolean> {
    const file = workspace.snapshot;
    if (file?.projectId === workspace.activeRecoveryProjectId) return true;
    await workspace.listRecoveryPrompts();
    const left = workspace.recoveries.find(({ projectId }) => projectId === file?.projectId);
    if (!file || !left) return true;
    const answer = await confirm.open({
      title: '恢复上次未保存的修改？',
      description:
        '软件上次意外退出时，这份审查还有自动暂存的修改。打开已保存的版本会放弃并删除这些修改，无法找回。',
      details: [
        { label: '自动暂存时间', value: formatDateTime(left.updatedAt) },
        { label: '审查保存时间', value: formatDateTime(file.updatedAt) },
      ],
      confirmText: '恢复审查',
      extraText: '打开已保存的版本',
      extraVariant: 'danger',
      variant: 'warning',
      icon: 'warning',
    });
    if (answer === 'extra') {
      if (await workspace.discardRecovery(left.projectId)) return true;
      showToast(workspaceErrorMessage('discard'), 'error');
    }
    const ofFile = Object.values(workspace.sourceRefs).map(({ id }) => id);
    const isRecovered = answer === true && (await workspace.openRecovery(left.projectId));
    if (answer === true && !isRecovered)
      showToast(workspaceErrorMessage('recovery', workspace.lastError?.code), 'error');
    if (!isRecovered) workspace.clear();
    const inUse = new Set(Object.values(workspace.sourceRefs).map(({ id }) => id));
    const sourceIds = ofFile.filter((id) => !inUse.has(id));
    await pelno().desensitization.releaseSources({ sourceIds });
    return isRecovered;
  }

  /**
   * Shows the project that the store has just read, wherever it comes from. Answers why that can't be, and undefined when
   * the user has gone back.
   */
  async function showRead(): Promise<string | undefined> {
    return (await decidesOnRecovery()) ? opening.openReceivedWorkspace() : undefined;
  }

  const showReceived = () => exclusively(async () => void (await showRead()));

  const open = (read: () => Promise<boolean>, failure: string) =>
    exclusively(async () => {
      // Reading replaces the project in the store, so a review on screen is left first, with its question.
      if (documents.reviewing && !(await leaving.exitReview())) return;
      error.value = '';
      if (await read()) {
        const fault = await showRead();
        if (fault === undefined) return;
        error.value = fault;
        shown.value = error.value ? 'recent' : null;
      } else if (workspace.lastError) {
        const { lastError } = workspace;
        error.value = lastError.message || failure;
        await workspace.listRecent();
        workspace.lastError = lastError;
        shown.value = 'recent';
      }
    });

  function openRecentReviewFile(filePath: string): Promise<void> {
    pathToRetry = filePath;
    return open(() => workspace.openRecent(filePath), '打开最近审查失败');
  }

  function pickReviewFile(): Promise<void> {
    pathToRetry = null;
    return open(() => workspace.openDialog(), '打开审查文件失败');
  }

  async function retryOpenAfterPassword(): Promise<void> {
    if (!(await passwordGate.ensureProtectionPassword())) return;
    workspace.lastError = null;
    if (pathToRetry) await openRecentReviewFile(pathToRetry);
    else error.value = '加密密码已设置或验证，请重新选择 QAV 文件';
  }

  async function forgetRecent(filePath: string): Promise<void> {
    try {
      const answer = await pelno().workspace.forgetRecent({ filePath });
      if (answer.success) await workspace.listRecent();
      else showToast('未能移除这条最近记录，请重新打开列表核对后再试；原审查文件未被删除。', 'error');
    } catch {
      showToast('最近记录的移除结果尚未确认，请重新打开列表核对；原审查文件未被删除。', 'error');
    }
  }

  async function showRecoveries(): Promise<void> {
    await workspace.listRecoveryPrompts();
    selectedRecoveryId.value = workspace.recoveries[0]?.projectId ?? null;
    if (selectedRecoveryId.value !== null && !documents.reviewing) shown.value = 'recovery';
    else if (shown.value === 'recovery') shown.value = null;
  }

  /** Once in the page's life. */
  async function offerRecovery(): Promise<void> {
    if (workspace.isOpen) return;
    recoveryOffer ??= showRecoveries();
    await recoveryOffer;
  }

  /**
   * Takes the file that the user has opened from the system, if there is one. After a crash it may be older than what
   * can be recovered of the same review, so that question comes first.
   */
  async function openPathFromSystem(): Promise<void> {
    const path = await pelno().appRuntime.consumeOpenPath();
    await offerRecovery();
    if (!path) return;
    if (isRecoveryOffered.value) {
      await until(() => isRecoveryOffered.value || busy.value).toBe(false);
      if (documents.reviewing) {
        const name = path.split(/[\\/]/).at(-1);
        showToast(`已恢复自动暂存的审查，“${name}”没有另外打开。离开本次审查后可再次打开它。`, 'info');
        return;
      }
    }
    await openRecentReviewFile(path);
  }

  const discardRecovery = (projectId: string) =>
    exclusively(async () => {
      const record = workspace.recoveries.find((each) => each.projectId === projectId);
      const answer = await confirm.open({
        title: '放弃并删除这份恢复记录？',
        description: '其中尚未保存的审查修改将被删除，无法找回。',
        details: record && [
          { label: '审查记录', value: recentWorkspaceDisplayName(record) },
          { label: '自动暂存时间', value: formatDateTime(record.updatedAt) },
        ],
        confirmText: '放弃并删除',
        cancelText: '保留',
        variant: 'danger',
        icon: 'warning',
      });
      if (answer !== true) return;
      if (await workspace.discardRecovery(projectId)) await showRecoveries();
      else showToast(workspaceErrorMessage('discard'), 'error');
    });

  const restoreRecovery = (projectId: string) =>
    exclusively(async () => {
      if (await workspace.openRecovery(projectId)) {
        shown.value = null;
        await showRead();
      } else {
        showToast(workspaceErrorMessage('recovery', workspace.lastError?.code), 'error');
        await showRecoveries();
      }
    });

  return {
    shown,
    error,
    busy,
    isOpeningUnseen,
    needsPassword,
    recentListLoading,
    selectedRecoveryId,
    isRecoveryOffered,
    openReviewFileDialog,
    openRecentReviewFile,
    pickReviewFile,
    showReceived,
    retryOpenAfterPassword,
    forgetRecent,
    offerRecovery,
    openPathFromSystem,
    discardRecovery,
    restoreRecovery,
  };
});
