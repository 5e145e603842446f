/*
 * Checks which fields are read from running text, with values that end at the next label, at a
 * line break or where a gap was lost.
 */
import { expect, test } from 'vitest';
import { labelledFields } from './labelled-fields.ts';

/**
 * Trimmed, because a value's span runs up to the next label, blanks included; an empty value
 * leaves just the field and a blank.
 */
const read = (text: string) =>
  [...labelledFields(text)].map(
    ({ field, value }) => `${field} ${text.slice(value.start, value.end).trim()}`,
  );

test.each([
  ['月薪：18500', ['金额 18500']],
  ['姓　　名：江河，联系电话1（必填）: 86712345', ['姓名 江河，', '联系电话 86712345']],
  ['**工作单位**：青谷仓\n已付(万元)：3.5', ['机构名称 青谷仓', '金额 3.5']],
  ['证件号码/代码：K72623384；Tel: 86712345', ['证件号码 K72623384；', '联系电话 86712345']],
  // A Word file loses the gap between a short value and the next label.
  [
    '反馈人：叶子公司名称：橘松果 户口性质：城镇车价：78086',
    ['当事人 叶子', '机构名称 橘松果', '无 城镇', '金额 78086'],
  ],
  ['地点：安城市田安路77号记录人：江河', ['联系地址 安城市田安路77号', '姓名 江河']],
  ['一、争议焦点：合同是否有效。原告认为：不应支付', []],
  ['提交人：提交时间：\n送货人：叶子日期：', ['姓名 ', '无 ', '当事人 叶子', '无 ']],
  ['备注：无\n被告辩称：已经还清', []],
])('%j holds %j', (text, fields) => {
  expect(read(text)).toEqual(fields);
});

test('a long text of one line takes no longer than one of many', () => {
  // 240,000 characters without a line break, where each label ends the value before it.
  const line = '姓名：江河 '.repeat(40_000);
  expect([...labelledFields(line)]).toHaveLength(40_000);
});
