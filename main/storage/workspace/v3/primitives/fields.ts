// Which fields stand in entries of their own, in the order in which they are written and read.

export const V3_SEGMENTED_COLLECTIONS = [
  'detection.entities',
  'detection.bboxes',
  'detection.ocrCachePages',
  'detection.ocrImageInfos',
  'review.entities',
  'review.activeBBoxes',
  'review.deletedBBoxes',
  'review.pseudonymEntries',
  'review.blockerDecisions',
  'review.approvedConflicts',
] as const;

/**
 * Each name here, like each in the list above, is a record and one of its members joined by a
 * single dot, the shape splitField needs.
 */
export const V3_PAYLOAD_FIELDS = [
  'detection.documentText',
  'detection.canonicalDocument',
  'detection.docxStructuredInput',
  'detection.markdownSourceSidecar',
] as const;

/**
 * These names have no dot, so ProjectCollection is kept out of splitField's parameter type.
 */
export const V3_PROJECT_MODE_COLLECTIONS = [
  'sharedMapping',
  'defaultMapping',
  'customMapping',
  'customConsumers',
  'typeCounters',
  'mergedInto',
  'mergeSnapshots',
  'mergeSnapshotEntries',
  'fileOverrides',
  'fileOverrideEntries',
  'detachedMergedKeys',
  'entityOccurrences',
] as const;

export type DocumentCollection = (typeof V3_SEGMENTED_COLLECTIONS)[number];
export type PayloadField = (typeof V3_PAYLOAD_FIELDS)[number];
export type ProjectCollection = (typeof V3_PROJECT_MODE_COLLECTIONS)[number];

/**
 * Cuts at the dot, so 'detection.bboxes' gives ['detection', 'bboxes']. The cast is not checked by
 * the compiler: a name with another record or a second dot would make it untrue.
 */
export function splitField(field: DocumentCollection | PayloadField) {
  return field.split('.') as [record: 'detection' | 'review', member: string];
}
