import { expect, test } from 'vitest';
import { matchIn, textsOf } from '#tests/helpers/placed-match.ts';
import { findRearrangedNames } from './rearranged-names.ts';

test.each([
  [
    ['杭州远山星河澜禾'],
    '远山澜禾一期，星河远山杭州澜禾项目，杭州星河，远山风景',
    ['远山澜禾', '星河远山杭州澜禾'],
  ],
  [['杭州远山星河澜禾有限公司'], '远山澜禾', []],
  [['NORVA官网', 'NORVA客服'], 'NORVA小程序，NORVAN', ['NORVA']],
  [['NORVA官网', 'Java平台', 'Java小组'], 'NORVA小程序，Java工程师', []],
])('beside %j, %s names %j', (names, text, found) => {
  const whole = `${names.join('\n')}\n${text}`;
  const known = names.map((name) => matchIn(whole, name, {}, 'org_name'));
  expect(textsOf(findRearrangedNames(whole, known))).toEqual(found);
});
