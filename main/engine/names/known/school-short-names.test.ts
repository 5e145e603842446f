import { expect, test } from 'vitest';
import { matchIn, places } from '#tests/helpers/placed-match.ts';
import { findSchoolShortNames } from './school-short-names.ts';

test.each([
  ['青州师范大学', '青师大毕业，青师3队，师大附中，师大夫，青师傅', ['师大附中@18', '青师大@7', '青师@13']],
  ['青州农业大学', '今年农大招生，农大三友，云禾农大户，农大会', ['农大@9', '农大@14']],
  ['厦门大学', '厦大，XMU，XMUX', ['厦大@5', 'XMU@8']],
  ['青州农业大学附属医院', '农大', []],
  ['青岗子大学医学院', '\n走进青大课堂，青大伟，青大的', ['青大@12']],
  [
    '青禾县第一中学',
    '前往青禾一中参加比赛，县一中，第一中学，县一中午休，县一中年妇女，县一中年级组',
    ['青禾一中@10', '县一中@19', '县一中@41'],
  ],
  ['青州农业大学', '青农号 青州农业大学 二等奖\n青农号', ['青农@7']],
])('%s is also called by it: %s', (school, text, found) => {
  const whole = `${school}\n${text}`;
  const forms = findSchoolShortNames(whole, [matchIn(whole, school, {}, 'org_name')]);
  expect(places(forms).sort()).toEqual([...found].sort());
});
