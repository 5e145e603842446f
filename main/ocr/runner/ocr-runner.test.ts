import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { setUserDataPath } from '#main/base/paths.ts';
import type { OcrImageResult } from '../ocr-result.ts';
import { canLoadAnyEngine } from './diagnostics.ts';
import { OcrRunner } from './ocr-runner.ts';
import { type OcrSetup, resolveOcrSetup } from './runner-setup.ts';

/** Does what an image's name says, and answers with its own role and process number as the text. */
const STAND_IN = `
const role = require('node:path').basename(__filename, '.js');
function read(image) {
  const is = (word) => role !== 'fallback' && image.startsWith(word);
  if (is('die') || (is('crash-daemon') && role.endsWith('daemon'))) process.kill(process.pid, 'SIGKILL');
  if (is('no-module')) { console.error('ModuleNotFoundError'); process.exit(1); }
  if (is('lost')) return [];
  if (is('hang')) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0);
  const confidence = is('poor') ? 0.005 : 0.9;
  const texts = [{ text: role + ' ' + process.pid, confidence, bbox: [] }];
  return { success: true, image_path: image, texts, meta: { total_chars: 9, avg_confidence: confidence } };
}
const print = (answer) => console.log(JSON.stringify(answer));
if (role.endsWith('daemon')) {
  console.log('a library says hello');
  print({ status: 'ready' });
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { cmd, images } = JSON.parse(line);
    if (cmd === 'ocr') print({ status: 'ok', results: images.map(read) });
  });
} else {
  console.error('__MORVEK_OCR_PROGRESS__{"percent":50,"stage":7}');
  print(process.argv[2] === '--images' ? JSON.parse(process.argv[3]).flatMap(read) : read(process.argv[2]));
}`;

const folder = mkdtempSync(join(tmpdir(), 'ocr-runner-'));
setUserDataPath(folder);
for (const name of ['ocr_onnx', 'ocr_onnx_daemon', 'fallback'])
  writeFileSync(join(folder, `${name}.js`), STAND_IN);
const REAL = resolveOcrSetup(true, {});
const INSTALLED = { ...REAL, scriptPath: join(folder, 'ocr_onnx.js') };
const DEVELOPMENT = {
  ...INSTALLED,
  cpuFallbackClosed: false,
  cpuFallbackPythonPath: process.execPath,
  cpuFallbackScriptPath: join(folder, 'fallback.js'),
};

let runner: OcrRunner;
function use(setup: OcrSetup): void {
  runner = new OcrRunner(setup, (_paths, _options, withCpu) => withCpu());
}
const readerOf = async (image: string) => (await runner.recognizeImage(image)).texts[0].text.split(' ');
afterEach(() => {
  vi.unstubAllEnvs();
  return runner?.stopDaemon();
});
// A recognition that was given up may still write there. Unlike `rmSync` this looks for new files when it tries again.
afterAll(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));

test('one daemon serves all; when it dies the image is read by a process of its own', async () => {
  use(INSTALLED);
  void runner.startDaemon();
  void runner.startDaemon();
  expect(runner.getDaemonStatus().state).toBe('initializing');
  const [first, second] = await Promise.all([readerOf('a'), readerOf('b')]);
  expect(first).toEqual(['ocr_onnx_daemon', second[1]]);
  expect((await readerOf('poor'))[0]).toBe('ocr_onnx');
  expect(runner.getDaemonStatus().state).toBe('ready');
  expect((await readerOf('crash-daemon'))[0]).toBe('ocr_onnx');
  expect(runner.getDaemonStatus().state).toBe('unavailable');
  expect(readFileSync(join(folder, 'crash.log'), 'utf8')).toContain('OCR DAEMON EXITED');
});

test('a cancellation ends the busy daemon and starts the next; a stop leaves no process', async () => {
  use(INSTALLED);
  await runner.startDaemon();
  const [, oldPid] = await readerOf('a');
  await expect(runner.recognizeImage('hang', { cancelSignal: AbortSignal.timeout(200) })).rejects.toThrow(
    '任务已取消',
  );
  await expect
    .poll(() => {
      try {
        return process.kill(Number(oldPid), 0);
      } catch {
        return false;
      }
    })
    .toBe(false);
  const [role, pid] = await readerOf('a');
  expect(role).toBe('ocr_onnx_daemon');
  await runner.stopDaemon();
  expect(() => process.kill(Number(pid), 0)).toThrow();
});

test.each([
  ['die', undefined, '进程被系统强制终止'],
  ['no-module', undefined, '错误码: OCR-INIT-1'],
  ['hang', 300, 'OCR超时（0.3秒）'],
])('a run that ends by "%s" says why', async (image, timeoutMs, text) => {
  use({ ...INSTALLED, onnxModelDir: null });
  await expect(runner.recognizeImage(image, { timeoutMs })).rejects.toThrow(text);
});

test('progress arrives with its well-typed fields only', async () => {
  use(INSTALLED);
  const onProgress = vi.fn();
  await runner.recognizeImage('a', { onProgress });
  expect(onProgress.mock.calls).toEqual([[{ percent: 50 }]]);
});

test('a page that is read badly, or not at all, goes to the fallback', async () => {
  use(DEVELOPMENT);
  expect([(await readerOf('a'))[0], (await readerOf('poor'))[0], (await readerOf('die'))[0]]).toEqual([
    'ocr_onnx',
    'fallback',
    'fallback',
  ]);
});

const readersOf = (results: OcrImageResult[]) => results.map(({ texts }) => texts[0]?.text.split(' ')[0]);

test.each([
  [7, 'high', 1],
  [8, 'mid', 2],
  [20, 'high', 3],
])(
  '%d images on tier %s are read by %d processes, and come back in their order',
  async (count, tier, processes) => {
    vi.stubEnv('MVK_OCR_PERF_TIER', tier);
    use(INSTALLED);
    const images = Array.from({ length: count }, (_, index) => `image ${index}`);
    const results = await runner.recognizeImagesBatch(images);
    expect(results.map(({ image_path }) => image_path)).toEqual(images);
    expect(new Set(results.map(({ texts }) => texts[0].text)).size).toBe(processes);
  },
);

test('more paths than a command line holds are read all the same', async () => {
  vi.stubEnv('MVK_OCR_PERF_TIER', 'low');
  use(INSTALLED);
  const images = Array.from({ length: 700 }, (_, index) => `${'long/'.repeat(40)}${index}.png`);
  const results = await runner.recognizeImagesBatch(images);
  expect(results.map(({ image_path }) => image_path)).toEqual(images);
});

test('a group that dies costs its own images only, which then go to the fallback if there is one', async () => {
  vi.stubEnv('MVK_OCR_PERF_TIER', 'mid');
  const images = ['a', 'b', 'c', 'die', 'e', 'f', 'g', 'h'];
  use(INSTALLED);
  const errors = (await runner.recognizeImagesBatch(images)).map(({ error }) => error);
  expect(errors).toEqual(images.map((_, index) => (index % 2 ? '批量OCR该组未完成' : undefined)));
  use(DEVELOPMENT);
  expect(readersOf(await runner.recognizeImagesBatch(images))).toEqual(
    images.map((_, index) => (index % 2 ? 'fallback' : 'ocr_onnx')),
  );
});

test('a poor image of a list goes to the fallback, and without one it is a failure', async () => {
  use(DEVELOPMENT);
  expect(readersOf(await runner.recognizeImagesBatch(['a', 'poor']))).toEqual(['ocr_onnx', 'fallback']);
  use(INSTALLED);
  expect(await runner.recognizeImagesBatch(['a', 'poor'])).toMatchObject([
    { success: true },
    { success: false, error_type: 'OCR_FALLBACK_UNAVAILABLE' },
  ]);
});

test('the daemon reads a whole list, and a process of its own does when the daemon dies', async () => {
  use(INSTALLED);
  void runner.startDaemon();
  expect(readersOf(await runner.recognizeImagesBatch(['a', 'b']))).toEqual(Array(2).fill('ocr_onnx_daemon'));
  expect(readersOf(await runner.recognizeImagesBatch(['a', 'crash-daemon']))).toEqual(
    Array(2).fill('ocr_onnx'),
  );
  expect(runner.getDaemonStatus().state).toBe('unavailable');
});

test.each([
  ['lost', () => ({}), '批量OCR结果解析失败：组件未返回完整的逐页结果'],
  ['no-module', () => ({}), '批量OCR进程退出码: 1\n'],
  ['hang', () => ({ timeoutMs: 300 }), '批量OCR超时（0.3秒，共 2 张图片）'],
  ['hang', () => ({ cancelSignal: AbortSignal.timeout(300) }), '任务已取消'],
])('a list that ends by "%s" says why', async (image, limits, text) => {
  use(INSTALLED);
  await expect(runner.recognizeImagesBatch(['a', image], limits())).rejects.toThrow(text);
});

test('an installed build names an engine that it does not have', async () => {
  use(resolveOcrSetup(true, { MORVEK_OCR_ENGINE: ' Other ' }));
  const { error } = await runner.recognizeImage('a');
  expect(error).toContain('[OCR_RUNTIME_UNAVAILABLE] 无法识别环境变量 MORVEK_OCR_ENGINE=Other。');
});

test('the health check loads the real models, and its report holds no path', async () => {
  use(REAL);
  expect(await runner.checkAvailability()).toBe(true);
  use({ ...REAL, onnxModelDir: folder });
  const { available, diagnosticSummary } = await runner.checkAvailabilityWithDiagnostic();
  expect(available).toBe(false);
  expect(diagnosticSummary).toContain('❌ import onnxruntime 失败');
  expect(diagnosticSummary).not.toContain(folder);
});

test('an engine is tried until it has loaded once, and one that is late is not called missing', async () => {
  const counting = mkdtempSync(join(folder, 'counting-'));
  const scriptPath = join(counting, 'ocr_onnx.js');
  writeFileSync(
    scriptPath,
    `const { appendFileSync, readFileSync } = require('node:fs');
    appendFileSync(__filename + '.runs', '.');
    if (readFileSync(__filename + '.runs').length > 1) console.log('OK');`,
  );
  use({ ...REAL, scriptPath });
  expect(await runner.checkAvailability()).toBe(false);
  expect(await Promise.all([runner.checkAvailability(), runner.checkAvailability()])).toEqual([true, true]);
  expect(await runner.checkAvailability()).toBe(true);
  const runs = readFileSync(`${scriptPath}.runs`, 'utf8').length;
  // The failed one is also tried for the report.
  expect(runs).toBeLessThanOrEqual(3);
  await expect(canLoadAnyEngine(REAL, 1)).rejects.toThrow('电脑可能正忙');
});
