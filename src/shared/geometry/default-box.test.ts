import { expect, test } from 'vitest';
import { generateDefaultBboxForPage } from './default-box.ts';

test('a match without a place is shown beside the first whole box', () => {
  const box = { x: 1, y: 2, width: 3, height: 4 };
  expect(generateDefaultBboxForPage('张三', [{ x: 1, y: 2 }, box])).toEqual({
    x: 21,
    y: 2,
    width: 20,
    height: 4,
  });
  expect(generateDefaultBboxForPage('张三', [])).toEqual({ x: 120, y: 100, width: 20, height: 20 });
});
