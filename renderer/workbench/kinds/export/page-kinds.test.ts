/*
 * Checks what page exports hand over besides their masks: places that stay readable, and the
 * reading of the page. The export kinds are called directly on hand-made entities, without
 * building a plan. Some kept matches then go through `groupMasksByPage`, which finds them again
 * only if they carry their page and boxes.
 */
import { expect, test } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { withAdjustedBox } from '#renderer/review/pages/geometry/entity-boxes.ts';
import type { PageReviewDraft } from '#renderer/review/pages/page-review-contract.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { IMAGE_EXPORT, PDF_EXPORT, PDF_TEXT_EXPORT } from '#renderer/workbench/kinds/export/page-kinds.ts';
import { groupMasksByPage } from '#shared/geometry/pdf-mask-geometry.ts';

test('the place of a deleted finding goes along, as one that stays readable', () => {
  const bbox = { x: 20, y: 100, width: 30, height: 10, pageNumber: 2 };
  const deleted = {
    ...{ id: 'a', type: 'name_cn', text: '李敏霞', startOffset: 2, endOffset: 5, deleted: true },
    meta: { bbox, bboxCoordinateSpace: 'pdf-page-top', reviewState: { status: 'rejected' } },
  } as ReviewEntity;
  // As in `buildExportPlan`, the finding is in both lists. Its box was never moved, so it yields
  // one match and no second one for a place left behind.
  const kept = PDF_EXPORT.keptMatches([deleted], [deleted]);
  expect(kept).toMatchObject([{ original: '李敏霞' }]);
  expect(groupMasksByPage(kept).get(2)?.[0].meta.bboxes).toMatchObject([bbox]);
});

test('a place that the user has moved a box away from stays readable on the page', () => {
  const bbox = { x: 20, y: 100, width: 30, height: 10, pageNumber: 2 };
  const entity = {
    ...{ id: 'a', type: 'name_cn', text: '李敏霞', startOffset: 2, endOffset: 5 },
    meta: { bbox, bboxCoordinateSpace: 'pdf-page-top' },
  } as ReviewEntity;
  const movedTo = (x: number, from = entity, width = 30) =>
    withAdjustedBox(from, 0, { ...bbox, x, width }, { 2: { width: 600, height: 800 } })!;
  // With no unmasked findings passed, whatever comes back stems from moved boxes alone.
  const leftBy = (moved: ReviewEntity, kind = PDF_EXPORT) => kind.keptMatches([], [moved]);
  // From 35 to 65 the box still overlaps its old place, 20 to 50, and nothing counts as left.
  expect(leftBy(movedTo(35))).toEqual([]);
  const [left] = leftBy(movedTo(200));
  // A text copy has no page: there the text is masked wherever it stands.
  expect([left.original, leftBy(movedTo(200), PDF_TEXT_EXPORT)]).toEqual(['', []]);
  expect(groupMasksByPage([left]).get(2)?.[0].meta.bboxes).toMatchObject([bbox]);
  // What a box was dragged over on its way is nothing that the user has uncovered.
  expect(leftBy(movedTo(20, movedTo(200)))).toEqual([]);
  // Moved to 200 and then to 300, it leaves one place, the first at 20.
  expect(leftBy(movedTo(300, movedTo(200)))).toMatchObject([{ meta: { bboxes: [bbox] } }]);
  // What its sides were drawn in over
  expect(leftBy(movedTo(30, movedTo(30, entity, 20), 10))).toMatchObject([
    { meta: { bboxes: [{ x: 20, width: 10 }] } },
    { meta: { bboxes: [{ x: 40, width: 10 }] } },
  ]);
});

test('a picture leaves with what was read on it, which the back end may have forgotten since', () => {
  const canonicalDocument = { text: '李敏霞' };
  // `pages` must exist even if empty, because the PDF kind reads `pdfType` from it.
  const item = { canonicalDocument, pages: {} } as BatchItem;
  for (const kind of [IMAGE_EXPORT, PDF_EXPORT])
    expect(kind.requestFields(item, {} as PageReviewDraft).reviewCanonicalDocument).toBe(canonicalDocument);
});
