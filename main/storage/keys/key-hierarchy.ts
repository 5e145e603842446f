import { randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import type { KeyHierarchyStatus } from '#bridge/contract/auth.ts';
import type { SecretStorage } from '#platform/types.ts';
import { fieldsOf, isRecord } from '#shared/unknown-values.ts';
import { canonicalBytes } from '../container/canonical-json.ts';
import { KEY_BYTES } from '../container/sealing.ts';
import { asKeyError, keyError } from './key-errors.ts';
import {
  type DeviceRecoverySlot,
  deviceSlotAad,
  type KeyHierarchyFile,
  type PasswordSlot,
  passwordSlotAad,
  readKeyFile,
  readKeyFileSetAside,
  setKeyFileAside,
  writeKeyFile,
} from './key-file.ts';
import {
  checkPassword,
  createScryptParams,
  decodeKeyField,
  derivePasswordKey,
  type ScryptParams,
  unwrapKey,
  usingKey,
  wrapKey,
} from './key-wrapping.ts';

const DEFAULT_SESSION_TTL_MS = 15 * 60_000;
const NO_SLOT_WITHOUT_STORAGE = '系统安全存储不可用，不能建立设备恢复槽';

export type DeviceSecrets = Pick<SecretStorage, 'isAvailable' | 'encrypt' | 'decrypt'>;

export interface KeyHierarchyOptions {
  now?: () => number;
  /** The idle time after which it locks; null for none. */
  sessionTtlMs?: number | null;
  kdfFactory?: () => ScryptParams;
}

/** Wraps the data key of one container under the content master key. */
export interface LocalCmkKeySlot {
  slotId: string;
  kind: 'local-cmk';
  wrapAlgorithm: 'AES-256-GCM';
  wrappedKeyCiphertextBase64: string;
  nonceBase64: string;
  tagBase64: string;
  keyId: string;
}

/**
 * Holds the content master key (CMK) of a user-data folder. The password opens it for reading ("ordinary access");
 * the system's secret storage opens it for writing and for our own bookkeeping ("protected-write access").
 */
export class KeyHierarchy {
  readonly #path: string;
  readonly #secrets: DeviceSecrets;
  readonly #now: () => number;
  readonly #sessionTtlMs: number;
  readonly #newKdf: () => ScryptParams;
  #cmk: Buffer | null = null;
  #cmkId = '';
  #expiresAt = 0;
  /** The id of the device's slot that was seen to open: to ask the system takes a while. */
  #soundDeviceSlot = '';
  /** The ids of those that don't open. To try one may bring up the system's question for the keyring: once in a run. */
  readonly #lostKeys = new Set<unknown>();
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(path: string, secrets: DeviceSecrets, options: KeyHierarchyOptions = {}) {
    const {
      now = Date.now,
      sessionTtlMs = DEFAULT_SESSION_TTL_MS,
      kdfFactory = createScryptParams,
    } = options;
    this.#path = path;
    this.#secrets = secrets;
    this.#now = now;
    this.#sessionTtlMs = sessionTtlMs ?? Number.POSITIVE_INFINITY;
    this.#newKdf = kdfFactory;
  }

  async status(): Promise<KeyHierarchyStatus> {
    const file = await readKeyFile(this.#path);
    if (!file) return { initialized: false, configured: false, unlocked: false };
    const configured = !file.passwordPending;
    const unlocked = this.#isUnlocked(file) && configured;
    const expiry =
      unlocked && Number.isFinite(this.#expiresAt)
        ? { unlockExpiresAt: new Date(this.#expiresAt).toISOString() }
        : {};
    return { initialized: true, configured, unlocked, cmkId: file.cmkId, ...expiry };
  }

  /** False on a new computer, and with a new or a locked keyring: the password has to be entered first. */
  async canWrite(): Promise<boolean> {
    const file = await readKeyFile(this.#path);
    const isSound = !file || file.deviceRecoverySlot.slotId === this.#soundDeviceSlot;
    return isSound || this.#isUnlocked(file) || this.#canOpenDeviceSlot(file);
  }

  setup(password: string): Promise<void> {
    return this.#inTurn(async () => {
      const found = await readKeyFile(this.#path);
      if (found && !found.passwordPending) throw keyError('ALREADY_CONFIGURED', '加密密码已经设置');
      await this.#requireSecrets(NO_SLOT_WITHOUT_STORAGE);
      checkPassword(password);
      const file = found ? await this.#keepOrReplace(found) : await this.#createPendingFile();
      await usingKey(this.#unwrapDeviceRecoveryCmk(file), async (cmk) => {
        await this.#storePasswordSlot(file, await this.#createPasswordSlot(file.cmkId, cmk, password));
        this.#setUnlocked(cmk, file);
      });
    });
  }

  async unlock(password: string): Promise<void> {
    const file = await this.#readConfigured();
    await usingKey(unwrapPasswordCmk(file, password), async (cmk) => {
      this.#setUnlocked(cmk, file);
      // The password has opened everything, whatever becomes of this.
      await this.#renewDeviceSlot(file, cmk).catch(() => undefined);
    });
  }

  changePassword(currentPassword: string, nextPassword: string): Promise<void> {
    return this.#inTurn(async () => {
      const file = await this.#readConfigured();
      await usingKey(unwrapPasswordCmk(file, currentPassword), async (cmk) => {
        await this.#storePasswordSlot(file, await this.#createPasswordSlot(file.cmkId, cmk, nextPassword));
        this.#setUnlocked(cmk, file);
      });
    });
  }

  /** Sets a password without the old one: the caller has checked the maker's authorisation. */
  recoverPasswordFromDeviceSlot(nextPassword: string): Promise<void> {
    return this.#inTurn(async () => {
      const file = await this.#readConfigured();
      await this.#requireSecrets('原设备安全恢复信息不可用');
      try {
        await usingKey(this.#openDeviceSlot(file), async (cmk) => {
          const passwordSlot = await this.#createPasswordSlot(file.cmkId, cmk, nextPassword);
          const opens = await usingKey(unwrapPasswordCmk({ ...file, passwordSlot }, nextPassword), (again) =>
            timingSafeEqual(again, cmk),
          );
          if (!opens) throw keyError('RECOVERY_SELF_TEST_FAILED', '恢复后的密码槽自检失败');
          await this.#storePasswordSlot(file, passwordSlot);
        });
      } catch (error) {
        throw asKeyError(error, 'RECOVERY_FAILED', '原设备恢复信息无法解开或已经损坏');
      }
      this.lock();
    });
  }

  async getDeviceRecoveryBinding(): Promise<{ cmkId: string; recoverySlotId: string }> {
    const { cmkId, deviceRecoverySlot } = await this.#readConfigured();
    return { cmkId, recoverySlotId: deviceRecoverySlot.slotId };
  }

  lock(): void {
    this.#cmk?.fill(0);
    this.#cmk = null;
    this.#expiresAt = 0;
  }

  async createLocalCmkSlot(dek: Uint8Array): Promise<LocalCmkKeySlot> {
    const file = await this.#ensureInitializedForProtectedWrite();
    const slotId = randomUUID();
    const { ciphertextBase64, nonceBase64, tagBase64 } = await usingKey(
      this.#cmkForProtectedWrite(file),
      (cmk) => wrapKey(cmk, dek, localSlotAad(slotId, file.cmkId)),
    );
    return {
      slotId,
      kind: 'local-cmk',
      wrapAlgorithm: 'AES-256-GCM',
      wrappedKeyCiphertextBase64: ciphertextBase64,
      nonceBase64,
      tagBase64,
      keyId: file.cmkId,
    };
  }

  /** No password opens what was sealed on another computer, so this comes before one is asked for. */
  async checkLocalCmkSlot(slot: unknown): Promise<void> {
    validateLocalSlot(slot, await this.#ownerOf(slot, await readKeyFile(this.#path)));
  }

  async unwrapLocalCmkSlot(slot: unknown): Promise<Buffer> {
    const file = await this.#readConfigured();
    const owner = await this.#ownerOf(slot, file);
    validateLocalSlot(slot, owner);
    return usingKey(this.#requireUnlockedCmk(file), (own) =>
      owner === file
        ? unwrapLocalSlot(slot, own)
        : usingKey(this.#unwrapDeviceRecoveryCmk(owner), (cmk) => unwrapLocalSlot(slot, cmk)),
    );
  }

  async unwrapLocalCmkSlotForProtectedWrite(slot: unknown): Promise<Buffer> {
    const owner = await this.#ownerOf(slot, await this.#ensureInitializedForProtectedWrite());
    validateLocalSlot(slot, owner);
    return usingKey(this.#cmkForProtectedWrite(owner), (cmk) => unwrapLocalSlot(slot, cmk));
  }

  /** The file of the key that the slot names: the current one, or one that was set aside and opens again. */
  async #ownerOf<File extends KeyHierarchyFile | null>(
    slot: unknown,
    file: File,
  ): Promise<File | KeyHierarchyFile> {
    const { keyId } = fieldsOf(slot);
    if (keyId === file?.cmkId || this.#lostKeys.has(keyId)) return file;
    const earlier = await readKeyFileSetAside(this.#path, keyId);
    if (earlier && (await this.#canOpenDeviceSlot(earlier))) return earlier;
    this.#lostKeys.add(keyId);
    return file;
  }

  /** Two changes at once could each draw a master key, and what was stored under the first would be lost. */
  #inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const result = this.#lastChange.then(change);
    this.#lastChange = result.catch(() => undefined);
    return result;
  }

  async #readConfigured(): Promise<KeyHierarchyFile> {
    const file = await readKeyFile(this.#path);
    if (!file || file.passwordPending) throw keyError('NOT_CONFIGURED', '尚未设置加密密码');
    return file;
  }

  async #ensureInitializedForProtectedWrite(): Promise<KeyHierarchyFile> {
    return (
      (await readKeyFile(this.#path)) ??
      this.#inTurn(async () => (await readKeyFile(this.#path)) ?? this.#initializeForProtectedWrite())
    );
  }

  async #initializeForProtectedWrite(): Promise<KeyHierarchyFile> {
    await this.#requireSecrets(NO_SLOT_WITHOUT_STORAGE);
    const file = await this.#createPendingFile();
    await writeKeyFile(this.#path, file);
    return file;
  }

  /** Without a password only this device opens what was stored. A new one never will, and must not wait for it. */
  async #keepOrReplace(found: KeyHierarchyFile): Promise<KeyHierarchyFile> {
    if (await this.#canOpenDeviceSlot(found)) return found;
    const replacement = await this.#createPendingFile();
    // A keyring whose question was dismissed looks like a new one, until it has protected something.
    if (await this.#canOpenDeviceSlot(found)) return found;
    await setKeyFileAside(this.#path, found);
    return replacement;
  }

  #createPendingFile(): Promise<KeyHierarchyFile> {
    const cmkId = randomUUID();
    const createdAt = new Date(this.#now()).toISOString();
    return usingKey(randomBytes(KEY_BYTES), async (cmk) => ({
      schemaVersion: 1,
      passwordPending: true,
      cmkId,
      createdAt,
      updatedAt: createdAt,
      passwordSlot: await usingKey(randomBytes(KEY_BYTES), (thrownAway) =>
        wrapPasswordSlot(cmkId, cmk, thrownAway, this.#newKdf()),
      ),
      deviceRecoverySlot: await this.#createDeviceSlot(cmkId, cmk),
    }));
  }

  #createDeviceSlot(cmkId: string, cmk: Buffer): Promise<DeviceRecoverySlot> {
    const slotId = randomUUID();
    return usingKey(randomBytes(KEY_BYTES), async (drk) => ({
      slotId,
      kind: 'device-recovery-cmk',
      ...wrapKey(drk, cmk, deviceSlotAad(cmkId, slotId)),
      protectedDrkBase64: await this.#protect(drk),
    }));
  }

  async #protect(drk: Buffer): Promise<string> {
    try {
      return Buffer.from(await this.#secrets.encrypt(drk.toString('base64'))).toString('base64');
    } catch (error) {
      throw keyError('DEVICE_PROTECTION_UNAVAILABLE', NO_SLOT_WITHOUT_STORAGE, error);
    }
  }

  #createPasswordSlot(cmkId: string, cmk: Buffer, password: string): Promise<PasswordSlot> {
    const kdf = this.#newKdf();
    return usingKey(derivePasswordKey(password.trim(), kdf), (key) => wrapPasswordSlot(cmkId, cmk, key, kdf));
  }

  #storePasswordSlot(
    { passwordPending: _, ...file }: KeyHierarchyFile,
    passwordSlot: PasswordSlot,
  ): Promise<void> {
    return writeKeyFile(this.#path, {
      ...file,
      updatedAt: new Date(this.#now()).toISOString(),
      passwordSlot,
    });
  }

  async #requireSecrets(message: string): Promise<void> {
    if (!(await this.#secrets.isAvailable())) throw keyError('DEVICE_PROTECTION_UNAVAILABLE', message);
  }

  async #openDeviceSlot({ cmkId, deviceRecoverySlot: slot }: KeyHierarchyFile): Promise<Buffer> {
    const text = await this.#secrets.decrypt(Buffer.from(slot.protectedDrkBase64, 'base64'));
    return usingKey(decodeKeyField(text, KEY_BYTES, '设备恢复密钥'), (drk) =>
      unwrapKey(drk, slot, deviceSlotAad(cmkId, slot.slotId)),
    );
  }

  /** After a move to another computer or a reset of the keyring, nothing could be stored while locked. */
  async #renewDeviceSlot({ cmkId, deviceRecoverySlot }: KeyHierarchyFile, cmk: Buffer): Promise<void> {
    if (deviceRecoverySlot.slotId === this.#soundDeviceSlot || !(await this.#secrets.isAvailable())) return;
    await this.#inTurn(async () => {
      const file = await this.#readConfigured();
      if (file.cmkId !== cmkId) return;
      const opens = usingKey(this.#openDeviceSlot(file), (own) => timingSafeEqual(own, cmk));
      if (!(await opens.catch(() => false))) {
        file.deviceRecoverySlot = await this.#createDeviceSlot(cmkId, cmk);
        await writeKeyFile(this.#path, { ...file, updatedAt: new Date(this.#now()).toISOString() });
      }
      this.#soundDeviceSlot = file.deviceRecoverySlot.slotId;
    });
  }

  #canOpenDeviceSlot(file: KeyHierarchyFile): Promise<boolean> {
    return usingKey(this.#unwrapDeviceRecoveryCmk(file), () => true).catch(() => false);
  }

  async #unwrapDeviceRecoveryCmk(file: KeyHierarchyFile): Promise<Buffer> {
    this.#soundDeviceSlot = '';
    await this.#requireSecrets('系统安全存储不可用，不能访问本机受保护数据');
    const cmk = await this.#openDeviceSlot(file).catch((error) => {
      throw asKeyError(error, 'DEVICE_MISMATCH', '本机安全存储无法访问加密密钥');
    });
    this.#soundDeviceSlot = file.deviceRecoverySlot.slotId;
    return cmk;
  }

  async #cmkForProtectedWrite(file: KeyHierarchyFile): Promise<Buffer> {
    return !file.passwordPending && this.#isUnlocked(file)
      ? this.#requireUnlockedCmk(file)
      : this.#unwrapDeviceRecoveryCmk(file);
  }

  #setUnlocked(cmk: Buffer, { cmkId }: KeyHierarchyFile): void {
    this.lock();
    this.#cmkId = cmkId;
    this.#cmk = Buffer.from(cmk);
    this.#expiresAt = this.#now() + this.#sessionTtlMs;
  }

  /** A backup may have taken the file's place: what was wrapped under the key that is held would never open again. */
  #isUnlocked({ cmkId }: KeyHierarchyFile): boolean {
    if (this.#now() > this.#expiresAt || cmkId !== this.#cmkId) this.lock();
    return this.#cmk !== null;
  }

  /** A copy, which the caller zeroes. */
  #requireUnlockedCmk(file: KeyHierarchyFile): Buffer {
    if (!this.#isUnlocked(file) || !this.#cmk) throw keyError('LOCKED', '受保护数据尚未解锁');
    this.#expiresAt = this.#now() + this.#sessionTtlMs;
    return Buffer.from(this.#cmk);
  }
}

function wrapPasswordSlot(cmkId: string, cmk: Buffer, key: Buffer, kdf: ScryptParams): PasswordSlot {
  const slotId = randomUUID();
  return { slotId, kind: 'password-cmk', kdf, ...wrapKey(key, cmk, passwordSlotAad(cmkId, { slotId, kdf })) };
}

/** Nobody sees the blank that he has pasted along, so a new password is kept without it. Earlier ones may have theirs. */
async function unwrapPasswordCmk(file: KeyHierarchyFile, password: string): Promise<Buffer> {
  const { cmkId, passwordSlot } = file;
  try {
    return await usingKey(derivePasswordKey(password, passwordSlot.kdf), (key) =>
      unwrapKey(key, passwordSlot, passwordSlotAad(cmkId, passwordSlot)),
    );
  } catch (error) {
    const trimmed = password.trim();
    if (trimmed === password) throw error;
    return unwrapPasswordCmk(file, trimmed);
  }
}

function localSlotAad(slotId: string, keyId: string): Buffer {
  return canonicalBytes({ slotId, kind: 'local-cmk', wrapAlgorithm: 'AES-256-GCM', keyId });
}

/** Unwrapping checks the other members. */
function validateLocalSlot(slot: unknown, file: KeyHierarchyFile | null): asserts slot is LocalCmkKeySlot {
  const isOurs =
    isRecord(slot) &&
    slot.kind === 'local-cmk' &&
    slot.wrapAlgorithm === 'AES-256-GCM' &&
    slot.keyId === file?.cmkId &&
    typeof slot.slotId === 'string';
  if (!isOurs)
    throw keyError(
      'SLOT_INVALID',
      '本机 CMK 密钥槽无效或不属于当前密码体系。如果文件来自另一台电脑，请在那台电脑上打开；审查文件可在那里生成传输副本',
    );
}

function unwrapLocalSlot(slot: LocalCmkKeySlot, cmk: Buffer): Buffer {
  return unwrapKey(
    cmk,
    { ...slot, ciphertextBase64: slot.wrappedKeyCiphertextBase64 },
    localSlotAad(slot.slotId, slot.keyId),
  );
}
