import { expect, test } from 'vitest';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { withoutJoinedCells } from './joined-cells.ts';

const found = (text: string, type: string, name: string) =>
  withoutJoinedCells(text, [matchAt(type, name, text.indexOf(name))]).map(({ original, position }) => {
    expect(text.slice(position.start, position.end)).toBe(original);
    return original;
  });

test.each([
  ['南湖酒店(海宁路店) 西岸区|云帆有限公司', ['南湖酒店(海宁路店)', '云帆有限公司']],
  ['云帆 2024年3月5日 公司', ['云帆']],
  ['云帆有限公司 青禾科技有限公司', ['云帆有限公司', '青禾科技有限公司']],
  ['云帆会所\n青禾技术协会', ['云帆会所', '青禾技术协会']],
  ['青州大学 院', ['青州大学'], '\n系：'],
  ['云帆科技学院 web', ['云帆科技学院'], '前端开发'],
  ['云帆有限公司 Yunfan', ['云帆有限公司 Yunfan'], '签章'],
  ['云帆银行股份有限公司 青州支行', ['云帆银行股份有限公司 青州支行']],
  ['破浪一号 海宁大学 二', ['破浪一号', '海宁大学']],
  ['青州 科技大学', ['青州 科技大学']],
  ['云帆集团\n物业管理有限公司', ['云帆集团\n物业管理有限公司']],
  ['云帆律师事务所\n(普通合伙)', ['云帆律师事务所\n(普通合伙)']],
  ['云帆信息服务\n（中国）有限公司', ['云帆信息服务\n（中国）有限公司']],
])('%s are the organisations %j', (name, expected, behind = '') => {
  expect(found(`抬头：${name}${behind}`, 'org_name', name)).toEqual(expected);
});

test.each([
  ['1 沈岚 男 青州', '沈岚 男', ['沈岚']],
  ['负责人沈岚\n账号\n', '沈岚\n账', ['沈岚']],
  ['沈岚 郑远 林舟', '沈岚 郑远', ['沈岚', '郑远']],
  ['民族：汉 学历：本科', '汉 学历', []],
  ['姓名 性别 民族\n沈岚 男 汉', '沈岚 男', ['沈岚']],
  ['代理人沈岚 郑远律师\n', '沈岚 郑远', ['沈岚 郑远']],
  ['原告欧阳 振华诉称', '欧阳 振华', ['欧阳 振华']],
  ['具状人：沙马 阿依木', '沙马 阿依木', ['沙马 阿依木']],
  ['审判员沈 岚', '沈 岚', ['沈 岚']],
])('in %s, %s are the people %j', (text, name, expected) => {
  expect(found(text, 'name_cn', name)).toEqual(expected);
});

test('the last word of a longer text is no part of the school beside it', () => {
  expect(found('项目：浅水机器人的优化研究 海宁大学', 'org_name', '究 海宁大学')).toEqual(['海宁大学']);
});

test('the city of a journey has a column of its own, and a date is no part of a place', () => {
  expect(found('08:45周五 青州市 海宁路8号', 'address', '青州市 海宁路8号')).toEqual(['海宁路8号']);
  expect(found('住青州市 海宁路8号', 'address', '青州市 海宁路8号')).toEqual(['青州市 海宁路8号']);
  expect(found('青州市海宁路8号 2024年3月5日', 'address', '青州市海宁路8号 2024年3月5日')).toEqual([
    '青州市海宁路8号',
  ]);
});
