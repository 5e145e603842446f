import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { findTranslatedNames } from './translated-names.ts';

test('a name of which the end was found is widened', () => {
  const text = '中国岚禾学会\nChinese Society for Lanhe Studies';
  const known = [matchAt('org_name', '中国岚禾学会', 0), matchAt('org_name', 'Lanhe Studies', 27)];
  expect(textsOf(findTranslatedNames(text, known))).toEqual(['Chinese Society for Lanhe Studies']);
});

test.each([
  ['中国岚禾学会\nCHINESE SOCIETY FOR LANHE STUDIES\n三等奖', ['CHINESE SOCIETY FOR LANHE STUDIES']],
  ['中国岚禾学会 Lanhe Society 2025', ['Lanhe Society']],
  ['中国岚禾学会，LANHE SOCIETY，缩写为LHS。LHS会员，LHSE', ['LANHE SOCIETY', 'LHS', 'LHS']],
  ['青州大学\nNational University Students Contest', []],
  ['青州大学\nBritish Society for Statistics', []],
  [`中国岚禾学会${'，另行通知'.repeat(10)}\nBritish Society for Statistics`, []],
])('the English name beside the Chinese one in %j', (text, names) => {
  const [body] = /^.*?[会学](?![会学])/.exec(text)!;
  expect(textsOf(findTranslatedNames(text, [matchAt('org_name', body, 0)]))).toEqual(names);
});
