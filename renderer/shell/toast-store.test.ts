import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useToastStore } from './toast-store.ts';

beforeEach(() => {
  vi.useFakeTimers();
  setActivePinia(createPinia());
});
afterEach(() => vi.useRealTimers());

test('toasts leave after the time of their type, or the time asked for', () => {
  const toast = useToastStore();
  toast.success('两秒后仍在');
  toast.error('更久');
  toast.error('五秒', { timeoutMs: 5000 });
  const shownAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    return toast.items.map((item) => item.title);
  };
  expect(shownAfter(2999)).toHaveLength(3);
  expect(shownAfter(1)).toEqual(['更久', '五秒']);
  expect(shownAfter(2000)).toEqual(['更久']);
  expect(shownAfter(1000)).toEqual([]);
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
