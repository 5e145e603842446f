// Detects and masks a file in one go, without a review. Older callers use it.

import { readFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type {
  PageProcessedEvent,
  ProcessedFile,
  ProcessFileAnswer,
  ProcessFileRequest,
} from '#bridge/contract/detection.ts';
import { sendToPage } from '#main/base/channels.ts';
import { withMasks } from '#main/engine/finishing/match-masks.ts';
import { applyDesensitization } from '#main/engine/finishing/text-masking.ts';
import { checkMatchIntegrity } from '#main/entities/matches/match-integrity.ts';
import { tryGetPdfPermissions } from '#main/pdf/library/pdf-document.ts';
import type { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import type { PdfTask } from '#main/pipelines/document-options.ts';
import type { DocumentResult, ImageResult, PdfResult } from '#main/pipelines/document-results.ts';
import type { EngineFactory } from '#main/pipelines/engine-factory.ts';
import type { ImagePipeline } from '#main/pipelines/pictures/image-pipeline.ts';
import { inKindOfName } from '#main/visual/masks/picture-file.ts';
import { allWindows } from '#platform/windows.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { fittingName } from '#shared/fitting-name.ts';
import { MASKED_FOLDER } from '../export/export-channels.ts';
import { generateDesensitizedDocx } from '../export/masked-text-docx.ts';
import { writeFileWithFallbackName } from '../export/output/output-file.ts';
import { failureText } from '../failures/failure-answer.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { logChannelFailure } from './detect-request.ts';
import { switchRules } from './detection-task.ts';
import { integrityDocumentKind } from './integrity-kind.ts';

type FileResult = DocumentResult &
  Pick<PdfResult, 'dpi_used'> &
  Pick<ImageResult, 'pdfBuffer'> &
  Pick<ProcessedFile, '__restricted'>;
type Restriction = NonNullable<ProcessedFile['__restricted']>;

export interface OneShotTask {
  engine: DesensitizationEngine;
  bytes: Buffer;
  request: ProcessFileRequest;
}

export type OneShotRuns = Record<'docx' | 'pdf' | 'image', (task: OneShotTask) => Promise<FileResult>>;

export const ONE_SHOT_RUNS: OneShotRuns = {
  docx: processDocxFile,
  pdf: (task) => processPdfFile(task, task.engine),
  image: (task) => processImageFile(task, task.engine),
};

const RUN_OF_EXTENSION: ReadonlyMap<string, keyof OneShotRuns> = new Map([
  ['.docx', 'docx'],
  ['.pdf', 'pdf'],
  ['.jpg', 'image'],
  ['.jpeg', 'image'],
  ['.png', 'image'],
]);

export interface OneShotPdfRoad {
  processPdf(task: PdfTask): Promise<PdfResult>;
}

export async function processFile(
  request: ProcessFileRequest,
  runs: OneShotRuns,
  engines: EngineFactory,
): Promise<ProcessFileAnswer> {
  const { filePath, outputDir } = request;
  try {
    const engine = await engines.forTask();
    switchRules(engine, request.enabledRules);
    const bytes = await readFile(filePath);
    const kind = RUN_OF_EXTENSION.get(extname(filePath).toLowerCase());
    if (!kind) throw new Error('不支持的文件类型');
    const result = finish(await runs[kind]({ engine, bytes, request }), request);
    if (!result.success) return { success: false, error: result.error || '文件处理失败', result };
    if (outputDir && result.desensitizedText) {
      // The page has the result all the same and offers to save it elsewhere.
      await writeMasked(result, outputDir).catch(() => undefined);
    }
    return { success: true, result };
  } catch (error) {
    logChannelFailure('process-file-main 异常', error, filePath);
    return { success: false, error: failureText(error) };
  }
}

async function findRestriction(bytes: Uint8Array): Promise<Restriction['reason']> {
  try {
    const { PDFDocument } = await import('@cantoo/pdf-lib');
    await PDFDocument.load(bytes);
  } catch {
    return 'encrypted';
  }
  return (await tryGetPdfPermissions(bytes))?.permissions?.length ? 'permission-limited' : 'none';
}

function optionsOf(request: ProcessFileRequest) {
  return {
    overrideDocType: request.overrideDocType as DocumentType | undefined,
    hint: request.hint,
    ...(request.enablePseudonymization && {
      enablePseudonymization: true,
      exportMapping: request.exportMapping ?? false,
      mappingOutputPath: request.mappingOutputPath,
    }),
  };
}

function processDocxFile({ engine, bytes, request }: OneShotTask): Promise<FileResult> {
  const { filePath, mode, matches } = request;
  return engine.processDocx(bytes, basename(filePath), { ...optionsOf(request), mode, matches });
}

export async function processPdfFile(
  { bytes, request }: OneShotTask,
  pdf: OneShotPdfRoad,
): Promise<FileResult> {
  const { filePath } = request;
  const reason = await findRestriction(bytes);
  // These callers know no request ids; they listen to whatever the first window gets.
  const page = allWindows()[0]?.page;
  const found = await pdf.processPdf({
    bytes,
    fileName: filePath,
    onProgress: (progress) => page && sendToPage(page, 'desensitization:progress', progress),
    options: {
      ...optionsOf(request),
      onPageProcessed: (result) => {
        const event: PageProcessedEvent = { fileName: basename(filePath), ...result };
        if (page) sendToPage(page, 'desensitization:page-processed', event);
      },
    },
  });
  const detected = reason !== 'none';
  const strategy = detected ? 'screenshot-rerender' : 'none';
  return { ...found, __restricted: { detected, reason, strategy, dpi_used: found.dpi_used } };
}

function processImageFile({ bytes, request }: OneShotTask, image: ImagePipeline): Promise<FileResult> {
  const { filePath, enableOCR = true } = request;
  return image.processImage(bytes, enableOCR, basename(filePath), optionsOf(request));
}

function finish(found: FileResult, { filePath, fullRedactRules }: ProcessFileRequest): ProcessedFile {
  const fileName = basename(filePath);
  const fullyHidden = new Set(fullRedactRules);
  const isFullyHidden = ({ type }: PIIMatch) => fullyHidden.has(type);
  const { originalText = '' } = found;
  const masked = withMasks(found.matches, originalText).map((match) =>
    isFullyHidden(match) ? { ...match, masked: '*'.repeat([...match.original].length) } : match,
  );
  const { matches, integrityReport } = checkMatchIntegrity(masked, {
    documentKind: integrityDocumentKind(fileName),
    originalText,
  });
  // The engine has masked the text in its own way before it knew which types to hide completely, and that of a picture
  // not at all.
  const needsMasking = matches.some(isFullyHidden) || found.desensitizedText === originalText;
  const inText = matches.filter(({ position }) => position?.end <= originalText.length);
  const desensitizedText =
    originalText && found.desensitizedText && needsMasking
      ? applyDesensitization(originalText, inText)
      : found.desensitizedText;
  return {
    ...found,
    fileName,
    matches,
    ...(desensitizedText !== undefined && { desensitizedText }),
    matchIntegrityReport: integrityReport,
    originalFilePath: filePath,
  };
}

async function writeMasked(result: ProcessedFile, outputDir: string): Promise<void> {
  const extension = extname(result.fileName);
  const content =
    extension.toLowerCase() === '.docx'
      ? await generateDesensitizedDocx(result.desensitizedText ?? '')
      : result.pdfBuffer;
  if (!content) return;
  const name = fittingName(basename(result.fileName, extension), `_已脱敏${extension}`);
  const wanted = join(outputDir, MASKED_FOLDER, name);
  const isPicture = RUN_OF_EXTENSION.get(extension.toLowerCase()) === 'image';
  const { path, bytes } = isPicture ? await inKindOfName(content, wanted) : { path: wanted, bytes: content };
  await writeFileWithFallbackName(path, bytes);
}

export function registerOneShotFileChannel(runs: OneShotRuns, engines: EngineFactory): void {
  handleLongTask('desensitization:process-file-main', (_page, request) =>
    processFile(request, runs, engines),
  );
}
