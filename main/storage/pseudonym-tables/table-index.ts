// The index lists the tables, so that nobody has to open them all. New records join "index.lsi". Once that is full, its
// records move to a part of their own ("index-1766810000000.lsi") that is not written again: the ten-thousandth table
// is saved as fast as the tenth.
//
// The index says nothing that the tables don't. Records that it has lost are made from them and join it again.
import { readdir } from 'node:fs/promises';
import { isPathFree } from '#main/base/path-exists.ts';
import { codeOf } from '#shared/errors.ts';
import type { PseudonymMappingIndexRecord } from '#shared/pseudonym-table.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import { indexRecordOf, TABLE_EXTENSION } from './index-record.ts';
import { PseudonymMappingStoreError, parseTable } from './table.ts';
import type { Access, TableFiles } from './table-files.ts';

const OPEN_PART = 'index';
const CLOSED_PART = /^(index-\d+)\.lsi$/;
const FULL_PART_LENGTH = 512 * 1024;
const NOTED_AT_ONCE = 100;
const TABLE = /^([0-9a-f-]{36})\.zir$/i;
const NEEDS_PASSWORD = ['KEY_HIERARCHY_LOCKED', 'KEY_HIERARCHY_NOT_CONFIGURED'];
/** No file can be read then, whatever its state. */
const WITHOUT_KEY = [
  ...NEEDS_PASSWORD,
  'KEY_HIERARCHY_INVALID',
  'KEY_HIERARCHY_DEVICE_PROTECTION_UNAVAILABLE',
  'KEY_HIERARCHY_DEVICE_MISMATCH',
];

/** Its methods are to be called one at a time. */
export class TableIndex {
  /** The files in the folder that are no table of this user, or damaged. The last reading has found them. */
  unreadable: readonly string[] = [];
  readonly #files: TableFiles;

  constructor(files: TableFiles) {
    this.#files = files;
  }

  async add(...added: PseudonymMappingIndexRecord[]): Promise<void> {
    let records = await this.#readPart(OPEN_PART, 'protected-write').catch(failReading);
    if (JSON.stringify(records).length > FULL_PART_LENGTH) {
      await this.#writePart(`index-${Date.now()}`, records);
      records = [];
    }
    await this.#writePart(OPEN_PART, [...records, ...added]);
  }

  /** In the order of saving. */
  records(access: Access): Promise<PseudonymMappingIndexRecord[]> {
    return this.#readAll(access).catch(failReading);
  }

  async #readAll(access: Access): Promise<PseudonymMappingIndexRecord[]> {
    const { folder } = this.#files;
    const names = (await isPathFree(folder)) ? [] : await readdir(folder);
    const parts = names.flatMap((name) => CLOSED_PART.exec(name)?.[1] ?? []).sort();
    const records = new Map<string, PseudonymMappingIndexRecord>();
    for (const part of [...parts, OPEN_PART]) {
      for (const record of await this.#readPart(part, access)) records.set(record.id, record);
    }
    const tables = names.filter((name) => name.toLowerCase().endsWith(TABLE_EXTENSION));
    const unreadable = tables.filter((name) => !TABLE.test(name));
    const ids = new Set(tables.flatMap((name) => TABLE.exec(name)?.[1] ?? []));
    const lost = [...ids].filter((id) => !records.has(id));
    for (let start = 0; start < lost.length; start += NOTED_AT_ONCE) {
      const found: PseudonymMappingIndexRecord[] = [];
      for (const id of lost.slice(start, start + NOTED_AT_ONCE)) {
        const record = await this.#recordOf(id, access);
        if (record) found.push(record);
        else unreadable.push(id + TABLE_EXTENSION);
      }
      for (const record of found) records.set(record.id, record);
      // On a full disk they stay lost until the next reading.
      if (found.length > 0) await this.add(...found).catch(() => undefined);
    }
    this.unreadable = unreadable;
    return [...records.values()].filter(({ id }) => ids.has(id));
  }

  /** One bad file must not hide the others. */
  async #recordOf(id: string, access: Access): Promise<PseudonymMappingIndexRecord | undefined> {
    try {
      return indexRecordOf(id, parseTable(await this.#files.read(this.#files.table(id), access)));
    } catch (error) {
      if (isOneOf(codeOf(error), WITHOUT_KEY)) throw error;
      return undefined;
    }
  }

  async #readPart(name: string, access: Access): Promise<PseudonymMappingIndexRecord[]> {
    const file = this.#files.index(name);
    const bytes = (await isPathFree(file.filePath)) ? null : await this.#files.readIntact(file, access);
    if (!bytes) return [];
    return recordsIn(bytes).map(withoutTokens);
  }

  #writePart(name: string, records: readonly PseudonymMappingIndexRecord[]): Promise<void> {
    return this.#files.write(this.#files.index(name), { schemaVersion: 1, records });
  }
}

/** None in a part that is damaged, or of a later version: the tables say it all again. */
function recordsIn(bytes: Buffer): PseudonymMappingIndexRecord[] {
  try {
    const { schemaVersion, records } = fieldsOf(JSON.parse(bytes.toString()));
    return schemaVersion === 1 && Array.isArray(records) ? records : [];
  } catch {
    return [];
  }
}

/** Earlier versions noted every pseudonym of every table here, until the index was full. */
function withoutTokens({ meta, ...record }: PseudonymMappingIndexRecord): PseudonymMappingIndexRecord {
  const { approvedTokens: _, ...kept } = { approvedTokens: undefined, ...meta };
  return { ...record, meta: kept };
}

function failReading(cause: unknown): never {
  if (cause instanceof PseudonymMappingStoreError || isOneOf(codeOf(cause), NEEDS_PASSWORD)) throw cause;
  throw new PseudonymMappingStoreError('PSEUDONYM_INDEX_INVALID', '假名表索引无法读取或已经损坏', { cause });
}
