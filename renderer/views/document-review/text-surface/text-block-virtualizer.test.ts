import { expect, it } from 'vitest';
import { TextBlockVirtualizer } from './text-block-virtualizer.ts';

const textWith = (at: number, piece: string) => ('a'.repeat(at) + piece).padEnd(10_000, 'a');

it.each([
  ['at the block size', textWith(1000, '\n'), [], 4096],
  ['after a late line break', textWith(3000, '\n'), [], 3001],
  ['not inside a line end', textWith(4095, '\r\n'), [], 4097],
  ['not inside a character', textWith(4095, '𠮷'), [], 4097],
  ['not inside a finding', textWith(0, ''), [{ start: 4090, end: 4200 }], 4200],
])('cuts %s', (_, text, uncut, end) => {
  expect(new TextBlockVirtualizer(text, 600, uncut).blocks[0]).toEqual({ start: 0, end });
});

it('replaces estimates by measured heights and finds the window by them', () => {
  const model = new TextBlockVirtualizer('a'.repeat(10_000), 4096 * 4);
  expect(model.heights).toEqual([48, 48, 24]);
  expect(
    model.measure([
      { index: 0, height: 48.5 },
      { index: 7, height: 99 },
    ]),
  ).toBe(false);
  expect(
    model.measure([
      { index: 0, height: 1000 },
      { index: 1, height: 2000 },
      { index: 2, height: 10 },
    ]),
  ).toBe(true);
  expect(model.tops).toEqual([0, 1000, 3000, 3024]);
  expect([model.window(1507, 300), model.window(1508, 300)]).toEqual([
    { first: 0, last: 2 },
    { first: 1, last: 2 },
  ]);
  expect(new TextBlockVirtualizer('', 600).window(0, 300)).toEqual({ first: 0, last: 0 });
});
