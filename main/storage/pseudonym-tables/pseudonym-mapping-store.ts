// The encrypted pseudonym tables and the index that lists them. A table is the only way back to the originals: it is
// on the disk and has been read back before the index names it, and before its document leaves.
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { isDeepStrictEqual } from 'node:util';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { isPathFree } from '#main/base/path-exists.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import type {
  ListedPseudonymTable,
  PseudonymMappingIndexRecord,
  SavedPseudonymTable,
} from '#shared/pseudonym-table.ts';
import { isOneOf, isRecord, textOf } from '#shared/unknown-values.ts';
import type { KeyHierarchy } from '../keys/key-hierarchy.ts';
import { ProtectedObjectStore } from '../protected-object-store.ts';
import { approvedTokensOf, indexRecordOf, TABLE_EXTENSION } from './index-record.ts';
import { withDocumentPlaces } from './project-table.ts';
import {
  checkTable,
  metaOf,
  PseudonymMappingStoreError,
  type PseudonymMappingTable,
  parseTable,
  type TokenOccurrence,
} from './table.ts';

const MAX_INDEX_BYTES = 16 * 1024 ** 2;
const MAX_TABLE_BYTES = 64 * 1024 ** 2;
const TABLE_ID = /^[0-9a-f-]{36}$/i;
const NEEDS_PASSWORD = ['KEY_HIERARCHY_LOCKED', 'KEY_HIERARCHY_NOT_CONFIGURED'];
/** Faults of the file itself. A busy file or a locked keyring is none: what it holds must not be given up. */
const DAMAGE = [
  'SECURE_CONTAINER_INVALID_MAGIC',
  'SECURE_CONTAINER_INVALID_HEADER',
  'SECURE_CONTAINER_TRUNCATED',
  'SECURE_CONTAINER_AUTH_FAILED',
  'PROTECTED_OBJECT_MISMATCH',
  'PROTECTED_OBJECT_KEY_SLOT_INVALID',
  'KEY_HIERARCHY_AUTH_FAILED',
];

/** What the user reads needs the password; the store's own bookkeeping goes on without it. */
type Access = 'ordinary' | 'protected-write';

interface StoredObject {
  filePath: string;
  objectType: 'pseudonym-index' | 'pseudonym-mapping';
  objectId: string;
  maxBytes: number;
}

export interface LegacyMigrationReport {
  total: number;
  succeeded: number;
  failed: number;
  failures: { fileName: string; code?: string; error: string }[];
}

/** One for each folder: it orders the changes of the index. */
export class PseudonymMappingStore {
  readonly #folder: string;
  readonly #keys: KeyHierarchy;
  readonly #objects: ProtectedObjectStore;
  readonly #index: StoredObject;
  readonly #inTurn = oneAtATime();

  constructor(folder: string, keys: KeyHierarchy) {
    this.#folder = resolve(folder);
    this.#keys = keys;
    this.#objects = new ProtectedObjectStore(keys);
    this.#index = {
      filePath: join(this.#folder, 'index.lsi'),
      objectType: 'pseudonym-index',
      objectId: 'pseudonym-mappings:index',
      maxBytes: MAX_INDEX_BYTES,
    };
  }

  /** A table could be written without a password, but nobody could ever read it. */
  async requirePassword(): Promise<void> {
    if ((await this.#keys.status()).configured) return;
    throw codedError('KEY_HIERARCHY_NOT_CONFIGURED', '请先设置加密密码，再导出假名文档');
  }

  save(table: PseudonymMappingTable): Promise<SavedPseudonymTable> {
    return this.#inTurn(() => this.#save(table));
  }

  /** Newest first. */
  async list(): Promise<ListedPseudonymTable[]> {
    const records = await this.#readIndex('ordinary');
    return records
      .map((record) => ({
        ...record,
        filePath: this.#table(record.id).filePath,
        legacyDisplayName: record.displayName,
      }))
      .sort((a, b) => b.tsForSort - a.tsForSort);
  }

  async read(id: string): Promise<PseudonymMappingTable> {
    return parseTable(await this.#read(this.#table(id), 'ordinary'));
  }

  async readForProtectedWrite(id: string): Promise<PseudonymMappingTable> {
    return parseTable(await this.#read(this.#table(id), 'protected-write'));
  }

  async readByPath(path: string): Promise<PseudonymMappingTable> {
    return this.read(this.resolveId(path));
  }

  /** Paths come from the page: no file outside the store is ever opened as a table. */
  resolveId(path: string): string {
    const file = resolve(textOf(path));
    if (dirname(file) !== this.#folder || extname(file).toLowerCase() !== TABLE_EXTENSION) {
      throw new PseudonymMappingStoreError('PSEUDONYM_MAPPING_PATH_INVALID', '假名表路径不受信任');
    }
    const id = basename(file, extname(file));
    if (!TABLE_ID.test(id)) {
      throw new PseudonymMappingStoreError('PSEUDONYM_MAPPING_PATH_INVALID', '假名表标识无效');
    }
    return id;
  }

  async updateOccurrencesByPath(path: string, occurrences?: readonly TokenOccurrence[]): Promise<void> {
    const id = this.resolveId(path);
    if (!occurrences?.length) return;
    await this.#inTurn(async () => {
      const table = await this.readForProtectedWrite(id);
      // The masking reports stars and vague amounts too. As occurrences they would be kept, and restored.
      const own = occurrences.filter(({ token }) => Object.hasOwn(table.mappings, token));
      if (own.length === 0) return;
      const documentName = metaOf(table).scope === 'project' && table.occurrences?.at(-1)?.sourceFile;
      await this.#write(
        this.#table(id),
        documentName ? withDocumentPlaces(table, documentName, own) : { ...table, occurrences: own },
      );
    });
  }

  /**
   * A project's table is saved before the first of its documents is written, and each document that is written then
   * joins it. Undefined when there is no such table.
   */
  joinProject(
    tableName: string,
    documentName: string,
    { mappings, occurrences = [] }: PseudonymMappingTable,
  ): Promise<SavedPseudonymTable | undefined> {
    return this.#inTurn(async () => {
      const record = await this.#projectRecord(tableName);
      if (!record?.sourceFiles.includes(documentName)) return undefined;
      const table = await this.readForProtectedWrite(record.id);
      const joined = { ...table, mappings: { ...mappings, ...table.mappings } };
      await this.#write(this.#table(record.id), withDocumentPlaces(joined, documentName, occurrences));
      return this.#savedOf(record);
    });
  }

  /** The project's table when it leads all these pseudonyms back to these originals. */
  async findProjectWith(
    tableName: string,
    places: readonly TokenOccurrence[],
  ): Promise<SavedPseudonymTable | undefined> {
    const record = await this.#projectRecord(tableName);
    if (!record) return undefined;
    const { occurrences = [] } = await this.readForProtectedWrite(record.id);
    const pairOf = ({ token, original }: TokenOccurrence) => JSON.stringify([token, original]);
    const known = new Set(occurrences.map(pairOf));
    return places.every((place) => known.has(pairOf(place))) ? this.#savedOf(record) : undefined;
  }

  async #projectRecord(tableName: string): Promise<PseudonymMappingIndexRecord | undefined> {
    const records = await this.#readIndex('protected-write');
    return records.findLast(({ scope, displayName }) => scope === 'project' && displayName === tableName);
  }

  #savedOf({ id, displayName, mappingCount }: PseudonymMappingIndexRecord): SavedPseudonymTable {
    return { filePath: this.#table(id).filePath, tableName: displayName, mappingCount };
  }

  async readApprovedTokensByPathForProtectedOperation(path: string): Promise<string[]> {
    const id = this.resolveId(path);
    const records = await this.#readIndex('protected-write');
    return approvedTokensOf(records.find((record) => record.id === id));
  }

  /** Earlier versions kept tables in the clear. A file that can't be taken over stays for the next try. */
  migrateLegacy(): Promise<LegacyMigrationReport> {
    return this.#inTurn(async () => {
      await mkdir(this.#folder, { recursive: true });
      const names = (await readdir(this.#folder)).filter((name) => name.toLowerCase().endsWith('.json'));
      const records = await this.#readIndex('ordinary');
      const failures: LegacyMigrationReport['failures'] = [];
      for (const fileName of names) {
        try {
          await this.#migrate(fileName, records);
        } catch (error) {
          const code = codeOf(error);
          failures.push({ fileName, ...(code && { code }), error: messageOf(error) });
        }
      }
      const failed = failures.length;
      return { total: names.length, succeeded: names.length - failed, failed, failures };
    });
  }

  async #migrate(fileName: string, records: readonly PseudonymMappingIndexRecord[]): Promise<void> {
    const path = join(this.#folder, fileName);
    const plain = parseTable(await readFile(path));
    const table = { ...plain, _meta: { ...metaOf(plain), legacyMigrationSourceName: fileName } };
    const earlier = records.findLast(({ meta }) => meta?.legacyMigrationSourceName === fileName);
    // The name alone doesn't say that it is the same table, and the file is about to go.
    const saved = earlier && (await this.read(earlier.id).catch(() => undefined));
    if (!isDeepStrictEqual(saved, table)) await this.#save(table);
    await rm(path);
  }

  async #save(table: PseudonymMappingTable): Promise<SavedPseudonymTable> {
    const record = indexRecordOf(randomUUID(), checkTable(table));
    const stored = this.#table(record.id);
    await mkdir(this.#folder, { recursive: true });
    try {
      await this.#write(stored, table);
      await this.readForProtectedWrite(record.id);
      const records = await this.#readIndex('protected-write');
      await this.#write(this.#index, {
        schemaVersion: 1,
        records: [...records.filter(({ id }) => id !== record.id), record],
      });
    } catch (error) {
      await rm(stored.filePath, { force: true }).catch(() => undefined);
      throw error;
    }
    return this.#savedOf(record);
  }

  async #readIndex(access: Access): Promise<PseudonymMappingIndexRecord[]> {
    let index: unknown;
    try {
      const bytes = (await isPathFree(this.#index.filePath))
        ? null
        : await this.#read(this.#index, access).catch(nullIfDamaged);
      if (!bytes) return await this.#indexFromTables(access);
      index = JSON.parse(bytes.toString());
    } catch (cause) {
      if (isOneOf(codeOf(cause), NEEDS_PASSWORD)) throw cause;
      throw new PseudonymMappingStoreError('PSEUDONYM_INDEX_INVALID', '假名表索引无法读取或已经损坏', {
        cause,
      });
    }
    if (!isRecord(index) || index.schemaVersion !== 1 || !Array.isArray(index.records)) {
      throw new PseudonymMappingStoreError('PSEUDONYM_INDEX_INVALID', '假名表索引格式无效');
    }
    return index.records;
  }

  /** The index says nothing that the tables don't, so its loss hides none of them. The next save stores it again. */
  async #indexFromTables(access: Access): Promise<PseudonymMappingIndexRecord[]> {
    const records: PseudonymMappingIndexRecord[] = [];
    for (const name of (await isPathFree(this.#folder)) ? [] : await readdir(this.#folder)) {
      const id = basename(name, TABLE_EXTENSION);
      if (id === name || !TABLE_ID.test(id)) continue;
      const bytes = await this.#read(this.#table(id), access).catch(nullIfDamaged);
      if (bytes) records.push(indexRecordOf(id, parseTable(bytes)));
    }
    return records;
  }

  #table(id: string): StoredObject {
    return {
      filePath: join(this.#folder, id + TABLE_EXTENSION),
      objectType: 'pseudonym-mapping',
      objectId: `pseudonym-mapping:${id}`,
      maxBytes: MAX_TABLE_BYTES,
    };
  }

  #read({ filePath, objectType, objectId, maxBytes }: StoredObject, access: Access): Promise<Buffer> {
    return access === 'ordinary'
      ? this.#objects.readBuffer(filePath, objectType, objectId, maxBytes)
      : this.#objects.readBufferForProtectedWrite(filePath, objectType, objectId, maxBytes);
  }

  async #write({ maxBytes, ...object }: StoredObject, content: unknown): Promise<void> {
    const bytes = Buffer.from(JSON.stringify(content));
    // It would take the place of a file that can be read, and never be read itself.
    if (bytes.length > maxBytes) {
      throw new PseudonymMappingStoreError(
        'PSEUDONYM_MAPPING_TOO_LARGE',
        '假名表或其索引超过可保存的大小上限',
      );
    }
    await this.#objects.write({ ...object, plaintext: Readable.from([bytes]) });
  }
}

function nullIfDamaged(error: unknown): null {
  if (isOneOf(codeOf(error), DAMAGE)) return null;
  throw error;
}
