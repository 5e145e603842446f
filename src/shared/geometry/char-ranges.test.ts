import { expect, test } from 'vitest';
import { estimateCharRangeGeometry } from './char-ranges.ts';

test('a wide character takes twice the room of a narrow one', () => {
  expect(estimateCharRangeGeometry('合同12', 2, 4, 60)).toEqual({ offset: 40, width: 20 });
});
