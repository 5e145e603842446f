// What is left of an export that was stopped, and what the user is told of it.
import { pelno } from '#renderer/shell/back-end.ts';
import { MANIFEST_ID } from '../result/export-result.ts';
import type { WriteRun } from './write-documents.ts';

/** What one document has left behind before its export was cancelled. The back end refuses what has to stay. */
export async function takeBack({ items, leftPaths }: WriteRun): Promise<string> {
  const written = items.flatMap(({ outputPath, copyPaths = [] }) => [outputPath, ...copyPaths]);
  const paths = [...written, ...leftPaths];
  if (paths.length === 0) return '已取消导出，已返回审查';
  const answer = await pelno()
    .desensitization.cleanupPaths({ paths })
    .catch(() => null);
  return answer?.cleaned === paths.length
    ? '已取消导出，已返回审查'
    : '已取消导出；部分文件未清理，请核对输出目录';
}

export function stopText({ items, failedItems, stoppedBy, untried }: WriteRun, isBatch: boolean): string {
  const done = new Set(items.map(({ id }) => id));
  const failed = new Set(failedItems.map(({ id }) => id).filter((id) => id !== MANIFEST_ID));
  const counts = `完成 ${done.size} 份、失败 ${failed.size} 份`;
  if (stoppedBy === 'cancel') {
    const cancelled = new Set(
      untried.map(({ item }) => item.id).filter((id) => !done.has(id) && !failed.has(id)),
    );
    return `已停止后续导出：${counts}、取消 ${cancelled.size} 份；已完成文件保留`;
  }
  if (!isBatch) return '文件写入结果尚未确认；请先核对输出目录，勿重复导出';
  return `本批主文件${counts}、结果未确认 1 份；已停止后续导出，请先核对输出目录，勿重复导出`;
}
