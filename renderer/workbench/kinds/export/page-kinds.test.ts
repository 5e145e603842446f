import { expect, test } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { PDF_EXPORT } from '#renderer/workbench/kinds/export/page-kinds.ts';
import { groupMasksByPage } from '#shared/geometry/pdf-mask-geometry.ts';

test('the place of a deleted finding goes along, as one that stays readable', () => {
  const bbox = { x: 20, y: 100, width: 30, height: 10, pageNumber: 2 };
  const deleted = {
    ...{ id: 'a', type: 'name_cn', text: '李敏霞', startOffset: 2, endOffset: 5, deleted: true },
    meta: { bbox, bboxCoordinateSpace: 'pdf-page-top', reviewState: { status: 'rejected' } },
  } as ReviewEntity;
  const kept = PDF_EXPORT.keptPlace!(deleted);
  expect(kept.original).toBe('李敏霞');
  expect(groupMasksByPage([kept]).get(2)?.[0].meta.bboxes).toMatchObject([bbox]);
});
