// A document of which parts stay where they are: in the previous file, or with an owner outside. For callers outside the
// application, whose snapshots mark such parts (`markers.ts`).

import { isOneOf } from '#shared/unknown-values.ts';
import {
  demand,
  documentEntries,
  lightStateOf,
  listOf,
  type QavV3DocumentManifest,
  type SnapshotDocument,
} from '../layout.ts';
import type { DocumentMarkers } from '../markers.ts';
import { V3_PAYLOAD_FIELDS, V3_SEGMENTED_COLLECTIONS } from '../primitives/fields.ts';
import type { PayloadManifest } from '../primitives/payloads.ts';
import { isWithin } from '../primitives/records.ts';
import { countItems, type SegmentDescriptor } from '../primitives/segments.ts';
import { spoolStreamSegments } from '../primitives/streamed-segments.ts';
import { copyReviewLookup } from './copied-lookups.ts';
import { addFreshParts, freshPartsOf, type PartsElsewhere, planDocument } from './document.ts';
import { type ArchivePlan, ownMember, type ReviewEntitySource, type StagedDocumentReader } from './plan.ts';

const REVIEWED = 'review.entities';

export type MarkedDocument = SnapshotDocument & DocumentMarkers;

/**
 * Chooses between two routes: an unloaded document is mostly copied from its previous version,
 * while others go through `planDocument`, with only the marked parts coming from elsewhere.
 */
export async function planStoredDocument(
  plan: ArchivePlan,
  document: MarkedDocument,
): Promise<QavV3DocumentManifest> {
  const { id, fileKind } = document;
  const pageEdits = ownMember(plan.request.reviewEntitySources, id);
  demand(
    !pageEdits || (isOneOf(fileKind, ['pdf', 'docx', 'markdown']) && isWithin(pageEdits.entityCount, 0)),
    'QAV_V3_REVIEW_STATE_SOURCE',
    `文档 ${id} 的页级编辑保存来源无效`,
  );
  const previous = previousOf(plan, document);
  const manifest = await (document.__qavV3Lazy?.unloaded
    ? planUnloaded(plan, document, previous, pageEdits)
    : planDocument(plan, document, partsElsewhere(plan, document, previous, pageEdits)));
  // The copy is made only if the fingerprint fits the segments just planned, so changed findings
  // get `undefined` here. With page edits the old lookup isn't even tried.
  if (previous && !pageEdits) manifest.reviewLookup = await copyReviewLookup(plan, previous, manifest);
  return manifest;
}

function previousOf(
  { request: { fallbackDocumentReaders, fallbackReader: file } }: ArchivePlan,
  { id, __qavV3Lazy: marker }: MarkedDocument,
): StagedDocumentReader | undefined {
  // Staged documents have readers of their own. The others are looked up in the previous file,
  // where a new document has no manifest and so gets `undefined`.
  if (marker?.unloaded && marker.origin === 'stage') return ownMember(fallbackDocumentReaders, id);
  const manifest = file?.findDocument(id);
  return file && manifest && { manifest, openEntryStream: (name) => file.openEntryStream(name) };
}

/** Of a document that was loaded but for some lists and payloads. */
function partsElsewhere(
  plan: ArchivePlan,
  document: MarkedDocument,
  previous: StagedDocumentReader | undefined,
  pageEdits: ReviewEntitySource | undefined,
): PartsElsewhere {
  const { id, fileName, __qavV3Partial: marker } = document;
  const parts: PartsElsewhere = { payloads: {}, lists: {} };
  // Set before the filter below, which then skips this collection: page edits replace the stored
  // findings even where these are marked as unloaded.
  if (pageEdits) parts.lists[REVIEWED] = () => addPageEdits(plan, id, pageEdits);
  const lists = V3_SEGMENTED_COLLECTIONS.filter(
    (collection) => listOf(marker?.unloadedCollections).includes(collection) && !parts.lists[collection],
  );
  const payloads = V3_PAYLOAD_FIELDS.filter((field) => marker?.unloadedPayloads?.[field]);
  // A document without unloaded parts needs no previous version, so the checks below must not
  // apply to it.
  if (lists.length + payloads.length === 0) return parts;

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
  const { manifest } = previous;
  // A list that the previous manifest lacks is copied as an empty one, since empty lists aren't
  // recorded there. A missing payload is an error, because the marker says that it exists.
  for (const collection of lists)
    parts.lists[collection] = () => plan.copySegments(previous, manifest.collections[collection]);
  for (const field of payloads) {
    // Copied when `planDocument` asks for the field, so nothing enters the plan before its own
    // checks have passed.
    parts.payloads[field] = () => {
      const payload = manifest.payloads[field];
      demand(payload, 'QAV_V3_PARTIAL_SOURCE_MISSING', `文档 ${fileName} 的磁盘载荷 ${field} 不存在`);
      copyPayload(plan, previous, payload);
      return payload;
    };
  }
  return parts;
}

/** Of a document that was never loaded but for its light state. */
async function planUnloaded(
  plan: ArchivePlan,
  document: MarkedDocument,
  previous: StagedDocumentReader | undefined,
  pageEdits: ReviewEntitySource | undefined,
): Promise<QavV3DocumentManifest> {
  const { id, fileName } = document;
  demand(
    previous?.manifest,
    'QAV_V3_LAZY_SOURCE_MISSING',
    `文档 ${fileName} 的磁盘状态已经失效，不能安全保存`,
  );
  // The id is compared too, because a staged reader is found by its key in the request and its
  // manifest could belong to another document.
  demand(
    previous.manifest.id === id && isSameFile(previous, document),
    'QAV_V3_LAZY_SOURCE_MISMATCH',
    `文档 ${fileName} 的磁盘状态不一致`,
  );
  // The whole light state: the base state stays the old one, so what the shell left out would be lost.
  const fresh = freshPartsOf(plan, document, lightStateOf(document));

  // Taken off because it may not fit the findings that are saved now. `planStoredDocument` puts it
  // back if it does.
  const { reviewLookup: _ofOldFindings, ...stored } = previous.manifest;
  plan.copy(previous, stored.baseStateEntry, stored.baseStateBytes);
  for (const payload of Object.values(stored.payloads)) copyPayload(plan, previous, payload);
  for (const [collection, segments] of Object.entries(stored.collections)) {
    // The old findings are left out when page edits replace them, as `addPageEdits` adds segments
    // for the same collection.
    if (collection !== REVIEWED || !pageEdits) plan.copySegments(previous, segments);
  }
  // The fresh parts come last so that their names and sizes replace the stored ones. The fields of
  // the base state, payloads and collections stay as they were, matching the copied entries.
  const manifest = { ...stored, ...addFreshParts(plan, document, fresh) };
  if (!pageEdits) return manifest;
  // Listed even when empty, so that findings in the copied base state don't come back.
  manifest.collections = { ...stored.collections, [REVIEWED]: await addPageEdits(plan, id, pageEdits) };
  // `addPageEdits` has already confirmed this number against the items that it streamed.
  manifest.reviewEntityCount = pageEdits.entityCount;
  return manifest;
}

async function addPageEdits(
  plan: ArchivePlan,
  id: string,
  { entities, entityCount }: ReviewEntitySource,
): Promise<SegmentDescriptor[]> {
  const prefix = documentEntries(id).segmentPrefix(REVIEWED);
  const segments = await spoolStreamSegments(entities, prefix, `文档 ${id} ${REVIEWED}`, plan.spool);
  // Compared before the segments are added: a stream that ended early or ran on fails here, and
  // its segments don't reach the plan.
  demand(
    countItems(segments) === entityCount,
    'QAV_V3_REVIEW_STATE_SOURCE',
    `文档 ${id} 的页级编辑实体数量不一致`,
  );
  return plan.addSpooled(segments);
}

function copyPayload(plan: ArchivePlan, previous: StagedDocumentReader, payload: PayloadManifest): void {
  // A payload without chunks is itself the single entry, with the same two fields as a chunk.
  for (const { entry, uncompressedBytes } of payload.chunks ?? [payload])
    plan.copy(previous, entry, uncompressedBytes);
}

/**
 * Compares kind and name, not content. A document renamed since the previous save doesn't match,
 * and its stored parts are refused.
 */
function isSameFile({ manifest }: StagedDocumentReader, { fileKind, fileName }: MarkedDocument): boolean {
  return manifest.fileKind === fileKind && manifest.fileName === fileName;
}
