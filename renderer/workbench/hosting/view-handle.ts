import type { PdfReviewHandle } from '#renderer/review/pages/page-review-contract.ts';
import type { DocumentReviewHandle } from '#renderer/views/document-review/review-contract.ts';
import type { SheetReviewHandle } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import type { ReviewDraft } from '../documents/batch-item.ts';

type OfEveryView =
  | 'triggerConfirm'
  | 'setPreviewMode'
  | 'isPreviewMode'
  | 'deleteEntitiesByIds'
  | 'focusMarkdownReviewTargets';
/** A spreadsheet is searched by cell. */
type OfTexts = 'openProjectAuditSearch' | 'showProjectMissedCandidate';
type OfPages = 'focusFirstUnlocatedEntity' | 'markRotationRedetectComplete' | 'markRotationRedetectFailed';
type OfSheets = 'settled' | 'locateAuditMatch' | 'recoverTable' | 'confirmFormulaExport';

/** What the workbench asks of the view on screen. A view is only ever handed drafts of its own kind. */
export interface ReviewViewHandle
  extends Pick<DocumentReviewHandle, OfEveryView>,
    Partial<Pick<DocumentReviewHandle, OfTexts>>,
    Partial<Pick<PdfReviewHandle, OfPages>>,
    Partial<Pick<SheetReviewHandle, OfSheets>> {
  getReviewDraft(): ReviewDraft;
  applyReviewDraft(draft: ReviewDraft): void;
}
