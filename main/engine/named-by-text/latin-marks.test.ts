/*
 * Checks which capitalised lines near a firm are taken as its mark, and how letters spelled out
 * behind a Chinese name become a match of their own.
 */
import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { findLatinMarks, withSpacedPinyin } from './latin-marks.ts';

// The last mark sounds right but stands 100 characters off, beyond the reach of 60.
test.each([
  ['明德健康\n报告单\nM INGDE HEA LTH\n可验', '明德健康', ['M INGDE HEA LTH']],
  ['烟台明德检测有限公司\nMingde Testing Center', '烟台明德检测有限公司', ['Mingde Testing Center']],
  ['明德健康\nMOTOR HEALTH\nMade in China\nTEST REPORT', '明德健康', []],
  ['明德大学\nMINGDE UNIVERSITY', '明德大学', []],
  [`明德健康${'，另行通知'.repeat(20)}\nMINGDE HEALTH`, '明德健康', []],
])('the marks beside a firm in %j', (text, firm, marks) => {
  expect(textsOf(findLatinMarks(text, [matchAt('org_name', firm, 0)]))).toEqual(marks);
});

// Initials count in either order, so qw and wq both fit 王强.
test.each([
  ['王强 Q i a n g W a n g\n', '王强 Q', ['王强', 'Q i a n g W a n g']],
  ['王强Q i a n g W a n g', '王强Q', ['王强', 'Q i a n g W a n g']],
  ['王强 W a n g Q i a n g', '王强', ['王强', 'W a n g Q i a n g']],
  ['王强 A B C D E', '王强', ['王强']],
])('the spaced letters behind the name in %j', (text, found, names) => {
  expect(textsOf(withSpacedPinyin(text, [matchAt('name_cn', found, 0)]))).toEqual(names);
});
