// One document of a project: what was detected, how it was reviewed and how it is to be exported.

import type { Rect } from '../geometry/boxes.ts';
import type { MarkdownSourceSidecar } from '../markdown/source-sidecar.ts';
import type { OcrCachePage } from '../ocr-cache-pages.ts';
import type { ExportMode, MaskStyle } from '../profiles/desensitization-profile.ts';
import type { Fields } from '../unknown-values.ts';
import type { ReviewOccurrenceAnchorV2 } from './anchors.ts';
import type {
  DocxReviewDraft,
  ExcelReviewDraft,
  ImageReviewDraft,
  MarkdownReviewDraft,
  PdfReviewDraft,
} from './drafts.ts';
import type { IssuedPseudonyms } from './pseudonyms.ts';

export const MARKDOWN_EXTENSIONS = ['.md', '.markdown'] as const;
export const markdownExtensionOf = (fileName: string) =>
  /\.markdown$/i.test(fileName) ? '.markdown' : '.md';
export const LEGACY_OFFICE_ENGINES = ['word', 'wps', 'libreoffice'] as const;
export const VISUAL_MARKS = ['seal', 'signature', 'face', 'qr'] as const;
export const TABLE_OUTPUT_FORMATS = ['xlsx', 'csv', 'md', 'both', 'values'] as const;

/** Of a Word file that came as ".doc" or ".wps". */
export interface LegacyOfficeInfo {
  extension: '.doc' | '.wps';
  engine?: (typeof LEGACY_OFFICE_ENGINES)[number];
  engineVersion?: string;
  normalizationVersion?: number;
  originalSha256?: string;
}

/** A picture that stands at the same place on several pages, and is recognised once. */
export interface RepeatedImageGroup {
  id: string;
  pageNumbers: number[];
  representativePageNumber: number;
  pageWidth: number;
  pageHeight: number;
  bbox: Rect;
}

export interface PdfOcrProgress {
  schemaVersion: 1;
  status: 'incomplete' | 'complete';
  controlState?: 'running' | 'paused' | 'skipped' | 'complete';
  mode?: 'supplement' | 'required';
  totalPages: number;
  targetPageNumbers?: number[];
  completedPageNumbers: number[];
  /** Their text, or some of it, was read from a picture. */
  recognizedPageNumbers?: number[];
  repeatedImageGroups?: RepeatedImageGroup[];
  updatedAt: string;
}

export interface RecognitionProgress {
  schemaVersion: 1;
  status: 'pending' | 'incomplete' | 'complete';
  stopReason?: 'user-cancel';
  processedPages: number;
  totalPages: number | null;
  warnings?: 'seal_manual_review_required'[];
  /** The searches for marks that the warning is about; earlier files don't tell. Of a PDF file, all but the seals. */
  uncheckedVisualTypes?: (typeof VISUAL_MARKS)[number][];
  updatedAt: string;
}

export interface DetectionEntity {
  id: string;
  type: string;
  text: string;
  normalizedText: string;
  confidence: number;
  source?: string;
  sourceChain?: string[];
  anchor: ReviewOccurrenceAnchorV2;
}

interface DetectionBox extends Rect {
  kind: 'image';
  id: string;
  text: string;
  normalizedText: string;
  entityType: string;
  confidence: number;
}

/** Whoever takes the data out checks it. */
export interface SchemaEnvelope<Id extends string> {
  schemaId: Id;
  schemaVersion: 1;
  data: Fields;
}

interface DetectionSnapshot {
  documentText?: string;
  /** Absent where the range of the whole review says it. */
  searchedTypes?: string[];
  /** Rules that should have been in force and could not be read. */
  missingRulePacks?: string[];
  /** The name model has failed. */
  hasOnlyRules?: boolean;
  entities: DetectionEntity[];
  /** Empty for all but pictures. */
  bboxes: DetectionBox[];
  recognitionProgress?: RecognitionProgress;
  canonicalDocument?: SchemaEnvelope<'canonical-document'>;
  ocrImageInfos?: Fields[];
  hasHeaderFooter?: boolean;
  hasComments?: boolean;
  docxStructuredInput?: SchemaEnvelope<'docx-structured-input'>;
  docxImageScan?: SchemaEnvelope<'docx-image-scan'>;
  unexaminedContent?: SchemaEnvelope<'docx-unexamined-content'>;
  pdfType?: 'text' | 'hybrid' | 'scanned';
  pdfOcrProgress?: PdfOcrProgress;
  ocrCachePages?: OcrCachePage[];
  /** A Markdown document lacks it only until it has been read. */
  markdownSourceSidecar?: MarkdownSourceSidecar;
}

interface ExportState<Kind> {
  kind: Kind;
  mode?: ExportMode;
  pseudonymTableName: string;
  issuedPseudonyms?: IssuedPseudonyms;
  /** Places whose text is masked elsewhere, as the question before the export names them. */
  keptReadable?: string[];
}

interface PagedExportState<Kind> extends ExportState<Kind> {
  exportMarkdown: boolean;
  preserveSourcePages?: boolean;
}

interface VisualExportState<Kind> extends PagedExportState<Kind> {
  redact: boolean;
  redactPseudo: boolean;
  maskStyle: MaskStyle;
}

interface DocxExportState extends PagedExportState<'docx'> {
  pseudonym: boolean;
  fullMask: boolean;
}

interface PdfExportState extends VisualExportState<'pdf'> {
  exportDocx: boolean;
  retainSourceWatermarks?: boolean;
}

type ImageExportState = VisualExportState<'image'>;

interface MarkdownExportState extends ExportState<'markdown'> {
  /** Older files only have the mode, which says both. */
  pseudonym?: boolean;
  fullMask?: boolean;
  sourceExtension: (typeof MARKDOWN_EXTENSIONS)[number];
}

export interface ExcelExportState extends ExportState<'excel'> {
  csvUtf8?: boolean;
  outputFormat?: (typeof TABLE_OUTPUT_FORMATS)[number];
  pseudonym?: boolean;
  fullMask?: boolean;
  exportMarkdown?: boolean;
}

export const EXCEL_SNAPSHOT_EXPORT_STATE: Readonly<ExcelExportState> = {
  kind: 'excel',
  pseudonym: true,
  fullMask: false,
  exportMarkdown: false,
  pseudonymTableName: '',
};

interface DocumentOf<Draft extends { kind: string }, Export> {
  /** Also the name of its folder in a review file. */
  id: string;
  fileName: string;
  fileKind: Draft['kind'];
  /** Where the source lies in a review file: "documents/<id>/source.pdf". */
  sourceEntry: string;
  /** Inside the folder that was scanned. */
  relativePath?: string;
  legacyOffice?: LegacyOfficeInfo;
  /** The type of document that the user confirmed, and the one that was proposed. */
  route: { selectedKey: string; systemKey: string; systemConfidence: number | null };
  detection: DetectionSnapshot;
  review: Draft;
  exportState: Export;
}

export type WorkspaceDocumentV1 =
  | DocumentOf<DocxReviewDraft, DocxExportState>
  | DocumentOf<PdfReviewDraft, PdfExportState>
  | DocumentOf<ImageReviewDraft, ImageExportState>;

export type WorkspaceDocument =
  | WorkspaceDocumentV1
  | DocumentOf<MarkdownReviewDraft, MarkdownExportState>
  | DocumentOf<ExcelReviewDraft, ExcelExportState>;

export type WorkspaceFileKind = WorkspaceDocument['fileKind'];
