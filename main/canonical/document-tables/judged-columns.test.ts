/*
 * Checks on small tables, built from rows of text, which cells are taken for sums and which
 * columns give their cells a field. The rows become grids and then numeric tables before either
 * question is asked, so a failure here may stem from those steps as well. Text before a table can
 * be passed along as context for the judgement.
 */
import { expect, test } from 'vitest';
import { tableOf } from '#tests/helpers/documents/tables.ts';
import { fieldsByColumn } from './judged-columns.ts';
import { findFinancialAmounts } from './numbers/numeric-cells.ts';
import { numericTable } from './numbers/table-numbers.ts';
import { tableGrids } from './table-grid.ts';

const tablesOf = (rows: string[][], before = '') =>
  tableGrids(tableOf(rows, before ? { tableContextBefore: before } : {})).map(numericTable);
const sumsIn = (rows: string[][], before?: string) =>
  tablesOf(rows, before).flatMap((table) => findFinancialAmounts(table).map(({ original }) => original));

test('sums are found under headings that no list knows, and measured values are not', () => {
  const offers = [
    ['型号', '开机屏好', '开机屏坏', '不开机'],
    ['青禾 3', '450', '300', '120'],
    ['青禾 4', '620', '380', '150'],
    ['云舟 X', '1280', '560', '260'],
    ['云舟 Y', '1900', '850', '400'],
    ['海桐 5', '750', '400', '200'],
  ];
  // Five models with three prices each make 15; the digit in a name such as 青禾 3 must not count.
  expect(sumsIn(offers, '回收报价单')).toHaveLength(15);
  const samples = [
    ['样品', '阻值', '温度'],
    ['甲', '1.285', '36.5'],
    ['乙', '1.302', '37.1'],
    ['丙', '1.297', '36.8'],
  ];
  expect(sumsIn(samples, '实测数据')).toEqual([]);
  const strengths = [
    ['检测项目', '单位', '标准要求', '实测值', '单项结论'],
    ...[283.16, 721.09, 95.65, 574.49, 22.39, 310.27, 488.5, 639.74].map((value, index) => [
      `${'甲乙丙丁戊己庚辛'[index]}样强度`,
      'MPa',
      `≥${index + 10}`,
      value.toFixed(2),
      '合格',
    ]),
  ];
  // Two decimals are usual for sums too, yet none of the eight values may be taken for one.
  expect(sumsIn(strengths)).toEqual([]);
});

test('two customers show that sums are listed by their age', () => {
  const owed = [
    ['客户', '30天以内', '31-60天'],
    ['青禾商贸有限公司', '539176', '142568'],
    ['云舟物流有限公司', '633352', '892392'],
  ];
  // A heading such as 31-60天 matches IS_AGE, so its column must win by CLEARLY instead of by 2 to
  // be surely one of sums.
  expect(sumsIn(owed, '账龄明细')).toHaveLength(4);
  const staff = [
    ['部门', '1年以内', '1-2年'],
    ['生产部', '12', '35'],
    ['仓储部', '4', '9'],
  ];
  // Headings of the same form stand above numbers of people here, so the form alone must not
  // decide.
  expect(sumsIn(staff, '工龄统计')).toEqual([]);
});

test('beside the labels of a form the telephone below a sum is none', () => {
  const form = [
    ['金额', '1,000元整'],
    ['联系电话', '0755-12345678'],
  ];
  expect(sumsIn(form)).toEqual(['1,000元整']);
});

test('firms are told by their column where its heading says nothing', () => {
  const tasks = [
    ['模块', '前端', '落地', '进度'],
    ['登录', '王建国', '青禾科技有限公司', '已完成'],
    ['报表', '李文静', '云舟贸易有限公司', '进行中'],
    ['审批', '赵晓东', '海桐物业服务有限公司', '已完成'],
    ['消息', '陈思远', '屹桦建筑有限公司', '未开始'],
  ];
  const found = tablesOf(tasks).flatMap((table) => fieldsByColumn(table));
  // The whole list is compared: a field for the names under 前端 would fail this too.
  expect(found.map(({ cell, field }) => `${field} ${cell.text}`)).toEqual(
    ['青禾科技', '云舟贸易', '海桐物业服务', '屹桦建筑'].map((name) => `机构名称 ${name}有限公司`),
  );
});

test('firms are found under English headings, whatever they are called', () => {
  const payments = [
    ['Date', 'Description', 'Debit', 'Balance', 'Counterparty'],
    ['05 Aug 2031', 'Card payment', '254.09', '49745.91', 'Maple Street Bakery'],
    ['06 Aug 2031', 'Wire transfer', '583.46', '49162.45', 'Halden & Sons'],
    ['07 Aug 2031', 'Card payment', '811.27', '48351.18', 'Red Brick Studio'],
  ];
  const found = tablesOf(payments).flatMap((table) => fieldsByColumn(table));
  // The other columns may have fields of their own, which don't matter here.
  const firms = found.filter(({ field }) => field === '当事人').map(({ cell }) => cell.text);
  expect(firms).toEqual(['Maple Street Bakery', 'Halden & Sons', 'Red Brick Studio']);
});

test('a firm behind its label heads no column', () => {
  const form = [
    ['名次', '第一名'],
    ['单位名称', '柳州青禾园林建设集团有限公司'],
    ['资质等级', '/'],
    ['评标得分', '93.92分'],
    ['项目负责人及资格', '周晓芸/园林工程师'],
    ['工期', '120日历天'],
  ];
  // Each row has its own label: 单位名称 speaks for the firm beside it, not for the cells below.
  expect(tablesOf(form).flatMap((table) => fieldsByColumn(table))).toEqual([]);
});
