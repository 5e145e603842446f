import { expect, test } from 'vitest';
import { isPlausibleShortName, matchSurname } from './surnames.ts';

test('the whole list knows more surnames than the conservative mode', () => {
  expect(matchSurname('欧阳明华')).toBe('欧阳');
  expect(matchSurname('刘明')).toBe('刘');
  expect(['明远', '晓红', '董明'].map((name) => matchSurname(name))).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(['明远', '晓红', '董明'].map((name) => matchSurname(name, 'full'))).toEqual(['明', '晓', '董']);
  const answers = ['端木蓉', '张明', '高小红', '张', '原告张明', '高新区', '金额', '张明房'].map(
    isPlausibleShortName,
  );
  expect(answers).toEqual([true, true, true, false, false, false, false, false]);
});
