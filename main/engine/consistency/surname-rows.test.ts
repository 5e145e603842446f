import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { withSurnameRows } from './surname-rows.ts';

test.each([
  ['郑 陆 钱 秦\n48.20', ['郑 陆 钱 秦']],
  ['| 沈岚 | 陆 郑 钱 | 12.6 |', ['陆 郑 钱']],
  // Headings, and one name with blanks
  ['通 知 书\n目 录 页', []],
  ['石 安 平\n高 平 安 和', []],
])('%j is one row of surnames: %j', (row, expected) => {
  const people = '郑敏舟、陆晓川、钱宇桐、秦若溪';
  const text = `${row}\n${people}`;
  const known = [...people.split('、'), ...(text.includes('郑 陆') ? ['郑 陆'] : [])].map((name) =>
    matchIn(text, name),
  );
  expect(textsOf(withSurnameRows(text, known))).toEqual([...people.split('、'), ...expected]);
});

test('what the user wants to be found keeps the people beside it', () => {
  const text = '郑 陆 钱 秦\n郑敏舟、陆晓川、钱宇桐、秦若溪';
  const known = ['郑敏舟', '陆晓川', '钱宇桐', '秦若溪', '郑 陆'].map((name) => matchIn(text, name));
  const matches = [...known, matchIn(text, '钱', { forceDetected: true })];
  expect(withSurnameRows(text, matches)).toEqual(matches);
});
