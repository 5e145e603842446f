// A review keeps much beside a finding. Only what a writer needs goes to the back end.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ExportedMeta, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import type { Fields } from '#shared/unknown-values.ts';

/** The names of a group of notes. With one missing it doesn't compile, so that none is forgotten here. */
export function everyFieldOf<Group>(fields: Record<keyof Group, true>): string[] {
  return Object.keys(fields);
}

export const EXPORTED_META = everyFieldOf<ExportedMeta>({
  region: true,
  fullName: true,
  definedInDocument: true,
  pseudonymBaseType: true,
  unit: true,
  evidence: true,
  no_text_replace: true,
  manualRegionOnly: true,
  reviewDecisionScope: true,
  rangeAdjusted: true,
  userAdjusted: true,
  recognizedText: true,
  coveredTexts: true,
  ocrTextCorrection: true,
  textSource: true,
  noteId: true,
  noteOccurrenceIndex: true,
  imagePath: true,
  imageAnnotationSource: true,
  imageDomId: true,
  imageDomIndex: true,
  imageWidth: true,
  imageHeight: true,
  imageBbox: true,
  imageDisplayRatioBbox: true,
  bbox: true,
  bboxes: true,
  bboxOriginal: true,
  bboxCoordinateSpace: true,
  shape: true,
  ocrImageWidth: true,
  ocrImageHeight: true,
  verticalOffset: true,
});
/** These say who made a finding, not how it was detected. */
const OPERATION_SOURCES: readonly unknown[] = ['manual', 'project-panel'];
const MAX_CHAIN_STEPS = 32;

/** Those of a finding's notes that a list names. */
export function notesNamedIn(names: readonly string[], meta: PIIMatchMeta): Fields {
  const notes: Fields = { ...meta };
  return Object.fromEntries(
    names.flatMap((field) => (notes[field] === undefined ? [] : [[field, notes[field]]])),
  );
}

export function sanitizeExportMeta({ meta, region }: ReviewEntity): PIIMatchMeta {
  const isOperation = OPERATION_SOURCES.includes(meta.source);
  const source = meta.detectionSource || (isOperation ? undefined : meta.source);
  const operationSource = meta.operationSource || (isOperation && meta.source) || (meta.manual && 'manual');
  return {
    ...(region && { region }),
    ...notesNamedIn(EXPORTED_META, meta),
    ...(source && { source, detectionSource: source }),
    ...(operationSource && { operationSource }),
    ...((operationSource === 'manual' || meta.manual) && { manual: true }),
    ...(meta.sourceChain?.length && { sourceChain: meta.sourceChain.slice(0, MAX_CHAIN_STEPS) }),
  };
}
