import { expect, test } from 'vitest';
import { findPictureLines, levelLines } from './picture-lines.ts';

test('a line is found beside a halftone picture, whose rows of dots are none', () => {
  const [width, height, lineAt] = [200, 100, 90];
  const greys = Uint8Array.from({ length: width * height }, (_, at) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    const isDot = y < lineAt - 10 && y % 12 === 0 && x % 4 < 2;
    return isDot || y === lineAt ? 0 : 255;
  });
  const found = findPictureLines(greys, { width, height }, 1);
  expect(levelLines(found, { width, height }, 1).lines).toMatchObject([{ fixed: lineAt + 0.5 }]);
});
