// The one way in which files leave: each call asks whoever may object and tells whoever counts, then the writer of
// the kind makes the file, or finished bytes go into the output folder.
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Failure } from '#bridge/contract/envelope.ts';
import type { SaveFileAnswer, SaveReportAnswer } from '#bridge/contract/export.ts';
import { replaceFileAtomically } from '#main/base/atomic-file.ts';
import { checkExportPreflight, emitExportTelemetry } from '#main/base/export-hooks.ts';
import { app } from '#platform/app.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { codedError } from '../coded-error.ts';
import { answerFailure } from '../failures/failure-answer.ts';
import { toBuffer } from '../sources/source-registry.ts';
import {
  exportService,
  type MarkdownExportRequest,
  type MarkdownExportResult,
  type SecurePdfOptions,
  type TableOutput,
} from './export-services.ts';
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
  if (blocked) throw codedError('EXPORT_PREFLIGHT_BLOCKED', reason || '本次导出未通过可导出性预检');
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
    emitExportTelemetry({
      channel,
      schemaVersion: 1,
      startedAt: Date.now(),
      durationMs: 0,
      success: true,
    });
    return answer;
  });
}

export const exportChannels = {
  markdown(request: MarkdownExportRequest): Promise<MarkdownExportResult> {
    return runWriter(
      'markdown',
      request,
      () => exportService('markdown').export(request),
      ({ success, report }) => ({
        success: success !== false,
        ...(report?.issueCode && { issueCode: report.issueCode }),
      }),
    );
  },

  pdf(request: {
    buffer: Uint8Array;
    matches: readonly PIIMatch[];
    options?: SecurePdfOptions;
  }): Promise<Uint8Array> {
    const { buffer, matches, options = {} } = request;
    return runWriter('pdf', request, () => exportService('pdf').renderSecure(buffer, matches, options));
  },

  excel(request: TableOutput): Promise<void> {
    return runWriter('excel', request, () =>
      exportService('tables').writeTableOutput({ ...request, csvUtf8: request.csvUtf8 === true }),
    );
  },

  deliverPdfToDesensitized(request: {
    pdfBuffer: Uint8Array;
    fileName: string;
    outputDir?: string;
  }): Promise<{ success: true; path: string; outputDir: string } | Failure> {
    return deliver('pdf', async () => {
      const outputDir = request.outputDir || defaultOutputDir();
      const path = fileIn(join(outputDir, MASKED_FOLDER), request.fileName);
      await mkdir(join(outputDir, MASKED_FOLDER), { recursive: true });
      await mkdir(join(outputDir, PROOF_FOLDER), { recursive: true });
      await replaceFileAtomically(path, request.pdfBuffer);
      return { success: true, path, outputDir };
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
