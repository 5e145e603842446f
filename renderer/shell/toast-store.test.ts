import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useToastStore } from './toast-store.ts';

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
});
afterEach(() => vi.useRealTimers());

test('a toast leaves after its time in sight, and what waits behind it has its own', () => {
  const toast = useToastStore();
  const shownAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    return toast.newestFirst.map(({ title }) => title);
  };
  toast.error('六秒');
  shownAfter(1000);
  toast.success('三秒');
  expect(shownAfter(2999)).toEqual(['三秒', '六秒']);
  expect(shownAfter(1)).toEqual(['六秒']);
  expect(shownAfter(4999)).toEqual(['六秒']);
  expect(shownAfter(1)).toEqual([]);
  toast.success('已读');
  shownAfter(2000);
  toast.success('新');
  expect(shownAfter(0)).toEqual(['新']);
  expect(shownAfter(3000)).toEqual([]);
});

test('what must not be missed stays until somebody is there to read it', () => {
  vi.stubGlobal('window', new EventTarget());
  const toast = useToastStore();
  toast.warning('将保留原文', { timeoutMs: 8000, waitsForUser: true });
  vi.advanceTimersByTime(60_000);
  toast.success('已完成');
  vi.advanceTimersByTime(60_000);
  expect(toast.items).toHaveLength(1);
  window.dispatchEvent(new Event('pointermove'));
  vi.advanceTimersByTime(7999);
  expect(toast.items).toHaveLength(1);
  vi.advanceTimersByTime(1);
  expect(toast.items).toEqual([]);
  vi.unstubAllGlobals();
});

test('newest first, and in the order shown within one millisecond', () => {
  const toast = useToastStore();
  toast.info('旧');
  vi.advanceTimersByTime(1);
  toast.info('甲');
  toast.info('乙');
  expect(toast.newestFirst.map((item) => item.title)).toEqual(['甲', '乙', '旧']);
  expect(toast.items.map((item) => item.title)).toEqual(['旧', '甲', '乙']);
});

test('removing and clearing end the timers', () => {
  const toast = useToastStore();
  const id = toast.info('一');
  toast.info('二');
  toast.remove(id);
  toast.remove(id);
  expect(vi.getTimerCount()).toBe(1);
  toast.clear();
  expect(vi.getTimerCount()).toBe(0);
  expect(toast.items).toEqual([]);
});
