import { expect, test } from 'vitest';
import { transformPointFromRotatedToOriginal } from './rotation.ts';

test('a point of a turned page is carried back to the page', () => {
  const turned = [0, 90, 180, 270].map((rotation) =>
    transformPointFromRotatedToOriginal(10, 20, rotation, 600, 800),
  );
  expect(turned).toEqual([
    [10, 20],
    [20, 790],
    [590, 780],
    [580, 10],
  ]);
});
