import type { RecognitionToolbarState } from '#renderer/review/components/recognition/recognition-state.ts';
import type { UiIconName } from '#renderer/review/components/ui-icons.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { RecognitionProgress, WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { BatchItem, FindingsDraft, ReviewDraft } from '../documents/batch-item.ts';
import type { DocumentAudit } from './audit/document-audit.ts';
import type { DraftDefaults } from './draft-defaults.ts';
import type { CopyFormat } from './export/text-copies.ts';
import type { KindExport } from './export/text-kinds.ts';
import type { DetectionReader } from './readers/detection-reader.ts';
import type { TableRun } from './tables/recognise-table.ts';
import type { TablePlan } from './tables/table-plan.ts';

/** What every kind of document has its own of. */
export interface AnyKind<Draft extends ReviewDraft = ReviewDraft> {
  label: string;
  /** In lower case, with the dot; the usual one first. */
  extensions: readonly string[];
  icon: UiIconName;

  /** A review without findings. */
  emptyDraft(item: BatchItem, defaults: DraftDefaults): Draft;

  /** Where the list of the view is not simply the live findings. */
  listed?(draft: Draft, item: BatchItem): readonly ReviewEntity[];

  /** How many marks the view shows for those, where one may hide under another. */
  countMarks?(listed: readonly ReviewEntity[], item: BatchItem): number;

  /** For what is done to all documents at once. */
  audit: DocumentAudit<Draft>;

  /** The view draws the source itself. */
  showsSourceBytes: boolean;
  /** Those of the view's properties that only this kind has. */
  viewProps(item: BatchItem): Record<string, unknown>;

  /** Also of a document that has not been read yet. null: the draft is of another kind. */
  toStored(item: BatchItem, draft: Draft, progress: RecognitionProgress): WorkspaceDocument | null;
  fromStored(
    document: WorkspaceDocument,
    readSource: () => Promise<Uint8Array>,
    item: BatchItem,
  ): Promise<Partial<BatchItem>>;
}

/** A kind that the engine reads as one text. */
export interface DocumentKind<Draft extends FindingsDraft = FindingsDraft> extends AnyKind<Draft> {
  detection: DetectionReader;
  export: KindExport<Draft>;
  /** As which texts it can leave beside its own format, or in place of it. */
  copies: Partial<Record<CopyFormat, KindExport<Draft>>>;
  /** Seals, faces, signatures and QR codes can be searched for in the review. */
  findsVisualTypes: boolean;
  /** Of a run that is going on or has just ended; without it the run is told in steps alone. */
  recognitionState?(item: BatchItem): RecognitionToolbarState;

  /** A final result replaces what was provisional, on `pageNumbers` or everywhere; what the user decided stays. */
  withFindings(
    item: BatchItem,
    draft: Draft,
    findings: readonly IncomingEntity[],
    isFinal: boolean,
    pageNumbers?: readonly number[],
  ): Draft;
}

/** Spreadsheets are read and written through channels of their own. */
export interface TableKind extends AnyKind<ExcelReviewDraft> {
  recognise(run: TableRun): Promise<unknown>;
  plan(item: BatchItem, isNamePart: NamePartTest): TablePlan;
  /** Each mark carries its replacement, so a new mode changes all of them. */
  withExportMode(draft: ExcelReviewDraft, settings: DraftDefaults): ExcelReviewDraft;
}
