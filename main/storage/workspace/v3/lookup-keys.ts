/*
 * Gathers the page numbers under which a finding is listed, from the finding itself, its meta, its
 * anchor and their boxes.
 */
import { codedError } from '#shared/errors.ts';
import { fieldsOf, isRecord } from '#shared/unknown-values.ts';
import { listOf } from './layout.ts';
import { isWithin } from './primitives/records.ts';

/** Page 0 holds what lies on no page. */
export function reviewEntityPages(entity: unknown): Set<number> {
  if (!isRecord(entity)) throw codedError('QAV_V3_DOCUMENT_INDEX_RECORD', '文档审查实体不是对象');
  const [meta, anchor] = [fieldsOf(entity.meta), fieldsOf(entity.anchor)];
  const pageOf = (place: unknown) => fieldsOf(place).pageNumber;
  const pages = new Set<number>();
  const add = (page: unknown) => {
    if (isWithin(page, 1)) pages.add(page);
  };
  // `??` skips what is missing, not what is refused: with `pageNumber` -1 on the finding and 1 in
  // its meta, this line adds nothing and the next one adds 1.
  add(pageOf(entity) ?? pageOf(meta) ?? pageOf(meta.bbox));
  for (const place of [meta, anchor, entity.bbox, meta.bbox]) add(pageOf(place));
  for (const boxes of [entity.bboxes, anchor.bboxes, meta.bboxes, entity._splitBboxes])
    for (const box of listOf(boxes)) add(pageOf(box));
  return pages.size > 0 ? pages : pages.add(0);
}
