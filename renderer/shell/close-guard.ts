import { useEventListener } from '@vueuse/core';
import { computed, ref, shallowRef } from 'vue';
import type { CloseRequest, CloseResolution } from '#bridge/contract/window.ts';
import { saveFailureText } from './workspace/save-failure.ts';

/** What the guard needs of the open review file. */
export interface GuardedWorkspace {
  readonly isDirty: boolean;
  /** Something would be missed: what the user has not touched, and is soon found again, is closed without a question. */
  readonly needsSaving: boolean;
  /** What would be missed. */
  readonly unsavedText: string;
  readonly lastError: { code: string } | null;
  save(): Promise<boolean>;
  discardCurrentRecovery(): Promise<boolean>;
}

/** Detail of the page event "workspace:prepare-close". */
export interface PrepareCloseDetail {
  /** Takes the promise that resolves once the listener has brought the review file up to date. */
  setCompletion(completion: Promise<unknown>): void;
  /** Says what closing would break off, for as long as it would; the user is then asked even when everything is saved. */
  setWarning(warning: () => string): void;
}

/** For as long as its scope lives. No warning: an empty text. */
export function warnBeforeClose(warning: () => string): void {
  useEventListener(window, 'workspace:prepare-close', (event) => {
    if (warning()) (event as CustomEvent<PrepareCloseDetail>).detail.setWarning(warning);
  });
}

const noWarning = () => '';

type ExitAction = 'save' | 'discard';

const ERROR_TEXTS: Record<string, string> = {
  KEY_HIERARCHY_NOT_CONFIGURED: '请先设置或验证加密密码；审查文件尚未保存，软件没有退出。',
  KEY_HIERARCHY_LOCKED: '请先设置或验证加密密码；审查文件尚未保存，软件没有退出。',
  WORKSPACE_SAVE_UNCONFIRMED: '保存结果尚未确认，软件没有退出。请先核对审查文件，勿立即重复保存。',
  WORKSPACE_SAVE_PROJECT_CHANGED: '原审查文件已保存，但当前页面已切换；软件没有退出，请核对当前审查。',
};
const OTHER_ERROR_TEXTS: Record<ExitAction, string> = {
  save: '审查进度尚未确认保存，软件没有退出。请检查保存位置后再试。',
  discard: '临时审查记录清理结果尚未确认，软件没有退出。请返回审查页面核对。',
};
const SAVED_BUT_NOT_DISCARDED =
  '正式审查文件已保存，但临时记录清理结果尚未确认，软件没有退出。请返回审查页面核对。';
const UNEXPECTED = '退出处理结果尚未确认，软件没有退出。请检查审查文件和当前页面后再决定是否重试。';

/**
 * The page's half of closing the window: the back end asks, and waits for the answer. Every road ends in an
 * answer, since a window whose request stays open can no longer be closed.
 */
export function createCloseGuard(
  resolveClose: (resolution: CloseResolution) => Promise<unknown>,
  /** The open review file; without one nothing can be lost. */
  openWorkspace: () => GuardedWorkspace | null,
) {
  const isShown = ref(false);
  const isBusy = ref(false);
  const errorText = ref('');
  const warning = shallowRef(noWarning);
  /** What was to be broken off may end while the question stands. */
  const warningText = computed(() => warning.value());
  const needsSaving = computed(() => openWorkspace()?.needsSaving ?? false);
  let pendingRequestId = '';

  async function onBeforeClose({ requestId }: CloseRequest): Promise<void> {
    pendingRequestId = requestId;
    warning.value = await prepareClose();
    errorText.value = '';
    isBusy.value = false;
    if (needsSaving.value || warningText.value) isShown.value = true;
    else await close();
  }

  /** Without anything to save. The next start must not offer to recover it either. */
  async function close(): Promise<void> {
    if (openWorkspace()?.isDirty) await discardRecovery(openWorkspace());
    allow();
  }

  const allow = () => settle('allow');
  const cancel = () => settle('cancel');

  function settle(decision: 'allow' | 'cancel'): void {
    answer({ decision });
    isShown.value = false;
    pendingRequestId = '';
  }

  // The request stays pending, so that the dialog goes on showing why the application is still open.
  function fail(code: string, message: string): void {
    errorText.value = message;
    isShown.value = true;
    answer({ decision: 'failed', error: { code, message } });
  }

  function answer(resolution: Omit<CloseResolution, 'requestId'>): void {
    if (!pendingRequestId) return;
    resolveClose({ requestId: pendingRequestId, ...resolution }).catch((error) => console.warn(error));
  }

  const lastErrorCode = () => openWorkspace()?.lastError?.code;

  function errorTextFor(action: ExitAction): string {
    const failure = action === 'save' && saveFailureText(lastErrorCode());
    if (failure) return `${failure}软件没有退出。`;
    return ERROR_TEXTS[lastErrorCode() ?? ''] ?? OTHER_ERROR_TEXTS[action];
  }

  async function discardAndExit(): Promise<void> {
    await runExit(async () => {
      if (await discardRecovery(openWorkspace())) allow();
      else fail(lastErrorCode() ?? 'WORKSPACE_RECOVERY_DISCARD_FAILED', errorTextFor('discard'));
    });
  }

  async function saveAndExit(): Promise<void> {
    await runExit(async () => {
      // Saving may ask for a place and a password in dialogs of its own.
      isShown.value = false;
      try {
        // Findings go on arriving while the question stands.
        await prepareClose();
        const isSaved = (await openWorkspace()?.save()) ?? true;
        if (!isSaved) fail(lastErrorCode() ?? 'WORKSPACE_SAVE_FAILED', errorTextFor('save'));
        else if (await discardRecovery(openWorkspace())) allow();
        else fail(lastErrorCode() ?? 'WORKSPACE_RECOVERY_DISCARD_FAILED', SAVED_BUT_NOT_DISCARDED);
      } catch (error) {
        console.warn(error);
        fail('WORKSPACE_SAVE_FAILED', UNEXPECTED);
      }
    });
  }

  async function runExit(action: () => Promise<void>): Promise<void> {
    if (isBusy.value) return;
    isBusy.value = true;
    errorText.value = '';
    try {
      await action();
    } finally {
      isBusy.value = false;
    }
  }

  /** The back end has its "failed" already; the next close starts anew. */
  function backToApplication(): void {
    isShown.value = false;
    errorText.value = '';
    pendingRequestId = '';
  }

  return {
    isShown,
    isBusy,
    errorText,
    warningText,
    needsSaving,
    onBeforeClose,
    close,
    cancel,
    discardAndExit,
    saveAndExit,
    backToApplication,
  };
}

async function discardRecovery(workspace: GuardedWorkspace | null): Promise<boolean> {
  try {
    return (await workspace?.discardCurrentRecovery()) ?? true;
  } catch (error) {
    console.warn(error);
    return false;
  }
}

/** Lets the screens bring the review file up to date, and answers their warning. One that fails holds nothing up. */
async function prepareClose(): Promise<() => string> {
  let warning = noWarning;
  let completion: Promise<unknown> | undefined;
  const detail: PrepareCloseDetail = {
    setCompletion: (promise) => {
      completion = promise;
    },
    setWarning: (given) => {
      warning = given;
    },
  };
  window.dispatchEvent(new CustomEvent('workspace:prepare-close', { detail }));
  try {
    await completion;
  } catch (error) {
    console.warn(error);
  }
  return warning;
}
