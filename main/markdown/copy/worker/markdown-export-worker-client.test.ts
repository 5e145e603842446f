import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { taskPowerState } from '#main/base/task-power-state.ts';
import { buildProgram } from '#tests/helpers/build-program.ts';
import { isAlive } from '#tests/helpers/is-alive.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';
import { MarkdownExportWorkerClient } from './markdown-export-worker-client.ts';

const program = await buildProgram('tests/helpers/markdown-export-stand-in.ts');
const cancelled = { name: 'AbortError', code: 'TASK_CANCELLED' };

let folder: string;
let client: MarkdownExportWorkerClient;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'markdown-exports-'));
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) vi.stubEnv(name, folder);
  client = new MarkdownExportWorkerClient(program);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

function requestFor(fileName: string, more: Partial<MarkdownExportRequest> = {}): MarkdownExportRequest {
  return {
    sourceKind: 'image',
    fileName,
    originalText: '',
    matches: [],
    preserveSourcePages: false,
    fullStar: false,
    allowExpandedRedaction: true,
    exemptedOriginals: [],
    ...more,
  };
}

const exportsLeft = async () => (await readdir(folder)).filter((name) => name.startsWith('tavrin-work-'));

it('runs one export after the other, each in a folder that goes with it', async () => {
  const first = new AbortController();
  const waiting = new AbortController();
  const started: string[] = [];
  const run = (name: string, controller?: AbortController) => {
    const onStage = () => started.push(name);
    return client.export(requestFor(name, { signal: controller?.signal, onStage }));
  };
  const outcomes = [run('wait', first), run('done', waiting), run('last')];
  waiting.abort();
  await expect(outcomes[1]).rejects.toMatchObject(cancelled);
  await expect.poll(() => started).toEqual(['wait']);
  expect(await exportsLeft()).toHaveLength(1);
  first.abort();
  await expect(outcomes[0]).rejects.toMatchObject(cancelled);
  const { markdown = '' } = await outcomes[2];
  expect(started).toEqual(['wait', 'last']);
  expect(dirname(markdown)).toBe(folder);
  await expect.poll(() => existsSync(markdown)).toBe(false);
});

it.each([
  ['refuse', 'MARKDOWN_WORKER_FAILED', 'Markdown 后台处理未能完成，请保留审查进度后重试。'],
  ['crash', 'MARKDOWN_WORKER_FAILED', 'Markdown 后台任务无法启动，请重试。'],
  ['exit', undefined, 'Markdown 后台任务提前结束'],
])('says nothing of the document when its thread fails: %s', async (fileName, code, message) => {
  const error = await client.export(requestFor(fileName)).catch((caught: Error) => caught);
  expect(error).toMatchObject({ message, ...(code && { code }) });
  expect(error).not.toHaveProperty('cause');
  expect(await exportsLeft()).toEqual([]);
  expect(await client.export(requestFor('next'))).toMatchObject({ success: true });
});

it('hands on the masked file when it stands, and gives up when there will be none', async () => {
  const converted = { markdown: '甲', durationMs: 0, peakRssBytes: 0 };
  const maskedFile = sleep(50).then(() => ({ converted }));
  expect(await client.export(requestFor('masked', { maskedFile }))).toMatchObject({ markdown: '甲' });
  const failed = sleep(50).then(() => Promise.reject(new Error('张三')));
  await expect(client.export(requestFor('masked', { maskedFile: failed }))).rejects.toThrow('未能完成');
  expect(await client.export(requestFor('next'))).toMatchObject({ success: true });
});

it('ends a thread that does not listen, with the converter that it started', async () => {
  const controller = new AbortController();
  const onStage = (stage: string) => stage === 'render' && controller.abort();
  const running = client.export(requestFor('hang', { signal: controller.signal, onStage }));
  await expect(running).rejects.toMatchObject(cancelled);
  const converter = Number(await readFile(join(folder, 'converter.pid'), 'utf8'));
  await expect.poll(() => isAlive(converter)).toBe(false);
  expect(await exportsLeft()).toEqual([]);
});

it('lets the time limits of its thread stand still while the computer sleeps', async () => {
  taskPowerState.suspend();
  try {
    expect(await client.export(requestFor('sleep'))).toMatchObject({ success: true });
  } finally {
    taskPowerState.resume();
  }
});
