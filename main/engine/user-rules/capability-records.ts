// Capability packs and profiles, as administrators write them, and what each field may hold.

import { type Fields, isRecord } from '#shared/unknown-values.ts';

/**
 * What packs of every kind share. Kind and payload are added together below, so that a check of
 * the kind also tells the compiler which payload it has.
 */
interface PackFields {
  schemaVersion: 1;
  id: string;
  version: string;
  /** The language of the pack's texts. */
  lang: string | null;
  /** Packs that must be there too. */
  requires: string[];
}

interface RulesPayload {
  /** A pattern may hold several texts with blank lines between them. */
  entries: { entityType: string; pattern: string }[];
  /** Words that must never become an entry, whoever edits the pack. */
  guardWordLists?: Record<string, string[]>;
}

export interface ExportConfigPayload {
  replacementsReport: boolean;
  healDanglingFontRels: boolean;
}

interface PseudonymMapPayload {
  occurrencesRecordFields: string[];
}

export type RulesPack = PackFields & { kind: 'rules'; payload: RulesPayload };
type ExportConfigPack = PackFields & { kind: 'export-config'; payload: ExportConfigPayload };
type PseudonymMapPack = PackFields & { kind: 'pseudonym-map'; payload: PseudonymMapPayload };
export type CapabilityPackV1 = RulesPack | ExportConfigPack | PseudonymMapPack;

/**
 * References name packs by id and version only; whether such packs exist is settled by the
 * registry after all files are read.
 */
export interface CapabilityProfileV1 {
  schemaVersion: 1;
  id: string;
  /** The version "*" takes any. */
  packRefs: { id: string; version: string }[];
  normalization: { matchTextNormalization: string };
  hardwareTierHint: 'standard' | 'high';
}

/**
 * Stands in when no profile is in force. Its empty reference list means that no pack is used, even
 * if some were read.
 */
export const DEFAULT_CAPABILITY_PROFILE: CapabilityProfileV1 = {
  schemaVersion: 1,
  id: 'default',
  packRefs: [],
  normalization: { matchTextNormalization: 'default' },
  hardwareTierHint: 'standard',
};

/**
 * "my.pack-1" passes; "Pack" and "-a" don't, as an id begins with a lower-case letter or a digit.
 */
const ID = /^[a-z0-9][a-z0-9._-]*$/;
/**
 * Exactly three numbers: "1.0.0" passes, "1.0" and "1.0.0-beta" don't.
 */
const VERSION = /^\d+\.\d+\.\d+$/;
/** "zh", "zh-Hans-CN" */
const LANGUAGE = /^[a-z]{2,3}(?:-[A-Za-z0-9]+)*$/;
/**
 * Typed as unknown so that a value not yet checked can be looked up in it.
 */
const KINDS: readonly unknown[] = ['rules', 'export-config', 'pseudonym-map'];
const PACK_FIELDS = ['schemaVersion', 'id', 'version', 'kind', 'payload', 'lang', 'requires'];
const PROFILE_FIELDS = ['schemaVersion', 'id', 'packRefs', 'normalization', 'hardwareTierHint'];

/**
 * After a call that returns, the compiler takes the condition as true. Later lines rely on this to
 * read fields without casts.
 */
type Demand = (condition: boolean, field: string, problem: string) => asserts condition;

/**
 * Binds the record's name, so a failure reads like "CapabilityPackV1.version must be x.y.z".
 */
function demandFor(recordName: string): Demand {
  return (condition, field, problem) => {
    if (!condition) throw new Error(`${recordName}.${field} ${problem}`);
  };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/**
 * An empty list fails, and so does a list with one blank text.
 */
function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.length > 0 && value.every(isText);
}

function matches(value: unknown, form: RegExp): boolean {
  return typeof value === 'string' && form.test(value);
}

/**
 * Names the first unknown field only. The prefix tells where in the record it stands, such as
 * "payload.".
 */
function refuseUnknownFields(record: Fields, known: readonly string[], prefix: string, demand: Demand): void {
  const unknown = Object.keys(record).find((field) => !known.includes(field));
  demand(unknown === undefined, `${prefix}${unknown}`, 'is an unknown field');
}

/**
 * Stops at the first problem. Unknown fields are looked for before the values, so a misspelt field
 * is reported under its wrong spelling rather than as a missing one. The payload comes last,
 * because its form depends on a kind that has been checked by then.
 */
export function assertCapabilityPackV1(value: unknown): asserts value is CapabilityPackV1 {
  if (!isRecord(value)) throw new Error('CapabilityPackV1 must be an object');
  // The written-out type is required: TypeScript accepts calls of an assertion function only if
  // its name has an explicit type.
  const demand: Demand = demandFor('CapabilityPackV1');
  const { schemaVersion, id, version, kind, payload, lang, requires } = value;
  refuseUnknownFields(value, PACK_FIELDS, '', demand);
  demand(schemaVersion === 1, 'schemaVersion', 'must be 1');
  demand(matches(id, ID), 'id', 'is invalid');
  demand(matches(version, VERSION), 'version', 'must be x.y.z');
  demand(KINDS.includes(kind), 'kind', 'is invalid');
  // Null is the way to say that a pack has no language. Leaving the field out gives undefined,
  // which is refused.
  demand(lang === null || matches(lang, LANGUAGE), 'lang', 'is invalid');
  // An empty list passes, a missing one doesn't.
  const arePackIds = Array.isArray(requires) && requires.every((required) => matches(required, ID));
  demand(arePackIds, 'requires', 'must be an array of pack ids');
  if (kind === 'rules') assertRulesPayload(payload, demand);
  else {
    demand(isRecord(payload), 'payload', 'must be an object');
    if (kind === 'export-config') assertExportConfigPayload(payload, demand);
    else assertPseudonymMapPayload(payload, demand);
  }
}

/**
 * An empty entries list is valid; the pack then adds no texts. Payload and entries are tested
 * together, because entries can only be read once the payload is known to be a record.
 */
function assertRulesPayload(payload: unknown, demand: Demand): void {
  const entries = isRecord(payload) ? payload.entries : undefined;
  demand(isRecord(payload) && Array.isArray(entries), 'payload', 'rules payload must expose entries[]');
  for (const entry of entries as unknown[]) {
    demand(isRecord(entry), 'payload.entries[]', 'must be objects');
    refuseUnknownFields(entry, ['entityType', 'pattern'], 'payload.entries[].', demand);
    for (const field of ['entityType', 'pattern']) {
      demand(isText(entry[field]), `payload.entries[].${field}`, 'must be a non-empty string');
    }
  }
  refuseUnknownFields(payload, ['entries', 'guardWordLists'], 'payload.', demand);
  const { guardWordLists: guards } = payload;
  // Only a missing field skips the guard lists; null goes on to the next check and fails.
  if (guards === undefined) return;
  demand(isRecord(guards), 'payload.guardWordLists', 'must be an object of guard name to word list');
  for (const [name, words] of Object.entries(guards)) {
    demand(isText(name), 'payload.guardWordLists', 'guard name must be non-empty');
    demand(
      isTextList(words),
      `payload.guardWordLists.${name}`,
      'must be a non-empty array of non-empty strings',
    );
  }
}

/**
 * Both flags have to be written out. An absent one is undefined, not false, and is refused.
 */
function assertExportConfigPayload(payload: Fields, demand: Demand): void {
  const flags = ['replacementsReport', 'healDanglingFontRels'];
  refuseUnknownFields(payload, flags, 'payload.', demand);
  for (const flag of flags) {
    demand(typeof payload[flag] === 'boolean', `payload.${flag}`, 'must be a boolean');
  }
}

function assertPseudonymMapPayload(payload: Fields, demand: Demand): void {
  refuseUnknownFields(payload, ['occurrencesRecordFields'], 'payload.', demand);
  demand(
    isTextList(payload.occurrencesRecordFields),
    'payload.occurrencesRecordFields',
    'must be a non-empty array of non-empty strings',
  );
}

/**
 * A new profile field has to be added to the list of known fields as well as here, or every
 * profile that uses it is refused.
 */
export function assertCapabilityProfileV1(value: unknown): asserts value is CapabilityProfileV1 {
  if (!isRecord(value)) throw new Error('CapabilityProfileV1 must be an object');
  const demand: Demand = demandFor('CapabilityProfileV1');
  const { schemaVersion, id, packRefs, normalization, hardwareTierHint } = value;
  refuseUnknownFields(value, PROFILE_FIELDS, '', demand);
  demand(schemaVersion === 1, 'schemaVersion', 'must be 1');
  demand(matches(id, ID), 'id', 'is invalid');

  demand(Array.isArray(packRefs), 'packRefs', 'must be an array');
  for (const reference of packRefs as unknown[]) {
    demand(isRecord(reference), 'packRefs[]', 'must be objects');
    refuseUnknownFields(reference, ['id', 'version'], 'packRefs[].', demand);
    // The version isn't held to the x.y.z form, since "*" has to pass. Any other text is accepted
    // here and simply matches no pack later.
    for (const field of ['id', 'version']) {
      demand(isText(reference[field]), `packRefs[].${field}`, 'must be a non-empty string');
    }
  }

  demand(isRecord(normalization), 'normalization', 'must be an object');
  refuseUnknownFields(normalization, ['matchTextNormalization'], 'normalization.', demand);
  // Any name passes at this point; an unsupported one fails when the profile is applied.
  demand(
    isText(normalization.matchTextNormalization),
    'normalization.matchTextNormalization',
    'must be a non-empty string',
  );
  const isTier = hardwareTierHint === 'standard' || hardwareTierHint === 'high';
  demand(isTier, 'hardwareTierHint', 'must be standard or high');
}
