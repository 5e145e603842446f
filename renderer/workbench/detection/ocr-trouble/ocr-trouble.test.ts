import { expect, test } from 'vitest';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { buildOcrDiagnosticCopy } from './diagnostic-copy.ts';
import { useOcrTrouble } from './ocr-trouble.ts';

test('a failed health check is told, and of its report no path is copied', async () => {
  const diagnosticSummary = [
    'Script: /home/张三/ocr.js\nNode.js exists: true',
    'Script exists: TRUE\nModel dir exists:false',
  ].join('\n');
  startPage({ 'ocr:health-check': () => ({ available: false, diagnosticSummary }) });
  const trouble = useOcrTrouble();
  await trouble.checkHealth();
  const copy = await buildOcrDiagnosticCopy(trouble.shown!);
  expect(copy).toContain('已有诊断结果\nPython 运行文件: 存在\nOCR 脚本: 存在\nOCR 模型目录: 缺失');
  expect(copy).toContain('CPU 备用运行文件: 未确认');
  expect(copy).toContain('错误码: OCR-INIT-PRECHECK');
  expect(copy).not.toContain('张三');
});

test.each([
  ['OCR 组件初始化失败\n错误码: OCR-INIT-1。', 'OCR-INIT-1'],
  ['OCR识别失败（退出码: 137）', undefined],
])('the failure "%s" has the dialog show %s', (message, code) => {
  startPage();
  const trouble = useOcrTrouble();
  trouble.explain(new Error(message));
  expect(trouble.shown?.errorCode).toBe(code);
});
