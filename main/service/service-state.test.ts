import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { codedError } from '#shared/errors.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import type { FolderScan } from './folders/folder-scan.ts';
import {
  addCleanupPath,
  expireFolderSessions,
  recordApplyReceipt,
  resolveRequestId,
  type ServiceState,
} from './service-state.ts';
import { isCancellationError } from './tasks/task-cancellation.ts';

let state: ServiceState;

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000_000 });
  state = serviceStateWith();
});
afterEach(() => vi.useRealTimers());

const running = () => ({ state: 'running', senderId: 1, updatedAt: Date.now() }) as const;
const completed = () => ({
  state: 'completed' as const,
  senderId: 1,
  updatedAt: Date.now(),
  receipt: { success: false as const, error: '' },
});

it('keeps the newest hundred receipts of finished exports for a quarter of an hour, running ones for good', () => {
  for (let count = 0; count < 101; count += 1) recordApplyReceipt(state, `running ${count}`, running());
  expect(state.applyReceipts.size).toBe(101);
  state.applyReceipts.clear();

  for (let count = 0; count < 101; count += 1) recordApplyReceipt(state, `${count}`, completed());
  expect([state.applyReceipts.size, state.applyReceipts.has('0'), state.applyReceipts.has('1')]).toEqual([
    100,
    false,
    true,
  ]);
  vi.advanceTimersByTime(20 * 60_000);
  expect(state.applyReceipts.has('1')).toBe(true);
  recordApplyReceipt(state, 'next', running());
  expect([...state.applyReceipts.keys()]).toEqual(['next']);
});

it('forgets folder sessions after twelve hours', () => {
  state.folderExportSessions.set('old', { outputRoot: '/a', createdAt: Date.now() });
  vi.advanceTimersByTime(12 * 3_600_000);
  state.folderScanSessions.set('new', { result: {} as FolderScan, createdAt: Date.now() });
  expireFolderSessions(state);
  expect(state.folderExportSessions.size).toBe(1);
  vi.advanceTimersByTime(1000);
  expireFolderSessions(state);
  expect([state.folderExportSessions.size, state.folderScanSessions.size]).toEqual([0, 1]);
});

it('notes files to delete only for requests that run', () => {
  const cleanupPaths = new Set<string>();
  state.requests.set('a', { cleanupPaths } as never);
  addCleanupPath(state.requests, 'a', ' /tmp/x ');
  addCleanupPath(state.requests, 'a', '  ');
  addCleanupPath(state.requests, 'unknown', '/tmp/y');
  expect([...cleanupPaths]).toEqual(['/tmp/x']);
});

it('makes an id for a request without one', () => {
  expect(resolveRequestId(' mine ', 'apply_')).toBe('mine');
  expect(resolveRequestId('  ', 'apply_')).toMatch(/^apply_1000000000_[0-9a-f]+$/);
});

it.each([
  [{ code: 'MARKDOWN_SAVE_CANCELLED' }, true],
  [codedError('TASK_CANCELLED', '窗口已关闭，已取消后台处理'), true],
  [new Error('已取消'), false],
  [null, false],
])('tells a cancellation from a failure: %s', (error, expected) => {
  expect(isCancellationError(error)).toBe(expected);
});
