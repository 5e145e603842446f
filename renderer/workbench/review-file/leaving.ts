// Leaving a review: unsaved work is offered to be saved, and the user stays whenever that fails.

import { defineStore } from 'pinia';
import { ref } from 'vue';
import { type ConfirmRequest, useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { sleep } from '#shared/sleep.ts';
import { createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showFlowNotice, showToast } from '../documents/notices.ts';
import { useSession } from '../documents/session.ts';
import { workspaceErrorMessage } from './messages.ts';
import { useSaving } from './saving.ts';
import { useSnapshot } from './snapshot.ts';

const SUCCESS_SHOWN_MS = 900;

export const useLeaving = defineStore('workbench-leaving', () => {
  const workspace = useWorkspaceStore();
  const documents = useDocuments();
  const session = useSession();
  const snapshot = useSnapshot();
  const saving = useSaving();
  const confirm = useConfirmStore();

  const saveOverlayState = ref<'idle' | 'saving' | 'success'>('idle');
  let running: Promise<boolean> | null = null;
  /** What the user had done when the last save was over. */
  let savedRevision = 0;

  function questionTexts(isUnfinished: boolean): ConfirmRequest {
    const items = documents.batchItems;
    if (!documents.isBatch) {
      const details = [{ label: '文档名', value: items[0]?.file.name || '当前文档审查' }];
      if (isUnfinished)
        return {
          title: 'PDF 识别未完成，如何退出？',
          description:
            '选择“保存审查”会生成 QAV 审查文件，下次打开后从未完成页面继续；选择“取消审查”会放弃本次审查记录。',
          confirmText: '保存审查',
          extraText: '取消审查',
          details,
        };
      return {
        title: '保存审查进度再退出？',
        description: workspace.unsavedText,
        details,
      };
    }
    const details = [{ label: '批量任务', value: `${items.length}份文档` }];
    if (isUnfinished)
      return {
        title: '批量识别未完成，如何退出？',
        description: '保存后会记录已完成的识别进度和全部原始文档；下次打开时将从未完成部分继续。',
        details,
      };
    return {
      title: '保存批量审查进度再退出？',
      description: workspace.filePath
        ? '保存审查后又产生了新的修改。可以保存到现有审查文件后退出，也可以放弃本次修改。'
        : '当前批量审查尚未保存。可以保存为审查文件（.qav），方便下次继续审查。',
      details,
    };
  }

  async function hasUnsavedWork(): Promise<boolean> {
    return (await snapshot.buildActiveWorkspaceSnapshot()) && workspace.needsSaving;
  }

  async function saveBeforeExit(): Promise<boolean> {
    if (!(await workspace.ensureFormalSavePassword())) {
      if (!workspace.lastSaveCanceled)
        showFlowNotice(workspaceErrorMessage('password', workspace.lastError?.code), 'error');
      return false;
    }
    saveOverlayState.value = 'saving';
    const { ownRevision } = documents;
    try {
      if (!(await saving.saveReviewFile({ notifySuccess: false }))) return false;
    } catch {
      showFlowNotice('审查进度保存结果尚未确认，软件没有退出。请核对保存位置后再试。', 'error');
      return false;
    }
    // Findings that arrived meanwhile are found again when the file is opened; only the user's work must hold.
    const isDetecting = documents.batchItems.some(({ detectStatus }) => detectStatus !== 'ready');
    savedRevision = documents.ownRevision;
    if ((!isDetecting || savedRevision !== ownRevision) && (await hasUnsavedWork())) {
      saving.scheduleAutosave();
      showFlowNotice('保存期间出现了新的审查修改；已保存先前版本，请再次保存或返回审查', 'warning');
      return false;
    }
    saveOverlayState.value = 'success';
    return true;
  }

  /** Null when nothing would be lost. */
  async function questionBeforeExit(): Promise<ConfirmRequest | null> {
    const items = documents.batchItems;
    // A single document that was never shown holds no work.
    if (!documents.isBatch && !items.some(({ reviewDraft }) => reviewDraft)) return null;
    const isUnfinished = items.some((item) => item.detectStatus !== 'ready' && documents.isReadOn(item));
    if (!(await hasUnsavedWork()) && !isUnfinished) return null;
    return {
      confirmText: '保存并退出',
      cancelText: '返回审查',
      extraText: '不保存并退出',
      extraVariant: 'danger',
      variant: 'warning',
      icon: 'warning',
      ...questionTexts(isUnfinished),
    };
  }

  async function isAgreed(question: ConfirmRequest): Promise<boolean> {
    const answer = await confirm.open(question);
    if (answer === 'extra' || (answer && (await saveBeforeExit()))) return true;
    // Its recovery point may be gone by now.
    saving.scheduleAutosave();
    return false;
  }

  /** A single picked file stays ready for a new start. A saved one goes on from its review file instead. */
  function returnToIntake(): void {
    const [item] = documents.batchItems;
    const isKept = !documents.isBatch && workspace.lastSavedRevision === null && item?.file.path;
    // Its source is kept only if it is listed again before the call has ended.
    void session.resetToHome();
    if (!isKept) return;
    documents.leftItem = createBatchItem(item.file, item.fileKind);
    documents.add([documents.leftItem]);
  }

  async function leave(): Promise<boolean> {
    try {
      let question: ConfirmRequest | null;
      let successShown: Promise<void> | null;
      let isDiscarded: boolean;
      let revision: number;
      do {
        await saving.takeTypedText();
        revision = documents.ownRevision;
        question = await questionBeforeExit();
        if (question && !(await isAgreed(question))) return false;
        successShown = saveOverlayState.value === 'success' ? sleep(SUCCESS_SHOWN_MS) : null;
        isDiscarded = await saving.discardRecoveryForExit();
        await saving.takeTypedText();
        // The user has not been asked and may be at work: the exit need not be his own doing. What detection goes on
        // finding in a long document doesn't count, or he could not leave before its end.
      } while (!question && revision !== documents.ownRevision);
      if (successShown && savedRevision !== documents.ownRevision && (await hasUnsavedWork())) {
        saving.scheduleAutosave();
        showToast('保存后又产生新的审查修改，已留在当前页面；请再次保存', 'warning');
        return false;
      }
      if (!isDiscarded && documents.isBatch) {
        showToast(`${workspaceErrorMessage('discard')}尚未退出批量审查。`, 'error');
        return false;
      }
      if (!isDiscarded) showToast('恢复点清理未完成，已退出审查；不影响已保存的审查文件。', 'warning');
      returnToIntake();
      await successShown;
      return true;
    } finally {
      saveOverlayState.value = 'idle';
    }
  }

  /** True when the review has been left. Whatever comes from outside may ask for it at any time. */
  async function exitReview(): Promise<boolean> {
    if (session.isExporting) {
      showToast('正在导出，请在导出完成后再打开其他审查或任务', 'warning');
      return false;
    }
    running ??= leave().finally(() => {
      running = null;
    });
    return running;
  }

  return { saveOverlayState, exitReview };
});
