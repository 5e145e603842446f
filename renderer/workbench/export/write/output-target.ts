// Where the files of an export go. A folder batch also gets a list of what became of every file that was in it.
import type { TableExportRequest } from '#bridge/contract/excel.ts';
import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import type { FolderManifestEntry } from '#bridge/contract/folders.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { type BatchItem, isSpreadsheet } from '#renderer/workbench/documents/batch-item.ts';
import type { FolderBatch } from '#renderer/workbench/documents/documents.ts';
import { codedError } from '#shared/errors.ts';
import type { ExportResult } from '../result/export-result.ts';
import {
  appendOutputSuffix,
  createMarkdownNamer,
  createOutputFileNamer,
  defaultMaskedFileName,
  type FolderOrganization,
  folderOf,
  splitOutputPath,
  withExtension,
} from './output-names.ts';

/** With what the back end has to know of a place that an outside assistant reads from. */
export type OutputPlace = Pick<
  DesensitizationApplyRequest,
  'outputDir' | 'outputPath' | '_nonInteractiveSave' | '_exportAsDocx'
> &
  Pick<TableExportRequest, 'recordReceipt'>;
export type Outcomes = Pick<ExportResult, 'items' | 'failedItems'>;

export interface OutputTarget {
  /** The folder that the user is shown afterwards; without it, that of the last file. */
  root?: string;
  /** `extension`, without its dot, is given for what may leave in another format than its own. */
  placeOf(item: BatchItem, suffix?: string, extension?: string): Promise<OutputPlace>;
  writeManifest?(
    outcomes: Outcomes,
    all: readonly BatchItem[],
    selected: readonly BatchItem[],
  ): Promise<boolean>;
}

const MASKED_FOLDER = '已脱敏';

const sourcePathOf = ({ file }: BatchItem) => file.relativePath || file.name;

/** Null, here and below, when the user cancels the dialog. */
export async function chooseSavePath(fileName: string): Promise<OutputTarget | null> {
  const { filePath } = await pelno().desensitization.selectSavePath({
    defaultFileName: defaultMaskedFileName(fileName),
  });
  if (!filePath) return null;
  return {
    placeOf: async (_item, _suffix, extension) => ({
      outputDir: folderOf(filePath),
      outputPath: extension ? withExtension(filePath, extension) : filePath,
    }),
  };
}

/** The back end asks where a spreadsheet goes, once it knows that the file can be written. */
export const ASKED_LATER: OutputTarget = { placeOf: async () => ({}) };

/**
 * The back end names the files, in a subfolder of this one, unless they are versions of one document, or copies.
 * `asMarkdown` are the documents that leave as Markdown, alone or beside their own format.
 */
export async function chooseOutputDir(asMarkdown: readonly BatchItem[] = []): Promise<OutputTarget | null> {
  const { outputDir } = await pelno().desensitization.selectOutputDir();
  if (!outputDir) return null;
  const separator = outputDir.includes('/') ? '/' : '\\';
  const folder = outputDir.endsWith(separator) ? outputDir : outputDir + separator;
  const isMaskedFolder = splitOutputPath(folder.slice(0, -1)).name === MASKED_FOLDER;
  const maskedDir = isMaskedFolder ? outputDir : folder + MASKED_FOLDER;
  const markdownNameOf = createMarkdownNamer(asMarkdown.map(sourcePathOf), 'flat');
  const nameOf = createOutputFileNamer('flat');
  return {
    async placeOf(item, suffix, extension) {
      if (suffix)
        return { outputDir, outputPath: folder + appendOutputSuffix(item.file.name, suffix, extension) };
      if (!extension) return { outputDir };
      // The channel for tables makes no subfolder by itself.
      if (isSpreadsheet(item)) return { outputDir: maskedDir };
      const name = nameOf(markdownNameOf(sourcePathOf(item)));
      return { outputDir, outputPath: `${isMaskedFolder ? folder : maskedDir + separator}${name}` };
    },
  };
}

export async function chooseFolderOutput(
  folder: FolderBatch,
  organization: FolderOrganization,
  asMarkdown: readonly BatchItem[],
): Promise<OutputTarget | null> {
  const { desensitization } = pelno();
  const { scanSessionId, sourceRootName } = folder;
  const created = await desensitization.createFolderOutput({
    sourceRootName,
    ...(scanSessionId && { scanSessionId }),
  });
  if ('canceled' in created) return null;
  if (!created.success) throw new Error(created.error || '无法创建文件夹批次输出目录');
  const { exportSessionId, outputRoot } = created;
  const markdownNameOf = createMarkdownNamer(asMarkdown.map(sourcePathOf), organization);
  const nameOf = createOutputFileNamer(organization);
  const outputNames = new Map<string, string>();

  function wantedNameOf(item: BatchItem, extension?: string): string {
    const sourcePath = sourcePathOf(item);
    if (extension === 'md') return markdownNameOf(sourcePath);
    return extension ? withExtension(sourcePath, extension) : sourcePath;
  }

  return {
    root: outputRoot,
    async placeOf(item, _suffix, extension) {
      const relativePath = nameOf(wantedNameOf(item, extension));
      const answer = await desensitization.resolveFolderOutputPath({ exportSessionId, relativePath });
      if (!answer.success) throw codedError('OUTPUT_DIRECTORY_UNAVAILABLE', answer.error);
      outputNames.set(item.id, relativePath);
      return { outputDir: outputRoot, outputPath: answer.outputPath };
    },
    async writeManifest(outcomes, all, selected) {
      const entries = [
        ...folder.skippedItems.map(skippedEntryOf),
        ...documentEntriesOf(outcomes, all, selected, outputNames),
      ];
      const answer = await desensitization
        .writeFolderManifest({ exportSessionId, batchName: sourceRootName, entries })
        .catch(() => null);
      return answer?.success === true;
    },
  };
}

function skippedEntryOf(skipped: FolderBatch['skippedItems'][number]): FolderManifestEntry {
  const { relativePath, extension, reasonCode, reasonText } = skipped;
  return {
    sourceRelativePath: relativePath,
    extension,
    entryType: reasonCode === 'empty_directory' ? 'empty_directory' : 'file',
    status: 'skipped',
    reasonCode,
    reason: reasonText,
  };
}

function documentEntriesOf(
  { items, failedItems }: Outcomes,
  all: readonly BatchItem[],
  selected: readonly BatchItem[],
  outputNames: ReadonlyMap<string, string>,
): FolderManifestEntry[] {
  const written = new Map(items.map((row) => [row.id, row]));
  const failed = new Map(failedItems.map((row) => [row.id, row]));
  const chosen = new Set(selected);

  function fateOf(item: BatchItem): Partial<FolderManifestEntry> {
    const row = written.get(item.id);
    if (row) {
      const { sensitiveCount, modeLabel } = row;
      // The back end numbers a name that is taken.
      const wanted = outputNames.get(item.id) ?? '';
      const outputRelativePath = splitOutputPath(wanted).directory + splitOutputPath(row.outputPath).name;
      return { status: 'success', outputRelativePath, sensitiveCount, modeLabel };
    }
    const failure = failed.get(item.id);
    if (failure) return { status: 'failed', reasonCode: failure.code, reason: failure.reason };
    if (chosen.has(item))
      return { status: 'canceled', reasonCode: 'user_canceled', reason: '用户取消，未完成导出' };
    const skipped = { status: 'skipped', entryType: 'file' } as const;
    return item.detectStatus === 'error'
      ? { ...skipped, reasonCode: 'recognition_failed', reason: item.detectError || '识别失败' }
      : { ...skipped, reasonCode: 'not_in_export_plan', reason: '本次未选择或识别尚未完成' };
  }

  return all.map((item) => ({
    sourceRelativePath: sourcePathOf(item),
    extension: item.file.type,
    ...fateOf(item),
  }));
}
