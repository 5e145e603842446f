import type { TableFailure } from '#bridge/contract/excel.ts';
import { appendNerRuntimeLog } from '#main/engine/ner/ner-runtime-log.ts';
import { codeOf, messageOf } from '#shared/errors.ts';
import { isObject, textOf } from '#shared/unknown-values.ts';
import { sanitizeNerRuntimeRecord } from '../failures/failure-diagnostics.ts';
import { describeFileFailure } from '../failures/file-failure.ts';

export function tableFailureOf(error: unknown, fallback = '表格操作未完成，请重试'): TableFailure {
  const errorCode = codeOf(error);
  const issue = isObject(error) && isObject(error.issue) ? error.issue : undefined;
  const targetFolder = isObject(error) && textOf(error.targetFolder);
  return {
    success: false,
    error: describeFileFailure(error) ?? messageOf(error, fallback),
    ...(errorCode && { errorCode }),
    ...(issue && { issue }),
    ...(targetFolder && { targetFolder }),
  };
}

export function logTableFailure(component: string, stage: string, error: unknown, docType: string): void {
  const { errorCode: code, error: message, issue } = tableFailureOf(error);
  const record = sanitizeNerRuntimeRecord({ code, message, docType, cellCount: issue?.cellCount });
  if (record) appendNerRuntimeLog(component, stage, undefined, record);
}
