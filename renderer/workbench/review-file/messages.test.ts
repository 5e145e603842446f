/*
 * Pins, code by code, the part of the save message that tells the user what went wrong; the rest
 * of each text may be reworded without breaking a row.
 */
import { expect, test } from 'vitest';
import { workspaceErrorMessage } from './messages.ts';

test.each([
  ['QAV_V3_WRITE_PERMISSION_DENIED', '保存失败：没有权限'],
  ['QAV_V3_DISK_SPACE_INSUFFICIENT', '保存失败：磁盘空间不足'],
  ['ENOENT', '保存失败：保存位置'],
  ['WORKSPACE_LEGACY_SAVE_AS_REQUIRED', '另存为其他名称'],
  ['QAV_V2_SOURCE_MISSING', '原始文件已无法读取'],
  ['WORKSPACE_FILE_CHANGED', '已被其他程序更改'],
  ['QAV_V3_LIMIT_EXCEEDED', '分成几批'],
  ['WORKSPACE_SAVE_UNCONFIRMED', '尚未确认'],
  ['WORKSPACE_OPERATION_FAILED', '尚未确认'],
])('a save that ends with %s says %s', (code, text) => {
  expect(workspaceErrorMessage('save', code)).toContain(text);
});
