import { expect, it } from 'vitest';
import { textSeeker } from './sought-texts.ts';

it.each([
  ['12500', '12\n500', 0],
  ['12500元', '数量\n12\n\n500元\n备注', 0],
  ['12500', '1\n2\n5\n0\n0', 1],
  ['12500', '合计12\n500元', 1],
  ['12,500.00', '12,\n500.00', 1],
  ['12 500', '12\n500', 1],
  ['35.6万元', '质保金\n35.6\n万元', 1],
])('of the sum %s, %j shows %i', (text, within, count) => {
  expect(textSeeker([{ text, type: 'contract_amount' }])(within)).toHaveLength(count);
});
