import { expect, test } from 'vitest';
import { plainLine } from '#tests/helpers/documents/ocr-lines.ts';
import { withoutOrnaments } from './ornaments.ts';

const column = (text: string, confidence: number) =>
  Array.from(text, (character, row) => ({ ...plainLine(character, 10, 40 * row, 20), confidence }));
const title = plainLine('登记证书', 400, 100, 120);

test('names at the edge of a ledger are no ornament', () => {
  const names = Array.from({ length: 8 }, (_, row) => plainLine(row % 2 ? '沈岚' : '王磊', 940, 40 * row));
  expect(withoutOrnaments(names, 1000)).toEqual(names);
});

test.each([
  ['田田目田口田田', 0.9, ''],
  ['互目曰凹古凸', 0.3, ''],
  ['第一联记账凭证存', 0.9, '第一联记账凭证存'],
  ['李青禾', 0.3, '李青禾'],
])('of %s in the margin, read with %d, %j stays', (text, confidence, left) => {
  const lines = withoutOrnaments([...column(text, confidence), title], 1000);
  expect(lines.map((line) => line.text).join('')).toBe(`${left}登记证书`);
});
