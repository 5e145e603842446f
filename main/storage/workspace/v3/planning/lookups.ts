// The indexes by which a reader finds single records. One whose list hasn't changed is copied, not built again.

import { join } from 'node:path';
import { DiskIndex } from '#main/storage/disk-index/disk-index.ts';
import type { PersistedIndexManifest } from '#main/storage/disk-index/manifest.ts';
import { jsonBytes } from '#main/storage/disk-index/queries.ts';
import type { IndexRecord, RecordStream } from '#main/storage/disk-index/records.ts';
import { codeOf } from '#shared/errors.ts';
import { fieldsOf } from '#shared/unknown-values.ts';
import {
  demand,
  documentEntries,
  type ProjectLookup,
  projectLookupFolder,
  QavV3ArchiveError,
  type QavV3DocumentManifest,
  type ReviewLookup,
  segmentFingerprint,
} from '../layout.ts';
import { isFilledText, projectCollectionKey, reviewEntityPages } from '../lookup-keys.ts';
import type { ProjectCollection } from '../primitives/fields.ts';
import type { SegmentDescriptor } from '../primitives/segments.ts';
import type { ArchivePlan, EntrySource, StagedDocumentReader } from './plan.ts';

const REVIEW_BUCKET_BYTES = 512 * 1024;
/** A small finding stands in its page's record too, so that a page needs no second query. */
const MAX_INLINE_BYTES = 2048;
/** Each bucket is read once, when the archive reaches it. */
const NO_CACHE = 64;
/** One merge then does for some 100,000 findings of a document, and each record is read back once. */
const LONG_RUNS = { runBytes: 12 * 1024 ** 2, runRecords: 60_000 };

/** `entities` is read only when the lookup has to be built. */
export async function planReviewLookup(
  plan: ArchivePlan,
  document: QavV3DocumentManifest,
  entities: RecordStream<unknown>,
  previous?: StagedDocumentReader,
): Promise<ReviewLookup | undefined> {
  if (document.fileKind !== 'pdf') return undefined;
  const segments = document.collections['review.entities'] ?? [];
  const sourceFingerprint = segmentFingerprint(segments);
  const { lookupFolder } = documentEntries(document.id);
  const stored = previous?.manifest.reviewLookup;
  if (previous && stored?.sourceFingerprint === sourceFingerprint)
    return copyLookup(plan, previous, stored, lookupFolder);
  if (segments.length === 0) return undefined;

  const counts = { entityRecords: 0, idRecords: 0, pageRecords: 0 };
  async function* records(): AsyncGenerator<IndexRecord> {
    for await (const entity of entities) {
      const pages = reviewEntityPages(entity);
      const ordinal = counts.entityRecords++;
      const key = String(ordinal);
      const body = { ordinal, entity };
      yield { namespace: 'ordinal', key, value: body };
      const isInline = pages.size === 1 && jsonBytes(entity) <= MAX_INLINE_BYTES;
      counts.pageRecords += pages.size;
      for (const page of pages) yield { namespace: `page:${page}`, key, value: isInline ? body : ordinal };
      const { id } = fieldsOf(entity);
      if (!isFilledText(id)) continue;
      counts.idRecords += 1;
      yield { namespace: 'id', key: id, value: ordinal };
    }
  }
  const built = await buildLookup(
    plan,
    `review-lookup-${document.id}`,
    lookupFolder,
    records(),
    REVIEW_BUCKET_BYTES,
  ).catch((cause: unknown) => {
    if (codeOf(cause) !== 'QAV_V3_INDEX_DUPLICATE') throw cause;
    throw new QavV3ArchiveError('QAV_V3_DOCUMENT_ENTITY_ID_DUPLICATE', '文档存在重复审查实体标识', { cause });
  });
  demand(
    counts.entityRecords === document.reviewEntityCount &&
      built.records === counts.entityRecords + counts.idRecords + counts.pageRecords,
    'QAV_V3_DOCUMENT_INDEX_COUNT',
    '文档实体查询索引与来源数量不一致',
  );
  return { ...built, layoutVersion: 2, sourceFingerprint, ...counts };
}

/** `items` is read only when the lookup has to be built. */
export async function planProjectLookup(
  plan: ArchivePlan,
  collection: ProjectCollection,
  segments: readonly SegmentDescriptor[],
  items: RecordStream<unknown>,
): Promise<ProjectLookup> {
  const { fallbackReader: previous, snapshot } = plan.request;
  const sourceFingerprint = segmentFingerprint(segments);
  const folder = projectLookupFolder(collection);
  // The reader has held the stored lookup's fingerprint against its segments.
  const stored = previous?.manifest.global.projectModeLookups?.[collection];
  if (
    previous?.manifest.projectId === snapshot.projectId &&
    stored?.sourceFingerprint === sourceFingerprint
  ) {
    return copyLookup(plan, previous, stored, folder);
  }
  async function* records(): AsyncGenerator<IndexRecord> {
    for await (const value of items)
      yield { namespace: collection, key: projectCollectionKey(collection, value), value };
  }
  return { ...(await buildLookup(plan, `lookup-${collection}`, folder, records())), sourceFingerprint };
}

function copyLookup<Lookup extends ProjectLookup>(
  plan: ArchivePlan,
  from: EntrySource,
  lookup: Lookup,
  entryFolder: string,
): Lookup {
  for (const { name, bytes } of lookup.buckets) plan.copy(from, `${entryFolder}/${name}`, bytes);
  return lookup;
}

async function buildLookup(
  plan: ArchivePlan,
  name: string,
  entryFolder: string,
  records: RecordStream,
  bucketBytes?: number,
): Promise<PersistedIndexManifest> {
  // The number keeps ids apart that differ only in case, which some file systems would take for one.
  const root = join(plan.spool.folder, `${name}-${plan.cleanUps.length}`);
  const index = await DiskIndex.create(root, records, { ...LONG_RUNS, bucketBytes, cacheBytes: NO_CACHE });
  const snapshot = await index.archiveSnapshot();
  plan.cleanUps.push(async () => {
    await snapshot.close();
    await index.dispose();
  });
  for (const bucket of snapshot.manifest.buckets) {
    plan.add(`${entryFolder}/${bucket.name}`, bucket.bytes, () => snapshot.openBucket(bucket.name));
  }
  return snapshot.manifest;
}
