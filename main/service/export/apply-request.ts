// Turns one reviewed document into its masked file. This is the frame that all kinds of documents share: what is
// checked before, where the file goes, and that the page gets its answer whatever happens.

import { rm } from 'node:fs/promises';
import { basename, dirname, extname, join, parse, resolve } from 'node:path';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type {
  ApplyAnswer,
  ApplyFailure,
  ApplyResult,
  ApplySuccess,
  ApprovedConflict,
  DesensitizationApplyRequest,
} from '#bridge/contract/export.ts';
import { removeAbandonedFiles } from '#main/base/atomic-file.ts';
import { handle, sendToPage } from '#main/base/channels.ts';
import { resolveLegacyOfficeExtension } from '#main/office/legacy/legacy-extension.ts';
import { app } from '#platform/app.ts';
import type { AppPage } from '#platform/types.ts';
import { createAbortError, throwIfAborted } from '#shared/abort-error.ts';
import { countUnmasked } from '#shared/docx/unmasked.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import { normalizeExportErrorCode } from '#shared/export-gate/error-codes.ts';
import { installUnifiedExportGate } from '#shared/export-gate/export-gate.ts';
import { maskableKindOf } from '#shared/file-kinds.ts';
import { fittingName } from '#shared/fitting-name.ts';
import { normalizePageNumberList } from '#shared/geometry/mask-geometry.ts';
import { withAllUnits } from '#shared/pdf/packed-units.ts';
import { isObject } from '#shared/unknown-values.ts';
import { logChannelFailure } from '../detection/detect-request.ts';
import { failureText } from '../failures/failure-answer.ts';
import { inTargetFolder } from '../failures/file-failure.ts';
import { addCleanupPath, resolveRequestId, type ServiceState } from '../service-state.ts';
import { type LegacyOfficeSource, readSourceForTask } from '../sources/source-channels.ts';
import { ocrPagesKey } from '../sources/source-ocr-pages.ts';
import { handleLongTask } from '../tasks/long-tasks.ts';
import { isCancellationError } from '../tasks/task-cancellation.ts';
import { applyResultOf, runOnce } from './apply-receipts.ts';
import { summarizeAmounts, summarizeExemptions } from './apply-result.ts';
import { MASKED_FOLDER } from './export-channels.ts';
import type { ExportEnd } from './export-logs.ts';
import type { ExportRoads } from './export-roads.ts';
import { applyFailureCode } from './failure-code.ts';
import { readMarkdownExportStats } from './markdown-export-stats.ts';
import { assertFolderStays } from './output/output-file.ts';
import { outputReceipts } from './output/output-receipts.ts';
import {
  assertReviewedPseudonymPlan,
  exportModeUsesPseudonyms,
  requestsPseudonyms,
} from './pseudonym-plan.ts';
import type {
  ApplyTask,
  ExportFailure,
  ExportKind,
  ExportWriter,
  PreparedOutput,
  WrittenOutput,
} from './writers/task.ts';

const HEARTBEAT_MS = 5000;
const DEBUG_FIELDS = ['debug', 'DEBUG_MASK', '__IS_DEBUG_MODE__', 'enableDebug'];
const MASKED_SUFFIX = '_已脱敏';

/** Simplified Markdown that may still be handed on. */
const MARKDOWN_WARNING_CODES: readonly unknown[] = ['MD-W101', 'MD-W102', 'MD-W103'];
/** What a handed-on Markdown file must not have wrong. */
const MARKDOWN_FORMAT_FAULTS = ['content', 'page', 'duplicate-page', 'conflict-combined'];

export function registerApplyChannels(state: ServiceState, roads: ExportRoads): void {
  installUnifiedExportGate();
  handleLongTask('desensitization:apply', (page, request) => applyDocument(page, request, state, roads));
  handle('desensitization:get-apply-result', (page, request) =>
    applyResultOf(request?.requestId, page, state),
  );
  handle('desensitization:get-markdown-export-stats', readMarkdownExportStats);
}

export function applyDocument(
  page: AppPage,
  request: DesensitizationApplyRequest,
  state: ServiceState,
  roads: ExportRoads,
): Promise<ApplyAnswer> {
  const requestId = resolveRequestId(request?.requestId, 'apply_');
  return runOnce(requestId, page, state, () =>
    new ApplyRun(requestId, page, { ...request }, state, roads).run(),
  );
}

/** One export, from the page's request to its answer. */
class ApplyRun {
  readonly #requestId: string;
  readonly #page: AppPage;
  readonly #request: DesensitizationApplyRequest;
  readonly #state: ServiceState;
  readonly #roads: ExportRoads;
  readonly #controller = new AbortController();
  readonly #startedAt = Date.now();
  readonly #log: ApplyTask['log'] = {};
  readonly #replacedFiles: ApplyTask['replacedFiles'] = new Set();
  readonly #savedTables: ApplyTask['savedTables'] = [];
  #writer: ExportWriter | undefined;
  #sequence = 0;
  #stage = 'init';

  constructor(
    requestId: string,
    page: AppPage,
    request: DesensitizationApplyRequest,
    state: ServiceState,
    roads: ExportRoads,
  ) {
    this.#requestId = requestId;
    this.#page = page;
    if (app.isPackaged) for (const field of DEBUG_FIELDS) Reflect.deleteProperty(request, field);
    this.#request = request;
    this.#state = state;
    this.#roads = roads;
  }

  async run(): Promise<ApplyAnswer> {
    const { signal } = this.#controller;
    const cleanupPaths = new Set<string>();
    this.#state.requests.set(this.#requestId, {
      kind: 'apply',
      controller: this.#controller,
      sender: this.#page,
      fileName: this.#request.fileName,
      cleanupPaths,
    });
    const heartbeat = setInterval(() => this.#send({ type: 'heartbeat', stage: this.#stage }), HEARTBEAT_MS);
    try {
      const answer = await this.#apply();
      // From here on the file belongs to the user: a cancellation that comes now is too late.
      throwIfAborted(signal);
      await this.#settleTables(true);
      return answer;
    } catch (error) {
      const failure = this.#answerFailure(error);
      const leftPaths = [...this.#replacedFiles, ...(await removeAll(cleanupPaths))];
      // The user may still save the draft, and it has the pseudonyms too.
      await this.#settleTables(leftPaths.length > 0 || !!failure.markdownDraft);
      return { ...failure, ...(leftPaths.length > 0 && { leftPaths }) };
    } finally {
      clearInterval(heartbeat);
      this.#state.requests.delete(this.#requestId);
    }
  }

  async #apply(): Promise<ApplySuccess> {
    const request = this.#request;
    const task = await this.#openTask();
    const kind = exportKindOf(task);
    if (!kind) {
      throw codedError(
        'FORMAT_UNSUPPORTED',
        '不支持导出该文件格式；请选择 Word/WPS 文档、PDF、图片或 Markdown',
      );
    }
    const writer = (await this.#roads.writers())[kind];
    this.#writer = writer;
    await this.#checkRequest();
    const plannedPath = plannedPathOf(task, writer);
    const folder = request.outputPath?.trim() ? dirname(request.outputPath) : request.outputDir;
    await assertFolderStays(request.existingFolder);
    await inTargetFolder(folder, () => writer.check(task, plannedPath));
    request.deletedPageNumbers = normalizePageNumberList(request.deletedPageNumbers);
    request.approvedConflicts = normalizeConflicts(request.approvedConflicts);

    const prepared = await writer.prepare(task);
    if ('failure' in prepared) throw codedError('DOCUMENT_NOT_MASKED', prepared.failure);
    throwIfAborted(task.signal);
    await assertFolderStays(request.existingFolder);
    const written = await inTargetFolder(folder, async () => {
      await removeAbandonedFiles(dirname(plannedPath));
      return prepared.write(plannedPath);
    });
    const { outputPath } = written;
    const result = buildResult(task, prepared, written);
    const unmasked = countUnmasked(result);
    if (unmasked > 0) this.#state.unmaskedByOutput.set(resolve(outputPath), unmasked);
    else this.#state.unmaskedByOutput.delete(resolve(outputPath));
    if (unmasked === 0 && isAcceptedOutput(result)) {
      await outputReceipts.recordFile(outputPath, task.sourcePath);
    }
    throwIfAborted(task.signal);
    this.#logEnd({ status: 'written', result, markdownReport: result.markdownReport });
    const pseudonymMappingPath = prepared.pseudonymTable?.filePath;
    return { success: true, result, outputPath, ...(pseudonymMappingPath && { pseudonymMappingPath }) };
  }

  async #checkRequest(): Promise<void> {
    const request = this.#request;
    // Without its matches the document would leave as it is.
    if (!Array.isArray(request.matches)) {
      throw codedError('REVIEW_CHANGED', '缺少审查结果，请返回审查后重新导出');
    }
    const plan = request.reviewedPseudonymPlan;
    if (requestsPseudonyms(request) && !plan) {
      throw codedError('PSEUDONYM_PREVIEW_REQUIRED', '请先生成并核对假名预览，再导出当前审查结果');
    }
    if (plan) {
      const isStrict = exportModeUsesPseudonyms(request.pseudonymExportMode, false);
      assertReviewedPseudonymPlan(plan, request.matches, isStrict);
      request.enablePseudonymization = false;
    }
    if (requestsPseudonyms(request)) await this.#roads.pseudonymTables.requirePassword();
    if (request.exportMapping || request.mappingOutputPath) {
      throw codedError(
        'PLAINTEXT_PSEUDONYM_EXPORT_DISABLED',
        '明文假名表导出已停用；假名表只保存为受保护的 .zir',
      );
    }
    const { pageRotations } = request;
    if (!isObject(pageRotations)) delete request.pageRotations;
  }

  async #openTask(): Promise<ApplyTask> {
    const request = this.#request;
    const state = this.#state;
    const source = await readSourceForTask(request, state);
    const { signal } = this.#controller;
    throwIfAborted(signal);
    const { sourceRefId, fileName } = source;
    const { reviewCanonicalDocument: reviewed } = request;
    const origin = state.legacyOfficeBySource.get(sourceRefId);
    const record = state.registry.get(sourceRefId);
    return {
      request,
      page: this.#page,
      signal,
      fileName,
      source,
      sourcePath: source.filePath ?? origin?.originalSourcePath ?? state.unlockedSourcePaths.get(sourceRefId),
      legacyOffice: origin ?? record?.legacyOffice ?? legacyOfficeOf(fileName),
      canonicalDocument: reviewed
        ? withAllUnits(reviewed)
        : state.canonicalDocumentsBySource.get(sourceRefId),
      ocrPages: state.ocr?.pages.get(ocrPagesKey(sourceRefId)),
      docxPictures: record?.docxPictures,
      capabilities: state.capabilities,
      pseudonymTables: this.#roads.pseudonymTables,
      replacedFiles: this.#replacedFiles,
      savedTables: this.#savedTables,
      log: this.#log,
      report: (progress) => this.#report(progress),
      addCleanupPath: (path) => addCleanupPath(state.requests, this.#requestId, path),
    };
  }

  /** A copy can't do without its pseudonym table, and a table without a copy would mislead whoever restores. */
  async #settleTables(hasCopy: boolean): Promise<void> {
    const { pseudonymTables } = this.#roads;
    const { pseudonymTableScope, pseudonymTableName } = this.#request;
    if (!hasCopy)
      for (const table of this.#savedTables) await pseudonymTables.withdraw(table).catch(() => undefined);
    else if (pseudonymTableScope === 'project') pseudonymTables.noteCopy(pseudonymTableName);
  }

  // Progress

  #report(progress: DesensitizationProgressEvent): void {
    if (progress.stage) this.#stage = progress.stage;
    this.#send(progress);
  }

  #send(progress: DesensitizationProgressEvent): void {
    this.#sequence += 1;
    try {
      sendToPage(this.#page, 'desensitization:progress', {
        ...progress,
        requestId: this.#requestId,
        sequence: this.#sequence,
        heartbeatAt: Date.now(),
      });
    } catch {
      // The export goes on; the page asks for its result.
    }
  }

  #logEnd(end: Pick<ExportEnd, 'status' | 'reasonCode' | 'result' | 'markdownReport'>): void {
    const durationMs = Date.now() - this.#startedAt;
    this.#writer?.log({ ...end, notes: this.#log, stage: this.#stage, durationMs });
  }

  #answerFailure(error: unknown): ApplyFailure {
    const isCancelled = isCancellationError(error) || this.#controller.signal.aborted;
    const failure = (error ?? {}) as ExportFailure;
    const { targetFolder, markdownDraft } = failure;
    const markdownReport = this.#writer?.failureReport(failure);
    const status = isCancelled ? 'cancelled' : 'failed';
    this.#logEnd({ status, reasonCode: applyFailureCode(error), markdownReport });
    if (isCancelled) return { success: false, canceled: true, error: createAbortError().message };
    logChannelFailure('apply 处理异常', error, this.#request.fileName);
    return {
      success: false,
      error: markdownReport?.message || failureText(error),
      ...normalizeExportErrorCode(codeOf(error)),
      ...(targetFolder && { targetFolder }),
      ...(markdownReport && { markdownReport }),
      markdownReviewTargets: failure.markdownReviewTargets ?? [],
      ...(markdownDraft !== undefined && { markdownDraft }),
      markdownDraftIssueCodes: failure.markdownDraftIssueCodes ?? [],
    };
  }
}

function exportKindOf({ request, fileName, legacyOffice }: ApplyTask): ExportKind | undefined {
  const kind = maskableKindOf(fileName);
  if (!kind || kind === 'markdown') return kind;
  if (request._exportAsMarkdown === true) return `${kind}-as-markdown`;
  if (kind === 'pdf' && request._exportAsDocx === true) return 'pdf-as-docx';
  return kind === 'docx' && legacyOffice && !request._exportAsDocx ? 'legacy-office' : kind;
}

function legacyOfficeOf(fileName: string): LegacyOfficeSource | undefined {
  const extension = resolveLegacyOfficeExtension(fileName);
  return extension && { extension, normalizationVersion: 3 };
}

function normalizeConflicts(conflicts: unknown): ApprovedConflict[] {
  if (!Array.isArray(conflicts)) return [];
  return conflicts.flatMap((conflict: Partial<ApprovedConflict> | null) => {
    const given = Array.isArray(conflict?.operationIds) ? conflict.operationIds : [];
    const operationIds = given.map((id) => String(id ?? '').trim());
    const [first, second] = operationIds;
    if (!conflict || operationIds.length !== 2 || !first || !second || first === second) return [];
    const { key, pageNumber, relation } = conflict;
    return [
      {
        key: key || operationIds.join('::'),
        operationIds,
        ...(pageNumber! > 0 && { pageNumber }),
        ...((relation === 'contain' || relation === 'overlap') && { relation }),
      },
    ];
  });
}

function plannedPathOf({ request, fileName }: ApplyTask, { extension }: ExportWriter): string {
  const { outputPath, outputDir, outputName } = request;
  if (outputPath?.trim()) return outputPath;
  if (!outputDir?.trim()) {
    throw codedError('OUTPUT_DIRECTORY_UNAVAILABLE', '缺少保存位置，请选择保存文件夹后重新导出');
  }
  const folder = basename(outputDir) === MASKED_FOLDER ? outputDir : join(outputDir, MASKED_FOLDER);
  const { name } = parse(outputName || fileName);
  return join(folder, fittingName(name, MASKED_SUFFIX + (extension ?? extname(fileName).toLowerCase())));
}

function buildResult(
  { request, sourcePath, replacedFiles }: ApplyTask,
  prepared: Exclude<PreparedOutput, { failure: string }>,
  written: WrittenOutput,
): ApplyResult {
  const matches = written.matches ?? prepared.matches;
  const known = request.matches;
  const isKnown = matches?.length === known.length && matches.every((match, at) => match === known[at]);
  const { pseudonymTable } = prepared;
  const amountTierPolicy = summarizeAmounts(matches ?? [], request.amountTierDisplay);
  const orgExemption = summarizeExemptions(request.orgExemptionLedger);
  const path = resolve(written.outputPath);
  const isSource = sourcePath !== undefined && path.toLowerCase() === resolve(sourcePath).toLowerCase();
  return {
    ...(amountTierPolicy && { amountTierPolicy }),
    ...(orgExemption && { orgExemption }),
    textLayerNotDeleted: false,
    _formatPreserved: false,
    _formatPreserveError: null,
    _formatPreserveErrorType: null,
    ...(matches && !isKnown && { matches }),
    ...(pseudonymTable && {
      pseudonymMapping: {
        tableName: pseudonymTable.tableName,
        mappingCount: pseudonymTable.mappingCount,
      },
    }),
    ...written.result,
    ...((isSource || replacedFiles.has(path)) && { preserveOnCancel: true }),
  };
}

/** Whether the file may be handed on to others as the masked form of its source. */
function isAcceptedOutput({ markdownSourceWriteReport, markdownReport }: ApplyResult): boolean {
  if (!markdownReport || markdownSourceWriteReport?.passed) return true;
  if (markdownReport.status === 'success') return true;
  const { contentCoverage = 0, issues = [] } = markdownReport.format ?? {};
  return (
    markdownReport.status === 'degraded' &&
    MARKDOWN_WARNING_CODES.includes(markdownReport.issueCode) &&
    contentCoverage >= 1 &&
    !issues.some((issue) => MARKDOWN_FORMAT_FAULTS.includes(issue))
  );
}

/** Answers those that may still be somewhere: open in another program, moved meanwhile, or on a drive that has gone. */
async function removeAll(paths: ReadonlySet<string>): Promise<string[]> {
  const left: string[] = [];
  for (const path of paths) await rm(path).catch(() => left.push(path));
  return left;
}
