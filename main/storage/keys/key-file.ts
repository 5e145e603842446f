// "key-hierarchy.v1.json": the content master key, wrapped once under the password and once for this device. All that is
// encrypted hangs on it, so a second copy lies beside it.
import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { replaceFileAtomically, syncFolder } from '#main/base/atomic-file.ts';
import { inDataFolder } from '#main/base/data-folder.ts';
import { codeOf } from '#shared/errors.ts';
import { type Fields, isRecord } from '#shared/unknown-values.ts';
import { canonicalBytes } from '../container/canonical-json.ts';
import { decodeStrictBase64, KEY_BYTES, NONCE_BYTES, TAG_BYTES } from '../container/sealing.ts';
import { asKeyError, keyError } from './key-errors.ts';
import { decodeKeyField, type ScryptParams, type WrappedKey } from './key-wrapping.ts';

export const KEY_FILE_NAME = 'key-hierarchy.v1.json';
const MAX_FILE_BYTES = 131_072;
const MAX_PROTECTED_DRK_BYTES = 16_384;
/** "3b241101-e2bb-4255-8caf-4136c566a962" */
const UUID = /^[0-9a-f-]{36}$/i;

export interface PasswordSlot extends WrappedKey {
  slotId: string;
  kind: 'password-cmk';
  kdf: ScryptParams;
}

export interface DeviceRecoverySlot extends WrappedKey {
  slotId: string;
  kind: 'device-recovery-cmk';
  protectedDrkBase64: string;
}

export interface KeyHierarchyFile {
  schemaVersion: 1;
  /** Something had to be stored before a password was set; nothing opens the password slot. */
  passwordPending?: true;
  cmkId: string;
  createdAt: string;
  updatedAt: string;
  passwordSlot: PasswordSlot;
  deviceRecoverySlot: DeviceRecoverySlot;
}

export function passwordSlotAad(
  cmkId: string,
  { slotId, kdf }: Pick<PasswordSlot, 'slotId' | 'kdf'>,
): Buffer {
  return canonicalBytes({ schemaVersion: 1, cmkId, slotId, kind: 'password-cmk', kdf });
}

export function deviceSlotAad(cmkId: string, slotId: string): Buffer {
  return canonicalBytes({ schemaVersion: 1, cmkId, slotId, kind: 'device-recovery-cmk' });
}

const secondCopyOf = (path: string) => `${path}.copy`;
const setAsideName = (path: string, cmkId: string) => `${path}.${cmkId}.bak`;

/** null only when neither it nor its copy is there: one that can't be read must never be replaced by a new key. */
export async function readKeyFile(path: string): Promise<KeyHierarchyFile | null> {
  try {
    return await readIntact(path);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return readCopyOfLost(path);
    const copy = isDamage(error) ? await readIntact(secondCopyOf(path)).catch(() => null) : null;
    if (copy) return copy;
    throw unreadable(path, error);
  }
}

/** Whoever has lost the file has not asked for a new key. */
async function readCopyOfLost(path: string): Promise<KeyHierarchyFile | null> {
  const copy = secondCopyOf(path);
  try {
    return await readIntact(copy);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return null;
    throw unreadable(copy, error);
  }
}

function unreadable(path: string, error: unknown): Error {
  const { message } = asKeyError(error, 'INVALID', '无法读取密钥层级文件');
  return keyError('INVALID', `${message}：${path}。请关闭占用它的程序，或从备份中恢复它，然后重试`, error);
}

async function readIntact(path: string): Promise<KeyHierarchyFile> {
  demand((await stat(path)).size <= MAX_FILE_BYTES, '密钥层级文件超过大小上限');
  return checkKeyFile(JSON.parse(await readFile(path, 'utf8')));
}

const OTHER_VERSION = '密钥层级文件版本无效';

/**
 * A file that another program holds for a moment is not damaged: it may say something newer than its copy. So does one in
 * the form of a later version.
 */
function isDamage(error: unknown): boolean {
  const isNewer = error instanceof Error && ('syscall' in error || error.message === OTHER_VERSION);
  return codeOf(error) === 'EIO' || !isNewer;
}

export async function writeKeyFile(path: string, file: KeyHierarchyFile): Promise<void> {
  await replaceKeyFile(path, file);
  await writeSecondCopy(path, file);
}

async function writeSecondCopy(path: string, file: KeyHierarchyFile): Promise<void> {
  const copy = secondCopyOf(path);
  // No copy is better than one that would bring the last password back.
  await replaceKeyFile(copy, file).catch(() => rm(copy, { force: true }).catch(() => undefined));
}

async function replaceKeyFile(path: string, file: KeyHierarchyFile): Promise<void> {
  await inDataFolder(async () => {
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await replaceFileAtomically(path, `${JSON.stringify(file, null, 2)}\n`, { mode: 0o600 });
  });
  await syncFolder(dirname(path));
}

/**
 * At every start: the two differ after damage, after a change that broke off, when a backup has taken the file's place, and
 * when an earlier version, which knows only one, has changed the password.
 */
export async function alignCopies(path: string): Promise<void> {
  const [first, second] = await Promise.all(
    [path, secondCopyOf(path)].map((name) => readIntact(name).catch(() => null)),
  );
  if (first) {
    // One save has written both. Where they differ all the same, one is damaged, and it may be the first.
    const isSameKey = first.cmkId === second?.cmkId;
    // It may be the only one left that opens what was stored.
    if (second && !isSameKey) await setKeyFileAside(path, second);
    if (!isSameKey || first.updatedAt !== second.updatedAt) await writeSecondCopy(path, first);
    return;
  }
  const file = await readKeyFile(path);
  if (file) await replaceKeyFile(path, file);
}

/**
 * Should the keyring that protects it come back, it opens what was stored under it. Each key has a file of its own, so
 * that a later one takes no other's place.
 */
export function setKeyFileAside(path: string, file: KeyHierarchyFile): Promise<void> {
  return replaceKeyFile(setAsideName(path, file.cmkId), file);
}

/** Only of a key that never had a password. With any other, whoever sets a new one would get past the old one. */
export async function readKeyFileSetAside(path: string, cmkId: unknown): Promise<KeyHierarchyFile | null> {
  const file = isId(cmkId) ? await readIntact(setAsideName(path, cmkId)).catch(() => null) : null;
  return file?.passwordPending ? file : null;
}

function checkKeyFile(file: unknown): KeyHierarchyFile {
  demand(isRecord(file), '密钥层级文件格式无效');
  const { passwordSlot, deviceRecoverySlot } = file;
  demand(file.schemaVersion === 1, OTHER_VERSION);
  demand(isId(file.cmkId) && isTime(file.createdAt) && isTime(file.updatedAt), '密钥层级文件格式无效');
  demand(file.passwordPending === undefined || file.passwordPending === true, '密码待设置状态无效');
  demand(
    isSlot(passwordSlot, 'password-cmk') &&
      isRecord(passwordSlot.kdf) &&
      passwordSlot.kdf.algorithm === 'SCRYPT',
    '密码槽格式无效',
  );
  demand(isSlot(deviceRecoverySlot, 'device-recovery-cmk'), '设备恢复槽格式无效');
  const protectedBytes = decodeStrictBase64(deviceRecoverySlot.protectedDrkBase64)?.length ?? 0;
  demand(protectedBytes > 0 && protectedBytes <= MAX_PROTECTED_DRK_BYTES, '设备恢复密钥保护数据无效');
  checkWrap(passwordSlot, '密码槽');
  checkWrap(deviceRecoverySlot, '恢复槽');
  return file as unknown as KeyHierarchyFile;
}

function checkWrap(slot: Fields, label: string): void {
  decodeKeyField(slot.ciphertextBase64, KEY_BYTES, `${label}密文`);
  decodeKeyField(slot.nonceBase64, NONCE_BYTES, `${label} nonce`);
  decodeKeyField(slot.tagBase64, TAG_BYTES, `${label} tag`);
}

function isSlot(slot: unknown, kind: string): slot is Fields {
  return isRecord(slot) && slot.kind === kind && isId(slot.slotId);
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value);
}

function isTime(value: unknown): boolean {
  return typeof value === 'string' && !Number.isNaN(Date.parse(value));
}

function demand(holds: boolean, message: string): asserts holds {
  if (!holds) throw keyError('INVALID', message);
}
