// Writes the review: as a recovery point by itself, and as a review file when the user asks.

import { useEventListener, useTimeoutFn } from '@vueuse/core';
import { defineStore } from 'pinia';
import { nextTick, onScopeDispose, ref, watch } from 'vue';
import type { DamagedDocument } from '#bridge/contract/workspace.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import type { PrepareCloseDetail } from '#renderer/shell/close-guard.ts';
import { useWorkspaceStore } from '#renderer/shell/workspace-store.ts';
import { keptReviewFile } from '#shared/aicollab/job-ids.ts';
import { needsPassword } from '#shared/password-codes.ts';
import { isBeingDetected } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { showFlowNotice, showToast } from '../documents/notices.ts';
import { usePasswordGate } from '../documents/password-gate.ts';
import { useSession } from '../documents/session.ts';
import { withinTime } from '../documents/within-time.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { useMappingSync } from '../unified/mapping-sync.ts';
import { takeOriginalsOfLost } from './damaged-documents.ts';
import { workspaceErrorMessage } from './messages.ts';
import { useSnapshot } from './snapshot.ts';

const QUIET_MS = 420;
const IDLE_LIMIT_MS = 5000;
const RECOVERY_DELAY_MS = 2000;
/** Of the time, for the points of what only recognition adds. */
const RECOGNITION_POINTS_SHARE = 1 / 10;
const RETRY_DELAYS_MS = [2000, 10_000];
const DISCARD_LIMIT_MS = 10_000;
/** Trying again changes nothing about these. */
const LASTING_FAILURE = /KEY_|_STALE|DATA_DISK_FULL|ENOSPC|EDQUOT|EACCES|EPERM/;

export const useSaving = defineStore('workbench-saving', () => {
  const workspace = useWorkspaceStore();
  const documents = useDocuments();
  const session = useSession();
  const snapshot = useSnapshot();
  const activeReview = useActiveReview();
  const project = useProjectModeStore();
  const mappingSync = useMappingSync();
  const passwordGate = usePasswordGate();

  /** Shown above the review while its work is kept nowhere. */
  const saveFailureNotice = ref('');
  let lastRecoverySavedAt = '';
  let retryCount = 0;
  /** The user has been asked for the password, and the next point is still to come. */
  let isPasswordAsked = false;
  let idleCallback = 0;
  /** Counts what has been called off. */
  let round = 0;
  let quietUntil = 0;
  const lastPoint = { ownRevision: 0, documents: documents.batchItems, begunAt: 0, tookMs: 0 };

  const recoveryDelay = ref(RECOVERY_DELAY_MS);
  const recoveryTimer = useTimeoutFn(() => void keepRecoveryPoint(), recoveryDelay, { immediate: false });
  const quietTimer = useTimeoutFn(
    () => {
      idleCallback ||= requestIdleCallback(() => void keepUp(), { timeout: IDLE_LIMIT_MS });
    },
    quietMs,
    { immediate: false },
  );

  /** A run over a large table adds findings all the time, and would find them again. What the user does is kept at once. */
  function quietMs(): number {
    const isRunAlone =
      documents.ownRevision === lastPoint.ownRevision && documents.batchItems === lastPoint.documents;
    if (!isRunAlone || !documents.batchItems.some(isBeingDetected)) return QUIET_MS;
    const dueAt = lastPoint.begunAt + lastPoint.tookMs / RECOGNITION_POINTS_SHARE;
    return Math.max(QUIET_MS, dueAt - performance.now());
  }

  /** A run may add findings without a pause: none of them puts off what is due already. */
  function noteChange(): void {
    const due = performance.now() + quietMs();
    if (quietTimer.isPending.value && quietUntil <= due) return;
    quietUntil = due;
    quietTimer.start();
  }

  async function keepUp(): Promise<void> {
    idleCallback = 0;
    const own = round;
    if ((await snapshot.buildActiveWorkspaceSnapshot()) && own === round) scheduleAutosave();
  }

  function scheduleAutosave(delay = RECOVERY_DELAY_MS): void {
    if (!workspace.isDirty || (recoveryTimer.isPending.value && recoveryDelay.value <= delay)) return;
    recoveryDelay.value = delay;
    recoveryTimer.start();
  }

  function cancelAutosave(): void {
    round++;
    quietTimer.stop();
    cancelIdleCallback(idleCallback);
    idleCallback = 0;
    recoveryTimer.stop();
  }

  /** With all in the review file no recovery point is missed. */
  function isAllInFile(): boolean {
    if (workspace.isDirty) return false;
    saveFailureNotice.value = '';
    return true;
  }

  /** True when the point was written, or there was nothing to write. */
  async function flushRecoveryPoint(): Promise<boolean> {
    cancelAutosave();
    const begunAt = performance.now();
    const { ownRevision, batchItems } = documents;
    Object.assign(lastPoint, { ownRevision, documents: batchItems, begunAt });
    if (!(await snapshot.buildActiveWorkspaceSnapshot()) || isAllInFile()) return true;
    const sessionId = session.id;
    const isSaved = await workspace.saveRecovery();
    if (sessionId !== session.id) return isSaved;
    if (isSaved) {
      lastPoint.tookMs = performance.now() - begunAt;
      lastRecoverySavedAt = new Date().toLocaleTimeString('zh-CN', { hourCycle: 'h23' });
      saveFailureNotice.value = '';
      retryCount = 0;
      isPasswordAsked = false;
      return true;
    }
    // A save takes the sources from under a point that is written at the same time.
    if (isAllInFile()) return true;
    const { code, message } = workspace.lastError ?? { code: '', message: '' };
    const isDataFolder = code.startsWith('DATA_');
    saveFailureNotice.value = [
      lastRecoverySavedAt
        ? `自动恢复暂不可用。上次成功保存恢复点：${lastRecoverySavedAt}。建议手动保存审查进度。`
        : '尚未建立自动恢复点，请手动保存审查进度。',
      isDataFolder && message,
    ]
      .filter(Boolean)
      .join('');
    if (retryCount < RETRY_DELAYS_MS.length && !LASTING_FAILURE.test(code))
      scheduleAutosave(RETRY_DELAYS_MS[retryCount++]);
    return false;
  }

  /** On a new computer, or with a locked keyring, nothing can be stored before the password is entered. */
  async function keepRecoveryPoint(): Promise<void> {
    const sessionId = session.id;
    if ((await flushRecoveryPoint()) || !needsPassword(workspace.lastError?.code) || isPasswordAsked) return;
    isPasswordAsked = true;
    if ((await passwordGate.renewDeviceKey()) && sessionId === session.id) await flushRecoveryPoint();
  }

  /** A file that lacks a document of the list, or shows pseudonyms of two states, is never written. */
  async function prepareWorkspaceSaveSnapshot(): Promise<boolean> {
    try {
      await activeReview.settled();
      await mappingSync.settleUnifiedMapping();
    } catch {
      showToast('统一假名同步未完成，尚未开始保存审查进度；请核对当前假名后再试。', 'error');
      return false;
    }
    if (!(await snapshot.buildActiveWorkspaceSnapshot())) {
      showFlowNotice('当前没有可保存的审查进度', 'warning');
      return false;
    }
    const kept = workspace.snapshot?.documents.length ?? 0;
    const listed = documents.batchItems.length;
    if (kept !== listed) showToast(`审查快照仅包含 ${kept}/${listed} 份文档，已取消保存以避免遗漏`, 'error');
    return kept === listed;
  }

  /** A document whose file was overwritten or has gone: the page may have its bytes, or the user its original. */
  async function findLostSources(): Promise<boolean> {
    const { code, details } = workspace.lastError ?? {};
    if (code !== 'WORKSPACE_SOURCE_UNREADABLE') return false;
    return (await workspace.saveRecovery()) || takeOriginalsOfLost(details as DamagedDocument[]);
  }

  async function saveReviewFile({ notifySuccess = true, saveAs = false } = {}): Promise<boolean> {
    if (!(await prepareWorkspaceSaveSnapshot())) return false;
    const write = () => (saveAs ? workspace.saveAs() : workspace.save());
    if ((await write()) || ((await findLostSources()) && (await write()))) {
      saveFailureNotice.value = '';
      if (notifySuccess) showFlowNotice('审查进度已保存');
      void workspace.listRecent();
      return true;
    }
    if (workspace.lastSaveCanceled) return false;
    const code = workspace.lastError?.code;
    const text = workspaceErrorMessage('save', code);
    showFlowNotice(text, 'error');
    // Without its key it can't be written to any other place either.
    saveFailureNotice.value =
      code === 'KEY_HIERARCHY_INVALID'
        ? text
        : '审查进度仍未保存，当前修改保留在本次窗口中。请另存到本机其他可写位置；仍失败时请保留当前窗口。';
    return false;
  }

  /**
   * After an automatic run, when nobody has been asked for a place. The file goes with its job, unless the user has worked
   * on it, and he is asked once he saves it himself. False when it could not be written.
   */
  async function saveWithJob(jobPath: string): Promise<boolean> {
    if (!(await snapshot.buildActiveWorkspaceSnapshot())) return false;
    const keptPath = keptReviewFile(jobPath);
    // What the user has a place for, he saves himself.
    if (workspace.filePath) return workspace.filePath !== keptPath || workspace.saveTo(keptPath);
    const path = workspace.isTouched ? keptPath : jobPath;
    // It takes the place of the file from which the sources are read.
    if (workspace.lastSavedRevision !== null) workspace.filePath = path;
    const isSaved = await workspace.saveTo(path);
    workspace.filePath = null;
    return isSaved;
  }

  async function discardRecoveryForExit(): Promise<boolean> {
    cancelAutosave();
    return (await withinTime(workspace.discardCurrentRecovery(), DISCARD_LIMIT_MS)) === true;
  }

  watch(
    // A choice for the whole project need not change a document. Its maps are changed in place.
    () => [documents.revision, project.isUnifiedMode, project.sharedMapping],
    noteChange,
  );

  session.onReset(() => {
    cancelAutosave();
    saveFailureNotice.value = '';
    lastRecoverySavedAt = '';
    retryCount = 0;
    isPasswordAsked = false;
    // Nor may it keep the documents that have gone.
    Object.assign(lastPoint, { documents: [], tookMs: 0 });
  });

  /** A pseudonym that is being typed counts only once its field is left. */
  function takeTypedText(): Promise<void> {
    const focused = document.activeElement;
    if (focused?.tagName === 'INPUT') (focused as HTMLInputElement).blur();
    return nextTick();
  }

  useEventListener(window, 'workspace:prepare-close', (event) =>
    (event as CustomEvent<PrepareCloseDetail>).detail.setCompletion(takeTypedText().then(flushRecoveryPoint)),
  );

  workspace.setProtectionPromptHandler(passwordGate.ensureProtectionPassword);
  workspace.setRecoverySourceProvider(
    (documentId) => documents.findItemById(documentId)?.originalBuffer ?? null,
  );
  onScopeDispose(() => {
    cancelAutosave();
    workspace.setProtectionPromptHandler(null);
    workspace.setRecoverySourceProvider(null);
  });

  return {
    saveFailureNotice,
    scheduleAutosave,
    takeTypedText,
    flushRecoveryPoint,
    saveReviewFile,
    saveWithJob,
    discardRecoveryForExit,
  };
});
