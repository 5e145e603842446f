import { onScopeDispose, ref } from 'vue';
import { pelno } from '../back-end.ts';
import { readAuthStatus } from '../workspace/password-gate.ts';
import { authErrorText, MIN_PASSWORD_LENGTH } from './auth-texts.ts';
import type { PasswordForm } from './password-form.ts';

export type AuthMode = 'verify-or-setup' | 'setup';
export type AuthOutcome = 'password' | 'password_set';
export type AuthPhase = 'loading' | 'password' | 'migrate-legacy' | 'recovery' | 'set-password' | 'success';

const SUCCESS_SHOWN_MS = 600;
const NOTHING_ASKED_MS = 100;

/** Sets, proves or upgrades the encryption password, whichever the back end's state calls for; `setup` proves nothing. */
export function useAuthFlow(
  form: PasswordForm,
  onSuccess: (outcome: AuthOutcome, authToken?: string) => void,
  mode: AuthMode = 'verify-or-setup',
) {
  const phase = ref<AuthPhase>('loading');
  const outcome = ref<AuthOutcome>('password');
  const hasWeakSecretStorage = ref(false);
  const dataFolder = ref('');
  const isResettable = ref(true);
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => {
    clearTimeout(timer);
    form.emptyFields();
  });

  function ask(next: 'password' | 'migrate-legacy' | 'set-password'): void {
    phase.value = next;
    form.focus(next === 'set-password' ? 'next' : 'current');
  }

  function succeed(kind: AuthOutcome, authToken?: string, delay = SUCCESS_SHOWN_MS): void {
    outcome.value = kind;
    phase.value = 'success';
    timer = setTimeout(() => onSuccess(kind, authToken), delay);
  }

  async function open(): Promise<void> {
    await form.run('暂时无法检查加密密码状态，请稍后重试；密码设置未改变', async () => {
      const status = await readAuthStatus();
      hasWeakSecretStorage.value = status.weakSecretStorage;
      dataFolder.value = status.dataFolder;
      isResettable.value = status.isResettable;
      if (status.needsLegacyMigration) ask('migrate-legacy');
      else if (!status.hasPassword) ask('set-password');
      else if (mode === 'setup') succeed('password_set', undefined, NOTHING_ASKED_MS);
      else ask('password');
    });
    if (form.error) ask('password');
  }

  async function verify(): Promise<void> {
    if (!form.current) return;
    await form.run('暂时无法完成密码验证，请稍后重试；这不代表密码错误', async () => {
      const answer = await pelno().auth.verifyPassword(form.current);
      if (answer.success) succeed('password', answer.authToken);
      else if (answer.error === 'NEED_SET_PASSWORD') ask('set-password');
      else form.askAgain('current', authErrorText('verify', answer.code));
    });
  }

  const setPassword = () =>
    form.run('暂时无法确认密码设置结果，请重新打开密码设置查看状态，勿立即重复设置', async () => {
      const password = form.next;
      if (password.length < MIN_PASSWORD_LENGTH) {
        form.error = '密码至少需要 4 位';
        return;
      }
      if (password !== form.confirmation) return form.askAgain('confirmation', '两次密码不一致');
      const answer = await pelno().auth.setPassword(password);
      if (!answer.success) form.error = authErrorText('set', answer.code);
      else if (mode === 'setup') succeed('password_set');
      else await proveNewPassword(password);
    });

  async function proveNewPassword(password: string): Promise<void> {
    const answer = await pelno()
      .auth.verifyPassword(password)
      .catch(() => null);
    if (answer?.success) return succeed('password_set', answer.authToken);
    phase.value = 'password';
    form.askAgain(
      'current',
      answer
        ? `密码已设置，但回填授权未取得。${authErrorText('verify', answer.code)}`
        : '密码已设置，但回填授权结果尚未确认。请重新打开此窗口验证密码。',
    );
  }

  async function migrate(): Promise<void> {
    if (!form.current || !form.isLongEnough) return;
    await form.run('暂时无法确认旧密码升级结果，请重新打开后检查状态，勿立即重复操作', async () => {
      if (form.next !== form.confirmation) return form.askAgain('confirmation', '两次新密码不一致');
      const answer = await pelno().auth.migrateLegacyPassword({
        currentPassword: form.current,
        nextPassword: form.next,
      });
      if (answer.success) succeed('password_set', answer.authToken);
      else form.askAgain('current', authErrorText('upgrade', answer.code));
    });
  }

  return {
    phase,
    outcome,
    hasWeakSecretStorage,
    dataFolder,
    isResettable,
    open,
    ask,
    verify,
    setPassword,
    migrate,
  };
}
