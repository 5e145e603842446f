// The entries of one document.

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
  V3_PAYLOAD_FIELDS,
  V3_SEGMENTED_COLLECTIONS,
} from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { spoolPayload } from '../primitives/payloads.ts';
import { countItems } from '../primitives/segments.ts';
import { type ArchivePlan, encodeJsonEntry } from './plan.ts';

const SMALL_MEMBER_BYTES = 64 * 1024;

export async function planDocument(
  plan: ArchivePlan,
  document: SnapshotDocument,
): Promise<QavV3DocumentManifest> {
  const { id, fileName, fileKind, relativePath = null, route, legacyOffice } = document;
  const names = documentEntries(id);
  const { sources } = plan.request;
  // A document may be called "constructor".
  const source = Object.hasOwn(sources, id) && sources[id];
  demand(source, 'QAV_V3_SOURCE_MISSING', `缺少文档源文件：${fileName}`);
  assertCount(source.uncompressedBytes, 'QAV_V3_SOURCE_INVALID', '源文件大小');
  withinLimit(source.uncompressedBytes, V3_LIMITS.maxSourceBytes, `文档 ${id} 的源文件超过 8 GiB`);
  const meta = encodeJsonEntry(
    { relativePath, route, legacyOffice },
    V3_LIMITS.maxBaseStateBytes,
    `文档 ${id} 元数据`,
  );
  const shell = encodeJsonEntry(shellStateOf(document), V3_LIMITS.maxShellStateBytes, `文档 ${id} 轻量状态`);
  const base = encodeJsonEntry(lightStateOf(document), V3_LIMITS.maxBaseStateBytes, `文档 ${id} 基础状态`);
  const payloads = await planPayloads(plan, document);
  const collections: QavV3DocumentManifest['collections'] = {};
  for (const collection of V3_SEGMENTED_COLLECTIONS) {
    const segments = await plan.addList(
      fieldValue(document, collection),
      names.segmentPrefix(collection),
      `文档 ${id} ${collection}`,
    );
    if (segments.length > 0) collections[collection] = segments;
  }

  const sourceEntry = sourceEntryOf(document);
  plan.entries.push(
    { name: names.meta, data: meta },
    { name: names.shell, data: shell },
    { name: names.base, data: base },
  );
  // Not compressed, so that a range of it can be read directly.
  plan.add(sourceEntry, source.uncompressedBytes, () => source.open(), false);
  const count = (collection: DocumentCollection) => countItems(collections[collection]);
  return {
    id,
    fileName,
    fileKind,
    sourceEntry,
    sourceBytes: source.uncompressedBytes,
    metaEntry: names.meta,
    shellStateEntry: names.shell,
    shellStateBytes: shell.length,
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
 * The checkpoint of a large spreadsheet alone is more than a shell may hold. The base state has it as well, and the
 * reader lays the shell over that, member by member.
 */
function shellStateOf(document: SnapshotDocument): unknown {
  const state = lightStateOf(document);
  if (!exceedsJsonEntryLimit(state, V3_LIMITS.maxShellStateBytes)) return state;
  for (const record of [state.detection, state.review]) {
    for (const [member, value] of Object.entries(record))
      if (exceedsJsonEntryLimit(value, SMALL_MEMBER_BYTES)) delete record[member];
  }
  return state;
}

async function planPayloads(plan: ArchivePlan, document: SnapshotDocument) {
  const { id } = document;
  const payloads: QavV3DocumentManifest['payloads'] = {};
  for (const field of V3_PAYLOAD_FIELDS) {
    const value = fieldValue(document, field);
    if (value === undefined) continue;
    const { manifest, entries } = await spoolPayload(
      value,
      plan.spool,
      documentEntries(id).payloadPrefix(field),
      `文档 ${id} ${field}`,
      field === 'detection.documentText',
    );
    for (const { entry, uncompressedBytes, open } of entries) plan.add(entry, uncompressedBytes, open);
    payloads[field] = manifest;
  }
  return payloads;
}
