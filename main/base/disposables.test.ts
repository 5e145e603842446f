/*
 * Checks that `disposeAll` reaches each registered item exactly once, though one throws and
 * another removes itself meanwhile.
 */
import { expect, it, vi } from 'vitest';
import { disposables, disposeAll } from './disposables.ts';

it('ends each by itself, though one fails and another leaves meanwhile', () => {
  const failing = {
    dispose: vi.fn(() => {
      throw new Error('already gone');
    }),
  };
  const leaving = { dispose: vi.fn(() => void disposables.delete(leaving)) };
  const last = { dispose: vi.fn() };
  for (const item of [failing, leaving, last]) disposables.add(item);
  disposeAll();
  for (const { dispose } of [failing, leaving, last]) expect(dispose).toHaveBeenCalledOnce();
  // `disposeAll` takes nothing out itself: only the item that deleted itself is gone.
  expect([...disposables]).toEqual([failing, last]);
  disposables.clear();
});
