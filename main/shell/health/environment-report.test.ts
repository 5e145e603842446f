import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import { appendNerRuntimeLog } from '#main/engine/ner/ner-runtime-log.ts';
import {
  nerDiagnosisLines,
  ocrLines,
  reportEnvironment,
  runtimeWarning,
  writeReport,
} from './environment-report.ts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'environment-'));
  setUserDataPath(folder);
});

afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

const report = () => readFileSync(join(folder, 'diagnostics.log'), 'utf8');

it('says what works, with the reason why the name model does not', async () => {
  appendNerRuntimeLog('NerService', 'init-fast-fail', undefined, { reason: 'model-missing' });
  await reportEnvironment({ getSharedNerService: async () => null });
  await expect.poll(report).toMatch(/Canvas健康检查: ✅\nsharp: ✅\nNER模型\(ner-cn-v3\): ✅ \d+MB\n/);
  expect(report()).toContain('  失败原因: model-missing\n  处理建议: 模型文件缺失，请重新安装软件\n');
  await writeReport([], { getSharedNerService: () => Promise.reject(new Error('x'.repeat(200))) });
  expect(report()).toContain(`❌ 自检异常 ${'x'.repeat(160)}\n`);
  expect(report().match(/时间: /g)).toHaveLength(1);
});

it('doesn’t wait for a slow model', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const done = writeReport([], { getSharedNerService: () => new Promise(() => undefined) });
  vi.advanceTimersByTime(15_000);
  await done;
  expect(report()).toContain('⏳ 自检超时');
});

it('tells a missing system library from interference by other programs', () => {
  const found = { found: true, crtModules: [], errorFirstLine: 'Error: DLL initialization routine failed.' };
  const foreign = [{ n: 'guard.dll', v: '1', p: 'C:\\Guard' }];
  expect(nerDiagnosisLines({ ...found, externalModules: foreign }).at(-1)).toContain(
    '退出/卸载上方模块所属的安全软件',
  );
  expect(nerDiagnosisLines({ ...found, externalModules: [] }).at(-1)).toContain('安装最新 VC++ 运行库');
});

it('names the failed components and what helps', () => {
  const model = { name: 'NER模型(ner-cn-v3)', detail: 'support/models/x.onnx' };
  expect(runtimeWarning([model]).detail).toContain('请尝试重新安装');
  const warning = runtimeWarning([{ name: 'Canvas', detail: '找不到指定的模块' }, model]);
  expect(warning.message).toBe('以下组件加载失败：Canvas、NER模型(ner-cn-v3)');
  expect(warning.detail).toContain('Visual C++');
});

it('describes the text recognition of this machine', () => {
  const lines = ocrLines({
    getOcrPerfSetup: () => ({
      tier: 'mid',
      params: { processThreads: 4, batchConcurrency: 2 },
      facts: { totalMemBytes: 16.2 * 1024 ** 3, cores: 8 },
    }),
    getStatus: () => ({
      setting: 'auto',
      tier: 'low',
      resolvedFrom: { basis: 'memory', demotedByDisk: true },
      minimum: { ok: false, reasonCode: 'DISK' },
      extensionPackages: [1, 2],
    }),
  });
  expect(lines).toEqual([
    'OCR性能档: mid（内存 16GB / 8核 → 进程4线程×并发2；可用 MVK_OCR_PERF_TIER=low|mid|high 覆盖）',
    'OCR资源档: low（设置 auto / 依据 memory+磁盘压档；门槛 不满足:DISK；扩展包 2 项登记）',
  ]);
});
