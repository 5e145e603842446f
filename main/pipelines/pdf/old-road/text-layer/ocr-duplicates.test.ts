import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { dropDuplicatesOfOcrMatches } from './ocr-duplicates.ts';

test('a match is dropped only where recognition found the same in the same place', () => {
  const at = (pageNumber: number, x: number, text = '张三'): PIIMatch => ({
    ...matchAt('name', text, 0),
    pageNumber,
    bbox: { x, y: 0, width: 100, height: 10 },
  });
  const kept = [at(2, 85), at(3, 0), at(2, 0, '李四')];
  expect(dropDuplicatesOfOcrMatches([at(2, 80), ...kept], [at(2, 0, '张 三')])).toEqual(kept);
});
