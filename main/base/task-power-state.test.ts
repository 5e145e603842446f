import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { TaskPowerState } from './task-power-state.ts';

const HOUR = 3_600_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The clock goes on, but nothing runs. */
function sleep(state: TaskPowerState, ms: number): void {
  expect(state.suspend()).toBe(true);
  vi.setSystemTime(Date.now() + ms);
  expect(state.resume()).toBe(true);
}

it('counts awake time only, across any number of sleeps', () => {
  const state = new TaskPowerState();
  const start = state.awakeNow();
  const done = vi.fn();
  state.setTimeout(done, 10_000);
  vi.advanceTimersByTime(4_000);
  sleep(state, HOUR);
  vi.advanceTimersByTime(3_000);
  sleep(state, HOUR);
  vi.advanceTimersByTime(2_999);
  expect(done).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(done).toHaveBeenCalledOnce();
  expect(state.awakeNow() - start).toBe(10_000);
  expect(state.snapshot()).toEqual({
    suspended: false,
    suspendedAt: null,
    totalSleepMs: 2 * HOUR,
    revision: 4,
  });
});

it('starts a timer made during a sleep when the sleep ends', () => {
  const state = new TaskPowerState();
  const done = vi.fn();
  state.suspend();
  expect(state.suspend()).toBe(false);
  const cleared = state.setTimeout(done, -5);
  state.setTimeout(done, 100);
  vi.advanceTimersByTime(HOUR);
  state.clearTimeout(cleared);
  state.resume();
  expect(state.resume()).toBe(false);
  vi.advanceTimersByTime(99);
  expect(done).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(done).toHaveBeenCalledOnce();
});
