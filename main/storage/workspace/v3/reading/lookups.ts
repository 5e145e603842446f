// The indexes of a file, by which single records are found. For callers outside the application, which itself reads lists
// whole.

import type { ZipEntry } from '#main/base/zip/zip-directory.ts';
import type { DiskIndex } from '#main/storage/disk-index/disk-index.ts';
import { validatePersisted } from '#main/storage/disk-index/manifest.ts';
import { fieldsOf, isOneOf } from '#shared/unknown-values.ts';
import {
  documentEntries,
  type ProjectLookup,
  projectLookupFolder,
  type QavV3DocumentManifest,
  type QavV3Manifest,
  segmentFingerprint,
} from '../layout.ts';
import { V3_PROJECT_MODE_COLLECTIONS } from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { isWithin } from '../primitives/records.ts';
import { countItems, type SegmentDescriptor } from '../primitives/segments.ts';
import type { EntryAccess } from './archive.ts';

/** id|…, ordinal|…, page:12|… */
const REVIEW_SORT_KEY = /^(?:id|ordinal|page:(?:0|[1-9]\d{0,15}))\|/;

type Entries = ReadonlyMap<string, ZipEntry>;

/** A file opens without them too. */
export function dropUnsoundLookups({ documents, global }: QavV3Manifest, entries: Entries): void {
  // Changes the manifest in place, so that a reader finds no lookup at all where one doesn't fit
  // its list.
  for (const document of documents) if (!hasSoundLookup(document, entries)) delete document.reviewLookup;
  // isSound has to come before the tests of records and buckets, since it proves that the lookup
  // has these members. The sort keys at both ends of each bucket must start with the name of the
  // collection, so a lookup of another list doesn't pass.
  const sound = Object.entries(fieldsOf(global.projectModeLookups)).filter(
    ([collection, lookup]) =>
      isOneOf(collection, V3_PROJECT_MODE_COLLECTIONS) &&
      isSound(lookup, global.projectModeCollections[collection], projectLookupFolder(collection), entries) &&
      lookup.records === countItems(global.projectModeCollections[collection]) &&
      lookup.buckets.every(({ first, last }) =>
        [first, last].every((sortKey) => sortKey.startsWith(`${collection}|`)),
      ),
  );
  // With none left the member is removed, not kept as an empty object.
  if (sound.length > 0) global.projectModeLookups = Object.fromEntries(sound);
  else delete global.projectModeLookups;
}

function hasSoundLookup(
  { id, fileKind, reviewLookup: lookup, collections, reviewEntityCount }: QavV3DocumentManifest,
  entries: Entries,
): boolean {
  // Undefined when the entities aren't in segments; the fingerprint is then taken of that.
  const segments = collections['review.entities'];
  if (!isSound(lookup, segments, documentEntries(id).lookupFolder, entries)) return false;
  const { entityRecords, idRecords, pageRecords } = lookup;
  // The counts must agree with the document, the segments and each other. With 10 entities, 10 id
  // records and 12 page records, records has to be 32.
  return (
    fileKind === 'pdf' &&
    isOneOf(lookup.layoutVersion, [1, 2]) &&
    entityRecords === reviewEntityCount &&
    entityRecords === countItems(segments) &&
    isWithin(idRecords, 0, entityRecords) &&
    isWithin(pageRecords, entityRecords) &&
    lookup.records === entityRecords + idRecords + pageRecords &&
    lookup.buckets.every(({ first, last }) => REVIEW_SORT_KEY.test(first) && REVIEW_SORT_KEY.test(last))
  );
}

function isSound(
  lookup: unknown,
  segments: readonly SegmentDescriptor[] | undefined,
  folder: string,
  entries: Entries,
): lookup is ProjectLookup {
  // The validator reports a fault by throwing. Here a bad lookup is just one to drop, so the error
  // becomes false.
  try {
    validatePersisted(lookup);
  } catch {
    return false;
  }
  // The fingerprint ties the lookup to the very segments it was built from, so one left over from
  // an earlier list fails. Of the buckets only presence and size are compared here; their digests
  // are compared in verifyAllEntries.
  return (
    fieldsOf(lookup).sourceFingerprint === segmentFingerprint(segments) &&
    lookup.buckets.every(({ name, bytes }) => entries.get(`${folder}/${name}`)?.size === bytes)
  );
}

/** Loaded only for whoever asks. */
export async function openLookup(
  file: EntryAccess,
  lookup: ProjectLookup | undefined,
  folder: string,
  signal?: AbortSignal,
): Promise<DiskIndex | undefined> {
  if (!lookup) return undefined;
  const { DiskIndex } = await import('#main/storage/disk-index/disk-index.ts');
  // Buckets are read through the file, so its closed check applies to them, and each is held to
  // the limit of a single line. The signal given at opening goes with every such read.
  return DiskIndex.openPersisted(lookup, ({ name }) =>
    file.readEntry(`${folder}/${name}`, V3_LIMITS.maxLineBytes, signal),
  );
}
