import { expect, test } from 'vitest';
import { entityAt, idsOf } from '#tests/helpers/review-entities.ts';
import { normalizeDocxReviewEntities, reconcileDocxReviewEntities } from './docx-entities.ts';

test('a raw finding gets an id, a clean range, its note and its surroundings; its twin goes', () => {
  const text = '正文\n[脚注 2] 张三与 张三 签约';
  const raw = {
    type: 'name',
    original: ' 张三 ',
    position: { start: 13, end: 17 },
    meta: { region: 'footnote' },
  };
  expect(normalizeDocxReviewEntities([raw, { ...raw, type: 'name_cn' }], text)).toMatchObject([
    {
      id: 'entity-0',
      text: '张三',
      startOffset: 14,
      endOffset: 16,
      selectionContextAfter: ' 签约',
      meta: { noteId: 2, noteOccurrenceIndex: 1 },
    },
  ]);
});

test('neither a second box on a picture nor a text added again after its deletion is taken for a twin', () => {
  const boxAt = (x: number) => ({
    type: 'other',
    text: '标记',
    meta: { imageBbox: { x, y: 0, width: 5, height: 5 } },
  });
  expect(normalizeDocxReviewEntities([boxAt(0), boxAt(50)])).toHaveLength(2);
  const twice = [
    entityAt('gone', '张三', 0, { deleted: true }),
    entityAt('again', '张三', 0, { confirmed: true }),
  ];
  expect(idsOf(normalizeDocxReviewEntities(twice))).toEqual(['again']);
  expect(idsOf(reconcileDocxReviewEntities([entityAt('new', '张三', 0)], twice, true))).toEqual(['again']);
});

test('a new detection keeps decisions and ids, and brings no moved finding back', () => {
  const [open, deleted, moved, stale] = normalizeDocxReviewEntities([
    entityAt('open', '张三', 0),
    entityAt('deleted', '李四', 5, { deleted: true }),
    entityAt('moved', '王五', 10),
    entityAt('stale', '赵六', 15),
  ]);
  const reviewed = [open, deleted, { ...moved, text: '王五六', endOffset: 13, confirmed: true }, stale];
  const fresh = [
    entityAt('x', '张三', 0, { score: 1 }),
    entityAt('y', '李四', 5),
    entityAt('z', '王五', 10),
    entityAt('stale', '钱七', 20),
  ];
  expect(reconcileDocxReviewEntities(fresh, reviewed, true)).toMatchObject([
    { id: 'open', score: 1 },
    { id: 'deleted', deleted: true },
    { id: 'docx-20-22-name_cn' },
    { id: 'moved', text: '王五六' },
  ]);
  expect(reconcileDocxReviewEntities(fresh, reviewed).slice(0, 4)).toEqual(reviewed);
});
