/*
 * Checks that a question put to the confirm store settles with the answer of the button pressed,
 * or with false once a newer one replaces it. `open` returns a promise that stays pending until
 * then, so the tests press first and await afterwards.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test } from 'vitest';
import { useConfirmStore } from './confirm-store.ts';

beforeEach(() => setActivePinia(createPinia()));

test('each button has its answer, and a newer question answers the older one with false', async () => {
  const confirm = useConfirmStore();
  // With no question open, a press must do nothing.
  confirm.confirm();

  const replaced = confirm.open({ title: '一' });
  const confirmed = confirm.open({ title: '二' });
  expect(confirm.active?.title).toBe('二');
  expect(await replaced).toBe(false);
  confirm.confirm();
  expect(await confirmed).toBe(true);

  const third = confirm.open({ title: '三', extraText: '不保存' });
  confirm.extra();
  expect(await third).toBe('extra');
  expect(confirm.active).toBeNull();
});

test('the caller can ask again as soon as it has its answer', async () => {
  const confirm = useConfirmStore();
  const both = confirm.open({ title: '一' }).then(() => confirm.open({ title: '二' }));
  confirm.confirm();
  // The second `open` runs in a promise callback after `confirm` returns, hence the polling.
  await expect.poll(() => confirm.active?.title).toBe('二');
  confirm.cancel();
  expect(await both).toBe(false);
});
