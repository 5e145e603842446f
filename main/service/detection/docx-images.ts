// Reads the pictures of a Word document whose text was searched before without them.
import type {
  DetectionFailure,
  DocxImageResult,
  RecognizeDocxImagesRequest,
} from '#bridge/contract/detection.ts';
import { app } from '#platform/app.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { DocumentType } from '#shared/document-type.ts';
import { messageOf } from '#shared/errors.ts';
import { resolveInputDocumentKind } from '#shared/file-kinds.ts';
import { resolveRequestId, type ServiceState } from '../service-state.ts';
import { readSourceForTask } from '../sources/source-channels.ts';
import { handleLongTask, type RunningRequest } from '../tasks/long-tasks.ts';
import { isCancellationError } from '../tasks/task-cancellation.ts';
import { withReviewSource } from './accumulated-canonical.ts';
import {
  finalFindings,
  newRequest,
  prepareEngine,
  routeKeyOf,
  TaskEvents,
  whileRegistered,
} from './detection-task.ts';
import { findingForPage, structureForPage } from './for-page.ts';

type Request = Partial<RecognizeDocxImagesRequest>;

export async function recognizeDocxImages(
  state: ServiceState,
  page: AppPage,
  request: Request,
): Promise<DocxImageResult | DetectionFailure> {
  const requestId = resolveRequestId(request.requestId, 'docx_image_ocr_');
  const entry = newRequest('docx-image-ocr', page, request);
  try {
    return await whileRegistered(state.requests, requestId, entry, () =>
      recognize(state, request, entry, new TaskEvents(page, requestId)),
    );
  } catch (error) {
    if (isCancellationError(error)) return { success: false, canceled: true, error: '已取消图片文字识别' };
    return { success: false, error: messageOf(error) };
  }
}

async function recognize(
  state: ServiceState,
  request: Request,
  entry: RunningRequest,
  events: TaskEvents,
): Promise<DocxImageResult> {
  const cancelSignal = entry.controller.signal;
  const { materialRouteKey, overrideDocType } = request;
  const { engine, rules } = await prepareEngine(
    state,
    request,
    routeKeyOf({ materialRouteKey, overrideDocType }),
  );
  entry.engine = engine;
  const { buffer, fileName, sourceRefId } = await readSourceForTask(request, state);
  if (resolveInputDocumentKind(fileName) !== 'docx') throw new Error('图片文字识别仅支持 Word/WPS 文档');
  throwIfAborted(cancelSignal);
  const source = state.registry.get(sourceRefId);
  engine.nameSearch.acceptsRulesAlone = source?.hasOnlyRules === true;

  events.progress({ fileName, type: 'start', stage: 'ocr', percent: 0, message: '正在识别图片中的文字' });
  const result = await engine.processDocx(buffer, fileName, {
    mode: 'detect-only',
    overrideDocType: overrideDocType as DocumentType | undefined,
    skipImageOcr: false,
    imageOcrOnly: true,
    cancelSignal,
    onProgress: (progress) => events.progress({ ...progress, fileName }),
  });
  throwIfAborted(cancelSignal);
  // Passed on as an empty success, unread pictures would look like pictures without names.
  if (!result.success) throw new Error(result.error || '图片文字识别失败');
  events.progress({
    fileName,
    type: 'done',
    stage: 'finalize',
    percent: 100,
    message: '图片文字识别完成',
  });

  const { matches, integrityReport } = finalFindings({ rules, fileName }, result, result.canonicalDocument);
  const ocrImageInfos = result._ocrImageInfos ?? [];
  if (source) {
    const readPaths = result._readPicturePaths ?? source.docxPictures?.readPaths;
    source.docxPictures = { infos: ocrImageInfos, readPaths };
  }
  return {
    success: true,
    originalText: result.originalText,
    // Only a picture may tell what a number or a name in the text beside it is.
    matches: matches.map(findingForPage),
    fileName: result.fileName || fileName,
    route: result.route,
    docxStructuredInput: result.docxStructuredInput ? structureForPage(result.docxStructuredInput) : null,
    canonicalDocument: result.canonicalDocument ? withReviewSource(result.canonicalDocument, buffer) : null,
    docxImageScan: result.docxImageScan,
    ocrImageInfos,
    ...(!app.isPackaged && {
      matchIntegrityReport: integrityReport,
      canonicalDocumentDebug: result.canonicalDocumentDebug,
    }),
  };
}

export function registerDocxImageChannel(state: ServiceState): void {
  handleLongTask('desensitization:recognize-docx-images', (page, request) =>
    recognizeDocxImages(state, page, request ?? {}),
  );
}
