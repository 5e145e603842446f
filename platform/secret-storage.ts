// Windows protects the bytes itself. macOS and Linux keep a random key for us in the user's keyring, and the bytes
// are encrypted with that. Only where there is no keyring at all does the key lie in a file. No key is ever replaced
// or removed, and each is tried when bytes are opened, so a keyring may come and go.
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { codeOf } from '#shared/errors.ts';
import { environment } from './environment.ts';
import { type KeyringContent, systemKeyring } from './host/keyring.ts';
import { powerShell, runCommand } from './host/system-command.ts';
import { getPath } from './settings.ts';
import { getTestControl } from './test-control.ts';
import type { SecretStorage } from './types.ts';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

const WINDOWS_PROTECT = `Add-Type -AssemblyName System.Security
$bytes = [Convert]::FromBase64String($request.data)
$scope = [Security.Cryptography.DataProtectionScope]::CurrentUser
$result = if ($request.isProtect) { [Security.Cryptography.ProtectedData]::Protect($bytes, $null, $scope) }
  else { [Security.Cryptography.ProtectedData]::Unprotect($bytes, $null, $scope) }
[Convert]::ToBase64String($result)`;

export function createSecretStorage(): SecretStorage {
  return process.platform === 'win32' && !getTestControl() ? WINDOWS_STORAGE : createKeyedStorage();
}

const WINDOWS_STORAGE: SecretStorage = {
  isAvailable: async () => true,
  encrypt: (text) => protectOnWindows(Buffer.from(text), true),
  decrypt: async (bytes) => (await protectOnWindows(bytes, false)).toString(),
  lacksKeyring: async () => false,
  hasKeyFile: async () => false,
};

async function protectOnWindows(bytes: Uint8Array, isProtect: boolean): Promise<Buffer> {
  const data = Buffer.from(bytes).toString('base64');
  const { output, exitCode } = await runCommand(powerShell(WINDOWS_PROTECT, { data, isProtect }));
  if (exitCode !== 0) throw new Error('The system has refused to protect or open the data.');
  return Buffer.from(output.trim(), 'base64');
}

function createKeyedStorage(): SecretStorage {
  const keyring = systemKeyring();
  // A test that steers the application must not touch the keyring of whoever runs it.
  const isSteered = getTestControl() !== undefined;
  const keyFile = isSteered ? join(getPath('userData'), 'test-secret.key') : keyFilePath();
  let reading: Promise<KeyringContent> | undefined;

  /** Only keys are remembered: the user may unlock the keyring and try again. */
  async function readKeyring(): Promise<KeyringContent> {
    if (isSteered) return 'absent';
    reading ??= keyring.read().catch(() => 'closed' as const);
    const content = await reading;
    if (!Array.isArray(content) || content.length === 0) reading = undefined;
    return content;
  }

  async function keyForWriting(): Promise<Buffer> {
    let content = await readKeyring();
    if (content === 'absent') return readKeyFile(keyFile) ?? createKeyFile(keyFile);
    if (content !== 'closed' && content.length === 0) {
      await keyring.add(randomBytes(KEY_BYTES).toString('hex'));
      content = await readKeyring();
    }
    const [key] = keysIn(content);
    if (!key) throw new Error('The keyring is locked or keeps no key.');
    return key;
  }

  return {
    async isAvailable() {
      // What was encrypted with the file's key opens whatever the state of a keyring that came later.
      if (existsSync(keyFile) || (await readKeyring()) === 'absent') return true;
      // An empty keyring shows that it is locked only when something is to go in.
      return keyForWriting().then(
        () => true,
        () => false,
      );
    },

    async encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, await keyForWriting(), nonce);
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([nonce, cipher.getAuthTag(), content]);
    },

    async decrypt(bytes) {
      const fileKey = readKeyFile(keyFile);
      const text =
        openWithAny(fileKey ? [fileKey] : [], bytes) ?? openWithAny(keysIn(await readKeyring()), bytes);
      if (text === undefined) throw new Error('No key of this user opens the data.');
      return text;
    },

    lacksKeyring: async () => isSteered || keyring.isAbsent(),
    hasKeyFile: async () => existsSync(keyFile),
  };
}

function keysIn(content: KeyringContent): Buffer[] {
  if (!Array.isArray(content)) return [];
  return content.map((secret) => Buffer.from(secret, 'hex')).filter((key) => key.length === KEY_BYTES);
}

function openWithAny(keys: Buffer[], bytes: Uint8Array): string | undefined {
  for (const key of keys) {
    try {
      const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES), {
        authTagLength: TAG_BYTES,
      });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      const content = decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([content, decipher.final()]).toString();
    } catch {
      // Encrypted with another key, or changed.
    }
  }
  return undefined;
}

/** Outside the user-data folder, so that a copy of that folder doesn't carry its own key. */
function keyFilePath(): string {
  return join(environment.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'morvek-tavrin', 'secret.key');
}

function readKeyFile(path: string): Buffer | undefined {
  return existsSync(path) ? readFileSync(path) : undefined;
}

/** It appears whole, and never in place of one that another process has just made. */
function createKeyFile(path: string): Buffer {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const draft = `${path}.${randomUUID()}`;
  try {
    writeFileSync(draft, randomBytes(KEY_BYTES), { flag: 'wx', mode: 0o600, flush: true });
    linkSync(draft, path);
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
  } finally {
    rmSync(draft, { force: true });
  }
  return readFileSync(path);
}
