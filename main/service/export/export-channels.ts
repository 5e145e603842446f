// The writers that others may stop with a check of their own, and the way of finished bytes into the output folder.
// Listeners hear of both.
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Failure } from '#bridge/contract/envelope.ts';
import type { SaveFileAnswer, SaveReportAnswer } from '#bridge/contract/export.ts';
import { checkExportPreflight, emitExportTelemetry } from '#main/base/export-hooks.ts';
import type {
  MarkdownExportRequest,
  MarkdownExportResult,
} from '#main/markdown/copy/records/export-request.ts';
import type { MarkdownExportWorkerClient } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import type { SecurePdfRenderOptions } from '#main/pdf/export/secure-pdf-renderer.ts';
import { app } from '#platform/app.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError, codeOf } from '#shared/errors.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { SheetNameMarks, TableOutputFormat, TableOutputResult } from '#shared/tables/workbook.ts';
import { answerFailure } from '../failures/failure-answer.ts';
import { toBuffer } from '../sources/source-registry.ts';
import type { TableHandle } from '../tables/table-handle.ts';
import type { TableTask } from '../tables/table-operations.ts';
import { writeFileWithFallbackName } from './output/output-file.ts';

export const MASKED_FOLDER = '已脱敏';
const PROOF_FOLDER = '证明';
const DEFAULT_OUTPUT_FOLDER = 'Tavrin输出';

export function defaultOutputDir(): string {
  return join(app.getPath('documents'), DEFAULT_OUTPUT_FOLDER);
}

/** The name often comes from a document that somebody sent, and must not lead out of the folder. */
function fileIn(folder: string, fileName: string): string {
  if (basename(fileName) !== fileName || /^\.{0,2}$/.test(fileName)) {
    throw new Error('文件名无效，请更换文件名后重新保存');
  }
  return join(folder, fileName);
}

const PREFLIGHT_BLOCKED = 'EXPORT_PREFLIGHT_BLOCKED';

/** Its text is the reason, which the user has to read as it is. */
export const isPreflightBlock = (error: unknown): boolean => codeOf(error) === PREFLIGHT_BLOCKED;

interface Outcome {
  success: boolean;
  issueCode?: string;
}

async function runWriter<Result>(
  channel: 'markdown' | 'pdf' | 'excel',
  request: unknown,
  write: () => Promise<Result>,
  outcomeOf: (result: Result) => Outcome = () => ({ success: true }),
): Promise<Result> {
  const { blocked, reason } = checkExportPreflight(channel, request);
  if (blocked) throw codedError(PREFLIGHT_BLOCKED, reason || '本次导出未通过可导出性预检');
  const startedAt = Date.now();
  const tell = (outcome: Outcome) =>
    emitExportTelemetry({
      channel,
      schemaVersion: 1,
      startedAt,
      durationMs: Date.now() - startedAt,
      ...outcome,
    });
  try {
    const result = await write();
    tell(outcomeOf(result));
    return result;
  } catch (error) {
    tell({ success: false });
    throw error;
  }
}

function deliver<Answer>(channel: 'pdf' | 'file', write: () => Promise<Answer>): Promise<Answer | Failure> {
  return answerFailure(async () => {
    const answer = await write();
    emitExportTelemetry({ channel, schemaVersion: 1, startedAt: Date.now(), durationMs: 0, success: true });
    return answer;
  });
}

export const exportChannels = {
  markdown(
    request: MarkdownExportRequest,
    worker: Pick<MarkdownExportWorkerClient, 'export'>,
  ): Promise<MarkdownExportResult> {
    return runWriter(
      'markdown',
      request,
      () => worker.export(request),
      ({ success, report }) => ({ success, ...(report.issueCode && { issueCode: report.issueCode }) }),
    );
  },

  pdf(request: {
    buffer: Uint8Array;
    matches: readonly PIIMatch[];
    options?: SecurePdfRenderOptions;
  }): Promise<Uint8Array> {
    return runWriter('pdf', request, async () => {
      // This file is loaded with the application, which starts without the renderer.
      const { renderSecure } = await import('#main/pdf/export/secure-pdf-renderer.ts');
      return renderSecure(request.buffer, request.matches, request.options);
    });
  },

  excel(request: {
    /** In memory or in its own thread. */
    pkg: Pick<TableHandle, 'book' | 'writeOutput'>;
    filePath: string;
    entities: TableEntity[];
    format: TableOutputFormat;
    consent: boolean;
    csvUtf8?: boolean;
    task?: TableTask;
    sheetNameMarks?: SheetNameMarks;
  }): Promise<TableOutputResult> {
    const { pkg, filePath, entities, format, consent, csvUtf8, task, sheetNameMarks } = request;
    return runWriter('excel', request, () =>
      pkg.writeOutput(filePath, entities, format, consent, csvUtf8 === true, task, sheetNameMarks),
    );
  },

  deliverPdfToDesensitized(request: {
    pdfBuffer: Uint8Array;
    fileName: string;
    outputDir?: string;
  }): Promise<{ success: true; path: string; outputDir: string } | Failure> {
    return deliver('pdf', async () => {
      const outputDir = request.outputDir || defaultOutputDir();
      const wanted = fileIn(join(outputDir, MASKED_FOLDER), request.fileName);
      await mkdir(join(outputDir, PROOF_FOLDER), { recursive: true });
      const { finalPath } = await writeFileWithFallbackName(wanted, request.pdfBuffer);
      return { success: true, path: finalPath, outputDir };
    });
  },

  deliverDesensitizedFile(request: {
    outputDir: string;
    fileName: string;
    content: string | Uint8Array;
    type?: string;
  }): Promise<SaveFileAnswer> {
    return deliver('file', async () => {
      const path = fileIn(join(request.outputDir, MASKED_FOLDER), request.fileName);
      const content = typeof request.content === 'string' ? request.content : toBuffer(request.content);
      const { finalPath } = await writeFileWithFallbackName(path, content);
      return { success: true, outputPath: finalPath };
    });
  },

  deliverReport(request: {
    outputDir: string;
    fileName: string;
    content: string;
  }): Promise<SaveReportAnswer> {
    return deliver('file', async () => {
      const path = fileIn(request.outputDir, request.fileName);
      const { finalPath } = await writeFileWithFallbackName(path, request.content);
      return { success: true, reportPath: finalPath };
    });
  },
};
