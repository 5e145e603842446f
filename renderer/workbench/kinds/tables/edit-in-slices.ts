import { doInSlices } from '#renderer/shell/yield-to-page.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import type { LongWork } from '#shared/long-work.ts';

export interface SlicedEditor {
  edit(change: (draft: ExcelReviewDraft) => ExcelReviewDraft): void;
  /** Resolves when the user's last change is in the draft. */
  settled(): Promise<void>;
  /** Once it has fired, the draft is not written any more. */
  signal?: AbortSignal;
}

/** The page goes on meanwhile. Where a mark or a pseudonym was changed by then, the work begins again. */
export async function editInSlices(
  { edit, settled, signal }: SlicedEditor,
  work: (draft: ExcelReviewDraft) => LongWork<Partial<ExcelReviewDraft>>,
): Promise<void> {
  for (let isTaken = false; !isTaken; ) {
    let before: ExcelReviewDraft | undefined;
    await settled();
    edit((draft) => {
      before = draft;
      return draft;
    });
    // The table was removed.
    if (!before || signal?.aborted) return;
    const { entities, pseudonymEntries } = before;
    const fields = await doInSlices(work(before));
    await settled();
    if (signal?.aborted) return;
    edit((draft) => {
      isTaken = draft.entities === entities && draft.pseudonymEntries === pseudonymEntries;
      return isTaken ? { ...draft, ...fields } : draft;
    });
  }
}
