import { expect, it } from 'vitest';
import { locateIgnoringWhitespace, locateTextLoosely } from './text-location.ts';

it('finds a text in spite of other blanks, and only in one place when it has to be certain', () => {
  expect(locateIgnoringWhitespace('姓名 张 三，电话', '张三')).toEqual({ start: 3, end: 6 });
  expect(locateIgnoringWhitespace('哈哈哈', '哈哈')).toBeNull();
  expect(locateTextLoosely('张三、张三', '张 三')).toEqual({ start: 0, end: 2 });
  expect(locateTextLoosely('张三', ' ')).toBeNull();
});
