// Where the files of an export go. A folder batch also gets a list of what became of every file that was in it.
import type { TableExportRequest } from '#bridge/contract/excel.ts';
import type { DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import type { FolderManifestEntry } from '#bridge/contract/folders.ts';
import { pelno } from '#renderer/shell/back-end.ts';
import { type BatchItem, isSpreadsheet, sourcePathOf } from '#renderer/workbench/documents/batch-item.ts';
import type { FolderBatch } from '#renderer/workbench/documents/documents.ts';
import { codedError } from '#shared/errors.ts';
import { type ExportResult, openPointsOf } from '../result/export-result.ts';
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
import type { PartyFreeNames } from './party-free-names.ts';

/** With what the back end has to know of a place that an outside assistant reads from. */
export type OutputPlace = Pick<
  DesensitizationApplyRequest,
  'outputDir' | 'outputPath' | 'outputName' | 'replaceExisting' | '_nonInteractiveSave' | '_exportAsDocx'
> &
  Pick<TableExportRequest, 'recordReceipt'>;
export type Outcomes = Pick<ExportResult, 'items' | 'failedItems'>;

export interface OutputTarget {
  /** For the papers that are written beside the files. */
  names?: PartyFreeNames;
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

/** Only for a document that can't keep its own name. */
function renamedBy(names: PartyFreeNames, item: BatchItem): Pick<OutputPlace, 'outputName'> {
  const outputName = names.pathOf(sourcePathOf(item));
  return outputName === sourcePathOf(item) ? {} : { outputName };
}

/** Null, here and below, when the user cancels the dialog. */
export async function chooseSavePath(
  document: BatchItem,
  names: PartyFreeNames,
  suffix?: string,
): Promise<OutputTarget | null> {
  const outputName = names.pathOf(sourcePathOf(document));
  const defaultFileName = suffix ? appendOutputSuffix(outputName, suffix) : defaultMaskedFileName(outputName);
  const { filePath } = await pelno().desensitization.selectSavePath({ defaultFileName });
  if (!filePath) return null;
  return {
    names,
    placeOf: async (item, _suffix, extension) => ({
      outputDir: folderOf(filePath),
      ...renamedBy(names, item),
      // The user was asked about the file of this name, not about one that a copy beside it would replace.
      ...(extension
        ? { outputPath: withExtension(filePath, extension) }
        : { outputPath: filePath, replaceExisting: true }),
    }),
  };
}

/** The back end asks where a spreadsheet goes, once it knows that the file can be written. */
export const askedLater = (names: PartyFreeNames): OutputTarget => ({
  names,
  placeOf: async (item) => renamedBy(names, item),
});

/**
 * The versions of one document go into this folder, the documents of a batch into a subfolder of it. `asMarkdown`, for a
 * batch, are those that leave as Markdown, alone or beside their own format.
 */
export async function chooseOutputDir(
  names: PartyFreeNames,
  asMarkdown?: readonly BatchItem[],
): Promise<OutputTarget | null> {
  const { outputDir } = await pelno().desensitization.selectOutputDir();
  if (!outputDir) return null;
  const separator = outputDir.includes('/') ? '/' : '\\';
  const folder = outputDir.endsWith(separator) ? outputDir : outputDir + separator;
  const isMaskedFolder = splitOutputPath(folder.slice(0, -1)).name === MASKED_FOLDER;
  const maskedDir = isMaskedFolder ? outputDir : folder + MASKED_FOLDER;
  const freeNameOf = (item: BatchItem) => names.pathOf(sourcePathOf(item));
  const markdownNameOf = createMarkdownNamer((asMarkdown ?? []).map(freeNameOf), 'flat');
  const nameOf = createOutputFileNamer('flat');
  const inMaskedDir = (name: string) => `${isMaskedFolder ? folder : maskedDir + separator}${name}`;
  return {
    names,
    async placeOf(item, suffix, extension) {
      const place = { outputDir, ...renamedBy(names, item) };
      if (suffix) {
        const name = appendOutputSuffix(freeNameOf(item), suffix, extension);
        return { ...place, outputPath: asMarkdown ? inMaskedDir(name) : folder + name };
      }
      if (!extension) return place;
      // The channel for tables makes no subfolder by itself.
      if (isSpreadsheet(item)) return { ...place, outputDir: maskedDir };
      return { ...place, outputPath: inMaskedDir(nameOf(markdownNameOf(freeNameOf(item)))) };
    },
  };
}

export async function chooseFolderOutput(
  folder: FolderBatch,
  organization: FolderOrganization,
  names: PartyFreeNames,
  asMarkdown: readonly BatchItem[],
): Promise<OutputTarget | null> {
  const { desensitization } = pelno();
  const { scanSessionId } = folder;
  const sourceRootName = names.textOf(folder.sourceRootName);
  const created = await desensitization.createFolderOutput({
    sourceRootName,
    ...(scanSessionId && { scanSessionId }),
  });
  if ('canceled' in created) return null;
  if (!created.success) throw new Error(created.error || '无法创建文件夹批次输出目录');
  const { exportSessionId, outputRoot } = created;
  const freeNameOf = (item: BatchItem) => names.pathOf(sourcePathOf(item));
  const markdownNameOf = createMarkdownNamer(asMarkdown.map(freeNameOf), organization);
  const nameOf = createOutputFileNamer(organization);
  const outputNames = new Map<string, string>();

  function wantedNameOf(item: BatchItem, extension?: string): string {
    const sourcePath = freeNameOf(item);
    if (extension === 'md') return markdownNameOf(sourcePath);
    return extension ? withExtension(sourcePath, extension) : sourcePath;
  }

  return {
    names,
    root: outputRoot,
    async placeOf(item, suffix, extension) {
      const relativePath = nameOf(wantedNameOf(item, extension), suffix);
      const answer = await desensitization.resolveFolderOutputPath({ exportSessionId, relativePath });
      if (!answer.success)
        throw codedError('OUTPUT_DIRECTORY_UNAVAILABLE', answer.error, { targetFolder: outputRoot });
      outputNames.set(item.id, relativePath);
      return { outputDir: outputRoot, outputPath: answer.outputPath, ...renamedBy(names, item) };
    },
    async writeManifest(outcomes, all, selected) {
      const entries = [
        ...folder.skippedItems.map(skippedEntryOf),
        ...documentEntriesOf(outcomes, all, selected, outputNames),
      ].map((entry) => ({
        ...entry,
        sourceRelativePath: names.pathOf(entry.sourceRelativePath),
        ...(entry.reason && { reason: names.textOf(entry.reason) }),
      }));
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
      const points = openPointsOf(row);
      const reason = points.length > 0 ? `需人工核查：${points.join('；')}` : undefined;
      return { status: 'success', outputRelativePath, sensitiveCount, modeLabel, reason };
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
