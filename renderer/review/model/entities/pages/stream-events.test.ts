/*
 * Checks which box sources make a finding wait and which pages an event counts as located. An
 * event with placeholders alone gives no page, while a single real box on page 2 also brings in
 * the event's own page 5.
 */
import { expect, it } from 'vitest';
import type { PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { isBboxPendingLocate, markBboxPendingLocate, refinedBboxPages } from './stream-placement.ts';

const placed = (bboxSource: PIIMatchMeta['bboxSource'], pageNumber?: number) => ({
  type: 'name_cn',
  pageNumber,
  meta: { bboxSource },
});

it('lets only placeholders wait, until an event brings real boxes for their page', () => {
  const sources = ['default', 'block-proportional', 'line-refined', 'block'] as const;
  expect(sources.map((source) => isBboxPendingLocate(markBboxPendingLocate(placed(source))))).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect([...refinedBboxPages({ pageNumber: 5, matches: [placed('default', 1)] })]).toEqual([]);
  expect([
    ...refinedBboxPages({ pageNumber: 5, matches: [placed('default', 1), placed('block', 2)] }),
  ]).toEqual([2, 5]);
});
