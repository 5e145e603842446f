import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { exportChannels } from './export-channels.ts';

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'export-channels-'));
});
afterEach(async () => {
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

it('delivers finished files into their folders and answers what failed', async () => {
  const outputDir = join(folder, '输出');
  const file = {
    outputDir,
    fileName: 'a.bin',
    content: new Uint8Array([1, 2]).buffer as never,
    type: 'buffer',
  };
  expect(await exportChannels.deliverDesensitizedFile(file)).toEqual({
    success: true,
    outputPath: join(outputDir, '已脱敏', 'a.bin'),
  });
  expect([...(await readFile(join(outputDir, '已脱敏', 'a.bin')))]).toEqual([1, 2]);
  const report = { outputDir, fileName: '证明.md', content: '证明' };
  expect(await exportChannels.deliverReport(report)).toEqual({
    success: true,
    reportPath: join(outputDir, '证明.md'),
  });
  const pdf = { pdfBuffer: Buffer.from('pdf'), fileName: 'a.pdf', outputDir };
  expect(await exportChannels.deliverPdfToDesensitized(pdf)).toMatchObject({ success: true, outputDir });
  expect((await readdir(outputDir)).sort()).toEqual(['已脱敏', '证明', '证明.md'].sort());

  const broken = await exportChannels.deliverReport({ ...report, outputDir: join(outputDir, '证明.md') });
  expect(broken).toEqual({ success: false, error: expect.any(String) });
});

it('writes nowhere but into the folder, whatever a file is called', async () => {
  const outputDir = join(folder, '输出');
  for (const fileName of ['../../a.txt', '/a.txt', '..', '']) {
    const file = { outputDir, fileName, content: 'x', pdfBuffer: Buffer.from('x') };
    const refused = { success: false, error: expect.stringContaining('文件名无效') };
    expect(await exportChannels.deliverReport(file)).toEqual(refused);
    expect(await exportChannels.deliverDesensitizedFile(file)).toEqual(refused);
    expect(await exportChannels.deliverPdfToDesensitized(file)).toEqual(refused);
  }
  expect(await readdir(folder)).toEqual([]);
});
