import { expect, onTestFinished, test, vi } from 'vitest';
import { SaveReceipts } from './save-receipts.ts';

const ANSWER = { success: false, error: { code: 'ENOSPC', message: '' } } as const;
const save = async () => ANSWER;

test('a request id saves once, for one page', async () => {
  const receipts = new SaveReceipts();
  const counted = vi.fn(save);
  const answers = [1, 1, 2].map((page) => receipts.once(page, 'r', counted));
  expect([1, 2].map((page) => receipts.stateOf(page, 'r').state)).toEqual(['running', 'missing']);
  expect(await Promise.all(answers)).toMatchObject([
    ANSWER,
    ANSWER,
    { error: { code: 'WORKSPACE_SAVE_REQUEST_CONFLICT' } },
  ]);
  expect(counted).toHaveBeenCalledOnce();
  expect(receipts.stateOf(1, 'r')).toEqual({ state: 'completed', receipt: ANSWER });
});

test('receipts go by number and by age, but never while their save runs', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const receipts = new SaveReceipts();
  const states = () => ['slow', 'r0', 'r1'].map((id) => receipts.stateOf(1, id).state);
  void receipts.once(1, 'slow', () => new Promise(() => undefined));
  for (let number = 0; number < 100; number++) await receipts.once(1, `r${number}`, save);
  expect(states()).toEqual(['running', 'missing', 'completed']);
  vi.advanceTimersByTime(61 * 60_000);
  await receipts.once(1, 'late', save);
  expect([...states(), receipts.stateOf(1, 'r99').state]).toEqual([
    'running',
    'missing',
    'missing',
    'missing',
  ]);
});
