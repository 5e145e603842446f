import { expect, test } from 'vitest';
import { findBoxedNumbers, findWrappedValues } from './wrapped-values.ts';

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

test.each([
  ['身份证号码', '330106199207152611', 1],
  // Without a label only the check digit tells it from any other figures.
  ['备注', '33010619920715261X', 1],
  ['备注', '330106199207152611', 0],
])('behind %s a number in boxes, %s, is found %s times', (label, number, times) => {
  const body = [label, ...number].join('\n\n');
  const first = label.length + 2;
  const cells = [...number].map((_, at) => ({ start: first + 3 * at, end: first + 3 * at + 1 }));
  const boxed = { type: 'id_card', position: { start: first, end: body.length } };
  expect(findBoxedNumbers(body, cells)).toMatchObject(Array(times).fill(boxed));
});
