import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { isTitle } from '../export/masked-text-docx.ts';
import { ONE_SHOT_RUNS, type OneShotRuns, processFile, processPdfFile } from './one-shot-file.ts';

let folder: string;
const engines = new EngineFactory(null);
const processDocx = vi.fn();
const processTextPdf = vi.fn();
const runs: OneShotRuns = {
  ...ONE_SHOT_RUNS,
  pdf: (task) => processPdfFile(task, { processPdf: processTextPdf }),
};

beforeEach(() => {
  vi.resetAllMocks();
  folder = mkdtempSync(join(tmpdir(), 'one-shot-'));
  mkdirSync(join(folder, 'data'));
  setUserDataPath(join(folder, 'data'));
  vi.spyOn(DesensitizationEngine.prototype, 'processDocx').mockImplementation(processDocx);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const file = (name: string) => {
  writeFileSync(join(folder, name), 'x');
  return { filePath: join(folder, name), enabledRules: [], enableOCR: false };
};

it('hides chosen types completely, in the file that it writes as well', async () => {
  const originalText = '关于星河公司的通知\n\n电话13800138000';
  const position = { start: 13, end: 24 };
  const phone = { type: 'phone', original: '13800138000', position, confidence: 1, meta: { source: 'rule' } };
  processDocx.mockResolvedValue({
    success: true,
    originalText,
    desensitizedText: originalText.replace('13800138000', '138****8000'),
    matches: [{ ...phone, masked: '138****8000' }],
  });
  const request = { ...file('函.DOCX'), outputDir: folder, fullRedactRules: ['phone'] };
  expect(await processFile(request, runs, engines)).toMatchObject({
    success: true,
    result: { fileName: '函.DOCX', matches: [{ masked: '*'.repeat(11) }] },
  });
  expect(readdirSync(join(folder, '已脱敏'))).toEqual(['函_已脱敏.DOCX']);
  const written = unzipSync(readFileSync(join(folder, '已脱敏', '函_已脱敏.DOCX')));
  const document = strFromU8(written['word/document.xml']);
  expect(document).toContain(`电话${'*'.repeat(11)}<`);
  expect(document).toMatch(/<w:jc w:val="center"\/>.*关于星河公司的通知/);
});

it('masks the text of a picture, which comes as it was read', async () => {
  const text = '电话13800138000';
  const position = { start: 2, end: 13 };
  const matches = [{ type: 'phone', original: '13800138000', position, confidence: 1, meta: {} }];
  const read = { originalText: text, desensitizedText: text, matches };
  const result = { fileName: 'a.png', fileType: 'image', success: true, processingTime: 0 } as const;
  const image = async () => ({ ...result, ...read });
  expect(await processFile(file('a.png'), { ...runs, image }, engines)).toMatchObject({
    result: { originalText: text, desensitizedText: '电话138****8000' },
  });
});

it('says that a PDF is locked', async () => {
  processTextPdf.mockResolvedValue({ success: true, matches: [], dpi_used: 150 });
  expect(await processFile(file('a.pdf'), runs, engines)).toMatchObject({
    result: { __restricted: { detected: true, reason: 'encrypted', strategy: 'screenshot-rerender' } },
  });
});

it('answers failures as records', async () => {
  processDocx.mockResolvedValue({ success: false, matches: [] });
  expect(await processFile(file('a.docx'), runs, engines)).toMatchObject({
    success: false,
    error: '文件处理失败',
  });
  expect(await processFile(file('a.txt'), runs, engines)).toEqual({
    success: false,
    error: '不支持的文件类型',
  });
  expect(readFileSync(join(folder, 'data', 'crash.log'), 'utf8')).toContain('process-file-main 异常');
});

it.each([
  ['星河公司声明', true],
  ['星河公司'.repeat(7), false],
  ['张三', false],
])('takes %s for a title: %s', (text, expected) => expect(isTitle(text)).toBe(expected));
