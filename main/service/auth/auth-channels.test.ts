import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AuthRequests } from '#bridge/contract/auth.ts';
import { createTestKeys, TEST_PASSWORD, TEST_SECRETS } from '#tests/helpers/keys.ts';
import { registerAuthChannels } from './auth-channels.ts';
import { AuthService } from './auth-service.ts';
import { AuthSessions } from './auth-sessions.ts';

const handlers = vi.hoisted(() => new Map<string, (...args: unknown[]) => unknown>());
vi.mock('#main/base/channels.ts', () => ({ handle: handlers.set.bind(handlers) }));

const NEXT = 'next-密码';
const REFUSED = { success: false, error_type: 'AUTH_REQUIRED' };

async function ask(id: number, channel: keyof AuthRequests, request?: unknown) {
  return (await handlers.get(channel)!({ id }, request)) as Record<string, unknown>;
}

async function start({ legacy }: { legacy?: string } = {}) {
  const { keys, folder } = await createTestKeys({ password: legacy ? null : TEST_PASSWORD });
  const legacyFile = join(folder, 'restore_pwd.enc');
  if (legacy) writeFileSync(legacyFile, await TEST_SECRETS.encrypt(legacy));
  const secrets = { ...TEST_SECRETS, lacksKeyring: async () => false, hasKeyFile: async () => false };
  const auth = new AuthService(keys, secrets, legacyFile);
  const sessions = new AuthSessions();
  const migrateLegacy = vi.fn(() => Promise.reject(new Error('A table is damaged.')));
  registerAuthChannels({ auth, sessions, tables: { migrateLegacy } });
  return { auth, sessions, legacyFile, migrateLegacy };
}

test('a token serves its own page, once, for a quarter of an hour', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sessions = new AuthSessions();
  const [own, stolen, late] = [1, 1, 1].map((id) => sessions.issueAuthSessionToken(id));
  const spend = (id: number, token: unknown) => sessions.consumeAuthSessionToken(id, token);
  vi.advanceTimersByTime(899_000);
  expect([spend(1, own), spend(1, own)]).toEqual([true, false]);
  expect([spend(2, stolen), spend(1, stolen), spend(1, undefined)]).toEqual([false, false, false]);
  vi.advanceTimersByTime(2_000);
  expect(spend(1, late)).toBe(false);
});

test('a change of the password shuts out the other pages, also one that is proving the old one', async () => {
  const { sessions } = await start();
  const [{ authToken }] = await Promise.all([
    ask(2, 'auth:verify-password', TEST_PASSWORD),
    ask(1, 'auth:change-password', { currentPassword: TEST_PASSWORD, nextPassword: NEXT }),
    ask(3, 'auth:check-password', TEST_PASSWORD),
  ]);
  expect(authToken).toBeTypeOf('string');
  expect(sessions.consumeAuthSessionToken(2, authToken)).toBe(false);
  for (const id of [2, 3]) expect(await ask(id, 'auth:restore-session-token')).toEqual(REFUSED);
  expect(await ask(1, 'auth:restore-session-token')).toMatchObject({ success: true });
});

test('a lock holds against a proof under way, and the page has to prove the password anew', async () => {
  const { auth } = await start();
  const proof = ask(1, 'auth:check-password', TEST_PASSWORD);
  auth.lockAuth();
  await proof;
  expect(await ask(1, 'auth:restore-session-token')).toEqual(REFUSED);
  await ask(2, 'auth:check-password', TEST_PASSWORD);
  expect(await ask(1, 'auth:restore-session-token')).toEqual(REFUSED);
});

test('a legacy password gives way only to whoever knows it, and stays until a new one is set', async () => {
  const { auth, legacyFile, migrateLegacy } = await start({ legacy: '旧' });
  const migrate = (currentPassword: string, nextPassword: string) =>
    ask(1, 'auth:migrate-legacy-password', { currentPassword, nextPassword });
  await expect(auth.migrateAtStartup()).rejects.toMatchObject({ code: 'PASSWORD_WEAK' });
  expect(await ask(1, 'auth:has-password')).toMatchObject({ hasPassword: false, needsLegacyMigration: true });
  for (const channel of ['auth:set-password', 'auth:verify-password'] as const) {
    expect(await ask(1, channel, NEXT)).toMatchObject({ code: 'AUTH_LEGACY_MIGRATION_REQUIRED' });
  }
  expect(await ask(1, 'auth:check-password', '旧')).toEqual({ success: true });
  expect(await migrate('错', NEXT)).toMatchObject({ code: 'AUTH_INVALID_CREDENTIALS' });
  expect(await migrate('旧', '短')).toMatchObject({ code: 'PASSWORD_WEAK' });

  expect(await migrate('旧', NEXT)).toEqual({ success: true, authToken: expect.any(String) });
  expect(existsSync(legacyFile)).toBe(false);
  expect(migrateLegacy).toHaveBeenCalledOnce();
  expect(await ask(1, 'auth:check-password', NEXT)).toEqual({ success: true });
});

test('the start takes a legacy password over, and removes a file that a killed migration has left', async () => {
  const { auth, legacyFile } = await start({ legacy: TEST_PASSWORD });
  expect(await auth.migrateAtStartup()).toBe(true);
  writeFileSync(legacyFile, await TEST_SECRETS.encrypt(NEXT));
  expect(await auth.migrateAtStartup()).toBe(false);
  expect(existsSync(legacyFile)).toBe(false);
  expect(await ask(1, 'auth:check-password', TEST_PASSWORD)).toEqual({ success: true });
});
