import { expect, it } from 'vitest';
import { locateIgnoringWhitespace, locateTextLoosely } from './text-location.ts';

it('finds a text in spite of other blanks, where it stands only once', () => {
  expect(locateIgnoringWhitespace('姓名 张 三，电话', '张三')).toEqual({ start: 3, end: 6 });
  expect(locateIgnoringWhitespace('哈哈哈', '哈哈')).toBeNull();
  expect(locateIgnoringWhitespace('张三', ' ')).toBeNull();
});

it('takes the first of several places, and the text as it is written before any other', () => {
  expect(locateTextLoosely('张三、张三', '张 三')).toEqual({ start: 0, end: 2 });
  expect(locateTextLoosely('张三、张 三', '张 三')).toEqual({ start: 3, end: 6 });
  expect(locateTextLoosely('张三', ' ')).toBeNull();
});
