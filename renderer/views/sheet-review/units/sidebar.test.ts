import { expect, test } from 'vitest';
import { computed, ref } from 'vue';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { SheetReview } from '../use-sheet-review.ts';
import { useSheetSidebar } from './sidebar.ts';

const markOf = (id: string, target: TableEntity['target'], start: number): TableEntity => ({
  ...{ id, target, start, end: start + 4, sheetId: 's', cellRef: 'A1', type: 'org_name', text: '青禾商贸' },
  ...{ replacement: '', action: 'pseudonym', deleted: false, selected: true, manual: false },
});

test('what a formula holds and shows is listed once, and freed with the last place that shows it', () => {
  const marks = [markOf('first', 'value', 0), markOf('second', 'value', 9), markOf('literal', 'formula', 0)];
  const deleted: string[][] = [];
  const state = {
    ...{ liveMarks: ref(marks), entities: ref(marks), isRecognising: ref(false), isPreview: ref(false) },
    ...{ draft: ref({}), session: ref({}), isNamePart: ref(() => false) },
  };
  const marking = { deleteMarks: (gone: { id: string }[]) => deleted.push(gone.map(({ id }) => id)) };
  const preview = { entries: computed(() => []), mode: ref('') };
  const review = { state, marking, preview, selecting: {}, search: {}, audit: {} };
  const { list } = useSheetSidebar(review as unknown as SheetReview);
  expect(list.value.entities.map(({ id }) => id)).toEqual(['first', 'second']);
  list.value.remove({ ids: ['first'] } as Parameters<typeof list.value.remove>[0]);
  list.value.remove({ ids: ['first', 'second'] } as Parameters<typeof list.value.remove>[0]);
  expect(deleted).toEqual([['first'], ['first', 'second', 'literal']]);
});
