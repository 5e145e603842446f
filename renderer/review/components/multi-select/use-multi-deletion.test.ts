import { expect, onTestFinished, test } from 'vitest';
import { effectScope, shallowReactive } from 'vue';
import { type MultiDeletionHost, type UndoDeletion, useMultiDeletion } from './use-multi-deletion.ts';

function start(remove: MultiDeletionHost['remove']) {
  const host = shallowReactive({ scopeKey: 'a.docx', isKeyActive: () => true, remove });
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  return { host, ...scope.run(() => useMultiDeletion(host))! };
}

test('a deletion that ends after the document was switched leaves the new one alone', async () => {
  let finish = (_undo: UndoDeletion) => {};
  const { host, select, selected, undos, deleteSelected } = start(
    () =>
      new Promise((resolve) => {
        finish = resolve;
      }),
  );
  select(['old']);
  const deletion = deleteSelected();
  host.scopeKey = 'b.docx';
  select(['new']);
  finish(() => 1);
  await deletion;
  expect([[...selected.value], undos.value]).toEqual([['new'], []]);
});

test('twenty deletions can be undone, newest first, and a failed undo can be tried again', async () => {
  const undone: string[] = [];
  let fails = true;
  const { select, deleteSelected, undoLast, message } = start(([key]) => () => {
    if (fails) throw new Error('busy');
    return undone.push(key);
  });
  for (let key = 1; key <= 21; key++) {
    select([String(key)]);
    await deleteSelected();
  }
  await undoLast();
  expect(message.value).toBe('撤销未完成，请重试');
  fails = false;
  for (let turn = 0; turn < 21; turn++) await undoLast();
  expect([undone[0], undone.at(-1)]).toEqual(['21', '2']);
});
