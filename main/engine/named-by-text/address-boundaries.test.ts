import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { settleAddresses } from './address-boundaries.ts';
import { withoutLabelsBehind, withWholeCells } from './address-label-ends.ts';

test.each([
  // It ends before the label of the next field, whole or half read.
  ['青州市云岭县\n\n民族\n\n汉', '青州市云岭县\n\n民族', '青州市云岭县'],
  ['南京市鼓楼区 政治面貌 团员', '南京市鼓楼区 政治面貌', '南京市鼓楼区'],
  [
    '12 Harbour Street, Singapore\nEmail:a@b.com',
    '12 Harbour Street, Singapore\nEmai',
    '12 Harbour Street, Singapore',
  ],
  ['南京市鼓楼区东山路8号甲、乙双方', '南京市鼓楼区东山路8号甲', '南京市鼓楼区东山路8号'],
  ['广州市天河区东山路 学校 3号楼', '广州市天河区东山路 学校 3号楼', '广州市天河区东山路 学校 3号楼'],
  // It goes on in the next line, and to the last room.
  ['广州市天河区\n翠湖小区', '广州市天河区\n翠湖小区', '广州市天河区\n翠湖小区'],
  ['12 East Road, Nanjing,\nChina 210008.', '12 East Road, Nanjing', '12 East Road, Nanjing,\nChina 210008'],
  ['东山路8号12层01、02、08单元', '东山路8号12层01、02', '东山路8号12层01、02、08单元'],
  ['东山路8号12楼1201-1203、1207-1209房', '东山路8号12楼1201-1203', '东山路8号12楼1201-1203、1207-1209房'],
  // It begins with the whole name of its region, or the whole number of the house.
  ['修缮82号5楼漏水', '号5楼', '82号5楼'],
  ['寄给广州市天河区东山路', '州市天河区东山路', '广州市天河区东山路'],
])('of an address in %j the model read %j', (text, read, settled) => {
  expect(textsOf(settleAddresses(text, [matchAt('address', read, text.indexOf(read))]))).toEqual([settled]);
});

test('an address begins behind the firm of the cell before it', () => {
  const text = '金桂国际有限公司青州市东山路8号';
  const firm = matchAt('org_name', '金桂国际有限公司', 0);
  const settled = settleAddresses(text, [firm, matchAt('address', text.slice(4), 4)]);
  expect(textsOf(settled)).toEqual(['金桂国际有限公司', '青州市东山路8号']);
});

test('neither a date nor any road is an address', () => {
  const text = 'born on March 5, 2001, 百里山路不换肩';
  const matches = ['on March 5, 2001', '百里山路'].map((read) =>
    matchAt('address', read, text.indexOf(read)),
  );
  expect(settleAddresses(text, matches)).toEqual([]);
});

test.each([
  ['东山路8号联系方式：', '东山路8号联系', '东山路8号'],
  ['东山路8号 食\n品类别：水产', '东山路8号 食', '东山路8号'],
  ['东山路8号 翠湖\n花园3栋', '东山路8号 翠湖', '东山路8号 翠湖'],
  ['东山县X358线柳桂公路大修工程招标编号：', '东山县X358线柳桂公路大修工程招标编号', '东山县X358线柳桂公路'],
  ['明天安排一次柳港城', '明天安排一次柳港城', '柳港城'],
  ['青溪村三组围绕水塘建房，', '青溪村三组围绕水塘建房', '青溪村三组'],
])('in %j a form was read as far as %j', (text, read, address) => {
  expect(textsOf(withoutLabelsBehind(text, [matchAt('address', read, 0)]))).toEqual([address]);
});

test.each([
  ['出生地\n\n青州市云岭县4社竹塆\n\n配偶', '青州市云岭县4社', '青州市云岭县4社竹塆'],
  ['住址：青州市云岭县4社联系电话', '青州市云岭县4社', '青州市云岭县4社'],
  ['他来自青州市云岭县4社竹塆', '青州市云岭县4社', '青州市云岭县4社'],
])('the home in %j goes on behind %s', (text, read, address) => {
  expect(textsOf(withWholeCells(text, [matchAt('address', read, text.indexOf(read))]))).toEqual([address]);
});
