import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useCaseStore } from './case-store.ts';

const getEnv = vi.fn();

beforeEach(() => {
  vi.stubGlobal('window', { pelno: { getEnv } });
  vi.stubGlobal('navigator', { onLine: true });
  setActivePinia(createPinia());
});
afterEach(() => vi.unstubAllGlobals());

test('any environment but "production" counts as development; a failed request changes nothing', async () => {
  const store = useCaseStore();
  getEnv.mockResolvedValueOnce({ mode: 'production', appVersion: '1.0.0', versions: {} });
  await store.fetchEnvironment();
  expect(store.environment).toMatchObject({ mode: 'production', appVersion: '1.0.0' });

  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  getEnv.mockRejectedValueOnce(new Error('gone'));
  await store.fetchEnvironment();
  expect(store.environment.mode).toBe('production');

  getEnv.mockResolvedValueOnce({ mode: 'test', versions: {} });
  await store.fetchEnvironment();
  expect(store.environment.mode).toBe('development');
});

test('tasks run from pending to their end, and the log tells of it', () => {
  const store = useCaseStore();
  expect(store.processingProgress).toBe(0);
  const [done, failed, waiting] = ['a.pdf', 'b.pdf', 'c.pdf'].map((name) =>
    store.addProcessingTask(name, `/in/${name}`),
  ) as [string, string, string];
  store.completeTask(done, { suggestedEvidenceType: 'id-card', confidence: 0.9, ocrText: '字'.repeat(60) });
  store.updateTaskProgress(failed, 50);
  store.failTask(failed, '无法读取');
  store.completeTask('task_unknown', {});

  expect(store.processingProgress).toBe(50);
  expect(store.completedTasks.map((task) => task.id)).toEqual([done]);
  expect(store.failedTasks).toMatchObject([{ id: failed, error: '无法读取', endTime: expect.any(String) }]);
  expect(store.processingLogs.slice(0, 2)).toMatchObject([
    { level: 'error', message: '文件处理失败: b.pdf', details: { error: '无法读取' } },
    { level: 'info', message: '文件处理完成: a.pdf', details: { ocrText: `${'字'.repeat(50)}...` } },
  ]);

  store.clearCompletedTasks();
  expect(store.processingTasks.map((task) => task.id)).toEqual([failed, waiting]);
});

test('the log keeps the newest hundred entries', () => {
  const store = useCaseStore();
  for (let index = 0; index < 101; index++) store.addLog('info', String(index));
  expect(store.processingLogs).toHaveLength(100);
  expect(store.processingLogs[0]?.message).toBe('100');
  store.clearLogs();
  expect(store.processingLogs.map((entry) => entry.message)).toEqual(['日志已清空']);
});
