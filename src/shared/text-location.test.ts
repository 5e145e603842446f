import { expect, it } from 'vitest';
import { locateIgnoringWhitespace } from './text-location.ts';

it('finds a text in spite of other blanks, where it stands only once', () => {
  expect(locateIgnoringWhitespace('姓名 张 三，电话', '张三')).toEqual({ start: 3, end: 6 });
  expect(locateIgnoringWhitespace('哈哈哈', '哈哈')).toBeNull();
  expect(locateIgnoringWhitespace('张三', ' ')).toBeNull();
});
