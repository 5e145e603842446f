import { computed, ref, shallowRef, watch } from 'vue';
import type { ExportElementsState } from '#renderer/review/components/toolbar/toolbar-types.ts';
import { withAmountFuzzContext } from '#renderer/review/model/amounts/amount-context.ts';
import { amountDisplayOf } from '#renderer/review/model/amounts/render-amount.ts';
import { amountDisplayText } from '#renderer/review/model/pseudonyms/lookup.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { type PreviewMaskingEmit, usePreviewMasking } from '#renderer/review/screen/preview-masking.ts';
import type { StepRecorder } from '#renderer/review/screen/undo.ts';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { unmarkedPlacesOf } from '../findings/unmarked-places.ts';
import type { DocumentReviewProps, ReviewEmit, ReviewSettings } from '../review-contract.ts';
import { maskedPreviewOf } from '../text-surface/preview-text.ts';
import type { Findings } from './findings.ts';
import type { Pane } from './pane.ts';

export function useMasking(
  props: DocumentReviewProps,
  emit: ReviewEmit,
  findings: Findings,
  pane: Pick<Pane, 'notice'>,
  steps: StepRecorder,
) {
  const profiles = useProfilesStore();
  const removeHeaderFooter = ref(true);
  const removeImages = ref(false);
  const commentHandlingMode = ref<'remove' | 'keep'>('remove');
  const shared = usePreviewMasking(props, emit as PreviewMaskingEmit, {
    entities: findings.entities,
    masked: findings.masked,
    notice: pane.notice,
    exportSettings: { removeHeaderFooter, removeImages, commentHandlingMode },
    steps,
    replacesByText: () => !findings.isMarkdown.value,
  });
  const { isPreviewMode, hasVisitedPreview, enablePseudonymization, exportMaskingMode, pseudonyms } = shared;

  function resolveReviewAmountDisplayText(
    { meta, startOffset, endOffset }: ReviewEntity,
    text: string,
  ): string {
    const context = withAmountFuzzContext(meta, props.documentText, startOffset, endOffset);
    const actions = pseudonyms.pseudonymTypeActions.value;
    return amountDisplayText(text, context, actions, amountDisplayOf(profiles.inForce));
  }

  /** An amount's mask depends on the settings of the moment, so it is written when the finding is handed out. */
  function withCurrentMask(entity: ReviewEntity): ReviewEntity {
    if (normalizeEntityType(entity.type) !== 'contract_amount') return entity;
    return { ...entity, masked: resolveReviewAmountDisplayText(entity, entity.text) };
  }

  const mereWords = shallowRef<readonly TextSpan[]>([]);
  watch([isPreviewMode, findings.masked], async ([isShown, masked]) => {
    if (!isShown || findings.isMarkdown.value) return;
    const found = (await props.findMereWords?.()) ?? [];
    if (findings.masked.value === masked) mereWords.value = found;
  });
  const echoes = computed(() => {
    if (findings.isMarkdown.value) return [];
    const left = mereWords.value.map(({ start, end }) => ({
      deleted: true,
      startOffset: start,
      endOffset: end,
    }));
    const decided = [...findings.entities.value, ...left];
    return unmarkedPlacesOf(findings.masked.value, decided, props.documentText).echoes;
  });
  const preview = computed(() =>
    isPreviewMode.value
      ? maskedPreviewOf(
          findings.masked.value,
          {
            documentText: props.documentText,
            replacesByText: !findings.isMarkdown.value,
            enablePseudonymization: enablePseudonymization.value,
            pseudonymStyle: pseudonyms.pseudonymStyle.value,
            exportMaskingMode: exportMaskingMode.value,
            isNamePart: shared.isNamePart.value,
            lookupPseudonym: pseudonyms.lookupPseudonym,
            resolveReviewAmountDisplayText,
          },
          echoes.value,
        )
      : null,
  );

  function settings(): ReviewSettings {
    return {
      hasVisitedPreview: hasVisitedPreview.value,
      enablePseudonymization: enablePseudonymization.value,
      pseudonymStyle: pseudonyms.pseudonymStyle.value,
      pseudonymTypeActions: { ...pseudonyms.pseudonymTypeActions.value },
      maskStyle: pseudonyms.reviewMaskStyle.value,
      removeHeaderFooter: removeHeaderFooter.value,
      removeImages: removeImages.value,
      removeComments: commentHandlingMode.value === 'remove',
      commentHandlingMode: commentHandlingMode.value,
    };
  }

  const setElements = shared.undoable(({ headerFooter, annotation = 'remove' }: ExportElementsState) => {
    removeHeaderFooter.value = headerFooter;
    commentHandlingMode.value = annotation;
    emit('review-state-change');
  });
  const setRemoveImages = shared.undoable((remove: boolean) => {
    removeImages.value = remove;
    emit('review-state-change');
  });

  return {
    ...shared,
    setElements,
    setRemoveImages,
    removeHeaderFooter,
    removeImages,
    commentHandlingMode,
    preview,
    settings,
    withCurrentMask,
  };
}

export type Masking = ReturnType<typeof useMasking>;
