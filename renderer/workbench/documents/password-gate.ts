import { defineStore } from 'pinia';
import { ref } from 'vue';
import { mayStore, readAuthStatus } from '#renderer/shell/workspace/password-gate.ts';
import { showToast } from './notices.ts';

/** The one question for the encryption password; callers that ask at the same time share it. */
export const usePasswordGate = defineStore('workbench-password-gate', () => {
  const open = ref(false);
  let answerCaller: ((isProved: boolean) => void) | null = null;
  let pending: Promise<boolean> | null = null;

  const readState = () => readAuthStatus().catch(() => null);

  async function check(): Promise<boolean> {
    const state = await readState();
    if (!state) {
      showToast('暂时无法读取加密密码状态，请稍后重试；这不代表密码错误。', 'error');
      return false;
    }
    if (state.hasPassword && state.unlocked) return true;
    open.value = true;
    return new Promise((resolve) => {
      answerCaller = resolve;
    });
  }

  /** A password is set and has been entered, so that protected files can be read. */
  function ensureProtectionPassword(): Promise<boolean> {
    pending ??= check().finally(() => {
      pending = null;
    });
    return pending;
  }

  /** Enough for writing. */
  async function requireProtectionPassword(): Promise<boolean> {
    const state = await readState();
    if (state && mayStore(state)) return true;
    if (state && !(await ensureProtectionPassword())) return false;
    if (state && (await readState())?.hasPassword) return true;
    showToast('暂时无法确认加密密码设置，本次未导出；请稍后重试。', 'error');
    return false;
  }

  /** For what is stored and listed by itself, and needs no password to be set. False when the user doesn't enter it. */
  async function renewDeviceKey(): Promise<boolean> {
    return !(await readState())?.needsUnlock || ensureProtectionPassword();
  }

  function settle(isProved: boolean): void {
    open.value = false;
    answerCaller?.(isProved);
    answerCaller = null;
  }

  return { open, ensureProtectionPassword, requireProtectionPassword, renewDeviceKey, settle };
});
