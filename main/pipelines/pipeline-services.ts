import type { DocumentType, DocumentTypeDetection } from '#main/engine/routing/document-type-router.ts';
import type { MaterialRoute } from '#main/engine/routing/material-route.ts';
import { setMatchTextNormaliser } from '#main/entities/match-text.ts';
import type { DocxStructuredInput } from '#shared/docx/structured-input.ts';
import type { PageBox, PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import type { DesensitizationEngine } from './desensitization-engine.ts';

/*
 * What the engine needs of the subsystems above it. They build on the engine, so it can't import them: it
 * says here what it expects, and the start-up code plugs the real thing in with `plugInPipelineServices`.
 * Every part is optional until something asks for it, so a text can be scanned without the PDF code.
 */

// Records that pass through the engine

export interface PipelineProgress {
  type: string;
  fileName?: string;
  stage?: string;
  percent?: number;
  message?: string;
  currentPage?: number;
  totalPages?: number;
  etaSeconds?: number;
  pdfType?: string;
}

export type PipelineProgressCallback = (progress: PipelineProgress) => void;

/** A partial result of one page or stage; the service layer hands it on to the page. */
export interface PipelinePageEvent {
  pageNumber: number;
  matches: PIIMatch[];
  totalPages?: number;
  ocrText?: string;
  processingTime?: number;
  phase?: string;
  [field: string]: unknown;
}

export type PipelinePageCallback = (event: PipelinePageEvent) => void | Promise<void>;

export interface CanonicalSidecarSummary {
  schemaVersion: string;
  fileType: string;
  textLength: number;
  unitCount: number;
  anchorCount: number;
  pageCount: number;
}

export interface CanonicalSidecarDebug {
  cachePath: string;
  summary: CanonicalSidecarSummary;
}

/** What every document pipeline answers, whatever the kind of its document. */
export interface DocumentResult {
  fileName: string;
  fileType: string;
  success: boolean;
  matches: PIIMatch[];
  processingTime: number;
  error?: string;
  originalText?: string;
  desensitizedText?: string;
  route?: MaterialRoute;
  canonicalDocument?: CanonicalDocumentSidecar;
  canonicalDocumentDebug?: CanonicalSidecarDebug;
}

export interface ImageResult extends DocumentResult {
  /** The masked picture as PNG, under the field name that all masked files share. */
  pdfBuffer?: Uint8Array;
}

export interface PdfResult extends DocumentResult {
  pdfBuffer?: Uint8Array;
  pages_total?: number;
  pages_processed?: number;
  dpi_used?: number;
  signature_seal_count?: number;
  ocr_similarity?: number;
  ocrRepeatedImageGroups?: unknown;
  ocrWorkProgress?: unknown;
  pdfOcrOutcome?: unknown;
  pdfSourceStats?: unknown;
}

export interface DocxResult extends DocumentResult {
  hasHeaderFooter?: boolean;
  docxStructuredInput?: unknown;
  docxImageScan?: unknown;
  docxAdapterShadow?: unknown;
  _ocrImageInfos?: unknown;
}

export interface SealOnlyResult {
  matches: PIIMatch[];
  [field: string]: unknown;
}

interface DocumentOptions {
  cancelSignal?: AbortSignal;
  overrideDocType?: DocumentType;
  hint?: string;
  mode?: string;
  enablePseudonymization?: boolean;
  exportMapping?: boolean;
  mappingOutputPath?: string;
}

export interface ImageOptions extends DocumentOptions {
  onProgress?: PipelineProgressCallback;
}

export interface DocxOptions extends DocumentOptions {
  onProgress?: PipelineProgressCallback;
  onPageProcessed?: PipelinePageCallback;
  skipImageOcr?: boolean;
  imageOcrOnly?: boolean;
  matches?: PIIMatch[];
}

export interface PdfOptions extends DocumentOptions {
  pageNumbers?: number[];
  manualPageRotations?: Record<number, number>;
  onPageProcessed?: PipelinePageCallback;
  skipBlankPageHeuristic?: boolean;
  pdfClassificationType?: 'text' | 'hybrid';
  pdfDocumentTotalPages?: number;
}

// Canonical documents and the text operations that live with them

export interface PdfPageMappingIndex {
  pageOffsets: number[];
  pageEnds: number[];
  totalTextLength: number;
}

export interface SourceDocumentCheck {
  document: { units: readonly { rawText: string }[] };
  report: { passed: boolean };
}

export interface TextServices {
  normalizeForMatch(text: string): string;
  resolveOverlappingNameMatches(matches: PIIMatch[]): PIIMatch[];
  applyAddressLabelAnchors(matches: PIIMatch[], text: string): PIIMatch[];
  normalizeNumericConfusables(text?: string): string;
  normalizeForMatching(text?: string): string;
}

export interface CanonicalServices {
  buildPdfPageMappingIndex(pages: PdfSourcePage[], totalTextLength?: number): PdfPageMappingIndex;
  findPdfPageIndexForOffset(offset: number, index: PdfPageMappingIndex): number;
  generateDefaultBboxForPage(text: string, blocks: PdfTextBlock[]): PageBox;
  transformPointFromRotatedToOriginal(
    x: number,
    y: number,
    rotation: number,
    width: number,
    height: number,
  ): [number, number];
  saveSidecar(sidecar: CanonicalDocumentSidecar, path: string): void | Promise<void>;
  summarizeSidecar(sidecar: CanonicalDocumentSidecar): CanonicalSidecarSummary;
  docxSidecarToSourceDocumentChecked(input: {
    sidecar: DocxStructuredInput;
    fileName: string;
    fileHash: string;
  }): SourceDocumentCheck | Promise<SourceDocumentCheck>;
}

// PDF

export interface PdfPageImage {
  pageNumber: number;
  /** PNG */
  buffer: Uint8Array;
  width: number;
  height: number;
  cropBoxX: number;
  cropBoxY: number;
  cropBoxWidthPts: number;
  cropBoxHeightPts: number;
  renderElapsedMs?: number;
}

export interface PdfClassification {
  type: 'text' | 'scanned' | 'hybrid';
  confidence: number;
  details: { totalPages: number; textPages: number; scannedPages: number; sampleSize: number };
}

export interface PdfTypeClassifier {
  classify(bytes: Uint8Array): Promise<PdfClassification>;
}

export type PdfRenderRequest =
  | { method: 'open'; buffer: Uint8Array }
  | { method: 'analyze'; pageNumber: number; watermarkHints?: string[] }
  | { method: 'render'; pageNumber: number; dpi: number; omitWatermarks?: boolean };

export interface PdfRenderClient {
  request(request: PdfRenderRequest): Promise<unknown>;
  dispose(): void | Promise<void>;
}

/** What the engine asks of the PDF library when it opens a document itself. */
export interface OpenPdfDocument {
  numPages: number;
  getPermissions(): Promise<number[] | null>;
}

export interface PdfLibrary {
  getDocument(source: { data: Uint8Array; wasmUrl?: string; verbosity?: number }): {
    promise: Promise<OpenPdfDocument>;
    destroy(): Promise<void>;
  };
}

export interface StructuredPdfExtraction {
  fullText: string;
  textBlocks: PdfTextBlock[];
  pageTexts: PdfSourcePage[];
  stats: unknown;
  outcome: unknown;
}

export interface StructuredPdfOptions extends PdfOptions {
  onPageExtracted?: (page: PdfSourcePage, pageCount: number, textOffset: number) => void | Promise<void>;
}

export interface EvidenceScreenshotResult {
  matches: PIIMatch[];
  hinted: boolean;
}

export interface TextPdfPipeline {
  processTextPdf(
    bytes: Uint8Array,
    fileName: string | undefined,
    onProgress: PipelineProgressCallback | undefined,
    options: PdfOptions,
  ): Promise<PdfResult>;
  extractStructuredPdf(
    bytes: Uint8Array,
    fileName: string | undefined,
    options: StructuredPdfOptions,
    onProgress?: PipelineProgressCallback,
  ): Promise<StructuredPdfExtraction>;
  detectStructuredPdfPage(
    page: PdfSourcePage,
    fileName: string | undefined,
    options: PdfOptions,
    watermarkSegments?: Map<string, PIIMatch[]>,
  ): Promise<PIIMatch[]>;
  applyEvidenceScreenshotPatterns(
    text: string,
    matches: PIIMatch[],
    detection: Pick<DocumentTypeDetection, 'type' | 'confidence'>,
    options?: { hint?: string; logPrefix?: string; structuredLayoutContext?: unknown },
  ): EvidenceScreenshotResult;
}

export interface ImageOcrSupplementResult {
  matches: PIIMatch[];
  pdfOcrOutcome: unknown;
  ocrTextByPage: unknown;
  ocrWorkProgress?: unknown;
}

export interface TextPdfSupplement {
  detectTextPdfImageOcrPlans(
    bytes: Uint8Array,
    pageNumbers?: number[],
    onProgress?: (page: number, pageCount: number) => void,
    corruptTextPages?: Set<number>,
  ): Promise<unknown[]>;
  runTextPdfImageOcrSupplement(
    bytes: Uint8Array,
    fileName: string | undefined,
    textPages: { pageNumber: number; text: string }[],
    strategy: unknown,
    documentType: DocumentType,
    onProgress?: PipelineProgressCallback,
    plans?: unknown[],
    onPageProcessed?: PipelinePageCallback,
    reportedPages?: Set<number>,
    cancelSignal?: AbortSignal,
    hint?: string,
    seedMatches?: PIIMatch[],
  ): Promise<ImageOcrSupplementResult>;
}

export interface ScannedPdfPipeline {
  processScannedPdf(
    bytes: Uint8Array,
    useOcr: boolean,
    fileName: string | undefined,
    onProgress: PipelineProgressCallback | undefined,
    options: PdfOptions,
    kind: 'scanned' | 'hybrid',
  ): Promise<PdfResult>;
  detectPdfSealsOnly(
    bytes: Uint8Array,
    completedPages: number[],
    cancelSignal: AbortSignal | undefined,
    onMessage: ((message: string) => void) | undefined,
    pageNumbers: number[] | undefined,
    excludedPages: number[],
  ): Promise<SealOnlyResult>;
}

/** In pixels of a page image. */
export interface PixelRect {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface RotatedBox {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export interface PdfServices {
  createTypeClassifier(): PdfTypeClassifier;
  createTextPipeline(engine: DesensitizationEngine): TextPdfPipeline;
  createTextSupplement(engine: DesensitizationEngine): TextPdfSupplement;
  createScannedPipeline(engine: DesensitizationEngine): ScannedPdfPipeline;
  createRenderClient(cancelSignal?: AbortSignal, options?: { timeoutMs?: number }): PdfRenderClient;
  extractTextOnly(
    bytes: Uint8Array,
    limits: { maxPages: number; maxChars: number },
  ): Promise<{ fullText?: string }>;
  /** The library comes ready to draw: its drawing types are installed first. */
  loadPdfLibrary(): Promise<PdfLibrary>;
  /** The folder of the library's image decoders. */
  getPdfDecoderFolder(): string | undefined;
  /** Whether two masks belong together: on one line and no more than the tolerance apart. */
  rectsShouldMerge(first: PixelRect, second: PixelRect, tolerance?: number): boolean;
  findBboxForMatchInPage(
    start: number,
    end: number,
    text: string,
    blocks: PdfTextBlock[],
    pageText: string,
    type: string,
  ): PageBox[];
  mapScannedPositionMatch(match: PIIMatch, context: unknown): unknown;
  transformBoxFromRotatedToOriginal(
    box: RotatedBox,
    rotation: number,
    width: number,
    height: number,
  ): RotatedBox;
  /** Empties the text lines kept for pages that were read before. */
  clearTextLineCache(): void;
}

// OCR

export interface OcrServices {
  /** Asks the process-wide OCR runner; may fail. */
  checkAvailability(): Promise<boolean>;
  /** Names the engine and version whose results may be taken from the cache. */
  resolveOcrCacheScopeSuffix(): string | Promise<string>;
  normalizeManualRotation(value: unknown): 0 | 90 | 180 | 270;
  readImageHeaderSize(bytes: Uint8Array): { width: number; height: number } | null;
}

// Seals, signatures, faces and QR codes

export interface ImageBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface SealCheckSnapshot {
  status: 'deferred' | 'complete';
  completedPageNumbers: number[];
}

export interface SealCheckTask {
  paused: boolean;
  completedPages: Set<number>;
  targetPages: number[];
  setTargets(pages: number[]): void;
  pause(): void;
  snapshot(enabled: boolean): SealCheckSnapshot;
  whileActive<T>(stream: AsyncIterable<T>, ignorePause?: boolean): AsyncIterable<T>;
}

export interface SealDetector {
  detectHoughSeals(page: PdfPageImage, dpi?: number): Promise<PIIMatch[]>;
  detectFromPdfBuffer(
    bytes: Uint8Array,
    cancelSignal?: AbortSignal,
    options?: { shouldPause?: () => boolean; skipPages?: Set<number>; targetPages?: Set<number> },
  ): Promise<PIIMatch[]>;
}

export interface SealModelBox extends ImageBox {
  confidence: number;
  subclass?: string;
}

export interface SignatureSealDetections {
  signatures: SealModelBox[];
  seals: SealModelBox[];
  sealsReview?: SealModelBox[];
  signaturesReview?: SealModelBox[];
  modelDegraded?: boolean;
}

export interface SignatureSealDetector {
  isAvailable(): boolean;
  detectDetailed(image: Uint8Array): Promise<SignatureSealDetections>;
  sealBoxesToMatches(
    boxes: SealModelBox[],
    pageNumber: number,
    dpi: number,
    options?: { review?: boolean },
  ): PIIMatch[];
}

export interface FaceBox extends ImageBox {
  confidence: number;
}

export interface FaceDetector {
  detect(image: Uint8Array): Promise<FaceBox[]>;
}

export interface QrCodeBox extends ImageBox {
  confidenceTier?: string;
}

export interface QrCodeDetector {
  isAvailable(): boolean;
  detect(image: Uint8Array): Promise<QrCodeBox[]>;
  getRuntimeVersion(): string;
}

export interface ImagePipeline {
  processImage(
    bytes: Uint8Array,
    useOcr: boolean,
    fileName: string,
    options: ImageOptions,
  ): Promise<ImageResult>;
}

export interface VisualServices {
  createSealCheckTask(): SealCheckTask;
  createSealDetector(): SealDetector;
  createSignatureSealDetector(): SignatureSealDetector;
  createFaceDetector(): FaceDetector;
  createQrCodeDetector(): QrCodeDetector;
  /** The engine only hands it to the image pipeline, which knows its operations. */
  createImageProcessor(): object;
  createImagePipeline(engine: DesensitizationEngine): ImagePipeline;
  /** Formats a number for a PDF; throws for one that a PDF can't hold. */
  pdfSafeNumber(value: number, label: string): number;
}

// Word files, Markdown, reports

export interface DocxPipeline {
  processDocx(bytes: Uint8Array, fileName: string | undefined, options: DocxOptions): Promise<DocxResult>;
}

export interface OfficeServices {
  createDocxPipeline(engine: DesensitizationEngine): DocxPipeline;
  extractDocxText(bytes: Uint8Array): Promise<{ text: string }>;
  /** The code of an error that says why a Word file can't be read; nothing for any other error. */
  docxCompatibilityCode(error: unknown): string | undefined;
}

export interface MarkdownServices {
  /** The text of a Markdown file on which detection runs. */
  readScanText(fileName: string, bytes: Uint8Array): string | Promise<string>;
}

export interface ReportServices {
  generateReport(fileResults: unknown[], meta?: Record<string, unknown>): unknown;
  generateHtmlReport(report: unknown): string;
  generateProcessingProof(report: unknown): string;
  generateDesensitizedDocx(text: string): Promise<Uint8Array>;
}

export interface PipelineServices {
  text: TextServices;
  canonical: CanonicalServices;
  pdf: PdfServices;
  ocr: OcrServices;
  visual: VisualServices;
  office: OfficeServices;
  markdown: MarkdownServices;
  reports: ReportServices;
}

export type PipelineServiceName = keyof PipelineServices;

const SERVICE_LABELS: Record<PipelineServiceName, string> = {
  text: '文本整理',
  canonical: '文档定位',
  pdf: 'PDF 处理',
  ocr: 'OCR 识别',
  visual: '图片与印章识别',
  office: 'Word/WPS 文档处理',
  markdown: 'Markdown 处理',
  reports: '报告生成',
};

export class PipelineServiceError extends Error {
  override readonly name = 'PipelineServiceError';
  readonly code = 'PIPELINE_SERVICE_MISSING';
  readonly service: PipelineServiceName;

  constructor(service: PipelineServiceName) {
    super(
      `${SERVICE_LABELS[service]}组件未加载，无法处理该文件。请重新启动应用；如仍无法处理，请重新安装应用。`,
    );
    this.service = service;
  }
}

const plugged: Partial<PipelineServices> = {};

/** Called once by the start-up code; a later call replaces the parts that it names. */
export function plugInPipelineServices(services: Partial<PipelineServices>): void {
  Object.assign(plugged, services);
  // The rule detectors below compare texts in the same form and can't ask for it either.
  if (services.text) setMatchTextNormaliser(services.text.normalizeForMatch);
}

export function hasPipelineService(name: PipelineServiceName): boolean {
  return plugged[name] !== undefined;
}

export function pipelineService<K extends PipelineServiceName>(name: K): PipelineServices[K] {
  const service = plugged[name] as PipelineServices[K] | undefined;
  if (!service) throw new PipelineServiceError(name);
  return service;
}
