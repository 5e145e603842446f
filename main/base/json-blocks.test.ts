/*
 * Holds the block writer to the exact output of `JSON.stringify`, compact and indented, with
 * values below and above its group and block sizes.
 */
import { expect, test } from 'vitest';
import { jsonBlocks } from './json-blocks.ts';

const many = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ 名: `"${index}"`, box: [1.5] }));

test.each<[string, unknown]>([
  ['nothing', undefined],
  ['a text', '张\n三'],
  ['empty lists and records', { a: [], b: {}, c: [[], {}], d: { e: undefined } }],
  ['what JSON leaves out or writes as null', { a: undefined, b: [undefined, Number.NaN], c: null }],
  ['a list of several groups', { deep: { list: many(101), after: 1 } }],
  ['a record of several groups', Object.fromEntries(many(120).map((item, index) => [`k${index}`, item]))],
  ['more than a block', many(5000)],
])('%s becomes what JSON.stringify makes of it', (_, value) => {
  // `JSON.stringify(undefined)` gives no text at all, while the writer answers "null" for it.
  const text = JSON.stringify(value ?? null);
  const indented = JSON.stringify(value ?? null, null, 2);
  expect(Buffer.concat([...jsonBlocks(value)]).toString()).toBe(text);
  expect(Buffer.concat([...jsonBlocks(value, { lineEnd: '\n' })]).toString()).toBe(indented);
  // The writer knows an opened list by identity, so the same array must stand in the value and in
  // the form.
  const opened = [value ?? null, []];
  const blocks = jsonBlocks({ opened }, { lineEnd: '\n', opened });
  expect(Buffer.concat([...blocks]).toString()).toBe(JSON.stringify({ opened }, null, 2));
});
