// The encrypted pseudonym tables and the index that lists them. A table is the only way back to the originals: it is
// on the disk and has been read back before the index names it, and before its document leaves.
import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import type {
  ListedPseudonymTable,
  PseudonymMappingIndexRecord,
  SavedPseudonymTable,
} from '#shared/pseudonym-table.ts';
import { textOf } from '#shared/unknown-values.ts';
import type { KeyHierarchy } from '../keys/key-hierarchy.ts';
import { approvedTokensOf, indexRecordOf, TABLE_EXTENSION } from './index-record.ts';
import { withCopies, withDocumentPlaces, withNotesOf, withParts } from './project-table.ts';
import {
  checkTable,
  metaOf,
  PseudonymMappingStoreError,
  type PseudonymMappingTable,
  parseTable,
  type TokenOccurrence,
} from './table.ts';
import { TableFiles } from './table-files.ts';
import { TableIndex } from './table-index.ts';

const TABLE_ID = /^[0-9a-f-]{36}$/i;

export interface PlainTableMigration {
  total: number;
  succeeded: number;
  failed: number;
  failures: { fileName: string; code?: string; error: string }[];
}

/** One for each folder: it orders the changes of the index. */
export class PseudonymMappingStore {
  readonly #keys: KeyHierarchy;
  readonly #files: TableFiles;
  readonly #index: TableIndex;
  readonly #inTurn = oneAtATime();
  readonly #undo = new WeakMap<SavedPseudonymTable, () => Promise<void>>();
  /** The tables of projects that no copy has needed yet: their paths, by name. */
  readonly #awaitingCopies = new Map<string, string>();

  constructor(folder: string, keys: KeyHierarchy) {
    this.#keys = keys;
    this.#files = new TableFiles(folder, keys);
    this.#index = new TableIndex(this.#files);
  }

  /** A table could be written without a password, but nobody could ever read it. */
  async requirePassword(): Promise<void> {
    if ((await this.#keys.status()).configured) return;
    throw codedError('KEY_HIERARCHY_NOT_CONFIGURED', '请先设置加密密码，再导出假名文档');
  }

  /** For before a long export, whose copies could not leave without their table. */
  async requireRoom(table: PseudonymMappingTable): Promise<void> {
    await this.requirePassword();
    await this.#files.requireRoom(this.#files.table(randomUUID()), table);
  }

  save(table: PseudonymMappingTable): Promise<SavedPseudonymTable> {
    return this.#inTurn(() => this.#save(table));
  }

  /**
   * For a copy that did not leave: its table goes. That of a project stays, with what it knew of the document before;
   * other copies may need any of its pseudonyms.
   */
  async withdraw(saved: SavedPseudonymTable): Promise<void> {
    const undo = this.#undo.get(saved);
    this.#undo.delete(saved);
    if (undo) await this.#inTurn(undo);
  }

  /** Until `noteCopy` tells of one, `withdrawUnused` takes the table back. */
  awaitCopies({ tableName, filePath }: SavedPseudonymTable): void {
    this.#awaitingCopies.set(tableName, filePath);
  }

  noteCopy(tableName: string | undefined): void {
    if (tableName) this.#awaitingCopies.delete(tableName);
  }

  async withdrawUnused(path: string): Promise<void> {
    const id = this.resolveId(path);
    const { filePath } = this.#files.table(id);
    await this.#inTurn(async () => {
      const [name] = [...this.#awaitingCopies].find(([, awaiting]) => awaiting === filePath) ?? [];
      if (name !== undefined && this.#awaitingCopies.delete(name)) await this.#remove(id);
    });
  }

  /** Newest first. */
  async list(): Promise<ListedPseudonymTable[]> {
    const records = await this.#inTurn(() => this.#index.records('ordinary'));
    return records
      .map((record) => ({
        ...record,
        filePath: this.#files.table(record.id).filePath,
        legacyDisplayName: record.displayName,
      }))
      .sort((a, b) => b.tsForSort - a.tsForSort);
  }

  /** The names of the files that the last listing had to leave out. */
  get unreadableFiles(): readonly string[] {
    return this.#index.unreadable;
  }

  async read(id: string): Promise<PseudonymMappingTable> {
    return parseTable(await this.#files.read(this.#files.table(id), 'ordinary'));
  }

  async readForProtectedWrite(id: string): Promise<PseudonymMappingTable> {
    return parseTable(await this.#files.read(this.#files.table(id), 'protected-write'));
  }

  async readByPath(path: string): Promise<PseudonymMappingTable> {
    return this.read(this.resolveId(path));
  }

  /** Paths come from the page: no file outside the store is ever opened as a table. */
  resolveId(path: string): string {
    const file = resolve(textOf(path));
    if (dirname(file) !== this.#files.folder || extname(file).toLowerCase() !== TABLE_EXTENSION) {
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
      await this.#files.write(
        this.#files.table(id),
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
    { mappings, occurrences = [], formPlaces, copies }: PseudonymMappingTable,
  ): Promise<SavedPseudonymTable | undefined> {
    return this.#inTurn(async () => {
      const record = await this.#projectRecord(tableName);
      const table = record?.sourceFiles.includes(documentName) && (await this.#readIntact(record.id));
      if (!record || !table) return undefined;
      const joined = withCopies(
        { ...table, mappings: { ...mappings, ...table.mappings } },
        copies,
        formPlaces,
      );
      await this.#files.write(
        this.#files.table(record.id),
        withDocumentPlaces(joined, documentName, occurrences),
      );
      return this.#joinedOf(record, table, documentName);
    });
  }

  /**
   * The project's table when it leads all these pseudonyms back to these originals. It then notes the copy, and the
   * pseudonyms that only its writing has joined.
   */
  findProjectWith(
    tableName: string,
    documentName: string,
    {
      mappings,
      occurrences = [],
      formPlaces,
      copies,
      sourceHashes,
      numberCells,
      cellLinks,
    }: PseudonymMappingTable,
  ): Promise<SavedPseudonymTable | undefined> {
    return this.#inTurn(async () => {
      const record = await this.#projectRecord(tableName);
      const table = record && (await this.#readIntact(record.id));
      if (!table) return undefined;
      const pairOf = ({ token, original }: TokenOccurrence) => JSON.stringify([token, original]);
      const known = new Set(table.occurrences?.map(pairOf));
      if (!occurrences.every((place) => place.isPart || known.has(pairOf(place)))) return undefined;
      const joined = {
        ...withParts(table, documentName, occurrences),
        mappings: { ...mappings, ...table.mappings },
        ...(sourceHashes && { sourceHashes: { ...table.sourceHashes, ...sourceHashes } }),
        ...(numberCells && { numberCells: { ...table.numberCells, ...numberCells } }),
        ...(cellLinks && { cellLinks: { ...table.cellLinks, ...cellLinks } }),
      };
      await this.#files.write(this.#files.table(record.id), withCopies(joined, copies, formPlaces));
      return this.#joinedOf(record, table, documentName);
    });
  }

  #joinedOf(
    record: PseudonymMappingIndexRecord,
    earlier: PseudonymMappingTable,
    documentName: string,
  ): SavedPseudonymTable {
    const saved = this.#savedOf(record);
    this.#undo.set(saved, async () => {
      const table = await this.#readIntact(record.id);
      if (table)
        await this.#files.write(this.#files.table(record.id), withNotesOf(table, documentName, earlier));
    });
    return saved;
  }

  /** An export goes on with a table of its own when the project's is damaged. */
  async #readIntact(id: string): Promise<PseudonymMappingTable | undefined> {
    const bytes = await this.#files.readIntact(this.#files.table(id), 'protected-write');
    return bytes ? parseTable(bytes) : undefined;
  }

  async #projectRecord(tableName: string): Promise<PseudonymMappingIndexRecord | undefined> {
    const records = await this.#index.records('protected-write');
    return records.findLast(({ scope, displayName }) => scope === 'project' && displayName === tableName);
  }

  #savedOf({ id, displayName, mappingCount }: PseudonymMappingIndexRecord): SavedPseudonymTable {
    return { filePath: this.#files.table(id).filePath, tableName: displayName, mappingCount };
  }

  async readApprovedTokensByPathForProtectedOperation(path: string): Promise<string[]> {
    return approvedTokensOf(await this.readForProtectedWrite(this.resolveId(path)));
  }

  async readOriginalsByPathForProtectedOperation(path: string): Promise<Record<string, string>> {
    return (await this.readForProtectedWrite(this.resolveId(path))).mappings;
  }

  /** Earlier versions kept tables in the clear. A file that can't be taken over stays for the next try. */
  migrateLegacy(): Promise<PlainTableMigration> {
    return this.#inTurn(async () => {
      await mkdir(this.#files.folder, { recursive: true });
      const names = (await readdir(this.#files.folder)).filter((name) =>
        name.toLowerCase().endsWith('.json'),
      );
      const records = await this.#index.records('ordinary');
      const failures: PlainTableMigration['failures'] = [];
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
    const path = join(this.#files.folder, fileName);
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
    const stored = this.#files.table(record.id);
    try {
      await this.#files.write(stored, table);
      await this.readForProtectedWrite(record.id);
      await this.#index.add(record);
    } catch (error) {
      await rm(stored.filePath, { force: true }).catch(() => undefined);
      throw error;
    }
    const saved = this.#savedOf(record);
    this.#undo.set(saved, () => this.#remove(record.id));
    return saved;
  }

  /** The index leaves out what has no file. */
  #remove(id: string): Promise<void> {
    return rm(this.#files.table(id).filePath, { force: true });
  }
}
