// The index of a list that hasn't changed since the previous save is copied, not made again. For callers outside the
// application, which hand the previous file over.

import { buffer } from 'node:stream/consumers';
import { sha256 } from '#main/base/sha256.ts';
import {
  documentEntries,
  type ProjectLookup,
  projectLookupFolder,
  type QavV3DocumentManifest,
  type ReviewLookup,
  segmentFingerprint,
} from '../layout.ts';
import type { ProjectCollection } from '../primitives/fields.ts';
import type { SegmentDescriptor } from '../primitives/segments.ts';
import type { QavV3SecureReader } from '../reader.ts';
import type { ArchivePlan, EntrySource, StagedDocumentReader } from './plan.ts';

export function copyReviewLookup(
  plan: ArchivePlan,
  previous: StagedDocumentReader,
  { id, collections }: QavV3DocumentManifest,
): Promise<ReviewLookup | undefined> {
  const segments = collections['review.entities'] ?? [];
  const folder = documentEntries(id).lookupFolder;
  return copyLookup(plan, previous, previous.manifest.reviewLookup, segments, folder);
}

export async function copyProjectLookup(
  plan: ArchivePlan,
  previous: QavV3SecureReader,
  collection: ProjectCollection,
  segments: readonly SegmentDescriptor[],
): Promise<ProjectLookup | undefined> {
  const { projectId, global } = previous.manifest;
  if (projectId !== plan.request.snapshot.projectId) return undefined;
  const lookup = global.projectModeLookups?.[collection];
  return copyLookup(plan, previous, lookup, segments, projectLookupFolder(collection));
}

async function copyLookup<Lookup extends ProjectLookup>(
  plan: ArchivePlan,
  from: EntrySource,
  lookup: Lookup | undefined,
  segments: readonly SegmentDescriptor[],
  entryFolder: string,
): Promise<Lookup | undefined> {
  if (lookup?.sourceFingerprint !== segmentFingerprint(segments)) return undefined;
  const entryOf = ({ name }: { name: string }) => `${entryFolder}/${name}`;
  // A damaged one would fail the whole save when the new file is read back.
  for (const bucket of lookup.buckets) {
    const digest = await Promise.resolve(from.openEntryStream(entryOf(bucket)))
      .then(buffer)
      .then(sha256)
      .catch(() => undefined);
    if (digest !== bucket.sha256) return undefined;
  }
  for (const bucket of lookup.buckets) plan.copy(from, entryOf(bucket), bucket.bytes);
  return lookup;
}
