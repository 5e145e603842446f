import { demand, isAbsentOr, isAbsentOrOneOf, isBoolean, isIntegerIn, isListOf, isText } from '../demand.ts';
import { EXPORT_MODES, MASK_STYLES } from '../profiles/desensitization-profile.ts';
import { type Fields, isOneOf, isRecord } from '../unknown-values.ts';
import { LEGACY_OFFICE_ENGINES, type LegacyOfficeInfo } from './documents.ts';
import { isIssuedPseudonyms } from './pseudonyms.ts';
import { validateReviewDocumentDraftV1 } from './validate-draft.ts';
import {
  validateOcrCachePages,
  validatePdfOcrProgress,
  validateRecognitionProgress,
} from './validate-progress.ts';

function validateLegacyOfficeInfo(info: unknown): asserts info is LegacyOfficeInfo {
  demand(
    isRecord(info) && isOneOf(info.extension, ['.doc', '.wps']),
    'Workspace legacyOffice extension is invalid',
  );
  demand(isAbsentOrOneOf(info.engine, LEGACY_OFFICE_ENGINES), 'Workspace legacyOffice engine is invalid');
  demand(isAbsentOr(info.engineVersion, isText), 'Workspace legacyOffice engineVersion must be a string');
  demand(
    isAbsentOr(info.normalizationVersion, (version) => isIntegerIn(version, 1)),
    'Workspace legacyOffice normalizationVersion is invalid',
  );
}

export function validateDocumentV1(document: unknown): void {
  demand(isRecord(document), 'Workspace document must be an object');
  const { fileKind, legacyOffice, detection, review, exportState } = document;
  demand(isOneOf(fileKind, ['docx', 'pdf', 'image']), 'Workspace document kind is invalid');
  demand(isRecord(review) && isRecord(exportState), 'Workspace document review and exportState are required');
  demand(isAbsentOr(document.relativePath, isText), 'Workspace document relativePath must be a string');
  if (legacyOffice !== undefined) {
    demand(fileKind === 'docx', 'Workspace legacyOffice is only valid for DOCX review documents');
    validateLegacyOfficeInfo(legacyOffice);
  }
  if (isRecord(detection)) {
    const { ocrCachePages, pdfOcrProgress, recognitionProgress, searchedTypes } = detection;
    demand(
      isAbsentOr(searchedTypes, (types) => isListOf(types, isText)),
      'Workspace detection.searchedTypes is invalid',
    );
    if (ocrCachePages !== undefined) validateOcrCachePages(ocrCachePages);
    if (pdfOcrProgress !== undefined) validatePdfOcrProgress(pdfOcrProgress);
    if (recognitionProgress !== undefined) validateRecognitionProgress(recognitionProgress);
  }
  validateReviewDocumentDraftV1(review);
  demand(
    review.kind === fileKind && exportState.kind === fileKind,
    'Workspace document fileKind, review.kind and exportState.kind must match',
  );
  checkExportState(exportState);
}

function checkExportState(state: Fields): void {
  demand(isAbsentOrOneOf(state.mode, EXPORT_MODES), 'Workspace exportState.mode is invalid');
  demand(isBoolean(state.exportMarkdown), 'Workspace exportState.exportMarkdown must be boolean');
  demand(
    isAbsentOr(state.preserveSourcePages, isBoolean),
    'Workspace exportState.preserveSourcePages must be boolean',
  );
  demand(isText(state.pseudonymTableName), 'Workspace exportState.pseudonymTableName must be a string');
  demand(
    isAbsentOr(state.issuedPseudonyms, isIssuedPseudonyms),
    'Workspace exportState.issuedPseudonyms is invalid',
  );
  if (state.kind === 'docx') {
    demand(isBoolean(state.pseudonym) && isBoolean(state.fullMask), 'DOCX export state is invalid');
    return;
  }
  demand(isBoolean(state.redact) && isBoolean(state.redactPseudo), 'Visual export state is invalid');
  demand(isOneOf(state.maskStyle, MASK_STYLES), 'Visual export maskStyle is invalid');
  if (state.kind === 'pdf') demand(isBoolean(state.exportDocx), 'PDF exportDocx must be boolean');
  else demand(!('exportDocx' in state), 'Image export state cannot contain PDF-only exportDocx');
}
