/*
 * Puts one document together from its parts in the file. The meta entry gives the route and other
 * marks, the base state gives the groundwork, and the shell state is laid over it. Payloads and
 * segmented lists are then set into the detection and review records, replacing what the states
 * held there. What the options leave out is noted in __qavV3Partial instead.
 */
import { type Fields, fieldsOf } from '#shared/unknown-values.ts';
import { fieldValue, lightStateOf, listOf, type QavV3DocumentManifest } from '../layout.ts';
import type { DocumentMarkers } from '../markers.ts';
import {
  type DocumentCollection,
  splitField,
  V3_PAYLOAD_FIELDS,
  V3_SEGMENTED_COLLECTIONS,
} from '../primitives/fields.ts';
import { V3_LIMITS } from '../primitives/limits.ts';
import { countItems } from '../primitives/segments.ts';
import type { EntryAccess } from './archive.ts';
import { readSegments } from './lists.ts';
import { describePayload, readPayload } from './payloads.ts';

/** What is left in the file. The record then says so, for a save that copies it from there. */
export interface DocumentReadOptions {
  deferPayloads?: boolean;
  /**
   * Takes effect only for a collection without records in the base state.
   */
  deferCollections?: readonly DocumentCollection[];
}

/** As it stands in the file: the validators of a snapshot haven't seen it yet. */
export interface StoredDocument
  extends Pick<QavV3DocumentManifest, 'id' | 'fileName' | 'fileKind' | 'sourceEntry'>,
    DocumentMarkers {
  relativePath?: unknown;
  route: unknown;
  legacyOffice?: unknown;
  detection: Fields;
  review: Fields;
  exportState: unknown;
}

export async function readDocument(
  file: EntryAccess,
  manifest: QavV3DocumentManifest,
  { deferPayloads = false, deferCollections = [] }: DocumentReadOptions = {},
): Promise<StoredDocument> {
  const { id, fileName, fileKind, sourceEntry } = manifest;
  const { relativePath, route, legacyOffice } = fieldsOf(await file.readJsonEntry(manifest.metaEntry));
  const base = fieldsOf(await file.readJsonEntry(manifest.baseStateEntry));
  const shell = lightStateOf(
    await file.readJsonEntry(manifest.shellStateEntry, V3_LIMITS.maxShellStateBytes),
  );
  // relativePath and legacyOffice are left out when empty, so that the key itself is missing
  // rather than undefined. In both records the shell state comes last and wins, member by member.
  const document: StoredDocument = {
    id,
    fileName,
    fileKind,
    sourceEntry,
    ...(relativePath ? { relativePath } : {}),
    route,
    ...(legacyOffice ? { legacyOffice } : {}),
    detection: { ...fieldsOf(base.detection), ...shell.detection },
    review: { ...fieldsOf(base.review), ...shell.review },
    exportState: shell.exportState ?? base.exportState,
  };
  const partial: DocumentMarkers['__qavV3Partial'] = {
    schemaVersion: 1,
    origin: 'archive',
    unloadedCollections: [],
    collectionCounts: {},
  };

  for (const field of V3_PAYLOAD_FIELDS) {
    const payload = manifest.payloads[field];
    if (!payload) continue;
    const [record, member] = splitField(field);
    if (deferPayloads) {
      // Removes a value that the states may hold under the same name, which would otherwise pass
      // for the payload. The description is kept in its place.
      delete document[record][member];
      partial.unloadedPayloads = { ...partial.unloadedPayloads, [field]: describePayload(payload) };
    } else document[record][member] = await readPayload(file, payload);
  }

  for (const collection of V3_SEGMENTED_COLLECTIONS) {
    const segments = manifest.collections[collection];
    const [record, member] = splitField(collection);
    // An empty list of segments counts: it says that all records of the base state have been deleted since.
    const inBase = segments ? [] : listOf(fieldValue(base, collection));
    // Set in any case, so the member is a list even if the collection is deferred or found
    // nowhere.
    document[record][member] = inBase;
    // Records from the base state are in memory already, so deferring them would save nothing.
    // They stay in the document, and the collection isn't marked as unloaded.
    if (deferCollections.includes(collection) && inBase.length === 0) {
      partial.unloadedCollections.push(collection);
      partial.collectionCounts[collection] = countItems(segments);
    } else if (segments)
      document[record][member] = await readSegments(file, segments, `文档 ${id} ${collection}`);
  }
  // The mark depends on what was really left out, not on what was asked for: a document that came
  // out whole doesn't carry it.
  if (partial.unloadedPayloads || partial.unloadedCollections.length > 0) document.__qavV3Partial = partial;
  return document;
}
