// The user's black and white lists: one file for each, and an index that says which there are and which is active.

import { randomBytes } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { inDataFolder } from '#main/base/data-folder.ts';
import { getDebugLogger } from '#main/base/debug-logger.ts';
import { assertRuleSetV1, isRuleSetApplicable } from '#main/entities/user-rules/rule-set-record.ts';
import { codeOf } from '#shared/errors.ts';
import type {
  RuleEntryV1,
  RuleKind,
  RuleSetList,
  RuleSetSummary,
  RuleSetV1,
  StoredRuleSet,
} from '#shared/user-rules/rule-set.ts';
import { setAsideDamagedFile } from './damaged-file.ts';
import type { FeedbackStore } from './feedback-store.ts';
import {
  convertDictionary,
  previewImport,
  previewPromotion,
  ruleSetError,
  upgradeRuleSet,
  validateRuleSet,
} from './rule-set-entries.ts';

const INDEX_FILE = 'index.json';
const SCHEMA_VERSION = 1;
/** Raised when the user's dictionary of earlier versions became a rule set. */
const MIGRATION_VERSION = 1;
const MIGRATED_ID = 'migrated_default_v1';
const MIGRATED_NAME = '我的默认黑白名单';
/** A read-only empty set that earlier versions shipped. */
const RETIRED_EMPTY_ID = 'system_empty';
const ID_FORM = /^[\w-]+$/;

interface RuleSetIndex {
  schemaVersion: number;
  migrationVersion: number;
  activeRuleSetId: string | null;
  /** In the order of their creation. */
  ids: string[];
  /** A damaged file no longer says it. */
  activeRuleSetName?: string;
  /** Until the user chooses again: a damaged index no longer says which list was active. */
  isActiveLost?: boolean;
}

/** The page may send any applicability; this version has only one. */
export type RuleSetInput = Omit<RuleSetV1, 'applicability'> & { applicability?: unknown };

type Dictionary = Pick<FeedbackStore, 'loadFailed' | 'getDictionaryEntries' | 'archiveLegacyDictionaryHints'>;

export class RuleSetStore {
  readonly previewImport = previewImport;
  readonly previewPromotion = previewPromotion;
  readonly validateRuleSet = validateRuleSet;

  readonly #folder: string;
  readonly #dictionary: Dictionary;
  #index: RuleSetIndex = {
    schemaVersion: SCHEMA_VERSION,
    migrationVersion: 0,
    activeRuleSetId: null,
    ids: [],
  };
  #initialized: Promise<void> | undefined;
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(folder: string, dictionary: Dictionary) {
    this.#folder = folder;
    this.#dictionary = dictionary;
  }

  /** A file that another program holds for a moment is tried again by the next caller. */
  initialize(): Promise<void> {
    this.#initialized ??= this.#load().catch((error: unknown) => {
      this.#initialized = undefined;
      throw error;
    });
    return this.#initialized;
  }

  async list(): Promise<RuleSetList> {
    await this.initialize();
    const records = await this.#readAll(this.#index.ids.filter((id) => id !== RETIRED_EMPTY_ID));
    const items = records.map(summarize).sort(editableAndNewestFirst);
    const { activeRuleSetId: active, activeRuleSetName = '', isActiveLost } = this.#index;
    if (isActiveLost) return { items, activeRuleSetId: null, unreadableActiveName: '' };
    if (active === null || items.some(({ id }) => id === active)) return { items, activeRuleSetId: active };
    return { items, activeRuleSetId: null, unreadableActiveName: activeRuleSetName };
  }

  async get(id: string): Promise<StoredRuleSet> {
    await this.initialize();
    if (!this.#index.ids.includes(id)) throw ruleSetError('RULESET_NOT_FOUND');
    return this.#read(id);
  }

  create(input: { name: string; description?: string; applicability?: unknown }): Promise<StoredRuleSet> {
    return this.#change(async () => {
      const name = String(input.name ?? '').trim();
      await this.#assertFreeName(name);
      const id = `ruleset_${Date.now()}_${randomBytes(6).toString('hex')}`;
      const ruleSet = newRuleSet({ id, name, source: 'user', entries: [] });
      const record = await this.#write(ruleSet, 1);
      await this.#writeIndex({ ids: [...this.#index.ids, id] });
      return record;
    });
  }

  update(input: { ruleSet: RuleSetInput; revision: number }): Promise<StoredRuleSet> {
    return this.#change(async () => {
      const { ruleSet: stored, revision } = await this.get(input.ruleSet.id);
      if (stored.readonly) throw ruleSetError('RULESET_READONLY');
      if (input.revision !== revision) {
        throw ruleSetError('RULESET_REVISION_CONFLICT', { currentRevision: revision });
      }
      await this.#assertFreeName(String(input.ruleSet.name ?? ''), stored.id);
      const { id, source, createdAt } = stored;
      const ruleSet: RuleSetV1 = {
        ...(structuredClone(input.ruleSet) as RuleSetV1),
        id,
        source,
        createdAt,
        schemaVersion: SCHEMA_VERSION,
        readonly: false,
        updatedAt: new Date().toISOString(),
      };
      const record = await this.#write(ruleSet, revision + 1);
      if (id === this.#index.activeRuleSetId && ruleSet.name !== stored.name)
        await this.#writeIndex({ activeRuleSetName: ruleSet.name });
      return record;
    });
  }

  delete(id: string): Promise<void> {
    return this.#change(async () => {
      const { ruleSet } = await this.get(id);
      if (ruleSet.readonly) {
        throw ruleSetError('RULESET_READONLY', undefined, '系统预置黑白名单不可删除');
      }
      await rm(this.#pathOf(id));
      const { ids, activeRuleSetId } = this.#index;
      await this.#writeIndex({
        ids: ids.filter((other) => other !== id),
        activeRuleSetId: activeRuleSetId === id ? null : activeRuleSetId,
      });
    });
  }

  setActive(id: string | null): Promise<string | null> {
    return this.#change(async () => {
      if (id === RETIRED_EMPTY_ID) throw ruleSetError('RULESET_NOT_ACTIVATABLE');
      if (id !== null && !this.#index.ids.includes(id)) throw ruleSetError('RULESET_NOT_FOUND');
      await this.#writeIndex({ ...(await this.#activeFields(id)), isActiveLost: false });
      return id;
    });
  }

  async getActive(routeKey: string): Promise<RuleSetV1 | null> {
    await this.initialize();
    const { activeRuleSetId: active, activeRuleSetName = '', isActiveLost } = this.#index;
    if (isActiveLost) throw ruleSetError('RULESET_ACTIVE_LOST');
    if (active === null) return null;
    const { ruleSet } = await this.get(active).catch(() => {
      const message = `黑白名单“${activeRuleSetName}”无法读取，请打开黑白名单改选或停用后再试`;
      throw ruleSetError('RULESET_DATA_INVALID', undefined, message);
    });
    return isRuleSetApplicable(ruleSet, routeKey) ? ruleSet : null;
  }

  /** Changes run one after another: two at once could each write an index without the other's set. */
  #change<T>(change: () => Promise<T>): Promise<T> {
    const result = Promise.all([this.initialize(), this.#lastChange]).then(change);
    this.#lastChange = result.catch(() => undefined);
    return result;
  }

  // Start

  async #load(): Promise<void> {
    const stored = await this.#readIndex();
    this.#index = stored ?? (await this.#rebuildIndex());
    // A dictionary that can't be read today may be readable at the next start.
    if (this.#index.migrationVersion < MIGRATION_VERSION && !this.#dictionary.loadFailed) {
      await this.#atNextStartIfRefused(() => this.#migrateDictionary());
    }
    for (const id of this.#index.ids) await this.#upgrade(id);
    const { activeRuleSetId: active, ids } = this.#index;
    const stillActive = active !== null && active !== RETIRED_EMPTY_ID && ids.includes(active);
    const fields = await this.#activeFields(stillActive ? active : null);
    const isKnown =
      fields.activeRuleSetId === active &&
      [undefined, stored?.activeRuleSetName].includes(fields.activeRuleSetName);
    if (stored && isKnown) return;
    this.#index = { ...this.#index, ...fields };
    await this.#atNextStartIfRefused(() => this.#writeIndex({}));
  }

  /** A full disk must not keep the user from his documents. */
  async #atNextStartIfRefused(write: () => Promise<void>): Promise<void> {
    await write().catch((error) => getDebugLogger().error('黑白名单未能写入', error));
  }

  async #activeFields(id: string | null): Promise<Partial<RuleSetIndex>> {
    const stored = id === null ? undefined : await this.#read(id).catch(() => undefined);
    return { activeRuleSetId: id, ...(stored && { activeRuleSetName: stored.ruleSet.name }) };
  }

  /** Nothing when it is missing or damaged. */
  async #readIndex(): Promise<RuleSetIndex | undefined> {
    let content: string;
    try {
      content = await readFile(join(this.#folder, INDEX_FILE), 'utf8');
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return undefined;
      throw error;
    }
    try {
      const index = JSON.parse(content);
      return index.schemaVersion === SCHEMA_VERSION && Array.isArray(index.ids) ? index : undefined;
    } catch {
      return undefined;
    }
  }

  /** The sets are worth more than their index: without it they are found by their files. */
  async #rebuildIndex(): Promise<RuleSetIndex> {
    setAsideDamagedFile(join(this.#folder, INDEX_FILE));
    const names = await readdir(this.#folder).catch(() => []);
    const ids = names.flatMap((name) => /^([\w-]+)\.json$/.exec(name)?.[1] ?? []);
    const found: RuleSetV1[] = [];
    for (const id of ids) {
      const record = await this.#read(id).catch(() => undefined);
      if (record?.ruleSet.id === id) found.push(record.ruleSet);
    }
    found.sort((a, b) => a.createdAt.localeCompare(b.createdAt));
    const isActiveLost = found.some(({ entries }) => entries.some(({ enabled }) => enabled));
    return { ...this.#index, ids: found.map(({ id }) => id), isActiveLost };
  }

  async #migrateDictionary(): Promise<void> {
    // A set that is there already is newer than the dictionary: the user may have worked on it since.
    const existing = await this.#read(MIGRATED_ID).catch(() => undefined);
    if (!existing) {
      setAsideDamagedFile(this.#pathOf(MIGRATED_ID));
      const now = new Date().toISOString();
      const dictionary = this.#dictionary.getDictionaryEntries();
      await this.#writeJson('legacy-dictionary-backup-v1.json', { exportedAt: now, entries: dictionary });
      const { entries, conflicts } = convertDictionary(dictionary, now);
      if (conflicts.length > 0) {
        const resolution = 'legacy-final-filter-forceSkip';
        await this.#writeJson('legacy-dictionary-conflicts-v1.json', {
          resolvedAt: now,
          resolution,
          conflicts,
        });
      }
      await this.#write(newRuleSet({ id: MIGRATED_ID, name: MIGRATED_NAME, source: 'migrated', entries }), 1);
    }
    this.#dictionary.archiveLegacyDictionaryHints(MIGRATION_VERSION);
    await this.#writeIndex({
      migrationVersion: MIGRATION_VERSION,
      activeRuleSetId: null,
      ids: [...new Set([...this.#index.ids, MIGRATED_ID])],
    });
  }

  async #upgrade(id: string): Promise<void> {
    if (id === RETIRED_EMPTY_ID) return;
    try {
      const { ruleSet, revision } = await this.#read(id);
      const upgraded = upgradeRuleSet(ruleSet, new Date().toISOString());
      if (upgraded) await this.#write(upgraded, revision + 1);
    } catch (error) {
      getDebugLogger().error(`黑白名单未升级: ${id}`, error);
    }
  }

  // Files

  #pathOf(id: string): string {
    if (typeof id !== 'string' || !ID_FORM.test(id)) throw ruleSetError('RULESET_ID_INVALID');
    return join(this.#folder, `${id}.json`);
  }

  async #read(id: string): Promise<StoredRuleSet> {
    const record = parseRecord(await readFile(this.#pathOf(id), 'utf8'));
    assertRuleSetV1(record.ruleSet);
    const { revision } = record;
    if (!Number.isInteger(revision) || revision < 1) throw ruleSetError('RULESET_DATA_INVALID');
    return record;
  }

  /** Without the sets that can't be read: one damaged file must not take the others from the user. */
  async #readAll(ids: readonly string[]): Promise<StoredRuleSet[]> {
    const records = await Promise.all(
      ids.map((id) =>
        this.#read(id).catch((error: unknown) => {
          getDebugLogger().error(`黑白名单无法读取: ${id}`, error);
        }),
      ),
    );
    return records.filter((record) => record !== undefined);
  }

  async #assertFreeName(name: string, ownId?: string): Promise<void> {
    const others = await this.#readAll(this.#index.ids.filter((id) => id !== ownId));
    const wanted = comparableName(name);
    if (others.some(({ ruleSet }) => comparableName(ruleSet.name) === wanted)) {
      throw ruleSetError('RULESET_NAME_CONFLICT', { field: 'name' });
    }
  }

  async #write(ruleSet: RuleSetV1, revision: number): Promise<StoredRuleSet> {
    validateRuleSet(ruleSet);
    const record = { ruleSet, revision };
    await this.#writeJson(basename(this.#pathOf(ruleSet.id)), record);
    return record;
  }

  async #writeIndex(changes: Partial<RuleSetIndex>): Promise<void> {
    const index = { ...this.#index, ...changes };
    await this.#writeJson(INDEX_FILE, index);
    this.#index = index;
  }

  #writeJson(fileName: string, content: unknown): Promise<void> {
    return inDataFolder(async () => {
      await mkdir(this.#folder, { recursive: true });
      await replaceFileAtomically(join(this.#folder, fileName), JSON.stringify(content, null, 2));
    });
  }
}

function parseRecord(json: string): StoredRuleSet {
  try {
    return Object(JSON.parse(json));
  } catch {
    throw ruleSetError('RULESET_DATA_INVALID');
  }
}

function newRuleSet(fields: Pick<RuleSetV1, 'id' | 'name' | 'source' | 'entries'>): RuleSetV1 {
  const now = new Date().toISOString();
  return {
    ...fields,
    schemaVersion: SCHEMA_VERSION,
    description: '',
    readonly: false,
    applicability: { mode: 'all', materialRouteKeys: [] },
    createdAt: now,
    updatedAt: now,
  };
}

function comparableName(name: string): string {
  return name.trim().toLocaleLowerCase('zh-CN');
}

function countEnabled(entries: readonly RuleEntryV1[], kind: RuleKind): number {
  return entries.filter((entry) => entry.enabled && entry.kind === kind).length;
}

function summarize({ ruleSet, revision }: StoredRuleSet): RuleSetSummary {
  const { id, name, description, source, readonly, applicability, updatedAt, entries } = ruleSet;
  return {
    id,
    name,
    description,
    source,
    readonly,
    applicability,
    enabledForceDetectCount: countEnabled(entries, 'forceDetect'),
    enabledForceSkipCount: countEnabled(entries, 'forceSkip'),
    totalCount: entries.length,
    updatedAt,
    revision,
  };
}

function editableAndNewestFirst(a: RuleSetSummary, b: RuleSetSummary): number {
  if (a.readonly !== b.readonly) return a.readonly ? 1 : -1;
  if (a.updatedAt === b.updatedAt) return 0;
  return a.updatedAt < b.updatedAt ? 1 : -1;
}
