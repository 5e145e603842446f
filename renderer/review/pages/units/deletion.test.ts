import { expect, test, vi } from 'vitest';
import { shallowRef } from 'vue';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import type { PageReviewProps } from '../page-review-contract.ts';
import { usePageDeletion } from './deletion.ts';

test.each([
  ['name_cn', '李敏霞', ['project-delete-entity'], []],
  ['seal', '印章', [], ['a']],
])('to delete a %s in all documents means the text, or else the very mark', (type, text, events, removed) => {
  startPage();
  const entity = { id: 'a', type, text, meta: {}, pageNumber: 1 } as ReviewEntity;
  const remove = vi.fn();
  const emit = vi.fn();
  const deletion = usePageDeletion({} as PageReviewProps, emit, {
    findings: { entities: shallowRef([entity]), liveEntity: () => entity, remove } as never,
    selection: { leaveSelection: () => {} } as never,
    pane: { onDismiss: () => {}, tellDeleted: () => {} } as never,
    ocrPages: () => [],
  });
  deletion.contextMenu.value = { x: 0, y: 0, entity, boxIndex: 0 };
  deletion.deleteInProject();
  expect(emit.mock.calls.map(([name]) => name)).toEqual(events);
  expect(remove.mock.calls.flatMap(([ids]) => ids)).toEqual(removed);
});
