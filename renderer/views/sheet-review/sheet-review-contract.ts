// What the workbench gives the review of a spreadsheet, hears from it, and may ask of it.

import type { TableSessionInfo } from '#bridge/contract/excel.ts';
import type { ReviewViewEvents, ReviewViewProps } from '#renderer/review/screen/view-contract.ts';
import type { ExportMode, MaskStyle, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import type { CellRange } from '#shared/tables/recognition-progress.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { CellAddress } from '#shared/tables/workbook.ts';
import type { ExcelReviewDraft as StoredDraft } from '#shared/workspace/drafts.ts';

/** A value: every function of `draft/` answers a new draft and leaves the old one as it was. */
export interface ExcelReviewDraft extends StoredDraft {
  entities: TableEntity[];
  exportMode: ExportMode;
  enablePseudonymization: boolean;
  pseudonymTypeActions: Record<string, PseudonymTypeAction>;
  maskStyle: MaskStyle;
  /** The user accepts that affected formulas become values. Any change of the marks takes it back. */
  formulaConsent: boolean;
  nextImageNumber: number;
  activeSheetId: string;
  selectedEntityId: string | null;
  isPreviewMode: boolean;
  hasVisitedPreview: boolean;
}

export type ExcelReviewDocument = TableSessionInfo;

export interface SheetPlace extends CellAddress {
  range?: CellRange;
}

export interface SheetReviewProps extends ReviewViewProps {
  /** The open table session. */
  reviewDocument: ExcelReviewDocument;
  /** Read once; later drafts come through `applyReviewDraft`. */
  initialReviewDraft?: ExcelReviewDraft | null;
}

export interface SheetReviewEvents
  extends Pick<
    ReviewViewEvents,
    | 'review-state-change'
    | 'review-view-change'
    | 'add-entity-types'
    | 'open-bulk-cleaner'
    | 'cache-dictionary-draft'
    | 'unified-token-update'
    | 'unified-reset-all'
    | 'pv-merge'
    | 'pv-batch-delete'
    | 'project-add-entity'
    | 'project-delete-entity'
    | 'recognition-retry'
    | 'recognition-enter-review'
  > {
  /** The draft is ready for the export. */
  'review-complete': [];
  'retry-detection': [];
  /** The session was started again; after a new choice of the source it has a new `sourceRef`. */
  'table-recovered': [session: ExcelReviewDocument];
  'save-progress': [saveAs: boolean];
  'reopen-progress': [];
}

export type SheetReviewEmit = <Name extends keyof SheetReviewEvents>(
  name: Name,
  ...payload: SheetReviewEvents[Name]
) => void;

/** "own": the format of the source, with `formulaConsent` in the draft where it is needed. */
export type FormulaChoice = 'own' | 'values' | 'md';

export interface SheetReviewHandle {
  triggerConfirm(): Promise<void>;
  /** Resolves when a change of the marks that is under way is in the draft. */
  settled(): Promise<void>;
  /** With such a change, which is then done at once: in a large table that may stop the page for a moment. */
  getReviewDraft(): ExcelReviewDraft;
  /** Leaves alone whatever the user is doing, so recognition may call it for every update. */
  applyReviewDraft(draft: ExcelReviewDraft): void;
  setPreviewMode(on: boolean, options?: { applyEntryDefaults?: boolean }): boolean;
  isPreviewMode(): boolean;
  deleteEntitiesByIds(ids: readonly string[]): void;
  focusMarkdownReviewTargets(targets: readonly { entityId?: string }[]): Promise<boolean>;
  locateAuditMatch(place: SheetPlace): void;
  recoverTable(rebind?: boolean): Promise<boolean>;
  /** Before an export in the source's format. Asks only where formulas are affected; null: no export. */
  confirmFormulaExport(): Promise<FormulaChoice | null>;
}
