/*
 * Runs a Heartbeat on fake time through steady answers, a hang and a recovery, with `ask` handing
 * its resolver to `answer` during the hang so that the test decides when the reply comes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Heartbeat } from './heartbeat.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a page that stops answering is late once, and back once', async () => {
  const events: string[] = [];
  let answer = () => {};
  let isHanging = false;
  const heartbeat = new Heartbeat({
    ask: () =>
      new Promise<void>((resolve) => {
        if (isHanging) answer = resolve;
        else resolve();
      }),
    onLate: () => events.push('late'),
    onAnswer: () => events.push('back'),
  });
  heartbeat.start();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(events).toEqual([]);
  isHanging = true;
  // Beats come every 500 ms, so the third unanswered one reports late after 1,500 ms.
  await vi.advanceTimersByTimeAsync(2_000);
  expect(events).toEqual(['late']);
  await vi.advanceTimersByTimeAsync(10_000);
  isHanging = false;
  answer();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(events).toEqual(['late', 'back']);
  heartbeat.stop();
});
