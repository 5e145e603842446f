import { expect, onTestFinished, test, vi } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { version } from '../../../../package.json';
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

test.each([
  ['Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36', 'Windows'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36', 'macOS'],
  ['Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36', 'Linux'],
])('the diagnostic names the version and the system that failed: %s', (userAgent, system) => {
  vi.stubGlobal('navigator', { userAgent });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(classifyExportFailure(new Error('x')).diagnostic).toContain(`产品：${system} 中文版 ${version}\n`);
});
