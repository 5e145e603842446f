// What the sidebar shows beside pages: their findings, or in the preview how they are masked.
import { computed } from 'vue';
import { holdsFindings } from '#renderer/review/components/recognition/recognition-status.ts';
import { pagesBlockedBy } from '#renderer/review/screen/blocked-by.ts';
import type { FindingsList, PreviewRules } from '#renderer/review/screen/sidebar-contract.ts';
import type { PageReview } from '../use-page-review.ts';

export function usePageSidebar(review: PageReview) {
  const { props, findings, masking, deletion, pane } = review;
  const { selection } = review.navigation;
  // On a page it makes no difference whether a text stood in a picture: it is listed under its type.
  const entities = computed(() =>
    findings.listed.value.map((entity) => (entity.region ? { ...entity, region: undefined } : entity)),
  );
  const hasDeleted = computed(() => findings.entities.value.some(({ deleted }) => deleted));

  const list = computed(
    (): FindingsList => ({
      entities: entities.value,
      selectedId: selection.selectedEntityId.value,
      documentKey: props.fileName,
      preserveOccurrenceOrder: true,
      isUnfinished: props.recognition?.runState === 'running' || !!props.entityStreamActive,
      hasDeleted: hasDeleted.value,
      imageOcr: review.imageOcr?.(),
      select: selection.selectEntity,
      removalBlockedBy: pagesBlockedBy({ isRecognising: holdsFindings(props.recognition) }),
      remove: deletion.handleTreeDelete,
      searchFor: review.searchFor,
      inspect: review.tools.audit.inspectEntityText,
      tell: (text) => (pane.notice.value = text),
    }),
  );
  const deleteKeys = masking.inSight(deletion.deletePseudonymKeys);
  const rules = computed((): PreviewRules | null =>
    masking.isPreviewMode.value
      ? {
          ...masking.rules.value,
          masks: { style: masking.pseudonyms.reviewMaskStyle.value, setStyle: masking.setMaskStyle },
          deleteKeys,
        }
      : null,
  );
  return { list, rules };
}
