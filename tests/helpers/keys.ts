// A real key hierarchy in a folder that goes with the test, at the lowest cost that a password may have.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { KEY_FILE_NAME } from '#main/storage/keys/key-file.ts';
import {
  type DeviceSecrets,
  KeyHierarchy,
  type KeyHierarchyOptions,
} from '#main/storage/keys/key-hierarchy.ts';
import { createScryptParams } from '#main/storage/keys/key-wrapping.ts';

export const TEST_PASSWORD = 'test-密码';

/** Stands in for the system's secret storage. */
export const TEST_SECRETS: DeviceSecrets = {
  isAvailable: async () => true,
  encrypt: async (text) => Buffer.from(text).reverse(),
  decrypt: async (bytes) => Buffer.from(bytes).reverse().toString(),
};

export interface TestKeyOptions extends KeyHierarchyOptions {
  /** null: no password is set. */
  password?: string | null;
  secrets?: DeviceSecrets;
}

export async function createTestKeys({
  password = TEST_PASSWORD,
  secrets = TEST_SECRETS,
  ...options
}: TestKeyOptions = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'tavrin-keys-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  const keyFile = join(folder, 'auth', KEY_FILE_NAME);
  const keys = new KeyHierarchy(keyFile, secrets, {
    sessionTtlMs: null,
    kdfFactory: () => createScryptParams({ N: 2 ** 14 }),
    ...options,
  });
  if (password !== null) await keys.setup(password);
  return { keys, folder, keyFile, password: password ?? '' };
}
