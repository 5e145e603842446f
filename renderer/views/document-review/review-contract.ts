// What the workbench gives the review of a Word or Markdown document, hears from it, and may ask of it.

import type { DocxImageOcrState } from '#renderer/review/components/sidebar/image-ocr-rows.ts';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { RenderDiagnostics } from '#renderer/review/screen/render-diagnostics.ts';
import type {
  Finding,
  ReviewViewEvents,
  ReviewViewProps,
  TypedText,
} from '#renderer/review/screen/view-contract.ts';
import type { DocxImageCandidate, DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import type { MaskStyle, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';

export interface ReviewSettings {
  hasVisitedPreview: boolean;
  enablePseudonymization: boolean;
  pseudonymStyle: 'custom' | 'selective';
  pseudonymTypeActions: Record<string, PseudonymTypeAction>;
  maskStyle: MaskStyle;
  removeHeaderFooter: boolean;
  removeImages: boolean;
  /** True exactly when `commentHandlingMode` is "remove". */
  removeComments: boolean;
  commentHandlingMode: 'remove' | 'keep';
}

export interface ReviewViewport {
  scrollTop: number;
  scrollLeft: number;
  /** 1 is 100 %. */
  zoom: number;
  searchText: string;
}

/** A plain record without a reference into the view: it can be kept, and applied to another view. */
export interface TextReviewDraft extends ReviewSettings {
  entities: ReviewEntity[];
  selectedEntityId: string | null;
  isPreviewMode: boolean;
  pseudonymEntries: PseudonymEntry[];
  exportMaskingMode: 'partial' | 'full';
  viewport: ReviewViewport;
}

/** Unlike in the live list, `startOffset` and `endOffset` count in the scanned text. */
export interface SerializedMarkdownEntity extends ReviewEntity {
  sourceStart: number;
  sourceEnd: number;
  scanStart: number;
  scanEnd: number;
  confidence: number;
  normalizedText: string;
  contextBefore: string;
  contextAfter: string;
  textHash: string;
  userAdded: boolean;
  usePseudonym: boolean;
  customReplacement: string;
}

export interface BlockerDecision {
  blockerId: string;
  action: 'remove';
}

export interface MarkdownReviewDraft extends TextReviewDraft {
  schemaVersion: 2;
  kind: 'markdown';
  entities: SerializedMarkdownEntity[];
  blockerDecisions: BlockerDecision[];
  pseudonymTableName: string;
  viewport: ReviewViewport & { firstVisibleLine: number };
}

export type DocumentReviewDraft = TextReviewDraft | MarkdownReviewDraft;

/** What the view takes in: whatever is missing has its default. */
export interface ReviewDraftInput extends Partial<Omit<MarkdownReviewDraft, 'entities' | 'viewport'>> {
  entities?: readonly Finding[];
  viewport?: Partial<ReviewViewport>;
}

export interface DocumentReviewProps extends ReviewViewProps {
  /** Every offset counts in it. For Markdown it is the source. */
  documentText: string;
  detectedEntities: readonly Finding[];
  documentKind?: 'docx' | 'markdown';
  markdownSourceSidecar?: MarkdownSourceSidecar | null;
  hasHeaderFooter?: boolean;
  hasComments?: boolean;
  /** While it stays the same object, new detections are merged into the review instead of replacing it. */
  docxBuffer?: ArrayBuffer | Uint8Array | null;
  ocrImageInfos?: readonly DocxOcrImageInfo[];
  docxImageCandidates?: readonly DocxImageCandidate[];
  docxStructuredInput?: DocxStructuredInput | null;
  initialReviewDraft?: ReviewDraftInput | null;
  docxImageOcr?: DocxImageOcrState | null;
}

export interface DocumentReviewEvents extends ReviewViewEvents {
  'review-complete': [];
  'docx-image-ocr-action': [];
}

export type ReviewEmit = <Name extends keyof DocumentReviewEvents>(
  name: Name,
  ...payload: DocumentReviewEvents[Name]
) => void;

export interface DocumentReviewHandle {
  /** Ends in `review-complete`, or in a message that says why not. */
  triggerConfirm(): Promise<void>;
  getReviewDraft(): DocumentReviewDraft;
  applyReviewDraft(draft: ReviewDraftInput): void;
  setPreviewMode(on: boolean, options?: { applyEntryDefaults?: boolean }): boolean;
  isPreviewMode(): boolean;
  /** As false findings, like a deletion in the list. */
  deleteEntitiesByIds(ids: readonly string[]): void;
  focusConflictByIndex(index?: number): boolean;
  showProjectMissedCandidate(candidate: TypedText & { key?: string }): boolean;
  focusMarkdownReviewTargets(targets: readonly { entityId?: string }[]): Promise<boolean>;
  openProjectAuditSearch(text: string): void;

  // For callers outside the application.
  /** Changes with whatever a draft holds. */
  getReviewStateSignature(): string;
  getRenderDiagnostics(): RenderDiagnostics;
  /** Whether the user has seen the pseudonyms as they would leave now. */
  isPseudonymPreviewCurrent(): boolean;
}
