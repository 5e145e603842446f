import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { findSumsBehindPeople } from './sums-behind-people.ts';

/** The sums that are found in a text in which ⟦ ⟧ stand around people and sums that are known. */
function sums(marked: string): string[] {
  const text = marked.replace(/[⟦⟧]/g, '');
  const known = [...marked.matchAll(/⟦([^⟧]+)⟧/g)].map(({ 1: found, index }, at) =>
    matchAt(found!.endsWith('元') ? 'contract_amount' : 'name_cn', found!, index - 2 * at),
  );
  return textsOf(findSumsBehindPeople(text, known));
}

const PAID = '1⟦沈方⟧⟦100元⟧2⟦林舟⟧⟦50元⟧3⟦钱康⟧⟦50元⟧4⟦赵文⟧⟦20元⟧5⟦周远⟧⟦20元⟧';

test.each([
  [`${PAID}\n另一班：⟦沈岚⟧50⟦林晓舟⟧17.45⟦钱乐⟧30⟦周青⟧35岁`, ['50', '17.45', '30']],
  ['1⟦沈方⟧⟦100元⟧2⟦林舟⟧100 3⟦钱康⟧⟦50元⟧', ['100']],
  ['财务部⟦沈岚⟧⟦200元⟧、销售部⟦林晓舟⟧300、人事部⟦钱乐⟧100', ['300', '100']],
  ['学号 姓名 补助\n1 ⟦沈岚⟧⟦500元⟧\n2 ⟦林晓舟⟧600\n3 ⟦钱乐⟧700', ['600', '700']],
  // Marks
  ['⟦沈岚⟧85⟦林晓舟⟧90⟦钱乐⟧78⟦周青⟧92', []],
  [`${PAID}\n姓名 得赞成票\n1 ⟦沈岚⟧50 2 ⟦林晓舟⟧40 3 ⟦钱乐⟧30`, []],
  [`${PAID}\n证人⟦沈岚⟧2031年到庭，⟦林晓舟⟧、⟦钱乐⟧3次到庭`, []],
])('%s', (marked, expected) => {
  expect(sums(marked)).toEqual(expected);
});
