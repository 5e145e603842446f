import { describe, expect, it } from 'vitest';
import { alignStories } from './alignment.ts';

/** Where each drawn line begins (-1 without a place), and the lines of the text that are not drawn whole. */
function align(text: string, drawn: string[]) {
  const lines = drawn.map((line) => line.split('|').map((data) => ({ data })));
  const { places, undrawn } = alignStories<{ data: string }>(text, [{ region: 'body', key: '', lines }]);
  return {
    starts: lines.flat().map((node) => places.get(node)?.positions?.[0] ?? -1),
    undrawn: undrawn.map(({ start, end }) => text.slice(start, end)),
  };
}

describe('alignStories', () => {
  it.each([
    [
      'a line that is not drawn',
      '张三\n隐藏的一行\n张三\n李四',
      ['张三', '张三', '李四'],
      [0, 9, 12],
      ['隐藏的一行'],
    ],
    [
      'a drawn line that the text has only later',
      '甲方\n乙方\n丙方\n目录',
      ['甲方', '目录', '乙方', '丙方', '目录'],
      [0, -1, 3, 6, 9],
      [],
    ],
    ['a piece missing in a line', '原告某某张三\n被告', ['原告|张三', '被告'], [0, 4, 7], ['原告某某张三']],
    ['a name written with radicals', '原告高丽华\n被告', ['原告|⾼丽华', '被告'], [0, 2, 6], []],
    ['a paragraph split by a page', '原告张三', ['原告', '张三'], [0, 2], []],
    [
      'a paragraph that looks like a marker',
      '[批注] 张三\n\n正文\n[批注] 李四',
      ['[批注] 张三', '正文'],
      [0, 9],
      ['李四'],
    ],
  ])('stays in step after %s', (_, text, drawn, starts, undrawn) => {
    expect(align(text, drawn)).toEqual({ starts, undrawn });
  });
});
