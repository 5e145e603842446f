import { describe, expect, it } from 'vitest';
import { codedError } from '../errors.ts';
import { normalizeAmountDisplayOptions } from './amount-display.ts';
import { attachExportErrorCode, normalizeExportErrorCode } from './error-codes.ts';
import { runUnifiedExportGate } from './export-gate.ts';

describe('the export gate', () => {
  it.each([
    ['KEY_HIERARCHY_LOCKED', 'RECOVERY_CREDENTIAL_MISSING', 'capability', false],
    ['KEY_HIERARCHY_INVALID', 'RECOVERY_CREDENTIAL_INVALID', 'capability', false],
    ['PSEUDONYM_MAPPING_INCOMPLETE', 'RECOVERY_MAPPING_INCOMPLETE', 'completeness', false],
    ['PSEUDONYM_MAPPING_INVALID', 'RECOVERY_PACKAGE_SAVE_FAILED', 'capability', false],
    ['MARKDOWN_REVIEW_STALE', 'PLAN_POLICY_STALE', 'drift', true],
    ['SOMETHING_NEW', 'EXPORT_INTERNAL_ERROR', 'capability', false],
  ])('folds %s into %s', (internalCode, gateCode, stage, terminal) => {
    const error = codedError(internalCode, 'x');
    expect(runUnifiedExportGate({ error })).toMatchObject({
      decision: 'block',
      internalCode,
      gateCode,
      stage,
      terminal,
    });
  });

  it('tells the user what is missing and what to do', () => {
    expect(runUnifiedExportGate({ internalCode: 'ENOSPC' }).message).toBe(
      '导出闸门阻断（EXPORT_DISK_INSUFFICIENT · 能力边界（凭证 / 坐标 / 引擎 / 模型 / IO））：磁盘空间不足。' +
        '释放空间、更换磁盘或清理可清理缓存后重试（不清除案件仍引用的数据）',
    );
  });

  it('passes without a failure, and for a cancelled task', () => {
    expect(runUnifiedExportGate({ planVersion: 3 })).toMatchObject({
      decision: 'pass',
      terminal: false,
      planVersion: 3,
    });
    const canceled = runUnifiedExportGate({ error: new Error('x'), canceled: () => true });
    expect(canceled).toMatchObject({ decision: 'pass', taskState: 'canceled', terminal: true });
    expect(runUnifiedExportGate({ error: new Error('x') }).gateCode).toBe('EXPORT_INTERNAL_ERROR');
  });
});

describe('error codes', () => {
  it.each([
    ['ENOSPC', { errorCode: 'ENOSPC' }],
    ['UNKNOWN', { errorCode: 'EXPORT_FAILED', unclassifiedCode: 'UNKNOWN' }],
    ['MD-E104', { errorCode: 'EXPORT_FAILED' }],
    ['enospc', { errorCode: 'EXPORT_FAILED' }],
    ['A'.repeat(65), { errorCode: 'EXPORT_FAILED' }],
    [undefined, { errorCode: 'EXPORT_FAILED' }],
  ])('answers %s as %j', (code, answer) => expect(normalizeExportErrorCode(code)).toEqual(answer));

  it('stamps an error once, with the code that says most', () => {
    const own = Object.assign(new Error('坐标'), { code: 'PDF_MASK_GEOMETRY_REQUIRED', exportStage: 'mask' });
    expect(attachExportErrorCode(own, 'IMAGE_RENDER_FAILED', 'render')).toBe(own);
    expect(own).toMatchObject({ code: 'PDF_MASK_GEOMETRY_REQUIRED', exportStage: 'mask' });
    const unknown = codedError('UNKNOWN', '?');
    expect(attachExportErrorCode(unknown, 'IMAGE_RENDER_FAILED', 'render')).toMatchObject({
      code: 'IMAGE_RENDER_FAILED',
      unclassifiedCode: 'UNKNOWN',
      exportStage: 'render',
    });
    expect(attachExportErrorCode('thrown text', 'IMAGE_RENDER_FAILED', 'render').message).toBe(
      '文件处理未能完成',
    );
  });
});

it('replaces amount options that are not allowed by their defaults', () => {
  const stored = { starChar: 'x', starLength: 20, rangeMarker: '九个字的标记太长了', approxPrefix: ' 大约 ' };
  expect(normalizeAmountDisplayOptions(stored)).toEqual({
    starChar: '*',
    starLength: 8,
    rangeSeparator: '～',
    rangeMarker: '（区间）',
    approxPrefix: '大约',
    significantDigits: 1,
    thousandsGroup: true,
  });
});
