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
import type { DocumentType } from '#main/engine/routing/document-type-router.ts';
import { checkMatchIntegrity } from '#main/entities/matches/match-integrity.ts';
import type { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import type { DocumentResult, ImageResult, PdfResult } from '#main/pipelines/pipeline-services.ts';
import { allWindows } from '#platform/windows.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { MASKED_FOLDER } from '../export/export-channels.ts';
import { generateDesensitizedDocx } from '../export/masked-text-docx.ts';
import { writeFileWithFallbackName } from '../export/output/output-file.ts';
import { failureText } from '../failures/failure-answer.ts';
import { integrityDocumentKind } from '../match-helpers.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { logChannelFailure } from './detect-request.ts';
import { switchRules } from './detection-task.ts';

type FileResult = DocumentResult & Pick<PdfResult, 'dpi_used'> & Pick<ImageResult, 'pdfBuffer'>;
type Restriction = NonNullable<ProcessedFile['__restricted']>;

export async function processFile(request: ProcessFileRequest): Promise<ProcessFileAnswer> {
  const { filePath, outputDir } = request;
  try {
    const engine = await new EngineFactory().forTask();
    engine.setPseudonymizationOptions({ enabled: false, nameMode: 'none', seedScope: 'per-batch' });
    switchRules(engine, request.enabledRules);
    const bytes = await readFile(filePath);
    const isPdf = extname(filePath).toLowerCase() === '.pdf';
    const restriction = isPdf ? await findRestriction(engine, bytes) : undefined;
    const found = await runEngine(engine, bytes, request);
    const result = finish(engine, found, request);
    if (restriction) {
      const strategy = restriction === 'none' ? 'none' : 'screenshot-rerender';
      const detected = restriction !== 'none';
      result.__restricted = { detected, reason: restriction, strategy, dpi_used: found.dpi_used };
    }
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

async function findRestriction(
  engine: DesensitizationEngine,
  bytes: Uint8Array,
): Promise<Restriction['reason']> {
  try {
    const { PDFDocument } = await import('@cantoo/pdf-lib');
    await PDFDocument.load(bytes);
  } catch {
    return 'encrypted';
  }
  try {
    const { permissions } = (await engine.tryGetPdfPermissions(bytes)) ?? {};
    return permissions?.length ? 'permission-limited' : 'none';
  } catch {
    return 'none';
  }
}

function runEngine(
  engine: DesensitizationEngine,
  bytes: Buffer,
  request: ProcessFileRequest,
): Promise<FileResult> {
  const { filePath, enableOCR, hint, mode, matches } = request;
  const fileName = basename(filePath);
  const options = {
    overrideDocType: request.overrideDocType as DocumentType | undefined,
    hint,
    ...(request.enablePseudonymization && {
      enablePseudonymization: true,
      exportMapping: request.exportMapping ?? false,
      mappingOutputPath: request.mappingOutputPath,
    }),
  };
  // These callers know no request ids; they listen to whatever the first window gets.
  const page = allWindows()[0]?.page;
  switch (extname(filePath).toLowerCase()) {
    case '.docx':
      return engine.processDocx(bytes, fileName, { ...options, mode, matches });
    case '.pdf':
      return engine.processPdf(
        bytes,
        enableOCR,
        filePath,
        (progress) => page && sendToPage(page, 'desensitization:progress', progress),
        {
          ...options,
          onPageProcessed: (result) => {
            const event: PageProcessedEvent = { fileName, ...result };
            if (page) sendToPage(page, 'desensitization:page-processed', event);
          },
        },
      );
    case '.jpg':
    case '.jpeg':
    case '.png':
      return engine.processImage(bytes, enableOCR, fileName, options);
    default:
      throw new Error('不支持的文件类型');
  }
}

function finish(
  engine: DesensitizationEngine,
  found: FileResult,
  { filePath, fullRedactRules }: ProcessFileRequest,
): ProcessedFile {
  const fileName = basename(filePath);
  const fullyHidden = new Set(fullRedactRules);
  const isFullyHidden = ({ type }: PIIMatch) => fullyHidden.has(type);
  const masked = found.matches.map((match) =>
    isFullyHidden(match) ? { ...match, masked: '*'.repeat([...match.original].length) } : match,
  );
  const { originalText } = found;
  const { matches, integrityReport } = checkMatchIntegrity(masked, {
    documentKind: integrityDocumentKind(fileName),
    originalText,
  });
  // The engine has masked the text in its own way before it knew which types to hide completely.
  const inText = matches.filter(({ position }) => position?.end <= (originalText ?? '').length);
  const desensitizedText =
    originalText && found.desensitizedText && matches.some(isFullyHidden)
      ? engine.applyDesensitization(originalText, inText)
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
  const name = `${basename(result.fileName, extension)}_已脱敏${extension}`;
  await writeFileWithFallbackName(join(outputDir, MASKED_FOLDER, name), content);
}

export function registerOneShotFileChannel(): void {
  handleLongTask('desensitization:process-file-main', (_page, request) => processFile(request));
}
