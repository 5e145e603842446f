import { describe, expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { FragmentRecomposer, type FragmentRecomposerOptions } from './fragment-recomposer.ts';

function namesIn(text: string, options: FragmentRecomposerOptions = {}, matches: PIIMatch[] = []): string[] {
  return FragmentRecomposer(text, matches, { enabled: true, ...options }).map(({ original }) => original);
}

describe('FragmentRecomposer', () => {
  test('an enumerated name is found', () => {
    expect(FragmentRecomposer('1、张明。', [], { enabled: true })).toEqual([
      {
        type: 'name_cn',
        original: '张明',
        position: { start: 2, end: 4 },
        confidence: 0.77,
        meta: { source: 'fragment_recomposer' },
      },
    ]);
    expect(FragmentRecomposer('1、张明。', [], {})).toEqual([]);
  });

  test.each([
    ['2. 欧阳明华', ['欧阳明华']],
    ['（刘小红）书记员', ['刘小红']],
    ['张 明 （身份证', ['张 明']],
    ['王芳\n身份证', ['王芳']],
    ['张明，男，汉族', []],
    ['原告：张明', []],
    ['1、张明。\n2、李华。', ['张明', '李华']],
    ['1、张某。', []],
    ['1、金额。', []],
    ['1、时间。', []],
    ['1、华新路。', []],
    ['1、张明科技有限公司', []],
    ['张明。', []],
  ])('%s gives %j', (text, names) => {
    expect(namesIn(text)).toEqual(names);
  });

  test('without a required context the surname is enough', () => {
    expect(namesIn('张明。', { requireContext: false })).toEqual(['张明']);
  });

  test('a listed text counts as a name only beside a court role or in a chat', () => {
    const blacklist = new Set(['张明']);
    expect(namesIn('1、张明。', { blacklist })).toEqual([]);
    expect(namesIn('“张明”回复', { blacklist })).toEqual(['张明']);
  });

  test('names that are known already are left alone', () => {
    const known = { type: 'name_kinship', position: { start: 3, end: 10 } } as PIIMatch;
    expect(namesIn('1、张明。\n2、李华。\n3、王强。', {}, [known])).toEqual(['王强']);
  });

  test('a long list stops at the limit', () => {
    expect(namesIn('1、张明。\n'.repeat(200))).toHaveLength(150);
  });
});
