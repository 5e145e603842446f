// Writes what was confirmed, with the papers that belong to it, and says what came of it.

import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { formatExportTime } from '#renderer/shell/export-time.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { useSaving } from '#renderer/workbench/review-file/saving.ts';
import { codedError } from '#shared/errors.ts';
import { useFormerCopies } from '../hand-over/former-copies.ts';
import type { HandOver } from '../hand-over/hand-over.ts';
import { needsChecking } from '../result/export-notices.ts';
import { type BatchExportFailure, MANIFEST_ID } from '../result/export-result.ts';
import { useExportResult } from '../result/result-step.ts';
import { useBatchSettings } from '../settings/batch-settings.ts';
import { sheetNameMarksOf } from '../tables/sheet-names.ts';
import { preparationFailureText } from './export-failure.ts';
import { useExportProgress } from './export-progress.ts';
import { partyFreeNamesOf } from './hidden-parties.ts';
import { folderOf } from './output-names.ts';
import type { OutputTarget } from './output-target.ts';
import { saveProjectTable, withdrawUnusedTable } from './project-table.ts';
import { stopText, takeBack } from './stopped-run.ts';
import { type ConfirmedDocument, type WriteRun, writeDocuments } from './write-documents.ts';

/** Its message tells why nothing was written. */
export const NO_PROJECT_TABLE = 'PROJECT_TABLE_NOT_SAVED';

const MANIFEST_FAILURE: BatchExportFailure = {
  id: MANIFEST_ID,
  fileName: '脱敏处理清单',
  code: 'MANIFEST_FAILED',
  reason: '处理清单未生成，请检查输出目录后重试；已生成的主文件不受影响',
};

/** In a batch whose documents share their pseudonyms. */
async function projectTableOf(confirmed: readonly ConfirmedDocument[], { names }: OutputTarget) {
  const project = useProjectModeStore();
  if (!useDocuments().isBatch || !project.isUnifiedMode) return null;
  try {
    const name = useBatchSettings().unifiedPseudonymTableName;
    const table = await saveProjectTable(confirmed, name, names);
    if (table) project.tableName = name.trim();
    return table;
  } catch (cause) {
    const text = '项目假名表准备或保存失败，本次尚未导出主文件；请返回审查后重试。';
    throw codedError(NO_PROJECT_TABLE, `${text} 原因：${preparationFailureText(cause)}`, { cause });
  }
}

function withNamedSheets(confirmed: readonly ConfirmedDocument[], { names }: OutputTarget) {
  if (!confirmed.some(({ plan }) => 'tableRequest' in plan)) return confirmed;
  const free = names ?? partyFreeNamesOf(confirmed, useDocuments().batchItems);
  return confirmed.map((document) => {
    const { item, plan } = document;
    if (!('tableRequest' in plan)) return document;
    const sheetNameMarks = sheetNameMarksOf(item, plan, free, useProjectModeStore().isUnifiedMode);
    return { ...document, plan: { ...plan, tableRequest: { ...plan.tableRequest, sheetNameMarks } } };
  });
}

/** With the table of pseudonyms before, and the list of what became of each file behind. */
async function writeAll(
  target: OutputTarget,
  confirmed: readonly ConfirmedDocument[],
  release?: HandOver['release'],
): Promise<WriteRun> {
  const documents = useDocuments();
  const session = useSession();
  const sessionId = session.id;
  // An export is when the application is likeliest to run out of memory.
  await useSaving().flushRecoveryPoint();
  const projectTable = await projectTableOf(confirmed, target);
  const route = documents.isBatch ? 'batch' : 'single';
  const named = withNamedSheets(confirmed, target);
  const written = await writeDocuments(named, target, route, projectTable);
  if (sessionId === session.id) await release?.(written, confirmed, projectTable);
  if (written.stoppedBy === 'unconfirmed') return written;
  if (written.items.length === 0) withdrawUnusedTable(projectTable);
  const selected = confirmed.map(({ item }) => item);
  const isListed = await target.writeManifest?.(written, documents.batchItems, selected);
  return isListed === false
    ? { ...written, failedItems: [...written.failedItems, MANIFEST_FAILURE] }
    : written;
}

export async function exportTo(
  target: OutputTarget,
  confirmed: readonly ConfirmedDocument[],
  release?: HandOver['release'],
): Promise<WriteRun> {
  const session = useSession();
  const sessionId = session.id;
  const run = await useExportProgress().whileExporting(() => writeAll(target, confirmed, release));
  const { items, failedItems, stoppedBy, untried } = run;
  if (sessionId !== session.id) {
    // A result dialog would take the review that is open now for the exported one, and end it.
    const text = items.length > 0 ? '，请核对输出目录中已生成的文件' : '';
    showToast(`上一项审查的导出已中止${text}`, 'warning');
    return run;
  }
  const { isBatch } = useDocuments();
  if (stoppedBy === 'cancel' && !isBatch) {
    showToast(await takeBack(run), 'warning');
    return { ...run, items: [] };
  }
  if (stoppedBy) showToast(stopText(run, isBatch), 'warning');
  if (release) return run;
  if (items.length > 0) await useFormerCopies().noteDelivered(confirmed.map(({ item }) => item));
  // Files that were written before a stop stay, and so does what has to be said about them.
  if (stoppedBy && !items.some(({ notices }) => needsChecking(notices))) return run;
  const outputDir = target.root ?? folderOf(items.at(-1)?.outputPath ?? '');
  const written = new Set(items.map(({ id }) => id));
  const stopped = untried
    .filter(({ item, copy }) => !copy || written.has(item.id))
    .map(({ item, copy }) => ({
      id: item.id,
      fileName: item.file.name,
      copy,
      code: 'STOPPED',
      reason: copy ? '导出已停止' : '导出已停止，本文档未完成导出',
    }));
  const exportTime = formatExportTime(new Date());
  await useExportResult().show({
    ...{ exportTime, outputDir, items, names: target.names },
    failedItems: [...failedItems, ...stopped],
  });
  return run;
}
