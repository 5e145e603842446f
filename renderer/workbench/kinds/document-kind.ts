import type { RecognitionToolbarState } from '#renderer/review/components/recognition/recognition-state.ts';
import type { UiIconName } from '#renderer/review/components/ui-icons.ts';
import type { IncomingEntity, ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { ExcelReviewDraft } from '#renderer/views/sheet-review/sheet-review-contract.ts';
import type { NamePartTest } from '#shared/entities/name-parts.ts';
import type { LongWork } from '#shared/long-work.ts';
import type { MaterialRouteKey } from '#shared/user-rules/rule-set.ts';
import type { RecognitionProgress, WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { BatchItem, FindingsDraft, ReviewDraft } from '../documents/batch-item.ts';
import type { DocumentAudit } from './audit/document-audit.ts';
import type { DraftDefaults } from './draft-defaults.ts';
import type { MarkdownChoice } from './export/markdown-copy.ts';
import type { CopyFormat } from './export/text-copies.ts';
import type { KindExport } from './export/text-kinds.ts';
import type { DetectionReader } from './readers/detection-reader.ts';
import type { TableRun } from './tables/recognise-table.ts';
import type { TablePlan } from './tables/table-plan.ts';

/** Kinds whose export mode is set together. */
export type ModeScope = 'docx' | 'visual' | 'markdown';

/**
 * What the user relies on with every document, and how each kind keeps it. All members are required, so that what is
 * added for one kind is answered for the others.
 */
export interface AnyKind<Draft extends ReviewDraft = ReviewDraft> {
  // Taken in: what is accepted, and as which type of document.
  label: string;
  /** In lower case, with the dot; the usual one first. */
  extensions: readonly string[];
  icon: UiIconName;
  /** The type where nothing tells it. null: it has none, and the user isn't asked for it. */
  usualRoute: MaterialRouteKey | null;

  // Shown: the view, its list, and the number beside the document's name.
  /** The view draws the source itself. */
  showsSourceBytes: boolean;
  /** Those of the view's properties that only this kind has. */
  viewProps(item: BatchItem): Record<string, unknown>;
  /** The findings as the view lists them; deleted ones may be among them. */
  listed(draft: Draft, item: BatchItem): readonly ReviewEntity[];
  /** How many marks the view shows. `listed`: the live findings, less the organisations that stay readable. */
  countMarks(item: BatchItem, listed: () => readonly ReviewEntity[]): number;

  // Decided: a review without findings, and what is done to all documents at once.
  emptyDraft(item: BatchItem, defaults: DraftDefaults): Draft;
  audit: DocumentAudit<Draft>;

  // Told: what detection has not looked at, in the rail, above the review and before an export.
  /** Empty when it has looked at everything, but for `unreadPictures`. */
  uncheckedNote(item: BatchItem): string;
  /** Pictures that would leave, and whose text can still be read before. */
  unreadPictures(item: BatchItem): number;

  // Masked: in which ways, and as which files.
  modeScope: ModeScope;
  /** As which texts it can leave beside its own format, or in place of it. */
  copies: Partial<Record<CopyFormat, KindExport>>;
  /** Whether Markdown is among its files. null: it is nothing else. */
  asMarkdown: MarkdownChoice | null;

  // Saved: in a review file, also when it has not been read yet.
  /** null: the draft is of another kind. */
  toStored(item: BatchItem, draft: Draft, progress: RecognitionProgress): WorkspaceDocument | null;
  fromStored(
    document: WorkspaceDocument,
    readSource: () => Promise<Uint8Array>,
    item: BatchItem,
  ): Promise<Partial<BatchItem>>;
}

/** A kind that the engine reads as one text. */
export interface DocumentKind<Draft extends FindingsDraft = FindingsDraft> extends AnyKind<Draft> {
  // Found: what a run brings, and how it is merged with what the user has decided.
  detection: DetectionReader;
  /** A final result replaces what was provisional, on `pageNumbers` or everywhere; what the user decided stays. */
  withFindings(
    item: BatchItem,
    draft: Draft,
    findings: readonly IncomingEntity[],
    isFinal: boolean,
    pageNumbers?: readonly number[],
  ): Draft;
  /** Seals, faces, signatures and QR codes can be searched for in the review. */
  findsVisualTypes: boolean;

  // Long work: how far a run is that goes on or has just ended.
  /** `isRetry`: the user has asked for the pages that an earlier run has left. */
  recognitionState(item: BatchItem, isRetry?: boolean): RecognitionToolbarState;

  // Masked
  export: KindExport<Draft>;
}

/** Spreadsheets are read and written through channels of their own. */
export interface TableKind extends AnyKind<ExcelReviewDraft> {
  recognise(run: TableRun): Promise<unknown>;
  plan(item: BatchItem, isNamePart: NamePartTest): LongWork<TablePlan>;
  /** Each mark carries its replacement, so a new mode changes all of them. */
  withExportMode(draft: ExcelReviewDraft, settings: DraftDefaults): ExcelReviewDraft;
}
