// How a snapshot says that a part of it was left in the previous file, from where the next save copies it. For callers
// outside the application, which itself always reads and writes whole snapshots.

import type { Fields } from '#shared/unknown-values.ts';
import type { DocumentCollection, PayloadField, ProjectCollection } from './primitives/fields.ts';
import type { PayloadEncoding } from './primitives/payloads.ts';

export interface DocumentMarkers {
  __qavV3Partial?: {
    schemaVersion: 1;
    origin: 'archive';
    unloadedCollections: DocumentCollection[];
    collectionCounts: Partial<Record<DocumentCollection, number>>;
    unloadedPayloads?: Partial<
      Record<PayloadField, { encoding: PayloadEncoding; chunkCount: number; uncompressedBytes: number }>
    >;
  };
  /** Only the light state was loaded. */
  __qavV3Lazy?: { unloaded: boolean; origin?: string };
}

/** The changes to a collection since it was left on disk. */
interface CollectionOverlay {
  upserts?: unknown[];
  deletes?: string[];
}

export interface ProjectMarkers {
  __qavV3Lazy?: {
    schemaVersion: 1;
    unloadedCollections: ProjectCollection[];
    collectionCounts: Partial<Record<ProjectCollection, number>>;
    overlays?: Partial<Record<ProjectCollection, CollectionOverlay>>;
  };
  removedFileOverrideDocumentIds?: string[];
}

export type ProjectMode = Fields & ProjectMarkers;

/** Never stored. */
export const PROJECT_MARKER_FIELDS = [
  '__qavV3Lazy',
  'removedFileOverrideDocumentIds',
  '__qavV3RendererRevision',
];
