// A transfer copy is the inner archive of a workspace file under a password of its own, for another machine.

import { randomBytes, randomUUID } from 'node:crypto';
import { codedError } from '#shared/errors.ts';
import { type Fields, isRecord } from '#shared/unknown-values.ts';
import { canonicalBytes } from '../container/canonical-json.ts';
import { KEY_BYTES } from '../container/sealing.ts';
import { peekSecureContainerHeader, writeSecureContainer } from '../container/secure-container.ts';
import { SecureContainerReader } from '../container/secure-container-reader.ts';
import type { KeyHierarchy } from '../keys/key-hierarchy.ts';
import {
  createScryptParams,
  derivePasswordKey,
  type ScryptParams,
  unwrapKey,
  usingKey,
  wrapKey,
} from '../keys/key-wrapping.ts';
import {
  openEitherLayout,
  type QavContainerManager,
  type QavReader,
  withNewLocalKey,
} from './container-manager.ts';
import { replaceWhenChecked } from './v2/checked-replace.ts';

/**
 * 128 random bits, which become 22 characters in base64url.
 */
const PASSWORD_BYTES = 16;

/**
 * Holds the copy's data key, wrapped under a key derived from the password. The kdf parameters lie
 * beside it in the open, as the same key can't be derived without them.
 */
type TransferKeySlot = {
  slotId: string;
  kind: 'transfer';
  wrapAlgorithm: 'AES-256-GCM';
  wrappedKeyCiphertextBase64: string;
  nonceBase64: string;
  tagBase64: string;
  kdf: ScryptParams;
};

/**
 * Both directions encrypt the content anew under a fresh data key instead of rewrapping the old
 * one, so a copy and a local file share their content and object id but no key slots.
 */
export class QavTransferService {
  readonly #manager: QavContainerManager;
  readonly #keys: KeyHierarchy;

  constructor(manager: QavContainerManager, keys: KeyHierarchy) {
    this.#manager = manager;
    this.#keys = keys;
  }

  /** The password is in this answer and nowhere else. */
  async createTransferCopy(
    localPath: string,
    filePath: string,
  ): Promise<{ filePath: string; transferPassword: string }> {
    // A file that doesn't open as a workspace fails here, before a password is made or the target
    // touched.
    await (await this.#manager.openCompatible(localPath)).close();
    // Stays open until the end, because the write below streams from it.
    const local = await this.#manager.openLocalPlaintextContainer(localPath);
    const transferPassword = randomBytes(PASSWORD_BYTES).toString('base64url');
    const dek = randomBytes(KEY_BYTES);
    try {
      const keySlots = [await createTransferSlot(dek, transferPassword)];
      await replaceWhenChecked(filePath, async (outputPath) => {
        await writeSecureContainer({
          ...contentOf(local),
          outputPath,
          dek,
          keySlots,
          objectType: 'qav-transfer',
        });
        // Opens the finished copy with the very password that will be handed out, which runs
        // through header, derivation and unwrapping once. A failure rejects the callback, and no
        // password is returned.
        await (await this.openTransferContainer(outputPath, transferPassword)).close();
      });
      return { filePath, transferPassword };
    } finally {
      // Before the close, so that the key is wiped even when closing fails.
      dek.fill(0);
      await local.close();
    }
  }

  openTransferCopy(transferPath: string, password: string): Promise<QavReader> {
    return withTransferKey(transferPath, password, (dek) =>
      openEitherLayout(transferPath, dek, 'qav-transfer'),
    );
  }

  /**
   * Gives the container without opening the workspace in it: enough to check a new copy, and the
   * source that receiveTransferCopy reads from.
   */
  openTransferContainer(transferPath: string, password: string): Promise<SecureContainerReader> {
    return withTransferKey(transferPath, password, (dek) => SecureContainerReader.open(transferPath, dek));
  }

  /** A copy comes from outside: only one that opens as a workspace takes the place of a file. */
  async receiveTransferCopy(
    transferPath: string,
    filePath: string,
    password: string,
  ): Promise<{ filePath: string }> {
    // A wrong password or another kind of file fails here, before anything is written.
    const copy = await this.openTransferContainer(transferPath, password);
    try {
      await replaceWhenChecked(filePath, async (outputPath) => {
        // The new local key brings its own fields for the container, and the password slot of the
        // copy is left behind.
        await withNewLocalKey(this.#keys, (key) =>
          writeSecureContainer({ ...contentOf(copy), ...key, outputPath, objectType: 'qav-workspace' }),
        );
        // The copy may be the very file that is replaced.
        await copy.close();
        // Opened by the manager as a local file would be, so content that is no workspace fails
        // inside the callback.
        await (await this.#manager.openCompatible(outputPath)).close();
      });
      return { filePath };
    } finally {
      // Needed when the write fails before the close above. On success it is the second close,
      // which the reader must bear.
      await copy.close();
    }
  }
}

/**
 * Starts a new read stream at each call, so call it once per write. The object id is carried over
 * in both directions.
 */
function contentOf(container: SecureContainerReader) {
  return { input: container.createReadStream(), objectId: container.header.objectId };
}

/**
 * Wrapping and unwrapping must produce the same bytes here; another field or a changed one would
 * keep existing copies from opening. Ciphertext, nonce and tag are left out, as they don't exist
 * before the wrapping.
 */
function transferSlotAad({ slotId, kind, wrapAlgorithm, kdf }: Fields): Buffer {
  return canonicalBytes({ slotId, kind, wrapAlgorithm, kdf });
}

async function createTransferSlot(dek: Buffer, password: string): Promise<TransferKeySlot> {
  // Complete before the wrapping, because its fields are authenticated along with the key.
  const slot = {
    slotId: randomUUID(),
    kind: 'transfer',
    wrapAlgorithm: 'AES-256-GCM',
    kdf: createScryptParams(),
  } as const;
  const passwordKey = await derivePasswordKey(password, slot.kdf);
  try {
    const { ciphertextBase64, nonceBase64, tagBase64 } = wrapKey(passwordKey, dek, transferSlotAad(slot));
    return { ...slot, wrappedKeyCiphertextBase64: ciphertextBase64, nonceBase64, tagBase64 };
  } finally {
    passwordKey.fill(0);
  }
}

async function withTransferKey<Result>(
  transferPath: string,
  password: string,
  use: (dek: Uint8Array) => Promise<Result>,
): Promise<Result> {
  return usingKey(await unwrapTransferSlot(await readTransferSlot(transferPath), password), use);
}

async function readTransferSlot(transferPath: string): Promise<TransferKeySlot> {
  // The header is readable without the key, and it has to be: it holds the slot from which the key
  // is won.
  const { objectType, keySlots } = await peekSecureContainerHeader(transferPath);
  if (objectType !== 'qav-transfer')
    throw codedError('QAV_TRANSFER_FORMAT_REQUIRED', '文件不是 QAV 传输副本');
  // Slots of other kinds are passed over, but two transfer slots are refused, as it would be
  // unclear which one the password belongs to.
  const [slot, ...others] = keySlots.filter(isRecord).filter(({ kind }) => kind === 'transfer');
  if (!slot || others.length > 0) throw codedError('QAV_TRANSFER_SLOT_REQUIRED', '传输副本缺少唯一的密码槽');
  if (slot.wrapAlgorithm !== 'AES-256-GCM' || !isRecord(slot.kdf) || slot.kdf.algorithm !== 'SCRYPT') {
    throw codedError('TRANSFER_SLOT_INVALID', '传输密钥槽格式无效');
  }
  // The derivation and the unwrapping check the other fields.
  return slot as TransferKeySlot;
}

async function unwrapTransferSlot(slot: TransferKeySlot, password: string): Promise<Buffer> {
  // Outside the try, so that a failing derivation keeps its own error and is not reported as a
  // wrong password.
  const passwordKey = await derivePasswordKey(password, slot.kdf);
  try {
    const { wrappedKeyCiphertextBase64: ciphertextBase64, nonceBase64, tagBase64 } = slot;
    return unwrapKey(passwordKey, { ciphertextBase64, nonceBase64, tagBase64 }, transferSlotAad(slot));
  } catch (cause) {
    // Authenticated decryption fails alike for a wrong password and for altered data, so the
    // message names both.
    throw codedError('TRANSFER_PASSWORD_INVALID', '传输密码错误或副本已损坏', { cause });
  } finally {
    passwordKey.fill(0);
  }
}
