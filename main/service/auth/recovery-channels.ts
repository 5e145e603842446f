import { join } from 'node:path';
import type { AuthFailure } from '#bridge/contract/auth.ts';
import { handle } from '#main/base/channels.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import type { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { readDeviceIdHash, readInstallationId } from '#main/storage/keys/recovery/device-identity.ts';
import { RecoverySteps } from '#main/storage/keys/recovery/recovery-steps.ts';
import { NoopRecoveryRedeemer, RecoveryTokenService } from '#main/storage/keys/recovery/token-service.ts';
import { app } from '#platform/app.ts';
import { showOpenDialog } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import { textOf } from '#shared/unknown-values.ts';
import { askSavePath } from '../save-path.ts';
import { failure } from './auth-channels.ts';
import type { AuthSessions } from './auth-sessions.ts';
import { readRecoveryKeys } from './recovery-keys.ts';

export async function registerPasswordRecoveryIpc(
  keys: KeyHierarchy,
  userData: string,
  sessions: AuthSessions,
): Promise<void> {
  const steps = await openSteps(keys, join(userData, 'auth'));
  // Two clicks must neither draw two requests nor use one token twice.
  const inTurn = oneAtATime();
  const answer = <Answer>(step: () => Promise<Answer>): Promise<Answer | AuthFailure> =>
    inTurn(step).catch(failure);

  handle('auth:create-recovery-request', () =>
    answer(async () => ({ success: true as const, ...(await steps.request()) })),
  );
  handle('auth:save-recovery-request', (page) =>
    answer(async () => {
      const filePath = await steps.save((requestId) => chooseRequestFile(page, requestId));
      return filePath
        ? ({ success: true, filePath } as const)
        : ({ success: false, canceled: true } as const);
    }),
  );
  handle('auth:import-recovery-file', (page) =>
    answer(async () => {
      const prepared = await steps.import(() => chooseRecoveryFile(page));
      if (!prepared) return { success: false, canceled: true, error: '用户取消' } as const;
      return { success: true as const, ...prepared };
    }),
  );
  handle('auth:complete-recovery', (_page, request) =>
    answer(async () => {
      await steps.complete(textOf(request?.nextPassword));
      // What was proved with the old password ends with it.
      sessions.clearAllSessionTokens();
      return { success: true } as const;
    }),
  );
  handle('auth:cancel-recovery', () => answer(() => steps.cancel().then(() => ({ success: true }) as const)));
}

async function openSteps(keys: KeyHierarchy, authFolder: string): Promise<RecoverySteps> {
  const RECOVERY_PUBLIC_KEYS = await readRecoveryKeys();
  const service = new RecoveryTokenService({
    keys,
    context: async () => ({
      installationId: await readInstallationId(authFolder),
      deviceIdHash: await readDeviceIdHash(),
      appVersion: app.version,
    }),
    publicKeys: RECOVERY_PUBLIC_KEYS,
    redeemer: new NoopRecoveryRedeemer(),
    now: Date.now,
  });
  return new RecoverySteps(service, join(authFolder, 'pending-recovery.v1.json'));
}

function chooseRequestFile(page: AppPage, requestId: string): Promise<string | undefined> {
  const extensions = ['mvrq'];
  const dialog = {
    title: '保存Tavrin密码恢复申请',
    defaultPath: join(app.getPath('documents'), `Tavrin密码恢复申请_${requestId.slice(0, 8)}.mvrq`),
    filters: [{ name: 'Morvek Recovery Request', extensions }],
    parent: page.window,
  };
  return askSavePath(dialog, extensions);
}

async function chooseRecoveryFile(page: AppPage): Promise<string | undefined> {
  const { filePaths } = await showOpenDialog({
    title: '导入官方 Morvek 恢复文件',
    filters: [{ name: 'Morvek Recovery', extensions: ['mvr'] }],
    parent: page.window,
  });
  return filePaths[0];
}
