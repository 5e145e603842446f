import { expect, it } from 'vitest';
import { normalizeForMatch } from '#main/entities/normalize-for-match.ts';
import { normalizeText, offsetMapFromSegments } from './text-normalisation.ts';

it.each([
  ['  ab\r\n\r\ncd  ', 'ab\ncd'],
  ['abc\n  def', 'abc\n def'],
  ['中文 ABC', '中文ABC'],
  ['A\u3000B', 'A B'],
  ['a\u00a0b', 'a\u00a0b'],
  ['a \u200b b', 'a b'],
  [' \u200b\n', ''],
  ['签字：姚　远　　连　战　　田甜\t付　强', '签字：姚远 连战 田甜 付强'],
  ['民　　事　　判　　决　　书', '民事判决书'],
  ['原告：张　　三，男', '原告：张三，男'],
  ['原告：沈洁      女      1985年3月5日出生', '原告：沈洁 女1985年3月5日出生'],
  ['原告：沈 洁 女 41岁，王 亚 男 2024年3月5日', '原告：沈洁 女41岁，王亚男2024年3月5日'],
])('collapses the white space of %j', (raw, expected) => {
  expect(normalizeText(raw).text).toBe(expected);
});

it('records where the characters came from', () => {
  expect(normalizeText('  ab\r\n\r\ncd  ').segments).toEqual([
    { normalizedStart: 0, normalizedEnd: 3, rawStart: 2, rawEnd: 5 },
    { normalizedStart: 3, normalizedEnd: 5, rawStart: 8, rawEnd: 10 },
  ]);
  const trimmed = normalizeText('𠀀b  ');
  expect(offsetMapFromSegments(trimmed.text, trimmed.segments)).toEqual({ identity: true });
});

it.each([
  ['张 三 丰\n子', '张三丰子'],
  ['⾼ 丽华、⻰思远', '高丽华、龙思远'],
  ['阿里 · 木 · 江', '阿里·木·江'],
  ['John   Smith Jr', 'John Smith Jr'],
  ['（甲）—乙・丙⋯⋯', '(甲)-乙·丙……'],
  ['甲\u3000\u3000A\tB', '甲 A\tB'],
])('brings %j into comparison form', (raw, expected) => {
  expect(normalizeForMatch(raw)).toBe(expected);
});
