// What the workbench gives the review of a Word or Markdown document, hears from it, and may ask of it.

import type { RecognitionToolbarState } from '#renderer/review/components/recognition/recognition-state.ts';
import type { DocxImageOcrState } from '#renderer/review/components/sidebar/image-ocr-rows.ts';
import type { ToolbarStatusResult } from '#renderer/review/components/toolbar/toolbar-types.ts';
import type { OrgExemptionOverrides } from '#renderer/review/model/org-exemption.ts';
import type { PseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { DocxImageCandidate, DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import type { ExportMode, MaskStyle, PseudonymTypeAction } from '#shared/profiles/desensitization-profile.ts';

/** A finding as detection reports it, or as an earlier review left it. */
export type Finding = PIIMatch | ReviewEntity;

export interface TypedText {
  text: string;
  type: string;
}

export type RuleScope = 'file' | 'project';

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
  exportMode: ExportMode;
  pseudonymTableName: string;
  viewport: ReviewViewport & { firstVisibleLine: number };
}

export type DocumentReviewDraft = TextReviewDraft | MarkdownReviewDraft;

/** What the view takes in: whatever is missing has its default. */
export interface ReviewDraftInput extends Partial<Omit<MarkdownReviewDraft, 'entities' | 'viewport'>> {
  entities?: readonly Finding[];
  viewport?: Partial<ReviewViewport>;
}

export type PseudonymMapping = Pick<
  PseudonymEntry,
  | 'key'
  | 'subjectId'
  | 'identityPolicy'
  | 'legacyChoices'
  | 'canonicalKey'
  | 'currentValue'
  | 'locked'
  | 'autoValue'
  | 'action'
>;

export interface ReviewCompleteStats {
  /** The whole list, deleted findings included. */
  detected: number;
  falsePositives: number;
  confirmed: number;
  /** Added by the user. */
  fn: number;
}

export interface ReviewCompletePayload extends ReviewSettings {
  /** What stays masked. For Markdown each is a `SerializedMarkdownEntity`. */
  confirmedEntities: ReviewEntity[];
  stats: ReviewCompleteStats;
  maskingMode: 'partial' | 'full';
  pseudonymMappings: PseudonymMapping[];
  ignoredConflictCount: number;
  markdownBlockerDecisions?: BlockerDecision[];
  markdownExportMode?: ExportMode;
  pseudonymTableName?: string;
}

export interface OcrTextCorrectionRequest {
  recognizedText: string;
  correctedText: string;
  originalType: string;
  targetType: string;
  scope: 'occurrence' | 'document' | 'project';
  source: 'manual-draw' | 'highlight-context-menu';
  sourceEntityId?: string;
  sourceFileName: string;
  sourceAnchor?: Rect & { pageNumber: number };
}

export interface OcrCorrectionSummary {
  scope: 'document' | 'project';
  checkedFileCount: number;
  sameEntityCount: number;
  uncoveredCount: number;
  conflictCount: number;
  skippedFileCount: number;
  skippedFileNames?: string[];
  affectedCount: number;
}

export interface DocumentReviewProps {
  /** Every offset counts in it. For Markdown it is the source. */
  documentText: string;
  detectedEntities: readonly Finding[];
  fileName: string;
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
  routeValue?: string;
  addTypeOptions?: { id: string; label: string }[];
  addTypeLoading?: boolean;
  addTypeStatus?: ToolbarStatusResult | null;
  docxImageOcr?: DocxImageOcrState | null;
  processingBannerText?: string;
  /** Default true. */
  recognitionComplete?: boolean;
  unifiedMode?: boolean;
  /** Replace the record when it changes. */
  orgExemptionRun?: OrgExemptionOverrides | null;
  projectOcrTextCorrectionHandler?: (
    request: OcrTextCorrectionRequest,
    phase: 'preview' | 'apply',
  ) => Promise<OcrCorrectionSummary>;
  /** The detection that is told of texts which the user adds. */
  requestId?: string;
  runtimeSessionId?: string;
  runtimeRuleScope?: RuleScope;
  /** While given, it takes the toolbar's place and nothing can be edited. */
  recognition?: RecognitionToolbarState | null;
}

export interface DocumentReviewEvents {
  'review-complete': [payload: ReviewCompletePayload];
  'review-state-change': [];
  'add-entity-types': [types: string[]];
  'docx-image-ocr-action': [];
  'open-bulk-cleaner': [];
  'review-entities-deleted': [deletion: { ids: string[]; countAsFp: boolean; source: 'single' | 'tree' }];
  'review-entities-restored': [ids: string[]];
  'ocr-text-corrected': [];
  'project-add-entity': [entity: TypedText];
  'project-delete-entity': [entity: TypedText];
  'cache-dictionary-draft': [draft: TypedText & { ruleType: 'whitelist' }];
  'unified-token-update': [key: string, token: string];
  'unified-reset-all': [entries: { key: string; autoValue: string }[]];
  'unified-mapping-refresh-request': [];
  'pv-merge': [keys: string[], token: string];
  'pv-batch-delete': [keys: string[]];
  'recognition-retry': [request: { scope: string }];
  'recognition-enter-review': [request: { from: string }];
  'org-exemption-toggle': [change: { category: string; exempted: boolean }];
  'org-exemption-restore': [name: { normalized: string }];
}

export type ReviewEmit = <Name extends keyof DocumentReviewEvents>(
  name: Name,
  ...payload: DocumentReviewEvents[Name]
) => void;

export interface RenderDiagnostic {
  signature: string;
  entityId: string;
  renderedSegmentCount: number;
  renderedTextLength: number;
  hasRenderedHighlight: boolean;
  renderedPages: number[];
}

export interface RenderDiagnostics {
  source: 'docx-preview' | 'plain-text';
  diagnostics: RenderDiagnostic[];
}

export interface DocumentReviewHandle {
  /** Ends in `review-complete`, or in a message that says why not. */
  triggerConfirm(): Promise<void>;
  getReviewDraft(): DocumentReviewDraft;
  applyReviewDraft(draft: ReviewDraftInput): void;
  getReviewStateSignature(): string;
  getRenderDiagnostics(): RenderDiagnostics;
  /** Returns how many were new. */
  appendDetectedEntities(findings: readonly Finding[]): number;
  setPreviewMode(on: boolean, options?: { applyEntryDefaults?: boolean }): boolean;
  isPreviewMode(): boolean;
  /** As false findings, like a deletion in the list. */
  deleteEntitiesByIds(ids: readonly string[]): void;
  isPseudonymPreviewCurrent(): boolean;
  preparePseudonymPreview(): void;
  focusConflictByIndex(index?: number): boolean;
  showProjectMissedCandidate(candidate: TypedText & { key?: string }): boolean;
  focusMarkdownReviewTargets(targets: readonly { entityId?: string }[]): Promise<boolean>;
  openProjectAuditSearch(text: string): void;
  addProjectTextEntity(entity: TypedText): Promise<void>;
}
