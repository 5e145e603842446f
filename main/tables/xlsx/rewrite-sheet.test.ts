import { expect, test } from 'vitest';
import { rewriteSheet } from './rewrite-sheet.ts';

const rewritten = async (cells: string) => {
  const sheet = Buffer.from(`<worksheet><sheetData><row r="1">${cells}</row></sheetData></worksheet>`);
  const pieces = rewriteSheet(
    (async function* () {
      yield sheet;
    })(),
    { rows: new Map(), dissolved: new Map() },
    (index) => index + 100,
  );
  let xml = '';
  for await (const piece of pieces) xml += piece;
  return /<row r="1">(.*)<\/row>/.exec(xml)?.[1];
};

test.each([
  ['<c r="A1" s="1" t="s"><v>7</v></c><c r="B1"><v>7</v></c>', '<c r="A1" s="1" t="s"><v>107</v></c>'],
  ['<c r="A1" t="s" s="1"/><c r="B1" t="s" cm="1"><v>0</v></c>', '<c r="B1" t="s" cm="1"><v>100</v></c>'],
  ['<c r="A1" t="str"><v>a t="s"</v></c><c r="B1"><v>7</v></c>', '<c r="B1"><v>7</v></c>'],
  ['<c r="A1" t="s"><v>7</v></c><c r="B1" t="str"><f>A1</f><v>7</v></c>', '<f>A1</f><v>7</v>'],
  ["<x:c r='A1' t='s'><x:v>7</x:v></x:c>", '<x:v>107</x:v>'],
])('only the numbers of shared strings change in %s', async (cells, expected) => {
  const answer = await rewritten(cells);
  expect(answer).toContain(expected);
  expect(answer?.replaceAll(/>10(\d)</g, '>$1<')).toBe(cells);
});
