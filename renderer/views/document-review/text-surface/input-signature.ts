// Tells whether the inputs of the review have changed in a way that it has to take in.
import { reviewEntitiesSignature } from '#renderer/review/model/entities/entity-index.ts';
import type { DocumentReviewProps, ReviewDraftInput } from '../review-contract.ts';

const EDGE_LENGTH = 80;

export type ReviewInputs = Pick<
  DocumentReviewProps,
  | 'documentKind'
  | 'recognitionComplete'
  | 'markdownSourceSidecar'
  | 'fileName'
  | 'detectedEntities'
  | 'initialReviewDraft'
  | 'documentText'
>;

export function buildReviewInputSignature(inputs: ReviewInputs): string {
  const { documentKind = 'docx', documentText, fileName, initialReviewDraft: draft } = inputs;
  return JSON.stringify({
    documentKind,
    recognitionComplete: inputs.recognitionComplete !== false,
    markdownSourceSha256: inputs.markdownSourceSidecar?.sourceSha256 ?? '',
    markdownScanTextSha256: inputs.markdownSourceSidecar?.scanTextSha256 ?? '',
    detectedEntities: reviewEntitiesSignature(fileName, inputs.detectedEntities),
    initialReviewDraft:
      documentKind === 'markdown'
        ? 'markdown-bootstrap-only'
        : JSON.stringify(draft ? signedDraft(fileName, draft) : null),
    documentText: {
      length: documentText.length,
      head: documentText.slice(0, EDGE_LENGTH),
      tail: documentText.slice(-EDGE_LENGTH),
    },
  });
}

function signedDraft(fileName: string, draft: ReviewDraftInput) {
  return {
    entities: reviewEntitiesSignature(fileName, draft.entities ?? []),
    selectedEntityId: draft.selectedEntityId ?? null,
    isPreviewMode: draft.isPreviewMode === true,
    hasVisitedPreview: draft.hasVisitedPreview === true,
    enablePseudonymization: draft.enablePseudonymization === true,
    pseudonymStyle: draft.pseudonymStyle ?? 'default',
    pseudonymEntries: draft.pseudonymEntries?.length ?? 0,
    exportMaskingMode: draft.exportMaskingMode ?? 'partial',
    removeHeaderFooter: draft.removeHeaderFooter !== false,
    removeImages: draft.removeImages === true,
    removeComments: draft.removeComments !== false,
    commentHandlingMode: draft.commentHandlingMode ?? '',
    maskStyle: draft.maskStyle ?? 'black',
    kind: draft.kind ?? '',
    blockerDecisions: draft.blockerDecisions ?? [],
    pseudonymTableName: draft.pseudonymTableName ?? '',
  };
}
