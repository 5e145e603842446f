/*
 * Checks on a faked clock that waitForDelivery reports a waiting recognition once and then stays
 * silent until something else changes, though the text of each answer differs.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { newConversation, waitForDelivery } from './conversation.ts';

test('the assistant hears once that a recognition waits, not every second of it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const heldFor = (seconds: number) => ({
    status: 'waiting_for_human_review',
    userMessage: `已等待约 ${seconds} 秒`,
    recognitionHold: { waitedMs: seconds * 1000, imageLike: false },
    wait: { retry: true },
  });
  const answers = [heldFor(1), heldFor(9), { status: 'sanitized_artifact_ready', userMessage: '已交付' }];
  const turn = {
    conversation: newConversation(),
    deadline: Date.now() + 60_000,
    ask: async () => answers.shift()!,
  };
  const nextStatus = async () => {
    const delivery = waitForDelivery(turn, { jobId: 'a' });
    // The second call gets the hold of 9 seconds, whose news equals that of 1 second, and pauses a
    // second before it asks again. Five seconds cover that.
    await vi.advanceTimersByTimeAsync(5000);
    return (await delivery).status;
  };
  expect(await nextStatus()).toBe('waiting_for_human_review');
  expect(await nextStatus()).toBe('sanitized_artifact_ready');
});
