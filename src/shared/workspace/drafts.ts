// The state of one document's review, by kind of document.

import type { PlacedBox, Rect } from '../geometry/boxes.ts';
import type {
  COMMENT_HANDLING_MODES,
  ExportMode,
  MaskStyle,
  PseudonymTypeAction,
} from '../profiles/desensitization-profile.ts';
import type { CellRange, ExcelRecognitionProgress } from '../tables/recognition-progress.ts';
import type { Fields } from '../unknown-values.ts';
import type { StoredPseudonymEntry } from './pseudonyms.ts';

export const DOCX_REGIONS = [
  'body',
  'table',
  'header',
  'footer',
  'comment',
  'textbox',
  'footnote',
  'endnote',
  'image_ocr',
] as const;
export const EXCEL_TARGETS = ['value', 'formula', 'image'] as const;
export const EXCEL_ACTIONS = ['pseudonym', 'full_star', 'partial_star'] as const;
export const CSV_DELIMITERS = [',', ';', '\t'] as const;

/** Only older files have "default". */
export type PseudonymStyle = 'custom' | 'selective' | 'default';

export interface ReviewState {
  status: 'pending' | 'confirmed' | 'rejected' | 'user_added';
  operationSource?: string;
  updatedAt?: string | number;
}

/** What a finding of any kind of document may say about its review. */
interface Reviewed {
  id: string;
  text: string;
  normalizedText?: string;
  ocrTextCorrection?: unknown;
  userAdded?: boolean;
  hiddenByType?: boolean;
  reviewTypeAdded?: boolean;
  /**
   * "occurrence": the decision holds for this place only; "document": for the text in this document; "project": in all
   * documents. "inherited": it follows from one of those.
   */
  reviewDecisionScope?: string;
  meta?: Fields;
}

export interface ReviewEntity extends Reviewed {
  type: string;
  masked?: string;
  deleted?: boolean;
  reviewState?: ReviewState;
  source?: string;
  sourceChain?: string[];
}

export interface DocxReviewEntity extends ReviewEntity {
  startOffset: number;
  endOffset: number;
  contextBefore?: string;
  contextAfter?: string;
  region?: (typeof DOCX_REGIONS)[number];
}

export interface PdfReviewEntity extends ReviewEntity {
  pageNumber: number;
  bbox?: PlacedBox;
  bboxes?: PlacedBox[];
}

export interface ImageReviewBox extends Reviewed, Rect {
  entityType: string;
  shape?: string;
  /** The parts of a finding that takes several boxes. */
  bboxes?: Rect[];
  /** In older files, whose boxes have no `meta`: the unit of an amount, and the words around it. */
  amountFuzzMeta?: Fields;
}

export interface MarkdownReviewEntity extends ReviewEntity {
  /** In the scanned text. */
  startOffset: number;
  endOffset: number;
  sourceStart: number;
  sourceEnd: number;
  textHash: string;
  region: string;
  customReplacement: string;
  usePseudonym: boolean;
}

export interface ExcelReviewEntity extends ReviewEntity {
  sheetId: string;
  cellRef: string;
  replacement: string;
  start: number;
  end: number;
  target: (typeof EXCEL_TARGETS)[number];
  action: (typeof EXCEL_ACTIONS)[number];
  deleted: boolean;
  selected: boolean;
  manual: boolean;
  /** For the target "image". */
  imageIds?: string[];
  range?: CellRange;
}

interface CommonDraft {
  isPreviewMode: boolean;
  hasVisitedPreview: boolean;
  enablePseudonymization: boolean;
  pseudonymStyle: PseudonymStyle;
  pseudonymEntries: StoredPseudonymEntry[];
  pseudonymTypeActions?: Record<string, PseudonymTypeAction>;
  maskStyle: MaskStyle;
}

interface Scrolled {
  scrollTop: number;
  scrollLeft: number;
}

export interface DocxReviewDraft extends CommonDraft {
  schemaVersion: 1;
  kind: 'docx';
  selectedEntityId: string | null;
  entities: DocxReviewEntity[];
  exportMaskingMode: 'full' | 'partial';
  removeHeaderFooter: boolean;
  removeImages: boolean;
  commentHandlingMode: (typeof COMMENT_HANDLING_MODES)[number];
  viewport: Scrolled & { zoom: number; searchText: string };
}

export interface PdfReviewDraft extends CommonDraft {
  schemaVersion: 1;
  kind: 'pdf';
  selectedEntityId: string | null;
  entities: PdfReviewEntity[];
  /** Degrees by page number. */
  pageRotations: Record<number, number>;
  manualOnlyRotationPages: number[];
  deletedPageNumbers?: number[];
  sealProgress?: {
    status: 'deferred' | 'complete';
    completedPageNumbers: number[];
    oversizePageNumbers?: number[];
  };
  viewport: Scrolled & { pageNumber: number; scale: number; searchText: string };
}

export interface ImageReviewDraft extends CommonDraft {
  schemaVersion: 1;
  kind: 'image';
  activeBBoxes: ImageReviewBox[];
  deletedBBoxes: ImageReviewBox[];
  selectedBBoxId: string | null;
  unlocatedEntities?: Fields[];
  viewport: Scrolled & { scale: number };
}

export interface MarkdownReviewDraft extends CommonDraft {
  schemaVersion: 2;
  kind: 'markdown';
  exportMode: ExportMode;
  pseudonymTableName: string;
  blockerDecisions: { blockerId: string; action: 'remove' }[];
  exportMaskingMode: 'full' | 'partial';
  entities: MarkdownReviewEntity[];
  viewport: Scrolled & { searchText: string; firstVisibleLine: number };
}

export interface ExcelReviewDraft {
  schemaVersion: 1;
  kind: 'excel';
  entities: ExcelReviewEntity[];
  enabledTypes: string[];
  pseudonymEntries: StoredPseudonymEntry[];
  pseudonymStyle: PseudonymStyle;
  exportMode?: ExportMode;
  csvDelimiter?: (typeof CSV_DELIMITERS)[number];
  automaticDetectionIncomplete?: boolean;
  recognitionProgress?: ExcelRecognitionProgress;
}

export type ReviewDocumentDraftV1 = DocxReviewDraft | PdfReviewDraft | ImageReviewDraft;
export type ReviewDocumentDraft = ReviewDocumentDraftV1 | MarkdownReviewDraft | ExcelReviewDraft;
