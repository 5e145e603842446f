import { expect, test } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { classifyExportFailure } from './export-failure.ts';

const looped = codedError('PDF_RENDER_FAILED', '张建国');
looped.cause = Object.assign(new Error('ENOSPC: /home/张建国.docx'), { cause: looped });

test.each([
  [looped, 'ENOSPC', '输出磁盘空间不足', '原因类别：PDF_RENDER_FAILED, ENOSPC'],
  [codedError('UNKNOWN', '张建国'), 'EXPORT_FAILED', '本次文件未能生成', '分类丢失：UNKNOWN'],
  [codedError('LEGACY_OFFICE_TIMEOUT', '张建国'), 'LEGACY_OFFICE_TIMEOUT', 'DOC/WPS 转换', '异常类型：Error'],
  [
    codedError('PSEUDONYM_REVIEW_CHANGED', '请核对张建国'),
    'PSEUDONYM_REVIEW_CHANGED',
    '请核对张建国',
    '阶段：export',
  ],
  [
    codedError('UNLOCATED_ENTITIES_BLOCK_EXPORT', 'PDF 导出：有 1 个实体未定位'),
    'UNLOCATED_ENTITIES_BLOCK_EXPORT',
    '有 1 个实体未定位',
    '阶段：export',
  ],
  [codedError('PDF_ENCRYPTED', 'PDF 已加密'), 'PDF_ENCRYPTED', 'PDF 已加密', '阶段：export'],
  [codedError('PICTURE_UNREADABLE', 'no reason'), 'PICTURE_UNREADABLE', '本次文件未能生成', '阶段：export'],
  [
    codedError('LEGACY_OFFICE_CONTENT_MISMATCH', '页脚'),
    'LEGACY_OFFICE_CONTENT_MISMATCH',
    '页脚',
    '阶段：export',
  ],
  [new Error('PDF_TEXT_ANCHOR_REQUIRED: 第 3 页'), 'EXPORT_FAILED', '第 3 页', '阶段：export'],
  [undefined, 'EXPORT_FAILED', '本次文件未能生成', '原始类别：EXPORT_FAILED'],
])('%s is classified, and its diagnostic holds nothing of its own text', (error, code, text, line) => {
  const failure = classifyExportFailure(error);
  expect(failure).toEqual({
    code,
    message: expect.stringContaining(text),
    diagnostic: expect.stringContaining(line),
  });
  expect(failure.diagnostic).not.toContain('张建国');
});
