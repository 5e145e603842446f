// What the workbench gives the review of a PDF file or a picture, hears from it, and may ask of it.
// A picture is a document of one page.

import type { SealProgress } from '#bridge/contract/detection.ts';
import type { VisualType } from '#bridge/contract/visual-check.ts';
import type { OcrCachePage } from '#shared/ocr-cache-pages.ts';
import type { PdfRegionEvidence } from '#shared/pdf/canonical-sidecar.ts';
import type { PdfWatermarkRecord } from '#shared/pdf/watermark-record.ts';
import type { MaskStyle, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';
import type { PseudonymEntry } from '../model/pseudonyms/pseudonym-entry.ts';
import type { IncomingEntity, ReviewEntity } from '../model/review-entity.ts';
import type { RenderDiagnostics } from '../screen/render-diagnostics.ts';
import type { ReviewViewEvents, ReviewViewProps, TypedText } from '../screen/view-contract.ts';

export type PdfType = 'text' | 'scanned' | 'hybrid';
/** Degrees by page number; upright pages are left out. */
export type PageRotations = Record<number, number>;

export interface PageReviewSettings {
  hasVisitedPreview: boolean;
  enablePseudonymization: boolean;
  pseudonymStyle: 'custom' | 'selective';
  pseudonymTypeActions: Record<string, PseudonymTypeAction>;
  maskStyle: MaskStyle;
}

export interface PageReviewViewport {
  pageNumber: number;
  scrollTop: number;
  scrollLeft: number;
  /** 1 is 100 %. */
  scale: number;
  searchText: string;
}

/** A plain record without a reference into the view. A rotation that still waits for a decision isn't in it. */
export interface PageReviewDraft extends PageReviewSettings {
  /** Deleted ones included. `maskedPageEntities` says which of them an export masks. */
  entities: ReviewEntity[];
  selectedEntityId: string | null;
  isPreviewMode: boolean;
  pseudonymEntries: PseudonymEntry[];
  pageRotations: PageRotations;
  /** Turned without a new detection. */
  manualOnlyRotationPages: number[];
  deletedPageNumbers: number[];
  sealProgress?: SealProgress;
  /** Absent until a view has shown the document; the view then chooses the zoom itself. */
  viewport?: PageReviewViewport;
}

/** What the view takes in: whatever is missing has its default. */
export interface PageReviewDraftInput extends Partial<Omit<PageReviewDraft, 'entities' | 'viewport'>> {
  entities?: readonly IncomingEntity[];
  viewport?: Partial<PageReviewViewport>;
}

export interface PageReviewProps extends ReviewViewProps {
  documentText?: string;
  /** What the view opens with when there is no draft. Later findings come through `applyReviewDraft`. */
  detectedEntities?: readonly IncomingEntity[];
  initialReviewDraft?: PageReviewDraftInput | null;
  /** Names the document's recognised pages in the back end. */
  ocrCacheKey?: string;
  /** For when it has lost them. */
  keptOcrPages?: readonly OcrCachePage[];
  /** Findings are still arriving. Until they have, nothing is suppressed as a duplicate or shown as a conflict. */
  entityStreamActive?: boolean;
  /** The checks that have not looked at every page, so that the lack of such findings means nothing. */
  uncheckedVisualTypes?: readonly VisualType[];
  /** Absent for a picture. */
  pdfType?: PdfType;
}

export interface PdfReviewProps extends PageReviewProps {
  pdfBuffer?: ArrayBuffer | Uint8Array | null;
  regionSourceEvidence?: readonly PdfRegionEvidence[];
  sourceWarnings?: readonly string[];
  watermarks?: PdfWatermarkRecord | null;
  streamProcessedPages?: number;
  streamTotalPages?: number;
  streamKind?: 'supplement';
  processingStage?: string;
  sealProgress?: SealProgress | null;
  sealSupplementActive?: boolean;
  sealSupplementStatus?: string;
  pdfOcrControlState?: 'running' | 'paused' | 'skipped' | null;
  pdfOcrProgress?: { recognizedCount: number; remainingCount: number } | null;
  /** Their text, or some of it, was read from a picture. */
  recognizedPageNumbers?: readonly number[];
  /** Their text could not be read, so that the lack of findings on them means nothing. */
  unreadPageNumbers?: readonly number[];
}

export interface PageReviewEvents extends ReviewViewEvents {
  /** With what stays masked. */
  'review-complete': [masked: readonly ReviewEntity[]];
}

export interface PdfReviewEvents extends PageReviewEvents {
  'seal-control-action': [action: 'resume'];
  /** Settles when the check has ended, with the findings that came after the view had left their document. */
  'visual-check-start': [unclaimed: Promise<readonly IncomingEntity[]>];
  'pdf-ocr-control-action': [action: 'continue'];
  /** Total angles. To be answered with `markRotationRedetectComplete` or `markRotationRedetectFailed`. */
  'rotation-redetect-request': [request: { pageRotations: PageRotations; pageNumbers: number[] }];
}

export type PageReviewEmit = <Name extends keyof PageReviewEvents>(
  name: Name,
  ...payload: PageReviewEvents[Name]
) => void;

export type PdfReviewEmit = <Name extends keyof PdfReviewEvents>(
  name: Name,
  ...payload: PdfReviewEvents[Name]
) => void;

export interface PageReviewHandle {
  /** Ends in `review-complete`, or in a message that says why not. */
  triggerConfirm(): Promise<void>;
  getReviewDraft(): PageReviewDraft;
  /** May be called for every page that arrives: what the user is doing goes on. */
  applyReviewDraft(draft: PageReviewDraftInput): void;
  setPreviewMode(on: boolean, options?: { applyEntryDefaults?: boolean }): boolean;
  isPreviewMode(): boolean;
  deleteEntitiesByIds(ids: readonly string[]): void;
  focusConflictByIndex(index?: number): boolean;
  focusMarkdownReviewTargets(targets: readonly { entityId?: string }[]): Promise<boolean>;
  /** Selects the first finding that has no place; false when there is none. */
  focusFirstUnlocatedEntity(): boolean;
  openProjectAuditSearch(text: string): void;
  showProjectMissedCandidate(candidate: TypedText): Promise<boolean>;

  // For callers outside the application.
  getRenderDiagnostics(): RenderDiagnostics;
  /** Whether the user has seen the pseudonyms as they would leave now. */
  isPseudonymPreviewCurrent(): boolean;
  /** Of those that are still open. */
  getConflictCount(): number;
}

export interface PdfReviewHandle extends PageReviewHandle {
  /** After the findings of these pages were replaced. */
  markRotationRedetectComplete(rotations: PageRotations): void;
  /** The pages stay turned and wait for another decision; their findings are untouched. */
  markRotationRedetectFailed(): void;
  /** 0 until the file is loaded. For callers outside the application. */
  getTotalPages(): number;
}
