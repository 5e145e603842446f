import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withJoinedNames } from './joined-names.ts';

test.each([
  ['全体队员为任远文辉高晓楠', '任远 文辉', '任远 文辉 高晓楠'],
  // The model has cut 莫知夏 into its neighbour.
  ['周青禾韦川莫知秋莫知夏莫远山', '周青 韦川 莫知秋莫 莫远山', '周青禾 韦川 莫知秋 莫知夏 莫远山'],
  ['褚时年卫东蒋文丽沈从文韩雪杨舟', '蒋文丽沈 文韩雪 杨舟', '褚时年 卫东 蒋文丽 沈从文 韩雪 杨舟'],
  // 沈从文 goes on in the next line.
  [
    '任远文辉高晓楠沈\n从文韩雪辛桐莫远山',
    '任远 文辉 沈\n从文 韩雪 辛桐',
    '任远 文辉 高晓楠 沈\n从文 韩雪 辛桐 莫远山',
  ],
  ['任远和文辉', '任远 文辉', '任远 文辉'],
  ['任远欠文辉货款', '任远 文辉', '任远 文辉'],
  ['任远文辉安全员', '任远 文辉', '任远 文辉'],
])('of %s, in which %s were seen, the people are %s', (text, seen, people) => {
  const matches = seen.split(' ').map((name) => matchAt('name_cn', name, text.indexOf(name)));
  const found = withJoinedNames(text, matches).sort((a, b) => a.position.start - b.position.start);
  expect(found.map(({ original }) => original).join(' ')).toBe(people);
});

test.each([
  ['任远 文 辉 沈 舟 韩 文丽 高晓楠', '任远|文 辉|韩 文丽|高晓楠', '任远|文 辉|沈 舟|韩 文丽|高晓楠'],
  ['任远 文 辉 沈 舟 蒋 知夏 韩雪 高晓楠', '任远|文 辉|韩雪|高晓楠', '任远|文 辉|沈 舟|蒋 知夏|韩雪|高晓楠'],
  // The model has taken the surname of the next.
  ['褚时年 卫 东 蒋知夏 沈从文 杨舟', '褚时年|卫 东 蒋|沈从文|杨舟', '褚时年|卫 东|蒋知夏|沈从文|杨舟'],
  ['任远 文辉 组长 韩雪 杨舟', '任远|文辉|韩雪|杨舟', '任远|文辉|韩雪|杨舟'],
  ['任远 文辉 高兴 韩雪 杨舟', '任远|文辉|韩雪|杨舟', '任远|文辉|韩雪|杨舟'],
])('in the row %s, in which %s were seen, the people are %s', (text, seen, people) => {
  const matches = seen.split('|').map((name) => matchAt('name_cn', name, text.indexOf(name)));
  const found = withJoinedNames(text, matches).sort((a, b) => a.position.start - b.position.start);
  expect(found.map(({ original }) => original).join('|')).toBe(people);
});
