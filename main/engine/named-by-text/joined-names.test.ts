import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withJoinedNames } from './joined-names.ts';

test.each([
  ['全体队员为任远文辉高晓楠', '任远 文辉', '任远 文辉 高晓楠'],
  // The model has cut 莫知夏 into its neighbour.
  ['周青禾韦川莫知秋莫知夏莫远山', '周青 韦川 莫知秋莫 莫远山', '周青禾 韦川 莫知秋 莫知夏 莫远山'],
  ['褚时年卫东蒋文丽沈从文韩雪杨舟', '蒋文丽沈 文韩雪 杨舟', '褚时年 卫东 蒋文丽 沈从文 韩雪 杨舟'],
  ['任远和文辉', '任远 文辉', '任远 文辉'],
  ['任远欠文辉货款', '任远 文辉', '任远 文辉'],
  ['任远文辉安全员', '任远 文辉', '任远 文辉'],
])('of %s, in which %s were seen, the people are %s', (text, seen, people) => {
  const matches = seen.split(' ').map((name) => matchAt('name_cn', name, text.indexOf(name)));
  const found = withJoinedNames(text, matches).sort((a, b) => a.position.start - b.position.start);
  expect(found.map(({ original }) => original).join(' ')).toBe(people);
});
