import type { IncomingEntity, ReviewEntity } from '../review-entity.ts';
import { isBadOffset } from './text/text-ranges.ts';

function firstOffset(...candidates: (number | undefined)[]): number {
  return candidates.find((offset) => !isBadOffset(offset)) ?? -1;
}

/** Gives a Markdown finding of a batch run an id, and its offsets in the scanned text. */
export function normalizeMarkdownBatchEntity(
  entity: IncomingEntity,
  index: number,
  idPrefix = 'markdown-batch-entity',
): ReviewEntity {
  const { meta = {}, position } = entity;
  const found = entity.original || entity.text || '';
  const start = firstOffset(meta.markdownScanStart, entity.scanStart, position?.start, entity.startOffset);
  let end = firstOffset(meta.markdownScanEnd, entity.scanEnd, position?.end, entity.endOffset);
  if (start < 0) end = -1;
  else if (end <= start) end = found ? start + found.length : -1;
  return {
    ...entity,
    id: entity.id?.trim() || `${idPrefix}-${index}`,
    text: entity.text ?? found,
    startOffset: start,
    endOffset: end,
    meta,
    ...(end > start && { position: { start, end } }),
  };
}
