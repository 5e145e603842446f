// Pseudonyms are exported only as the user last saw them.
import { watch } from 'vue';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { isLiveMark } from '#shared/tables/table-entities.ts';
import type { ExcelReviewDraft, SheetReviewHandle } from '../sheet-review-contract.ts';
import type { SheetDraft } from './sheet-draft.ts';

const NOTICE_MS = 8000;

export function useSheetApproval(
  { draft, isPreview, take }: Pick<SheetDraft, 'draft' | 'isPreview' | 'take'>,
  setPreviewMode: SheetReviewHandle['setPreviewMode'],
) {
  const toast = useToastStore();
  /** Each change replaces the list in which it is made. To compare all marks of a large table would take seconds. */
  const marks = () => draft.value.entities;
  const tokens = () => draft.value.pseudonymEntries;
  let isSeen = isPreview.value;
  let wasShown = isSeen;
  let noticeId = '';

  const sync = { flush: 'sync' } as const;
  // What the user changes in the preview he sees there at once.
  watch([marks, tokens], () => (isSeen &&= isPreview.value), sync);
  watch(isPreview, (isOn) => isOn && noteShown(), sync);

  function noteShown(): void {
    isSeen = true;
    wasShown = true;
  }

  /** For the workbench, which changes a document out of the user's sight. */
  function applyReviewDraft(next: ExcelReviewDraft): void {
    const before = [marks(), tokens()];
    take(next);
    isSeen &&= marks() === before[0] && tokens() === before[1];
  }

  /** A preview that is open already shows what the export has changed, too. */
  const showPreview: SheetReviewHandle['setPreviewMode'] = (on, options) => {
    if (on) noteShown();
    return setPreviewMode(on, options);
  };

  function ensurePseudonymReviewApproval(): boolean {
    const hasPseudonyms =
      draft.value.enablePseudonymization &&
      marks().some((mark) => isLiveMark(mark) && mark.action === 'pseudonym');
    if (isSeen || !hasPseudonyms) {
      toast.remove(noticeId);
      return true;
    }
    const text = wasShown ? '审查内容已更新，请核对当前预览后再次导出' : '已生成假名预览，请核对后再次导出';
    showPreview(true);
    // Whoever misses it takes the preview for the end of the export.
    noticeId = toast.info(text, { timeoutMs: NOTICE_MS });
    return false;
  }

  return { applyReviewDraft, showPreview, ensurePseudonymReviewApproval };
}
