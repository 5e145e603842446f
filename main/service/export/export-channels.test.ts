import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  type ExportTelemetryEvent,
  exportPreflights,
  exportTelemetryListeners,
} from '#main/base/export-hooks.ts';
import { exportChannels } from './export-channels.ts';

let folder: string;
let events: ExportTelemetryEvent[];
const listen = (event: ExportTelemetryEvent) => events.push(event);

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'export-channels-'));
  events = [];
  exportTelemetryListeners.add(listen);
});
afterEach(async () => {
  exportTelemetryListeners.clear();
  exportPreflights.clear();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

describe('a writer', () => {
  const failure = { success: false, report: { issueCode: 'MD-E104' } } as never;

  it.each([
    ['objects', () => ({ blocked: true }), '本次导出未通过可导出性预检'],
    ['says why', () => ({ blocked: true, reason: '请先核对封面' }), '请先核对封面'],
    [
      'fails',
      () => {
        throw new Error('检查未能完成');
      },
      '检查未能完成',
    ],
  ])('is not asked when a check %s', async (_how, check, message) => {
    exportPreflights.set('markdown', check);
    const worker = { export: vi.fn() };
    const refused = { code: 'EXPORT_PREFLIGHT_BLOCKED', message };
    await expect(exportChannels.markdown({} as never, worker)).rejects.toMatchObject(refused);
    expect(worker.export).not.toHaveBeenCalled();
    expect(events).toEqual([]);
  });

  it('reports how it ended, also when it answers a failure, whatever a listener does', async () => {
    exportTelemetryListeners.clear();
    exportTelemetryListeners
      .add(() => {
        throw new Error('full');
      })
      .add(listen);
    await expect(exportChannels.pdf({ buffer: Buffer.from('pdf'), matches: [] })).rejects.toThrow('无法加载');
    expect(await exportChannels.markdown({} as never, { export: async () => failure })).toBe(failure);
    expect(events).toMatchObject([
      { channel: 'pdf', success: false },
      { channel: 'markdown', success: false, issueCode: 'MD-E104' },
    ]);
  });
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
  expect(events.map(({ channel }) => channel)).toEqual(['file', 'file', 'pdf']);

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
