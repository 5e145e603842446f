// The protected files in the folder of the pseudonym tables. Each holds one value as JSON.
import { join, resolve } from 'node:path';
import { jsonBlocks } from '#main/base/json-blocks.ts';
import { turnTaker } from '#main/base/long-work.ts';
import { codeOf } from '#shared/errors.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { KeyHierarchy } from '../keys/key-hierarchy.ts';
import { ProtectedObjectStore } from '../protected-object-store.ts';
import { TABLE_EXTENSION } from './index-record.ts';
import { PseudonymMappingStoreError } from './table.ts';

/** Faults of the file itself. A busy file or a locked keyring is none: what it holds must not be given up. */
const DAMAGE = [
  'SECURE_CONTAINER_INVALID_MAGIC',
  'SECURE_CONTAINER_INVALID_HEADER',
  'SECURE_CONTAINER_TRUNCATED',
  'SECURE_CONTAINER_AUTH_FAILED',
  'SECURE_CONTAINER_UNSUPPORTED_VERSION',
  'SECURE_CONTAINER_LIMIT_EXCEEDED',
  'PROTECTED_OBJECT_MISMATCH',
  'PROTECTED_OBJECT_KEY_SLOT_INVALID',
  'PROTECTED_OBJECT_TOO_LARGE',
  'KEY_HIERARCHY_AUTH_FAILED',
  // From another computer, or from before the key file was lost.
  'KEY_HIERARCHY_SLOT_INVALID',
];

/** Of a spreadsheet with 500,000 different marks. */
const MAX_TABLE_BYTES = 384 * 1024 ** 2;

/** What the user reads needs the password; the store's own bookkeeping goes on without it. */
export type Access = 'ordinary' | 'protected-write';

export interface TableFile {
  filePath: string;
  objectType: 'pseudonym-index' | 'pseudonym-mapping';
  objectId: string;
  maxBytes: number;
}

export class TableFiles {
  readonly folder: string;
  readonly #objects: ProtectedObjectStore;

  constructor(folder: string, keys: KeyHierarchy) {
    this.folder = resolve(folder);
    this.#objects = new ProtectedObjectStore(keys);
  }

  table(id: string): TableFile {
    return {
      filePath: join(this.folder, id + TABLE_EXTENSION),
      objectType: 'pseudonym-mapping',
      objectId: `pseudonym-mapping:${id}`,
      maxBytes: MAX_TABLE_BYTES,
    };
  }

  /** A part of the index, such as "index". */
  index(name: string): TableFile {
    return {
      filePath: join(this.folder, `${name}.lsi`),
      objectType: 'pseudonym-index',
      objectId: `pseudonym-mappings:${name}`,
      maxBytes: 16 * 1024 ** 2,
    };
  }

  read({ filePath, objectType, objectId, maxBytes }: TableFile, access: Access): Promise<Buffer> {
    return access === 'ordinary'
      ? this.#objects.readBuffer(filePath, objectType, objectId, maxBytes)
      : this.#objects.readBufferForProtectedWrite(filePath, objectType, objectId, maxBytes);
  }

  readIntact(file: TableFile, access: Access): Promise<Buffer | null> {
    return this.read(file, access).catch((error) => {
      if (isOneOf(codeOf(error), DAMAGE)) return null;
      throw error;
    });
  }

  /** Throws when the file could not be read again. */
  async requireRoom({ maxBytes }: TableFile, content: object): Promise<void> {
    for await (const _ of bytesOf(content, maxBytes));
  }

  async write({ maxBytes, ...object }: TableFile, content: object): Promise<void> {
    // It would take the place of a file that can be read, so that nothing is written before all of it is known to fit.
    const plaintext: Uint8Array[] = [];
    for await (const piece of bytesOf(content, maxBytes)) plaintext.push(piece);
    await this.#objects.write({ ...object, plaintext });
  }
}

/** As JSON. */
async function* bytesOf(content: object, maxBytes: number): AsyncGenerator<Uint8Array> {
  const letOthersIn = turnTaker();
  let size = 0;
  for (const bytes of jsonBlocks(content)) {
    size += bytes.length;
    if (size > maxBytes) {
      throw new PseudonymMappingStoreError(
        'PSEUDONYM_MAPPING_TOO_LARGE',
        '假名数量过多，假名表无法保存。请拆分文件后分别导出，或改用遮盖方式导出',
      );
    }
    yield bytes;
    await letOthersIn();
  }
}
