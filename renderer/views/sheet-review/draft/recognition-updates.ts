// How the progress and the findings of a recognition reach a draft.
import type { ExcelRecognitionProgress, RecognitionUpdate } from '#shared/tables/recognition-progress.ts';
import { mergeRecognitionProgress } from '#shared/tables/recognition-updates.ts';
import { type TableBook, TEXT_SHEET } from '#shared/tables/workbook.ts';
import type { ExcelReviewDraft } from '../sheet-review-contract.ts';

/** Serves one run: each update extends the receiver's own record, whatever the draft holds by then. */
export class IncrementalProgressReceiver {
  current: ExcelRecognitionProgress | undefined;

  receive(update: RecognitionUpdate): ExcelRecognitionProgress {
    this.current = mergeRecognitionProgress(this.current, update);
    return this.current;
  }
}

/** Before a new run. The record of a finished one would pass for its result, should it be saved or fail first. */
export function reopenRecognition(draft: ExcelReviewDraft): ExcelReviewDraft {
  const next = { ...draft, automaticDetectionIncomplete: true };
  if (draft.recognitionProgress?.status !== 'complete') return next;
  const { schemaVersion, totalCells } = draft.recognitionProgress;
  const ranges = draft.recognitionProgress.ranges.map((range) => ({ ...range, status: 'pending' as const }));
  return {
    ...next,
    recognitionProgress: { schemaVersion, status: 'canceled', processedCells: 0, totalCells, ranges },
  };
}

export function failRecognitionProgress(draft: ExcelReviewDraft, canceled: boolean): ExcelReviewDraft {
  const progress = draft.recognitionProgress;
  const next = { ...draft, automaticDetectionIncomplete: true };
  if (progress?.status !== 'running') return next;
  const status = canceled ? ('pending' as const) : ('failed' as const);
  const ranges = progress.ranges.map((range) => (range.status === 'running' ? { ...range, status } : range));
  return { ...next, recognitionProgress: { ...progress, status: canceled ? 'canceled' : 'failed', ranges } };
}

/** Earlier versions read only the cells, so that the run of such a draft has to go on. */
export function reopenForTexts(draft: ExcelReviewDraft, book?: TableBook): ExcelReviewDraft {
  const { recognitionProgress: progress } = draft;
  const isTexts = (sheetId: string) => sheetId === TEXT_SHEET.id;
  const lacksTexts =
    progress?.status === 'complete' &&
    book?.sheets.some(({ id }) => isTexts(id)) &&
    !progress.ranges.some(({ sheetId }) => isTexts(sheetId));
  return lacksTexts ? { ...draft, recognitionProgress: { ...progress, status: 'canceled' } } : draft;
}

/** For a draft that is loaded: its run is over. */
export function cancelRecognitionProgress(draft: ExcelReviewDraft): ExcelReviewDraft {
  if (!draft.recognitionProgress) return draft;
  const automaticDetectionIncomplete = draft.recognitionProgress.status !== 'complete';
  return { ...failRecognitionProgress(draft, true), automaticDetectionIncomplete };
}
