import { expect, test } from 'vitest';
import { settleAddressEnd } from './address-end.ts';
import { extendAddressSpan, isAddressNoise } from './address-span.ts';
import { stripTitleBrackets } from './org-noise.ts';
import { isPersonNameNoise, isValidPersonName } from './person-name.ts';

test('a person name has a surname, a length and no word of another trade in it', () => {
  for (const name of ['张三', '欧阳小明', '李本同', '王方']) expect(isValidPersonName(name), name).toBe(true);
  const refused = [
    '三张',
    '张三路',
    '欧阳小明娜',
    '王任',
    '方承担',
    '江省人',
    '马山河',
    '云南白药',
    '张三等',
    'Tom',
    '',
  ];
  for (const name of refused) expect(isValidPersonName(name), name).toBe(false);
  expect(isValidPersonName('三张', undefined, true)).toBe(true);
  expect(isValidPersonName('张经办', new Set(['经办']))).toBe(false);
  expect(isValidPersonName('张经办', new Set(['办', '经办人']))).toBe(true);
});

test.each([
  [
    isPersonNameNoise,
    ['金融部', '经办', '微信', 'John Smith', '路费', '优秀班', '学弟'],
    ['金融张三', '王经办', '张三', '老费', '鲁班'],
  ],
  [
    isAddressNoise,
    [
      '010-12345678',
      '北京',
      '广东省',
      '住所地',
      '上海某某律师事务所\n上海市浦东新区世纪大道1号',
      'the property address',
    ],
    ['广东省深圳市南山区科技园', '12 Nanjing Road', '世纪大道100号'],
  ],
])('%o drops what names nothing and keeps the rest', (isNoise, noise, real) => {
  for (const text of noise) expect(isNoise(text), text).toBe(true);
  for (const text of real) expect(isNoise(text), text).toBe(false);
});

test('title brackets are cut from both ends', () => {
  expect(stripTitleBrackets('《【张三】')).toEqual({ text: '张三', leadCut: 2, trailCut: 1 });
  expect(stripTitleBrackets('《》')).toEqual({ text: '', leadCut: 1, trailCut: 1 });
});

test.each([
  ['青州市云岭县暑期', '社会实践团', '青州市云岭县'],
  ['青州市云岭县松村支教暑', '期社会实践团', '青州市云岭县松村'],
  ['河南省三', '门峡市暑期', '河南省三门峡市'],
  ['海西省青州市云', '岭县。', '海西省青州市云岭县'],
  ['青州市砺岚路18号', '听雨斋，', '青州市砺岚路18号听雨斋'],
  ['青州市砺岚路18号', '沈雨轩，', '青州市砺岚路18号'],
])('an address ends with its name: %s + %s', (found, rest, whole) => {
  const text = found + rest;
  expect(text.slice(0, settleAddressEnd(text, { start: 0, end: found.length }))).toBe(whole);
});

test('the address behind a label ends where the next field begins', () => {
  for (const [text, address] of [
    ['住所：广东省深圳市南山区某路1号，法定代表人张三', '广东省深圳市南山区某路1号'],
    ['住所：上海市浦东新区世纪大道100号3幢法定代表人李四', '上海市浦东新区世纪大道100号3幢'],
    ['住所：详见附件', ''],
  ]) {
    expect(extendAddressSpan(text!, 3, 3).text).toBe(address);
  }
  // The longest run that the grammar can be asked to read.
  extendAddressSpan('甲1'.repeat(500_000), 0, 900_000);
});

test.each([
  ['海岱路8号楼1203室', '62345678', '，', '海岱路8号楼1203室62345678'],
  ['海岱路8号楼1203室623', '45678', '', '海岱路8号楼1203室62345678'],
  ['海岱路88号0536', '-62345678', '', '海岱路88号0536-62345678'],
  // These have rules of their own, which a piece inside the address would get in the way of.
  ['海岱路88号', '13800138000', '', '海岱路88号'],
  ['海岱路88号', '0536-62345678', '', '海岱路88号'],
  ['海岱路88号3层', '305-07', '，', '海岱路88号3层305-07'],
  ['海岱路88号9层9', '050536-62345678', '', '海岱路88号9层9050536-62345678'],
  [
    '海岱路6号院',
    '（云帆广场-东区）2号楼B座5层200100',
    '，',
    '海岱路6号院（云帆广场-东区）2号楼B座5层200100',
  ],
  ['海岱路6号', '（甲方2号楼的承租人）', '，', '海岱路6号'],
])('no part of a number behind an address stays readable: %s + %s', (address, number, rest, whole) => {
  const text = address + number + rest;
  expect(text.slice(0, settleAddressEnd(text, { start: 0, end: address.length }))).toBe(whole);
});
