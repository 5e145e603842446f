import { expect, test, vi } from 'vitest';
import { computed, nextTick, ref, shallowRef } from 'vue';
import type { ConfirmAnswer } from '#renderer/shell/confirm-store.ts';
import { entityAt, idsOf } from '#tests/helpers/review-entities.ts';
import { applyOcrTextCorrection } from '../entities/ocr-correction.ts';
import { useDocumentSearch } from './document-search.ts';
import { useManualEntityAdd } from './manual-entity-add.ts';
import { useReviewSelection } from './review-selection.ts';
import { useReviewSelectionOps } from './selection-ops.ts';
import { SingleActiveJobQueue } from './single-active-job-queue.ts';
import { TaskPowerClock } from './task-power-clock.ts';

function review(answer: ConfirmAnswer = true) {
  const entities = shallowRef([
    entityAt('own', '王五', 9, { userAdded: true }),
    entityAt('a', '张三', 0),
    entityAt('b', '李四', 3),
    entityAt('c', '张 三', 6),
  ]);
  const live = computed(() => entities.value.filter(({ deleted }) => !deleted));
  const selection = useReviewSelection({ entities, visibleEntities: live, revealEntity() {} });
  const ops = useReviewSelectionOps({
    entities,
    selection,
    confirmStore: { open: async () => answer },
    markEntitiesAsFP(ids) {
      entities.value = entities.value.flatMap((one) =>
        !ids.includes(one.id) ? one : one.userAdded ? [] : { ...one, deleted: true },
      );
    },
    replaceEntities(list) {
      entities.value = [...list];
    },
  });
  return { entities, live, selection, ops };
}

test('the arrows walk round a group', () => {
  const { selection } = review();
  expect([selection.cycleSelectedEntityGroup('prev'), selection.selectVisibleEntityEdge('prev')]).toEqual([
    false,
    true,
  ]);
  selection.cycleSelectedEntityGroup('next');
  expect(selection.selectedEntityId.value).toBe('a');
});

test.each([
  ['the next of the same text', 'a', ['a'], 'c'],
  ['the first of them behind the last', 'c', ['c'], 'a'],
  ['the next of any text', 'b', ['b'], 'c'],
  ['the first of all behind the last', 'c', ['a', 'c'], 'own'],
  ['nothing when none is left', 'b', ['own', 'a', 'b', 'c'], null],
  ['what was selected already', 'b', ['a'], 'b'],
])('after a deletion %s is selected', (_, selected, going, next) => {
  const { selection } = review();
  selection.selectEntity(selected);
  selection.leaveSelection(new Set(going));
  expect(selection.selectedEntityId.value).toBe(next);
});

test.each<[ConfirmAnswer, string[], boolean]>([
  [true, ['a'], false],
  ['extra', [], true],
])('selected findings are confirmed and deleted after the answer %s', async (answer, confirmed, stays) => {
  const { entities, live, selection, ops } = review(answer);
  selection.toggleEntitySelection('a');
  await ops.confirmBatchConfirmEntities();
  expect(idsOf(entities.value.filter((one) => one.confirmed))).toEqual(confirmed);
  selection.selectedEntityIds.value = new Set(['a']);
  await ops.confirmBatchDeleteSelection();
  expect(idsOf(live.value).includes('a')).toBe(stays);
});

test('the search steps within its scope, and follows the findings without losing its place', async () => {
  const entities = shallowRef([entityAt('a', '张三', 3), entityAt('b', '张', 6), entityAt('c', '张兰', 9)]);
  const docSearchQuery = ref('');
  const shown: number[] = [];
  const search = useDocumentSearch({
    docSearchQuery,
    entities,
    documentText: ref('张三，张三，张三，张兰'),
    revealHit: ({ start }) => shown.push(start),
  });
  docSearchQuery.value = ' 张三 ';
  await nextTick();
  search.setDocSearchScope('out');
  search.navDocSearchInScope('prev');
  expect(search.docSearchCurrentDisplay.value).toBe(2);
  search.setDocSearchScope('in');
  const request = {
    recognizedText: '张兰',
    correctedText: '张三',
    targetType: '',
    source: 'manual-draw',
  } as const;
  const corrected = applyOcrTextCorrection(entities.value[2], request);
  entities.value = [];
  await nextTick();
  expect([shown, search.docSearchScope.value, search.docSearchCurrentDisplay.value]).toEqual([
    [0, 0, 6, 3],
    'all',
    2,
  ]);
  entities.value = [corrected];
  expect([search.docSearchCount.value, search.docSearchInCount.value]).toEqual([4, 1]);
});

test('typed texts are added once each, and stay in the dialog when that fails', async () => {
  const addText = vi.fn().mockRejectedValueOnce(new Error('failed'));
  const add = useManualEntityAdd({ addText });
  add.openManualTextAddDialog();
  ['a@b.cn', ' a@b.cn ', 'a@b.cn', ''].forEach((text, index) => {
    const row = add.manualTextAddRows.value[index];
    if (index === 2) add.selectManualTextAddType(row, 'other');
    row.text = text;
    add.handleManualTextRowInput(row);
    add.addManualTextAddRow();
  });
  await expect(add.submitManualTextAddDialog()).rejects.toThrow('failed');
  expect(add.manualTextAddDialogVisible.value).toBe(true);
  await Promise.all([add.submitManualTextAddDialog(), add.submitManualTextAddDialog()]);
  expect(addText.mock.calls.slice(1).flat()).toEqual([
    { text: 'a@b.cn', type: 'email' },
    { text: 'a@b.cn', type: 'other' },
  ]);
  expect(add.manualTextAddDialogVisible.value).toBe(false);
});

test('the clock stands still in sleep, and a late answer does not turn it back', () => {
  const clock = new TaskPowerClock(() => 1000);
  const asleep = { suspended: true, suspendedAt: 300, totalSleepMs: 0, revision: 1 };
  clock.update(asleep);
  expect([clock.suspended, clock.awakeNow()]).toEqual([true, 300]);
  clock.update({ suspended: false, suspendedAt: null, totalSleepMs: 600, revision: 2 });
  expect([clock.update(asleep), clock.suspended, clock.awakeNow()]).toEqual([false, false, 400]);
});

test('a waiting job keeps its place when it is offered again', () => {
  const queue = new SingleActiveJobQueue<{ jobId: string; at: number }>();
  expect([...'ABCBA'].map((jobId, at) => queue.offer({ jobId, at }))).toEqual([
    true,
    false,
    false,
    false,
    true,
  ]);
  expect([queue.finish('C'), queue.finish('A')]).toEqual([null, { jobId: 'B', at: 3 }]);
  queue.discard('C');
  expect([queue.finish('B'), queue.activeId]).toEqual([null, null]);
});
