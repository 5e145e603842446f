/*
 * Checks which numbers of a table are taken for sums of money and which are reported as certainly
 * something else. Small tables written as rows of strings go through tableOf to become cells, and
 * the two finders read them separately. A number that neither finder returns is simply undecided,
 * so an empty result from one says nothing about the other. The first tests call the helpers for
 * single values, and the later ones need whole tables, because labels, units and neighbouring rows
 * decide there.
 */
import { expect, test } from 'vitest';
import { tableOf } from '#tests/helpers/documents/tables.ts';
import { compactCellText, tableGrids } from '../table-grid.ts';
import type { TableCell } from '../word/docx-tables.ts';
import { findAreaNumbers, isAmountLikeValue, normalizeAmountValue } from './amount-values.ts';
import { findFinancialAmounts, findNonAmountNumericCells } from './numeric-cells.ts';
import { numericTable } from './table-numbers.ts';

/**
 * Takes the same path as findNonAmountNumericCells: cells are split into grids, and numericTable
 * wraps each grid before its cells are judged. Sums come back in cell order, which the expected
 * lists rely on.
 */
const amountsIn = (cells: readonly TableCell[]) =>
  tableGrids(cells).flatMap((grid) => findFinancialAmounts(numericTable(grid)));

test('an amount is recognised with what people write around it', () => {
  const amounts = `1,000 (1,234.50) ￥12.5 约3,000元 5,000元/月 18/张 壹万元 人民币壹佰元整 1,000-2,000 100元(含税) RMB1,000.00 12万 61.30/5=12.26`;
  for (const text of amounts.split(' ')) expect(isAmountLikeValue(text), text).toBe(true);
  // A bare 2024 fails here, yet readFinancialAmount may still accept such a number when a unit
  // beside it, a period above it or a column of sums vouches for it.
  const others = `2024年 2024-05-01 2024 35% 1:2 100股 万元 元 一 张三 ${'1'.repeat(61)}`;
  for (const text of others.split(' ')) expect(isAmountLikeValue(text), text).toBe(false);
});

test.each([
  ['人民币1,000元整', undefined, '1000元'],
  ['（1,234.50）', '万元', '-1234.50万元'],
  ['－5', undefined, '-5'],
  ['1,000-2,000', '元', undefined],
  ['张三', '元', undefined],
])('%s in a table of %s is the value %s', (value, unit, expected) => {
  // The reader passes compacted text too. Brackets mean a negative value, and the unit is appended
  // without converting: （1,234.50） in 万元 stays -1234.50万元. A range has no single value, so it
  // gives undefined.
  expect(normalizeAmountValue(compactCellText(value), unit)).toBe(expected);
});

test('only numbers that measure an area are area numbers', () => {
  expect(findAreaNumbers('建筑面积1,234.5平方米，总价1,000,000元')).toEqual(['1,234.5']);
  expect(findAreaNumbers('总价款为12,000，共计3,000元')).toEqual([]);
});

test.each(['运输(吨)', 'Revenue (m)', '租金(元/㎡/月)', '账龄3年以上'])(
  'a number under %s is a sum where the table says so',
  (header) => {
    // The unit from the first row adds 3 to the evidence score, which reaches WEAKEST_EVIDENCE by
    // itself. The decimals of 1285.50 keep it from matching SHORT_CODE, which would make it weak
    // again.
    const cells = tableOf([
      ['单位：元', '', ''],
      ['项目', header, '金额'],
      ['甲', '1285.50', '3000.00'],
    ]);
    expect(amountsIn(cells).map(({ original }) => original)).toEqual(['1285.50', '3000.00']);
  },
);

test('neither votes, ranks nor people called 元 make a sum of a small number', () => {
  // 35000 looks like a short code and needs strong evidence, which the row 资本额 can give as its
  // parent. For values of up to three digits parentRowLabelOf skips rows that hold sums such as
  // 3千万元, so 2 and 1 gain nothing from it.
  const offers = tableOf([
    ['厂商', '海桐物业', '金桂物业'],
    ['资本额', '3千万元/2千万元', '5千万元'],
    ['每月报价', '¥22,500', '¥21,800'],
    ['押标部分', '35000', '28000'],
    ['面谈', '2', '1'],
  ]);
  const votes = tableOf([
    ['序号', '姓名', '得赞成票'],
    ['1', '王元朗', '58'],
    ['2', '沈方', '46'],
  ]);
  expect([offers, votes].map((cells) => amountsIn(cells).map(({ original }) => original))).toEqual([
    ['¥22,500', '¥21,800', '35000', '28000'],
    [],
  ]);
});

test.each([
  ['项目(万元)', '36 1250 9 14'],
  ['项目', ''],
])('under 2027E beside %s stand the sums %s', (corner, sums) => {
  // The unit in the corner cell counts for all rows, as UNIT_OF_ROWS matches 项目(万元). SHORT_CODE
  // makes 1250 weak whatever its score, so the period above it matters. 客户数量 still rules out 3 and
  // 5.
  const cells = tableOf([
    [corner, '2027E', '2028E'],
    ['研发人力', '36', '1250'],
    ['交付', '9', '14'],
    ['客户数量', '3', '5'],
  ]);
  expect(
    amountsIn(cells)
      .map(({ original }) => original)
      .join(' '),
  ).toBe(sums);
});

test.each(['建築面積', 'Floor Area', '數量', 'Qty', '需要(m)', '需要(扇)', '钢筋(吨)'])(
  'a number under %s is no sum',
  (header) => {
    const cells = tableOf([
      ['項目', header, '金额'],
      ['甲', '1,285.50', '3,000.00'],
    ]);
    expect(amountsIn(cells).map(({ original }) => original)).toEqual(['3,000.00']);
    expect(findNonAmountNumericCells(cells).map(({ original }) => original)).toEqual(['1,285.50']);
  },
);

test.each([
  ['项目|数量|单位 违约金|5|万元 质保期|24|个月 月租|5600|元/月', '5 5600'],
  [
    '项目|单位|标准 商铺|元/平方米·月|85 仓库|元/M2/天|1.2 厂房|人民币元/平方米|120 车位|个/月|12',
    '85 1.2 120',
  ],
  ['项目|单位|规模 设备|万元|5600 起始|万元|2021 占地|亩|56', '5600'],
  ['品名|数量|币种|单价 木门|12|元|860', '860'],
  ['客户|发票号码|币种 青禾|12345678|美元', ''],
  ['客户|传真|结算 青禾|88123456|美元', ''],
  ['品名|数量|单价 木门|12|元', ''],
  ['日期|标准|币种 三月|20240105|美元', ''],
  ['姓名|天数|补助标准 张明华|12|元', ''],
  ['货币|规模|对应 欧元|7.85|人民币', ''],
])('with a unit in a cell of its own, the sums of %s are "%s"', (table, sums) => {
  // Rows are split at spaces and cells at bars, so no sample cell may contain a space.
  const cells = tableOf(table.split(' ').map((row) => row.split('|')));
  const found = amountsIn(cells).map(({ original }) => original);
  // In 木门 | 12 | 元 | 860 the unit stands between two numbers and is given to neither, so 860 is a
  // sum through its heading 单价. A unit in front of a number is also ignored when the number reads
  // as a year, as 2021 does.
  expect(found.join(' ')).toBe(sums);
  const others = findNonAmountNumericCells(cells).map(({ original }) => original);
  expect(others.filter((other) => found.includes(other))).toEqual([]);
});

test('what was paid for makes no other number of a sum, but a label in front of a number does', () => {
  const paid = ['改日期', '补数量', '年龄', '占股比例', '购房面积'].map((text) => [
    '2025-03-02',
    text,
    '1,544.37',
    '60,109.67',
  ]);
  const statement = [['交易日期', '摘要', '支出', '余额'], ...paid];
  const form = [
    ['数量', '20'],
    ['金额', '3000'],
  ];
  // In the statement, ownRowLabel drops a label like 补数量 because the number stands under a heading
  // of money. The form has no such heading, so 数量 keeps its say over 20.
  const others = [statement, form].map((rows) =>
    findNonAmountNumericCells(tableOf(rows)).map(({ original }) => original),
  );
  expect(others).toEqual([[], ['20']]);
});

test('below a question 1 is an answer, and 2300 what was paid', () => {
  const cells = tableOf([
    ['客户', '货款', '是否付定金', '有无欠款（元）'],
    ['甲', '3500', '2300', '1500'],
    ['乙', '4200', '1', '0'],
    ['丙', '5100', '2', '1'],
  ]);
  expect(amountsIn(cells).map(({ original }) => original)).toEqual(['3500', '2300', '1500', '4200', '5100']);
});

test('the prices of a budget within a form are sums, whatever stands over their column at its top', () => {
  const cells = tableOf([
    ['项目名称', '校园植物图鉴', '团队情况', '团队人数', '备注'],
    ['负责人', '江河', '院系', '园林学院', '无'],
    ['执行时间', '一年', '申请理由', '见附件', '无'],
    ['仪器、材料', '单位', '数量', '单价', '总价'],
    ['图书', '本', '15', '60', '900'],
    ['打印', '份', '2', '200', '400'],
  ]);
  // 60 and 200 stand in the column that 团队人数 heads at the top. The budget's own header lies below
  // LAST_OF_FIRST_HEADERS, so ownColumnLabel uses 单价 alone instead of joining all headings above.
  expect(findNonAmountNumericCells(cells).map(({ original }) => original)).toEqual(['15', '2']);
});

test('the sums of an invoice stay sums below the number of its seller', () => {
  const cells = tableOf([
    ['购买方信息', '名称：海桐物业', '销售方信息', '统一社会信用代码/纳税人识别号：91330106MA2KXT4Q8R'],
    ['项目名称', '数量', '单价', '金额'],
    ['*木制品*地板', '120', '46.50', '5580.00'],
  ]);
  expect(findNonAmountNumericCells(cells).map(({ original }) => original)).toEqual(['120']);
});

test.each([
  ['货款对账明细表 制表日期：2024年6月30日', 4],
  ['货物数量明细表（单位：元）', 3],
])('the title %s makes nothing but sums of what stands below it', (title, colSpan) => {
  const cells = tableOf([
    [title, '', '', colSpan < 4 ? '编号：2024001' : ''],
    ['客户', '1-6月', '7-12月', '小计'],
    ['甲', '12500', '8600', '21100'],
    ['乙', '3400.5', '2300', '5700.5'],
  ]);
  // The span lets the title cover the columns of numbers, which puts 日期 or 数量 over them. asLabel
  // has to strip those words from a title. With a span of 3, the last column has the filled field
  // 编号：2024001 over it instead.
  cells[0].colSpan = colSpan;
  expect(amountsIn(cells)).toHaveLength(6);
  expect(findNonAmountNumericCells(cells)).toEqual([]);
});

test('a balance sheet gives its amounts with their evidence', () => {
  const cells = tableOf(
    [
      ['项目', '2023年12月31日', '2022年12月31日'],
      ['流动资产', '', ''],
      ['货币资金', '1,234.00', '（56.00）'],
      ['持股比例', '35', '40'],
    ],
    { tableContextBefore: '合并资产负债表\n单位：元' },
  );
  const found = amountsIn(cells);
  expect(found.map(({ original }) => original)).toEqual(['1,234.00', '(56.00)']);
  // The indexes count only filled cells: 流动资产 is cells[3], as its two empty neighbours yield none.
  // The score of 8 is 3 for the label, 2 for the parent row and 3 for the unit; nothing is added
  // for a currency sign, which the value lacks.
  expect(found[1]).toEqual({
    labelCell: cells[4],
    valueCell: cells[6],
    original: '(56.00)',
    rowLabel: '货币资金',
    parentRowLabel: '流动资产',
    columnLabel: '2022年12月31日',
    tableContext: '合并资产负债表单位：元',
    unit: '元',
    normalizedValue: '-56.00元',
    evidenceScore: 8,
    semanticCategories: ['asset'],
    amountKind: 'financial_statement',
  });
});

test('a payroll gives its small sums too, and no scores', () => {
  const found = amountsIn(
    tableOf([
      ['姓名', '基本工资', '绩效', '扣款', '绩效评分', '社保号'],
      ['张三', '5,800.00', '980.00', '310.50', '92.35', '10386'],
    ]),
  );
  expect(found.map(({ original }) => original)).toEqual(['5,800.00', '980.00', '310.50']);
});

test('what is left is money below sums, and counts people below people', () => {
  const sumsIn = (upper: string, lower: string, rest: string) =>
    amountsIn(
      tableOf([
        ['项目', '1月', '2月'],
        ['月工资', '5100', '5200'],
        [upper, '4650', '4710'],
        [lower, '4010', '4010'],
        [rest, '640', '4700'],
      ]),
    ).map(({ original }) => original);
  // isRestOfMoney looks only at the row directly above, which must hold an amount and have a label
  // of money. slice(-2) picks the two values of the remainder row.
  expect(sumsIn('应缴金额', '实缴金额', '2021年差额').slice(-2)).toEqual(['640', '4700']);
  expect(sumsIn('应发工资', '实发工资', '扣除部分').slice(-2)).toEqual(['640', '4700']);
  expect(sumsIn('编制', '在岗', '差额')).toEqual(['5100', '5200']);
});

test('numbers that count rows, ranks, shares or areas are never money', () => {
  const reasonsOf = (rows: string[][]) =>
    findNonAmountNumericCells(tableOf(rows)).map(({ original, reason }) => `${original} ${reason}`);

  const shareholders = [
    ['序号', '股东名称', '持股比例', '出资额'],
    ['1', '张三', '60', '600,000'],
    ['2', '李四', '40', '400,000'],
  ];
  expect(reasonsOf(shareholders)).toEqual([
    '1 non_amount_column',
    '60 non_amount_column',
    '2 non_amount_column',
    '40 non_amount_column',
  ]);
  expect(amountsIn(tableOf(shareholders)).map(({ original }) => original)).toEqual(['600,000', '400,000']);

  const instalments = [
    ['期数', '应还金额（元）'],
    ['1', '5,000'],
    ['2', '5,000'],
  ];
  expect(reasonsOf(instalments)).toEqual(['1 non_amount_column', '2 non_amount_column']);

  // A rank column may start at any number, but it must be the last one, hold at least three ranks
  // and have as many amounts between it and the first column: here three times 1,000.
  const ranked = ['5', '6', '7'].map((rank) => ['甲', '1,000', rank]);
  expect(reasonsOf(ranked)).toEqual(['5', '6', '7'].map((rank) => `${rank} non_amount_column`));

  const building = [
    ['名称', '建筑面积(㎡)', '价款'],
    ['一号楼', '1,200', '3,000,000'],
    ['说明', '土地面积1,000平方米', '总价1,000元'],
  ];
  expect(reasonsOf(building)).toEqual(['1,200 area_measurement', '1,000 area_measurement']);

  // 证号 ends a heading, not an address.
  const estates = [
    ['坐落', '不动产权证号', '建筑面积', '页码'],
    ['某路1号', '某不动产权第1号', '1,200', '13'],
  ];
  expect(reasonsOf(estates)).toEqual(['1,200 area_measurement', '13 non_amount_column']);

  const prizes = [
    ['赛区', '一等奖', '二等奖'],
    ['甲', '12', '350'],
    ['乙', '10', '410'],
  ];
  // Two prize columns are enough to be read as counts of winners. The row 奖金 added next turns the
  // same columns into money.
  expect(reasonsOf(prizes)).toHaveLength(4);
  expect(reasonsOf([...prizes, ['奖金', '5000', '3000']])).toEqual([]);

  const site = [
    ['部位', '工程量', '工期(天)', '单位', '合价'],
    ['工期延误', '1200', '45', 'm2', '3000'],
  ];
  expect(reasonsOf(site)).toEqual(['1200 non_amount_column', '45 non_amount_column']);

  const limits = [
    ['短信服务', '20,000次以下', '1,000元'],
    ['违约金', '5,000元以下', '营业收入500万元以上'],
  ];
  // A number taken out of a longer text always gets the reason area_measurement, even where it
  // counts messages.
  expect(reasonsOf(limits)).toEqual(['20,000 area_measurement']);

  // A quotation that goes on without its heading: the unit measures the first number, and the others are its price.
  const works = [
    ['地面找平', '平米', '42', '38', '1596'],
    ['窗帘盒', '米', '6', '75', '450'],
  ];
  // The nearest cell left of 42 is 平米, so the unit measures it. Left of 38 and 1596 stands another
  // amount, and isBehindMeasured then drops the unit as their label.
  expect(reasonsOf(works)).toEqual(['42 area_measurement']);

  const outline = ['1.1', '1.2', '2.1'].map((number) => ['项', number, '说明']);
  // 2.1 follows 1.2 because the first part grows by one and the last part starts again at 1; three
  // such numbers are the fewest that make an outline.
  expect(reasonsOf(outline)).toHaveLength(3);
});

test('the unit of a table tells what stands under periods and beside them', () => {
  const rows = [
    ['片区', '一季度', '全年'],
    ['电器类', '1250', '2012'],
    ['人数', '1300', '1400'],
  ];
  const originals = (cells: readonly TableCell[]) => amountsIn(cells).map(({ original }) => original);
  expect(originals(tableOf(rows, { unitOutside: '万元' }))).toEqual(['1250', '2012']);
  const months = [['月份', '东区'], ['1月', '1250'], ['2月', '1310'], ['单位：元']];
  // findTableUnit scans all cells, so a unit in the last row works as well as one on top. Here the
  // periods are row labels, which count only when the table has a unit.
  expect(originals(tableOf(months))).toEqual(['1250', '1310']);
  expect(originals(tableOf(rows))).toEqual([]);
});

test('a table without a sign of money has no amounts', () => {
  const cells = tableOf([
    ['楼栋', '层'],
    ['一号楼', '12,000'],
    ['二号楼', '13,000'],
  ]);
  expect(amountsIn(cells)).toEqual([]);
});

test('votes and marks are no sums, whoever is called 元', () => {
  const votes = [
    ['候选人姓名', '得赞成票', '反对', '金额'],
    ['李开元', '58', '12', '300'],
    ['沈元礼', '31', '40', '250'],
  ];
  expect(amountsIn(tableOf(votes)).map(({ original }) => original)).toEqual(['300', '250']);
  const marks = [
    ['姓名', '阅读', '口语'],
    ['李开元', '88', '92'],
    ['沈青', '75', '80'],
  ];
  expect(amountsIn(tableOf(marks))).toEqual([]);
});

test('what the largest debtors owe is a sum, and so is what stands below 韩元', () => {
  const debtors = [
    ['项目', '金额'],
    ['应收账款前五名', '12,345,678'],
    ['客户前10名', '345,678'],
  ];
  const won = [
    ['科目', '韩元', '年级前十名'],
    ['文具', '85', '12'],
    ['课本', '72', '31'],
  ];
  expect([debtors, won].map((rows) => amountsIn(tableOf(rows)).map(({ original }) => original))).toEqual([
    ['12,345,678', '345,678'],
    ['85', '72'],
  ]);
});

test('a sum stays one below the ranks of its firm', () => {
  const rows = [
    ['厂商', '青禾', '澄陌', '屹桦'],
    ['初评名次', '1', '2', '3'],
    ['复评名次', '2', '1', '3'],
    ['面试名次', '3', '1', '2'],
    ['价格', '28000', '31500', '30500'],
  ];
  // The last column holds the ranks 3, 3 and 2, but isRankColumnCell also asks that the value
  // itself have at most three digits, which spares 30500.
  expect(amountsIn(tableOf(rows)).map(({ original }) => original)).toEqual(['28000', '31500', '30500']);
});
