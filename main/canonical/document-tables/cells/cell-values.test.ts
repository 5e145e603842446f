/*
 * Checks, mostly with tables of examples, how the text of a cell is told to be a label, a value of
 * some type or a pair of both. The tests go from single texts to cells with several values, and on
 * to columns and glossary entries. The refused examples matter as much as the accepted ones: they
 * keep dates, counts and headings from passing for numbers or names.
 */
import { expect, test } from 'vitest';
import { asWritten, extractInlineLabelValues, isTableHeaderWord, labelReader } from '../table-labels.ts';
import {
  classifyCellValueType,
  isPersonNamePiece,
  isPlausibleCellValueForType,
  isSignatureName,
  profileColumnType,
} from './cell-values.ts';
import { aliasFitsFullName, extractGlossaryOrgNames, isUnusableAlias } from './glossary-terms.ts';

test.each([
  ['联系电话', '联系电话', true],
  ['联系电话（必填）：', '联系电话', true],
  ['姓名/名称', '姓名', true],
  ['付款方账号：', '银行账号', true],
  ['投入（单位：万元）', '金额', false],
  ['税率', '无', true],
  // Values too: what somebody is, what is paid for, where it happened
  ['会计', '姓名', false],
  ['工程款', '金额', false],
  ['杭州市', '无', false],
  ['张三', undefined, false],
  ['', undefined, false],
])('%s announces %s, and is a label everywhere: %s', (text, field, isLabel) => {
  // The two answers are independent: 工程款 announces 金额 without being a label everywhere. 无 is an
  // answer of its own and differs from undefined.
  const labels = labelReader();
  expect([labels.fieldOf(text), labels.isLabel(text)]).toEqual([field, isLabel]);
});

test('some words only head tables', () => {
  for (const word of ['股 东：', '联系电话', '房东'])
    expect(isTableHeaderWord('name_cn', word), word).toBe(true);
  for (const name of ['小方', '谷立人']) expect(isTableHeaderWord('name_cn', name), name).toBe(false);
  expect(isTableHeaderWord('org_name', '股东')).toBe(false);
  expect(isTableHeaderWord('phone', ' ')).toBe(true);
});

test.each([
  ['name_cn', '张三 阿·木 热依汗．托合提 李𬀩', '张 张三李四王 Zhang'],
  ['org_name', '某某公司', '12345 A 营业收入500万元以下 元/平方米·月'],
  ['address', '南山区某路1号', '南山区 深圳湾畔'],
  ['id_card', '11010519491231002x 110105491231002', '1101051949123100'],
  [
    'phone',
    '13800138000 0755-12345678 400-123-4567 +8613800138000 86712345 5923467转801 0755-86543210/86543211',
    '12345 23800138000 16712345',
  ],
  [
    'bank_card',
    '6222-0212-3456-7890 1234567O',
    '110105194912310021 13800138000 1234567 2024-05-01 2024-01-01-2024-06-30 ZL201810123456.7',
  ],
  ['uscc', '91440300MA5ABCDE1X', '91440300MA5ABCDE'],
  ['cert_no', '14403201012345678', '1440320101'],
  [
    'contract_amount',
    '1,234.50元 壹万贰仟元整 (500) 2024 港币63万元 €72,300 6700块',
    '35% 2024-05-01 100股 1:2 万元 2平方米',
  ],
  ['email', '', 'a@b.cn'],
])('%s values are told from others by their shape', (type, good, bad) => {
  for (const value of good.split(' ').filter(Boolean)) {
    expect(isPlausibleCellValueForType(type, value), value).toBe(true);
  }
  for (const value of [...bad.split(' '), '']) {
    expect(isPlausibleCellValueForType(type, value), value).toBe(false);
  }
});

test('pairs inside one cell are taken apart', () => {
  expect(extractInlineLabelValues('姓名：张三 电话：13800138000')).toMatchObject([
    { type: 'name_cn', value: '张三' },
    { type: 'phone', value: '13800138000' },
  ]);
  expect(extractInlineLabelValues('姓名 张三')).toEqual([]);
  // A remark behind the name, and a second firm
  const firms = ['SKYHOPPER PHUKET；未入账，预估：-12.40 USD', '青禾商行；云舟商行'].map((value) =>
    extractInlineLabelValues(`商户：${value}`).map((found) => found.value),
  );
  expect(firms).toEqual([['SKYHOPPER PHUKET'], ['青禾商行', '云舟商行']]);
  // No space parts the name from the next label, so the name has to end where 交款人 begins again.
  // toContainEqual leaves open what else is found.
  const receipt = '交款人：王小明交款人统一社会信用代码：****0413票据代码：32012345';
  expect(extractInlineLabelValues(receipt)).toContainEqual({ type: 'name_cn', value: '王小明' });
});

test.each([
  ['甲方：青禾（海州）贸易有限公司（盖章）', '青禾（海州）贸易有限公司'],
  ['单位名称：青禾贸易有限公司，以下正文中简称“公司”', '青禾贸易有限公司'],
  ['地址：海州市青岗路8号，2幢', '海州市青岗路8号，2幢'],
])('the value of %s is found as it stands', (text, value) => {
  expect(extractInlineLabelValues(text).map((found) => asWritten(text, found.value))).toEqual([value]);
});

test('persons are told from organisations and header words', () => {
  // 上市公司 and 宁德时代 are as long as a name may be and fail by the list of endings; 王 is too short.
  expect(['张三', '上市公司', '宁德时代', '王'].map(isPersonNamePiece)).toEqual([true, false, false, false]);
  // 阿里·木 passes by its dot, without a listed surname. 钢筋 has neither.
  expect(['张三', '欧阳小明', '阿里·木', '钢筋'].map(isSignatureName)).toEqual([true, true, true, false]);
});

test('a column takes its type from most of its values', () => {
  const profileOf = (texts: string) => profileColumnType(texts.split(' '), labelReader())?.type;
  // 86712345 has the shape of a local phone number, but without a label that isn't enough, so the
  // next type that fits is taken.
  expect(['12345678', '86712345'].map(classifyCellValueType)).toEqual(['bank_card', 'bank_card']);
  // The label isn't counted as a value. Two phone numbers among at most three values are 0.67 or
  // more, well over the 0.34 needed.
  expect(profileOf('联系电话 13800138000 无 0755-12345678')).toBe('phone');
  // One hit is below the minimum of two, whatever its share.
  expect(profileOf('13800138000 无 无 无')).toBeUndefined();
  // name_cn isn't among the types a column can get, so even a column full of names has no answer.
  expect(profileOf('张三 李四 王五')).toBeUndefined();
  // Four of the five are a year and a month and get no type, which leaves at most one hit.
  expect(profileOf('2019春节 2020.6 2021.11 202109 2022/03')).toBeUndefined();
});

test('a glossary defines organisations, and generic words stand for none', () => {
  expect(extractGlossaryOrgNames('深圳市某某投资中心（有限合伙）及某某科技有限公司')).toEqual([
    '深圳市某某投资中心(有限合伙)',
    '及某某科技有限公司',
  ]);
  expect(extractGlossaryOrgNames('《某某科技有限公司章程》')).toEqual([]);
  for (const alias of ['本公司', '《公司法》', '一', '2024', '甲'])
    expect(isUnusableAlias(alias), alias).toBe(true);
  expect(isUnusableAlias('飞马科技')).toBe(false);
  // 飞科 takes its characters from the full name in their order; 马飞 has them reversed.
  expect(aliasFitsFullName('飞科', '深圳飞马科技有限公司')).toBe(true);
  expect(aliasFitsFullName('马飞', '深圳飞马科技有限公司')).toBe(false);
});
