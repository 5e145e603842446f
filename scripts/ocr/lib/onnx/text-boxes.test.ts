import { expect, it } from 'vitest';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import { findTextBoxes } from './text-boxes.ts';

const size = { width: 400, height: 200 };

/** A map on which text is seen wherever a band, given by its middle and thickness for each column, runs. */
function mapOf(bandAt: (x: number) => { middle: number; thickness: number }) {
  const data = new Float32Array(size.width * size.height);
  for (let x = 20; x < 380; x++) {
    const { middle, thickness } = bandAt(x);
    const top = Math.round(middle - thickness / 2);
    for (let y = top; y < top + thickness; y++) data[y * size.width + x] = 0.9;
  }
  return { data, ...size };
}

it.each([
  ['a small value below its large label', (x: number) => (x < 150 ? 80 : 92), true],
  ['the arc of a seal', (x: number) => 60 + ((x - 200) / 22) ** 2, false],
])('finds a line that bends: %s', (_, middleAt, isFound) => {
  const { boxes } = findTextBoxes(
    mapOf((x) => ({ middle: middleAt(x), thickness: 14 })),
    size,
  );
  const isWhole = boxes.map(boundsOfPoints).some(({ x, width }) => x < 20 && x + width > 380);
  expect(isWhole).toBe(isFound);
});
