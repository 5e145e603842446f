import { createHash } from 'node:crypto';
import { lazily } from '#main/base/lazily.ts';
import { throwIfTaskCancelled } from '#main/engine/cancellation.ts';
import { applyFinalOrgBoundaryGate } from '#main/engine/finishing/boundary-repair.ts';
import { consolidateOrgVariants, extendTruncatedNames } from '#main/engine/finishing/match-extension.ts';
import { applyFinalEntityFpGate, finalizeDetectedTextMatches } from '#main/engine/finishing/match-filters.ts';
import {
  dropAddressMatchesWithIdFieldKeywords,
  finalizeOutputMatches,
  mapNormalizedMatchesToRawText,
  trimPhoneMatchesToNumber,
} from '#main/engine/finishing/match-finalisation.ts';
import { maskMainChainEntity } from '#main/engine/finishing/match-masks.ts';
import { applyDesensitization, isLikelyCorruptHiddenPdfText } from '#main/engine/finishing/text-masking.ts';
import { splitMatchToGranular } from '#main/engine/granular-split/granular-split.ts';
import { detectDocumentType } from '#main/engine/granular-split/split-document-type.ts';
import { type LanguageAdapter, TextRecognitionCore } from '#main/engine/recognition-core.ts';
import { applyHighConfidenceRescanToMainChain } from '#main/engine/rescan/seed-rescan.ts';
import { StrategyRouter } from '#main/engine/routing/document-type-router.ts';
import { shouldApplyOfficialLetterPatterns } from '#main/engine/routing/official-letter-gate.ts';
import { GeneralStrategy } from '#main/engine/strategies/general-strategy.ts';
import { LegalDocumentStrategy } from '#main/engine/strategies/legal-document-strategy.ts';
import { OfficialLetterStrategy } from '#main/engine/strategies/official-letter-strategy.ts';
import {
  TextCorePipeline,
  type TextDetectionOptions,
  type TextDetectionResult,
} from '#main/engine/text-chain.ts';
import {
  type RuntimeRuleAnswer,
  RuntimeRules,
  type RuntimeRuleUpdate,
} from '#main/engine/user-rules/runtime-rules.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type CacheFilter, DetectionResultCache, type OcrPageRecord } from './detection-result-cache.ts';
import { buildPdfFromImages, renderPageImages } from './pdf/page-images.ts';
import {
  checkOcrAvailability,
  getPdfTargetPageNumbers,
  processPdf,
  processPdfWithForcedOcr,
  tryGetPdfPermissions,
} from './pdf/pdf-entry.ts';
import { isPdfSpanWithinSameCell, mapMatchesToPdfPages } from './pdf/pdf-match-places.ts';
import { applyMasksToImage, exportDebugOverlay, mergeMaskRegions } from './pictures/image-masking.ts';
import { cleanImageOcrEntityText, cleanImageOcrSpaces } from './pictures/image-ocr-text.ts';
import {
  dedupTextMatchesInsideSignature,
  detectSealMatchesViaModel,
  filterImageCertificateSealFalsePositives,
  suppressSealMatchesInsideQrCodes,
} from './pictures/visual-marks.ts';
import {
  type CanonicalServices,
  type DocxOptions,
  type DocxResult,
  type FaceDetector,
  hasPipelineService,
  type ImageOptions,
  type ImageResult,
  type PdfOptions,
  type PdfPageImage,
  type PdfResult,
  type PdfServices,
  type PdfTypeClassifier,
  type PipelinePageCallback,
  type PipelineProgressCallback,
  pipelineService,
  type QrCodeDetector,
  type ReportServices,
  type ScannedPdfPipeline,
  type SealCheckSnapshot,
  type SealCheckTask,
  type SealDetector,
  type SignatureSealDetector,
  type TextPdfPipeline,
  type TextPdfSupplement,
} from './pipeline-services.ts';
import type { RouteAnswer } from './route-detection.ts';
import { persistCanonicalDocumentSidecar } from './sidecar-debug.ts';
import { runDocxAdapterShadow } from './word/adapter-shadow.ts';
import {
  detectDocxFaces,
  detectDocxQrCodes,
  type PictureWithFaces,
  type PictureWithQrCodes,
} from './word/picture-marks.ts';

export interface PseudonymizationOptions {
  enabled: boolean;
  nameMode: string;
  seedScope: string;
}

type VisualSwitch =
  'faceDetectionEnabled' | 'sealDetectionEnabled' | 'qrCodeDetectionEnabled' | 'signatureDetectionEnabled';

/** The rules that a request switches on and off by their ids; text types are chosen elsewhere. */
const VISUAL_SWITCHES: ReadonlyMap<string, VisualSwitch> = new Map([
  ['visual_face', 'faceDetectionEnabled'],
  ['visual_seal', 'sealDetectionEnabled'],
  ['visual_qr_code', 'qrCodeDetectionEnabled'],
  ['signature', 'signatureDetectionEnabled'],
]);

/** The rules read one script only, so texts go through as they are. */
const SAME_SCRIPT: LanguageAdapter = {
  normalize: (text) => ({ text, isTraditional: false }),
  restore: (matches) => matches,
};

/**
 * The detection object of one task. It holds what the task sets (its rules, its switches, the seal check of
 * its document) and wires the units that do the work; the document pipelines call back into it.
 */
export class DesensitizationEngine {
  readonly router: StrategyRouter;
  readonly textRecognitionCore: TextRecognitionCore;
  readonly featureFlags = { fragmentRecomposer: true };
  readonly pseudoOptions: PseudonymizationOptions = {
    enabled: false,
    nameMode: 'none',
    seedScope: 'per-batch',
  };
  /** True once the OCR runner said so; as long as it hasn't, it is asked again. */
  ocrAvailable: true | null = null;
  /** The resolution of the pages that were rendered last. */
  lastDpiUsed: number | undefined;

  // What to look for in pictures. The pipelines count the signatures of a document here, to name them.
  faceDetectionEnabled = true;
  sealDetectionEnabled = true;
  signatureDetectionEnabled = true;
  qrCodeDetectionEnabled = false;
  signatureSequence = 0;

  readonly #runtimeRules = new RuntimeRules();
  readonly #ready = Promise.resolve();

  // Built when a document of their kind comes, around this engine
  readonly #textChain = new TextCorePipeline(this);
  readonly #textPdf = lazily(() => pipelineService('pdf').createTextPipeline(this));
  readonly #textPdfSupplement = lazily(() => pipelineService('pdf').createTextSupplement(this));
  readonly #scannedPdf = lazily(() => pipelineService('pdf').createScannedPipeline(this));
  readonly #docx = lazily(() => pipelineService('office').createDocxPipeline(this));
  readonly #image = lazily(() => pipelineService('visual').createImagePipeline(this));
  readonly #pdfClassifier = lazily(() => pipelineService('pdf').createTypeClassifier());
  readonly #imageProcessor = lazily(() => pipelineService('visual').createImageProcessor());
  readonly #sealTask = lazily(() => pipelineService('visual').createSealCheckTask());
  readonly #sealDetector = lazily(() => pipelineService('visual').createSealDetector());
  readonly #signatureDetector = lazily(() => pipelineService('visual').createSignatureSealDetector());
  readonly #faceDetector = lazily(() => pipelineService('visual').createFaceDetector());
  readonly #qrCodeDetector = lazily(() => pipelineService('visual').createQrCodeDetector());

  constructor() {
    const legal = new LegalDocumentStrategy();
    this.router = new StrategyRouter(
      {
        judgment: legal,
        complaint: legal,
        reply: legal,
        contract: legal,
        officialLetter: new OfficialLetterStrategy(),
        default: new GeneralStrategy(),
      },
      { docThreshold: 0.5 },
    );
    this.textRecognitionCore = new TextRecognitionCore(this.router, SAME_SCRIPT, throwIfTaskCancelled);
  }

  whenReady(): Promise<void> {
    return this.#ready;
  }

  get pdfClassifier(): PdfTypeClassifier {
    return this.#pdfClassifier();
  }

  get imageProcessor(): object {
    return this.#imageProcessor();
  }

  /** The seal check of the document in work. */
  get sealTask(): SealCheckTask {
    return this.#sealTask();
  }

  get sealDetector(): SealDetector {
    return this.#sealDetector();
  }

  get signatureDetector(): SignatureSealDetector {
    return this.#signatureDetector();
  }

  get faceDetector(): FaceDetector {
    return this.#faceDetector();
  }

  get qrCodeDetector(): QrCodeDetector {
    return this.#qrCodeDetector();
  }

  /** Whether the model finds the seals; without it the rule-based detector does. */
  get sealModelActive(): boolean {
    return process.env.MORVEK_SEAL_RULES !== '1' && this.signatureDetector.isAvailable();
  }

  getQrDetectorVersion(): string {
    return this.qrCodeDetector.getRuntimeVersion();
  }

  getAllRuleIds(): string[] {
    return [...VISUAL_SWITCHES.keys()];
  }

  setRuleEnabled(id: string, enabled: boolean): void {
    const visualSwitch = VISUAL_SWITCHES.get(id);
    if (visualSwitch) this[visualSwitch] = enabled;
  }

  // Documents

  processTextInput(
    text: string,
    fileName: string,
    options?: TextDetectionOptions,
  ): Promise<TextDetectionResult> {
    return this.#textChain.processTextInput(text, fileName, options);
  }

  detectRouteOnly(
    bytes: Uint8Array,
    fileName: string,
    options?: Pick<TextDetectionOptions, 'overrideDocType'>,
  ): Promise<RouteAnswer> {
    return this.#textChain.detectRouteOnly(bytes, fileName, options);
  }

  processPdf(
    bytes: Uint8Array,
    useOcr = true,
    fileName?: string,
    onProgress?: PipelineProgressCallback,
    options: PdfOptions = {},
  ): Promise<PdfResult> {
    return processPdf(this, { bytes, useOcr, fileName, onProgress, options });
  }

  processPdfWithForcedOcr(
    bytes: Uint8Array,
    fileName?: string,
    onPageProcessed?: PipelinePageCallback,
    pageNumbers?: number[],
  ): Promise<PdfResult> {
    return processPdfWithForcedOcr(this, bytes, fileName, onPageProcessed, pageNumbers);
  }

  async processDocx(bytes: Uint8Array, fileName?: string, options: DocxOptions = {}): Promise<DocxResult> {
    return this.#docx().processDocx(bytes, fileName, options);
  }

  async processImage(
    bytes: Uint8Array,
    useOcr = true,
    fileName = 'image.jpg',
    options: ImageOptions = {},
  ): Promise<ImageResult> {
    return this.#image().processImage(bytes, useOcr, fileName, options);
  }

  // What one PDF pipeline asks of another

  processTextPdf: TextPdfPipeline['processTextPdf'] = async (...args) =>
    this.#textPdf().processTextPdf(...args);
  extractStructuredPdf: TextPdfPipeline['extractStructuredPdf'] = async (...args) =>
    this.#textPdf().extractStructuredPdf(...args);
  detectStructuredPdfPage: TextPdfPipeline['detectStructuredPdfPage'] = async (...args) =>
    this.#textPdf().detectStructuredPdfPage(...args);
  applyEvidenceScreenshotPatterns: TextPdfPipeline['applyEvidenceScreenshotPatterns'] = (...args) =>
    this.#textPdf().applyEvidenceScreenshotPatterns(...args);
  detectTextPdfImageOcrPlans: TextPdfSupplement['detectTextPdfImageOcrPlans'] = async (...args) =>
    this.#textPdfSupplement().detectTextPdfImageOcrPlans(...args);
  runTextPdfImageOcrSupplement: TextPdfSupplement['runTextPdfImageOcrSupplement'] = async (...args) =>
    this.#textPdfSupplement().runTextPdfImageOcrSupplement(...args);
  processScannedPdf: ScannedPdfPipeline['processScannedPdf'] = async (...args) =>
    this.#scannedPdf().processScannedPdf(...args);
  detectPdfSealsOnly: ScannedPdfPipeline['detectPdfSealsOnly'] = async (...args) =>
    this.#scannedPdf().detectPdfSealsOnly(...args);

  // Rules of the task

  applyRuntimeRuleUpdate(update: RuntimeRuleUpdate): RuntimeRuleAnswer {
    return this.#runtimeRules.update(update);
  }

  registerWorkspaceForceSkip(entityType: string, text: string): void {
    this.#runtimeRules.registerForceSkip(entityType, text);
  }

  applyLearnedWhitelist(text: string, matches: PIIMatch[]): PIIMatch[] {
    return this.#runtimeRules.addForceDetected(text, matches);
  }

  applyWorkspaceForceSkip(matches: PIIMatch[]): PIIMatch[] {
    return this.#runtimeRules.dropForceSkipped(matches);
  }

  setPseudonymizationOptions(options: Partial<PseudonymizationOptions>): void {
    Object.assign(this.pseudoOptions, options);
  }

  /** Reports carry it. The engine has no pattern rules of its own, so it is the hash of an empty list. */
  computeRulesetHash(): string {
    return createHash('sha256').update(JSON.stringify([])).digest('hex');
  }

  // Steps that the pipelines run on their own texts

  readonly shouldApplyOfficialLetterPatterns = shouldApplyOfficialLetterPatterns;
  readonly detectDocumentType = detectDocumentType;
  readonly splitMatchToGranular = splitMatchToGranular;
  readonly finalizeDetectedTextMatches = finalizeDetectedTextMatches;
  readonly finalizeOutputMatches = finalizeOutputMatches;
  readonly applyFinalOrgBoundaryGate = applyFinalOrgBoundaryGate;
  readonly applyFinalEntityFpGate = applyFinalEntityFpGate;
  readonly extendTruncatedNames = extendTruncatedNames;
  readonly consolidateOrgVariants = consolidateOrgVariants;
  readonly maskMainChainEntity = maskMainChainEntity;
  readonly dropAddressMatchesWithIdFieldKeywords = dropAddressMatchesWithIdFieldKeywords;
  readonly trimPhoneMatchesToNumber = trimPhoneMatchesToNumber;
  readonly mapNormalizedMatchesToRawText = mapNormalizedMatchesToRawText;
  readonly applyDesensitization = applyDesensitization;
  readonly isLikelyCorruptHiddenPdfText = isLikelyCorruptHiddenPdfText;

  applyHighConfidenceRescanToMainChain(text: string, matches: PIIMatch[], documentType: string): PIIMatch[] {
    return applyHighConfidenceRescanToMainChain(text, matches, documentType, (list) =>
      this.applyWorkspaceForceSkip(list),
    );
  }

  normalizeNumericConfusables(text?: string): string {
    return pipelineService('text').normalizeNumericConfusables(text);
  }

  normalizeForMatching(text?: string): string {
    return pipelineService('text').normalizeForMatching(text);
  }

  // Pages and pictures

  readonly getPdfTargetPageNumbers = getPdfTargetPageNumbers;
  readonly tryGetPdfPermissions = tryGetPdfPermissions;
  readonly buildPdfFromImages = buildPdfFromImages;
  readonly mergeMaskRegions = mergeMaskRegions;
  readonly applyMasksToImage = applyMasksToImage;
  readonly exportDebugOverlay = exportDebugOverlay;
  readonly cleanImageOcrSpaces = cleanImageOcrSpaces;
  readonly cleanImageOcrEntityText = cleanImageOcrEntityText;

  checkOcrAvailability(): Promise<boolean> {
    return checkOcrAvailability(this);
  }

  /** Pages as pictures, each drawn when it is asked for. */
  renderPdfImageStream(
    bytes: Uint8Array,
    pageNumbers?: readonly number[] | null,
    dpi = 150,
    cancelSignal?: AbortSignal,
    omitWatermarks = false,
  ): AsyncGenerator<PdfPageImage, void, undefined> {
    this.lastDpiUsed = dpi;
    return renderPageImages(bytes, { pageNumbers, dpi, cancelSignal, omitWatermarks });
  }

  // Seals, signatures, faces and QR codes

  readonly dedupTextMatchesInsideSignature = dedupTextMatchesInsideSignature;
  readonly filterImageCertificateSealFalsePositives = filterImageCertificateSealFalsePositives;

  /** Pages of this document whose seals an earlier run found. */
  restoreCompletedSealPages(pageNumbers: readonly number[]): void {
    for (const pageNumber of pageNumbers) {
      if (Number.isInteger(pageNumber) && pageNumber > 0) this.sealTask.completedPages.add(pageNumber);
    }
  }

  getSealProgress(): SealCheckSnapshot {
    return this.sealTask.snapshot(this.sealDetectionEnabled);
  }

  /** For good: what is left is checked by a later task. */
  pauseSealDetection(): void {
    this.sealTask.pause();
  }

  detectSealMatchesViaModel(page: PdfPageImage, dpi = 150): Promise<PIIMatch[]> {
    return detectSealMatchesViaModel(this, page, dpi);
  }

  detectSealsViaHough(page: PdfPageImage, dpi = 150): Promise<PIIMatch[]> {
    return this.sealDetector.detectHoughSeals(page, dpi);
  }

  suppressSealMatchesInsideQrCodes(
    matches: PIIMatch[],
    page: PdfPageImage,
    dpi: number,
  ): Promise<PIIMatch[]> {
    return suppressSealMatchesInsideQrCodes(this, matches, page, dpi);
  }

  detectSealMatchesFromPdfImages(bytes: Uint8Array, cancelSignal?: AbortSignal): Promise<PIIMatch[]> {
    const { sealTask } = this;
    return this.sealDetector.detectFromPdfBuffer(bytes, cancelSignal, {
      shouldPause: () => sealTask.paused,
      skipPages: sealTask.completedPages,
    });
  }

  detectDocxFaces(bytes: Uint8Array, options?: { cancelSignal?: AbortSignal }): Promise<PictureWithFaces[]> {
    return detectDocxFaces(this, bytes, options);
  }

  detectDocxQrCodes(
    bytes: Uint8Array,
    options?: { cancelSignal?: AbortSignal },
  ): Promise<PictureWithQrCodes[]> {
    return detectDocxQrCodes(this, bytes, options);
  }

  // Places on PDF pages

  readonly isPdfSpanWithinSameCell = isPdfSpanWithinSameCell;
  readonly mapMatchesToPdfPages = mapMatchesToPdfPages;

  buildPdfPageMappingIndex: CanonicalServices['buildPdfPageMappingIndex'] = (...args) =>
    pipelineService('canonical').buildPdfPageMappingIndex(...args);
  findPdfPageIndexForOffset: CanonicalServices['findPdfPageIndexForOffset'] = (...args) =>
    pipelineService('canonical').findPdfPageIndexForOffset(...args);
  transformPointFromRotatedToOriginal: CanonicalServices['transformPointFromRotatedToOriginal'] = (...args) =>
    pipelineService('canonical').transformPointFromRotatedToOriginal(...args);
  transformBoxFromRotatedToOriginal: PdfServices['transformBoxFromRotatedToOriginal'] = (...args) =>
    pipelineService('pdf').transformBoxFromRotatedToOriginal(...args);
  mapScannedPositionMatch: PdfServices['mapScannedPositionMatch'] = (...args) =>
    pipelineService('pdf').mapScannedPositionMatch(...args);

  // Caches

  readonly persistCanonicalDocumentSidecar = persistCanonicalDocumentSidecar;
  readonly runDocxAdapterShadow = runDocxAdapterShadow;

  calculateBufferHash(bytes: Uint8Array): string {
    return DetectionResultCache.shared().calculateBufferHash(bytes);
  }

  /** The pages that the OCR engine in use recognised in this document before. */
  async lookupOcrPagesForBuffer(bytes: Uint8Array): Promise<OcrPageRecord[] | null> {
    const cache = DetectionResultCache.shared();
    const scope = await currentOcrScope();
    return cache.lookupPagesForBuffer(cache.calculateBufferHash(bytes), '', scope)?.pages ?? null;
  }

  static clearOcrCache(filter?: CacheFilter): number {
    if (hasPipelineService('pdf')) pipelineService('pdf').clearTextLineCache();
    return DetectionResultCache.shared().clear(filter);
  }

  static getOcrCacheStats(): { files: number; estimatedBytes: number; maxBytes: number } {
    return DetectionResultCache.shared().stats();
  }

  // Reports, which the service layer takes from the engine that made the results

  generateReport: ReportServices['generateReport'] = (...args) =>
    pipelineService('reports').generateReport(...args);
  generateHtmlReport: ReportServices['generateHtmlReport'] = (...args) =>
    pipelineService('reports').generateHtmlReport(...args);
  generateProcessingProof: ReportServices['generateProcessingProof'] = (...args) =>
    pipelineService('reports').generateProcessingProof(...args);
  generateDesensitizedDocx: ReportServices['generateDesensitizedDocx'] = (...args) =>
    pipelineService('reports').generateDesensitizedDocx(...args);
}

async function currentOcrScope(): Promise<string | undefined> {
  try {
    return await pipelineService('ocr').resolveOcrCacheScopeSuffix();
  } catch {
    // The cache then answers for the built-in engine.
    return undefined;
  }
}
