/*
 * Pins which field a label stands for, and which words are labels as a whole.
 */
import { expect, test } from 'vitest';
import { fieldNamed, isListedLabel } from './field-vocabulary.ts';

// 无 and undefined differ: isWrongInField can refuse a finding under 无, but refuses nothing where
// the field is undefined.
test.each([
  ['第一中标人', '当事人'],
  ['夜班保洁', '姓名'],
  ['出厂价', '金额'],
  ['用户评价', '无'],
  ['人工', '金额'],
  ['供应商全称', '机构名称'],
  ['班主任姓名', '姓名'],
  ['护照编号', '证件号码'],
  ['身份证号后四位', '身份证后四位'],
  ['抖音ID', '微信号'],
  ['合同编号', '无'],
  ['人员编码', '证照编号'],
  ['供应商编号', '证照编号'],
  ['客户经理编号', '证照编号'],
  ['部门编码', '无'],
  ['对方账号', '银行账号'],
  ['网络地址', '无'],
  // Who is on duty
  ['上午', undefined],
  ['备注', undefined],
])('the label %s says %s', (label, field) => expect(fieldNamed(label)).toBe(field));

test('who signs is a label as a whole, whoever signed before him', () => {
  expect(['设计师签字', '设计师', '签字', '张三签字'].map(isListedLabel)).toEqual([true, true, true, false]);
});
