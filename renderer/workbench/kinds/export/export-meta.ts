// A review keeps much beside a finding. Only what a writer needs goes to the back end.
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { PIIMatchMeta } from '#shared/entities/pii-match.ts';

export const EXPORTED_META = [
  // What it is
  ...['region', 'fullName', 'definedInDocument', 'pseudonymBaseType', 'unit', 'evidence', 'no_text_replace'],
  // What the user did to it
  ...[
    'reviewDecisionScope',
    'rangeAdjusted',
    'userAdjusted',
    'recognizedText',
    'ocrTextCorrection',
    'textSource',
  ],
  // Where it stands in a note or a picture
  ...['noteId', 'noteOccurrenceIndex'],
  ...['imagePath', 'imageAnnotationSource', 'imageDomId', 'imageDomIndex', 'imageWidth', 'imageHeight'],
  ...['imageBbox', 'imageDisplayRatioBbox', 'bbox', 'bboxes', 'bboxOriginal', 'bboxCoordinateSpace', 'shape'],
  ...['ocrImageWidth', 'ocrImageHeight', 'verticalOffset'],
];
/** These say who made a finding, not how it was detected. */
const OPERATION_SOURCES: readonly unknown[] = ['manual', 'project-panel'];
const MAX_CHAIN_STEPS = 32;

export function sanitizeExportMeta({ meta, region }: ReviewEntity): PIIMatchMeta {
  const isOperation = OPERATION_SOURCES.includes(meta.source);
  const source = meta.detectionSource || (isOperation ? undefined : meta.source);
  const operationSource = meta.operationSource || (isOperation && meta.source) || (meta.manual && 'manual');
  return {
    ...(region && { region }),
    ...Object.fromEntries(
      EXPORTED_META.flatMap((field) => (meta[field] === undefined ? [] : [[field, meta[field]]])),
    ),
    ...(source && { source, detectionSource: source }),
    ...(operationSource && { operationSource }),
    ...((operationSource === 'manual' || meta.manual) && { manual: true }),
    ...(meta.sourceChain?.length && { sourceChain: meta.sourceChain.slice(0, MAX_CHAIN_STEPS) }),
  };
}
