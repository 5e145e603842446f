import { computed, onScopeDispose, ref, shallowRef } from 'vue';
import type { PasswordRecoveryRequest } from '#bridge/contract/password-recovery.ts';
import { messageOf } from '#shared/errors.ts';
import type { OperatorAnswer, OperatorStatus, RecoveryOperator } from './operator-host.ts';

/** The host locks the key by itself after a while. */
const REFRESH_MS = 30_000;
const MIN_PASSWORD_LENGTH = 12;

export function localTime(text: string): string {
  const time = new Date(text);
  return Number.isNaN(time.getTime()) ? text : time.toLocaleString('zh-CN', { hourCycle: 'h23' });
}

export function useSigningConsole(host: RecoveryOperator) {
  const status = shallowRef<OperatorStatus | null>(null);
  const message = shallowRef<{ kind: 'info' | 'success' | 'error'; text: string } | null>(null);
  const password = ref('');
  const repeated = ref('');
  const request = shallowRef<PasswordRecoveryRequest | null>(null);
  const isConfirmed = ref(false);
  const issued = shallowRef<{ filePath: string; expiresAt: string } | null>(null);
  const isBusy = ref(false);

  function say(kind: 'info' | 'success' | 'error', text: string): void {
    message.value = { kind, text };
  }

  /** A confirmation holds for one request only. */
  function load(next: PasswordRecoveryRequest | null): void {
    request.value = next;
    isConfirmed.value = false;
    issued.value = null;
  }

  function takePassword(): string {
    const text = password.value;
    password.value = '';
    repeated.value = '';
    return text;
  }

  async function refresh(): Promise<void> {
    try {
      status.value = await host.status();
      if (!status.value.unlocked) load(null);
    } catch (error) {
      say('error', messageOf(error, '无法读取签名密钥状态'));
    }
  }

  async function act<Result>(
    fallback: string,
    call: () => Promise<OperatorAnswer<Result>>,
    onSuccess?: (result: Result) => unknown,
  ): Promise<void> {
    if (isBusy.value) return;
    message.value = null;
    isBusy.value = true;
    try {
      const answer = await call();
      if (answer.success) await onSuccess?.(answer);
      else if (!answer.canceled) say('error', answer.error || fallback);
    } catch (error) {
      say('error', messageOf(error, fallback));
    } finally {
      isBusy.value = false;
    }
  }

  async function installKey(operation: 'setup' | 'restoreBackup', fallback: string, done: string) {
    if (password.value !== repeated.value) return say('error', '两次输入的专用密码不一致');
    if (operation === 'restoreBackup' && password.value.length < MIN_PASSWORD_LENGTH) {
      return say('error', '请先在上方输入备份原来使用的至少 12 位专用密码');
    }
    await act(
      fallback,
      () => host[operation](password.value),
      () => {
        takePassword();
        say('success', done);
        return refresh();
      },
    );
  }

  async function issue(): Promise<void> {
    const loaded = request.value;
    if (!loaded || !isConfirmed.value) return;
    await act(
      '恢复文件签发失败',
      () => host.signRequest(loaded, { boundEmailControlVerified: isConfirmed.value }),
      (result) => {
        issued.value = result;
        say('success', '恢复文件已签发，请发送到申请人登记的邮箱');
      },
    );
  }

  const succeeded = () => ({ success: true }) as const;

  void refresh();
  const timer = setInterval(refresh, REFRESH_MS);
  onScopeDispose(() => clearInterval(timer));

  return {
    status,
    message,
    password,
    repeated,
    request,
    isConfirmed,
    issued,
    isBusy,
    canIssue: computed(() => request.value !== null && isConfirmed.value && !isBusy.value),
    badge: computed(() => {
      if (!status.value) return '';
      if (!status.value.configured) return '尚未初始化';
      return status.value.unlocked ? `已解锁 · ${status.value.keyId}` : '已锁定';
    }),
    issue,
    setup: () => installKey('setup', '建立签名密钥失败', '签名密钥已在本机安全建立，请妥善保管专用密码'),
    restoreBackup: () =>
      installKey('restoreBackup', '恢复签名密钥备份失败', '签名密钥已恢复并重新绑定当前 Windows 账户'),
    unlock: () => act('解锁失败', () => host.unlock(takePassword()), refresh),
    lock: () =>
      act(
        '锁定失败',
        () => host.lock().then(succeeded),
        () => {
          load(null);
          return refresh();
        },
      ),
    importRequest: () =>
      act(
        '导入恢复申请失败',
        () => host.importRequest(),
        (result) => {
          load(result.request);
          say('info', '恢复申请格式与有效期检查通过');
        },
      ),
    showResult: () =>
      act('无法显示恢复文件', async () => {
        if (issued.value) await host.showFile(issued.value.filePath);
        return succeeded();
      }),
    exportPublicKey: () =>
      act(
        '导出公钥失败',
        () => host.exportPublicKey(),
        ({ filePath }) => say('success', `公钥配置已导出：${filePath}`),
      ),
    exportBackup: () =>
      act(
        '导出密钥备份失败',
        () => host.exportBackup(),
        ({ filePath }) => say('success', `加密密钥备份已导出：${filePath}。请与专用密码分开保管。`),
      ),
  };
}
