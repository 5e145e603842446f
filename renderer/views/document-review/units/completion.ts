// The end of a review: the checks before an export, and what is handed to it.
import { ref } from 'vue';
import type { Feedback } from '#renderer/review/screen/feedback.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { isHiddenByType, isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import type { DocumentReviewProps, ReviewEmit } from '../review-contract.ts';
import type { Findings } from './findings.ts';
import type { Masking } from './masking.ts';

interface Needs {
  findings: Findings;
  masking: Masking;
  feedback: Feedback;
}

export function useCompletion(
  props: DocumentReviewProps,
  emit: ReviewEmit,
  { findings, masking, feedback }: Needs,
) {
  const toast = useToastStore();
  /** Above 0 while the user is asked about the conflicts. */
  const exportConflictCount = ref(0);

  function completeReview({ ignoreConflicts = false } = {}): void {
    exportConflictCount.value = 0;
    if (props.recognitionComplete === false) return void toast.info('识别检查仍在进行，请完成后再导出');
    masking.settle();
    if (!masking.pseudonyms.ensurePseudonymReviewApproval()) return;
    if (!ignoreConflicts) exportConflictCount.value = findings.conflicts.value.length;
    if (exportConflictCount.value > 0) return;
    // Switching a type off for one document must not teach the detection that its findings are wrong.
    const wrong = findings.entities.value.filter(
      (entity) => isRejectedEntity(entity) && !isHiddenByType(entity),
    );
    void feedback.sendReviewFeedback(
      'FP',
      wrong.map((entity) => ({ entity, notes: '用户在IRS审核中删除' })),
    );
    emit('review-complete');
  }

  return { exportConflictCount, completeReview };
}
