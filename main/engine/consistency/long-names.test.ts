import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { withLongNames } from './long-names.ts';

/** The people of a text in which ⟦ ⟧ stand around what was found. */
function people(marked: string): string[] {
  const text = marked.replace(/[⟦⟧]/g, '');
  const found = [...marked.matchAll(/⟦([^⟧]+)⟧/g)].map(({ 1: name, index }, at) =>
    matchAt('name_cn', name, index - 2 * at),
  );
  return textsOf(withLongNames(text, found));
}

test.each([
  ['⟦沈青⟧ , 周沈一禾', ['沈青', '周沈一禾']],
  ['⟦周沈一⟧禾、⟦沈青⟧', ['周沈一禾', '沈青']],
  ['⟦沈青⟧；⟦周沈⟧一禾；⟦李知秋⟧', ['沈青', '周沈一禾', '李知秋']],
  ['⟦沈青⟧、⟦李文⟧博士、⟦李知秋⟧', ['沈青', '李文', '李知秋']],
  ['⟦沈青⟧、⟦李知秋⟧等', ['沈青', '李知秋']],
  ['⟦沈青⟧、安全生产、⟦李知秋⟧', ['沈青', '李知秋']],
  ['⟦沈青⟧、和⟦李知秋⟧', ['沈青', '李知秋']],
  ['⟦沈青⟧、周沈一禾、水电', ['沈青']],
])('among the people of a list stand %s', (marked, names) => {
  expect(people(marked)).toEqual(names);
});
