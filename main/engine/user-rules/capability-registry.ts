// Extensions that an administrator puts into the user-data folder: texts to mask, options of the Word export, and
// the form of its replacement records. They are read once, at start-up. A bad one fails alone, and every detection says so
// while the profile in force names it.
import { readdir, readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { CodedError, codeOf, messageOf } from '#shared/errors.ts';
import { fieldsOf, isObject } from '#shared/unknown-values.ts';
import { normalizeRuleEntityType } from '#shared/user-rules/rule-entity-type.ts';
import { normalizeRuleMatchText } from '#shared/user-rules/rule-match-text.ts';
import {
  assertCapabilityPackV1,
  assertCapabilityProfileV1,
  type CapabilityPackV1,
  type CapabilityProfileV1,
  DEFAULT_CAPABILITY_PROFILE,
  type ExportConfigPayload,
  type RulesPack,
} from './capability-records.ts';
import type { RuntimeRuleUpdate } from './runtime-rules.ts';

/**
 * "capability-pack.names.json" fits. "capability-pack.json" doesn't, as something has to stand
 * between the two dots.
 */
const PACK_FILE = /^capability-pack\..+\.json$/;

/**
 * The code tells callers and tests the kind of failure; details carries the ids or paths
 * concerned, apart from the message.
 */
export class CapabilityRegistryError extends CodedError {
  override readonly name = 'CapabilityRegistryError';
  readonly details?: Record<string, unknown>;

  constructor(code: string, message: string, details?: Record<string, unknown>) {
    super(code, message);
    this.details = details;
  }
}

/**
 * The kind is an open string, so an unsupported one gets as far as loading and is refused there by
 * name.
 */
export interface PackSource {
  kind: string;
  path: string;
}

export interface RegisteredPack {
  id: string;
  schemaVersion: 1;
  version: string;
  kind: CapabilityPackV1['kind'];
  /** The length of its JSON text. */
  payloadBytes: number;
  /**
   * Counts entries as written. One entry that holds two texts with a blank line between them
   * counts once, though it becomes two rules.
   */
  rulesEntryCount: number;
  source: string;
}

export interface CapabilityAssembly {
  profile: CapabilityProfileV1;
  packs: CapabilityPackV1[];
}

/**
 * Has to be initialised before it answers anything useful; until then its maps are empty and it
 * isn't operational. Files are read once, and later calls only look up what was kept. Packs that
 * fail their own checks are not kept, while unresolved references are merely reported and then
 * left out again at each lookup.
 */
export class CapabilityRegistry {
  readonly #sources: readonly PackSource[];
  readonly #profileFolder: string;
  readonly #activeProfilePath: string;
  #packs = new Map<string, { pack: CapabilityPackV1; source: string }>();
  /**
   * Ids that a second pack tried to take. The first pack stays in use, but missingParts still
   * names the id, since the texts of the second are lacking.
   */
  readonly #repeatedIds = new Set<string>();
  #profiles = new Map<string, CapabilityProfileV1>();
  /**
   * Null means that no profile is asked for. An id without an entry among the profiles means that
   * one is asked for and absent.
   */
  #activeProfileId: string | null = null;
  #faults: CapabilityRegistryError[] = [];
  #operational = false;

  /** The application has one source of packs; others are for callers outside it. */
  constructor(baseFolder: string, sources?: readonly PackSource[]) {
    this.#sources = sources ?? [{ kind: 'external-dir', path: join(baseFolder, 'packs') }];
    this.#profileFolder = join(baseFolder, 'profiles');
    this.#activeProfilePath = join(baseFolder, 'active-profile.json');
  }

  /** Answers what could not be used. */
  async initialize(): Promise<readonly CapabilityRegistryError[]> {
    // After a success, calling again reads nothing and answers the same faults.
    if (this.#operational) return this.#faults;
    this.#packs = new Map();
    this.#profiles = new Map();
    this.#faults = [];
    // One source after the other, so that for a repeated id the pack of the earlier source is the
    // one kept.
    for (const source of this.#sources) await this.#loadPacks(source);
    await this.#loadProfiles();
    this.#activeProfileId = await readActiveProfileId(this.#activeProfilePath);
    // Needs packs, profiles and the active id, so it can only run after all three are loaded.
    this.#checkReferences();
    // Set last: if a step above throws, the registry counts as not readable and activePacks gives
    // none.
    this.#operational = true;
    return this.#faults;
  }

  isOperational(): boolean {
    return this.#operational;
  }

  /** The profile in force and its packs, in the profile's order, without those that can't be used. */
  resolveAssembly(): CapabilityAssembly {
    const profile = this.#activeProfile ?? DEFAULT_CAPABILITY_PROFILE;
    // A reference without a usable pack becomes an empty list, which flatMap drops.
    return { profile, packs: profile.packRefs.flatMap((reference) => this.#packOf(reference) ?? []) };
  }

  /** The ids of what the profile in force names and this run lacks: its texts stay readable. */
  missingParts(): string[] {
    const id = this.#activeProfileId;
    if (id === null) return [];
    const profile = this.#activeProfile;
    // Without the profile its references are unknown, so its own id stands for everything it would
    // have named.
    if (!profile) return [id];
    // Requirements count only for packs in use, and only by id, as they carry no version. They are
    // not followed further: a pack that is merely required isn't added to the assembly.
    const required = this.resolveAssembly().packs.flatMap(({ requires }) => requires);
    const missing = [
      ...profile.packRefs.filter((reference) => !this.#packOf(reference)).map((reference) => reference.id),
      ...required.filter((packId) => !this.#packs.has(packId)),
      // Of two packs with one id, the second is not in use.
      ...profile.packRefs.map((reference) => reference.id).filter((packId) => this.#repeatedIds.has(packId)),
    ];
    // One id can be missing for several reasons, such as a repeated id that also has the wrong
    // version, yet is named once.
    return [...new Set(missing)];
  }

  /**
   * Undefined both when no profile is named and when the named one did not load; missingParts
   * tells the two apart by the id.
   */
  get #activeProfile(): CapabilityProfileV1 | undefined {
    return this.#profiles.get(this.#activeProfileId ?? '');
  }

  // For callers outside the application, who want to see what was read.

  listRegisteredPacks(): RegisteredPack[] {
    return [...this.#packs.values()].map(({ pack, source }) => ({
      id: pack.id,
      schemaVersion: pack.schemaVersion,
      version: pack.version,
      kind: pack.kind,
      payloadBytes: JSON.stringify(pack.payload).length,
      rulesEntryCount: pack.kind === 'rules' ? pack.payload.entries.length : 0,
      source,
    }));
  }

  listRegisteredProfiles(): CapabilityProfileV1[] {
    return [...this.#profiles.values()];
  }

  /**
   * Also null when a profile is named but was not loaded, unlike the private field, which keeps
   * that id.
   */
  getActiveProfileId(): string | null {
    return this.#activeProfile?.id ?? null;
  }

  async #loadPacks({ kind, path }: PackSource): Promise<void> {
    if (kind !== 'external-dir') {
      // Thrown outside an attempt, so it rejects initialize: a wrong source is an error of the
      // caller, not of one pack.
      throw new CapabilityRegistryError(
        'CAPABILITY_SOURCE_UNSUPPORTED',
        `能力包来源档未实装：${kind}（本期仅 external-dir）`,
        { kind, path },
      );
    }
    for (const name of await listFolder(path)) {
      if (!PACK_FILE.test(name)) continue;
      const sourcePath = join(path, name);
      // Each file has its own attempt, so a bad one leaves a fault and the loop goes on with the
      // next.
      await this.#attempt(async () => {
        const pack = await readRecord(
          sourcePath,
          assertCapabilityPackV1,
          'CAPABILITY_PACK_INVALID',
          '能力包',
        );
        const { id } = pack;
        // Checked before the content rules, so a second pack with a known id is reported as a
        // duplicate whatever its entries hold.
        if (this.#packs.has(id)) {
          this.#repeatedIds.add(id);
          throw new CapabilityRegistryError('CAPABILITY_PACK_DUPLICATE_ID', `能力包 id 重复注册：${id}`, {
            id,
            sourcePath,
          });
        }
        // Both checks throw, and they stand before the pack is stored, so a refused pack never
        // becomes visible to references.
        if (pack.kind === 'rules') {
          refuseGuardedWords(pack);
          refuseUnconfirmedAbbreviations(pack);
        }
        this.#packs.set(id, { pack, source: sourcePath });
      });
    }
  }

  async #loadProfiles(): Promise<void> {
    for (const name of await listFolder(this.#profileFolder)) {
      // Unlike packs, profiles need no special file name; the id inside counts.
      if (!name.endsWith('.json')) continue;
      const path = join(this.#profileFolder, name);
      await this.#attempt(async () => {
        const profile = await readRecord(
          path,
          assertCapabilityProfileV1,
          'CAPABILITY_PROFILE_INVALID',
          '能力档',
        );
        this.#profiles.set(profile.id, profile);
      });
    }
  }

  /**
   * Collects only the registry's own errors, which describe bad input. Anything else is
   * unexpected, goes on to the caller and ends initialize.
   */
  async #attempt(load: () => Promise<void>): Promise<void> {
    try {
      await load();
    } catch (error) {
      if (!(error instanceof CapabilityRegistryError)) throw error;
      this.#faults.push(error);
    }
  }

  /**
   * Only reports; nothing is removed here. Profiles that are not in force are checked too, so the
   * faults can name more than missingParts does.
   */
  #checkReferences(): void {
    const report = (code: string, message: string, details: Record<string, unknown>) =>
      this.#faults.push(new CapabilityRegistryError(code, message, details));
    for (const { pack } of this.#packs.values()) {
      // One fault per pack, for the first requirement that isn't met.
      const requiredId = pack.requires.find((id) => !this.#packs.has(id));
      if (requiredId === undefined) continue;
      const details = { packId: pack.id, requiredId };
      report('CAPABILITY_PACK_DANGLING_REF', `能力包依赖悬空：${pack.id} → ${requiredId}`, details);
    }
    for (const { id: profileId, packRefs } of this.#profiles.values()) {
      for (const reference of packRefs.filter((other) => !this.#packOf(other))) {
        const { id: packId, version: required } = reference;
        // Tells the two reasons for a failed reference apart: no version means that no such pack
        // is registered, otherwise the pack is there in another version.
        const actual = this.#packs.get(packId)?.pack.version;
        const details = { profileId, packId, required, actual };
        if (actual === undefined) {
          const message = `能力档引用未注册包：${profileId} → ${packId}`;
          report('CAPABILITY_PROFILE_DANGLING_REF', message, details);
        } else {
          const message = `能力包版本不匹配：${profileId} 要求 ${packId}@${required}，实际 ${actual}`;
          report('CAPABILITY_PACK_VERSION_MISMATCH', message, details);
        }
      }
    }
    const profileId = this.#activeProfileId;
    if (profileId !== null && !this.#activeProfile) {
      report('CAPABILITY_ACTIVE_PROFILE_MISSING', `激活能力档不存在：${profileId}`, { profileId });
    }
  }

  /**
   * Versions are compared as texts, without ranges: a reference to 1.0.1 doesn't take a pack
   * 1.0.0, and the other way round neither.
   */
  #packOf({ id, version }: CapabilityProfileV1['packRefs'][number]): CapabilityPackV1 | undefined {
    const pack = this.#packs.get(id)?.pack;
    return version === '*' || version === pack?.version ? pack : undefined;
  }
}

// Files

/** The editors and shells of Windows put a mark before the text, which isn't JSON. */
const parseFile = (content: string): unknown => JSON.parse(content.replace(/^\ufeff/, ''));

async function listFolder(path: string): Promise<string[]> {
  try {
    return await readdir(path);
  } catch {
    // Most installations have no such folder.
    return [];
  }
}

/** The name of the file itself when it names no profile: what should be in force is then unknown. */
async function readActiveProfileId(path: string): Promise<string | null> {
  let content: string;
  try {
    content = await readFile(path, 'utf8');
  } catch (error) {
    // No file means that no profile is wanted. A file that exists but can't be read gives its own
    // name, which no loaded profile is expected to have, so missingParts reports it.
    return codeOf(error) === 'ENOENT' ? null : basename(path);
  }
  try {
    const { activeProfileId } = fieldsOf(parseFile(content));
    // An explicit null asks for no profile. A number or a missing field doesn't count as that and
    // falls through to the file's name.
    if (activeProfileId === null || activeProfileId === '') return null;
    if (typeof activeProfileId === 'string') return activeProfileId;
  } catch {
    // Told apart below.
  }
  return basename(path);
}

async function readRecord<T>(
  path: string,
  assertRecord: (value: unknown) => asserts value is T,
  code: string,
  label: string,
): Promise<T> {
  const file = basename(path);
  // Both failures below share one code; the label and the problem in the message tell bad JSON
  // from a wrong structure.
  const fail = (problem: string, error: unknown) =>
    new CapabilityRegistryError(code, `${label}${problem}：${file}`, {
      file,
      error: messageOf(error),
    });
  let record: unknown;
  try {
    // Reading stands inside the same try, so a file that can't be opened becomes a fault of this
    // pack or profile too.
    record = parseFile(await readFile(path, 'utf8'));
  } catch (error) {
    throw fail('文件不是合法 JSON', error);
  }
  try {
    assertRecord(record);
    return record;
  } catch (error) {
    throw fail('结构校验失败', error);
  }
}

// What a rules pack may force

function refuseGuardedWords({ id: packId, payload }: RulesPack): void {
  // Case and outer spaces don't count, so " 甲方" is caught by the guard word 甲方.
  const comparable = (text: string) => text.trim().toLowerCase();
  const guarded = new Set(
    Object.values(payload.guardWordLists ?? {}).flatMap((words) => words.map(comparable)),
  );
  // Compares whole patterns: with the guard word 甲方, an entry 甲方代表 still passes. The guard words
  // come from this pack alone and don't bind others.
  const hit = payload.entries.find(({ pattern }) => guarded.has(comparable(pattern)));
  if (!hit) return;
  const { entityType } = hit;
  throw new CapabilityRegistryError(
    'CAPABILITY_PACK_GUARD_WORD_LIST_HIT',
    `能力包条目命中自声明守卫词表：${packId} → ${entityType} 条目不得为守卫词`,
    { packId, entityType },
  );
}

/** "ABC", "T&D" */
const ABBREVIATION = /^[A-Z0-9][A-Z0-9.&-]{1,4}$/;
/**
 * Has to keep in step with the pattern above, which takes one character and one to four more.
 */
const ABBREVIATION_LENGTHS = [2, 3, 4, 5];

/** A few capital letters would be masked wherever they occur, so the pack has to know whose name they shorten. */
function refuseUnconfirmedAbbreviations({ id: packId, payload }: RulesPack): void {
  // Only organisation names are looked at, after normalising the entity type. A short token of
  // another type needs no confirmation and gives none.
  const names = payload.entries
    .filter(({ entityType }) => normalizeRuleEntityType(entityType) === 'org_name')
    .map(({ pattern }) => pattern.trim());
  const confirmed = new Set(names.flatMap(abbreviationsWithin));
  // Every name in the pack may confirm a token, whatever their order. ABC beside ABC 有限公司 passes;
  // beside ABCD 有限公司 it doesn't, because there the letters run on.
  const token = names.find((name) => ABBREVIATION.test(name) && !confirmed.has(name));
  if (token === undefined) return;
  throw new CapabilityRegistryError(
    'CAPABILITY_PACK_CONSENSUS_UNCONFIRMED',
    `短全大写机构条目缺同包全称确认：${packId} → ${token}（共识门控：短简称条目须被另一条目词边界包含）`,
    { packId, token },
  );
}

/** The abbreviations that stand in a longer name as words of their own. */
function abbreviationsWithin(name: string): string[] {
  // Tries each length from each place where a word begins. For ABC 有限公司 the cuts are AB, ABC, "ABC
  // " and "ABC 有": AB ends inside a word and the last two don't fit the pattern, which leaves ABC.
  // A cut equal to the whole name is left out, or each abbreviation would confirm itself.
  return [...name.matchAll(/\b[A-Z0-9]/g)].flatMap(({ index }) =>
    ABBREVIATION_LENGTHS.map((length) => name.slice(index, index + length)).filter(
      (part) => part !== name && ABBREVIATION.test(part) && isWordBoundary(name, index + part.length),
    ),
  );
}

function isWordBoundary(text: string, offset: number): boolean {
  // Past either end of the text the character is undefined and counts as no word character, so a
  // name's end closes a word. Chinese characters don't match \w either, so ABC also ends a word in
  // ABC有限公司.
  const isWordCharacter = (character = '') => /\w/.test(character);
  return isWordCharacter(text[offset - 1]) !== isWordCharacter(text[offset]);
}

// Use

/** A registry that could not be read has no packs. */
export function activePacks(registry: CapabilityRegistry): readonly CapabilityPackV1[] {
  return registry.isOperational() ? registry.resolveAssembly().packs : [];
}

/**
 * The one method needed from an engine, so that a test can pass a plain object.
 */
interface RuleReceiver {
  applyRuntimeRuleUpdate(update: RuntimeRuleUpdate): unknown;
}

export interface AppliedProfile {
  derivedCount: number;
  applied: number;
  hardwareTierHint: CapabilityProfileV1['hardwareTierHint'];
}

/** Gives an engine the texts that the profile in force always masks. */
export function applyCapabilityProfile(engine: RuleReceiver, registry: CapabilityRegistry): AppliedProfile {
  // Nothing is applied from a registry that was not read, and the hint falls back to the default
  // one.
  if (!registry.isOperational()) return { derivedCount: 0, applied: 0, hardwareTierHint: 'standard' };
  const { profile, packs } = registry.resolveAssembly();
  const { matchTextNormalization } = profile.normalization;
  // Refused before the first update, so the engine is never left with part of the rules.
  if (matchTextNormalization !== 'default') {
    throw new CapabilityRegistryError(
      'CAPABILITY_NORMALIZATION_UNSUPPORTED',
      `归一参数档未支持：${matchTextNormalization}（主线仅 default 档；变体侧档值归阶段 2 设值承载）`,
    );
  }
  const rules = deriveRules(packs);
  for (const { entityType, pattern } of rules) {
    // Despite its name, the type "whitelist" here marks texts to mask, not texts to spare.
    engine.applyRuntimeRuleUpdate({ entityType, pattern, ruleType: 'whitelist' });
  }
  return {
    derivedCount: rules.length,
    applied: rules.length,
    hardwareTierHint: profile.hardwareTierHint,
  };
}

/**
 * Drops repeats within a pack by entity type and normalised text; the first spelling wins. The
 * pack id is part of the key, so the same text from two packs gives two rules. The normalised text
 * serves only for the key and for skipping blanks: the engine receives the pattern as it was cut.
 */
function deriveRules(packs: readonly CapabilityPackV1[]): { entityType: string; pattern: string }[] {
  const rules = new Map<string, { entityType: string; pattern: string }>();
  for (const pack of packs) {
    if (pack.kind !== 'rules') continue;
    for (const entry of pack.payload.entries) {
      const entityType = normalizeRuleEntityType(entry.entityType);
      // Splits at blank lines, including those that hold only spaces. A single line break stays
      // inside the text.
      for (const pattern of entry.pattern.split(/\n\s*\n/)) {
        const text = normalizeRuleMatchText(pattern);
        const key = [pack.id, entityType, text].join('\0');
        if (text && !rules.has(key)) rules.set(key, { entityType, pattern });
      }
    }
  }
  return [...rules.values()];
}

/**
 * Packs of other kinds answer with both flags off, so it can be mapped over a whole assembly.
 */
export function exportConfigPackFlags(pack: CapabilityPackV1): ExportConfigPayload {
  if (pack.kind !== 'export-config') return { replacementsReport: false, healDanglingFontRels: false };
  const { replacementsReport, healDanglingFontRels } = pack.payload;
  return { replacementsReport, healDanglingFontRels };
}

/** Whether the records have exactly the fields that a pack of the profile in force declares, in their order. */
export function matchesPseudonymMapRecordFields(records: unknown, registry: CapabilityRegistry): boolean {
  if (!Array.isArray(records) || records.length === 0) return false;
  // Field lists are compared as JSON, which keeps both their order and the borders between names:
  // ["ab"] and ["a","b"] differ. Without a pack of this kind the set is empty and no record
  // matches.
  const declared = new Set(
    activePacks(registry).flatMap((pack) =>
      pack.kind === 'pseudonym-map' ? [JSON.stringify(pack.payload.occurrencesRecordFields)] : [],
    ),
  );
  // Each record is looked up on its own, so with several such packs the records of one list may
  // follow different declarations.
  return records.every((record) => isObject(record) && declared.has(JSON.stringify(Object.keys(record))));
}
