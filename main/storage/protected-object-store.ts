import { randomBytes } from 'node:crypto';
import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { isDeepStrictEqual } from 'node:util';
import { inDataFolder } from '#main/base/data-folder.ts';
import { CodedError, codeOf } from '#shared/errors.ts';
import { isRecord } from '#shared/unknown-values.ts';
import type { SecureContainerObjectType } from './container/container-format.ts';
import { KEY_BYTES } from './container/sealing.ts';
import {
  type ByteBlocks,
  peekSecureContainerHeader,
  writeSecureContainer,
} from './container/secure-container.ts';
import { SecureContainerReader } from './container/secure-container-reader.ts';
import type { KeyHierarchy } from './keys/key-hierarchy.ts';
import { usingKey } from './keys/key-wrapping.ts';

const DEFAULT_BYTE_LIMIT = 256 * 1024 ** 2;

class LocalProtectedObjectError extends CodedError<`PROTECTED_OBJECT_${'MISMATCH' | 'KEY_SLOT_INVALID' | 'TOO_LARGE'}`> {
  override readonly name = 'LocalProtectedObjectError';
}

export interface ProtectedObject {
  filePath: string;
  plaintext: ByteBlocks;
  objectType: SecureContainerObjectType;
  objectId: string;
}

/** Containers that belong to this machine: each has a data key of its own, wrapped under the key hierarchy. */
export class ProtectedObjectStore {
  readonly #keys: KeyHierarchy;

  constructor(keys: KeyHierarchy) {
    this.#keys = keys;
  }

  /** Works while the hierarchy is locked, too. */
  async write({ filePath, plaintext, objectType, objectId }: ProtectedObject): Promise<void> {
    await usingKey(randomBytes(KEY_BYTES), async (dek) => {
      const keySlots = [await this.#keys.createLocalCmkSlot(dek)];
      await inDataFolder(() =>
        writeSecureContainer({
          outputPath: filePath,
          input: plaintext,
          dek,
          objectType,
          objectId,
          keySlots,
        }),
      );
    });
  }

  open(
    path: string,
    objectType: SecureContainerObjectType,
    objectId?: string,
  ): Promise<SecureContainerReader> {
    return this.openWithAccess(path, objectType, objectId, false);
  }

  async openWithAccess(
    path: string,
    objectType: SecureContainerObjectType,
    objectId: string | undefined,
    isProtectedWrite: boolean,
  ): Promise<SecureContainerReader> {
    const header = await peekSecureContainerHeader(path);
    if (header.objectType !== objectType || (objectId !== undefined && header.objectId !== objectId)) {
      throw new LocalProtectedObjectError('PROTECTED_OBJECT_MISMATCH', '受保护对象类型或标识不匹配');
    }
    const slots = header.keySlots.filter((slot) => isRecord(slot) && slot.kind === 'local-cmk');
    if (slots.length !== 1)
      throw new LocalProtectedObjectError(
        'PROTECTED_OBJECT_KEY_SLOT_INVALID',
        '受保护对象缺少唯一的本地 CMK 槽',
      );
    const dek = isProtectedWrite
      ? this.#keys.unwrapLocalCmkSlotForProtectedWrite(slots[0])
      : this.#keys.unwrapLocalCmkSlot(slots[0]);
    try {
      return await usingKey(dek, (key) => SecureContainerReader.open(path, key));
    } catch (error) {
      // Every write draws a new data key, so a file that was replaced since the peek only looks damaged.
      const isReplaced =
        codeOf(error) === 'SECURE_CONTAINER_AUTH_FAILED' &&
        !isDeepStrictEqual((await peekSecureContainerHeader(path)).keySlots, header.keySlots);
      if (!isReplaced) throw error;
      return this.openWithAccess(path, objectType, objectId, isProtectedWrite);
    }
  }

  /** Fails when the key or the header doesn't fit. Reads nothing of the content, and needs no password. */
  async checkAccess(path: string, objectType: SecureContainerObjectType, objectId: string): Promise<void> {
    await (await this.openWithAccess(path, objectType, objectId, true)).close();
  }

  async readBuffer(
    path: string,
    objectType: SecureContainerObjectType,
    objectId?: string,
    byteLimit = DEFAULT_BYTE_LIMIT,
  ): Promise<Buffer> {
    return readWhole(await this.open(path, objectType, objectId), byteLimit);
  }

  async readBufferForProtectedWrite(
    path: string,
    objectType: SecureContainerObjectType,
    objectId?: string,
    byteLimit = DEFAULT_BYTE_LIMIT,
  ): Promise<Buffer> {
    return readWhole(await this.openWithAccess(path, objectType, objectId, true), byteLimit);
  }

  async createReadStream(
    path: string,
    objectType: SecureContainerObjectType,
    objectId?: string,
  ): Promise<Readable> {
    const reader = await this.open(path, objectType, objectId);
    return reader.createReadStream().once('close', () => void reader.close().catch(() => undefined));
  }
}

async function readWhole(reader: SecureContainerReader, byteLimit: number): Promise<Buffer> {
  try {
    if (reader.header.plaintextLength > byteLimit)
      throw new LocalProtectedObjectError('PROTECTED_OBJECT_TOO_LARGE', '受保护对象超过内存读取上限');
    return await buffer(reader.createReadStream());
  } finally {
    await reader.close();
  }
}
