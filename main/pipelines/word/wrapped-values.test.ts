import { expect, test } from 'vitest';
import { findWrappedValues } from './wrapped-values.ts';

const LINE = '本院经审理认为双方当事人对上述事实均无异议并且同意由本院依照相关规定';

test.each([
  [
    'a line of a page is a paragraph',
    `${LINE}\n\n${LINE.slice(6)}电话：139581\n\n62047。${LINE}`,
    ['139581\n\n62047'],
  ],
  ['a tab stands within', '身份证号：33050219\t8807134310，住址', ['33050219\t8807134310']],
  ['a manual line break cuts a name', '原告：詹\n烁，男，汉族。', ['詹\n烁']],
  ['a short paragraph ends with its number', `${LINE}\n\n电话：139581\n\n62047。${LINE}`, []],
])('%s', (_, body, expected) => {
  const found = findWrappedValues(body, []);
  for (const { original, position } of found) expect(body.slice(position.start, position.end)).toBe(original);
  expect([...new Set(found.map(({ original }) => original))]).toEqual(expected);
  // The cells of tables are read elsewhere.
  expect(findWrappedValues(body, [{ start: 0, end: body.length }])).toEqual([]);
});
