import type { AuthFailure, HasPasswordAnswer, SessionTokenAnswer } from '#bridge/contract/auth.ts';
import { handle } from '#main/base/channels.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import type { AppPage } from '#platform/types.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { textOf } from '#shared/unknown-values.ts';
import { failureText } from '../failures/failure-answer.ts';
import type { AuthService } from './auth-service.ts';
import type { AuthSessions } from './auth-sessions.ts';
import { readRecoveryKeys } from './recovery-keys.ts';

export interface AuthServices {
  auth: AuthService;
  sessions: AuthSessions;
  tables: { migrateLegacy(): Promise<unknown> };
}

export function registerAuthChannels(services: AuthServices): void {
  const { auth, sessions, tables } = services;
  const admit = (page: AppPage) => {
    sessions.markWindowVerified(page.id);
    return { success: true } as const;
  };
  const admitWithToken = (page: AppPage) => ({
    ...admit(page),
    authToken: sessions.issueAuthSessionToken(page.id),
  });
  // The page is admitted before the tables' turn, so that a lock or a change in that time takes it back.
  const thenMigrateTables = async <Answer>(answer: Answer) => {
    // A table that stays as it was is tried again at the next proof.
    await tables.migrateLegacy().catch(() => undefined);
    return answer;
  };

  handle('auth:has-password', () => describePassword(auth));
  handle('auth:set-password', (page, password) =>
    auth.setPassword(textOf(password)).then(() => thenMigrateTables(admit(page)), failure),
  );
  handle('auth:verify-password', (page, password) =>
    auth.unlockAuth(textOf(password)).then(() => thenMigrateTables(admitWithToken(page)), failedProof),
  );
  handle('auth:check-password', (page, password) =>
    auth.unlockAuth(textOf(password)).then(() => admit(page), failedProof),
  );
  handle('auth:migrate-legacy-password', (page, request) =>
    auth
      .migrateLegacyPassword(textOf(request?.currentPassword), textOf(request?.nextPassword))
      .then(() => thenMigrateTables(admitWithToken(page)), failure),
  );
  handle('auth:change-password', (page, request) =>
    auth.changePassword(textOf(request?.currentPassword), textOf(request?.nextPassword)).then(() => {
      sessions.clearAllSessionTokens();
      return admit(page);
    }, failure),
  );
  handle('auth:lock', () => {
    auth.lockAuth();
    sessions.clearAllSessionTokens();
    return { success: true };
  });
  handle('auth:restore-session-token', (page) => restoreSessionToken(services, page));
}

async function describePassword(auth: AuthService): Promise<HasPasswordAnswer> {
  try {
    const status = await auth.getAuthStatus();
    return {
      ...status,
      hasPassword: status.configured,
      needsUnlock: await auth.needsUnlock(status),
      weakSecretStorage: await auth.hasWeakSecretStorage(status),
      dataFolder: getUserDataPath(),
      // Keys that can't be read reset nothing.
      isResettable: await readRecoveryKeys().then(
        ({ size }) => size > 0,
        () => false,
      ),
    };
  } catch (error) {
    return { hasPassword: false, error: failureText(error) };
  }
}

/** Spares the user the question after a reload. */
async function restoreSessionToken(
  { auth, sessions }: AuthServices,
  page: AppPage,
): Promise<SessionTokenAnswer> {
  const status = await auth.getAuthStatus().catch(() => undefined);
  if (status?.unlocked === false) sessions.revokeWindowSessionTokens(page.id);
  return status?.unlocked && sessions.isWindowVerified(page.id)
    ? { success: true, authToken: sessions.issueAuthSessionToken(page.id) }
    : { success: false, error_type: 'AUTH_REQUIRED' };
}

export function failure(error: unknown): AuthFailure {
  return { success: false, code: codeOf(error), error: failureText(error) };
}

function failedProof(error: unknown): AuthFailure {
  const code = codeOf(error);
  const text = code === 'AUTH_NOT_CONFIGURED' ? 'NEED_SET_PASSWORD' : messageOf(error, '密码错误');
  return { success: false, code, error: text };
}
