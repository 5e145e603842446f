// Puts finished bytes into the output folder.
import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Failure } from '#bridge/contract/envelope.ts';
import type { SaveFileAnswer, SaveReportAnswer } from '#bridge/contract/export.ts';
import { app } from '#platform/app.ts';
import { answerFailure } from '../failures/failure-answer.ts';
import { toBuffer } from '../sources/source-registry.ts';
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

export const exportChannels = {
  deliverPdfToDesensitized(request: {
    pdfBuffer: Uint8Array;
    fileName: string;
    outputDir?: string;
  }): Promise<{ success: true; path: string; outputDir: string } | Failure> {
    return answerFailure(async () => {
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
    return answerFailure(async () => {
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
    return answerFailure(async () => {
      const path = fileIn(request.outputDir, request.fileName);
      const { finalPath } = await writeFileWithFallbackName(path, request.content);
      return { success: true, reportPath: finalPath };
    });
  },
};
