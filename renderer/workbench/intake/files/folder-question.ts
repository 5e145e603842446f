// What the user is told of a scanned folder before anything of it is imported.
import type { FolderScanSummary, SkippedEntry } from '#bridge/contract/folders.ts';
import type { ConfirmDetail, ConfirmRequest } from '#renderer/shell/confirm-store.ts';
import { reviewableKindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { formatSize, KIND_LABELS, kindCounts } from './supported-formats.ts';

export type ImportableFolder = Pick<FolderScanSummary, 'sourceRootName' | 'files' | 'skipped'>;

/** The scan also collects kinds of document that have no review yet; they count as skipped. */
export function importablePart({ sourceRootName, files, skipped }: ImportableFolder): ImportableFolder {
  const refused = files
    .filter(({ name }) => !reviewableKindOf(name))
    .map(
      ({ relativePath, ext }): SkippedEntry => ({
        relativePath,
        extension: ext,
        reasonCode: 'unsupported_format',
        reasonText: '格式暂不支持',
      }),
    );
  return {
    sourceRootName: sourceRootName || '文件夹',
    files: files.filter(({ name }) => reviewableKindOf(name)),
    skipped: [...refused, ...skipped],
  };
}

/** By name, however many: the processing list that leaves with the results only counts them. */
function skippedDetails(
  others: readonly SkippedEntry[],
  emptyFolders: readonly SkippedEntry[],
): ConfirmDetail[] {
  const details: ConfirmDetail[] = [];
  if (others.length > 0) {
    const lines = others.map((entry) => `${entry.relativePath}（${entry.reasonText}）`);
    details.push({ label: `无法导入（${others.length}）`, kind: 'danger', value: lines.join('\n') });
  }
  if (emptyFolders.length > 0) {
    const names = emptyFolders.map(({ relativePath }) => relativePath || '空文件夹');
    details.push({
      label: `空文件夹（${emptyFolders.length}）`,
      value: `${names.join('、')}（不会导入，也不会在导出结果中创建）`,
    });
  }
  return details;
}

const leavingDetail = (names: readonly string[]): ConfirmDetail => ({
  label: `移出列表（${names.length}）`,
  kind: 'danger',
  value: names.join('、'),
});

/** `leaving`: the names of the documents whose place the folder takes. */
export function folderQuestion(
  { sourceRootName, files, skipped }: ImportableFolder,
  leaving: readonly string[],
): ConfirmRequest {
  const emptyFolders = skipped.filter(({ reasonCode }) => reasonCode === 'empty_directory');
  const others = skipped.filter(({ reasonCode }) => reasonCode !== 'empty_directory');
  const details = skippedDetails(others, emptyFolders);
  if (files.length === 0) {
    return {
      title: '没有可处理的文档',
      description: `这个文件夹及其子文件夹中没有发现当前支持的 ${KIND_LABELS.join('或 ')}。`,
      confirmText: '我知道了',
      cancelText: '关闭',
      icon: 'warning',
      details,
    };
  }
  const aboutEmpty =
    emptyFolders.length > 0
      ? `发现 ${emptyFolders.length} 个空文件夹，它们不会导入，也不会在导出结果中创建。`
      : '';
  const aboutLeaving =
    leaving.length > 0
      ? `当前列表中的 ${leaving.length} 份文档将被文件夹替换；如需一并审查，请在导入后重新拖入。`
      : '';
  return {
    title: '确认导入文件夹',
    description: `${aboutLeaving}系统将在这个文件夹及其所有子文件夹中导入 ${files.length} 份支持的文档；导出时可选择保留原目录结构或全部放在同一目录。${aboutEmpty}`,
    confirmText: leaving.length > 0 ? '替换并进入批量审查' : '进入批量审查',
    cancelText: '取消',
    icon: 'plus',
    details: [
      ...(leaving.length > 0 ? [leavingDetail(leaving)] : []),
      { label: '文件夹', value: sourceRootName },
      { label: '可导入文档', value: kindCounts(files.flatMap(({ name }) => reviewableKindOf(name) ?? [])) },
      { label: '支持文件大小', value: formatSize(files.reduce((sum, { size }) => sum + size, 0)) },
      ...details,
    ],
  };
}
