// What the sidebar shows beside a text: its findings, or in the preview how they are replaced.
import { computed } from 'vue';
import { holdsFindings } from '#renderer/review/components/recognition/recognition-status.ts';
import { docxImageOcrRow } from '#renderer/review/components/sidebar/image-ocr-rows.ts';
import { pagesBlockedBy } from '#renderer/review/screen/blocked-by.ts';
import type { FindingsList, PreviewRules } from '#renderer/review/screen/sidebar-contract.ts';
import type { DocumentReviewProps, ReviewEmit } from '../review-contract.ts';
import type { DocumentReview } from '../use-document-review.ts';

export function useDocumentSidebar(props: DocumentReviewProps, emit: ReviewEmit, review: DocumentReview) {
  const { findings, pane, masking, navigation, deletion } = review;
  const { selection } = navigation;
  // Looks at all entities, deleted ones included, rather than at the listed ones.
  const hasDeleted = computed(() => findings.entities.value.some(({ deleted }) => deleted));

  // One computed object, so a change to any value read here builds the whole contract anew,
  // callbacks included.
  const list = computed(
    (): FindingsList => ({
      entities: findings.listed.value,
      selectedId: selection.selectedEntityId.value,
      documentKey: props.fileName,
      isUnfinished: props.recognition?.runState === 'running',
      hasDeleted: hasDeleted.value,
      imageOcr: {
        row: findings.isMarkdown.value ? null : docxImageOcrRow(props.docxImageOcr),
        // Passes the request up as an event; the sidebar itself starts no recognition. For
        // Markdown the row is null.
        start: () => emit('docx-image-ocr-action'),
      },
      images: review.hasPictures.value
        ? { areRemoved: masking.removeImages.value, remove: masking.setRemoveImages }
        : undefined,
      // The former selection is cleared first, so that nothing of it remains beside the new one.
      select(id) {
        selection.clearSelection();
        selection.selectEntity(id);
      },
      removalBlockedBy: pagesBlockedBy({ isRecognising: holdsFindings(props.recognition) }),
      remove: deletion.handleTreeDelete,
      searchFor: navigation.searchFor,
      inspect: review.audit.openEntityTextAuditDialog,
      // Writes to the same notice that the pane shows for deletions and undo.
      tell: (text) => (pane.notice.value = text),
    }),
  );
  // Deletion by pseudonym key goes through `masking.inSight`, whereas the list's `remove` calls
  // its handler directly.
  const deleteKeys = masking.inSight(deletion.deletePseudonymKeys);
  // Null outside the preview, which tells the sidebar to show the findings. `deleteKeys` is laid
  // over the masking rules.
  const rules = computed((): PreviewRules | null =>
    masking.isPreviewMode.value ? { ...masking.rules.value, deleteKeys } : null,
  );
  return { list, rules };
}
