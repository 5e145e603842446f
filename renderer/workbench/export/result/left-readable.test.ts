import { expect, test } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { toPageEntity } from '#renderer/review/pages/findings/page-entity.ts';
import { withAdjustedBox } from '#renderer/review/pages/geometry/entity-boxes.ts';
import { manualEntity } from '#renderer/review/pages/tools/manual-entity.ts';
import { createBatchItem, type FindingsDraft } from '#renderer/workbench/documents/batch-item.ts';
import { defaultReviewDraft } from '#renderer/workbench/hosting/default-draft.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { countLeftReadable } from './left-readable.ts';

const BOX = { x: 20, y: 100, width: 30, height: 10, pageNumber: 1 };
const mark = (id: string, type = 'name_cn') =>
  ({
    ...{ id, type, text: '李敏霞', startOffset: 2, endOffset: 5 },
    meta: { bbox: BOX, bboxCoordinateSpace: 'pdf-page-top' },
  }) as ReviewEntity;
const PAGE = { width: 600, height: 800 };
const movedTo = (x: number, moved = mark('a')) => withAdjustedBox(moved, 0, { ...BOX, x }, { 1: PAGE })!;
/** As recognition has measured it, in pixels. */
const deleted = (x = BOX.x) => ({
  ...mark('b'),
  deleted: true,
  meta: {
    bbox: { x: 2 * x, y: 200, width: 60, height: 20, pageNumber: 1 },
    ocrImageWidth: 1200,
    ocrImageHeight: 1600,
  },
});
/** As the question before the export leaves it. */
const keptAt = (x: number) => {
  const kept = manualEntity({ text: '李敏霞', type: 'name_cn' }, [{ ...BOX, x }], {});
  return { ...toPageEntity(kept, `kept-${x}`), deleted: true };
};
const drawn = (width: number, shape = 'rect') =>
  toPageEntity(manualEntity({ text: '', type: 'other' }, [{ ...BOX, width }], { shape }), 'drawn');

const guess = mark('a');
guess.meta = { ...guess.meta, anchorStatus: 'approximate', anchorReason: '回退默认框' };

test.each<[string, ReviewEntity[], number]>([
  ['moved from a guessed place onto its text', [movedTo(200, guess)], 0],
  ['moved a little', [movedTo(25)], 0],
  ['moved off its text', [movedTo(200)], 1],
  ['moved off its text, over which another one lies', [movedTo(200), mark('b')], 0],
  ['drawn over something without a text, and moved', [movedTo(200, mark('manual-1', 'seal'))], 0],
  ['moved off its text, over which another one was drawn', [movedTo(200), drawn(30)], 0],
  [
    'moved and then deleted, and drawn anew at one of its places',
    [{ ...movedTo(200), deleted: true }, drawn(30)],
    1,
  ],
  ['deleted, and drawn anew', [deleted(), drawn(28)], 0],
  ['deleted, and drawn over a guessed place', [{ ...guess, deleted: true }, drawn(30)], 1],
  ['deleted, and drawn too small', [deleted(), drawn(26)], 1],
  ['deleted, and drawn anew without its corners', [deleted(), drawn(30, 'circle')], 1],
  ['drawn anew, which says nothing of the next place', [movedTo(200), drawn(30), deleted(300)], 1],
  ['deleted, and then kept readable', [deleted(), keptAt(BOX.x)], 1],
  ['deleted, beside others that were kept readable', [deleted(), keptAt(60), keptAt(300)], 3],
  [
    'deleted, and another one whose place is a guess',
    [deleted(), { ...guess, id: 'c', deleted: true, startOffset: -1, endOffset: -1 }],
    2,
  ],
  ['deleted, as was a region drawn around it', [deleted(), { ...drawn(30), deleted: true }], 2],
])('a mark that was %s', (_, entities, count) => {
  startPage();
  const item = createBatchItem({ name: 'a.pdf', path: 'a.pdf', size: 1, type: '.pdf' }, 'pdf');
  item.canonicalDocument = { pages: [{ pageNumber: 1, ...PAGE }] } as never;
  item.reviewDraft = { ...(defaultReviewDraft(item) as FindingsDraft), entities } as FindingsDraft;
  expect(countLeftReadable(item, true)).toBe(count);
  // In a text a mark hides what it was made for, wherever it lies itself.
  const isMasked = entities.some(({ deleted, startOffset }) => !deleted && startOffset > 0);
  expect(countLeftReadable(item)).toBe(isMasked ? 0 : count);
});
