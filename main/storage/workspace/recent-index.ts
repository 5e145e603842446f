// The review files that were used last. Their paths and names are personal data, so the list is encrypted; it is
// readable without the password, because the start screen shows it.

import { readFile, rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { Readable } from 'node:stream';
import type { RecentWorkspace } from '#bridge/contract/workspace.ts';
import { asDataFolderError, DataFolderError } from '#main/base/data-folder.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { demand } from '#shared/demand.ts';
import { isRecord } from '#shared/unknown-values.ts';
import { isOfRun, mostRecent } from '#shared/workspace/recent-reviews.ts';
import type { KeyHierarchy } from '../keys/key-hierarchy.ts';
import { ProtectedObjectStore } from '../protected-object-store.ts';
import { FileLooks } from './file-looks.ts';

const OBJECT = 'recent-index';
const MAX_BYTES = 4 * 1024 ** 2;
const MAX_ENTRIES = 20;

type NewEntry = Omit<RecentWorkspace, 'fileExists'>;

export class RecentWorkspaceIndex {
  readonly #path: string;
  readonly #plainPath: string;
  readonly #objects: ProtectedObjectStore;
  readonly #inTurn = oneAtATime();
  readonly #looks: FileLooks;

  /** At `plainPath` earlier versions kept the list in the clear. */
  constructor(path: string, keys: KeyHierarchy, plainPath: string) {
    this.#path = path;
    this.#plainPath = plainPath;
    this.#objects = new ProtectedObjectStore(keys);
    this.#looks = new FileLooks(path);
  }

  /**
   * Newest first, and the user's own before those of automatic runs. What is missing may lie on a drive that comes back:
   * only the user takes it off the list.
   */
  async list(): Promise<RecentWorkspace[]> {
    const stored = ownFirst(await this.#inTurn(() => this.#read()));
    const present = await this.#looks.areThere(stored.map(({ filePath }) => filePath));
    return stored
      .map((entry, index) => ({ ...entry, fileExists: present[index] }))
      .filter((entry) => entry.fileExists || !isOfRun(entry));
  }

  /** `entryFor` gets the stored entry of that path, if there is one. */
  remember(
    filePath: string,
    entryFor: (stored?: RecentWorkspace) => Omit<NewEntry, 'filePath'>,
  ): Promise<void> {
    return this.#inTurn(async () => {
      const entries = await this.#read();
      const stored = entries.find((entry) => isOf(entry, filePath));
      const { lastSavedAt = stored?.lastSavedAt, ...entry } = entryFor(stored);
      // What a run has stored is out of date once the user has saved his own work on it.
      const isReplaced = (other: RecentWorkspace) =>
        isOf(other, filePath) || (isOfRun(other) && !!other.aiJobId && other.aiJobId === entry.aiJobId);
      const others = entries.filter((other) => !isReplaced(other));
      const all = ownFirst([{ filePath, ...entry, lastSavedAt, fileExists: true }, ...others]);
      await this.#write(mostRecent(all, MAX_ENTRIES));
    });
  }

  forget(filePath: string): Promise<void> {
    return this.#inTurn(async () =>
      this.#write((await this.#read()).filter((entry) => !isOf(entry, filePath))),
    );
  }

  /** A damaged list starts anew. One that another program holds for a moment fails, so that nothing replaces it. */
  async #read(): Promise<RecentWorkspace[]> {
    try {
      return await this.#readProtected();
    } catch (error) {
      if (asDataFolderError(error) instanceof DataFolderError) throw error;
      return this.#migrate().catch(() => []);
    }
  }

  async #readProtected(): Promise<RecentWorkspace[]> {
    return parse(await this.#objects.readBufferForProtectedWrite(this.#path, OBJECT, OBJECT, MAX_BYTES));
  }

  async #migrate(): Promise<RecentWorkspace[]> {
    await this.#write(parse(await readFile(this.#plainPath)));
    const entries = await this.#readProtected();
    await rm(this.#plainPath).catch(() => undefined);
    return entries;
  }

  async #write(items: RecentWorkspace[]): Promise<void> {
    const plaintext = Readable.from([
      Buffer.from(`${JSON.stringify({ schemaVersion: 1, items }, null, 2)}\n`),
    ]);
    await this.#objects.write({ filePath: this.#path, plaintext, objectType: OBJECT, objectId: OBJECT });
  }
}

/** Nobody has asked for the others, and with an assistant at work there are many. */
const ownFirst = (entries: readonly RecentWorkspace[]): RecentWorkspace[] => [
  ...entries.filter((entry) => !isOfRun(entry)),
  ...entries.filter(isOfRun),
];

function isOf(entry: RecentWorkspace, filePath: string): boolean {
  return resolve(entry.filePath) === resolve(filePath);
}

function parse(bytes: Buffer): RecentWorkspace[] {
  const list: unknown = JSON.parse(bytes.toString());
  demand(isRecord(list) && list.schemaVersion === 1 && Array.isArray(list.items), '最近审查索引格式无效');
  return list.items.filter((item) => typeof item?.filePath === 'string');
}
