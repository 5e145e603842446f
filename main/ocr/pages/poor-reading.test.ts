import { expect, test } from 'vitest';
import { cornersOf } from '#shared/geometry/box-math.ts';
import { isPoorlyRead } from './poor-reading.ts';

const line = (length: number, confidence?: number) => ({ text: '字'.repeat(length), confidence });

/** Of a line that is 15 pixels high. */
const lineOf = (text: string, confidence: number, width: number) => ({
  text,
  confidence,
  bbox: cornersOf({ x: 0, y: 0, width, height: 15 }),
});

test.each([
  ['a blurred photo', true, [line(20, 0.5), line(30, 0.3), line(10, 0.9)]],
  ['a small photo with a letter or two for each line', true, Array(4).fill(lineOf('t', 0.3, 65))],
  ['a photo of things', false, Array(8).fill(lineOf('t', 0.3, 30))],
  ['a page with a signature and a bad line', false, [line(200, 0.98), line(20, 0.4), line(8, 0.6)]],
  ['a grainy background', false, Array(50).fill(line(2, 0.2))],
  ['a seal alone', false, [line(9, 0.3)]],
  ['what an engine without confidences has read', false, [line(60, 0)]],
  ['the own text of a file', false, [line(60)]],
])('%s is read poorly: %s', (_what, expected, lines) => {
  expect(isPoorlyRead(lines)).toBe(expected);
});
