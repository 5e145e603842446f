import { expect, it } from 'vitest';
import { toNumberArray } from './unknown-values.ts';

it.each([
  [
    [1, '2.5', 'x', Number.NaN],
    [1, 2.5],
  ],
  [new Float32Array([0.5, Number.POSITIVE_INFINITY, 2]), [0.5, 2]],
  [{ value: { value: ['3'] } }, [3]],
  [new DataView(new ArrayBuffer(2)), []],
  ['12', []],
  [null, []],
])('reads the numbers of %j', (value, numbers) => {
  expect(toNumberArray(value)).toEqual(numbers);
});
