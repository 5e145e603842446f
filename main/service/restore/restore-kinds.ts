// What differs between the restores of Word and of Markdown files. The frame around them is `restore-requests.ts`.
import { basename, extname } from 'node:path';
import type { RestoreFailure, RestoreProgress, RestoreResult } from '#bridge/contract/pseudonym.ts';
import { oneAtATime } from '#main/base/one-at-a-time.ts';
import { isPathFree } from '#main/base/path-exists.ts';
import { DocxFormatPreserver } from '#main/office/masking/script-bridge.ts';
import type { RestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import type { FileFilter } from '#platform/types.ts';
import { codedError, codeOf, messageOf } from '#shared/errors.ts';
import { describeFileFailure } from '../failures/file-failure.ts';
import { MARKDOWN_NOT_UTF8, MARKDOWN_TOO_LARGE, restoreMarkdownPseudonyms } from './markdown-restore.ts';
import { type OfficeRestoreRequest, restoreLegacyOfficePseudonyms } from './office-restore.ts';
import { firstNumberedPath } from './output-names.ts';
import { describeRestoreFailure } from './restore-failure.ts';

interface FileRestore {
  inputPath: string;
  outputPath: string;
  mappingData: RestoreMapping;
  onProgress(progress: RestoreProgress): void;
}

export interface RestoreKind {
  saveTitle: string;
  saveFilter(inputPath: string): FileFilter;
  /** By which the text of an old format is read. */
  legacyOffice?: Pick<OfficeRestoreRequest['legacyOfficeService'], 'importLegacyToDocx'>;
  /** Why nothing of this kind can be restored on this machine. */
  obstacle?(): Promise<RestoreFailure | undefined>;
  /** Replaces a file at the output path. */
  restore(file: FileRestore): Promise<RestoreResult>;
  /** Replaces no file, and its failure ends no batch. The progress is that of the whole batch. */
  restoreInBatch(file: FileRestore, index: number, total: number): Promise<RestoreResult>;
  batchDone: string;
  /** Follows the number of restored files where others failed. */
  batchSucceeded: string;
}

export const MARKDOWN_FILES: FileFilter = { name: 'Markdown 文档', extensions: ['md', 'markdown'] };

const DOCX_FILES: FileFilter = { name: 'Word 文档（.docx）', extensions: ['docx'] };
const LEGACY_OFFICE_FILES: Readonly<Record<string, FileFilter>> = {
  '.doc': { name: 'Word 97-2003 文档', extensions: ['doc'] },
  '.wps': { name: 'WPS 文档', extensions: ['wps'] },
};

const NO_PERMISSION = '无法写入输出文件夹，请检查权限或选择其他位置。';
const MARKDOWN_FAILURES: Readonly<Record<string, string>> = {
  ENOENT: '无法读取输入文档或输出目录已不存在，请核对文件位置。',
  EACCES: NO_PERMISSION,
  EPERM: NO_PERMISSION,
};

const percentBefore = (index: number, total: number): number => Math.round((index / total) * 100);

/**
 * A document of an old format is converted to know by its text which one came back. What then restores it takes the same
 * conversion, which costs seconds.
 */
function convertingOnce(service: OfficeRestoreRequest['legacyOfficeService']) {
  type Import = typeof service.importLegacyToDocx;
  let known: { source: Uint8Array; imported: Awaited<ReturnType<Import>> } | undefined;
  const read: Import = async (source, ...request) => {
    const imported = await service.importLegacyToDocx(source, ...request);
    known = { source, imported };
    return imported;
  };
  const take: Import = async (source, ...request) => {
    const earlier = known;
    known = undefined;
    const isSame = earlier !== undefined && Buffer.compare(earlier.source, source) === 0;
    return isSame ? earlier.imported : service.importLegacyToDocx(source, ...request);
  };
  return { read, take };
}

export function wordRestore(legacyOfficeService: OfficeRestoreRequest['legacyOfficeService']): RestoreKind {
  const preserver = new DocxFormatPreserver();
  const { read, take } = convertingOnce(legacyOfficeService);
  const restoring: typeof legacyOfficeService = {
    importLegacyToDocx: take,
    exportDocxToLegacy: (...request) => legacyOfficeService.exportDocxToLegacy(...request),
  };
  // A free name is taken only when its file is whole, so two batches at once would choose the same one.
  const inTurn = oneAtATime();

  async function restore(file: FileRestore): Promise<RestoreResult> {
    const result = await restoreLegacyOfficePseudonyms({
      ...file,
      preserver,
      legacyOfficeService: restoring,
    }).catch(
      (error): RestoreFailure => ({ success: false, error: messageOf(error), error_type: codeOf(error) }),
    );
    if (result.success) return result;
    return { ...result, error: describeRestoreFailure(result, file.inputPath, file.outputPath) };
  }

  return {
    saveTitle: '保存假名回填后的文档',
    saveFilter: (inputPath) => LEGACY_OFFICE_FILES[extname(inputPath).toLowerCase()] ?? DOCX_FILES,
    legacyOffice: { importLegacyToDocx: read },
    async obstacle() {
      const { available, kind } = await preserver.checkDependency();
      if (available) return undefined;
      return {
        success: false,
        error: '文档处理组件不可用，请重新安装应用或联系技术支持。',
        error_type: kind,
      };
    },
    restore,
    restoreInBatch: (file, index, total) =>
      inTurn(async () => {
        const name = basename(file.inputPath);
        const outputPath = await firstNumberedPath(file.outputPath, (path) =>
          isPathFree(path).catch(() => false),
        );
        if (!outputPath) return { success: false, error: `${name} 无法分配回填输出文件名` };
        const onProgress = ({ percent, message }: RestoreProgress) =>
          file.onProgress({
            percent: Math.min(99, percentBefore(index, total) + Math.round((percent / total) * 0.9)),
            message: `${name}：${message || '正在回填…'}`,
          });
        return restore({ ...file, outputPath, onProgress });
      }),
    batchDone: '回填文件已生成',
    batchSucceeded: '份回填成功',
  };
}

export const MARKDOWN_RESTORE: RestoreKind = {
  saveTitle: '保存假名回填后的 Markdown 文档',
  saveFilter: () => MARKDOWN_FILES,
  async restore({ inputPath, outputPath, mappingData, onProgress }) {
    onProgress({ percent: 10, message: '正在读取 Markdown 文档...' });
    const result = await restoreMarkdownPseudonyms(inputPath, outputPath, mappingData).catch((cause) => {
      // The page shows the message, and the system's own is in English.
      const text = describeFileFailure(cause);
      throw text ? codedError(cause.code, text, { cause }) : cause;
    });
    onProgress({ percent: 100, message: 'Markdown 回填文件已生成' });
    return result;
  },
  async restoreInBatch({ inputPath, outputPath, mappingData, onProgress }, index, total) {
    onProgress({ percent: percentBefore(index, total), message: `正在回填 ${basename(inputPath)}...` });
    try {
      return await restoreMarkdownPseudonyms(inputPath, outputPath, mappingData, true);
    } catch (error) {
      const code = codeOf(error) ?? '';
      const isExplained = code === MARKDOWN_NOT_UTF8 || code === MARKDOWN_TOO_LARGE;
      const text = isExplained ? messageOf(error) : MARKDOWN_FAILURES[code];
      return { success: false, error: text ?? '该文档回填未完成，请核对输入文档和输出位置后再试。' };
    }
  },
  batchDone: 'Markdown 回填文件已生成',
  batchSucceeded: '份已回填',
};
