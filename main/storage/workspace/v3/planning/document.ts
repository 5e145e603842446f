// The entries of one document.

import type { WorkspaceSource } from '#main/storage/workspace/container-zip.ts';
import { exceedsJsonEntryLimit } from '#main/storage/workspace/v2/snapshot-records.ts';
import {
  assertCount,
  demand,
  documentEntries,
  fieldValue,
  lightStateOf,
  type QavV3DocumentManifest,
  type SnapshotDocument,
  sourceEntryOf,
  withinLimit,
} from '../layout.ts';
import {
  type DocumentCollection,
  type PayloadField,
  V3_PAYLOAD_FIELDS,
  V3_SEGMENTED_COLLECTIONS,
} from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { type PayloadManifest, spoolPayload } from '../primitives/payloads.ts';
import { countItems, type SegmentDescriptor } from '../primitives/segments.ts';
import { type ArchivePlan, encodeJsonEntry, ownMember } from './plan.ts';

/**
 * In bytes of JSON. When the whole light state is too large for a shell, a detection or review
 * member above this is dropped from it.
 */
const SMALL_MEMBER_BYTES = 64 * 1024;

/** What is written anew at every save. */
interface FreshParts {
  source: WorkspaceSource;
  meta: Buffer;
  shell: Buffer;
}

/** What isn't taken from the snapshot: each adds its entries itself. */
export interface PartsElsewhere {
  /**
   * Called when the turn of its field comes in `planDocument`, not before. A field without a
   * function here is read from the snapshot.
   */
  payloads: Partial<Record<PayloadField, () => PayloadManifest>>;
  lists: Partial<Record<DocumentCollection, () => SegmentDescriptor[] | Promise<SegmentDescriptor[]>>>;
}

/**
 * The order matters for failures: the source is checked and the small states are encoded first, so
 * a missing source or a state over its limit throws before anything is spooled or added to the
 * plan.
 */
export async function planDocument(
  plan: ArchivePlan,
  document: SnapshotDocument,
  elsewhere?: PartsElsewhere,
): Promise<QavV3DocumentManifest> {
  const { id, fileName, fileKind } = document;
  const names = documentEntries(id);
  const fresh = freshPartsOf(plan, document, shellStateOf(document));
  const base = encodeJsonEntry(lightStateOf(document), V3_LIMITS.maxBaseStateBytes, `文档 ${id} 基础状态`);
  const payloads: QavV3DocumentManifest['payloads'] = {};
  for (const field of V3_PAYLOAD_FIELDS) {
    const payload = elsewhere?.payloads[field]?.() ?? (await addPayload(plan, document, field));
    if (payload) payloads[field] = payload;
  }
  const collections: QavV3DocumentManifest['collections'] = {};
  for (const collection of V3_SEGMENTED_COLLECTIONS) {
    // An empty list from elsewhere is still an answer: `??` falls back to the snapshot only where
    // there is no function. The `await` serves both kinds of function, those that return an array
    // and those that return a promise.
    const segments = await (elsewhere?.lists[collection]?.() ??
      plan.addList(
        fieldValue(document, collection),
        names.segmentPrefix(collection),
        `文档 ${id} ${collection}`,
      ));
    if (segments.length > 0) collections[collection] = segments;
  }

  // Counted from the planned segments, not from the snapshot, so that lists from elsewhere count
  // too. An image with 3 active and 2 deleted boxes has a `reviewEntityCount` of 5.
  const count = (collection: DocumentCollection) => countItems(collections[collection]);
  return {
    id,
    fileName,
    fileKind,
    ...addFreshParts(plan, document, fresh, base),
    baseStateEntry: names.base,
    baseStateBytes: base.length,
    payloads,
    collections,
    entityCount: count('detection.entities'),
    reviewEntityCount:
      document.review.kind === 'image'
        ? count('review.activeBBoxes') + count('review.deletedBBoxes')
        : count('review.entities'),
    ocrPageCount: count('detection.ocrCachePages'),
  };
}

/**
 * Checks and encodes, but adds nothing to the plan. That is left to `addFreshParts`, so that a
 * caller can do other fallible work in between.
 */
export function freshPartsOf(plan: ArchivePlan, document: SnapshotDocument, shellState: unknown): FreshParts {
  const { id, fileName, relativePath = null, route, legacyOffice } = document;
  const source = ownMember(plan.request.sources, id);
  demand(source, 'QAV_V3_SOURCE_MISSING', `缺少文档源文件：${fileName}`);
  assertCount(source.uncompressedBytes, 'QAV_V3_SOURCE_INVALID', '源文件大小');
  withinLimit(source.uncompressedBytes, V3_LIMITS.maxSourceBytes, `文档 ${id} 的源文件超过 8 GiB`);
  const meta = encodeJsonEntry(
    { relativePath, route, legacyOffice },
    V3_LIMITS.maxBaseStateBytes,
    `文档 ${id} 元数据`,
  );
  const shell = encodeJsonEntry(shellState, V3_LIMITS.maxShellStateBytes, `文档 ${id} 轻量状态`);
  return { source, meta, shell };
}

/**
 * `base` is left out for an unloaded document, whose old base state is copied under the manifest's
 * stored entry name instead.
 */
export function addFreshParts(
  plan: ArchivePlan,
  document: SnapshotDocument,
  { source, meta, shell }: FreshParts,
  base?: Buffer,
) {
  const names = documentEntries(document.id);
  const sourceEntry = sourceEntryOf(document);
  plan.entries.push({ name: names.meta, data: meta }, { name: names.shell, data: shell });
  if (base) plan.entries.push({ name: names.base, data: base });
  // Not compressed, so that a range of it can be read directly.
  plan.add(sourceEntry, source.uncompressedBytes, () => source.open(), false);
  return {
    sourceEntry,
    sourceBytes: source.uncompressedBytes,
    metaEntry: names.meta,
    shellStateEntry: names.shell,
    shellStateBytes: shell.length,
  };
}

/**
 * The checkpoint of a large spreadsheet alone is more than a shell may hold. The base state has it as well, and the
 * reader lays the shell over that, member by member.
 */
function shellStateOf(document: SnapshotDocument): unknown {
  // The `delete` below changes this object in place. It relies on `lightStateOf` building its
  // records anew, since `planDocument` calls it again for the base state, which has to stay
  // complete.
  const state = lightStateOf(document);
  if (!exceedsJsonEntryLimit(state, V3_LIMITS.maxShellStateBytes)) return state;
  // Every member over 64 KiB goes, not just enough of them to fit: one of 70 KiB is dropped and
  // one of 10 KiB stays. If the rest is still too large, `encodeJsonEntry` throws.
  for (const record of [state.detection, state.review]) {
    for (const [member, value] of Object.entries(record))
      if (exceedsJsonEntryLimit(value, SMALL_MEMBER_BYTES)) delete record[member];
  }
  return state;
}

async function addPayload(
  plan: ArchivePlan,
  document: SnapshotDocument,
  field: PayloadField,
): Promise<PayloadManifest | undefined> {
  const { id } = document;
  const value = fieldValue(document, field);
  // Only `undefined` means that there is no payload. A `null` is spooled like other values.
  if (value === undefined) return undefined;
  const { manifest, entries } = await spoolPayload(
    value,
    plan.spool,
    documentEntries(id).payloadPrefix(field),
    `文档 ${id} ${field}`,
    field === 'detection.documentText',
  );
  for (const { entry, uncompressedBytes, open } of entries) plan.add(entry, uncompressedBytes, open);
  return manifest;
}
