// What the status line says about a long operation on a spreadsheet, and what it offers after a failure.

import { ENTITY_TYPE_OPTIONS } from '#shared/entities/entity-type.ts';
import { codedError } from '#shared/errors.ts';

export const TABLE_ACTION_LABELS = {
  retry: '重试',
  individual: '逐处补录',
  'check-result': '核对操作结果',
  range: '调整范围',
  sheet: '检查当前工作表',
  locate: '定位检查',
  recover: '恢复表格处理',
  save: '保存进度',
  reopen: '重新打开此进度',
  'choose-source': '重新选择原件',
  'save-as': '另存为',
  values: '改用仅值 XLSX',
  utf8: '以 UTF-8 导出',
  help: '查看处理方法',
  copy: '复制问题信息',
} as const;
export type TableAction = keyof typeof TABLE_ACTION_LABELS;

export const DEFAULT_TABLE_ENTITY_TYPES = ENTITY_TYPE_OPTIONS.map(({ value }) => value).filter(
  (type) => type !== 'contract_amount',
);
export const TABLE_AUTO_RECOGNITION_LIMIT_TEXT =
  '此表格文本超过自动识别上限，尚未完成自动识别。请人工检查并补录敏感内容，再预览导出。';

export interface TableOperationFailure {
  message: string;
  actions: readonly TableAction[];
  code: string;
  attempts: number;
}

/** For the clipboard. It leaves out the message, which may quote the table. */
export function tableOperationFailureText(
  version: string,
  operation: string,
  failure: TableOperationFailure,
): string {
  return [
    `Tavrin ${version}`,
    `表格操作：${operation}`,
    `错误编号：${failure.code}`,
    `尝试次数：${failure.attempts}`,
  ].join('\n');
}

export function throwIfTableOperationCancelled(signal?: AbortSignal): void {
  if (signal?.aborted) throw codedError('TABLE_OPERATION_CANCELLED', '已取消本次操作');
}
