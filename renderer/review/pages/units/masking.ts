// How the pages will leave: the colour of the masks, the pseudonyms written on them, and the preview that shows both.
import { computed } from 'vue';
import { entityPseudonymKey } from '#renderer/review/model/entity-keys.ts';
import { type PreviewMaskingEmit, usePreviewMasking } from '#renderer/review/screen/preview-masking.ts';
import type { StepRecorder } from '#renderer/review/screen/undo.ts';
import { shortPseudonymsOf } from '#shared/geometry/short-pseudonyms.ts';
import type { PageReviewEmit, PageReviewProps, PageReviewSettings } from '../page-review-contract.ts';
import type { MaskPreview } from '../surface-contract.ts';
import type { PageFindings } from './findings.ts';
import type { PageState } from './page-state.ts';
import type { PagePane } from './pane.ts';

interface Needs {
  findings: PageFindings;
  pages: PageState;
  pane: PagePane;
  steps: StepRecorder;
}

export function usePageMasking(
  props: PageReviewProps,
  emit: PageReviewEmit,
  { findings, pages, pane, steps }: Needs,
) {
  const shared = usePreviewMasking(props, emit as PreviewMaskingEmit, {
    entities: findings.kept,
    masked: findings.listed,
    notice: pane.notice,
    exportSettings: {
      pageRotations: pages.pageRotations,
      manualOnlyPages: pages.manualOnlyPages,
      deletedPageNumbers: pages.deletedPageNumbers,
    },
    steps,
    paintsMasks: true,
  });
  const { isPreviewMode, hasVisitedPreview, enablePseudonymization, pseudonyms } = shared;

  function shownPseudonyms(): Omit<MaskPreview, 'maskStyle'> {
    const tokens = new Map<string, string>();
    const named: { text: string; pseudonym: string }[] = [];
    if (!enablePseudonymization.value) return { pseudonyms: tokens, shortPseudonyms: new Map() };
    for (const finding of findings.masked.value) {
      // Without an entry the lookup answers with the text itself.
      const hasEntry = pseudonyms.pseudonymEntries.value.has(entityPseudonymKey(finding));
      const token = hasEntry && pseudonyms.lookupPseudonym(finding);
      if (!token) continue;
      tokens.set(finding.id, token);
      named.push({ text: finding.text, pseudonym: token });
    }
    return { pseudonyms: tokens, shortPseudonyms: shortPseudonymsOf(named) };
  }

  const preview = computed((): MaskPreview | null =>
    isPreviewMode.value ? { maskStyle: pseudonyms.reviewMaskStyle.value, ...shownPseudonyms() } : null,
  );

  function settings(): PageReviewSettings {
    return {
      hasVisitedPreview: hasVisitedPreview.value,
      enablePseudonymization: enablePseudonymization.value,
      pseudonymStyle: pseudonyms.pseudonymStyle.value,
      pseudonymTypeActions: { ...pseudonyms.pseudonymTypeActions.value },
      maskStyle: pseudonyms.reviewMaskStyle.value,
    };
  }

  function setMaskStyle(style: PageReviewSettings['maskStyle'] = 'black'): void {
    pseudonyms.reviewMaskStyle.value = style;
    emit('review-state-change');
  }

  return { ...shared, preview, settings, setMaskStyle: shared.undoable(setMaskStyle) };
}

export type PageMasking = ReturnType<typeof usePageMasking>;
