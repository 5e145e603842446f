/*
 * Presses "create" twice while the profiles are still being loaded and expects one new profile,
 * which is then the current one. The back end is a stub whose list grows with each creation.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import { effectScope } from 'vue';
import { useProfilesStore } from '#renderer/shell/profiles/profiles-store.ts';
import { useProfileEditor } from './profile-editor.ts';

const ok = async (data: unknown) => ({ success: true, data });

afterEach(() => vi.unstubAllGlobals());

test('what is pressed while the profiles are still being read happens, and once', async () => {
  const ids = ['system'];
  // `push` returns the new length, 2, so the index is 1 and the id 'new'.
  const create = vi.fn(() => ok({ id: ids[ids.push('new') - 1] }));
  const profiles = {
    list: () =>
      ok({ items: ids.map((id) => ({ id, name: id })), preferences: { defaultProfileId: 'system' } }),
    get: ({ id }: { id: string }) => ok({ id }),
    create,
  };
  vi.stubGlobal('window', Object.assign(new EventTarget(), { pelno: { profiles } }));
  setActivePinia(createPinia());
  const scope = effectScope();
  const editor = scope.run(() => useProfileEditor(() => {}))!;
  void editor.open();
  // Both calls wait for the opening; the first to go on bars the second.
  await Promise.all([editor.create(), editor.create()]);
  expect([create.mock.calls.length, useProfilesStore().current?.id]).toEqual([1, 'new']);
  scope.stop();
});
