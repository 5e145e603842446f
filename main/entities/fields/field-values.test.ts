/*
 * Checks the form of values against the field they stand in, from two sides. typeInField gets a
 * bare string, with samples that must fit and samples that must give undefined. isWrongInField
 * gets a finding that already has a type, and true means that the field rules it out.
 */
import { expect, test } from 'vitest';
import { isWrongInField, typeInField } from './field-values.ts';
import type { Field } from './field-vocabulary.ts';

test.each<[Field, string, string, string]>([
  [
    '金额',
    'contract_amount',
    '18500 1909.56 ¥1,200.50元 5000-8000元/月 壹万贰仟元整 3万 8K-12K',
    '面议 2024-05-01 20% 3个月 2023年',
  ],
  [
    '姓名',
    'name_cn',
    '江河 谷雨 欧阳振华 古丽娜尔·买买提 南围炉ya Grace',
    'Email 同上 待定 待招 空岗 月份 设计院 本人 已签字 由甲方指定 年月日 C++开发 Oracle数据库工程师',
  ],
  [
    '机构名称',
    'org_name',
    '糖灶台 雨麦 金奖饭店 Nordhaven 青禾商贸有限公司 自动化学院',
    '无 本页合计 汇总 平均值 离职 备注 XXX 项目部 环保 投标文件格式 负责供货 人民币元 （已闭店） （待开馆） 一等奖 优秀奖 银奖',
  ],
  [
    '联系地址',
    'address',
    '菜市口对面二楼 塔影路468号',
    '同上 线上 详见附件 腾讯会议 阅览室B201 三楼会议室 赵总您好 订字帖第三册120本 实际居住地集体户 甲方指定地点',
  ],
  ['房号', 'address', '5-2203 12号3楼 12號3樓', '2023年 100平方米'],
  ['银行账号', 'bank_card', '3701928345 GJJ07530022 8733010581220AC', '20240305 20240305151005 1234567'],
  ['联系电话', 'phone', '86712345 (0755)86543210 13800138000 6746929', '2024-05-01 12345'],
  ['证件号码', 'id_card', 'K72623384 330802790318906 01234567(B) 军字第1234567号', '20240305 护照'],
  ['微信号', 'wechat_id', 'xiaolu722 miaoyt_9454 180327078', '无 已添加 扫码添加'],
  ['身份证后四位', 'cert_no', '0458 203X', '458 X203 待定'],
  ['统一编号', 'uscc', '30285174', '0458 2024'],
  ['证照编号', 'cert_no', 'B136751 472492802529848', '20240305 无'],
])('%s holds values of its form', (field, type, good, bad) => {
  for (const value of good.split(' ')) expect(typeInField(field, value), value).toBe(type);
  // Under 银行账号, 1234567 falls short of the eight digits that ACCOUNT wants, and 20240305151005
  // reads as a moment. Samples are split at blanks, so none can hold a blank itself.
  for (const value of bad.split(' ')) expect(typeInField(field, value), value).toBeUndefined();
});

// The forms of 当事人 are tried in order: full name, firm, any person. 江河 passes as neither of the
// first two and is caught by the last.
test('a person or a firm is a party', () => {
  expect(['王建国', '青禾商贸有限公司', '江河'].map((text) => typeInField('当事人', text))).toEqual([
    'name_cn',
    'org_name',
    'name_cn',
  ]);
});

test('some fields hold neither names nor sums, unless the value is a full one', () => {
  const isWrong = (type: string, original: string) => isWrongInField('无', { type, original });
  expect([
    isWrong('name_cn', '连帽'),
    isWrong('org_name', '圆领'),
    isWrong('contract_amount', '2023'),
  ]).toEqual([true, true, true]);
  expect([isWrong('name_cn', '王建国'), isWrong('org_name', '杭州青禾贸易有限公司')]).toEqual([false, false]);
  // IS_SURELY has no test for phone, so the lookup gives undefined, which is not false, and the
  // finding stays.
  expect([isWrong('contract_amount', '¥200'), isWrong('phone', '13800138000')]).toEqual([false, false]);
  expect(['12号', '12號', '圆领'].map((text) => isWrong('address', text))).toEqual([false, false, true]);
  expect(isWrongInField('姓名', { type: 'name_cn', original: '连帽' })).toBe(false);
  const inStock = (original: string) => isWrongInField('产品名称', { type: 'contract_amount', original });
  expect([inStock('3,204,118.50'), inStock('1285')]).toEqual([false, true]);
});
