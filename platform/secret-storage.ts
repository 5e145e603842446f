// Windows protects the bytes itself. macOS and Linux keep one random key for us in the user's keyring, and the
// bytes are encrypted with that.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isInstalled, powerShell, runCommand, type SystemCommand } from './host/system-command.ts';
import { getPath } from './settings.ts';
import { getTestControl } from './test-control.ts';
import type { SecretStorage } from './types.ts';

const NAME = 'morvek-tavrin';
const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const MAC_NOT_FOUND = 44;

const WINDOWS_PROTECT = `Add-Type -AssemblyName System.Security
$bytes = [Convert]::FromBase64String($request.data)
$scope = [Security.Cryptography.DataProtectionScope]::CurrentUser
$result = if ($request.isProtect) { [Security.Cryptography.ProtectedData]::Protect($bytes, $null, $scope) }
  else { [Security.Cryptography.ProtectedData]::Unprotect($bytes, $null, $scope) }
[Convert]::ToBase64String($result)`;

interface Keyring {
  find: SystemCommand;
  store(secret: string): SystemCommand;
  /** A keyring that is locked or broken must not be taken for one without our key, which would be replaced. */
  isMissing(result: { exitCode: number; errors: string }): boolean;
}

const MAC_KEYRING: Keyring = {
  find: { file: '/usr/bin/security', args: ['find-generic-password', '-a', NAME, '-s', NAME, '-w'] },
  // Read from the input, because everybody can see a command line.
  store: (secret) => ({
    file: '/usr/bin/security',
    args: ['-i'],
    input: `add-generic-password -a ${NAME} -s ${NAME} -w ${secret}\n`,
  }),
  isMissing: ({ exitCode }) => exitCode === MAC_NOT_FOUND,
};

const LINUX_KEYRING: Keyring = {
  find: { file: 'secret-tool', args: ['lookup', 'application', NAME] },
  store: (secret) => ({
    file: 'secret-tool',
    args: ['store', '--label=Tavrin', 'application', NAME],
    input: secret,
  }),
  isMissing: ({ exitCode, errors }) => exitCode === 1 && errors.trim() === '',
};

let storedKey: Promise<Buffer | undefined> | undefined;

export const secretStorage: SecretStorage = {
  async isAvailable() {
    return isWindows() || (await loadKey()) !== undefined;
  },

  async encrypt(text) {
    if (isWindows()) return protectOnWindows(Buffer.from(text), true);
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, await requireKey(), nonce);
    const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), content]);
  },

  async decrypt(bytes) {
    if (isWindows()) return (await protectOnWindows(bytes, false)).toString();
    const nonce = bytes.subarray(0, NONCE_BYTES);
    const decipher = createDecipheriv(CIPHER, await requireKey(), nonce, { authTagLength: TAG_BYTES });
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    const content = decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES));
    return Buffer.concat([content, decipher.final()]).toString();
  },
};

function isWindows(): boolean {
  return process.platform === 'win32' && !getTestControl();
}

async function protectOnWindows(bytes: Uint8Array, isProtect: boolean): Promise<Buffer> {
  const data = Buffer.from(bytes).toString('base64');
  const { output, exitCode } = await runCommand(powerShell(WINDOWS_PROTECT, { data, isProtect }));
  if (exitCode !== 0) throw new Error('The system has refused to protect or open the data.');
  return Buffer.from(output.trim(), 'base64');
}

async function requireKey(): Promise<Buffer> {
  const key = await loadKey();
  if (!key) throw new Error('The system offers no storage for secrets.');
  return key;
}

/** A failure is not remembered: the user may unlock the keyring and try again. */
async function loadKey(): Promise<Buffer | undefined> {
  storedKey ??= getTestControl() ? Promise.resolve(testKey()) : readKeyring().catch(() => undefined);
  const key = await storedKey;
  if (!key) storedKey = undefined;
  return key;
}

async function readKeyring(): Promise<Buffer | undefined> {
  const keyring = process.platform === 'darwin' ? MAC_KEYRING : LINUX_KEYRING;
  if (keyring === LINUX_KEYRING && !isInstalled('secret-tool')) return undefined;
  let found = await runCommand(keyring.find);
  if (found.exitCode !== 0 && keyring.isMissing(found)) {
    await runCommand(keyring.store(randomBytes(KEY_BYTES).toString('hex')));
    found = await runCommand(keyring.find);
  }
  const key = Buffer.from(found.output.trim(), 'hex');
  return key.length === KEY_BYTES ? key : undefined;
}

/** Tests run where nobody has a keyring. */
function testKey(): Buffer {
  const file = join(getPath('userData'), 'test-secret.key');
  if (!existsSync(file)) writeFileSync(file, randomBytes(KEY_BYTES), { mode: 0o600 });
  return readFileSync(file);
}
