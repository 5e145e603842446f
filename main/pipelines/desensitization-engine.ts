/*
 * Gathers what one task sets, its switches, rules and seal progress, and hands each kind of
 * document to the pipeline that reads it. The constructor gives the engine itself to the text,
 * Word and picture pipelines, and the PDF calls pass it along too, so they all work with the state
 * held here. Results for Word files, pictures and whole PDFs come back through `#withNames`, which
 * checks the name search once the reading has ended. Without services the engine can still be
 * built and read texts, but its PDF methods reject.
 */
import type { SealCheckResult, SealProgress } from '#bridge/contract/detection.ts';
import { sha256 } from '#main/base/sha256.ts';
import { chosenDetectionMode, type DetectionMode } from '#main/engine/detection-mode.ts';
import { ModelOrRules } from '#main/engine/model-or-rules.ts';
import { assertNamesSearched, type NameSearch } from '#main/engine/name-search.ts';
import { TextRecognitionCore } from '#main/engine/recognition-core.ts';
import { StrategyRouter } from '#main/engine/routing/document-type-router.ts';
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
import { resolveOcrCacheScopeSuffix } from '#main/ocr/engines/engine-service.ts';
import { DetectionResultCache, lookupOcrPagesForBuffer } from '#main/ocr/pages/detection-result-cache.ts';
import { readImageHeaderSize } from '#main/ocr/runner/image-header-size.ts';
import { SealCheckTask } from '#main/visual/checks/seal-check-task.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import type { DocxOptions, ImageOptions, PdfTask } from './document-options.ts';
import type { DocxResult, ImageResult, PdfResult } from './document-results.ts';
import type { EngineServices } from './engine-services.ts';
import { ScannedPdfPipeline } from './pdf/old-road/scanned/scanned-pdf-pipeline.ts';
import { recognizePdfPages } from './pdf/page-recognition.ts';
import { processPdf } from './pdf/pdf-entry.ts';
import { recheckSeals, type SealRecheck } from './pdf/seal-recheck.ts';
import { createImagePipeline, type ImagePipeline } from './pictures/image-pipeline.ts';
import { restoreCompletedSealPages } from './pictures/visual-marks.ts';
import type { PipelinePageCallback } from './pipeline-events.ts';
import { detectRouteOnly, type RouteAnswer } from './route-detection.ts';
import { DocxPipeline } from './word/docx-pipeline.ts';

/** For callers outside the application. Detection doesn't read them. */
export interface PseudonymizationOptions {
  enabled: boolean;
  nameMode: string;
  seedScope: string;
}

/**
 * Names of boolean fields of the engine. `setRuleEnabled` assigns through them, so a renamed field
 * must be renamed here as well.
 */
type VisualSwitch =
  'faceDetectionEnabled' | 'sealDetectionEnabled' | 'qrCodeDetectionEnabled' | 'signatureDetectionEnabled';

/** The rules that a request switches on and off by their ids; text types are chosen elsewhere. */
const VISUAL_SWITCHES: ReadonlyMap<string, VisualSwitch> = new Map([
  ['visual_face', 'faceDetectionEnabled'],
  ['visual_seal', 'sealDetectionEnabled'],
  ['visual_qr_code', 'qrCodeDetectionEnabled'],
  ['signature', 'signatureDetectionEnabled'],
]);

/** A document of a less certain type is read as any other. */
const DOCUMENT_THRESHOLD = 0.5;

/**
 * The detection object of one task and the door for its documents. It holds what the task sets (its rules, its
 * switches) and wires the roads that do the work.
 */
export class DesensitizationEngine {
  /**
   * Shared by the recognition core and `detectRouteOnly`, so a route asked for alone rests on the
   * same strategies and threshold.
   */
  readonly router: StrategyRouter;
  readonly textRecognitionCore: TextRecognitionCore;
  readonly pseudoOptions: PseudonymizationOptions = {
    enabled: false,
    nameMode: 'none',
    seedScope: 'per-batch',
  };

  // What to look for in pictures.
  faceDetectionEnabled = true;
  sealDetectionEnabled = true;
  signatureDetectionEnabled = true;
  /**
   * Off until asked for, unlike the three above: a task that sets no switches looks for faces,
   * seals and signatures, but not for QR codes.
   */
  qrCodeDetectionEnabled = false;
  /**
   * Kept between calls: pausing, progress and restored pages all refer to this one object.
   */
  readonly sealTask = new SealCheckTask();
  /**
   * `ModelOrRules` gets this very object and `assertNamesSearched` looks at it later. Handing a
   * copy to either would cut that link.
   */
  readonly nameSearch: NameSearch = { acceptsRulesAlone: false, hasOnlyRules: false };

  readonly #runtimeRules = new RuntimeRules();
  readonly #ready = Promise.resolve();
  /**
   * Field initialisers run before the constructor body, so `router` and `textRecognitionCore` are
   * still undefined here. The text chain may keep the engine at this point, but can't use those
   * two yet.
   */
  readonly #textChain = new TextCorePipeline(this);
  readonly #docx: DocxPipeline;
  readonly #image: ImagePipeline;
  readonly #services: EngineServices | null;

  constructor(services: EngineServices | null) {
    this.#services = services;
    // Built before the router as well, so the same limit holds for the constructors of both
    // pipelines. Without services the Word pipeline is still made, with neither OCR nor picture
    // search.
    this.#docx = new DocxPipeline(this, {
      pictureOcr: services?.ocr.runner,
      pictureSearch: services ? { ...services.visual, readImageHeaderSize } : undefined,
    });
    this.#image = createImagePipeline(this, services);
    // With the name model every type of document is read alike.
    const alike = new ModelOrRules(this.nameSearch);
    // One instance serves four document types, so any state put into this strategy would be shared
    // by all of them.
    const legal = new LegalDocumentStrategy(alike);
    const strategies = {
      judgment: legal,
      complaint: legal,
      reply: legal,
      contract: legal,
      officialLetter: new OfficialLetterStrategy(alike),
      default: new GeneralStrategy(alike),
    };
    this.router = new StrategyRouter(strategies, { docThreshold: DOCUMENT_THRESHOLD });
    this.textRecognitionCore = new TextRecognitionCore(this.router);
  }

  get detectionMode(): DetectionMode {
    // Asked anew at each access; the engine keeps no copy that could go stale.
    return chosenDetectionMode();
  }

  whenReady(): Promise<void> {
    return this.#ready;
  }

  getAllRuleIds(): string[] {
    // Holds the ids of the visual switches alone. Turning off everything listed here still leaves
    // the search in text running.
    return [...VISUAL_SWITCHES.keys()];
  }

  setRuleEnabled(id: string, enabled: boolean): void {
    // An id outside the map, such as that of a text type, is ignored without an error.
    // `visual_seal` with false sets `sealDetectionEnabled` to false.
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
    // Of the options only the overriding type is passed on.
    return detectRouteOnly(this.router, bytes, fileName, options?.overrideDocType);
  }

  processDocx(bytes: Uint8Array, fileName?: string, options: DocxOptions = {}): Promise<DocxResult> {
    return this.#withNames(this.#docx.processDocx(bytes, fileName, options));
  }

  processImage(
    bytes: Uint8Array,
    useOcr?: boolean,
    fileName?: string,
    options?: ImageOptions,
  ): Promise<ImageResult> {
    return this.#withNames(this.#image.processImage(bytes, useOcr, fileName, options));
  }

  /**
   * `async` matters although nothing is awaited: `#pdfServices` throws at once when there are no
   * services, and this turns the throw into a rejected promise that callers can handle like any
   * other failure.
   */
  async processPdf(task: PdfTask): Promise<PdfResult> {
    return this.#withNames(processPdf(this, this.#pdfServices(), task));
  }

  async #withNames<Result>(reading: Promise<Result>): Promise<Result> {
    // The check has to follow the await, since the reading is what searches for names. If the
    // reading fails, its own error goes out and the check is not reached; if the check throws, the
    // finished result is withheld.
    const result = await reading;
    assertNamesSearched(this.nameSearch);
    return result;
  }

  /** Reads the chosen pages as pictures, whatever text they have. For callers outside the application. */
  async processPdfWithForcedOcr(
    bytes: Uint8Array,
    fileName?: string,
    onPageProcessed?: PipelinePageCallback,
    pageNumbers?: number[],
  ): Promise<PdfResult> {
    // Goes straight to the scanned pipeline instead of through `processPdf`. Pages that look blank
    // are recognised too, and without `pageNumbers` no choice of pages is passed.
    const options = { mode: 'detect-only', onPageProcessed, pageNumbers, skipBlankPageHeuristic: true };
    const pipeline = new ScannedPdfPipeline(this, this.#pdfServices());
    return this.#withNames(pipeline.processScannedPdf(bytes, fileName, undefined, options));
  }

  /** Recognises the pages without a search for findings. */
  async recognizePdfPages(
    bytes: Uint8Array,
    pageNumbers: number[],
    onPageProcessed: PipelinePageCallback,
  ): Promise<void> {
    return recognizePdfPages(this.#pdfServices().ocr, bytes, pageNumbers, onPageProcessed);
  }

  async lookupOcrPagesForBuffer(bytes: Uint8Array): Promise<OcrPage[] | null> {
    // Undefined for an engine without services. The lookup then runs with no scope suffix, and no
    // OCR engine is asked.
    const ocr = this.#services?.ocr;
    // To ask for the engine at work starts programs, for which the user would wait.
    if (DetectionResultCache.shared().stats().files === 0) return null;
    return lookupOcrPagesForBuffer(bytes, ocr && (await resolveOcrCacheScopeSuffix(ocr.engine)));
  }

  #pdfServices(): EngineServices {
    // Each PDF method that needs services gets them here, so a missing set is refused with one
    // message before any page is read.
    if (!this.#services) throw new Error('此任务未启用文字识别和图片检查，无法处理 PDF 文件。');
    return this.#services;
  }

  // Seals of a PDF

  async detectPdfSealsOnly(request: Omit<SealRecheck, 'engine' | 'visual'>): Promise<SealCheckResult> {
    // `engine` and `visual` come after the spread, so a request that carries them at run time
    // can't replace those of this task.
    return recheckSeals({ ...request, engine: this, visual: this.#pdfServices().visual });
  }

  restoreCompletedSealPages(pageNumbers: readonly number[]): void {
    restoreCompletedSealPages(this.sealTask.completedPages, pageNumbers);
  }

  pauseSealDetection(): void {
    this.sealTask.pause();
  }

  getSealProgress(): SealProgress {
    // The seal task is told the switch at each call, so a snapshot follows a change made by
    // `setRuleEnabled`.
    return this.sealTask.snapshot(this.sealDetectionEnabled);
  }

  // Rules of the task

  applyRuntimeRuleUpdate(update: RuntimeRuleUpdate): RuntimeRuleAnswer {
    return this.#runtimeRules.update(update);
  }

  registerWorkspaceForceSkip(entityType: string, text: string): void {
    this.#runtimeRules.registerForceSkip(entityType, text);
  }

  applyLearnedWhitelist(text: string, matches: PIIMatch[]): PIIMatch[] {
    // Despite the method's name this adds findings: the text is needed to look for what the rules
    // force to be detected.
    return this.#runtimeRules.addForceDetected(text, matches);
  }

  applyWorkspaceForceSkip(matches: PIIMatch[]): PIIMatch[] {
    // The counterpart of the method above: it takes findings away, among them those registered
    // through `registerWorkspaceForceSkip`.
    return this.#runtimeRules.dropForceSkipped(matches);
  }

  setPseudonymizationOptions(options: Partial<PseudonymizationOptions>): void {
    // Keys left out keep their values, but a key present with the value undefined overwrites the
    // old one.
    Object.assign(this.pseudoOptions, options);
  }

  /** Reports carry it. The engine has no pattern rules of its own, so it is the hash of an empty list. */
  computeRulesetHash(): string {
    return sha256(JSON.stringify([]));
  }
}
