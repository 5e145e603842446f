import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { boxesOfMatch, pageNumberOfMatch } from './match-place.ts';

test('a match gives its page and its usable boxes, wherever it carries them', () => {
  const box = { x: 1, y: 2, width: 3, height: 4 };
  const base: PIIMatch = {
    type: 'phone',
    original: '1',
    masked: '*',
    position: { start: 0, end: 1 },
    confidence: 1,
    meta: {},
  };
  expect([pageNumberOfMatch(base), boxesOfMatch(base)]).toEqual([0, []]);
  const inMeta = { ...base, meta: { bbox: { ...box, pageNumber: 3 } } };
  expect([pageNumberOfMatch(inMeta), boxesOfMatch(inMeta)]).toEqual([3, [{ ...box, pageNumber: 3 }]]);
  const listed = { ...base, pageNumber: 2, bboxes: [{ ...box, width: 0 }, box], meta: { pageNumber: 9 } };
  expect([pageNumberOfMatch(listed), boxesOfMatch(listed)]).toEqual([2, [box]]);
});
