// The entries of one document: from the snapshot, or copied from the previous file where they were never loaded.

import type { WorkspaceSource } from '#main/storage/workspace/container-zip.ts';
import { exceedsJsonEntryLimit } from '#main/storage/workspace/v2/snapshot-records.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import {
  assertCount,
  demand,
  documentEntries,
  fieldValue,
  lightStateOf,
  listOf,
  type QavV3DocumentManifest,
  type SnapshotDocument,
  sourceEntryOf,
  withinLimit,
} from '../layout.ts';
import type { DocumentMarkers } from '../markers.ts';
import {
  type DocumentCollection,
  V3_PAYLOAD_FIELDS,
  V3_SEGMENTED_COLLECTIONS,
} from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { type PayloadManifest, spoolPayload } from '../primitives/payloads.ts';
import { isWithin } from '../primitives/records.ts';
import {
  countItems,
  type PlannedSegment,
  planArraySegments,
  spoolStreamSegments,
} from '../primitives/segments.ts';
import {
  type ArchivePlan,
  encodeJsonEntry,
  ownMember,
  type ReviewEntitySource,
  type StagedDocumentReader,
} from './plan.ts';

const REVIEWED = 'review.entities';
const SMALL_MEMBER_BYTES = 64 * 1024;

type MarkedDocument = SnapshotDocument & DocumentMarkers;

/** What is written anew at every save. */
interface FreshParts {
  source: WorkspaceSource;
  meta: Buffer;
  shell: Buffer;
  pageEdits?: ReviewEntitySource;
}

export async function planDocument(
  plan: ArchivePlan,
  document: MarkedDocument,
): Promise<QavV3DocumentManifest> {
  const { id, fileName, fileKind, relativePath = null, route, legacyOffice } = document;
  const pageEdits = ownMember(plan.request.reviewEntitySources, id);
  demand(
    !pageEdits || (isOneOf(fileKind, ['pdf', 'docx', 'markdown']) && isWithin(pageEdits.entityCount, 0)),
    'QAV_V3_REVIEW_STATE_SOURCE',
    `文档 ${id} 的页级编辑保存来源无效`,
  );
  const source = ownMember(plan.request.sources, id);
  demand(source, 'QAV_V3_SOURCE_MISSING', `缺少文档源文件：${fileName}`);
  assertCount(source.uncompressedBytes, 'QAV_V3_SOURCE_INVALID', '源文件大小');
  withinLimit(source.uncompressedBytes, V3_LIMITS.maxSourceBytes, `文档 ${id} 的源文件超过 8 GiB`);
  const meta = encodeJsonEntry(
    { relativePath, route, legacyOffice },
    V3_LIMITS.maxBaseStateBytes,
    `文档 ${id} 元数据`,
  );
  const isUnloaded = document.__qavV3Lazy?.unloaded;
  // An unloaded document keeps its old base state, so what its shell left out would be lost.
  const shellState = isUnloaded ? lightStateOf(document) : shellStateOf(document);
  const shell = encodeJsonEntry(shellState, V3_LIMITS.maxShellStateBytes, `文档 ${id} 轻量状态`);
  return (isUnloaded ? planUnloaded : planLoaded)(plan, document, {
    source,
    meta,
    shell,
    pageEdits,
  });
}

/**
 * The checkpoint of a large spreadsheet alone is more than a shell may hold. The base state has it as well, and the
 * reader lays the shell over that, member by member.
 */
function shellStateOf(document: MarkedDocument): unknown {
  const state = lightStateOf(document);
  if (!exceedsJsonEntryLimit(state, V3_LIMITS.maxShellStateBytes)) return state;
  for (const record of [state.detection, state.review]) {
    for (const [member, value] of Object.entries(record))
      if (exceedsJsonEntryLimit(value, SMALL_MEMBER_BYTES)) delete record[member];
  }
  return state;
}

async function planLoaded(
  plan: ArchivePlan,
  document: MarkedDocument,
  fresh: FreshParts,
): Promise<QavV3DocumentManifest> {
  const { id, fileName, fileKind } = document;
  const names = documentEntries(id);
  const left = leftOnDisk(plan, document, fresh);
  const base = encodeJsonEntry(lightStateOf(document), V3_LIMITS.maxBaseStateBytes, `文档 ${id} 基础状态`);
  const payloads = await planPayloads(plan, document, left);

  const collections: QavV3DocumentManifest['collections'] = {};
  for (const collection of V3_SEGMENTED_COLLECTIONS) {
    if (left?.collections.includes(collection)) {
      const segments = plan.copySegments(left.previous, left.previous.manifest.collections[collection]);
      if (segments.length > 0) collections[collection] = segments;
      continue;
    }
    const segments = await (collection === REVIEWED && fresh.pageEdits
      ? spoolPageEdits(plan, id, fresh.pageEdits)
      : planArraySegments(
          fieldValue(document, collection),
          names.segmentPrefix(collection),
          `文档 ${id} ${collection}`,
        ));
    if (segments.length > 0) collections[collection] = plan.addSegments(segments);
  }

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
        : count(REVIEWED),
    ocrPageCount: count('detection.ocrCachePages'),
  };
}

async function planUnloaded(
  plan: ArchivePlan,
  document: MarkedDocument,
  fresh: FreshParts,
): Promise<QavV3DocumentManifest> {
  const { id, fileName } = document;
  const isStaged = document.__qavV3Lazy?.origin === 'stage';
  const previous = isStaged ? ownMember(plan.request.fallbackDocumentReaders, id) : inPreviousFile(plan, id);
  demand(
    previous?.manifest,
    'QAV_V3_LAZY_SOURCE_MISSING',
    `文档 ${fileName} 的磁盘状态已经失效，不能安全保存`,
  );
  demand(
    previous.manifest.id === id && isSameFile(previous, document),
    'QAV_V3_LAZY_SOURCE_MISMATCH',
    `文档 ${fileName} 的磁盘状态不一致`,
  );

  const { reviewLookup: _unread, ...stored } = previous.manifest;
  plan.copy(previous, stored.baseStateEntry, stored.baseStateBytes);
  for (const payload of Object.values(stored.payloads)) copyPayload(plan, previous, payload);
  for (const [collection, segments] of Object.entries(stored.collections)) {
    if (collection !== REVIEWED || !fresh.pageEdits) plan.copySegments(previous, segments);
  }
  const manifest = { ...stored, ...addFreshParts(plan, document, fresh) };
  if (!fresh.pageEdits) return manifest;
  const segments = await spoolPageEdits(plan, id, fresh.pageEdits);
  // Listed even when empty, so that findings in the copied base state don't come back.
  manifest.collections = { ...stored.collections, [REVIEWED]: plan.addSegments(segments) };
  manifest.reviewEntityCount = fresh.pageEdits.entityCount;
  return manifest;
}

/** What a partly loaded document still has in the previous file; nothing for a whole one. */
function leftOnDisk(plan: ArchivePlan, document: MarkedDocument, { pageEdits }: FreshParts) {
  const { id, fileName, __qavV3Partial: marker } = document;
  const collections = listOf(marker?.unloadedCollections).filter(
    (collection) => collection !== REVIEWED || !pageEdits,
  );
  const payloads = Object.keys(marker?.unloadedPayloads ?? {});
  if (collections.length + payloads.length === 0) return undefined;
  const previous = inPreviousFile(plan, id);
  demand(
    marker?.schemaVersion === 1 && marker.origin === 'archive' && previous,
    'QAV_V3_PARTIAL_SOURCE_MISSING',
    `文档 ${fileName} 的部分磁盘状态已经失效，不能安全保存`,
  );
  demand(
    isSameFile(previous, document),
    'QAV_V3_PARTIAL_SOURCE_MISMATCH',
    `文档 ${fileName} 的部分磁盘状态不一致`,
  );
  return { previous, collections, payloads };
}

async function planPayloads(
  plan: ArchivePlan,
  document: MarkedDocument,
  left: ReturnType<typeof leftOnDisk>,
) {
  const { id, fileName } = document;
  const payloads: QavV3DocumentManifest['payloads'] = {};
  for (const field of V3_PAYLOAD_FIELDS) {
    const value = fieldValue(document, field);
    if (left?.payloads.includes(field)) {
      const stored = left.previous.manifest.payloads[field];
      demand(stored, 'QAV_V3_PARTIAL_SOURCE_MISSING', `文档 ${fileName} 的磁盘载荷 ${field} 不存在`);
      copyPayload(plan, left.previous, stored);
      payloads[field] = stored;
    } else if (value !== undefined) {
      const prefix = documentEntries(id).payloadPrefix(field);
      const spooled = await spoolPayload(
        value,
        plan.spool,
        prefix,
        `文档 ${id} ${field}`,
        field === 'detection.documentText',
      );
      for (const { entry, uncompressedBytes, open } of spooled.entries)
        plan.add(entry, uncompressedBytes, open);
      payloads[field] = spooled.manifest;
    }
  }
  return payloads;
}

function addFreshParts(
  plan: ArchivePlan,
  document: MarkedDocument,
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

async function spoolPageEdits(
  plan: ArchivePlan,
  id: string,
  { entities, entityCount }: ReviewEntitySource,
): Promise<PlannedSegment[]> {
  const segments = await spoolStreamSegments(
    entities,
    documentEntries(id).segmentPrefix(REVIEWED),
    `文档 ${id} ${REVIEWED}`,
    plan.spool,
  );
  demand(
    countItems(segments) === entityCount,
    'QAV_V3_REVIEW_STATE_SOURCE',
    `文档 ${id} 的页级编辑实体数量不一致`,
  );
  return segments;
}

function copyPayload(plan: ArchivePlan, previous: StagedDocumentReader, payload: PayloadManifest): void {
  for (const { entry, uncompressedBytes } of payload.chunks ? payload.chunks : [payload])
    plan.copy(previous, entry, uncompressedBytes);
}

function inPreviousFile(
  { request: { fallbackReader: reader } }: ArchivePlan,
  id: string,
): StagedDocumentReader | undefined {
  const manifest = reader?.findDocument(id);
  return reader && manifest && { manifest, openEntryStream: (name) => reader.openEntryStream(name) };
}

function isSameFile({ manifest }: StagedDocumentReader, { fileKind, fileName }: MarkedDocument): boolean {
  return manifest.fileKind === fileKind && manifest.fileName === fileName;
}
