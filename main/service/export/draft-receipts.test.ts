import { expect, it, vi } from 'vitest';
import { DraftSaveReceipts, type DraftSaveResult } from './draft-receipts.ts';

const RUNNING = { success: false, error: 'DRAFT_SAVE_ALREADY_RUNNING' };

it('runs a save once for each request id, and only its page learns the result', async () => {
  const receipts = new DraftSaveReceipts();
  let finish!: (result: DraftSaveResult) => void;
  const action = vi.fn(() => new Promise<DraftSaveResult>((resolve) => (finish = resolve)));
  const first = receipts.save(1, 'a', action);
  expect(await receipts.save(1, 'a', action)).toEqual(RUNNING);
  finish({ success: true, path: '/x' });
  expect(await first).toEqual({ success: true, path: '/x' });
  expect(await receipts.save(1, 'a', action)).toEqual({ success: true, path: '/x' });
  expect(await receipts.save(2, 'a', action)).toEqual(RUNNING);
  expect(receipts.query(2, 'a')).toBeUndefined();
  expect(action).toHaveBeenCalledOnce();
  const failed = await receipts.save(1, 'b', () => Promise.reject(new Error('disk full')));
  expect(failed).toEqual({ success: false, error: 'DRAFT_SAVE_FAILED' });
});

it('forgets the oldest finished save, never a running one', async () => {
  const receipts = new DraftSaveReceipts();
  void receipts.save(1, 'running', () => new Promise(() => undefined));
  for (let index = 0; index < 512; index += 1) {
    await receipts.save(1, `r${index}`, async () => ({ success: true }));
  }
  expect(receipts.query(1, 'r0')).toBeUndefined();
  expect(receipts.query(1, 'r1')).toEqual({ success: true });
  expect(await receipts.save(1, 'running', async () => ({ success: true }))).toEqual(RUNNING);
});
