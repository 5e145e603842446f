// The user's profiles: one file for each, an index that says which there are, and what the user prefers. All of it is
// read once at the start; later a change goes to the disk first and counts when it stands there.
import { randomBytes } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type {
  LastExport,
  ProfileList,
  ProfilePreferences,
  ProfileRequests,
  ProfileSummary,
} from '#bridge/contract/profiles.ts';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { inDataFolder } from '#main/base/data-folder.ts';
import { getDebugLogger } from '#main/base/debug-logger.ts';
import { setAsideDamagedFile } from '#main/engine/user-rules/damaged-file.ts';
import { type CodedError, codedError, codeOf } from '#shared/errors.ts';
import {
  type DesensitizationProfileV1,
  validateDesensitizationProfileV1,
} from '#shared/profiles/desensitization-profile.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import { upgradeProfile } from './profile-upgrade.ts';
import {
  RETIRED_SYSTEM_IDS,
  SYSTEM_PROFILE,
  SYSTEM_PROFILE_DATE,
  SYSTEM_PROFILE_ID,
} from './system-profile.ts';

/**
 * Index and preferences lie directly in the store's folder, the profiles one level deeper in
 * items. So #rebuildIndex can take each matching file in there for a profile.
 */
const INDEX_FILE = 'index.json';
const PREFERENCES_FILE = 'preferences.json';
const ITEMS_FOLDER = 'items';
const SCHEMA_VERSION = 1;
/**
 * Ids become file names. Neither a dot nor a slash passes, so "../x" from an edited index is
 * dropped.
 */
const ID_FORM = /^[\w-]+$/;
const COPY_SUFFIX = ' 副本';
/**
 * Stands in for an unreadable profile that the index has no name for, as after a rebuild, where
 * names are empty.
 */
const UNKNOWN_NAME = '名称未知的方案';

const MESSAGES = {
  PROFILE_NOT_FOUND: '脱敏方案不存在或已删除',
  PROFILE_UNREADABLE: '脱敏方案暂时无法读取，文件仍保留，请稍后重试',
  PROFILE_READONLY: '系统预置方案不可修改，请先复制',
  PROFILE_NAME_REQUIRED: '请输入方案名称',
  PROFILE_NAME_CONFLICT: '已存在同名脱敏方案',
  PROFILE_INVALID: '用户方案数据不合法',
  PROFILE_EXPORT_KIND_MISMATCH: '导出设置的文件类型不匹配',
};

/**
 * The code is what callers tell errors apart by. A method may give its own wording for the same
 * code, as delete and setDefault do.
 */
function profileError(code: keyof typeof MESSAGES, message = MESSAGES[code]): CodedError {
  return codedError(code, message);
}

type CreateInput = Parameters<ProfileRequests['profile:create']>[0];

/**
 * Reads go through #readMissing, changes through #change, and both wait for the load. Once that is
 * done, each id in #ids is either in #profiles or in #unreadable. The private methods rely on
 * running inside the queue or the load and don't queue themselves.
 */
export class ProfileStore {
  readonly #folder: string;
  /** In the order of their creation. */
  #ids = new Set<string>();
  /**
   * Holds the readable ones in the order they were read, so lists follow #ids instead. A profile
   * that is read late still gets its old place.
   */
  #profiles = new Map<string, DesensitizationProfileV1>();
  /** The names of those whose files could not be read. Another program may have held them for a moment only. */
  #unreadable = new Map<string, string>();
  /**
   * Retired ids that the user has deleted, carried from start to start by the index.
   */
  #hiddenSystemIds: string[] = [];
  #preferences: ProfilePreferences = {
    schemaVersion: SCHEMA_VERSION,
    defaultProfileId: SYSTEM_PROFILE_ID,
    lastSuccessfulExportByKind: {},
    updatedAt: SYSTEM_PROFILE_DATE,
  };
  /**
   * False while the preferences file could not be opened. Until then #preferences holds mere
   * defaults, which must not be written over the file.
   */
  #hasReadPreferences = false;
  #initialized: Promise<void> | undefined;
  /**
   * The tail of the queue. It never rejects, see #change.
   */
  #lastChange: Promise<unknown> = Promise.resolve();

  constructor(folder: string) {
    this.#folder = folder;
  }

  initialize(): Promise<void> {
    // The promise is kept, not its result: callers who come during the load share it instead of
    // starting a second one.
    this.#initialized ??= this.#load();
    return this.#initialized;
  }

  async list(): Promise<ProfileList> {
    await this.#readMissing();
    const unreadable = [...this.#unreadable].map(([id, name]) => ({ id, name }));
    return {
      items: this.#all().map(summarize),
      preferences: structuredClone(this.#preferences),
      ...(unreadable.length > 0 && { unreadable }),
    };
  }

  async get(id: string): Promise<DesensitizationProfileV1> {
    await this.#readMissing();
    return this.#copyOf(id);
  }

  create(input: CreateInput): Promise<DesensitizationProfileV1> {
    return this.#change(() => this.#create(input));
  }

  update(profile: DesensitizationProfileV1): Promise<DesensitizationProfileV1> {
    return this.#change(async () => {
      // Only the user's own profiles are in this map. The system profile and the retired ids are
      // not, so they end in the error below.
      const stored = this.#profiles.get(profile.id);
      if (!stored) throw profileError('PROFILE_READONLY');
      // Its own id is left out, or saving without a new name would conflict with itself.
      this.#assertFreeName(profile.name, stored.id);
      // The date of creation comes from the store, whatever the caller sends.
      const updated = await this.#write({ ...profile, createdAt: stored.createdAt });
      // The index repeats ids and names only, so other changes leave it right. If this write
      // fails, the next start finds the names unequal and writes it again.
      if (updated.name !== stored.name) await this.#writeIndex();
      return updated;
    });
  }

  duplicate(id: string, name?: string): Promise<DesensitizationProfileV1> {
    return this.#change(async () => {
      const source = this.#copyOf(id);
      const wanted = (name ?? source.name + COPY_SUFFIX).trim();
      let free = wanted;
      // With "A 副本" taken, the loop tries "A 副本 2", then "A 副本 3". A name that the caller chose is
      // numbered the same way instead of being refused.
      for (let number = 2; this.#hasName(free); number += 1) free = `${wanted} ${number}`;
      // The private #create, because the public one would queue behind this very change and wait
      // for ever.
      return this.#create({ name: free, description: source.description, profile: source });
    });
  }

  delete(id: string): Promise<void> {
    return this.#change(async () => {
      if (id === SYSTEM_PROFILE_ID) throw profileError('PROFILE_READONLY', '系统默认方案不可删除');
      if (RETIRED_SYSTEM_IDS.includes(id)) {
        // Retired ids have no file to remove, so they are only noted. The set keeps a second
        // deletion from noting one twice.
        this.#hiddenSystemIds = [...new Set([...this.#hiddenSystemIds, id])];
      } else if (this.#ids.has(id)) {
        // With force, a file that is already gone counts as deleted. Any other failure throws
        // here, before the maps change.
        await rm(this.#pathOf(id), { force: true });
        this.#ids.delete(id);
        this.#profiles.delete(id);
        this.#unreadable.delete(id);
      } else throw profileError('PROFILE_NOT_FOUND');
      await this.#writeIndex();
      // The default must not point to a profile that is gone, so it falls back to the system
      // profile.
      if (this.#preferences.defaultProfileId === id) {
        await this.#writePreferences({ defaultProfileId: SYSTEM_PROFILE_ID });
      }
    });
  }

  setDefault(id: string): Promise<ProfilePreferences> {
    return this.#change(async () => {
      // An unreadable profile is not found here either, so it can't become the default until its
      // file has been read.
      if (!this.#find(id)) throw profileError('PROFILE_NOT_FOUND', '无法将不存在的方案设为默认');
      return this.#writePreferences({ defaultProfileId: id });
    });
  }

  recordSuccessfulExport(kind: string, state: LastExport): Promise<ProfilePreferences> {
    return this.#change(async () => {
      // Object turns null into an empty object, whose kind is undefined, so a missing state gives
      // this error and no TypeError. Without the check for a string, a missing kind would equal
      // that undefined and pass.
      if (typeof kind !== 'string' || Object(state).kind !== kind) {
        throw profileError('PROFILE_EXPORT_KIND_MISMATCH');
      }
      const { lastSuccessfulExportByKind } = this.#preferences;
      // Only the entry of this kind is replaced; the last exports of other kinds stay.
      return this.#writePreferences({
        lastSuccessfulExportByKind: { ...lastSuccessfulExportByKind, [kind]: structuredClone(state) },
      });
    });
  }

  /** Changes run one after another: two at once could both take the same name. */
  #change<T>(change: () => Promise<T>): Promise<T> {
    // Starts when the load and the change before are done. #load itself must therefore never come
    // through here: it would wait for itself.
    const result = Promise.all([this.initialize(), this.#lastChange]).then(change);
    // A failed change must not stop those behind it, so the queue swallows the error. The caller
    // still gets it from result.
    this.#lastChange = result.catch(() => undefined);
    return result;
  }

  #all(): DesensitizationProfileV1[] {
    // The system profile comes first, then the user's in order of creation. Ids without a readable
    // profile drop out.
    return [SYSTEM_PROFILE, ...[...this.#ids].flatMap((id) => this.#profiles.get(id) ?? [])];
  }

  #find(id: string): DesensitizationProfileV1 | undefined {
    if (id === SYSTEM_PROFILE_ID) return SYSTEM_PROFILE;
    // A retired id gets the content of the system profile under its own id, so a document that
    // names it still finds settings.
    return RETIRED_SYSTEM_IDS.includes(id) ? { ...SYSTEM_PROFILE, id } : this.#profiles.get(id);
  }

  #copyOf(id: string): DesensitizationProfileV1 {
    const profile = this.#find(id);
    // The two codes differ for the user: an unreadable profile may come back, a missing one won't.
    if (!profile) throw profileError(this.#unreadable.has(id) ? 'PROFILE_UNREADABLE' : 'PROFILE_NOT_FOUND');
    // Callers get a copy, since a change to the original would alter the store, or the system
    // profile, without a write.
    return structuredClone(profile);
  }

  #hasName(name: string, ownId?: string): boolean {
    const wanted = comparableName(name);
    const others = this.#all().filter(({ id }) => id !== ownId);
    // Unreadable profiles keep their names taken. Else a new one could take such a name, and there
    // would be two when the file can be read again.
    const names = [...others.map((profile) => profile.name), ...this.#unreadable.values()];
    return names.some((taken) => comparableName(taken) === wanted);
  }

  #assertFreeName(name: string, ownId?: string): void {
    if (!comparableName(name)) throw profileError('PROFILE_NAME_REQUIRED');
    if (this.#hasName(name, ownId)) throw profileError('PROFILE_NAME_CONFLICT');
  }

  async #create({
    name,
    description,
    baseProfileId,
    profile,
  }: CreateInput): Promise<DesensitizationProfileV1> {
    this.#assertFreeName(name);
    // A profile given in full wins over a base id. With neither, the system profile is the base.
    const content = profile ?? this.#copyOf(baseProfileId ?? SYSTEM_PROFILE_ID);
    // The time comes first so that sorted ids follow creation when the index is rebuilt. Six
    // random bytes, twelve hex digits, keep apart two made in the same millisecond.
    const id = `profile_${Date.now()}_${randomBytes(6).toString('hex')}`;
    // The fields after the spread replace those of the source, above all its id: with that kept, a
    // copy would overwrite the original.
    const created = await this.#write({
      ...(content as DesensitizationProfileV1),
      id,
      name: name.trim(),
      description: (description ?? content.description ?? '').trim(),
      createdAt: new Date().toISOString(),
    });
    // Comes after the file, so the index names no profile that was not stored.
    await this.#writeIndex();
    return created;
  }

  // Files

  async #load(): Promise<void> {
    const index = (await this.#readIndex()) ?? (await this.#rebuildIndex());
    this.#hiddenSystemIds = index.hiddenSystemIds;
    this.#ids = new Set(index.userIds);
    for (const id of this.#ids) await this.#take(id, index.names[id]);
    // Files win over the index: a profile named "B" that the index calls "A" has it written anew.
    // Unreadable ones aren't compared, as only the index knows their names.
    const isNamed = [...this.#profiles].every(([id, { name }]) => index.names[id] === name);
    // Neither is worth a start without profiles: both are tried again with the next change.
    if (index.isRebuilt || !isNamed)
      await this.#writeIndex().catch((error) => getDebugLogger().error('脱敏方案索引无法写入', error));
    // After a failure #hasReadPreferences stays false, and #readMissing tries again.
    await this.#readPreferences().catch((error) => getDebugLogger().error('脱敏偏好无法读取', error));
  }

  async #take(id: string, name = UNKNOWN_NAME): Promise<void> {
    try {
      // Whether the file is held, broken or invalid, it ends among the unreadable, and the other
      // profiles still load.
      this.#profiles.set(id, await this.#read(id));
      this.#unreadable.delete(id);
    } catch (error) {
      getDebugLogger().error(`脱敏方案无法读取: ${id}`, error);
      this.#unreadable.set(id, name);
    }
  }

  /** What could not be read at the start is tried again whenever somebody asks. */
  async #readMissing(): Promise<void> {
    await this.initialize();
    // The usual case: nothing is missing, so a read needn't wait behind running changes.
    if (this.#hasReadPreferences && this.#unreadable.size === 0) return;
    await this.#change(async () => {
      // Goes over a copy, because #take changes the map on the way.
      for (const [id, name] of [...this.#unreadable]) await this.#take(id, name);
      if (!this.#hasReadPreferences) await this.#readPreferences().catch(() => undefined);
    });
  }

  async #readIndex() {
    // A missing, held or broken index all give undefined, which makes #load rebuild it.
    const index = await this.#readJson(INDEX_FILE).catch(() => undefined);
    if (!Array.isArray(index?.userIds)) return undefined;
    const textsOf = (list: unknown): string[] =>
      Array.isArray(list) ? [...new Set(list)].filter((item) => typeof item === 'string') : [];
    return {
      // An index that somebody changed must not lead out of the folder.
      userIds: textsOf(index.userIds).filter((id) => ID_FORM.test(id)),
      hiddenSystemIds: textsOf(index.hiddenSystemIds).filter((id) => id !== SYSTEM_PROFILE_ID),
      names: namesOf(index.names),
      isRebuilt: false,
    };
  }

  /** The profiles are worth more than their index: without it they are found by their files. */
  async #rebuildIndex() {
    try {
      setAsideDamagedFile(join(this.#folder, INDEX_FILE));
    } catch (error) {
      // Another program holds it. All that matters in it is written again.
      getDebugLogger().error('脱敏方案索引无法读取', error);
    }
    // On a first start there is no folder yet, which gives an empty list and so an empty index.
    const names = await readdir(join(this.#folder, ITEMS_FOLDER)).catch(() => []);
    const userIds = names.flatMap((name) => /^([\w-]+)\.json$/.exec(name)?.[1] ?? []);
    // An id begins with the time of its creation.
    return { userIds: userIds.sort(), hiddenSystemIds: [], names: namesOf(null), isRebuilt: true };
  }

  /** Throws while another program holds the file: to go on without it would overwrite the user's choice. */
  async #readPreferences(): Promise<void> {
    const stored = (await this.#readJson(PREFERENCES_FILE).catch((error) => {
      const code = codeOf(error);
      // Only an error with a code other than ENOENT goes on. A missing file leaves the defaults in
      // force.
      if (code && code !== 'ENOENT') throw error;
    })) as ProfilePreferences | undefined;
    // Must be set before the write below, since #writePreferences would otherwise call this method
    // again without end.
    this.#hasReadPreferences = true;
    if (
      stored?.schemaVersion === SCHEMA_VERSION &&
      typeof stored.defaultProfileId === 'string' &&
      typeof stored.updatedAt === 'string' &&
      stored.lastSuccessfulExportByKind
    ) {
      this.#preferences = stored;
    }
    const { defaultProfileId: id } = this.#preferences;
    // Needs #ids to be filled, so #load reads the preferences last. An unreadable profile is still
    // in #ids and stays the default.
    if (id !== SYSTEM_PROFILE_ID && !this.#ids.has(id)) {
      this.#preferences = { ...this.#preferences, defaultProfileId: SYSTEM_PROFILE_ID };
      await atNextStartIfRefused(this.#writePreferences({}));
    }
  }

  async #read(id: string): Promise<DesensitizationProfileV1> {
    // A file that holds just null becomes an empty object, so the upgrade can run and the checks
    // below decide.
    const stored = Object(await this.#readJson(join(ITEMS_FOLDER, `${id}.json`)));
    const profile = upgradeProfile(stored, new Date().toISOString());
    // Compared before doubles are removed, so a file with doubled types alone is not written
    // again.
    const isUpgraded = JSON.stringify(profile) !== JSON.stringify(stored);
    if (Array.isArray(profile.enabledEntityTypeIds)) {
      profile.enabledEntityTypeIds = [...new Set(profile.enabledEntityTypeIds)];
    }
    validateDesensitizationProfileV1(profile);
    // The id inside must match the file name, or later changes would go to another file than the
    // one read.
    if (profile.id !== id || profile.source !== 'user' || profile.readonly) {
      throw profileError('PROFILE_INVALID');
    }
    // Written only after it passed the checks. If the disk refuses, the profile counts all the
    // same and is upgraded again next time.
    if (isUpgraded) await atNextStartIfRefused(this.#writeJson(join(ITEMS_FOLDER, `${id}.json`), profile));
    return profile;
  }

  /** Stores what the page or another profile gave as a profile of the user's own. */
  async #write(content: DesensitizationProfileV1): Promise<DesensitizationProfileV1> {
    const now = new Date().toISOString();
    // The date and the certificate mark are set before the upgrade runs. Otherwise it could switch
    // on again a type that the user has just turned off.
    const profile = upgradeProfile(
      {
        ...content,
        schemaVersion: SCHEMA_VERSION,
        source: 'user',
        readonly: false,
        updatedAt: now,
        certNoPreferenceRecorded: true,
      } as const,
      now,
    );
    validateDesensitizationProfileV1(profile);
    // Disk before memory: if this throws, the maps still match what is stored.
    await this.#writeJson(join(ITEMS_FOLDER, `${profile.id}.json`), profile);
    this.#ids.add(profile.id);
    this.#profiles.set(profile.id, profile);
    return structuredClone(profile);
  }

  #writeIndex(): Promise<void> {
    // Names of unreadable profiles are carried over, or this write would lose the only record of
    // them.
    const names = Object.fromEntries([
      ...[...this.#profiles].map(([id, { name }]) => [id, name]),
      ...this.#unreadable,
    ]);
    const userIds = [...this.#ids];
    const hiddenSystemIds = this.#hiddenSystemIds;
    return this.#writeJson(INDEX_FILE, { schemaVersion: SCHEMA_VERSION, userIds, names, hiddenSystemIds });
  }

  async #writePreferences(changes: Partial<ProfilePreferences>): Promise<ProfilePreferences> {
    // Throws if the file still can't be opened, so the change fails rather than replacing unseen
    // preferences by defaults.
    if (!this.#hasReadPreferences) await this.#readPreferences();
    const preferences = { ...this.#preferences, ...changes, updatedAt: new Date().toISOString() };
    await this.#writeJson(PREFERENCES_FILE, preferences);
    this.#preferences = preferences;
    return structuredClone(preferences);
  }

  async #readJson(name: string): Promise<Record<string, unknown> | undefined> {
    return JSON.parse(await readFile(join(this.#folder, name), 'utf8'));
  }

  #writeJson(name: string, content: unknown): Promise<void> {
    return inDataFolder(async () => {
      // Being recursive, this creates the store's folder too, which the index and preferences
      // need, and accepts one that exists.
      await mkdir(join(this.#folder, ITEMS_FOLDER), { recursive: true });
      await replaceFileAtomically(join(this.#folder, name), JSON.stringify(content, null, 2));
    });
  }

  #pathOf(id: string): string {
    return join(this.#folder, ITEMS_FOLDER, `${id}.json`);
  }
}

/** By id: a profile that can't be read is still called by its name. */
function namesOf(stored: unknown): Partial<Record<string, string>> {
  // A name that is no text is dropped, and its profile then gets UNKNOWN_NAME if it can't be read.
  const named = Object.entries(fieldsOf(stored)).filter(([, name]) => typeof name === 'string');
  return Object.fromEntries(named) as Record<string, string>;
}

/** For what is written while the application starts: a full disk must not keep the user from his documents. */
async function atNextStartIfRefused(write: Promise<unknown>): Promise<void> {
  await write.catch((error) => getDebugLogger().error('脱敏方案未能写入', error));
}

/**
 * " Abc " and "abc" count as the same name. Anything but text gives an empty string, which
 * #assertFreeName refuses.
 */
function comparableName(name: unknown): string {
  return typeof name === 'string' ? name.trim().toLocaleLowerCase() : '';
}

function summarize(profile: DesensitizationProfileV1): ProfileSummary {
  const { id, name, description, source, readonly, enabledEntityTypeIds, docx, pdf, image, updatedAt } =
    profile;
  return {
    id,
    name,
    description,
    source,
    readonly,
    // "other" is what the user adds by hand: it is no choice of the editor, which counts beside this list.
    enabledEntityTypeCount: enabledEntityTypeIds.filter((type) => type !== 'other').length,
    docxDefaultMode: docx.defaultMode,
    pdfDefaultMode: pdf.defaultMode,
    imageDefaultMode: image.defaultMode,
    templateKind: 'standard',
    updatedAt,
  };
}
