/*
 * Checks which field each table cell gets from its header or its label, and which cell texts are
 * denied as names. Tables are written as rows of strings, turned into grids and read back as lines
 * of text and field. A cell that nothing announces is missing from the result, so an exact
 * comparison also proves what was left out. Where a test looks at part of the result, the
 * remaining cells are left open.
 */
import { expect, test } from 'vitest';
import { tableOf } from '#tests/helpers/documents/tables.ts';
import { tableGrids } from '../table-grid.ts';
import { cellFields, deniedNames } from './cell-fields.ts';

const fieldsIn = (rows: string[][]) => {
  const [grid] = tableGrids(tableOf(rows));
  return [...cellFields(grid).values()].map(({ cell, field }) => `${cell.text}: ${field}`);
};

test('a header says what stands below it, also where that could be a label', () => {
  const rows = [['2024年工资表'], ['序号', '经办人', '岗位', '实发'], ['1', '东方', '会计', '8200']];
  // The title has one cell, and a header needs two known labels, so the second row becomes the
  // header.
  expect(fieldsIn(rows)).toEqual(['1: 无', '东方: 姓名', '会计: 无', '8200: 金额']);
});

test('neither marks nor a translation hide what a heading says, and 平台 is nobody', () => {
  const rows = [
    ['平台', '登录名*', '【密码】', '3.应发', '月薪Monthly Salary', '费率（元/小时）'],
    ['甲', 'qinghe01', 'Qh2031xyz', '8500', '9200', '180'],
  ];
  // Six columns give five values: 平台 is a free label, and 甲 below it is left out.
  expect(fieldsIn(rows)).toEqual([
    ...['qinghe01: 微信号', 'Qh2031xyz: 密码', '8500: 金额', '9200: 金额', '180: 金额'],
  ]);
});

test('what counts the rows of a list says nothing of the words behind it', () => {
  const rows = [
    ['环节', '情况', '说明'],
    ['1.负责人', '到位', '正常'],
    ['2.报价', '30', '28'],
  ];
  expect(fieldsIn(rows)).toEqual(['1.负责人: 无', '2.报价: 无']);
  const balances = [
    ['单位名称', '金额'],
    ['云舟', '35000'],
    ['1.期初余额', '250000'],
  ];
  // 1.期初余额 is missing because it reads as a label once its number is gone, and no firm is expected
  // there.
  expect(fieldsIn(balances)).toEqual(['云舟: 机构名称', '35000: 金额', '250000: 金额']);
});

test('in a form the label stands in front of its value', () => {
  const rows = [
    ['姓名', '江河', '职务', '经理'],
    ['会计', '田野', '用途', '工程款'],
    ['备注', '无', '传真', '86712345'],
  ];
  // 备注 announces nothing in particular, so the 无 behind it isn't listed.
  expect(fieldsIn(rows)).toEqual(['江河: 姓名', '经理: 无', '田野: 姓名', '86712345: 联系电话']);
});

test('the members of a team above a form are no headers of its rows', () => {
  const rows = [
    ['队员信息', '队长', '成员', '成员'],
    ['姓名', '江河', '田野', '高山'],
    ['学号', 'A201234501', 'A201234502', 'A201234503'],
  ];
  expect(fieldsIn(rows).slice(-3)).toEqual([
    'A201234501: 证照编号',
    'A201234502: 证照编号',
    'A201234503: 证照编号',
  ]);
});

test('the header of a second list takes nothing from the first', () => {
  const header = ['姓名', '联系电话', '住址'];
  // The repeated header has three cells, the fewest that a header further down may have.
  const rows = [header, ['东方', '13812345678', '甲'], header, ['田野', '13912345678', '乙']];
  const people = fieldsIn(rows).filter((text) => text.endsWith('姓名'));
  expect(people).toEqual(['东方: 姓名', '田野: 姓名']);
});

test('what a period is called says nothing about its figures', () => {
  const rows = [
    ['项目', '本年度', '2023年度'],
    ['营业收入', '5200', '4800'],
  ];
  // 项目 is the only known label in the first row, too few for a header, so 营业收入 speaks for both
  // figures.
  expect(fieldsIn(rows)).toEqual(['5200: 金额', '4800: 金额']);
});

test('the values of a form stand under 信息 as well, and sums under whatever is counted in 万元', () => {
  const form = [
    ['事项', '信息'],
    ['电话', '86712345'],
    ['合同金额', '456000'],
  ];
  expect(fieldsIn(form)).toEqual(['86712345: 联系电话', '456000: 金额']);
  const list = [
    ['楼盘', '融资规模(万元)'],
    ['甲', '8600'],
  ];
  expect(fieldsIn(list)).toContain('8600: 金额');
});

test('the unit in the corner of a table makes no sums of its years', () => {
  const below = [
    ['年度(万元)', '收入', '年度(万元)'],
    ['2021', '3560', '4120'],
  ];
  // 2021 fits the pattern of a year and 万 settles it; 4120 under the same words doesn't begin with
  // 19 or 20.
  expect(fieldsIn(below)).toEqual(['2021: 无', '3560: 金额', '4120: 金额']);
  const beside = [
    ['月份(元)', '1', '2'],
    ['房租', '3560', '4120'],
  ];
  expect(fieldsIn(beside).slice(0, 2)).toEqual(['1: 无', '2: 无']);
  const prices = [
    ['季度(元)', '9300'],
    ['年度(元)', '36500'],
  ];
  expect(fieldsIn(prices)).toEqual(['9300: 金额', '36500: 金额']);
  const plans = [
    ['月度(元)', '年度(元)'],
    ['198', '1980'],
    ['398', '1999'],
  ];
  // 1980 and 1999 look like years, but the unit is plain 元 and the column isn't the first, so they
  // stay prices.
  expect(fieldsIn(plans)).toEqual(['198: 金额', '1980: 金额', '398: 金额', '1999: 金额']);
  // Beside its label a year needs a neighbour that differs by one, as 2021 and 2022 do.
  expect(fieldsIn([['年度(元)', '1980']])).toEqual(['1980: 金额']);
  const numbered = [
    ['序号', '年度(万元)', '营业收入'],
    ['1', '2021', '3560'],
  ];
  // Here the column isn't the first either, but 万 in the heading is enough.
  expect(fieldsIn(numbered)).toEqual(['1: 无', '2021: 无', '3560: 金额']);
});

test('words under a header that announces no names are none', () => {
  const denied = deniedNames(
    tableOf([
      ['货物名称', '款式', '数量'],
      ['热轧钢板', '连帽', '12'],
    ]),
  );
  // Each text is denied once per type; 12 is absent because it has no two letters in a row.
  expect(denied.map(({ type, original }) => `${type} ${original}`)).toEqual([
    'name_cn 热轧钢板',
    'org_name 热轧钢板',
    'name_cn 连帽',
    'org_name 连帽',
  ]);
});

test('a column of costs makes no form of a list', () => {
  const rows = [
    ['事项', '负责人', '供应商', '金额'],
    ['押金', '江河', '澄美', '350'],
    ['工资', '高山', '云舟', '560'],
    ['电费', '田野', '砺岚', '480'],
  ];
  // 押金, 工资 and 电费 may read as labels, but one such column among four, above three rows and beside
  // differing fields, still makes a list.
  expect(fieldsIn(rows)).toEqual(expect.arrayContaining(['高山: 姓名', '云舟: 机构名称']));
});

test('a column of jobs makes no form of a list', () => {
  const rows = [
    ['姓名', '职业', '学历', '电话'],
    ['沈青', '会计', '本科', '13812345678'],
    ['高山', '教师', '硕士', '13912345678'],
  ];
  // With two rows the rule for lists can't apply; 职业 is a free label, under which words like 会计
  // are expected.
  expect(fieldsIn(rows)).toContain('高山: 姓名');
});

test('the parties above a form are no headers of its rows', () => {
  const rows = [
    ['当事人', '原告', '被告', '第三人'],
    ['姓名', '江河', '田野', '高山'],
    ['住址', '石桥头', '幸福里', '东坝'],
    ['账号', '40102233', '50102234', '60102235'],
  ];
  expect(fieldsIn(rows)).toContain('50102234: 银行账号');
  const besideRemarks = [
    ['事项', '甲方', '乙方', '备注'],
    ['名称', '澄美', '云舟', ''],
    ['开户行', '青州银行', '海州银行', ''],
    ['账号', '40102233', '50102234', ''],
  ];
  // No row begins with 姓名 here, so the two numbers under 甲方 and 乙方 alone show that 账号 is the
  // label. 名称 is a free label and has no numbers behind it, so 云舟 keeps its header.
  expect(fieldsIn(besideRemarks)).toEqual(expect.arrayContaining(['云舟: 当事人', '50102234: 银行账号']));
});
