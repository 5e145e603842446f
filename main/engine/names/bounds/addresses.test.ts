import { expect, test } from 'vitest';
import { matchAt, textsOf } from '#tests/helpers/placed-match.ts';
import { settleAddresses } from './addresses.ts';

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
