// What the result of an export says about a spreadsheet.
import type { TableExportResult, TableFailure } from '#bridge/contract/excel.ts';
import { classifyTableOperationFailure } from '#renderer/review/tables/operation-failure.ts';
import { marksBehindOthers } from '#renderer/views/sheet-review/draft/marks.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { exportModeLabel } from '#renderer/workbench/documents/export-modes.ts';
import { entityStatsOf } from '#renderer/workbench/kinds/export/export-plan.ts';
import type { TablePlan } from '#renderer/workbench/kinds/tables/table-plan.ts';
import { codeOf } from '#shared/errors.ts';
import { groupBy } from '#shared/group-by.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import type { TableLeftover } from '#shared/tables/workbook.ts';
import { isObject, textOf } from '#shared/unknown-values.ts';
import { type ExportNotice, unexaminedNotice } from '../result/export-notices.ts';
import type { ExportedDocument } from '../result/export-result.ts';
import { countLeftReadable, leftReadableNoticesOf } from '../result/left-readable.ts';
import { unexaminedNoticesOf } from '../result/unexamined.ts';
import { failedPlaceOf } from '../write/export-failure.ts';
import { exportErrorText } from '../write/failure-texts.ts';

/** A customer list with a link on every name would otherwise fill the dialog with thousands of lines. */
const LISTED_LEFTOVERS = 50;

const placeOf = ({ place, sheetName }: TableLeftover) =>
  sheetName ? `工作表“${sheetName}”的${place}` : place;

function leftoverNoticesOf(leftovers: readonly TableLeftover[], uncheckedImages: number): ExportNotice[] {
  const places = [...groupBy(leftovers, placeOf)].map(([place, same]) => ({
    place,
    texts: [...new Set(same.flatMap(({ texts }) => texts))],
  }));
  const readable = places.filter(({ texts }) => texts.length > 0);
  const findings = readable.flatMap(({ place, texts }) => texts.map((text) => ({ text, place })));
  const notices: ExportNotice[] = [];
  if (findings.length > 0) {
    const listed = findings.length > LISTED_LEFTOVERS ? `以下列出前 ${LISTED_LEFTOVERS} 项。` : '';
    notices.push({
      tone: 'error',
      title: `导出文件中仍有 ${findings.length} 项已确认的内容未脱敏`,
      text: `位置：${readable.map(({ place }) => place).join('、')}。请打开导出文件逐项手动处理，处理完成前不要对外提供。${listed}`,
      findings: findings.slice(0, LISTED_LEFTOVERS),
    });
  }
  if (uncheckedImages > 0) {
    notices.push(
      unexaminedNotice(
        `${uncheckedImages} 张图片未经检查`,
        '图片中可能有姓名、证件、签名或印章。请人工查看，或返回审查标记图片、改用仅值 XLSX 后重新导出。',
      ),
    );
  }
  const unread = places.filter(({ texts }) => texts.length === 0).map(({ place }) => place);
  if (unread.length > 0) {
    notices.push(
      unexaminedNotice(
        `${unread.join('、')}未经检查`,
        '自动识别未读取这些位置，其中可能有未脱敏的内容。请人工核查，或改用仅值 XLSX 导出。',
      ),
    );
  }
  return notices;
}

/** `written` is not empty; its first is the main file. */
export function exportedTableRowOf(
  item: BatchItem,
  plan: TablePlan,
  written: readonly TableExportResult[],
  processingTime?: number,
): ExportedDocument {
  const [{ outputPath }, ...copies] = written;
  const behindOthers = [
    ...marksBehindOthers(selectedExcelEntities(plan.tableRequest.entities)).values(),
  ].flat();
  const hidden = new Set(behindOthers.map(({ id }) => id));
  const matches = plan.matches.filter(({ id }) => !hidden.has(id));
  const uncheckedImages = Math.max(...written.map(({ uncheckedImages = 0 }) => uncheckedImages));
  const leftReadable = countLeftReadable(item);
  const notices = [
    ...leftoverNoticesOf(
      written.flatMap(({ leftovers }) => leftovers),
      uncheckedImages,
    ),
    ...unexaminedNoticesOf(item),
    ...leftReadableNoticesOf(leftReadable),
  ];
  const unmaskedCount = new Set(written.flatMap(({ leftovers }) => leftovers.flatMap(({ texts }) => texts)))
    .size;
  const removed = new Set(written.flatMap(({ removed = [] }) => removed));
  if (removed.size > 0) {
    notices.push({
      tone: 'info',
      title: '已移除会自动联网或单元格中看不到的内容',
      text: `${[...removed].join('、')}。`,
    });
  }
  return {
    id: item.id,
    fileName: item.file.relativePath ?? item.file.name,
    outputPath,
    copyPaths: copies.map((copy) => copy.outputPath),
    mode: plan.mode,
    modeLabel: exportModeLabel(plan.mode, false),
    sensitiveCount: matches.length,
    entityStats: entityStatsOf(matches),
    notices,
    report: {
      fileName: item.file.name,
      fileType: item.file.type,
      success: unmaskedCount === 0,
      matches: matches.map(({ type, masked, confidence }) => ({ type, masked, confidence })),
      processingTime,
      uncheckedImages,
      unmaskedCount,
      leftReadable,
    },
  };
}

export function tableExportFailure(error: unknown, attempts: number) {
  const failure = classifyTableOperationFailure(error, attempts, { scope: 'export', name: '导出' });
  const { issue, requestId, targetFolder } = isObject(error) ? error : {};
  // An export has no range that could be made smaller.
  if (failure.code === 'TABLE_READ_LIMIT') {
    failure.message = '当前文件超过该导出方式的处理容量。请保存进度，整理或拆分原表后再处理。';
    failure.actions = ['save', 'help'];
  }
  // The disk that the user has chosen, and not the one for temporary files.
  if (failure.code === 'ENOSPC' && targetFolder) failure.message = exportErrorText('ENOSPC');
  return {
    code: failure.code,
    tableFailure: failure,
    tableIssue: issue as TableFailure['issue'],
    tableRequestId: textOf(requestId),
    place: failedPlaceOf(targetFolder, codeOf(error) ?? failure.code),
  };
}
