// The review files that were used last. Their paths and names are personal data, so the list is encrypted; it is
// readable without the password, because the start screen shows it.

import { readFile, rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { Readable } from 'node:stream';
import type { RecentWorkspace } from '#bridge/contract/workspace.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { pathExists } from '#main/base/path-exists.ts';
import { demand } from '#shared/demand.ts';
import { isRecord } from '#shared/unknown-values.ts';
import type { KeyHierarchy } from '../keys/key-hierarchy.ts';
import { ProtectedObjectStore } from '../protected-object-store.ts';

const OBJECT = 'recent-index';
const MAX_BYTES = 4 * 1024 ** 2;
const MAX_ENTRIES = 20;

type NewEntry = Omit<RecentWorkspace, 'fileExists'>;

export class RecentWorkspaceIndex {
  readonly #path: string;
  readonly #legacyPath: string;
  readonly #objects: ProtectedObjectStore;
  readonly #inTurn = oneAtATime();

  /** At `legacyPath` earlier versions kept the list in the clear. */
  constructor(path: string, keys: KeyHierarchy, legacyPath: string) {
    this.#path = path;
    this.#legacyPath = legacyPath;
    this.#objects = new ProtectedObjectStore(keys);
  }

  /** Newest first. Files that are gone leave the list. */
  list(): Promise<RecentWorkspace[]> {
    return this.#inTurn(async () => {
      const stored = await this.#read();
      const present = await Promise.all(stored.map(({ filePath }) => pathExists(filePath)));
      const kept = stored
        .filter((_, index) => present[index])
        .map((entry) => ({ ...entry, fileExists: true }));
      if (kept.length < stored.length) await this.#write(kept);
      return kept;
    });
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
      const others = entries.filter((other) => !isOf(other, filePath));
      await this.#write(
        [{ filePath, ...entry, lastSavedAt, fileExists: true }, ...others].slice(0, MAX_ENTRIES),
      );
    });
  }

  forget(filePath: string): Promise<void> {
    return this.#inTurn(async () =>
      this.#write((await this.#read()).filter((entry) => !isOf(entry, filePath))),
    );
  }

  /** A list that can't be read is no reason to refuse a file: it starts anew. */
  #read(): Promise<RecentWorkspace[]> {
    return this.#readProtected()
      .catch(() => this.#migrate())
      .catch(() => []);
  }

  async #readProtected(): Promise<RecentWorkspace[]> {
    return parse(await this.#objects.readBufferForProtectedWrite(this.#path, OBJECT, OBJECT, MAX_BYTES));
  }

  async #migrate(): Promise<RecentWorkspace[]> {
    await this.#write(parse(await readFile(this.#legacyPath)));
    const entries = await this.#readProtected();
    await rm(this.#legacyPath).catch(() => undefined);
    return entries;
  }

  async #write(items: RecentWorkspace[]): Promise<void> {
    const plaintext = Readable.from([
      Buffer.from(`${JSON.stringify({ schemaVersion: 1, items }, null, 2)}\n`),
    ]);
    await this.#objects.write({ filePath: this.#path, plaintext, objectType: OBJECT, objectId: OBJECT });
  }
}

function isOf(entry: RecentWorkspace, filePath: string): boolean {
  return resolve(entry.filePath) === resolve(filePath);
}

function parse(bytes: Buffer): RecentWorkspace[] {
  const list: unknown = JSON.parse(bytes.toString());
  demand(isRecord(list) && list.schemaVersion === 1 && Array.isArray(list.items), '最近审查索引格式无效');
  return list.items.filter((item) => typeof item?.filePath === 'string');
}
