// Searches one registered document for sensitive entities. Nothing is written; what is found goes to the page as
// it comes, and once more, final, with the answer.

import { extname } from 'node:path';
import type {
  DetectionFailure,
  DetectOnlyRequest,
  DetectOnlyResult,
  SealCheckResult,
} from '#bridge/contract/detection.ts';
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { packUnits } from '#main/canonical/sidecar/pack-units.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { appendNerRuntimeLog } from '#main/engine/ner/ner-runtime-log.ts';
import { toMinimalDetectionEntity } from '#main/entities/matches/minimal-entity.ts';
import { app } from '#platform/app.ts';
import type { AppPage } from '#platform/types.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { resolveInputDocumentKind } from '#shared/file-kinds.ts';
import { sanitizeNerRuntimeRecord } from '../failures/failure-diagnostics.ts';
import { resolveRequestId, type ServiceState } from '../service-state.ts';
import { readSourceForTask } from '../sources/source-channels.ts';
import { ocrPagesKey } from '../sources/source-ocr-pages.ts';
import { handleLongTask, type RunningRequest } from '../tasks/long-tasks.ts';
import { isCancellationError } from '../tasks/task-cancellation.ts';
import { accumulateCanonicalDocument } from './accumulated-canonical.ts';
import {
  finalFindings,
  newRequest,
  prepareEngine,
  routeKeyOf,
  TaskEvents,
  whileRegistered,
} from './detection-task.ts';
import { findingForPage, structureForPage } from './for-page.ts';
import type { DetectionRunResult, DetectionRuns, DetectionTask } from './runs/detection-run.ts';

type DetectOnlyAnswer = DetectOnlyResult | SealCheckResult | DetectionFailure;

/** Each is loaded with its first document: the window shows sooner. */
export const DETECTION_RUNS: DetectionRuns = {
  docx: async (task) => (await import('./runs/docx.ts')).detectDocx(task),
  markdown: async (task) => (await import('./runs/markdown.ts')).detectMarkdown(task),
  pdf: async (task) => (await import('./runs/pdf.ts')).detectPdf(task, task.engine),
  missingSeals: async (task) => (await import('./runs/pdf.ts')).detectMissingSeals(task, task.engine),
  image: async (task) => (await import('./runs/image.ts')).detectImage(task, task.engine),
};

const UNSUPPORTED =
  'detect-only 模式不支持该文件格式；请选择 Word/WPS 文档、PDF、JPG、JPEG、PNG、MD 或 MARKDOWN';

export async function detectOnly(
  state: ServiceState,
  page: AppPage,
  request: Partial<DetectOnlyRequest>,
  runs: DetectionRuns,
): Promise<DetectOnlyAnswer> {
  const requestId = resolveRequestId(request.requestId, 'detect_only_');
  const entry = newRequest('detect-only', page, request);
  const startedAt = Date.now();
  try {
    return await whileRegistered(state.requests, requestId, entry, async () => {
      const task = await prepareTask(state, request, entry, new TaskEvents(page, requestId));
      if (!request.sealsOnly) return detectDocument(state, task, runs);
      if (resolveInputDocumentKind(task.fileName) !== 'pdf') throw new Error('印章补检仅支持 PDF');
      return runs.missingSeals(task);
    });
  } catch (error) {
    if (isCancellationError(error)) return { success: false, canceled: true, error: '已取消当前任务' };
    logFailure(error, request.fileName);
    const code = codeOf(error);
    return {
      success: false,
      error: messageOf(error),
      ...(code && { errorCode: code }),
    };
  } finally {
    taskMetrics.recordTaskDuration('detect-only', Date.now() - startedAt);
  }
}

interface SourceTask extends DetectionTask {
  sourceId: string;
}

async function prepareTask(
  state: ServiceState,
  request: Partial<DetectOnlyRequest>,
  entry: RunningRequest,
  events: TaskEvents,
): Promise<SourceTask> {
  const cancelSignal = entry.controller.signal;
  const prepared = await prepareEngine(state, request, routeKeyOf(request));
  entry.engine = prepared.engine;
  prepared.engine.nameSearch.acceptsRulesAlone = request.acceptsRulesAlone === true;
  throwIfAborted(cancelSignal);
  const { buffer, fileName, sourceRefId } = await readSourceForTask(request, state);
  throwIfAborted(cancelSignal);
  return {
    ...prepared,
    request,
    running: entry,
    events,
    fileName,
    bytes: buffer,
    cancelSignal,
    ocr: state.ocr,
    ocrPagesKey: sourceRefId ? ocrPagesKey(sourceRefId) : fileName,
    sourceId: sourceRefId,
  };
}

async function detectDocument(
  state: ServiceState,
  task: SourceTask,
  runs: DetectionRuns,
): Promise<DetectOnlyResult> {
  const { fileName, bytes, sourceId } = task;
  const kind = resolveInputDocumentKind(fileName);
  if (kind === 'unsupported') throw new Error(UNSUPPORTED);
  const run = await runs[kind](task);
  const { result, markdown } = run;

  const canonicalDocument = accumulateCanonicalDocument(state, {
    document: result.canonicalDocument ?? undefined,
    sourceId,
    bytes,
    fileName,
    ocrPages: run.ocrPages,
    recognizedPages: run.recognizedPages,
  });
  const { matches, integrityReport } = finalFindings(task, result, canonicalDocument, markdown?.anchor);
  const ocrImageInfos = result._ocrImageInfos ?? [];
  const { hasOnlyRules } = task.engine.nameSearch;
  const source = state.registry.get(sourceId);
  if (source) {
    source.docxPictures = { infos: ocrImageInfos, readPaths: result._readPicturePaths };
    source.hasOnlyRules = hasOnlyRules;
  }

  return {
    success: result.success,
    error: result.error,
    errorCode: result.errorCode,
    originalText: result.originalText,
    matches: matches.map(findingForPage),
    route: result.route,
    fileName: result.fileName,
    canonicalDocument:
      canonicalDocument && kind === 'pdf' ? await packUnits(canonicalDocument) : canonicalDocument,
    ...missingPacksOf(state),
    ...(hasOnlyRules && { hasOnlyRules }),
    ...detailsOf(run),
    ocrImageInfos,
    ...(!app.isPackaged && {
      minimalDetectionResult: minimalResult(matches, sourceId, fileName),
      matchIntegrityReport: integrityReport,
      canonicalDocumentDebug: result.canonicalDocumentDebug,
    }),
  };
}

function missingPacksOf({ capabilities }: ServiceState): Pick<DetectOnlyResult, 'missingRulePacks'> {
  const missingRulePacks = capabilities.missingParts();
  return missingRulePacks.length > 0 ? { missingRulePacks } : {};
}

/** What only some kinds of documents have. */
function detailsOf({ result, markdown, sealProgress }: DetectionRunResult) {
  return {
    sealProgress,
    pdfOcrOutcome: result.pdfOcrOutcome,
    ocrRepeatedImageGroups: result.ocrRepeatedImageGroups,
    ocrWorkProgress: result.ocrWorkProgress,
    hasHeaderFooter: result.hasHeaderFooter,
    docxStructuredInput: result.docxStructuredInput && structureForPage(result.docxStructuredInput),
    docxImageScan: result.docxImageScan,
    unexaminedContent: result.unexaminedContent,
    uncheckedVisualTypes: result.uncheckedVisualTypes,
    markdownSource: markdown?.source,
    markdownSourceSidecar: markdown?.sidecar,
    markdownBlockers: markdown?.sidecar.blockers ?? [],
  };
}

function minimalResult(matches: readonly PIIMatch[], sourceId: string, fileName: string) {
  const entities = matches.map((match, index) => {
    const meta = { ...match.meta, fileName: match.meta.fileName || fileName };
    return toMinimalDetectionEntity({ ...match, meta }, index, resolveInputDocumentKind);
  });
  const anchored = (status: string) =>
    entities.filter(({ anchors }) => anchors.some((anchor) => anchor.status === status)).length;
  const warnings = [
    {
      text: 'unknown detectionSource',
      count: entities.filter(({ detectionSource }) => detectionSource === 'unknown').length,
    },
    { text: 'approximate anchor', count: anchored('approximate') },
    { text: 'missing anchor', count: anchored('missing') },
  ].filter(({ count }) => count > 0);
  return {
    schemaVersion: 'minimal-1.0',
    ...(sourceId.trim() && { inputFileId: sourceId.trim() }),
    ...(fileName.trim() && { fileName: fileName.trim() }),
    detectorVersion: 'piimatch-adapter-1.0',
    entities,
    ...(warnings.length > 0 && { warnings: warnings.map(({ text, count }) => `${text}: ${count}`) }),
  };
}

function logFailure(error: unknown, fileName: string | undefined): void {
  logChannelFailure('detect-only 处理异常', error, fileName);
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  const docType = extname(fileName ?? '')
    .slice(1)
    .toLowerCase();
  const record = sanitizeNerRuntimeRecord({ code, message: message ?? error, docType });
  if (record) appendNerRuntimeLog('DetectOnly', 'detect-failed', undefined, record);
}

/** The log goes to support. A file is named after its parties, and a message quotes paths and text. */
export function logChannelFailure(event: string, error: unknown, fileName: string | undefined): void {
  const extension = /\.[a-z]{1,8}$/i.exec(fileName ?? '')?.[0] ?? 'unknown';
  const stack = error instanceof Error ? (error.stack ?? '').replace(error.message, '') : '';
  const frames = stack.split('\n').filter((line) => line.startsWith('    at '));
  appendCrashLog([`${event} (${extension}) code=${crashLogCode(error)}`, ...frames].join('\n'));
}

export function registerDetectionChannel(state: ServiceState, runs: DetectionRuns): void {
  handleLongTask('desensitization:detect-only', (page, request) =>
    detectOnly(state, page, request ?? {}, runs),
  );
}
