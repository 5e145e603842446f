// The end of a review: the checks before an export, and what is handed to it.
import { ref } from 'vue';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { Feedback } from '#renderer/review/screen/feedback.ts';
import { pseudonymMappingOf } from '#renderer/review/screen/pseudonym-mapping.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { isHiddenByType, isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import type { DocumentReviewProps, ReviewCompletePayload, ReviewEmit } from '../review-contract.ts';
import type { Drafts } from './drafts.ts';
import type { Findings } from './findings.ts';
import type { Masking } from './masking.ts';

interface Needs {
  findings: Findings;
  masking: Masking;
  drafts: Drafts;
  feedback: Feedback;
}

function exportedEntity(entity: ReviewEntity): ReviewEntity {
  const { id, type, text, startOffset, endOffset, score, masked, region, canonicalKey, meta } = entity;
  return {
    id,
    type,
    text,
    startOffset,
    endOffset,
    score,
    masked,
    region,
    canonicalKey,
    deleted: false,
    confirmed: !!entity.confirmed,
    meta,
  };
}

export function useCompletion(
  props: DocumentReviewProps,
  emit: ReviewEmit,
  { findings, masking, drafts, feedback }: Needs,
) {
  const toast = useToastStore();
  /** Above 0 while the user is asked about the conflicts. */
  const exportConflictCount = ref(0);

  function payloadOf(rejectedCount: number, ignoredConflictCount: number): ReviewCompletePayload {
    const kept = findings.masked.value.map(masking.withCurrentMask);
    const detected = findings.entities.value.length;
    const payload: ReviewCompletePayload = {
      ...masking.settings(),
      confirmedEntities: findings.isMarkdown.value
        ? drafts.serializedForMarkdown(kept)
        : kept.map(exportedEntity),
      stats: {
        detected,
        falsePositives: rejectedCount,
        confirmed: detected - rejectedCount,
        fn: findings.missedCount.value,
      },
      maskingMode: masking.exportMaskingMode.value,
      pseudonymMappings: masking.pseudonyms.draftPseudonymEntries().map(pseudonymMappingOf),
      ignoredConflictCount,
    };
    if (!findings.isMarkdown.value) return payload;
    const { blockerDecisions, pseudonymTableName } = drafts.markdownFields();
    return {
      ...payload,
      markdownBlockerDecisions: blockerDecisions,
      pseudonymTableName,
    };
  }

  function completeReview({ ignoreConflicts = false } = {}): void {
    exportConflictCount.value = 0;
    if (props.recognitionComplete === false) return void toast.info('识别检查仍在进行，请完成后再导出');
    masking.settle();
    if (!masking.pseudonyms.ensurePseudonymReviewApproval()) return;
    const conflictCount = findings.conflicts.value.length;
    if (conflictCount > 0 && !ignoreConflicts) {
      exportConflictCount.value = conflictCount;
      return;
    }
    const rejected = findings.entities.value.filter(isRejectedEntity);
    // Switching a type off for one document must not teach the detection that its findings are wrong.
    const wrong = rejected.filter((entity) => !isHiddenByType(entity));
    void feedback.sendReviewFeedback(
      'FP',
      wrong.map((entity) => ({ entity, notes: '用户在IRS审核中删除' })),
    );
    emit('review-complete', payloadOf(rejected.length, conflictCount));
  }

  return { exportConflictCount, completeReview };
}
