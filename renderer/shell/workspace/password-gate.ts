import { CodedError } from '#shared/errors.ts';
import { pelno } from '../back-end.ts';
import type { Project } from './open-project.ts';

/** Resolves to true when the user has set or proved the encryption password. */
export type ProtectionPrompt = () => Promise<boolean>;

export type PasswordGate = ReturnType<typeof createPasswordGate>;

export async function readAuthStatus() {
  const status = await pelno().auth.hasPassword();
  // Without the key file, nothing is known of a password.
  if ('error' in status) throw new CodedError('KEY_HIERARCHY_INVALID', status.error);
  return status;
}

/** Writing needs a password to exist. It has to be entered only where this device's key doesn't open. */
export const mayStore = ({ hasPassword, needsUnlock }: Awaited<ReturnType<typeof readAuthStatus>>) =>
  hasPassword && !needsUnlock;

export function createPasswordGate({ attempt, lastError, lastSaveCanceled }: Project) {
  let prompt: ProtectionPrompt | null = null;

  function setProtectionPromptHandler(handler: ProtectionPrompt | null): void {
    prompt = handler;
  }

  const ensureFormalSavePassword = () =>
    attempt(async () => {
      if (mayStore(await readAuthStatus())) return true;
      if (!prompt) throw new CodedError('KEY_HIERARCHY_NOT_CONFIGURED', '请先设置加密密码，再保存审查文件');
      const isAccepted = await prompt();
      lastError.value = null;
      if (!isAccepted) {
        lastSaveCanceled.value = true;
        return false;
      }
      const { hasPassword, unlocked } = await readAuthStatus();
      if (hasPassword && unlocked) return true;
      throw new CodedError('KEY_HIERARCHY_NOT_CONFIGURED', '加密密码尚未设置完成，审查文件未保存');
    });

  const ensureProtectedDataUnlocked = () =>
    attempt(async () => {
      if (await prompt?.()) return true;
      throw new CodedError('KEY_HIERARCHY_LOCKED', '请先设置或输入加密密码');
    });

  return { setProtectionPromptHandler, ensureFormalSavePassword, ensureProtectedDataUnlocked };
}
