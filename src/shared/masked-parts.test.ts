import { expect, test } from 'vitest';
import { maskedParts } from './masked-parts.ts';

const TEXT = '致王建国于三月与小米科技公司，电话13800138000；𡃁𡈽来，丁丁山去';

test.each<[why: string, marks: [text: string, replacement: string][], written: string]>([
  [
    'only touch',
    [
      ['王建国', '王**'],
      ['于三', '于*'],
    ],
    '致王**于*月',
  ],
  [
    'cross',
    [
      ['王建国', '王**'],
      ['国于', '国*'],
    ],
    '致王***三月',
  ],
  [
    'cross, where the longer mask shows what the other hides',
    [
      ['王建', '**'],
      ['建国于三', '建***'],
    ],
    '致*****月',
  ],
  [
    'are pseudonyms that would spell the name',
    [
      ['王建', '【王某1】'],
      ['建国', '【建某1】'],
      ['国于', '【国某1】'],
    ],
    '致【王某1】【*某1】【*某1】三月',
  ],
  [
    'are a pseudonym and a mask',
    [
      ['王建国', '【姓名013】'],
      ['国于三', '***'],
    ],
    '致【姓名013】**月',
  ],
  [
    'lie in each other',
    [
      ['小米科技公司', '小米**公司'],
      ['小米', '小*'],
    ],
    '小***公司',
  ],
  [
    'lie in a pseudonym',
    [
      ['小米科技公司', '【小米某公司】'],
      ['小米', '**'],
    ],
    '【小米某公司】',
  ],
  [
    'are a number and its part, whose pseudonym counts with the same figures',
    [
      ['13800138000', '138****8000'],
      ['8000', '【其他008】'],
    ],
    '电话138********；',
  ],
  [
    'share rare characters',
    [
      ['𡃁𡈽', '𡃁*'],
      ['𡃁', '𡈽'],
    ],
    '；**来',
  ],
  [
    'are a mask and a pseudonym that tells a letter once',
    [
      ['丁丁', '【丁某1】'],
      ['丁山去', '丁**'],
    ],
    '，【丁某1】***',
  ],
])('of marks that %s no letter stays that one of them hides', (_, marks, written) => {
  const parts = maskedParts(
    TEXT,
    marks.map(([text, replacement]) => {
      const start = TEXT.indexOf(text);
      return { start, end: start + text.length, replacement };
    }),
  );
  let shown = '';
  let done = 0;
  for (const { start, end, replacement } of parts) {
    shown += TEXT.slice(done, start) + replacement;
    done = end;
  }
  expect(shown + TEXT.slice(done)).toContain(written);
});
