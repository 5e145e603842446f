import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withCodedNames } from './coded-names.ts';

/** The text with ⟦ ⟧ around all that is masked; in what is given they stand around what other rules have found. */
function settled(marked: string): string {
  const text = marked.replace(/[⟦⟧]/g, '');
  const found = [...marked.matchAll(/⟦([^⟧]+)⟧/g)].map(({ 1: original, index }, at) =>
    matchAt(/^\d/.test(original) ? 'contract_amount' : 'name_cn', original, index - 2 * at),
  );
  let shown = text;
  const last = (a: { position: { start: number } }, b: { position: { start: number } }) =>
    b.position.start - a.position.start;
  for (const { position } of withCodedNames(text, found).sort(last))
    shown = `${shown.slice(0, position.start)}⟦${shown.slice(position.start, position.end)}⟧${shown.slice(position.end)}`;
  return shown;
}

test.each([
  ['⟦钱X2⟧称未收到。给钱X⟦25400元⟧', '⟦钱X2⟧称未收到。给⟦钱X2⟧⟦5400元⟧'],
  ['⟦孙X2⟧到庭，⟦孙X2⟧8760、周X⟦13760元⟧', '⟦孙X2⟧到庭，⟦孙X2⟧⟦8760⟧、⟦周X⟧⟦13760元⟧'],
  // No sum begins with 0, and nothing says that a number alone is one.
  ['⟦孙X2⟧于孙X2019年入职，型号金X5000', '⟦孙X2⟧于孙X2019年入职，型号金X5000'],
  ['给钱X⟦25400元⟧', '给钱X⟦25400元⟧'],
])('%s: name and sum are told apart', (marked, expected) => {
  expect(settled(marked)).toBe(expected);
});
