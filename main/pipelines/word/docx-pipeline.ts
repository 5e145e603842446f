import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { detectTableCellEntities } from '#main/canonical/document-tables/cells/cell-entities.ts';
import { findBoxedNumbers } from '#main/canonical/document-tables/numbers/boxed-numbers.ts';
import { detectDocxNonAmountNumericCells } from '#main/canonical/document-tables/word/amount-exclusions.ts';
import { placeCells } from '#main/canonical/document-tables/word/cell-places.ts';
import { tableCellKey } from '#main/canonical/document-tables/word/docx-tables.ts';
import { fromDocxStructuredInput } from '#main/canonical/sidecar/from-docx.ts';
import { cleanUp } from '#main/engine/detection-order.ts';
import { finalizeOutputMatches } from '#main/engine/finishing/match-finalisation.ts';
import { withMasks } from '#main/engine/finishing/match-masks.ts';
import { applyDesensitization } from '#main/engine/finishing/text-masking.ts';
import { resolveOverlappingNameMatches } from '#main/engine/names/dropped/overlapping-names.ts';
import type { DocumentTypeDetection, StrategyRouter } from '#main/engine/routing/document-type-router.ts';
import { buildMaterialRoute } from '#main/engine/routing/material-route.ts';
import type { TextChainHost } from '#main/engine/text-chain.ts';
import { addScreenshotFields } from '#main/entities/fields/screenshot-fields.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { isForeignName } from '#main/entities/people/transliterated-names.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import { runDocxTask } from '#main/office/docx-thread.ts';
import { Pseudonymizer } from '#main/office/pseudonyms/pseudonymizer.ts';
import type { DocxContents } from '#main/office/reading/docx-contents.ts';
import { correctTableRegions, markTextboxMatches } from '#main/office/reading/regions.ts';
import {
  assembleScannedText,
  type ScannedDocxText,
  spansOfRegions,
  withDocxRegion,
  withLineBreaks,
  withoutLinePrefixes,
} from '#main/office/reading/scanned-text.ts';
import { buildDocxStructuredInput } from '#main/office/reading/structured-input.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { detectionStageMessage } from '#shared/docx/detection-stage.ts';
import type { DocxImageScan } from '#shared/docx/pictures.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { withoutSpace } from '#shared/without-space.ts';
import type { DocxOptions } from '../document-options.ts';
import type { DocxResult } from '../document-results.ts';
import { persistCanonicalDocumentSidecar } from '../sidecar-debug.ts';
import { runDocxAdapterShadow } from './adapter-shadow.ts';
import { type CompletionRun, completeDocxMatches } from './completion.ts';
import { detectLabeledContractAmounts } from './contract-amounts.ts';
import { DocxPartialResults } from './partial-results.ts';
import { detectDocxFaces, detectDocxQrCodes, type PictureSearch } from './picture-marks.ts';
import { findInPictureTables, withTableFindings } from './picture-tables.ts';
import {
  countUnreadablePictures,
  type PictureOcr,
  type PictureReading,
  recognizeDocxMediaImages,
  scanDocxMediaImages,
} from './pictures.ts';
import { marksOfFaces, marksOfQrCodes, type VisualMarks } from './visual-marks.ts';
import { findWrappedValues } from './wrapped-values.ts';

/** What the Word road needs of the task. */
export interface DocxEngine extends TextChainHost {
  readonly router: StrategyRouter;
  readonly faceDetectionEnabled: boolean;
  readonly qrCodeDetectionEnabled: boolean;
}

export interface DocxPipelineOptions {
  /** Without it the pictures count as unread. */
  pictureOcr: PictureOcr | undefined;
  /** Without it a task that asks for the faces or QR codes of pictures fails. */
  pictureSearch: PictureSearch | undefined;
}

interface DocxTask {
  bytes: Uint8Array;
  fileName: string;
  options: DocxOptions;
  startedAt: number;
}

/** A document as it was read, before anything is looked for. */
interface DocxReading {
  contents: DocxContents;
  bodyText: string;
  scanned: ScannedDocxText;
  hasHeaderFooter: boolean;
  imageScan: DocxImageScan;
  pictures: PictureReading;
  marks: VisualMarks;
  /** Whether a span stays inside one paragraph. */
  canPropagateSpan: (start: number, end: number) => boolean;
}

interface TableFindings {
  matches: PIIMatch[];
  amountExclusions: PIIMatch[];
  cellSpans: TextSpan[];
}

const LONG_TEXT = 3000;
const CHARACTERS_PER_SECOND = 400;
const PERSON_NAME = /^\p{Script=Han}{2,4}$/u;
const NO_MARKS: VisualMarks = { matches: [], imageInfos: [] };

/** Turns one Word document into its findings, or into its masked text. */
export class DocxPipeline {
  readonly #engine: DocxEngine;
  readonly #pictureOcr: PictureOcr | undefined;
  readonly #pictureSearch: PictureSearch | undefined;

  constructor(engine: DocxEngine, { pictureOcr, pictureSearch }: DocxPipelineOptions) {
    this.#engine = engine;
    this.#pictureOcr = pictureOcr;
    this.#pictureSearch = pictureSearch;
  }

  /** Never fails: what went wrong, a cancellation too, comes back as the result. */
  async processDocx(
    bytes: Uint8Array,
    fileName = 'document.docx',
    options: DocxOptions = {},
  ): Promise<DocxResult> {
    await this.#engine.whenReady();
    const task: DocxTask = { bytes, fileName, options, startedAt: Date.now() };
    try {
      if (options.mode === 'apply' && options.matches) return await this.#applyMatches(task, options.matches);
      return options.mode === 'detect-only' ? await this.#detect(task) : await this.#maskInOneGo(task);
    } catch (error) {
      return {
        fileName,
        fileType: 'docx',
        success: false,
        matches: [],
        error: messageOf(error, 'Unknown error'),
        errorCode: codeOf(error),
        processingTime: Date.now() - task.startedAt,
      };
    }
  }

  async #detect(task: DocxTask): Promise<DocxResult> {
    const { bytes, fileName, options } = task;
    const { onPageProcessed, cancelSignal, overrideDocType, hint } = options;
    const engine = this.#engine;
    const reading = await this.#read(task);
    const { scanned, pictures, marks } = reading;
    const isAllUnread = pictures.pictureCount > 0 && pictures.unreadCount === pictures.pictureCount;
    if (options.imageOcrOnly && isAllUnread) {
      throw new Error('图片文字识别不可用，图片内容尚未检查。请修复 OCR 组件后重试，或人工核查图片。');
    }
    const structured = await this.#buildStructure(task, reading);
    const tables = this.#detectTables(reading);

    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    options.onProgress?.({ type: 'page', stage: 'text', percent: 58, message: '正在识别全部文本信息' });
    const partial =
      onPageProcessed &&
      new DocxPartialResults({
        scanned,
        onPageProcessed,
        applyWorkspaceForceSkip: (matches) => engine.applyWorkspaceForceSkip(matches),
        cancelSignal,
      });
    const [{ detection, matches: recognized }, tableFindings] = await Promise.all([
      engine.textRecognitionCore.recognize({
        text: textInLinesOf(reading),
        fileName,
        overrideDocType,
        cancelSignal,
        onProgress: partial?.onRecognized,
      }),
      tables.then(async (findings) => {
        throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
        await partial?.showTables(findings.matches);
        return findings;
      }),
    ]);
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);

    const run = this.#completionRun(task, reading, detection, tableFindings);
    const inText = inDocumentText(withPictureFields(recognized, reading), scanned);
    const found = await completeDocxMatches(inText, run, 'review');
    const placed = placeInRegions(found, reading);
    const named = resolveOverlappingNameMatches([...placed, ...marks.matches].filter(isNotPictureNoise));
    const inPictures = await this.#withPictureTables(cleanUp(named, run), reading);
    const matches = finalizeOutputMatches(inPictures);
    options.onProgress?.({
      type: 'page',
      stage: 'finalize',
      percent: 94,
      message: detectionStageMessage('finalize'),
    });
    const shadow = await runDocxAdapterShadow(structured.sidecar, fileName, bytes, scanned.text);
    return {
      fileName,
      fileType: 'docx',
      success: true,
      matches,
      originalText: scanned.text,
      hasHeaderFooter: reading.hasHeaderFooter,
      docxStructuredInput: structured.sidecar,
      canonicalDocument: structured.canonicalDocument,
      canonicalDocumentDebug: structured.debug,
      docxImageScan: reading.imageScan,
      unexaminedContent: reading.contents.unexamined,
      ...shadow,
      _readPicturePaths: pictures.readPaths,
      _ocrImageInfos: [...pictures.ocrImageInfos, ...marks.imageInfos],
      route: buildMaterialRoute(detection, { fileName, overrideDocType, hint }),
      processingTime: Date.now() - task.startedAt,
    };
  }

  async #maskInOneGo(task: DocxTask): Promise<DocxResult> {
    const { fileName, options } = task;
    const { overrideDocType, hint, cancelSignal } = options;
    if (options.enablePseudonymization && (options.exportMapping || options.mappingOutputPath)) {
      const code = 'PLAINTEXT_PSEUDONYM_EXPORT_DISABLED';
      throw codedError(code, '明文假名表导出已停用');
    }
    const engine = this.#engine;
    const reading = await this.#read(task);
    const { text } = reading.scanned;
    const tables = this.#detectTables(reading);
    const { strategy, detection } = engine.router.selectStrategy(text, fileName, overrideDocType);
    const inLines = textInLinesOf(reading);
    const [recognized, tableFindings] = await Promise.all([
      strategy.processAsync ? strategy.processAsync(inLines, { cancelSignal }) : strategy.process(inLines),
      tables,
    ]);
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    const run = this.#completionRun(task, reading, detection, tableFindings);
    const inText = inDocumentText(withPictureFields(recognized, reading), reading.scanned);
    const placed = placeInRegions(await completeDocxMatches(inText, run, 'one-pass'), reading);
    const cleaned = cleanUp(resolveOverlappingNameMatches(placed), run);
    const found = finalizeOutputMatches(await this.#withPictureTables(cleaned, reading));
    const named = options.enablePseudonymization ? new Pseudonymizer().apply(found) : found;
    const matches = withMasks(named, text);
    return {
      fileName,
      fileType: 'docx',
      success: true,
      matches,
      desensitizedText: applyDesensitization(text, matches),
      originalText: text,
      route: buildMaterialRoute(detection, { fileName, overrideDocType, hint }),
      processingTime: Date.now() - task.startedAt,
    };
  }

  async #applyMatches(task: DocxTask, matches: PIIMatch[]): Promise<DocxResult> {
    const { scanned } = await this.#read(task);
    const { text } = scanned;
    // Findings in pictures stand behind the text that this run reads.
    const inText = matches.filter(({ position }) => position.end <= text.length);
    const removed = spansOfRegions(scanned, task.options.removedRegions ?? []);
    return {
      fileName: task.fileName,
      fileType: 'docx',
      success: true,
      matches,
      desensitizedText: applyDesensitization(text, [
        ...inText,
        ...removed.map((position) => ({ position, masked: '' })),
      ]),
      originalText: text,
      processingTime: Date.now() - task.startedAt,
    };
  }

  async #read({ bytes, options }: DocxTask): Promise<DocxReading> {
    const { mode, cancelSignal, onPageProcessed } = options;
    const isDetection = mode === 'detect-only';
    const report = (stage: string, percent: number, message: string, more = {}) =>
      isDetection && options.onProgress?.({ type: 'page', stage, percent, message, ...more });

    report('read', 5, '正在获取全部文字信息');
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    const contents = await runDocxTask('read', { bytes }, cancelSignal);
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    const { body: bodyText, headerFooter } = contents.blocks;
    report('text', 28, '正在识别全部文本信息');
    const length = bodyText.trim().length;
    if (length > LONG_TEXT) {
      const etaSeconds = Math.max(1, Math.round(length / CHARACTERS_PER_SECOND));
      report('text', 32, `正在识别全部文本信息，预计约 ${etaSeconds} 秒`, { etaSeconds });
    }
    if (isDetection && length > 0) await showText(bodyText, onPageProcessed);

    const imageScan = scanDocxMediaImages(bytes);
    const readsPictures = mode !== 'apply' && !options.skipImageOcr;
    const pictures = readsPictures
      ? await this.#readPictures(bytes, options)
      : {
          text: '',
          textInLines: '',
          senders: [],
          layouts: [],
          ocrImageInfos: [],
          pictureCount: imageScan.count,
          unreadCount: imageScan.count,
          unclearCount: 0,
        };
    const marks =
      readsPictures && imageScan.count > 0 ? await this.#findMarks(bytes, cancelSignal) : NO_MARKS;
    const scanned = assembleScannedText({ ...contents.blocks, images: pictures.text });
    // Pictures alone are a document too: they are read on request, or marked by hand.
    if (scanned.text.trim() === '' && imageScan.count === 0) {
      throw new Error('DOCX 正文为空，或正文使用了当前版本无法读取的特殊结构。');
    }

    // The compatibility reader parts paragraphs with single line feeds.
    const paragraphEnd = contents.usedCompatibilityFallback ? '\n' : '\n\n';
    return {
      contents,
      bodyText,
      scanned,
      hasHeaderFooter: headerFooter !== '',
      imageScan,
      pictures,
      marks,
      canPropagateSpan: (start, end) => !scanned.text.slice(start, end).includes(paragraphEnd),
    };
  }

  async #readPictures(bytes: Uint8Array, { onProgress, cancelSignal }: DocxOptions): Promise<PictureReading> {
    const ocr = this.#pictureOcr;
    const reading = await recognizeDocxMediaImages(bytes, { ocr, onProgress, cancelSignal });
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    return reading;
  }

  /** A detector that fails ends the run: its pictures would pass as free of faces or codes. */
  async #findMarks(bytes: Uint8Array, cancelSignal: AbortSignal | undefined): Promise<VisualMarks> {
    const engine = this.#engine;
    const search = () => {
      if (!this.#pictureSearch) throw new Error('当前版本还不能检查文档中的图片。');
      return this.#pictureSearch;
    };
    const faces = engine.faceDetectionEnabled
      ? await orStop('人脸检测不可用，已停止识别：', async () =>
          marksOfFaces(await detectDocxFaces(search(), bytes, { cancelSignal })),
        )
      : NO_MARKS;
    const qrCodes = engine.qrCodeDetectionEnabled
      ? await orStop('二维码检测不可用，已停止识别：', async () =>
          marksOfQrCodes(await detectDocxQrCodes(search(), bytes, { cancelSignal })),
        )
      : NO_MARKS;
    return {
      matches: [...faces.matches, ...qrCodes.matches],
      imageInfos: [...faces.imageInfos, ...qrCodes.imageInfos],
    };
  }

  async #buildStructure({ bytes, fileName }: DocxTask, reading: DocxReading) {
    const { scanned, pictures, marks } = reading;
    const { cells, partUnits } = reading.contents;
    const sidecar = buildDocxStructuredInput({
      partUnits,
      tableCells: cells,
      bodyText: reading.bodyText,
      hasHeaderFooter: reading.hasHeaderFooter,
      imageText: pictures.text,
      imageRegionStart: scanned.regionImageOcrStart,
      ocrImageInfos: [...pictures.ocrImageInfos, ...marks.imageInfos],
      unreadImageCount: pictures.unreadCount + countUnreadablePictures(bytes),
      unclearImageCount: pictures.unclearCount,
    });
    const canonicalDocument = fromDocxStructuredInput({ fileName, text: scanned.text, sidecar });
    const debug = await persistCanonicalDocumentSidecar(
      canonicalDocument,
      DetectionResultCache.shared().calculateBufferHash(bytes),
    );
    return { sidecar, canonicalDocument, debug };
  }

  /** Runs beside the text recognition. A table that defeats it leaves the text's own findings. */
  async #detectTables({ contents, bodyText }: DocxReading): Promise<TableFindings> {
    const found: TableFindings = { matches: [], amountExclusions: [], cellSpans: [] };
    if (bodyText.trim() === '') return found;
    const cells = [...contents.cells, ...contents.tabbedCells];
    try {
      const { spans } = placeCells(cells, bodyText);
      // Nothing parts a number at a tab: 账号 → 62220359 → 65670068963
      found.cellSpans = contents.cells.flatMap((cell) => spans.get(tableCellKey(cell)) ?? []);
      found.amountExclusions = detectDocxNonAmountNumericCells(cells, bodyText);
      found.matches = await detectTableCellEntities(cells, bodyText, 'docx', this.#engine.nameSearch, {
        enableColumnProfile: false,
      });
    } catch (error) {
      appendCrashLog(`tables not searched format=docx code=${crashLogCode(error)}`);
      this.#engine.nameSearch.hasOnlyRules = true;
    }
    return found;
  }

  /** They come last: the 1200 of a payroll says nothing about the 1200 of 合计1200米 in the text around it. */
  async #withPictureTables(matches: PIIMatch[], { scanned, pictures }: DocxReading): Promise<PIIMatch[]> {
    const { nameSearch } = this.#engine;
    try {
      const start = scanned.regionImageOcrStart;
      return withTableFindings(matches, await findInPictureTables(pictures.layouts, start, nameSearch));
    } catch (error) {
      appendCrashLog(`tables not searched format=docx-picture code=${crashLogCode(error)}`);
      nameSearch.hasOnlyRules = true;
      return matches;
    }
  }

  #completionRun(
    { fileName, options }: DocxTask,
    { bodyText, scanned, canPropagateSpan }: DocxReading,
    detection: DocumentTypeDetection,
    tables: TableFindings,
  ): CompletionRun {
    return {
      engine: this.#engine,
      text: scanned.text,
      fileName,
      documentType: detection.type,
      tableMatches: tables.matches,
      amountExclusions: tables.amountExclusions,
      cellSpans: tables.cellSpans,
      wrappedValues: [
        ...findWrappedValues(bodyText, tables.cellSpans),
        ...findBoxedNumbers(bodyText, tables.cellSpans),
      ],
      labeledAmounts: detectLabeledContractAmounts(bodyText),
      canPropagateSpan,
      cancelSignal: options.cancelSignal,
    };
  }
}

/** The page can show the text before anything is found in it; when it can't take it, the result brings it. */
async function showText(ocrText: string, onPageProcessed: DocxOptions['onPageProcessed']): Promise<void> {
  try {
    await onPageProcessed?.({ pageNumber: 1, ocrText, phase: 'text_ready', matches: [] });
  } catch {}
}

async function orStop<T>(prefix: string, detect: () => Promise<T>): Promise<T> {
  try {
    return await detect();
  } catch (error) {
    if (isAbortError(error)) throw error;
    const reason = messageOf(error);
    throw new Error(reason.startsWith(prefix) ? reason : `${prefix}${reason}`, { cause: error });
  }
}

/** A picture has one line in the document's text, but a form in it can only be read line by line. */
function textInLinesOf({ scanned, pictures }: DocxReading): string {
  const { text, regionImageOcrStart: start } = scanned;
  return start < 0 ? text : text.slice(0, start) + pictures.textInLines;
}

function withPictureFields(recognized: PIIMatch[], reading: DocxReading): PIIMatch[] {
  const { regionImageOcrStart: start } = reading.scanned;
  if (start < 0) return recognized;
  // The positions hold, and nothing of the document's own text is taken for a screenshot.
  const senders = reading.pictures.senders.map((sender) => ({
    start: start + sender.start,
    end: start + sender.end,
  }));
  return addScreenshotFields(' '.repeat(start) + textInLinesOf(reading).slice(start), recognized, senders);
}

function inDocumentText(recognized: readonly PIIMatch[], scanned: ScannedDocxText): PIIMatch[] {
  const { text, regionImageOcrStart: pictures } = scanned;
  const matches = recognized.map((match) => {
    const { start, end } = match.position;
    const isWrapped = pictures >= 0 && start >= pictures && match.original.includes('\n');
    return isWrapped ? { ...match, original: text.slice(start, end) } : match;
  });
  return withoutLinePrefixes(matches, scanned);
}

function placeInRegions(found: readonly PIIMatch[], reading: DocxReading): PIIMatch[] {
  const matches = found.map((match) =>
    withDocxRegion(withLineBreaks(match, reading.scanned.text), reading.scanned),
  );
  markTextboxMatches(matches, reading.contents.textboxes.spans);
  const { spans, bodyIntervals } = reading.contents.tables;
  correctTableRegions(matches, spans, bodyIntervals);
  return matches;
}

/** Text read from pictures yields many strings that only look like names. */
function isNotPictureNoise(match: PIIMatch): boolean {
  const { type, original, meta } = match;
  if (type !== 'name_cn' || meta?.region !== 'image_ocr' || isSureFinding(match)) return true;
  if (meta.source === 'nickname') return true;
  return PERSON_NAME.test(withoutSpace(original)) || isForeignName(original.trim());
}
