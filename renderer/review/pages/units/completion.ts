// The end of a review: the checks before an export, and what is handed to it.
import { watch } from 'vue';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { revalidateEntityBoxes } from '../geometry/entity-boxes.ts';
import type { PageReviewEmit, PageReviewProps } from '../page-review-contract.ts';
import type { MetricsByPage } from '../surface-contract.ts';
import type { PageFindings } from './findings.ts';
import type { PageMasking } from './masking.ts';
import type { PageState } from './page-state.ts';
import type { PagePane } from './pane.ts';

interface Needs {
  findings: PageFindings;
  pages: PageState;
  pane: PagePane;
  masking: PageMasking;
}

export function usePageCompletion(
  props: PageReviewProps,
  emit: PageReviewEmit,
  { findings, pages, pane, masking }: Needs,
) {
  const toast = useToastStore();

  /** Boxes of the text layer, of OCR and of the user can be compared only once they are all in page units. */
  function normalizeBoxes(pageMetrics: MetricsByPage): void {
    if (Object.keys(pageMetrics).length === 0) return;
    const pageCount = pages.totalPages.value || undefined;
    const checked = revalidateEntityBoxes(findings.entities.value, { pageCount, pageMetrics });
    if (checked !== findings.entities.value) findings.entities.value = checked;
  }

  // While findings arrive, the workbench knows them again by the boxes that they came with.
  watch(
    [pane.metrics, () => props.entityStreamActive, () => props.initialReviewDraft],
    ([metrics, isStreaming]) => {
      if (!isStreaming) normalizeBoxes(metrics);
    },
  );

  // Before the preview is noted as seen: done only at the export, it would count as a change that nobody has seen.
  watch(
    masking.isPreviewMode,
    (isOn) => {
      if (isOn && !props.entityStreamActive) normalizeBoxes(pane.metrics.value);
    },
    { flush: 'sync' },
  );

  function refusal(): string | undefined {
    if (props.recognitionComplete === false) return '识别检查仍在进行，请完成后再导出';
    if (pages.pendingPages.value.length > 0)
      return '请先为已旋转的页面选择“开始智能识别”或“保留旋转，手动审查”';
    return undefined;
  }

  async function triggerConfirm(): Promise<void> {
    const metrics = pane.isRendered.value ? await pane.surface.value?.measurePages().catch(() => null) : null;
    const reason = refusal();
    if (reason) return void toast.info(reason);
    normalizeBoxes(metrics ?? {});
    masking.settle();
    if (!masking.pseudonyms.ensurePseudonymReviewApproval()) return;
    emit('review-complete', findings.masked.value);
  }

  return { triggerConfirm };
}
