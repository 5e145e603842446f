/*
 * Checks the two steps of maskPlainText, first at the reviewed place and then wherever the words
 * stand, and the loose comparison of replaceLoosely on its own.
 */
import { describe, expect, it } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { maskPlainText, replaceLoosely } from './plain-text.ts';

function match(original: string, start: number, masked: string): PIIMatch {
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked, position, confidence: 1, meta: {} };
}

describe('masking a text', () => {
  it('changes a match in its place only, while it is there', () => {
    expect(maskPlainText('张三与张三', [match('张三', 3, '张*')])).toBe('张三与张*');
    // An empty mask becomes one asterisk for each character of the original.
    expect(maskPlainText('张三与李四', [match('张三', 0, '')])).toBe('**与李四');
  });

  it('masks a match that has moved wherever it stands', () => {
    const text = '甲方：张 三；见证：张\u200b三。（一）甲（北京）公司';
    // Neither position leads to its text, so both matches are left to the loose search. It takes
    // either width of brackets and spares the lone 甲方.
    const matches = [match('张三', 0, '张*'), match('甲(北京)公司', 1, '甲**公司')];
    expect(maskPlainText(text, matches)).toBe('甲方：张*；见证：张*。（一）甲**公司');
  });

  it('masks the longer of two that overlap, and looks for the other elsewhere', () => {
    const text = '甲科技有限公司，甲科技';
    // Both start at 0, and the first in the list takes 0 to 7. The other would end inside that
    // place, so it is left to the second step.
    const matches = [match('甲科技有限公司', 0, '【机构001】'), match('甲科技', 0, '【机构002】')];
    expect(maskPlainText(text, matches)).toBe('【机构001】，【机构002】');
  });
});

it('takes every dash for another, and a text literally', () => {
  expect(replaceLoosely('0755–1234 5678', '0755-12345678', '****')).toBe('****');
  // The dot doesn't stand for any character, and $& isn't expanded.
  expect(replaceLoosely('a.c abc', 'a.c', '$&')).toBe('$& abc');
  expect(replaceLoosely('三 丨 三十', '三', '*')).toBe('* 丨 *十');
});
