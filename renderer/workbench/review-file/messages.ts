/*
 * Turns error codes and stored records of reviews into the texts that the user reads in messages
 * and lists. Each function works from its arguments alone; only the date formatter is made once
 * and shared. Blank names and unreadable dates get a fallback text instead of an error.
 */
import type { RecentWorkspaceItem, RecoveryItem } from '#bridge/contract/workspace.ts';
import { saveFailureText } from '#renderer/shell/workspace/save-failure.ts';

export type WorkspaceAction = 'save' | 'recovery' | 'discard' | 'password';

export function workspaceErrorMessage(action: WorkspaceAction, code = ''): string {
  if (action === 'discard') return '临时审查记录的删除结果尚未确认，请重新打开记录列表核对。';
  const isRecovery = action === 'recovery';
  if (code === 'KEY_HIERARCHY_NOT_CONFIGURED')
    return isRecovery ? '请先设置加密密码，再打开自动恢复记录。' : '请先设置加密密码；审查文件尚未保存。';
  if (code === 'KEY_HIERARCHY_LOCKED')
    return isRecovery ? '请先验证加密密码，再打开自动恢复记录。' : '请先验证加密密码；审查文件尚未保存。';
  if (code === 'WORKSPACE_SAVE_UNCONFIRMED')
    return '保存结果尚未确认，请先核对审查文件，勿立即重复保存或退出。';
  if (isRecovery && code === 'KEY_HIERARCHY_SLOT_INVALID')
    return '这份审查由另一把本机密钥保护，现在无法打开，记录仍然保留。如果系统密钥环（钥匙串）曾被锁定或重置，请恢复并解锁原来的密钥环，再重新启动软件。';
  // Ends the recovery cases, so any code with a recovery text of its own must be tested above this
  // line.
  if (isRecovery) return '自动恢复记录暂时无法打开，请保留记录并稍后重试。';
  if (action === 'password') return '暂时无法确认加密密码状态，请重新打开密码设置核对后再试。';
  return saveFailureText(code) ?? '审查文件保存结果尚未确认，请核对保存位置和当前审查进度后再试。';
}

/** Made when a date is first shown: it reads the time zones, which the start of the page would wait for. */
let dateTime: Intl.DateTimeFormat | undefined;
const DATE_TIME: Intl.DateTimeFormatOptions = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
};

export function formatDateTime(value: string | null | undefined): string {
  const time = Date.parse(value ?? '');
  if (Number.isNaN(time)) return '未知';
  dateTime ??= new Intl.DateTimeFormat('zh-CN', DATE_TIME);
  return dateTime.format(time);
}

/** 批量审查（3份） */
const BATCH_NAME = /^批量审查（\d+份(?:文档)?）$/;

export function recordDisplayName(
  record: Pick<RecentWorkspaceItem, 'displayName' | 'documentCount'>,
): string {
  const name = record.displayName.trim();
  const count = record.documentCount ?? 1;
  if (count <= 1) return name || '未命名审查';
  // A generated batch name is written anew from the present count: `批量审查（3份）` with five documents
  // becomes `批量审查（5份文档）`. A name that the user chose stays.
  return !name || BATCH_NAME.test(name) ? `批量审查（${count}份文档）` : name;
}

export function recentWorkspaceDisplayName(
  record: Pick<RecoveryItem, 'documentCount' | 'documentNames' | 'projectName'>,
): string {
  const firstName = record.documentNames.map((name) => name.trim()).find(Boolean);
  const projectName = record.projectName.trim();
  if (record.documentCount <= 1 && !projectName.startsWith('批量审查'))
    return firstName || projectName || '未命名审查';
  // The larger number wins when count and names disagree, and it is at least 1: a count of 2 with
  // three names gives 3.
  const count = Math.max(record.documentCount, record.documentNames.length, 1);
  return firstName ? `${firstName} 等 ${count} 份文件` : `批量审查（${count}份文件）`;
}
