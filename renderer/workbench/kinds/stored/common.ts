// What the stored forms of all kinds of document have in common.

import {
  completePseudonymEntry,
  type PseudonymEntry,
} from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { normalizeTypeActions } from '#renderer/review/policy/mask-actions.ts';
import type { BatchItem, FindingsDraft } from '#renderer/workbench/documents/batch-item.ts';
import { EXPORTED_META, everyFieldOf } from '#renderer/workbench/kinds/export/export-meta.ts';
import type { FindingSource } from '#shared/entities/finding-source.ts';
import type { StoredMeta } from '#shared/entities/pii-match.ts';
import { type Fields, isRecord } from '#shared/unknown-values.ts';
import type { ReviewOccurrenceAnchorV2 } from '#shared/workspace/anchors.ts';
import type { DetectionEntity, SchemaEnvelope } from '#shared/workspace/documents.ts';
import type {
  MarkdownReviewDraft,
  ReviewDocumentDraftV1,
  ReviewState,
  ReviewEntity as StoredEntity,
} from '#shared/workspace/drafts.ts';
import type { StoredPseudonymEntry } from '#shared/workspace/pseudonyms.ts';

export const CONTEXT_LENGTH = 48;

/** Of the many notes that detection leaves in `meta`, those on which a pseudonym, a mask or a decision depends. */
const KEPT_META = [
  ...EXPORTED_META,
  ...everyFieldOf<StoredMeta>({
    detectionSource: true,
    ruleTrace: true,
    forceDetected: true,
    syntheticOccurrence: true,
    invalidOccurrence: true,
    docxRecognitionOccurrenceKey: true,
    orgPropagationContextGuard: true,
    documentOccurrenceReconciled: true,
    canonicalKey: true,
    definedFullOrg: true,
    restoreOriginal: true,
    amountFuzzContextBefore: true,
    amountFuzzContextAfter: true,
    ocrLineIndex: true,
    ocrOccurrenceIndex: true,
    manualRegionId: true,
  }),
];

export function storedHead({ id, file, selectedRouteKey, systemRouteKey, systemRouteConfidence }: BatchItem) {
  return {
    id,
    fileName: file.name,
    relativePath: file.relativePath,
    route: {
      selectedKey: selectedRouteKey,
      systemKey: systemRouteKey,
      systemConfidence: systemRouteConfidence,
    },
  };
}

export function envelope<Id extends string>(schemaId: Id, data: unknown): SchemaEnvelope<Id> | undefined {
  return isRecord(data) ? { schemaId, schemaVersion: 1, data } : undefined;
}

function storedEntry(entry: PseudonymEntry): StoredPseudonymEntry {
  const { key, subjectId, identityPolicy, legacyChoices, canonicalKey, currentValue, autoValue, action } =
    entry;
  const originalValue = entry.originalValue ?? entry.normalized;
  const locked = entry.locked === true;
  return {
    key,
    subjectId,
    identityPolicy,
    legacyChoices,
    canonicalKey,
    originalValue,
    currentValue,
    autoValue,
    locked,
    action,
  };
}

export function storedSettings(draft: FindingsDraft) {
  return {
    isPreviewMode: draft.isPreviewMode,
    hasVisitedPreview: draft.hasVisitedPreview || draft.isPreviewMode,
    enablePseudonymization: draft.enablePseudonymization,
    pseudonymStyle: draft.pseudonymStyle,
    pseudonymEntries: draft.pseudonymEntries.map(storedEntry),
    pseudonymTypeActions: draft.pseudonymTypeActions,
    maskStyle: draft.maskStyle,
  };
}

export function restoredSettings(review: ReviewDocumentDraftV1 | MarkdownReviewDraft) {
  return {
    isPreviewMode: review.isPreviewMode,
    hasVisitedPreview: review.hasVisitedPreview,
    enablePseudonymization: review.enablePseudonymization,
    pseudonymStyle: review.pseudonymStyle === 'selective' ? ('selective' as const) : ('custom' as const),
    pseudonymEntries: review.pseudonymEntries.map(completePseudonymEntry),
    pseudonymTypeActions: normalizeTypeActions(review.pseudonymTypeActions),
    maskStyle: review.maskStyle,
  };
}

function storedStatus({ meta, deleted, confirmed }: ReviewEntity): ReviewState['status'] {
  const status = meta.reviewState?.status;
  if (status === 'user-added') return 'user_added';
  return status ?? (deleted ? 'rejected' : confirmed ? 'confirmed' : 'pending');
}

export function storedEntity(entity: ReviewEntity): StoredEntity {
  const { id, type, text, masked, meta, canonicalKey } = entity;
  const status = storedStatus(entity);
  const allMeta: Fields = { ...meta, canonicalKey: canonicalKey ?? meta.canonicalKey };
  const kept = KEPT_META.map((field) => [field, allMeta[field]]);
  return {
    id,
    type,
    text,
    masked,
    normalizedText: (meta.normalizedText ?? text).trim().toLowerCase(),
    ocrTextCorrection: meta.ocrTextCorrection ?? entity.ocrTextCorrection,
    deleted: entity.deleted === true || status === 'rejected',
    hiddenByType: meta.hiddenByType === true,
    reviewTypeAdded: meta.reviewTypeAdded === true,
    reviewDecisionScope: meta.reviewDecisionScope,
    userAdded: meta.hiddenTypeWasUserAdded === true || status === 'user_added',
    reviewState: { status, operationSource: meta.reviewState?.operationSource },
    source: meta.source,
    sourceChain: meta.sourceChain?.map((step) => step.source ?? step.phase ?? ''),
    meta: Object.fromEntries(kept.filter(([, value]) => value !== undefined && value !== null)),
  };
}

/** A snapshot follows every decision, and all other findings are the same records as before. */
export function madeOnce<Form>(make: (entity: ReviewEntity) => Form): (entity: ReviewEntity) => Form {
  const forms = new WeakMap<ReviewEntity, Form>();
  return (entity) => {
    const form = forms.get(entity) ?? make(entity);
    forms.set(entity, form);
    return form;
  };
}

export function restoredEntity(stored: StoredEntity): Omit<ReviewEntity, 'startOffset' | 'endOffset'> {
  const { type, text, masked, deleted, userAdded, hiddenByType, reviewTypeAdded, reviewState } = stored;
  // Some older files number their findings.
  const id = String(stored.id ?? '');
  const status = reviewState?.status ?? (deleted ? 'rejected' : userAdded ? 'user_added' : 'pending');
  const ocrTextCorrection = stored.ocrTextCorrection as ReviewEntity['ocrTextCorrection'];
  const meta: ReviewEntity['meta'] = {
    normalizedText: stored.normalizedText,
    source: stored.source as FindingSource | undefined,
    sourceChain: stored.sourceChain?.map((source) => ({ source })),
    ocrTextCorrection,
    recognizedText: ocrTextCorrection?.recognizedText,
    reviewState: {
      entityId: id,
      status: status === 'user_added' ? 'user-added' : status,
      operationSource: reviewState?.operationSource,
    },
    operationSource: reviewState?.operationSource,
    reviewDecisionScope: stored.reviewDecisionScope,
    hiddenByType,
    reviewTypeAdded,
    hiddenTypeWasUserAdded: hiddenByType === true && userAdded === true,
    ...stored.meta,
  };
  // The view tells a finding's status from its flags: without this one an addition would count as detected.
  const confirmed = status === 'confirmed' || status === 'user_added';
  return {
    id,
    type,
    text,
    masked,
    score: 1,
    deleted,
    userAdded,
    confirmed,
    canonicalKey: meta.canonicalKey,
    meta,
  };
}

export function detectionEntity(
  stored: StoredEntity,
  confidence: number,
  anchor: ReviewOccurrenceAnchorV2,
): DetectionEntity {
  const { id, type, text, normalizedText = text, source, sourceChain } = stored;
  return { id, type, text, normalizedText, confidence, source, sourceChain, anchor };
}
