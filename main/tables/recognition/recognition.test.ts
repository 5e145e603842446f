import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { excelAddress, excelRange } from '#shared/tables/cell-address.ts';
import type { ExcelRecognitionProgress, PackedMatches } from '#shared/tables/recognition-progress.ts';
import { mergeRecognitionProgress } from '#shared/tables/recognition-updates.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { emptySheet, type TableBook } from '#shared/tables/workbook.ts';
import type { RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import { BlockStructure } from '../disk/block-structure.ts';
import { calculatedSumsIn } from './calculated-sums.ts';
import { unpackFindings } from './checkpoint.ts';
import { detectExcelEntities, type RecognitionTiming } from './detect-table.ts';
import { classifyHeaderField } from './header-fields.ts';
import { buildExcelRecognitionChunks } from './recognition-chunks.ts';
import { reconcileChunkMatches } from './reconcile.ts';
import { analyzeExcelSheetStructure } from './sheet-structure.ts';

const TYPES = ['name_cn', 'org_name', 'phone', 'bank_card', 'uscc'];
const PHONE = '13812345678';

function bookOf(rows: string[][], merges: string[] = []): TableBook {
  const plain = { type: 's', styleId: 0, hasCachedResult: true, css: {}, literals: [] };
  const cells = rows.flatMap((texts, row) =>
    texts.map((text, col) => ({ ...plain, ref: excelAddress(row, col), row, col, text, display: text })),
  );
  const sheet = { ...emptySheet('1', '名单', ''), cells, merges: merges.map(excelRange) };
  return { sourceFingerprint: 'f', sheets: [sheet], warnings: [], cellCount: cells.length };
}

function matchIn(text: string, original: string, type: string, meta = {}): PIIMatch {
  const start = text.indexOf(original);
  return {
    type,
    original,
    masked: '',
    position: { start, end: start + original.length },
    confidence: 0.99,
    meta,
  };
}

test.each([
  ['手机号码（本人）', '联系电话'],
  ['姓 名：', '姓名'],
  ['本期发生额合计', '金额'],
  ['合同金额', '合同金额'],
  ['工资', '金额'],
  ['工资卡', '银行账号'],
  ['联系人电话', '联系电话'],
  ['Tel.(电话）:', '联系电话'],
  ['Contact Person (联系人)：', '姓名'],
  ['Phone（公司）', '联系电话'],
  ['Salary（员工）', '金额'],
  ['Name（班级）', '姓名'],
  ['已打电话', undefined],
  ['卡（账）号', '银行账号'],
  ['身份证（护照）号码', '身份证号'],
  ['对方行名', '开户行'],
  ['挂靠车主', '姓名'],
  ['品牌型号', '产品名称'],
  ['还款账号', '银行账号'],
  ['交易对手账卡号', '银行账号'],
  ['供应商收款银行账号', '银行账号'],
  ['登录账号', '微信号'],
  ['公民身份号码', '身份证号'],
  ['法定代表人身份证号/护照号', '身份证号'],
  ['护照号码', '证件号码'],
  ['港澳居民来往内地通行证', '证件号码'],
  ['军官证号', '证件号码'],
  ['社保电脑号', '证件号码'],
  ['债权人姓名/名称', '姓名'],
  ['逾期利息', '金额'],
  ['开户行及账号', '银行账号'],
  ['EMAIL', '电子邮箱'],
  ['姓名 Name', '姓名'],
  ['客户昵称', '姓名'],
  ['银行账号/Account No.', '银行账号'],
  ['Passport No.', '证件号码'],
  ['客户ID', undefined],
  ['Service Fee', '金额'],
  ['postage', '金额'],
  ['coffee', undefined],
  ['manufacturer', '机构名称'],
  ['备注', undefined],
  ['证券账户号', '证券账号'],
  ['客户号', '证券账号'],
  ['报修电话', '联系电话'],
  ['监护人手机2', '联系电话'],
  ['更换手机', undefined],
  ['工资卡号', '银行账号'],
  ['学生姓名', '姓名'],
  ['对方户名', '姓名'],
  ['送达地址', '联系地址'],
  ['IP地址', undefined],
  ['不动产权证号', '证照编号'],
  ['接待人电话', '联系电话'],
  ['车架号', '车架号'],
  ['营业执照注册号', '统一社会信用代码'],
  ['工商银行储蓄卡(6212)', undefined],
  ['聯絡電話', '联系电话'],
  ['身分證字號', '身份证号'],
  ['商業登記號碼', '统一编号'],
  ['LINE帳號', '微信号'],
])('the header %s means %s', (text, label) => expect(classifyHeaderField(text)).toBe(label));

test.each([
  {
    name: 'a second header begins a new table',
    rows: [
      ['姓名', '手机'],
      ['甲', '1'],
      ['单位', '账号'],
      ['乙', '2'],
    ],
    labelled: ['姓名：甲', '联系电话：1', '机构名称：乙', '银行账号：2'],
  },
  {
    name: 'a list of staff has a header, though only one of its columns is personal',
    rows: [
      ['工龄', '考勤天数', '姓名'],
      ['甲', '乙', '丙'],
    ],
    labelled: ['姓名：丙'],
  },
  {
    name: 'a phone column wins over the label to the left',
    rows: [
      ['备注', '电话'],
      ['姓名', '1'],
    ],
    labelled: ['联系电话：1'],
  },
  {
    name: 'what a payment was for says nothing of the account beside it',
    rows: [
      ['日期', '摘要', '对手信息'],
      ['2024', '工资', '6222021234567890128'],
    ],
    labelled: [],
  },
  {
    name: 'a list of numbers has a header, though nothing beside it is known',
    rows: [
      ['楼栋', '护照号'],
      ['甲', 'E12345678'],
    ],
    labelled: ['证件号码：E12345678'],
  },
  {
    name: 'a list of people has a header under its title, though only numbers stand beside it',
    rows: [
      ['', '3月考勤表'],
      ['姓名', '应出勤', '1'],
      ['高山', '8', '8'],
      ['江 河', '8', '0'],
    ],
    labelled: ['姓名：高山', '姓名：江 河'],
  },
  {
    name: 'a row above the header has its fields too',
    rows: [
      ['丙', '3'],
      ['姓名', '电话'],
      ['甲', '1'],
    ],
    labelled: ['姓名：丙', '联系电话：3', '姓名：甲', '联系电话：1'],
  },
  {
    name: 'under a role stand people, if they look like that',
    rows: [
      ['日期', '经手人', '摘要', '保管人'],
      ['甲', '高山', '乙', '仓库'],
    ],
    labelled: ['姓名：高山'],
  },
  {
    name: 'the other side of a payment is a firm or somebody',
    rows: [
      ['日期', '交易对方'],
      ['甲', '高山'],
      ['乙', '美团'],
    ],
    labelled: ['姓名：高山', '机构名称：美团'],
  },
  {
    name: 'a form has no header, though its first word is a label',
    rows: [
      ['客户', '高山'],
      ['诉求', '还钱'],
      ['证据', '借条'],
    ],
    labelled: ['姓名：高山'],
  },
  {
    name: 'the labels of a form head nothing, since their values stand beside them',
    rows: [
      ['姓名：', '江河', '岗位', '前端'],
      ['考评项', '权重', '任务', '标准'],
      ['方案考评', '甲', '乙', '丙'],
      [],
      ['姓名：', '平时', '口语', '部门'],
      ['高山', '甲', '乙', '丙'],
    ],
    labelled: ['姓名：', '姓名：江河', '姓名：', '姓名：高山'],
  },
  {
    name: 'a word of claims heads amounts, but no accounts',
    rows: [
      ['序号', '公积金'],
      ['甲', '600'],
      ['乙', '350123456789'],
    ],
    labelled: ['金额：600'],
  },
  {
    name: 'a role in a list of parties is no header, and leaves the columns their fields',
    rows: [
      ['诉讼地位', '姓名', '住址'],
      ['原告', '法定代表人', '甲'],
      ['被告', '乙', '丙'],
    ],
    labelled: ['联系地址：甲', '姓名：乙', '联系地址：丙'],
  },
  {
    name: 'a label speaks for the numbers to its right',
    rows: [['金额', '1', '2', '无']],
    labelled: ['金额：1', '金额：2'],
  },
  {
    name: 'a word among the values says nothing of columns that have their own header, unless it names its row',
    rows: [
      ['项目', '状态', '时间', '数量', '3月'],
      ['甲', '盈利', '0.5', '7', '8'],
      ['工资', '', '', '9'],
    ],
    labelled: ['金额：8', '金额：9'],
  },
  {
    name: 'a balance that would give the payments away belongs to them, and a number of things does not',
    rows: [
      ['日期', '收入', '支出', '结余', '件数'],
      ['甲', '500', '', '1500', '100'],
      ['乙', '', '300.5', '1199.5', '300'],
      ['丙', '20', '', '1,219.50', '250'],
    ],
    labelled: [
      ...['金额：500', '金额：1500', '金额：300.5', '金额：1199.5'],
      ...['金额：20', '金额：1,219.50'],
    ],
  },
  {
    name: 'numbers of orders and totals of weights are no sums, though arithmetic leads from one to the other',
    rows: [
      ['送货号', '金额', '重量（kg）'],
      ['101', '1', '600'],
      ['102', '2', '700'],
      ['103', '3', '800'],
      ['104', '1', '900'],
      ['合计', '7', '3000'],
    ],
    labelled: ['金额：1', '金额：2', '金额：3', '金额：1', '金额：7'],
  },
  {
    name: 'a heading is no value of the one beside it, but a firm above its sums is',
    rows: [
      ['客户名称', '合同号', '地址', '发货状态', '公司', '青禾公司'],
      ['高山', 'A-1', '甲', '已发', '乙', '7'],
    ],
    labelled: ['机构名称：青禾公司', '姓名：高山', '联系地址：甲', '机构名称：乙', '机构名称：7'],
  },
  {
    name: 'what somebody is or has paid with says nothing of the next column',
    rows: [
      ['日期', '支付方式', '渠道', '职务', '部门', '金额'],
      ['甲', '微信', '付款小程序', '员工', '管理部', '1'],
    ],
    labelled: ['金额：1'],
  },
  {
    name: 'numbers that go up by one are no sums because one of the sums is small',
    rows: [
      ['日期', '收入', '桌次'],
      ['甲', '1', '101'],
      ['乙', '1', '102'],
      ['丙', '2', '103'],
    ],
    labelled: ['金额：桌次', '金额：1', '金额：1', '金额：2'],
  },
  {
    name: 'a tall header reaches the rows under it',
    rows: [['姓名', '电话'], [], ['甲', '1']],
    merges: ['A1:A2', 'B1:B2'],
    labelled: ['姓名：甲', '联系电话：1'],
  },
  {
    name: 'a table goes on below an empty row, whatever it leaves blank there, until something else comes',
    rows: [
      ['姓名', '部门', '工资'],
      ['高山', '甲', '1'],
      [],
      ['江河', '', '2'],
      [],
      ['', '', '3'],
      ['姓名', '电话'],
      ['乙', '4'],
      [],
      ['方案', '说明'],
    ],
    labelled: ['姓名：高山', '金额：1', '姓名：江河', '金额：2', '金额：3', '姓名：乙', '联系电话：4'],
  },
  {
    name: 'a lone label within a tall header is no row of data',
    rows: [
      ['电话', '基本信息', '备注'],
      ['', '联系人'],
      ['', '姓名', '日期'],
      ['1', '甲'],
    ],
    merges: ['A1:A3'],
    labelled: ['联系电话：1', '姓名：甲'],
  },
  {
    name: 'a list with an empty row below each other row is one table',
    rows: [['姓名', '工资'], [], ['高山', '1'], [], ['同上', '面议'], [], ['江河', '2']],
    labelled: ['姓名：高山', '金额：1', '姓名：同上', '金额：面议', '姓名：江河', '金额：2'],
  },
  {
    name: 'a word over a whole list heads none of its columns',
    rows: [['员工'], ['员工编码', '员工姓名', '员工处室', '级别'], ['A1', '高山', '甲', '乙']],
    merges: ['A1:D1'],
    labelled: ['证照编号：A1', '姓名：高山'],
  },
  {
    name: 'what is written like the sums beside it is one, and so is what was paid each way',
    rows: [
      ['合同金额', '已完成工作量', '数量', '微信'],
      ...['1', '2', '3'].map((digit) => [digit, `${digit},260.50`, `${digit},100.00`, `${digit}.8`]),
    ],
    labelled: ['1', '2', '3'].flatMap((digit) => [
      ...[`合同金额：${digit}`, `金额：${digit},260.50`, `金额：${digit}.8`],
    ]),
  },
  {
    name: 'a list of numbers has its header below that of the groups',
    rows: [
      ['考勤', '', '作业', '', ''],
      ['第一周', '第二周', '甲', '乙', '学号'],
      ['1', '1', '2', '2', '2031071801'],
    ],
    merges: ['A1:B1', 'C1:D1'],
    labelled: ['学号：2031071801'],
  },
  {
    name: 'headings within a form take over from those above them',
    rows: [
      ['部件', '尺寸', '金额'],
      ['甲', '乙', '1'],
      ['克重', '吨价', '尺寸'],
      ['2', '3', '4'],
    ],
    labelled: ['金额：1', '金额：3'],
  },
  {
    name: 'the kind of a contract says nothing of its sum',
    rows: [
      ['性质', '合同金额', '签字人'],
      ['产品', '1', '高山'],
    ],
    labelled: ['合同金额：1', '姓名：高山'],
  },
])('$name', ({ rows, merges, labelled }) => {
  const [{ text }] = buildExcelRecognitionChunks(bookOf(rows, merges));
  expect(text.split('\n').filter((line) => line.includes('：'))).toEqual(labelled);
});

test.each([
  {
    name: 'the second column under one heading holds the prices of the first',
    rows: ['日期,材料明细,,总花费', '一,滤芯,62.5,62.5', '二,机油,320,320', '三,雨刮,45,45'],
    merges: ['B1:C1'],
    sums: [2, 3],
  },
  {
    name: 'pieces stand there as well',
    rows: ['日期,领用物品,,经手人', '一,拖把,3,甲', '二,电池,12,乙', '三,灯泡,45,丙'],
    merges: ['B1:C1'],
    sums: [],
  },
  {
    name: 'below an account stands what each has in it',
    rows: [
      '序号,证券户,,,银行卡,',
      ',张三,李四,小计,张三,李四',
      '1,506.5,320,826.5,21,190',
      '2,516.5,330,846.5,22.4,187',
    ],
    merges: ['B1:D1', 'E1:F1'],
    sums: [1, 2, 3, 4, 5],
  },
  {
    name: 'hours of people and readings of meters are none',
    rows: [
      '房号,工时,,水,,',
      ',张三,李四,上月,本月,水费',
      '101,150,130,220,228,32',
      '102,151,133,320,326,24.5',
    ],
    merges: ['B1:C1', 'D1:F1'],
    sums: [5],
  },
  {
    name: 'the words below merged headings only are a second row of headings',
    rows: [
      '部门,一季度,,二季度,',
      ',预算,实际,预算,实际',
      '甲,50000,48200,52000,53100',
      '乙,80000,91200,82000,73100',
    ],
    merges: ['B1:C1', 'D1:E1'],
    sums: [1, 2, 3, 4],
  },
])('$name', ({ rows, merges, sums }) => {
  const [sheet] = bookOf(
    rows.map((row) => row.split(',')),
    merges,
  ).sheets;
  const { fields } = analyzeExcelSheetStructure(sheet).at(-1) ?? { fields: {} };
  expect(Object.entries(fields).flatMap(([col, field]) => (field === '金额' ? [Number(col)] : []))).toEqual(
    sums,
  );
});

test.each([
  {
    name: 'at the top of a list also words count as headers that are values elsewhere',
    rows: [
      ['品种', '借支', '来源方', '期限'],
      ['水泥', '5.5', '高山', '三月'],
      ['钢筋', '12', '美团', '五月'],
    ],
    labelled: ['金额：5.5', '姓名：高山', '金额：12', '机构名称：美团'],
  },
  {
    name: 'a currency heads sums, and so does somebody beside it',
    rows: [
      ['项目', '美元', '人民币', '备注', '钱守义', '孙立新'],
      ['门票', '20', '100', '无', '50', '70'],
    ],
    labelled: ['金额：20', '金额：100', '金额：50', '金额：70'],
  },
  {
    name: 'the goods of an order are no people',
    rows: [
      ['姓名', '电话', '金额', '白鱼', '黄蟹', '草莓2盒'],
      ['高山', '1', '90', '50', '70', '80'],
    ],
    labelled: ['姓名：高山', '联系电话：1', '金额：90'],
  },
  {
    name: 'what the lower header says counts, unless it only tells whose number it is',
    rows: [
      ['期初', '', '收款账号', '收入'],
      ['数量', '单价', '本人', '2023年度'],
      ['1', '2', '3', '4'],
    ],
    merges: ['A1:B1'],
    labelled: ['金额：2', '银行账号：3', '金额：4'],
  },
])('$name', ({ rows, merges, labelled }) => {
  const [{ text, spans }] = buildExcelRecognitionChunks(bookOf(rows, merges));
  const data = spans.filter(({ cellRef, field }) => Number(cellRef.slice(1)) > (merges ? 2 : 1) && field);
  const lines = data.map(({ contextStart, end }) => text.slice(contextStart, end));
  expect(lines.filter((line) => line.includes('：'))).toEqual(labelled);
});

test('a header speaks for the next block too, whatever the names there look like', () => {
  const structure = new BlockStructure('1', []);
  const { cells } = bookOf([
    ['姓名', '1'],
    ['高山', '8'],
    ['Tom', '8'],
    ['Ann', '8'],
  ]).sheets[0];
  structure.add(cells.slice(0, 4));
  structure.add(cells.slice(4));
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 3 }, headerRows: [0], fields: { 0: '姓名' } },
  ]);
});

test('merged cells that run over the end of a block keep its header for the next one', () => {
  const filled = ['类别,用途,金额', '甲,茶,500', ',伞,600', ',书,700', '乙,笔,800', ',纸,900'];
  const rows = filled.map((row) => row.split(','));
  const merges = ['A2:A4', 'A5:A6'];
  const structure = new BlockStructure('1', bookOf(rows, merges).sheets[0].merges);
  const { cells } = bookOf(rows).sheets[0];
  for (const of of [[0, 1], [2, 4], [5]])
    structure.add(cells.filter(({ row }) => of[0] <= row && row <= (of[1] ?? of[0])));
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 5 }, headerRows: [0], fields: { 2: '金额' } },
  ]);
});

test('a header that the end of a block divides heads the blocks below with both its rows', () => {
  const rows = ['姓名,工资,', ',税前,税后', '高山,1,2', '江河,3,4'].map((row) => row.split(','));
  const structure = new BlockStructure('1', bookOf(rows, ['A1:A2', 'B1:C1']).sheets[0].merges);
  const { cells } = bookOf(rows).sheets[0];
  for (const of of [0, 1, 2, 3]) structure.add(cells.filter(({ row }) => row === of));
  for (const row of [2, 3])
    expect(structure.regions.findLast(({ range }) => range.r1 <= row)?.fields).toMatchObject({
      0: '姓名',
      1: '金额',
      2: '金额',
    });
});

test('a header that is all a block holds of its table heads the next one', () => {
  const structure = new BlockStructure('1', []);
  const rows = ['品名,数量', '灯,1', '', '客户,地址', '高山,长安路5号', '江河,长安路6号'];
  const { cells } = bookOf(rows.map((row) => (row ? row.split(',') : []))).sheets[0];
  for (const [from, to] of [
    [0, 3],
    [4, 5],
  ])
    structure.add(cells.filter(({ row }) => from <= row && row <= to));
  expect(structure.regions.at(-1)).toMatchObject({ range: { r1: 3, r2: 5 }, fields: { 1: '联系地址' } });
});

test('a table goes on below an empty row, also where a block begins', () => {
  const structure = new BlockStructure('1', []);
  const { cells } = bookOf([
    ['姓名', '部门', '工资'],
    ['高山', '甲', '1'],
    [],
    ['江河', '', '2'],
    ['方山', '', '3'],
  ]).sheets[0];
  for (const rows of [[0, 1], [3], [4]]) structure.add(cells.filter(({ row }) => rows.includes(row)));
  const fields = { 0: '姓名', 2: '金额' };
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 1 }, fields },
    { range: { r1: 3, r2: 4 }, fields },
  ]);
});

test('the header of a list with an empty row below each other one reaches all its blocks', () => {
  const structure = new BlockStructure('1', []);
  const filled = ['姓名,班次,工资', ...Array.from({ length: 9 }, () => '同上,甲,面议')];
  const { cells } = bookOf(filled.flatMap((row) => [row.split(','), ['']])).sheets[0];
  for (const from of [0, 10]) structure.add(cells.filter(({ row }) => from <= row && row < from + 10));
  const fields = { 0: '姓名', 2: '金额' };
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 8 }, fields },
    { range: { r1: 10, r2: 18 }, fields },
  ]);
});

test('a name far down a list without a header is no header, wherever a block begins', () => {
  const structure = new BlockStructure('1', []);
  const rows = Array.from({ length: 60 }, (_, row) => [row === 40 ? '张经理' : '高山', '8']);
  const { cells } = bookOf(rows).sheets[0];
  structure.add(cells.slice(0, 78));
  structure.add(cells.slice(78));
  expect(structure.regions).toMatchObject([{ range: { r1: 0, r2: 59 }, headerRows: [] }]);
});

test('what a report repeats each month behind a label for names is one, but two equal cells are any', () => {
  const rows = [
    ['竞争对手2名称', '青橘寓舍', '青橘寓舍', '青橘寓舍'],
    ['趋势', '平稳', '平稳', '平稳'],
    ['对手名称', '云舟', '云舟'],
  ];
  const [{ spans }] = buildExcelRecognitionChunks(bookOf(rows));
  expect(spans.flatMap(({ cellRef, field }) => (field ? `${cellRef} ${field}` : []))).toEqual(
    ['B1', 'C1', 'D1'].map((ref) => `${ref} 机构名称`),
  );
});

test.each([
  ['电话', PHONE, true],
  ['金额', PHONE, true],
  ['金额', `${PHONE}.00`, false],
  ['金额', PHONE, true, { source: 'workspace_correction_force_detect' }],
  ['证照编号', PHONE, false],
  ['证照编号', `电话：${PHONE}`, true],
  ['备注', `+86${PHONE}`, true],
  ['备注', `A${PHONE}`, false],
  ['备注', `${PHONE}元`, false],
  ['备注', `${PHONE}.55`, false],
  ['备注', `${PHONE}.0`, true],
  ['备注', `1.${PHONE} 2.13912345678`, true],
  ['电话', `${PHONE},13912345678`, true],
])('a phone number under %s in "%s" stays: %s', (header, value, stays, meta: object = {}) => {
  const [chunk] = buildExcelRecognitionChunks(
    bookOf([
      ['单位', header],
      ['甲', value],
    ]),
  );
  const found = reconcileChunkMatches(chunk, [matchIn(chunk.text, PHONE, 'phone', meta)], new Set(TYPES));
  expect(found).toHaveLength(stays ? 1 : 0);
});

test.each([
  ['对方账号', '6222021234567890123 人民币', 'bank_card', '6222021234567890123'],
  ['对方账号', 'NRA44050158010000000123', 'bank_card', '44050158010000000123'],
  ['身份证号', '1.440301197503121234', 'id_card', '440301197503121234'],
  ['金额', '6222021234567890123', 'bank_card', '6222021234567890123'],
  ['金额', '0.6222021234567890123', 'bank_card', undefined],
  ['系数', '0.6222021234567890123', 'bank_card', undefined],
  ['软件名称', '深圳市云帆智联科技有限公司工单系统', 'org_name', '深圳市云帆智联科技有限公司'],
  ['产品名称', '建设银行龙卡', 'org_name', undefined],
  ['姓名', '王建\n军', 'name_cn', '王建\n军', '王建'],
  ['姓名', '王建 男', 'name_cn', '王建'],
  ['姓名', '张大标', 'name_cn', '张大标', '张大'],
  ['姓名', '欧阳明', 'name_cn', '欧阳明', '欧阳'],
  ['姓名', '王建男', 'name_cn', '王建'],
])('under %s, of "%s" what the engine takes for %s stays as %s', (header, value, type, kept, seen = kept) => {
  const [chunk] = buildExcelRecognitionChunks(
    bookOf([
      ['单位', header],
      ['甲', value],
    ]),
  );
  const text = seen ?? /建设银行|\d{11,}/.exec(value)?.[0] ?? '';
  const found = reconcileChunkMatches(
    chunk,
    [matchIn(chunk.text, text, type)],
    new Set([...TYPES, 'id_card']),
  );
  expect(found.map(({ original }) => original)).toEqual(kept ? [kept] : []);
});

test('the translation in a header is nobody, but a client is somebody', () => {
  const [chunk] = buildExcelRecognitionChunks(
    bookOf([
      ['姓名 Name', '手机'],
      ['客户 Lily', PHONE],
    ]),
  );
  const named = ['Name', 'Lily'].map((name) => matchIn(chunk.text, name, 'name_cn'));
  expect(reconcileChunkMatches(chunk, named, new Set(TYPES)).map(({ original }) => original)).toEqual([
    'Lily',
  ]);
});

test('the formula that shows a picture in its cell is not read: a mark would destroy it', () => {
  const formula = '_xlfn.DISPIMG("ID_6222021102012345678A",1)';
  const book = bookOf([['张三', formula]]);
  Object.assign(book.sheets[0].cells[1], { formula, literals: [{ text: 'ID_6222021102012345678A' }] });
  expect(buildExcelRecognitionChunks(book).map(({ text }) => text.trim())).toEqual(['张三']);
});

test('a credit code and a labelled account are found without the engine', async () => {
  const book = bookOf([['91350100M000100Y43', '工资卡：6222021234567890128；其他']]);
  const found = await detectExcelEntities(book, TYPES, async () => ({ matches: [] }));
  expect(found).toMatchObject([
    { cellRef: 'A1', type: 'uscc' },
    { cellRef: 'B1', type: 'bank_card', start: 4, end: 23 },
  ]);
});

test.each([
  ['卡号', '6228480402564800018', 'bank_card'],
  ['身份证号', '110105491231002', 'id_card'],
  ['证件号码', '440304199001011000', 'id_card'],
  ['证件号码', '20240305', undefined],
  ['护照号', 'E12345678', 'id_card'],
  ['台胞证', '01234567(B)', 'id_card'],
  ['军官证号', '军字第1234567号', 'id_card'],
  ['QQ', '1012345678', 'wechat_id'],
  ['违约金', '500', 'contract_amount'],
  ['占比', '25%', undefined],
  ['运费', '12.5', 'contract_amount'],
  ['件数', '12.5', undefined],
  ['纳税人识别号', '330194477046459', 'uscc'],
  ['身份证/税号', '330602198402173526', 'id_card'],
  ['身份证/税号', '91330621MA2BC7XK3Q', 'uscc'],
  ['客户微信', 'xiaoman_490', 'wechat_id'],
  ['布控号', 'A3749416', 'cert_no'],
  ['会员代号', 'HY203107', 'cert_no'],
  ['产品代号', 'QK-L2031-26E', undefined],
  ['关联单据号', 'QTASK203107', undefined],
  ['行业代码', 'C2031071', undefined],
  ['课号', '2031072', undefined],
  ['证券账户号', 'B384716205', 'securities_account'],
  ['报修电话', '86712345', 'phone'],
  ['電話', '(02)2345-6789', 'phone'],
  ['用电户号', '3701928345', 'bank_card'],
  ['营业执照编号', '440301103821957', 'cert_no'],
  ['对方账号', '8733010581220AC', 'bank_card'],
  ['对方行名', '关上支行', 'org_name'],
  ['经手', '小巢', 'name_cn'],
  ['经手', '小计', undefined],
  ['经手', '甘', 'name_cn'],
  ['经手', '有', undefined],
  ['單元房號', '3-1102', 'address'],
  ['Room No.', '301', 'address'],
  ['Surname', '甘', 'name_cn'],
  ['房号', '待定', undefined],
  ['Net Pay', '5200.5', 'contract_amount'],
  ['Plan_Investment', '7200.5', 'contract_amount'],
  ['Amount_Bid_Q2', '30', 'contract_amount'],
  ['BaoZhangJinE', '810.2', 'contract_amount'],
  ['Price_Unit', '12.5', undefined],
  ['扣佣', '318.4', 'contract_amount'],
  ['备注', '1.3812345678E10', 'phone'],
  ['身份证号', '4.403041990030712e+17', 'id_card'],
  ['身份证号', '440,304,199,003,071,234', 'id_card'],
  ['数量', '1.5E+12', undefined],
  ['QQ', '8.6971432E7', 'wechat_id'],
  ['报修电话', '8.6712345E7', 'phone'],
  ['直拨', '86712345', 'phone'],
  ['备注', '13812345678/86712345-801', 'phone', '86712345-801'],
  ['备注', '13812345678 转来2500000 2500000', undefined],
  ['备注', '钱（副部长）', 'name_cn', '钱'],
  ['备注', '钱（现金）', undefined],
  ['人民币', '500', 'contract_amount'],
  ['报修电话', '86712345.0', 'phone', '86712345'],
  ['证照编号', '440301103821957.0', 'cert_no', '440301103821957'],
  ['违约金', '500.0', 'contract_amount'],
  ['工号', '7', 'cert_no'],
  ['备注', 'NORDHAVEN\\p01234', 'wechat_id'],
  ['备注', 'DATA\\list.csv', undefined],
  ['姓名', 'b2-Gao, Pearl', 'name_cn'],
  ['身份证号', '321****8765432****', 'id_card'],
  ['银行卡号', '623****45678901****', 'bank_card'],
  ['银行卡号', '*******************', undefined],
  ['备注', '内科 孟', 'name_cn', '孟'],
])('under %s, the table alone decides on %s', async (header, value, type, text = value) => {
  const book = bookOf([
    ['当事人', header],
    ['甲', value],
  ]);
  const found = await detectExcelEntities(
    book,
    [...TYPES, 'id_card', 'wechat_id', 'address', 'contract_amount', 'securities_account', 'cert_no'],
    async () => ({
      matches: [],
    }),
  );
  expect(found).toMatchObject(type ? [{ text, type }] : []);
});

test('a cell of 0.0 tells of no sum, whatever the engine makes of it', async () => {
  const book = bookOf([
    ['当事人', '佣金'],
    ['甲', '0.0'],
    ['乙', '318.4'],
  ]);
  const found = await detectExcelEntities(book, ['contract_amount'], async (text) => ({
    matches: ['0.0', '318.4'].map((original) => {
      const start = text.indexOf(original);
      const position = { start, end: start + original.length };
      return { type: 'contract_amount', original, masked: '', position, confidence: 1, meta: {} };
    }),
  }));
  expect(found.map(({ text }) => text)).toEqual(['318.4']);
});

const LISTED = [
  '王建国',
  '李秀英',
  '青禾贸易有限公司',
  '苕溪西路218号',
  '鸣凰路77号',
  '张晓明',
  '陈志强',
  '赵文博',
];

test.each([
  ['客户', ['王建国', '李秀英', '青禾贸易有限公司', '麦记', 'Smith', '合计', '暂无'], ['麦记', 'Smith']],
  ['姓名', ['王建国 李秀英 宁波', '张晓明4月离职', '注：夜班'], ['宁波']],
  ['姓名', ['王建国', '李秀英', '张\ue863波'], ['张\ue863波']],
  ['发货地点', ['苕溪西路218号', '鸣凰路77号', '粮站后面二楼', '同上'], ['粮站后面二楼']],
  ['去向', ['王建国', '李秀英', '张晓明', '陈志强', '赵文博', '宁波'], ['宁波']],
  ['去向', ['王建国', '李秀英', '仓库', '宁波', '食堂'], []],
  ['去向', ['王建国', '李秀英', '张晓明', '陈志强', '赵文博', '盘点'], []],
  ['备注', ['王建国', '李秀英', '已付款'], []],
])('under %s, cells of %j are covered because most others are found', async (header, values, covered) => {
  const book = bookOf([['序号', '日期', header], ...values.map((value) => ['甲', '乙', value])]);
  const recognize = async (text: string) => ({
    matches: LISTED.filter((listed) => text.includes(listed)).map((listed) =>
      matchIn(text, listed, /号$/.test(listed) ? 'address' : /公司$/.test(listed) ? 'org_name' : 'name_cn'),
    ),
  });
  const found = await detectExcelEntities(book, [...TYPES, 'address'], recognize);
  expect(found.map(({ text }) => text).filter((text) => !LISTED.includes(text))).toEqual(covered);
});

test('in a list without headings the other cells of a column tell, but its top may be a heading', async () => {
  const firms = ['青禾', '云帆', '鸣凰', '苕溪', '宁远'].map((name) => `${name}贸易有限公司`);
  const found = await detectExcelEntities(
    bookOf(['往来', ...firms, '麦记'].map((name) => [name, '甲'])),
    TYPES,
    async (text) => ({ matches: firms.map((firm) => matchIn(text, firm, 'org_name')) }),
  );
  expect(found.map(({ text }) => text)).toEqual([...firms, '麦记']);
});

const PEOPLE = ['王建国', '李秀英', '张晓明', '陈志强', '赵文博', '孙立新', '郑黎娜'];
const NICKNAMES = ['蓝天小橘子', 'Morvik', '雯', '云朵上的猫', 'そら', '460号选手', 'N7'];

test.each([
  {
    name: 'a code that always comes with the same name is somebody’s',
    rows: [['登记号码', '姓名'], ...[0, 1, 2, 1, 0, 2].map((who) => [`${1003 + who}`, PEOPLE[who]])],
    found: ['1003', '1004', '1005', '1004', '1003', '1005'],
  },
  {
    name: 'the machine that counts attendance may have begun with 1',
    rows: [['考勤号码', '姓名', '状态'], ...PEOPLE.map((person, row) => [`${row + 1}`, person, '甲'])],
    found: ['1', '2', '3', '4', '5', '6', '7'],
  },
  {
    name: 'what several people share, or one has several of, is nobody’s',
    rows: [
      ['考勤号', '登记号', '姓名'],
      ...[0, 1, 2, 1, 0, 2].map((who, row) => [`${301 + (who >> 1)}`, `${4021 + 7 * row}`, PEOPLE[who]]),
    ],
    found: [],
  },
  {
    name: 'without a heading, a code is written with zeros before it and counts nothing',
    rows: PEOPLE.map((person, row) => [`00${row + 1}`, person, `0${(row * 3719 + 4512) % 10_000}`]),
    found: ['04512', '08231', '01950', '05669', '09388', '03107', '06826'],
  },
  {
    name: 'under a heading of numbers stand nicknames, if most of them are words',
    rows: [
      ['ID', '日期'],
      ...NICKNAMES.map((nickname) => [nickname, '甲']),
      ['注：以上人员已签到'],
      ['请于周五前将表格交到办公室'],
    ],
    found: NICKNAMES,
  },
  {
    name: 'among nicknames the word over them and the days of payments are none',
    rows: [
      ['用户', '日期'],
      ...[...NICKNAMES, '用户', '3月08', '4月7号晚', '7月', '5.20'].map((text) => [text, '甲']),
    ],
    found: NICKNAMES,
  },
  {
    name: 'neither what users may do nor the keys of a program are nicknames',
    rows: [
      ['用户', '日期'],
      ...['管理员', '普通用户', '访客', '审核员', '操作员', '主管'].map((role) => [role, '甲']),
      [],
      ['ID', '日期'],
      ...['MenuOpen', 'MenuClose', 'Quit', 'Retry', 'Undo', 'Redo'].map((key) => [key, '甲']),
    ],
    found: [],
  },
  {
    name: 'surnames by themselves are people where a column holds nothing else',
    rows: [
      ['日期', 'mark', '颜色'],
      ...['孙', '吴', '孙', '吴', '周'].map((who, row) => ['甲', who, '黄白红黄白'[row]]),
    ],
    found: ['孙', '吴', '孙', '吴', '周'],
  },
  {
    name: 'surnames over what each has paid are people, unlike the quarters of heaven',
    rows: [
      ['项目', '王', '李', '高'],
      ['晚饭', '80', '80', '80'],
      ['东', '南', '西', '北'],
    ],
    found: ['王', '李', '高'],
  },
  {
    name: 'initials are those of people in the list, and then of others in their column',
    rows: [
      ['姓名', '分组', '尺码', '备注'],
      ['王建国', '李XY', '黄XL', '由陈ZQ负责'],
      ['李秀英', 'JG王', '白M', '李CPU'],
      ['陈志强', '欧YQH', '黄L', 'zhaowenbo'],
      ['赵文博', '李XY', '黄XL', 'male'],
      ['马丽', '', '白M', 'male'],
      ['郑黎娜', '', '白M', 'zhenglina'],
    ],
    found: ['李XY', '陈ZQ', 'JG王', '欧YQH', 'zhaowenbo', '李XY', '马丽', 'zhenglina'],
  },
  {
    name: 'log-ins that spell names tell what their column holds, but cities and pieces are spelled, too',
    rows: [
      ['办理', '城市', '单位'],
      ['linqinghe', 'suzhou', 'pcs'],
      ['wangxm', 'wuhan', 'kg'],
      ['zhaoliying', 'lanzhou', 'box'],
      ['chengy02', 'hangzhou', 'bag'],
    ],
    found: ['linqinghe', 'wangxm', 'zhaoliying', 'chengy02'],
  },
])('$name', async ({ rows, found }) => {
  const entities = await detectExcelEntities(bookOf(rows), [...TYPES, 'cert_no'], async (text) => ({
    matches: PEOPLE.filter((person) => text.includes(person)).map((person) =>
      matchIn(text, person, 'name_cn'),
    ),
  }));
  expect(entities.map(({ text }) => text).filter((text) => !PEOPLE.includes(text))).toEqual(found);
});

test('a small number is a sum where most others of its column are', async () => {
  const rows = ['65', '18.5', '3', '0', '5%'].map((price) => ['甲', price, '3']);
  const found = await detectExcelEntities(
    bookOf([['名称', '单价', '奖励'], ...rows]),
    ['contract_amount'],
    async () => ({ matches: [] }),
  );
  expect(found.map(({ cellRef }) => cellRef)).toEqual(['B2', 'B3', 'B4']);
});

test('what the sheet sets beside a name is masked too: a short form that it explains, or a number', async () => {
  const names = ['钱守义', '孙立新', '山西云城无烟煤矿业集团'];
  const book = bookOf([
    ['备注', '摘要', '合计(钱)'],
    ['钱：钱守义；孙=孙立新', '孙', '孙家'],
    ['组长：钱守义', 'A=孙立新', '组长'],
    ['A', 'B', '钱'],
    ['山西云城无烟煤矿业集团', '云煤二期（云矿）', '煤矿'],
    ['300400 - 钱守义', '云煤', '乙'],
  ]);
  const found = await detectExcelEntities(book, [...TYPES, 'cert_no'], async (text) => ({
    matches: names.flatMap((name) =>
      [...text.matchAll(new RegExp(name, 'g'))].map(({ index }) => ({
        ...matchIn(text, name, name.length > 3 ? 'org_name' : 'name_cn'),
        position: { start: index, end: index + name.length },
      })),
    ),
  }));
  expect(
    found.filter(({ text }) => !names.includes(text)).map(({ cellRef, text }) => `${cellRef} ${text}`),
  ).toEqual([
    'C1 钱',
    'A2 钱',
    'A2 孙',
    'B2 孙',
    'B3 A',
    'A4 A',
    'C4 钱',
    'B5 云煤',
    'B5 云矿',
    'A6 300400',
    'B6 云煤',
  ]);
});

test.each([
  ['项目名称', '广衡花园二期', '广衡花园'],
  ['项目名称', '老旧小区'],
  ['小区', '时代花园', '时代花园'],
  ['渠道', '青禾记面馆门店', '青禾记面馆门店'],
  ['渠道', '大型超市'],
])('under %s, of %s is masked: %s', async (header, value, ...masked) => {
  const book = bookOf([
    ['序号', '日期', header],
    ['甲', '乙', value],
  ]);
  const found = await detectExcelEntities(book, [...TYPES, 'address'], async () => ({ matches: [] }));
  expect(found.map(({ text }) => text)).toEqual(masked);
});

test.each([
  ['政治面貌', '中共党员', 'org_name', false],
  ['员工类型', '全职', 'name_cn', false],
  ['部门', '张伟', 'name_cn', true],
  ['部门', '深圳市云帆智联科技有限公司', 'org_name', true],
  ['商品', '杭州福满家', 'org_name', true],
  ['备注', '全职', 'name_cn', true],
  ['部门', 'LIN XIAOZHOU', 'name_cn', true],
  ['Category', '青禾商贸', 'org_name', true],
  ['Authors', '编著', 'name_cn', false],
  ['职务', '航标测绘和潮汐观测重点实验室', 'org_name', true],
  ['公司', '贝叶斯', 'org_name', true],
  ['备注', '贝叶斯', 'org_name', false],
  ['备注', '槽钢', 'org_name', false],
  ['公司', '槽钢', 'org_name', true],
  ['备注', '总合计', 'org_name', false],
  ['联系人', '官网直接下单', 'name_cn', false],
  ['联系人', '张伟下单', 'name_cn', true],
])('under %s, %s as %s stays: %s', async (header, value, type, stays) => {
  const book = bookOf([
    ['序号', '日期', header],
    ['甲', '乙', value],
  ]);
  const found = await detectExcelEntities(book, TYPES, async (text) => ({
    matches: [matchIn(text, value, type)],
  }));
  expect(found.map(({ text }) => text)).toEqual(stays ? [value] : []);
});

test('the first names of a roster are found under their header, and the headers are nobody', async () => {
  const book = bookOf([
    ['姓名', '英文名', '收货人', '类型'],
    ['王建国', 'Leo', '李秀英', '加急'],
    ['张晓明', 'Amy', '赵文博', '普通'],
  ]);
  const found = await detectExcelEntities(book, TYPES, async (text) => ({
    matches: [matchIn(text, '收货人', 'name_cn'), matchIn(text, '类型', 'org_name')],
  }));
  expect(found.map(({ text }) => text)).toEqual(['Leo', 'Amy']);
});

const CONTRIBUTORS = [
  ['shenmuyun', '沈慕云', '甲'],
  ['linxiao-z', '林晓舟', '乙'],
  ['zhengmin07', '郑敏', '丙'],
  ['lu-yuan', '陆远', '丁'],
  ['qlin208', '星星', '戊'],
  ['kobolin', 'kobo', '己'],
];

test.each([
  {
    name: 'a fruit or a brand among goods that are counted is nobody, but a client, a shop and a person are',
    rows: [
      ['客户', '品名', '数量'],
      ['青柚', '海岛新鲜桃子', '1'],
      ['', '脆豆1斤', '2'],
      ['', '青柚定制月饼', '3'],
      ['', '借给郑重明', '4'],
      ['', '小满水果店礼券', '5'],
      ['', '云帆物流', '6'],
      ['', '收货人：高峰', '7'],
    ],
    seen: ['海岛新鲜', '脆豆', '青柚', '郑重明', '小满水果店', '云帆物流', '高峰'],
    found: ['A2 青柚', 'B4 青柚', 'B5 郑重明', 'B6 小满水果店', 'B7 云帆物流', 'B8 高峰'],
  },
  {
    name: 'goods that go by ship are nobody, unlike who has made them, and neither is a program by which something was worked out',
    rows: [
      ['抬头', '件', '品名', '箱号', '备注'],
      ['青禾', '3', 'BALL BEARING', '甲', '基于ABAQUS的仿真'],
      ['云舟', '4', 'TONNEAU COVER', '乙', 'ABAQUS'],
      ['隆兴', '5', '海禾重工液压泵', '丙', ''],
      ['启岚', '6', 'KELMORE PUMPS INC', '丁', ''],
    ],
    seen: ['BALL BEARING', 'TONNEAU', 'ABAQUS', '海禾重工', 'KELMORE PUMPS INC'],
    found: ['E3 ABAQUS', 'C4 海禾重工', 'C5 KELMORE PUMPS INC'],
  },
  {
    name: 'goods in capitals are nobody, whatever the language of their names',
    rows: [
      ['货号', '英文名', '数量', '客户'],
      ['OLMERA HM', 'OLMERA WALNUT', '1', 'ORSOLA BENK'],
    ],
    seen: ['OLMERA HM', 'OLMERA WALNUT', 'ORSOLA BENK'],
    found: ['D2 ORSOLA BENK'],
  },
  {
    name: 'what is measured out among priced goods is nobody, though called like somebody',
    rows: [
      ['Name', 'Unit', 'Price($)'],
      ['郑云菇3包每包150g', '1份', '9'],
    ],
    seen: ['郑云菇'],
    found: [],
  },
  {
    name: 'who holds shares is no goods, though the shares are counted',
    rows: [
      ['名称', '持股数量', '持股比例'],
      ['云舟创业', '3', '甲'],
    ],
    seen: ['云舟创业'],
    found: ['A2 云舟创业'],
  },
  {
    name: 'a heading holds no name that takes in its last word',
    rows: [
      ['日期', '总方量（m³）', '客户名称', '实际合同号', '小陆收入'],
      ['甲', '1', '乙', '丙', '2'],
    ],
    seen: ['方量', '合同号', '小陆'],
    found: ['E1 小陆'],
  },
  {
    name: 'in a journal the verb is no part of the name, and a man called 付 keeps his elsewhere',
    rows: [
      ['摘要', '备注'],
      ...['付青帆运费', '付云舟运费', '付甲货款', '收乙货款', '收青帆运费', '收丙货款'].map((text) => [text]),
      ['报销（付伟明）', '付伟明已离职'],
    ],
    seen: ['付青帆', '付云舟', '收青帆', '付伟明'],
    found: ['A2 青帆', 'A3 云舟', 'A6 青帆', 'A8 付伟明', 'B8 付伟明'],
  },
  {
    name: 'beside log-ins everybody is called somehow, once some of the names look like any',
    rows: [['id', 'name', 'label'], ...CONTRIBUTORS],
    seen: ['沈慕云', '林晓舟', '郑敏', '陆远'],
    found: CONTRIBUTORS.flatMap(([logIn, name], row) => [`A${row + 2} ${logIn}`, `B${row + 2} ${name}`]),
  },
  {
    name: 'the parts of a program have no log-ins',
    rows: [
      ['id', 'name'],
      ...['保存', '取消', '沈慕云', '全选', '首页', '帮助'].map((name, row) => [`btn-open-${row}`, name]),
    ],
    seen: ['沈慕云'],
    found: ['B4 沈慕云'],
  },
  {
    name: 'a product that pays each year is nobody, but its owner is',
    rows: [
      ['用户名', '产品名称', '利润率'],
      ['季添舟', '年享盈', '甲'],
    ],
    seen: ['年享盈', '季添舟'],
    found: ['A2 季添舟'],
  },
])('$name', async ({ rows, seen, found }) => {
  const recognize = async (text: string) => ({
    matches: seen.flatMap((name) =>
      [...text.matchAll(new RegExp(name, 'g'))].map(({ index }) => ({
        ...matchIn(text, name, name.length > 3 ? 'org_name' : 'name_cn', { ner: { supported: true } }),
        position: { start: index, end: index + name.length },
      })),
    ),
  });
  const entities = await detectExcelEntities(bookOf(rows), TYPES, recognize);
  expect(entities.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual(found);
});

const ESTATES = [
  '青禾湾二期',
  '云河苑',
  '隆兴公馆',
  '海山花园',
  '天禾湾',
  '云舟苑',
  '青帆欧风',
  '云舟国际汇',
];
const LOGISTICS = ['青帆', '云舟', '隆兴', '青禾', '云河', '海山', '天禾'].map((name) => `${name}物流`);

const MANY_PEOPLE = '郑敏 林晓舟 慕远 王建国 李秀英 张晓明 陈志强 赵文博 吴晓东 孙立平'.split(' ');

test.each([
  {
    name: 'log-ins are masked where their column holds nothing else',
    rows: [
      ['姓名', '账号', '开户行', '账户'],
      ['甲', 'LiuYunZhou', '乙', 'Alipay'],
      ['甲', 'HeQing_1', '乙', 'Alipay'],
      ['甲', 'LinYiFan', '乙', 'Alipay'],
      ['甲', '--', '乙', 'Visa'],
    ],
    found: ['B2 LiuYunZhou', 'B3 HeQing_1', 'B4 LinYiFan'],
  },
  {
    name: 'what repeats a part of a mail address is masked beside it, but no office and no public host',
    rows: [
      ['编码', '工位', '邮箱', '后缀', '分机'],
      ['30112233', '2031', 'hx30112233@yunzhou.example', '@yunzhou.example', 'sales'],
      ['linqh', '2035', 'lin.qh@qq.com', '@qq.com', 'sales'],
      ['', '2036', 'sales@yunzhou.example', '', 'sales'],
    ],
    seen: {
      'hx30112233@yunzhou.example': 'email',
      'lin.qh@qq.com': 'email',
      'sales@yunzhou.example': 'email',
    },
    found: [
      ...['A2 30112233', 'C2 hx30112233@yunzhou.example', 'D2 @yunzhou.example'],
      ...['A3 linqh', 'C3 lin.qh@qq.com', 'C4 sales@yunzhou.example'],
    ],
  },
  {
    name: 'under a heading for people stand their log-ins, but a tool is nobody',
    rows: [
      ['任务', 'Assignee', '工具', 'Created by'],
      ['甲', 'lin.qh', 'maven', 'wangyue'],
      ['乙', 'zhaomin', 'docker', 'lin.qh'],
    ],
    found: ['B2 lin.qh', 'D2 wangyue', 'B3 zhaomin', 'D3 lin.qh'],
  },
  {
    name: 'in the journal of a cashier the name before the number of a job has paid, whatever word it is',
    rows: [
      ['收云舟QH20310041运费'],
      ['收春风QH20310042运费'],
      ['收KELVORAQH20310043运费'],
      ['付隆云达QH20310044运费\n+付云舟QH20310045运费'],
      ['付保险费QH20310046，收合同HT20310047'],
      ['付电费一月'],
    ],
    seen: { 收云舟: 'org_name', 付隆云: 'name_cn' },
    found: ['A1 云舟', 'A2 春风', 'A3 KELVORA', 'A4 隆云达', 'A4 云舟'],
  },
  {
    name: 'a telephone is found without its country code beside the whole one, and whose group it is, but a folder is nobody',
    rows: [
      ['称呼', '手机', '文件'],
      ['云舟6047182053', '+16047182053', '员工资料/郑敏.docx'],
      ['云舟大学郑敏明课题组，材料研究所新材料课题组', '', ''],
    ],
    seen: { '16047182053': 'phone', 员工资料: 'name_cn', 郑敏: 'name_cn' },
    found: ['A2 6047182053', 'B2 +16047182053', 'C2 郑敏', 'A3 郑敏明'],
  },
  {
    name: 'a cell of a timetable names who teaches, and neither the course nor the class',
    rows: [['周一'], ['形势与任务\n付云舟\n知行楼301\n视觉传达20306[25人]\n[1-9周][3-4节]']],
    seen: { 形势与任务: 'name_cn', 视觉传达: 'org_name' },
    found: ['A2 付云舟'],
  },
  {
    name: 'in a column of names the finding reaches the end of the name, and takes in rare ones',
    rows: [
      ['捐赠（单位/姓名）', '金额'],
      ...['何青利', '郑重明', '慕远', '青禾商贸有限公司', '郑敏离职', '郑?明'].map((name) => [name, '100']),
    ],
    seen: { 何青: 'name_cn', 郑重明: 'name_cn', 青禾商贸有限公司: 'org_name', 郑敏: 'name_cn' },
    found: [
      ...['A2 何青利', 'B2 100', 'A3 郑重明', 'B3 100', 'A4 慕远', 'B4 100', 'A5 青禾商贸有限公司', 'B5 100'],
      ...['A6 郑敏', 'B6 100', 'A7 郑?明', 'B7 100'],
    ],
  },
  {
    name: 'a remark below the people of a list is nobody, and whom it names is masked',
    rows: [
      ['姓名', '部门'],
      ...['林晓舟', '郑敏', '郑重明', '慕远'].map((name) => [name, '甲']),
      ['工资于每月15日发放'],
      ['奖金由郑敏代为领取'],
      ['奖金由郝青利代为领取'],
    ],
    seen: { 林晓舟: 'name_cn', 郑敏: 'name_cn', 郑重明: 'name_cn' },
    found: ['A2 林晓舟', 'A3 郑敏', 'A4 郑重明', 'A5 慕远', 'A7 郑敏', 'A8 奖金由郝青利代为领取'],
  },
  {
    name: 'the parts of a name are masked where they have columns of their own, also those of one character',
    rows: [
      ['姓氏', '名字', '姓名', '性别'],
      ['王', '骏', '王骏', '男'],
      ['寺泽', '明', '寺泽明', '男'],
      ['Ortega', 'Ines', 'Ines Ortega', '女'],
    ],
    seen: { 王骏: 'name_cn', 寺泽明: 'name_cn', 'Ines Ortega': 'name_cn' },
    found: [
      ...['A2 王', 'B2 骏', 'C2 王骏', 'A3 寺泽', 'B3 明', 'C3 寺泽明'],
      ...['A4 Ortega', 'B4 Ines', 'C4 Ines Ortega'],
    ],
  },
  {
    name: 'whoever is called by one character is masked among people, but a unit and an answer are not',
    rows: [
      ['交易对方', '单位', '金额'],
      ['王建国', '件', '甲'],
      ['李秀英', '套', '甲'],
      ['露', '箱', '甲'],
      ['无', '箱', '甲'],
    ],
    seen: { 王建国: 'name_cn', 李秀英: 'name_cn' },
    found: ['A2 王建国', 'A3 李秀英', 'A4 露'],
  },
  {
    name: 'who has entered a row is masked by the log-in too, and a merchant by the code',
    rows: [
      ['创建人', '商家', '审核人', '姓名'],
      ['CQL_NORTH_KD', 'CQL_NORTH_KD', 'PASS', '甲'],
      ['mzheng', 'CQL_NORTH_KD', 'PASS', '甲'],
      ['Orla', '自营', 'PASS', '甲'],
    ],
    found: ['A2 CQL_NORTH_KD', 'B2 CQL_NORTH_KD', 'A3 mzheng', 'B3 CQL_NORTH_KD', 'A4 Orla'],
  },
  {
    name: "a firm's other name in brackets is masked, but no place and no remark",
    rows: [
      ['公司名称', '邮箱'],
      ['Kelvora（科沃岚）', '52718@qq,com'],
      ['青禾贸易公司（苏州）', 'mzheng@orlaworksorg'],
      ['云帆贸易公司（中介）', '无'],
    ],
    seen: { Kelvora: 'org_name', 青禾贸易公司: 'org_name', 云帆贸易公司: 'org_name' },
    found: [
      ...['A2 Kelvora', 'A2 科沃岚', 'B2 52718@qq,com', 'A3 青禾贸易公司'],
      ...['B3 mzheng@orlaworksorg', 'A4 云帆贸易公司'],
    ],
  },
  {
    name: 'a short code is masked beside longer ones that are written like it',
    rows: [
      ['店铺代码', '姓名', '手机'],
      ...['15K003', '5K003', '16K002', '17K002', '8.5'].map((code) => [code, '甲', '乙']),
    ],
    seen: { '15K003': 'cert_no', '16K002': 'cert_no', '17K002': 'cert_no' },
    found: ['A2 15K003', 'A3 5K003', 'A4 16K002', 'A5 17K002'],
  },
  {
    name: 'a number of staff is masked, as short as it is',
    rows: [['姓名', '员工工号', '班组号'], ...['512', '347', '1406'].map((number) => ['甲', number, '512'])],
    found: ['B2 512', 'B3 347', 'B4 1406'],
  },
  {
    name: 'the codes of shares show the names of firms, but funds are nobody',
    rows: [
      ['代码', '名称', '数量', '证券代码', '证券简称'],
      ['600123.SH', '青禾股份', '1', '600124', '云帆三维'],
      ['110101', '东城', '1', '510124', '沪深ETF'],
    ],
    found: ['A2 600123.SH', 'B2 青禾股份', 'D2 600124', 'E2 云帆三维'],
  },
  {
    name: 'an address goes on behind the number of the house, unless somebody stands there',
    rows: [
      ['收货人', '地址'],
      ['甲', '苕溪西路218号翠湖人家'],
      ['乙', '鸣凰路77号王建国'],
      ['丙', '鸣凰路77号 电话没打通'],
    ],
    seen: { 苕溪西路218号: 'address', 鸣凰路77号: 'address', 王建国: 'name_cn' },
    found: ['B2 苕溪西路218号翠湖人家', 'B3 鸣凰路77号', 'B3 王建国', 'B4 鸣凰路77号'],
  },
  {
    name: 'provinces are no people, but somebody may be called like one, and two in a list of people',
    rows: [
      ['片区', '负责人', '联系人', '姓名'],
      ['甲', '江西', '宁夏', '宁夏'],
      ['乙', '广东', '王建国', '江苏'],
      ['丙', '', '', '王建国'],
      ['丁', '', '', '王建国'],
    ],
    seen: { 江西: 'name_cn', 广东: 'name_cn', 宁夏: 'name_cn', 江苏: 'name_cn', 王建国: 'name_cn' },
    found: ['C2 宁夏', 'D2 宁夏', 'C3 王建国', 'D3 江苏', 'D4 王建国', 'D5 王建国'],
  },
  {
    name: 'a class is nobody and no certificate, but whoever stands before a sum is somebody',
    rows: [
      ['姓名', '班级', '届次', '来源', '用途'],
      ['甲', '青科173班', '2024318802', '仇兆庆7000元', '林晓舟0312'],
    ],
    seen: { 青科: 'name_cn', 2024318802: 'cert_no', 仇兆庆: 'name_cn', 林晓舟: 'name_cn' },
    found: ['D2 仇兆庆', 'E2 林晓舟'],
  },
  {
    name: 'the number of an order is no bank card, though its check digit fits',
    rows: [
      ['订单号', '交易号', '备注', '姓名', '手机', '付款方式'],
      ['408315926471', '6222021234567890128', '408315926583', '甲', '乙', '5187180012345678'],
      ['4392250012345673', '甲', '甲', '甲', '乙', '丙'],
      ['5187180012345679', '甲', '甲', '甲', '乙', '丙'],
      ['5187180012345670', '甲', '甲', '甲', '乙', '丙'],
    ],
    seen: {
      ...{ 408315926471: 'bank_card', '6222021234567890128': 'bank_card', 408315926583: 'bank_card' },
      ...{ '5187180012345678': 'bank_card', '4392250012345673': 'bank_card' },
    },
    found: ['B2 6222021234567890128', 'C2 408315926583', 'F2 5187180012345678'],
  },
  {
    name: 'the names that a database gives its columns head them',
    rows: [
      ['PK_ORG', 'ORG_LEVEL', 'SYS_ID', 'CO_NAME', 'Mobile_Phone'],
      ['7300518264', '2方案评审', '6222021234567890128', '青禾', '86712345'],
    ],
    seen: { '2方案评审': 'address', 青禾: 'org_name' },
    found: ['D2 青禾', 'E2 86712345'],
  },
  {
    name: 'a time of day is no account, whatever stands over it',
    rows: [
      ['姓名', '联系电话'],
      ['甲', '0.694444444444444'],
    ],
    seen: { 694444444444444: 'bank_card' },
    found: [],
  },
  {
    name: 'a supplier may be called like a colour',
    rows: [
      ['供应商', '金额', '日期'],
      ['海州天山红', '甲', '乙'],
    ],
    seen: { 海州天山红: 'org_name' },
    found: ['A2 海州天山红'],
  },
  {
    name: 'goods in a colour are no firm',
    rows: [['云逸玫瑰金，16A'], ['悦尚玫瑰金'], ['青禾白金'], ['云帆玫瑰金融']],
    seen: { 云逸玫瑰: 'org_name', 悦尚玫瑰金: 'org_name', 青禾白金: 'org_name', 云帆玫瑰: 'org_name' },
    found: ['A3 青禾白金', 'A4 云帆玫瑰'],
  },
  {
    name: 'how often something has happened is no sum',
    rows: [
      ['姓名', '异常合计(次)', '缺卡次数(次)', '扣款合计(元)'],
      ['甲', '34', '34', '120'],
      ['乙', '28', '28', '150'],
      ['丙', '16', '16', '180'],
    ],
    found: ['D2 120', 'D3 150', 'D4 180'],
  },
  {
    name: 'a log-in is somebody, with the name from which it is made or without it',
    rows: [
      ['序号', '人员名称', '英文名'],
      ['甲', 'mzheng(郑敏)', 'mzheng'],
      ['乙', 'annab(ANNA BELL)', 'annabell'],
    ],
    found: ['B2 mzheng', 'B2 郑敏', 'C2 mzheng', 'B3 annab', 'B3 ANNA BELL', 'C3 annabell'],
  },
  {
    name: 'a number among telephones is one, and so is a short one behind 传真',
    rows: [
      ['13812345678'],
      ['13812345679'],
      ['13812345670'],
      ['13812345671'],
      ['59187654321'],
      ['传真：58001234'],
    ],
    seen: Object.fromEntries(['78', '79', '70', '71'].map((end) => [`138123456${end}`, 'phone'])),
    found: [
      ...['A1 13812345678', 'A2 13812345679', 'A3 13812345670', 'A4 13812345671'],
      ...['A5 59187654321', 'A6 58001234'],
    ],
  },
  {
    name: 'among firms, those without a word for one are masked too, behind the numbers of their list',
    rows: [...LOGISTICS, '拼多多', '360海慕 (海慕)'].map((firm, row) => [`${row + 1}、${firm}`]),
    seen: Object.fromEntries(LOGISTICS.map((firm) => [firm, 'org_name'])),
    found: [...LOGISTICS, '拼多多', '360海慕 (海慕)'].map((firm, row) => `A${row + 1} ${firm}`),
  },
  {
    name: 'among housing estates, those that are called like anything are masked too',
    rows: ['天禾苑', ...ESTATES].map((estate) => ['甲', `${estate} (云州)`]),
    seen: { 海山花园: 'address' },
    found: ESTATES.map((estate, row) => `B${row + 2} ${estate}${estate === '海山花园' ? '' : ' (云州)'}`),
  },
  {
    name: 'projects that are mostly called after clients all are, and goods that are counted are not',
    rows: [
      ['项目名称', '业务员'],
      ...['青帆物流', '云舟物流', '隆兴宾馆', '青禾大厦', '云河物流', '海慕来压缩机'].map((name) => [
        name,
        '甲',
      ]),
    ],
    seen: {
      青帆物流: 'org_name',
      云舟物流: 'org_name',
      隆兴宾馆: 'org_name',
      青禾大厦: 'address',
      云河物流: 'org_name',
    },
    found: ['A2 青帆物流', 'A3 云舟物流', 'A4 隆兴宾馆', 'A5 青禾大厦', 'A6 云河物流', 'A7 海慕来压缩机'],
  },
  {
    name: 'a firm is masked in the other cells of its row, also as its web address spells it',
    rows: [
      ['公司', '说明', '产品', '主页'],
      ['海慕来', '在海慕来工作', 'Kelvora T1', 'https://www.kelvora-robotics.cn'],
      ['青帆来', '在海慕工作', 'Kelvora', 'https://www.orsola.cn'],
    ],
    seen: {
      ...{ 海慕来: 'org_name', 青帆来: 'org_name' },
      ...{ 'https://www.kelvora-robotics.cn': 'website_url', 'https://www.orsola.cn': 'website_url' },
    },
    found: [
      ...['A2 海慕来', 'B2 海慕来', 'C2 Kelvora', 'D2 https://www.kelvora-robotics.cn'],
      ...['A3 青帆来', 'D3 https://www.orsola.cn'],
    ],
  },
  {
    name: 'a name is masked to its last character, and an address to its last house',
    rows: [
      ['姓名', '地址'],
      ['贡嘎扎西', '云州市苕溪路12号101室；16号102室'],
      ['格桑扎西', '云州市苕溪路12号、14号楼（近云河）'],
    ],
    seen: {
      贡嘎扎: 'name_cn',
      格桑扎西: 'name_cn',
      云州市苕溪路12号101室: 'address',
      云州市苕溪路12号: 'address',
    },
    found: [
      ...['A2 贡嘎扎西', 'B2 云州市苕溪路12号101室；16号102室'],
      ...['A3 格桑扎西', 'B3 云州市苕溪路12号、14号楼（近云河）'],
    ],
  },
  {
    name: 'a firm is known by the middle of its name, and a sum in a remark by what was paid',
    rows: [
      ['供应商', '说明'],
      ['杭州岚舟贸易有限公司', '收过800预付金，定金3月5日退'],
      ['顺岚速运', '催岚舟开票，其中通过顺岚寄出，押金2000未退'],
    ],
    seen: { 杭州岚舟贸易有限公司: 'org_name', 顺岚速运: 'org_name' },
    found: [...['A2 杭州岚舟贸易有限公司', 'B2 800'], ...['A3 顺岚速运', 'B3 岚舟', 'B3 顺岚', 'B3 2000']],
  },
  {
    name: 'an address or a branch in brackets belongs to what stands before it, and a firm may follow an address',
    rows: [
      ['店名', '说明'],
      ['凤岚酒店(澄江大道)', '苕岚路205号(青帆大学对面)'],
      ['云岚宾馆（已注销）', '苕岚路12号2层青帆出版社'],
    ],
    seen: {
      ...{ 凤岚酒店: 'org_name', 云岚宾馆: 'org_name' },
      ...{ 苕岚路205号: 'address', 苕岚路12号2层: 'address' },
    },
    found: [
      ...['A2 凤岚酒店(澄江大道)', 'B2 苕岚路205号(青帆大学对面)'],
      ...['A3 云岚宾馆', 'B3 苕岚路12号2层', 'B3 青帆出版社'],
    ],
  },
  {
    name: 'where most cells name a shop, of which the engine sees half or nothing, all do',
    rows: [
      ['devName', '数量'],
      ...['岚记面馆', '青帆饭店', '云岚烧烤店', '长宁路大碗厨', '羊杂汤', '澄江小吃店'].map((name) => [
        name,
        '1',
      ]),
    ],
    seen: {
      ...{ 岚记面馆: 'org_name', 青帆饭店: 'org_name', 云岚烧烤店: 'org_name', 澄江小吃店: 'org_name' },
      长宁路: 'address',
    },
    found: ['A2 岚记面馆', 'A3 青帆饭店', 'A4 云岚烧烤店', 'A5 长宁路大碗厨', 'A6 羊杂汤', 'A7 澄江小吃店'],
  },
  {
    name: 'words that stand beside many names, half a word, a count and a child without a name are none',
    rows: [
      ['患者', 'tag', '组别', '热度'],
      ...['王建国', '李秀英', '小女孩', '陈志强', '赵文博', '化名'].map((name) => [
        ...[name, '免费停车', '英语与国际贸易双学位', '3.2万+条评价'],
      ]),
    ],
    seen: {
      ...{ 王建国: 'name_cn', 李秀英: 'name_cn', 小女孩: 'name_cn', 陈志强: 'name_cn', 赵文博: 'name_cn' },
      ...{ 化名: 'name_cn', 免费停车: 'org_name', 国际贸易双学: 'org_name', '3.2万': 'contract_amount' },
    },
    found: ['A2 王建国', 'A3 李秀英', 'A5 陈志强', 'A6 赵文博'],
  },
  {
    name: 'who is masked in one column is masked in the next, also by a name that is a word',
    rows: [
      ['早班', '晚班', '姓名', '爱好'],
      ['王建国', '高峰', 'Yunlan', 'Yunlan'],
      ['高峰', '王建国', '李秀英', '绘画'],
    ],
    seen: { 王建国: 'name_cn', Yunlan: 'name_cn', 李秀英: 'name_cn' },
    found: ['A2 王建国', 'C2 Yunlan', 'D2 Yunlan', 'B3 王建国', 'C3 李秀英'],
  },
  {
    name: 'the number of a firm in Taiwan is masked, and the code of goods is none',
    rows: [
      ['營利事業統一編號', '税号'],
      ['30285174', '39241000'],
    ],
    found: ['A2 30285174'],
  },
  {
    name: 'the number of a licence is masked with its letters, whatever stands over it',
    rows: [
      ['厂商', '资质证明', '联系'],
      ['甲', '苏云械备20200012号', '86(0)21-55550123'],
      ['乙', '国药准字H20200012、浙卫消证字（2020）第0012号', '(0)2155550123'],
      ['丙', '国产20200012', '丁'],
    ],
    seen: { 苏云械备: 'org_name' },
    found: [
      ...['B2 苏云械备20200012号', 'C2 86(0)21-55550123'],
      ...['B3 国药准字H20200012', 'B3 浙卫消证字（2020）第0012号'],
    ],
  },
  {
    name: 'the heading over web addresses is no firm',
    rows: [
      ['姓名', '电话', '链接'],
      ['', '', 'https://www.kelvora.cn'],
    ],
    seen: { 链接: 'org_name' },
    found: [],
  },
  {
    name: 'where most are places nobody is called like one, but firms are called after them',
    rows: [
      ['序号', '到达'],
      ...['丽江', '桂林机场', '三亚办', '青岛云舟', '江河'].map((place) => ['甲', place]),
    ],
    seen: { 丽江: 'name_cn', 桂林机场: 'org_name', 三亚办: 'name_cn', 青岛云舟: 'org_name', 江河: 'name_cn' },
    found: ['B5 青岛云舟', 'B6 江河'],
  },
  {
    name: 'a brand before several goods has made them, and somebody before several expenses has had them',
    rows: [
      ['品名', '数量', '单价'],
      ...['ORLAVIN水笔', 'ORLAVIN橡皮', 'ORLAVIN尺子', '慕云白误工费', '慕云白护理费', '慕云白交通费'].map(
        (goods) => [goods, '1', '甲'],
      ),
    ],
    seen: { ORLAVIN: 'name_cn', 慕云白: 'name_cn' },
    found: ['A5 慕云白', 'A6 慕云白', 'A7 慕云白'],
  },
  {
    name: 'the first word of several goods has made them, but Kelly and Lin Xiaozhou have theirs made',
    rows: [
      ['名称', '单价', '规格'],
      ...['Broken Falcon整车', 'Broken Harrier车架', 'Broken Sparrow把套'].map((goods) => [
        goods,
        '甲',
        '乙',
      ]),
      ...['Kelly Zhou水杯', 'Kelly Zhou杯垫', 'Kelly Zhou抱枕'].map((goods) => [goods, '甲', '乙']),
      ...['Lin Xiaozhou水杯', 'Lin Xiaozhou杯垫', 'Lin Xiaozhou抱枕'].map((goods) => [goods, '甲', '乙']),
    ],
    seen: Object.fromEntries(
      ['Broken Falcon', 'Broken Harrier', 'Broken Sparrow', 'Kelly Zhou', 'Lin Xiaozhou'].map((name) => [
        name,
        'name_cn',
      ]),
    ),
    found: [...Array(3).fill('Kelly Zhou'), ...Array(3).fill('Lin Xiaozhou')].map(
      (name, index) => `A${index + 5} ${name}`,
    ),
  },
  {
    name: 'the heading tells a class, a shift and a box from somebody, a firm and a certificate',
    rows: [
      ['姓名', '专业', '行政班级', '班次', '箱号', '就业方向'],
      ['高云', '池塘养殖技术', '喻理2031-1', '晨光计划 07:00-08:30', '17-0815', '启明贸易'],
      ['江河', '农学', '钮静班', '青禾公司白班', 'TEMU1234567', ''],
      ['缺考', '郑重明转入', '云逸班', '晨光计划', '7', ''],
      ['高云', '林磊转入', '苏静班', '青禾贸易', '7', ''],
    ],
    seen: {
      池塘: 'name_cn',
      喻理: 'name_cn',
      钮静: 'name_cn',
      郑重明: 'name_cn',
      缺考: 'name_cn',
      晨光计划: 'org_name',
      青禾公司: 'org_name',
      '17-0815': 'cert_no',
      高云: 'name_cn',
      江河: 'name_cn',
      林磊: 'name_cn',
      苏静班: 'name_cn',
      启明贸易: 'org_name',
      青禾贸易: 'org_name',
    },
    found: [
      ...['A2 高云', 'F2 启明贸易', 'A3 江河', 'C3 钮静', 'D3 青禾公司', 'E3 TEMU1234567', 'B4 郑重明'],
      ...['A5 高云', 'B5 林磊', 'C5 苏静班', 'D5 青禾贸易'],
    ],
  },
  {
    name: 'what has become of many people is nobody, but who looks after them is',
    rows: [
      ['姓名', '环节', '对接', '推荐', '跟踪'],
      ...['赵敏', '钱守义', '孙立新', '李秀英', '周闻柏'].map((name) => [
        ...[name, '晋级', '初静', '林聘', '阿税'],
      ]),
    ],
    seen: { 晋级: 'name_cn', 初静: 'name_cn', 林聘: 'name_cn', 阿税: 'name_cn' },
    found: [2, 3, 4, 5, 6].flatMap((row) => [`C${row} 初静`, `D${row} 林聘`, `E${row} 阿税`]),
  },
  {
    name: 'headings and labels are nobody, nor are days, kinds of work and codes of goods',
    rows: [
      ['姓名', '考评组', '数量', '单价', '备注二'],
      ['甲', '代课教师：郑重明', '1', '乙', 'hongse12-90'],
      ['星期一', 'UI设计', '1', '乙', '云舟科技中心保险研发平台'],
      ['史地生', '强军计划', '1', '乙', '易碎'],
      ['甲', '云舟科技计划采购', '1', '乙', '佟明退'],
      ['甲', '包臀裙', '1', '乙', 'Jinxiu12-3-401'],
      ['牛率', '云舟贸易专项', '1', '乙', '已发给牛率'],
    ],
    seen: {
      史地生: 'name_cn',
      强军: 'org_name',
      云舟科技: 'org_name',
      易碎: 'name_cn',
      包臀裙: 'name_cn',
      佟明: 'name_cn',
      考评组: 'name_cn',
      备注二: 'org_name',
      代课: 'org_name',
      郑重明: 'name_cn',
      星期一: 'name_cn',
      UI设计: 'org_name',
      'hongse12-90': 'address',
      'Jinxiu12-3-401': 'address',
      云舟贸易: 'org_name',
      牛率: 'name_cn',
      云舟科技中心保险: 'org_name',
    },
    found: [
      ...['B2 郑重明', 'E3 云舟科技中心', 'B5 云舟科技', 'E5 佟明退', 'E6 Jinxiu12-3-401'],
      ...['A7 牛率', 'B7 云舟贸易', 'E7 牛率'],
    ],
  },
  {
    name: 'under 来源 stands who has given something, but no bank',
    rows: [
      ['序号', '来源', '用途'],
      ...['青禾商贸', '上海云舟', '工商银行'].map((giver) => ['甲', giver, '乙']),
    ],
    seen: { 青禾商贸: 'org_name', 上海云舟: 'org_name', 工商银行: 'org_name' },
    found: ['B2 青禾商贸', 'B3 上海云舟'],
  },
  {
    name: 'whom a column of names holds is meant beside it too, however often',
    rows: [['姓名', '来源', '跟单'], ...Array.from({ length: 12 }, () => ['高峰', '高峰', '高峰'])],
    seen: { 高峰: 'name_cn' },
    found: Array.from({ length: 12 }, (_, row) =>
      ['A', 'B', 'C'].map((col) => `${col}${row + 2} 高峰`),
    ).flat(),
  },
  {
    name: 'what is measured beside prices is no sum',
    rows: [
      ['材料', '重量kg', '面积㎡', '工程', '金额'],
      ['甲', '1200.55', '320.25', '2210.35', '500'],
      ['乙', '2200.35', '420.15', '3120.45', '600'],
      ['丙', '3200.25', '520.45', '4130.55', '700'],
    ],
    found: ['D2 2210.35', 'E2 500', 'D3 3120.45', 'E3 600', 'D4 4130.55', 'E4 700'],
  },
  {
    name: 'a heading of sums may say when, in another language, or be a unit only',
    rows: [
      ['项', '2021price', 'cost今年', '欠款2022', '单位：万/年'],
      ['甲', '900', '250', '300', '0.8'],
      ['乙', '800', '260', '310', '1.2'],
    ],
    seen: { 2022: 'contract_amount' },
    found: ['B2 900', 'C2 250', 'D2 300', 'E2 0.8', 'B3 800', 'C3 260', 'D3 310', 'E3 1.2'],
  },
  {
    name: 'what friends have paid are sums, their marks are none, nor are answers to a survey',
    rows: [
      ['项目', '王建国', '李娜'],
      ['房租', '1200', '1300'],
      ['打车', '35', '42'],
      ['午饭', '28', '31'],
      [],
      ['科目', '王建国', '李娜'],
      ['语文', '91', '85'],
      ['数学', '96', '77'],
      ['英语', '88', '92'],
      [],
      ['选项', '小计'],
      ['交通', '23'],
      ['酒店', '54'],
      ['餐饮', '17'],
      [],
      ['午饭', '19'],
      ['零食', '18'],
      ['水果', '13'],
    ],
    found: ['B2 1200', 'C2 1300', 'B3 35', 'C3 42', 'B4 28', 'C4 31', 'B16 19', 'B17 18', 'B18 13'],
  },
  {
    name: 'the rows of a statement tell its sums, however small, but not its counts',
    rows: [
      ['营业收入', '3200.5'],
      ['税金及附加', '31'],
      ['投资收益（损失以“-”号填列）', '20'],
      ['三、营业利润', '-8.02'],
      ['职工人数', '35'],
    ],
    found: ['B1 3200.5', 'B2 31', 'B3 20', 'B4 -8.02'],
  },
  {
    name: 'the title tells whose numbers stand under 编号',
    rows: [
      ['航模大赛证书编号'],
      ['编号', '名称'],
      ['青KJLP-2031007-011', '甲'],
      ['青KJLP-2031007-012', '乙'],
      [],
      ['采购订单'],
      ['编号', '数量'],
      ['CG20213307', '5'],
    ],
    found: ['A3 青KJLP-2031007-011', 'A4 青KJLP-2031007-012'],
  },
  {
    name: 'the label of a row speaks for all numbers that are written like the first',
    rows: [
      ['准考证号', 'A201234501', 'A201234502', 'A201234503'],
      ['班级', '一班', '一班', '二班'],
    ],
    found: ['B1 A201234501', 'C1 A201234502', 'D1 A201234503'],
  },
  {
    name: 'losses in remarks are sums, what else was lost is not',
    rows: [['备注'], ['丢失两千'], ['损失800，没报'], ['损失50人'], ['丢失两千米的线']],
    found: ['A2 两千', 'A3 800'],
  },
  {
    name: 'what each person gets is a sum beside 工资, and what a load costs is one',
    rows: [
      ['摘要', '备注'],
      ['发放工资', '王总2.5万，其余人均9千'],
      ['运输', '每车600，每车40人'],
      ['网站', '粉丝2.5万，会员共9千'],
    ],
    found: ['B2 2.5万', 'B2 9千', 'B3 600'],
  },
  {
    name: 'prices in remarks are sums, what is counted beside them is not',
    rows: [
      ['备注'],
      ['8斤含運720，5斤含運300'],
      ['内部价2500减去900+150，卖了30箱'],
      ['2张卡最高3万/额度7000/年龄20-60'],
      ['浏览最高3万'],
      ['产能3000/天，满300减50，租金1200/天'],
      ['定金1200；女生23，男生25；柜门620'],
    ],
    found: [
      'A2 720',
      'A2 300',
      'A3 2500',
      'A3 900',
      'A3 150',
      'A4 3万',
      'A4 7000',
      'A6 1200',
      'A7 1200',
      'A7 620',
    ],
  },
  {
    name: 'what one piece costs is made up of sums, and so is a total, in several ways',
    rows: [
      ['工程', '工程量', '主材', '辅材', '人工', '客户价'],
      ['甲', '3', '57', '21', '40', '354'],
      ['乙', '2', '63', '17', '35', '230'],
      ['丙', '5', '12', '9', '30', '255'],
      [],
      ['日期', '总计', '8:00', '12:00', '18:00', '房租', '零食', '打车'],
      ['甲', '1843.05', '243.05', '600', '1000', '1500', '311.5', '31.55'],
    ],
    found: [
      ...['C2 57', 'D2 21', 'E2 40', 'F2 354', 'C3 63', 'D3 17', 'E3 35', 'F3 230'],
      ...['C4 12', 'D4 9', 'E4 30', 'F4 255'],
      ...['B7 1843.05', 'C7 243.05', 'D7 600', 'E7 1000', 'F7 1500', 'G7 311.5', 'H7 31.55'],
    ],
  },
  {
    name: 'a small number is a sum where it makes one up together with others',
    rows: [
      ['日期', '早餐', '午餐', '晚餐', '合计'],
      ['甲', '6', '18.2', '25', '49.2'],
      ['乙', '5.5', '22', '31.8', '59.3'],
      ['丙', '0', '15', '60.9', '75.9'],
    ],
    found: [
      ...['B2 6', 'C2 18.2', 'D2 25', 'E2 49.2', 'B3 5.5', 'C3 22', 'D3 31.8', 'E3 59.3'],
      ...['C4 15', 'D4 60.9', 'E4 75.9'],
    ],
  },
  {
    name: 'a currency in a heading makes sums of small numbers too, whatever else it says',
    rows: [
      ['Name', 'Count', 'Total($)', '损耗（元）'],
      ['甲', '12', '8', '3'],
      ['乙', '10', '7', '4'],
    ],
    found: ['C2 8', 'D2 3', 'C3 7', 'D3 4'],
  },
  {
    name: 'a unit above or below a table makes sums of what stands under periods or beside them',
    rows: [
      ['片区', '一季度', '上半年', '全年'],
      ['甲', '1250', '2310', '45'],
      ['单位：万元'],
      [],
      ['单位：元'],
      ['月份', '东区', '西区', '人数'],
      ['1月', '1520', '860', '120'],
      ['2月', '1930', '940', '130'],
      [],
      ['单位：人'],
      ['片区', '1月', '2月'],
      ['甲', '1250', '2310'],
      ['单位：万元'],
    ],
    found: ['B2 1250', 'C2 2310', 'D2 45', 'B7 1520', 'C7 860', 'B8 1930', 'C8 940'],
  },
  {
    name: 'how many have won a prize is no sum, unless money is named',
    rows: [
      ['赛区', '一等奖', '二等奖', '三等奖'],
      ['甲', '12', '120', '350'],
      ['乙', '10', '135', '410'],
      ['合计', '22', '255', '760'],
      [],
      ['赛区', '三等奖', '二等奖', '一等奖'],
      ['甲', '20', '50', '80'],
      ['乙', '30', '60', '90'],
      [],
      ['奖金', '一等奖', '二等奖', '三等奖'],
      ['甲', '12', '120', '350'],
      ['乙', '10', '135', '410'],
    ],
    found: [
      ...['B7 20', 'C7 50', 'D7 80', 'B8 30', 'C8 60', 'D8 90'],
      ...['B11 12', 'C11 120', 'D11 350', 'B12 10', 'C12 135', 'D12 410'],
    ],
  },
  {
    name: 'the total of pieces, days or goods in store is no sum',
    rows: [
      ['品名', '数量总计'],
      ['甲', '2000'],
      [],
      ['姓名', '出勤', '请假', '合计'],
      ['甲', '22', '11', '33'],
      [],
      ['品名', '期初', '入库', '出库', '结存'],
      ['甲', '1200', '500', '800', '900'],
    ],
    found: [],
  },
  {
    name: 'a shopping list without headings has prices, a list of rooms has none',
    rows: [
      ['苹果', '3', '6.5', '19.5'],
      ['牛奶', '2', '58', '116'],
      ['纸巾', '4', '12.9', '51.6'],
      [],
      ['客厅', '4.2', '5.1', '21.42'],
      ['主卧', '3.6', '4.2', '15.12'],
      ['厨房', '20.1', '30.2', '607.02'],
    ],
    found: ['C1 6.5', 'D1 19.5', 'C2 58', 'D2 116', 'C3 12.9', 'D3 51.6'],
  },
  {
    name: 'on a payroll 岗位 and 加班 head parts of the pay, but neither 工龄 nor 积分 does',
    rows: [
      ['姓名', '岗位', '工龄', '加班', '积分', '实发'],
      ['甲', '800', '12', '350', '860', '5600'],
      ['乙', '600', '3', '0', '1240', '4800'],
    ],
    found: ['B2 800', 'D2 350', 'F2 5600', 'B3 600', 'F3 4800'],
  },
  {
    name: 'sums of a large firm have as many digits as an account, and the years above them are none',
    rows: [
      ['项目', '2023年度', '2022年度'],
      ['营业收入', '135810240000', '98655200000'],
      ['营业成本', '98321450000', '70123400000'],
      ['净利润', '4203550000', '2876540000'],
      [],
      ['科目', '2023', '2022', '2021'],
      ['净利润', '431.9', '398.7', '287.6'],
    ],
    found: [
      ...['B2 135810240000', 'C2 98655200000', 'B3 98321450000', 'C3 70123400000'],
      ...['B4 4203550000', 'C4 2876540000', 'B7 431.9', 'C7 398.7', 'D7 287.6'],
    ],
  },
  {
    name: 'a unit in the next cell, or the title over months, tells of sums',
    rows: [
      ['场地', '4800', '元/月'],
      ['认购', '万元', '12.5', '8'],
      ['线缆', '350', '米'],
      [],
      ['2023年代缴社保'],
      ['姓名', '1月', '2月'],
      ['甲', '520', '540'],
      [],
      ['2023年到访人次'],
      ['门店', '1月', '2月'],
      ['甲', '620', '640'],
    ],
    found: ['B1 4800', 'C2 12.5', 'D2 8', 'B7 520', 'C7 540'],
  },
  {
    name: 'what was paid with a card or to a firm is neither its number nor its name',
    rows: [
      ['日期', '对象', '金额'],
      ['甲', '微信', '-31.5'],
      ['乙', '信用卡', '4800'],
      ['丙', '公司', '260'],
    ],
    found: ['C2 -31.5', 'C3 4800', 'C4 260'],
  },
  {
    name: 'what is added to a sum in a remark or comes out of it is one too',
    rows: [
      ['备注'],
      ['USD1800.5+2400.3=4200.8存入'],
      ['中行41000+建行26700.95，付货款'],
      ['运费(减260)，手续费USD9'],
      ['每人85，车位300/月，共60人/组'],
      ['建行6222，建行95533'],
      ['青禾医院48万，苕溪医院各12万，粉丝3万'],
    ],
    seen: { 青禾医院: 'org_name', 苕溪医院: 'org_name' },
    found: [
      ...['A2 USD1800.5', 'A2 2400.3', 'A2 4200.8', 'A3 41000', 'A3 26700.95'],
      ...['A4 260', 'A4 USD9', 'A5 85', 'A5 300'],
      ...['A7 青禾医院', 'A7 48万', 'A7 苕溪医院', 'A7 12万'],
    ],
  },
  {
    name: 'what opens an account is masked under its heading, and so is where a site lies',
    rows: [
      ['系统账号', '系统密码', '经纬度', '最后操作人', '是否设密码'],
      ['linyi77', 'Xy123456', '110.123456,30.654321', 'admin', '是'],
      ['甲:abc2233;乙:abc2234', '246810', '110.123457,30.654322', '0057', '否'],
    ],
    found: [
      ...['A2 linyi77', 'B2 Xy123456', 'C2 110.123456,30.654321'],
      ...['A3 甲:abc2233;乙:abc2234', 'B3 246810', 'C3 110.123457,30.654322', 'D3 0057'],
    ],
  },
  {
    name: 'people in turn are no kinds, though all are called like words',
    rows: [['条件', '跟单'], ...Array.from({ length: 12 }, (_, row) => ['常温', row % 2 ? '高峰' : '常青'])],
    seen: { 常温: 'name_cn', 高峰: 'name_cn', 常青: 'name_cn' },
    found: Array.from({ length: 12 }, (_, row) => `B${row + 2} ${row % 2 ? '高峰' : '常青'}`),
  },
  {
    name: 'under the hours of a roster stands who is on duty',
    rows: [
      ['日期', '上午', '下午', '地点'],
      ['甲', '高峰', '江河', '乙'],
    ],
    seen: { 高峰: 'name_cn', 江河: 'name_cn' },
    found: ['B2 高峰', 'C2 江河'],
  },
  {
    name: 'the parties of a form stand beside 甲方 and 乙方',
    rows: [
      ['甲方', '小陆'],
      ['乙方', '老仇'],
    ],
    found: ['B1 小陆', 'B2 老仇'],
  },
  {
    name: 'an account among the numbers of contracts is told by the words before it',
    rows: [
      ['订单编号', '用途', '状态'],
      ...[
        '转入账户11001234500053012345',
        '合同20240302731846152039',
        '合同20240303418273650917',
        '合同20240304591827364508',
      ].map((use) => ['甲', use, '乙']),
    ],
    seen: { '11001234500053012345': 'bank_card', '20240302731846152039': 'bank_card' },
    found: ['B2 11001234500053012345'],
  },
  {
    name: 'what joins the words of its row is no firm, nor is a kind, a trade or a word of a title',
    rows: [
      ['考点', '组别', '检索', '论文题目', '备注', '姓名'],
      ['长沙', 'Kelpie', '长沙kelpie', 'The Impact of Silent Memory on Modern Poetry', 'AI工具'],
      ['厦门', '初级', '厦门云舟', 'Silent Memory 与云舟营销策略中的历史', '90%为IT相关职位'],
      ['长沙', '初级', '甲', 'A Study of the Brands of Orlab Holdings', 'AI云舟'],
    ],
    seen: {
      Kelpie: 'org_name',
      长沙kelpie: 'org_name',
      厦门云舟: 'org_name',
      'Silent Memory': 'org_name',
      'Orlab Holdings': 'org_name',
      历史: 'name_cn',
      AI工具: 'org_name',
      IT: 'org_name',
      AI云舟: 'org_name',
    },
    found: ['C3 厦门云舟', 'D3 Silent Memory', 'D4 Orlab Holdings', 'E4 AI云舟'],
  },
  {
    name: 'a name leaves the words of its sentence, and who somebody worked for is a firm',
    rows: [
      ['团队'],
      ['Theo Grant 与 Tom Reed 创立，Anna Bell & Theo Grant 参与'],
      ['和远川汽车合作研发'],
      ['甲（前Norvix机器人研究员）；原Kelmar系统负责人'],
      ['乙（Orlab创始人），目前AI方向'],
      ['购买毛衣'],
    ],
    seen: { '与 Tom Reed 创立': 'name_cn', 远川汽车合作: 'org_name', 毛衣: 'name_cn' },
    found: [
      'A2 Theo Grant',
      'A2 Tom Reed',
      'A2 Anna Bell',
      'A2 Theo Grant',
      'A3 远川汽车',
      'A4 Norvix',
      'A5 Orlab',
    ],
  },
  {
    name: 'sums may stand beside the texts that 支出 heads, and under 发票2 as under 发票1',
    rows: [
      ['日期', '支出', '', '发票1', '发票2', '报销金额', '座位'],
      ['甲', '买打印纸', '-26', '120.5', '', '120.5', '11'],
      ['甲', '付服务器', '-312', '310.2', '62.75', '372.95', '12'],
      ['甲', '官网续费', '-75', '88.4', '', '88.4', '13'],
    ],
    found: [
      ...['C2 -26', 'D2 120.5', 'F2 120.5', 'C3 -312', 'D3 310.2', 'E3 62.75', 'F3 372.95'],
      ...['C4 -75', 'D4 88.4', 'F4 88.4'],
    ],
  },
  {
    name: 'what makes up a masked total is masked, also in the weeks that show less of it',
    rows: [
      ['星期', '拿铁', '午餐', '支出'],
      ['甲', '', '21.5', '21.5'],
      ['乙', '11.25', '', '11.25'],
      [],
      ['甲', '12.35', '31', '43.35'],
      ['乙', '14.15', '22', '36.15'],
      ['丙', '15.05', '23', '38.05'],
    ],
    found: [
      ...['C2 21.5', 'D2 21.5', 'B3 11.25', 'D3 11.25'],
      ...['B5 12.35', 'C5 31', 'D5 43.35', 'B6 14.15', 'C6 22', 'D6 36.15', 'B7 15.05', 'C7 23', 'D7 38.05'],
    ],
  },
  {
    name: 'a year has sums between others, and a heading alone heads what follows it',
    rows: [
      ['客户', '期初余额', '本年度', '期末余额'],
      ['甲', '1210', '105', '1315'],
      ['乙', '2325', '115', '2440'],
      ['丙', '1450', '125', '1575'],
      [],
      ['户名', '电话'],
      ['甲', '86712345'],
      [],
      ['单位', '账号'],
      [],
      ['乙', '6222021234567890128'],
    ],
    found: [
      ...['B2 1210', 'C2 105', 'D2 1315', 'B3 2325', 'C3 115', 'D3 2440', 'B4 1450', 'C4 125', 'D4 1575'],
      ...['B7 86712345', 'B11 6222021234567890128'],
    ],
  },
  {
    name: 'a calculation in a remark is one of sums where the row has one of them, and never one of pieces or measures',
    rows: [
      ['事项', '金额', '备注'],
      ['甲', '290', '150+170-30=290'],
      ['乙', '271', '优惠 139+159-27'],
      ['丙', '85', '3+2=5个，高210-5=205，4*25+1*16'],
      ['丁', '88', '2023-01-05，300运费，基数81000，单QH190运费'],
    ],
    found: [
      ...['B2 290', 'C2 150', 'C2 170', 'C2 30', 'C2 290', 'B3 271', 'C3 139', 'C3 159', 'C3 27'],
      ...['B4 85', 'B5 88', 'C5 300', 'C5 81000'],
    ],
  },
  {
    name: 'what is left tells that what came and went are sums, but not of goods',
    rows: [
      ['日期', '摘要', '进', '出', '结存'],
      ['周一', '甲', '2000', '', '2000'],
      ['周二', '乙', '', '190', '1810'],
      ['周三', '丙', '', '23', '1787'],
      ['周四', '丁', '', '95', '1692'],
    ],
    found: ['C2 2000', 'E2 2000', 'D3 190', 'E3 1810', 'D4 23', 'E4 1787', 'D5 95', 'E5 1692'],
  },
  {
    name: 'totals beside a table are told by their own words',
    rows: [
      ['办公汇总：', '64.4'],
      ['差旅费', '1450.5'],
    ],
    found: ['B1 64.4', 'B2 1450.5'],
  },
  {
    name: 'days off have a total too, which is no sum',
    rows: [
      ['姓名', '事假', '病假', '合计'],
      ['高山', '11', '12', '23'],
      ['江河', '13', '12', '25'],
      ['方山', '14', '15', '29'],
    ],
    found: [],
  },
  {
    name: 'a price beside its heading is one, below a remark too, and so is the 9 under 单价',
    rows: [
      ['货品', '数量', '单位', '单价'],
      ['茶', '2', '415', '830'],
      ['笔', '3', '275', '825'],
      ['灯', '4', '235', '940'],
      ['伞', '1', '9', '9'],
      [],
      ['本年已结清'],
      [],
      ['茶', '1', '365', '365'],
    ],
    found: ['C2 415', 'D2 830', 'C3 275', 'D3 825', 'C4 235', 'D4 940', 'C5 9', 'D5 9', 'C9 365', 'D9 365'],
  },
  {
    name: 'the numbers of a list are sums if each row joins what was paid for',
    rows: [
      ['车票+住宿', '312.5'],
      ['门票+茶水', '85'],
      ['早餐+打车', '57'],
    ],
    found: ['B1 312.5', 'B2 85', 'B3 57'],
  },
  {
    name: 'a year heads sums, unlike a degree',
    rows: [
      ['科目', '本年度', '金额', '湿度'],
      ['办公', '2615.32', '2615.32', '2615.32'],
      ['印刷', '6991.58', '6991.58', '6991.58'],
    ],
    found: ['B2 2615.32', 'C2 2615.32', 'B3 6991.58', 'C3 6991.58'],
  },
  {
    name: 'days, weekdays and pieces are neither sums nor addresses',
    rows: [
      ['班费', '餐费', '上课看微信', '备注', '福利'],
      ['20', '30', '500', '每年多30块钱', '135加班到9点'],
      ['44620', '44631', '44637'],
      ['150本练习册', '300', '44637', '3-14号 迟到5分钟', '4-9号'],
    ],
    seen: { 150: 'contract_amount', 135: 'contract_amount', '3-14号': 'address', '4-9号': 'address' },
    found: ['A2 20', 'B2 30', 'D2 30块钱', 'B4 300', 'E4 4-9号'],
  },
  {
    name: 'what says of what kind something is names nobody, though firms are called like it',
    rows: [
      ['日期', '事项'],
      ...[
        ...['两部手机，替您一次办好', '海州到云港车票', '海州住宿两晚', '海州门票', '大楼管委会代收'],
        ...['杏子+西瓜', '事假', '三只青蛙奶茶', '青禾餐饮', '英子+海燕'],
      ].map((text) => ['甲', text]),
    ],
    seen: {
      ...{ 两部手机: 'org_name', 替您一次: 'org_name', 海州到云港: 'org_name', 海州: 'org_name' },
      ...{ 大楼管委会: 'org_name', 杏子: 'name_cn', 事假: 'name_cn' },
      ...{ 三只青蛙: 'org_name', 青禾餐饮: 'org_name', 英子: 'name_cn' },
    },
    found: ['B9 三只青蛙', 'B10 青禾餐饮', 'B11 英子'],
  },
  {
    name: 'a department under 存放地点 is no place, and what heads a column no value of the heading beside it',
    rows: [
      ['客户姓名', '联系电话', '存放地点', '订户备注', '数量', '1-6月销售收入（单位：元）'],
      ['先生', '86712345', '销售部', '甲', '1', '0'],
      ['王建国', '86712346', '青禾大厦3号楼', '乙', '1', '0'],
    ],
    seen: {
      ...{ 先生: 'name_cn', 王建国: 'name_cn', 销售部: 'address', 青禾大厦3号楼: 'address' },
      ...{ 订户备注: 'address', '1-6月销售收入': 'address' },
    },
    found: ['B2 86712345', 'A3 王建国', 'B3 86712346', 'C3 青禾大厦3号楼'],
  },
  {
    name: 'a colour is nobody and an article number no certificate, but 李玉红 is called after one and 周一鸣 like a day',
    rows: [
      ['品号', '规格', '经手', '说明'],
      ['2204AB01-C', '(V2)_芥末黄_B', '王建国', '海宁路8号3栋 周一鸣'],
      ['2204AB02-C', '李玉红', '王建国', '知行楼B307 周一上午'],
      ['2204AB03-C', '甲', '王建国', '3-502 周天砺'],
    ],
    seen: {
      ...{ 芥末黄: 'name_cn', 李玉红: 'name_cn', 王建国: 'name_cn', '海宁路8号3栋 周一鸣': 'address' },
      ...{ '知行楼B307 周一上午': 'address', '3-502 周天砺': 'address' },
    },
    found: [
      ...['C2 王建国', 'D2 海宁路8号3栋 周一鸣', 'B3 李玉红', 'C3 王建国', 'D3 知行楼B307'],
      ...['C4 王建国', 'D4 3-502 周天砺'],
    ],
  },
  {
    name: 'the kind that stands in brackets before each firm is no part of its name',
    rows: [
      ['商户名称', '状态'],
      ...['青禾人家', '云岚小馆', '苕溪老灶', '鸣凰渔村'].map((name) => [`(西餐厅) - ${name}`, '甲']),
    ],
    seen: { 西餐厅: 'org_name', 青禾人家: 'org_name', 云岚小馆: 'org_name', 鸣凰渔村: 'org_name' },
    found: ['A2 青禾人家', 'A3 云岚小馆', 'A4 苕溪老灶', 'A5 鸣凰渔村'],
  },
  {
    name: 'among suppliers a word and a number are firms too, also below an empty row, but what was done is none',
    rows: [
      ['序号', '名称', '供应商'],
      ['1', '路由器', '砺岚科技'],
      ['2', '路由器', '云舟商贸'],
      ['3', '交换机', '星空'],
      [],
      ['4', '交换机', '恒生'],
      ['5', '交换机', '456'],
      ['6', '交换机', '自购'],
      ['7', '交换机', '已停用'],
    ],
    seen: { 砺岚科技: 'org_name', 云舟商贸: 'org_name', 自购: 'org_name' },
    found: ['C2 砺岚科技', 'C3 云舟商贸', 'C4 星空', 'C6 恒生', 'C7 456'],
  },
  {
    name: 'below a question stand no sums but answers, though no other word shows the header, and remarks are no firms',
    rows: [
      ['柜子', '报关行', '预付货款', '是否付款', '有无欠款'],
      ['甲', '砺岚报关', '1250', '1', '0'],
      ['乙', '不报关', '860', '2', '1'],
      ['丙', '其他厂家发货', '930', '0', '1'],
      ['丁', '(资料遗失)', '770', '1', '1'],
      ['戊', '不二家', '640', '300', '340'],
    ],
    seen: {
      砺岚报关: 'org_name',
      不报关: 'org_name',
      其他厂家发货: 'org_name',
      '\\(资料遗失\\)': 'org_name',
      不二家: 'org_name',
    },
    found: [
      'B2 砺岚报关',
      'C2 1250',
      'C3 860',
      'C4 930',
      'C5 770',
      'B6 不二家',
      'C6 640',
      'D6 300',
      'E6 340',
    ],
  },
  {
    name: 'beside a question on payments stocks are no sums',
    rows: [
      ['品名', '期初', '入库', '出库', '期末', '是否付款'],
      ...[1, 2, 3, 4].map((at) => [`花生${at}`, 100 + at, 20 + at, 10 + 2 * at, 110, at % 2].map(String)),
    ],
    found: [],
  },
  {
    name: 'a shop with its number is masked whole in its row, and so is the school of a team',
    rows: [
      ['门店', '柜子编号', '队名', '队员'],
      ['湖畔3041', '17-湖畔3041', 'XJTU_Aurora', '王建国'],
      ['青禾店', '22', 'ERP_Login', '李明'],
    ],
    seen: { 湖畔3041: 'org_name', 湖畔: 'org_name', 青禾店: 'org_name', 王建国: 'name_cn', 李明: 'name_cn' },
    found: ['A2 湖畔3041', 'B2 湖畔3041', 'C2 XJTU', 'D2 王建国', 'A3 青禾店', 'D3 李明'],
  },
  {
    name: 'a firm is found with its branch, in its other spelling, in another list, and as a courier under any header',
    rows: [
      ['归属组织名称', '渠道', '运输方式', '说明'],
      ['三公里', '三公里-直营店', '青云速运', '线上-3公里智慧灯'],
      ['恒生', '微店', '普通快递', '恒生'],
    ],
    seen: { 三公里: 'org_name', 恒生: 'org_name' },
    found: ['A2 三公里', 'B2 三公里-直营店', 'C2 青云速运', 'D2 3公里', 'A3 恒生', 'D3 恒生'],
  },
  {
    name: 'a site is called by its estate, where its address stands beside it',
    rows: [
      ['项目名称（必填）（以合同为准）', '项目地址（必填）(省，市，详细地址)', '概况'],
      ['恒远云顶五期项目', '青州市砺山路5号', '恒远云顶地下三层'],
      ['厂房及配套设施项目', '青州市砺山路7号', '两栋'],
    ],
    seen: { 青州市砺山路5号: 'address', 青州市砺山路7号: 'address' },
    found: ['A2 恒远云顶', 'B2 青州市砺山路5号', 'C2 恒远云顶', 'B3 青州市砺山路7号'],
  },
  {
    name: 'who is called by more than the engine sees is masked whole',
    rows: [
      ['客户名称', '发件人姓名', '公寓', '联络', '发件人电话'],
      ['lixiaomeimei', '手工皮具定制（吴先生）', '悦居512', 'amy_lin<amy_lin@nordhaven.com>', '--'],
      ['online', '三楼住户（吴先生）', '悦居2024', 'hangzhou yun lan ge technology Co.,LTD', '--'],
    ],
    seen: { 吴先生: 'name_cn', 悦居: 'name_cn', 'amy_lin@nordhaven.com': 'email' },
    found: [
      ...[
        'A2 lixiaomeimei',
        'B2 手工皮具定制',
        'B2 吴先生',
        'C2 悦居512',
        'D2 amy_lin',
        'D2 amy_lin@nordhaven.com',
      ],
      ...['B3 吴先生', 'C3 悦居', 'D3 hangzhou yun lan ge technology Co.,LTD'],
    ],
  },
  {
    name: 'a word for people beside 地址 is no place, and an estate is one',
    rows: [
      ['地址', '录入用户'],
      ['地址', '世纪东方'],
    ],
    seen: { 录入用户: 'address', 世纪东方: 'address' },
    found: ['B2 世纪东方'],
  },
  {
    name: 'the words by which a list speaks of itself are no names, and names beside such words are',
    rows: [
      ['姓名/日期', '门店', '存放地点', '持仓', '目的地'],
      ['林晓舟', '自己安装', '淮安', '基金总值', '广西壮族自治区'],
      ['郑敏', '自行车行', '淮安展厅', '中国青禾市值', '银川'],
      ['郑敏', '自己家烤肉', '淮安', '林晓舟-银行卡', '银川'],
    ],
    seen: {
      '姓名/日期': 'name_cn',
      自己安装: 'org_name',
      自行车行: 'org_name',
      自己家烤肉: 'org_name',
      淮安: 'name_cn',
      基金总值: 'org_name',
      中国青禾市值: 'org_name',
      '林晓舟-银行卡': 'org_name',
      广西壮族: 'org_name',
      林晓舟: 'name_cn',
      郑敏: 'name_cn',
    },
    found: [
      ...['A2 林晓舟', 'A3 郑敏', 'B3 自行车行', 'D3 中国青禾市值'],
      ...['A4 郑敏', 'B4 自己家烤肉', 'D4 林晓舟'],
    ],
  },
  {
    name: 'a word in each row is no name, and a name in each row is one',
    rows: [['条件', '跟单'], ...Array.from({ length: 12 }, () => ['常温', '郑重明'])],
    seen: { 常温: 'name_cn', 郑重明: 'name_cn' },
    found: Array.from({ length: 12 }, (_, row) => `B${row + 2} 郑重明`),
  },
  {
    name: 'an estate of its own column is masked in what its row says of it, also by its short form, and without its rooms',
    rows: [
      ['标题', '小区'],
      ['云杉新城首付30万', '云杉新城东苑'],
      ['出售砺岚花园，拎包入住', '砺岚皇家花园'],
      ['现代风格，近柳林街三室一厅', '现代名城'],
      ['江南风格，汽车站对面', '汽车站家属楼'],
    ],
    seen: {
      ...{ 云杉新城东苑: 'address', 砺岚皇家花园: 'address', 现代名城: 'address' },
      ...{ 柳林街三室一厅: 'address', 汽车站家属楼: 'address' },
    },
    found: [
      ...['A2 云杉新城', 'A2 30万', 'B2 云杉新城东苑', 'A3 砺岚花园', 'B3 砺岚皇家花园'],
      ...['A4 柳林街', 'B4 现代名城', 'B5 汽车站家属楼'],
    ],
  },
  {
    name: 'a place without a door is found by its form, with its second name',
    rows: [
      ['描述', '地址'],
      ['厂房在柳沟工业区，现代工业园区的配套', '青州市云河路(白河大堤)'],
      ['312国道旁，位于青岚大道与白河交叉口南侧', '青州市云山路3号(原青石村部)'],
      ['走312国道，西高速出口旁500米', '青州市云山路5号(已搬迁)'],
      ['出租棉纺厂家属楼，本单位家属楼不限', '我市工业园区，教职工家属楼'],
    ],
    seen: {
      ...{ 青州市云河路: 'address', 青州市云山路3号: 'address', 青州市云山路5号: 'address' },
      西高速出口旁500: 'address',
    },
    found: [
      ...['A2 柳沟工业区', 'B2 青州市云河路(白河大堤)', 'A3 312国道旁', 'A3 青岚大道与白河交叉口'],
      ...['B3 青州市云山路3号(原青石村部)', 'B4 青州市云山路5号', 'A5 棉纺厂家属楼'],
    ],
  },
  {
    name: 'a maker is masked where goods begin with its name, and a journey has no firms',
    rows: [
      ['材料', '供应商', '摘要'],
      ['皇冠胶带', '皇冠', '杭州至宁波'],
      ['高山茶', '岚舟', '海州-青禾'],
    ],
    seen: { 皇冠: 'org_name', 岚舟: 'org_name', 宁波: 'org_name', 青禾: 'org_name' },
    found: ['A2 皇冠', 'B2 皇冠', 'B3 岚舟', 'C3 青禾'],
  },
  {
    name: 'whoever stands between a payment and the number of its job is masked whole, and what was paid for is not',
    rows: [
      ['摘要'],
      ['付云舟YZ24010017运费'],
      ['收大云河（林晓舟）YZ24010020/21运费'],
      ['收KELVOR MARINE YZ24010022运费'],
      ['付刚青达YZ24010024运费'],
      ['付海运费YZ24010025'],
      ['收订单DD24010025'],
    ],
    seen: { 付刚: 'name_cn' },
    found: ['A2 云舟', 'A3 大云河', 'A4 KELVOR MARINE', 'A5 刚青达'],
  },
  {
    name: 'in a text without line breaks an address and a firm end at the next label',
    rows: [
      ['简介'],
      ['职称教授单位青禾研究院电话无地址云杉楼305研究方向信号处理'],
      ['收货地址写到楼号并注明电话，手机和邮箱也请写明'],
    ],
    seen: { 云杉楼305研究方向信号: 'address' },
    found: ['A2 青禾研究院', 'A2 云杉楼305'],
  },
  {
    name: 'an address abroad fills its cell, as a shop does with its branch and a name with its last character',
    rows: [
      ['名称', '地址', 'lat'],
      ['禾云禾（东门店）', '5 Rue des Tilleuls\n69003 Lyon', '30.1234567'],
      ['岚新云管', '待定', ''],
    ],
    seen: { 禾云禾: 'name_cn', 岚新云: 'org_name' },
    found: [
      ...['A2 禾云禾（东门店）', 'A2 禾云禾', 'B2 5 Rue des Tilleuls\n69003 Lyon', 'C2 30.1234567'],
      'A3 岚新云管',
    ],
  },
  {
    name: 'the works of a plan are no firms, and one of many firms that install something is',
    rows: [
      ['作业', '分包'],
      ['钢结构安装', '青禾安装'],
      ['设备安装', '云舟安装'],
      ['电气安装', '岚舟安装'],
      ['桥架安装', ''],
      ['非标安装', ''],
    ],
    seen: { 非标安装: 'org_name', 青禾安装: 'org_name', 云舟安装: 'org_name', 岚舟安装: 'org_name' },
    found: ['B2 青禾安装', 'B3 云舟安装', 'B4 岚舟安装'],
  },
  {
    name: 'what wages are worked out with is no sum',
    rows: [
      ['平均月薪', '8350'],
      ['补偿月份', '3.5'],
      ['缴存比例', '0.08'],
      ['赔偿费用', '29225'],
      ['补发工资', '2170'],
    ],
    found: ['B1 8350', 'B4 29225', 'B5 2170'],
  },
  {
    name: 'a row of prices makes no sums of the pieces below it, nor does their total',
    rows: [
      ['时间', '货款', '付款', '尾款', '签名', '主机', '支架', '配件', '', '23'],
      ['', '', '', '8000', '', '600', '45', '1', '←单价'],
      ['3月货款', '4050', '', '12050', '', '6', '10', '120'],
      ['4月货款', '6900', '5000', '13950', '', '108', '20', '35'],
      ['总计：', '10950', '5000', '', '', '114', '30', '', '', '144'],
    ],
    found: [
      ...['D2 8000', 'F2 600', 'G2 45', 'H2 1', 'B3 4050', 'D3 12050', 'H3 120'],
      ...['B4 6900', 'C4 5000', 'D4 13950', 'H4 35', 'B5 10950', 'C5 5000'],
    ],
  },
  {
    name: 'what was worked out beside a list of sums is money too, but no count and no year',
    rows: [
      ['日期', '付款', '备注', '', '', '', ''],
      ['3月2日', '450', '', '', '', '', '93418.25'],
      ['3月3日', '4400', '1678.2', '552.13', '2230', '', ''],
      ['3月4日', '120', '甲', '', '', '', '-2300'],
      ['3月5日', '310', '', '', '', '', '2016'],
      ['3月6日', '310', '', '', '', '', ''],
      ['3月7日', '760', '1203', '', '', '7', ''],
    ],
    found: [
      ...['B2 450', 'G2 93418.25', 'B3 4400', 'C3 1678.2', 'D3 552.13', 'E3 2230'],
      ...['B4 120', 'G4 -2300', 'B5 310', 'B6 310', 'B7 760'],
    ],
  },
  {
    name: 'balances of accounts are money without a heading',
    rows: [
      ['日期', '支出', '支付方式', '', '2021.8.3统计', ''],
      ['8月1日', '45.5', '微信', '', '12', '支付宝'],
      ['8月2日', '120', '建行', '', '3.4', '小林工商'],
      ['8月3日', '18.8', '支付宝', '', '0.9', '微信零钱通'],
      ['8月4日', '260', '微信', '', '5', '小妹'],
    ],
    found: ['B2 45.5', 'E2 12', 'B3 120', 'E3 3.4', 'B4 18.8', 'E4 0.9', 'B5 260', 'E5 5'],
  },
  {
    name: 'but neither below a heading nor as a day or a count',
    rows: [
      ['渠道', '本月', '', ''],
      ['微信', '1250', '20250803', '支付宝'],
      ['支付宝', '3480', '20250806', '微信'],
      ['现金', '800', '20250811', '建行'],
      [],
      ['微信', '35'],
      ['支付宝', '28'],
      ['现金', '4'],
    ],
    found: [],
  },
  {
    name: 'a heading may say only which part of a sum stands below it, but styles and refunds are counted',
    rows: [
      ['项目', '投资部份', '已付款数', '资金缺口', '新款数', '退款数'],
      ['甲', '3120000', '45000', '120000', '12', '31'],
      ['乙', '870500', '12800', '30700', '14', '28'],
    ],
    found: ['B2 3120000', 'C2 45000', 'D2 120000', 'B3 870500', 'C3 12800', 'D3 30700'],
  },
  {
    name: 'the 3 of m3 makes no period of a heading, and so no sums of the volumes beside 结算单价',
    rows: [
      ['客户', '说明', '班组', '累计方量(m3)', '货款'],
      ['甲', '结算单价', '丁', '1384.5', '346125'],
      ['乙', '丙', '丁', '1260', '315000'],
    ],
    found: ['E2 346125', 'E3 315000'],
  },
  {
    name: 'a remark repeats a sum of its row or tells what was added to it, but a size and a number are none',
    rows: [
      ['事项', '预算', '说明', '实付'],
      ['甲', '2600', '托架120', '2720'],
      ['乙', '5400', '5200 包安装', '5200'],
      ['丙', '600', '5600K', '600'],
      ['丁', '300', '12 euros for a bag', '300'],
    ],
    found: [
      ...['B2 2600', 'C2 120', 'D2 2720', 'B3 5400', 'C3 5200', 'D3 5200'],
      ...['B4 600', 'D4 600', 'B5 300', 'C5 12', 'D5 300'],
    ],
  },
  {
    name: 'a school is one under 班级 too; who comes from elsewhere, half a department and an article name nobody',
    rows: [
      ['姓名', '学院', '班级', '部门', '物品'],
      ['甲', '非本校生', '海州市第九中学', '机构及海外投资事务中心', '小米电饭煲'],
      ['乙', '青禾学院', '软件2101', '机构及平安银行事业部', '青禾电器'],
    ],
    seen: {
      非本校生: 'org_name',
      青禾学院: 'org_name',
      海州市第九中学: 'org_name',
      海外投资: 'org_name',
      平安银行: 'org_name',
      小米电: 'org_name',
      青禾电器: 'org_name',
    },
    found: ['C2 海州市第九中学', 'B3 青禾学院', 'D3 平安银行', 'E3 青禾电器'],
  },
  {
    name: 'a firm keeps its number though it is a sum of the row, and one before a fruit or called like a brand stays a firm',
    rows: [
      ['事项', '合同价', '说明', '实付'],
      ['甲', '8000', '云舟360科技', '360'],
      ['乙', '8000', '青禾果业大果4260', '500'],
      ['丙', '8000', '三星仪表', '600'],
    ],
    seen: { 云舟360科技: 'org_name', 青禾果业: 'org_name', 三星仪表: 'org_name' },
    found: [
      'B2 8000',
      'C2 云舟360科技',
      'D2 360',
      'B3 8000',
      'C3 青禾果业',
      'D3 500',
      'B4 8000',
      'C4 三星仪表',
      'D4 600',
    ],
  },
  {
    name: 'somebody in the title of a film or a case is one, and terms of payment are no prices',
    rows: [
      ['论文题目', '尾款'],
      ['纪录片《我的外婆陈桂兰》创作阐述', '验收后30工作日付清'],
      ['论《安妮的花园》中的意象', '第三批35车'],
    ],
    seen: { 陈桂兰: 'name_cn' },
    found: ['A2 陈桂兰'],
  },
  {
    name: 'a price is told by its measure among prices',
    rows: [
      ['工种', '单价'],
      ['甲', '贴砖38平方'],
      ['乙', '吊顶 95平米'],
    ],
    found: ['B2 38', 'B3 95'],
  },
  {
    name: 'beside costs stands what each has paid of them, and in a square who owes whom',
    rows: [
      ['说明', '金额', '合计', '', '王芳', '李强'],
      ['域名', '340', '', '', '', ''],
      ['推广', '600', '940', '', '500', '440'],
      [],
      ['应付给'],
      ['', '小鱼', 'Tom', 'hx'],
      ['小鱼', '', '22', '250'],
      ['Tom', '407.5', '', '868.2'],
      ['hx', '796', '18', ''],
    ],
    found: [
      ...['B2 340', 'B3 600', 'C3 940', 'E3 500', 'F3 440'],
      ...['C7 22', 'D7 250', 'B8 407.5', 'D8 868.2', 'B9 796', 'C9 18'],
    ],
  },
  {
    name: 'a label with its sign speaks for the next cell, and a total of pieces or marks is none',
    rows: [
      ['项目', '类别', '自评分', '草莓', '费用'],
      ['甲', '乙', '57', '60', '300'],
      ['丙', '丁', '43', '74', '260'],
      ['合计', '', '100', '134', '560'],
      ['戊', '利润=', '1250', '', '', '数量=', '173'],
    ],
    found: ['E2 300', 'E3 260', 'E4 560', 'C5 1250'],
  },
  {
    name: 'a remark that divides a sum gives it away',
    rows: [
      ['日期', '消费', '说明'],
      ['3月1日', '', '粥'],
      ['3月2日', '480', '面霜：100，唇膏：380'],
      ['3月3日', '35', '借了200里拉，改签费（20），官网9499，房号1203'],
    ],
    found: ['B3 480', 'C3 100', 'C3 380', 'B4 35', 'C4 200', 'C4 20', 'C4 9499'],
  },
  {
    name: 'a note tells a sum by its words, by what it calculates and by the sums of its row',
    rows: [
      ['日期', '金额', '说明'],
      ['甲', '-65', '砂轮片385还锯片两种各三个共320'],
      ['乙', '3911.7', '5318.42(6月支出)-2140(切割机)-1175(气泵)'],
      ['丙', '420', '实际消费65，消费2023，消费3次'],
      ['丁', '12', '每股4.355，每股2票，不高于13.5/股'],
      ['戊', '88', '报价2.6，降到2.35，报价2.0版'],
      ['己', '900', '官网价8499-13.6寸，官网400-820，换1800配900'],
      ['庚', '500', '付6万；+12万（税款），1200(长)+300(宽)'],
      ['辛', '88/98、108', '300和800两种'],
      ['壬', '2024/5', '每班共16'],
    ],
    found: [
      ...['B2 -65', 'C2 385', 'C2 320', 'B3 3911.7', 'C3 5318.42', 'C3 2140', 'C3 1175', 'B4 420', 'C4 65'],
      ...['B5 12', 'C5 4.355', 'C5 13.5', 'B6 88', 'C6 2.6', 'C6 2.35', 'B7 900', 'C7 8499', 'C7 900'],
      ...['B8 500', 'C8 6万', 'C8 12万', 'B9 88', 'B9 98', 'B9 108'],
    ],
  },
  {
    name: 'a note names colleagues by less than their names, but no beam, size or layer',
    rows: [
      ['物品', '说明'],
      ['甲', '2个 1水利办邵'],
      ['乙', '地下室梁'],
      ['丙', '青禾中心钱总（售楼），奖金总'],
      ['丁', '确认找邵红，正本寄金远'],
      ['戊', '地面找平层'],
      ['己', '兵兵'],
      ...['庚', '辛', '壬'].map((day) => [day, 'QH STAR\n薛：已到\n高：120']),
    ],
    seen: { 邵红: 'name_cn' },
    found: ['B2 邵', 'B4 钱总', 'B5 邵红', 'B5 金远', 'B7 兵兵', 'B8 薛', 'B9 薛', 'B10 薛'],
  },
  {
    name: 'counts for offices, colours, ships and mistyped days are nobody',
    rows: [
      ['物品', '说明'],
      ['甲', '3件 2已 卫生局'],
      ['乙', '粉 绿 灰'],
      ['丙', 'NORTHERN PEARL 2014E'],
      ['丁', '郑敏202009016'],
      ...['戊', '己', '庚'].map((item) => [item, '郑敏20200907']),
      ['辛', '蓝 青'],
      ['壬', '1 高所'],
      ['癸', 'ZHAO LEI 402E'],
    ],
    seen: {
      '蓝 青': 'name_cn',
      '1 高所': 'name_cn',
      'ZHAO LEI': 'name_cn',
      '3件 2已 卫生局': 'name_cn',
      '粉 绿 灰': 'name_cn',
      'NORTHERN PEARL': 'name_cn',
      202009016: 'cert_no',
      郑敏: 'name_cn',
    },
    found: ['B5 郑敏', 'B6 郑敏', 'B7 郑敏', 'B8 郑敏', 'B9 蓝 青', 'B10 1 高所', 'B11 ZHAO LEI'],
  },
  {
    name: 'what a price was in each month is a sum, however small, but what was made then is none',
    rows: [
      ['名称', '价格', '说明'],
      ['瓜子', '3.4', '进价多变，202401:2.95/202402:3.4'],
      ['花生', '12', '旧进价4.75'],
      ['核桃', '48', '1月:320 2月:310'],
      ['松子', '95', '评价：1月：5，2月：4'],
      ['宿舍', '60', '电费户号3101，1月：320，2月：310'],
      ['会员', '72', '付费用户1月：350，2月：440'],
    ],
    found: [
      'B2 3.4',
      'C2 2.95',
      'C2 3.4',
      'B3 12',
      'C3 4.75',
      'B4 48',
      'B5 95',
      'B6 60',
      'C6 320',
      'C6 310',
      'B7 72',
    ],
  },
  {
    name: 'in a list of orders without a heading the price is a sum, and an address goes on behind a blank',
    rows: [
      ['林晓舟', '13857284160', '苕溪西路218号 翠湖人家3栋', '青柚5斤', '26.8'],
      ['郑敏', '13857284161', '鸣凰路77号', '青柚5斤', '26.8'],
      ['陈桂兰', '13857284162', '云鹿路45号，市立医院三楼', '青柚5斤', '27.5'],
      ['高立远', '13857284163', '中山路88号 周末送', '红枣2斤', '36'],
      ['孙立新', '13857284164', '临顿路16号', '红枣2斤', '36'],
    ],
    seen: {
      ...{ 苕溪西路218号: 'address', 鸣凰路77号: 'address', 云鹿路45号: 'address' },
      ...{ 中山路88号: 'address', 临顿路16号: 'address' },
    },
    found: [
      ...[
        'C1 苕溪西路218号 翠湖人家3栋',
        'E1 26.8',
        'C2 鸣凰路77号',
        'E2 26.8',
        'C3 云鹿路45号，市立医院三楼',
      ],
      ...['E3 27.5', 'C4 中山路88号', 'E4 36', 'C5 临顿路16号', 'E5 36'],
    ],
  },
  {
    name: 'who has taken the orders of such a list stays somebody, and so does who is called like a fruit',
    rows: [
      ['红枣2斤李小桃', '13857284160', '白杨', '26.8'],
      ['红枣2斤金芒', '13857284161', '高云', '26.8'],
      ['红枣2斤', '13857284162', '白杨', '27.5'],
      ['红枣2斤', '13857284163', '高云', '27.5'],
    ],
    seen: { 李小桃: 'name_cn', 金芒: 'name_cn', 白杨: 'name_cn', 高云: 'name_cn' },
    found: [
      ...['A1 李小桃', 'C1 白杨', 'D1 26.8', 'C2 高云', 'D2 26.8'],
      ...['C3 白杨', 'D3 27.5', 'C4 高云', 'D4 27.5'],
    ],
  },
  {
    name: 'whoever has his temperature or his marks beside his telephone has paid nothing',
    rows: [
      ['林晓舟', '13857284160', '市场部', '36.5', '88.5'],
      ['郑敏', '13857284161', '市场部', '36.4', '91'],
      ['陈桂兰', '13857284162', '市场部', '36.5', '74.5'],
      ['高立远', '13857284163', '技术部', '36.5', '66'],
    ],
    found: [],
  },
  {
    name: 'the supplier in brackets behind its goods is masked, though it is a word elsewhere',
    rows: [
      ['商品', '供应商'],
      ['橙汁（家家）', '家家'],
    ],
    seen: { 家家: 'org_name' },
    found: ['A2 家家', 'B2 家家'],
  },
  {
    name: 'a firm among those who sell before a camera is masked like them, and a name in two scripts whole',
    rows: [
      ['主播', '联系人'],
      ['小橘子', 'Wendy晓舟'],
      ['大橙子', '林晓舟'],
      ['海州南风', '郑敏'],
    ],
    seen: { 小橘子: 'org_name', 大橙子: 'org_name', Wendy: 'name_cn', 林晓舟: 'name_cn', 郑敏: 'name_cn' },
    found: ['A2 小橘子', 'B2 Wendy晓舟', 'A3 大橙子', 'B3 林晓舟', 'A4 海州南风', 'B4 郑敏'],
  },
  {
    name: 'a list of prices in one cell gives them all away, but neither grades nor days nor weights are sums',
    rows: [
      ['日期', '客户', 'C30单价（元/m³）', '数量', '备注'],
      ['甲', '乙', 'C15:216  C20;227 C30 243，砂浆：371，6月1日起C30 256', '120', 'C10 204 C15 218 C20 229'],
      ['甲', '乙', '28600（实地2-3个月）12700（远程1个月）', '90', '付3200（期票10.15）'],
      ['甲', '乙', 'C35P6：352.5 C40P8 366 砂浆385 2019年6月起 砂浆（各种）340 从3月起', '70', ''],
      [],
      ['构件', '数量', '单重', '总重', '合计'],
      ['甲', '14', '1104.9', '15210.5', '16280.35'],
    ],
    seen: { 204: 'contract_amount', 28600: 'contract_amount', 3200: 'contract_amount' },
    found: [
      ...['C2 216', 'C2 227', 'C2 243', 'C2 371', 'C2 256', 'E2 204', 'E2 218', 'E2 229'],
      ...['C3 28600', 'C3 12700', 'E3 3200', 'C4 352.5', 'C4 366', 'C4 385', 'C4 340'],
    ],
  },
  {
    name: 'a sum is masked behind the name as well, and behind what somebody has paid for',
    rows: [
      ['说明', '姓名', '金额'],
      ['张伟1200', '张伟', '1200'],
      ['李娜305', '李娜', '800'],
      ['早饭中饭29.3    晚饭22.9   烟30    换证110', '', ''],
      ['还款3444，午饭12点，信用卡剩余7000', '', ''],
      [],
      ['', '张伟500'],
      ['', '李娜300'],
      ['', '王芳1000'],
    ],
    seen: { 张伟: 'name_cn', 李娜: 'name_cn', 王芳: 'name_cn' },
    found: [
      ...['A2 张伟', 'A2 1200', 'B2 张伟', 'C2 1200', 'A3 李娜', 'B3 李娜', 'C3 800'],
      ...['A4 29.3', 'A4 22.9', 'A4 30', 'A4 110', 'A5 3444', 'A5 7000'],
      ...['B7 张伟', 'B7 500', 'B8 李娜', 'B8 300', 'B9 王芳', 'B9 1000'],
    ],
  },
  {
    name: 'a total of money and a heading over several columns make sums of what belongs to them',
    rows: [
      ['', '', '支出'],
      ['', '收入', '房租', '烟', '网络'],
      ['七月', '6770', '1000', '4000', '400'],
      ['八月', '6890', '1000'],
      ['九月', '7040', '1000'],
      [],
      ['', '青禾', '云舟', '个数'],
      ['单控', '15.8', '17.4', '6'],
      ['双控', '22.7', '24.4', '4'],
      ['总价', '185.6', '202', ''],
    ],
    found: [
      ...['B3 6770', 'C3 1000', 'D3 4000', 'E3 400'],
      ...['B4 6890', 'C4 1000', 'B5 7040', 'C5 1000'],
      ...['B8 15.8', 'C8 17.4', 'B9 22.7', 'C9 24.4', 'B10 185.6', 'C10 202'],
    ],
  },
  {
    name: 'a notebook of expenses has sums behind its words, unlike a list of goods',
    rows: [
      ['12.4', '租车', '14.32'],
      ['', '洗衣液', '11.9'],
      ['', '超市', '182', '已结'],
      [],
      ['12.5', '豆干', '12', '车费', '13.5'],
      ['', '凳子', '14', '午饭', '16'],
      [],
      ['12.6', '打印', '64', '打车', '18'],
      ['', '棉被', '48.05', '橘子', '11'],
    ],
    found: [
      ...['C1 14.32', 'C2 11.9', 'C3 182', 'C5 12', 'E5 13.5', 'C6 14', 'E6 16'],
      ...['C8 64', 'E8 18', 'C9 48.05', 'E9 11'],
    ],
  },
  {
    name: 'what makes up a quantity each day is one too',
    rows: [
      ['投料日期', '树脂', '溶剂', '投料数量'],
      ['2024-03-21', '1.214', '3.105', '4.319'],
      ['2024-03-22', '1.17', '2.46', '3.63'],
      ['2024-03-23', '2.35', '8.4', '10.75'],
      ['2024-03-24', '4.35', '1.2', '5.55'],
      ['2024-03-25', '3.3', '0.4', '3.7'],
    ],
    found: [],
  },
  {
    name: 'a total is of the kind of its column',
    rows: [
      ['构件', '总重', '金额'],
      ['甲', '318.2', '5200'],
      ['乙', '1204.5', '7400'],
      ['合计', '1522.7', '12600'],
    ],
    found: ['C2 5200', 'C3 7400', 'C4 12600'],
  },
  {
    name: 'a common character behind a hidden surname is somebody, as those around it are',
    rows: [
      ['名单', '序号'],
      ...['＊启明', '＊晓舟', '＊娜', '＊芳'].map((text, row) => [text, `${row + 1}`]),
    ],
    seen: { '＊启明': 'org_name', '＊晓舟': 'org_name' },
    found: ['A2 ＊启明', 'A3 ＊晓舟', 'A4 ＊娜', 'A5 ＊芳'],
  },
  {
    name: 'kinds of shops, vacancies, groups and counties are nobody where their place says so',
    rows: [
      ['姓名', '城市', '门店类型', '门店名称', '车型大类', '汇报'],
      ['待招-P0318', '徐闻', 'S-自选食杂店', '大型超市', '阿尔兹', '图像小组'],
      ['仓库', '林晓舟', '大型超市', '青禾大型超市', '郑敏', '青禾小组'],
      ['徐闻', '徐闻县', '青禾超市', '单店', '', '郑敏小组'],
    ],
    seen: {
      ...{ '待招-P0318': 'name_cn', 仓库: 'name_cn', 徐闻: 'name_cn', 林晓舟: 'name_cn', 郑敏: 'name_cn' },
      ...{ 自选食杂店: 'org_name', 青禾大型超市: 'org_name', 青禾超市: 'org_name', 大型超市: 'org_name' },
      ...{ 阿尔兹: 'name_cn', 图像小组: 'org_name', 青禾小组: 'org_name' },
    },
    found: [
      ...['D2 大型超市', 'B3 林晓舟', 'D3 青禾大型超市', 'E3 郑敏', 'F3 青禾小组'],
      ...['A4 徐闻', 'C4 青禾超市', 'D4 单店', 'F4 郑敏'],
    ],
  },
  {
    name: 'neither a word of an office nor a part of a telephone is a firm, and prices in remarks are sums, unlike months',
    rows: [
      ['说明'],
      ['3rd Central Committee'],
      ['八核 2.4GHz'],
      ['12月'],
      ['青禾物流'],
      ['官网价4650 K2芯片'],
      ['拉砖2车x260=520，加油310，防水另计5/m2'],
      ['拉砖1车640'],
    ],
    seen: {
      ...{ Central: 'org_name', 八核: 'org_name', '12': 'contract_amount' },
      ...{ 青禾物流: 'org_name', 拉砖: 'name_cn' },
    },
    found: ['A5 青禾物流', 'A6 4650', 'A7 260', 'A7 520', 'A7 310', 'A7 5', 'A8 640'],
  },
  {
    name: 'what somebody calls himself is masked in brackets behind his name, with other blanks and capitals as well',
    rows: [
      ['Name', 'Wechat name'],
      ['Lin Xiaozhou', '小橘子'],
      ['Ana Reed', 'anareed'],
      ['Theo Grant', ''],
      [],
      ['序号', 'Name'],
      ['甲', 'Lin  Xiaozhou( 小橘子)'],
      ['乙', 'Ana Reed (AnaReed)'],
      ['丙', 'Theo Grant(已付款)'],
    ],
    seen: {
      'Lin Xiaozhou': 'name_cn',
      'Lin  Xiaozhou': 'name_cn',
      'Ana Reed': 'name_cn',
      'Theo Grant': 'name_cn',
    },
    found: [
      ...['A2 Lin Xiaozhou', 'B2 小橘子', 'A3 Ana Reed', 'B3 anareed', 'A4 Theo Grant'],
      ...['B7 Lin  Xiaozhou', 'B7 小橘子', 'B8 Ana Reed', 'B8 AnaReed', 'B9 Theo Grant'],
    ],
  },
  {
    name: 'a doctor is noted behind his department, wherever the visit stands in the note',
    rows: [
      ['备注'],
      ...['夜访肛肠孟', '口腔吴，肛肠宋', '外科曾，林拜访', '二院皮肤科丁家访', '库房 贺'].map((text) => [
        text,
      ]),
      ...['拜访药剂师', '口腔科会', '晨访门诊楼', '拜访皮肤科，送资料'].map((text) => [text]),
    ],
    found: ['A2 孟', 'A3 吴', 'A3 宋', 'A4 曾', 'A4 林', 'A5 丁', 'A6 贺'],
  },
  {
    name: 'a heading of makers and models tells of the makers, whatever word one is called by',
    rows: [
      ['名称', '厂家/型号', '数量'],
      ['天平', '青禾/QH-II', '1'],
      ['摇床', '飞跃/FY20', '1'],
      ['水浴锅', '国产/HH-4', '1'],
    ],
    found: ['B2 青禾', 'B3 飞跃'],
  },
  {
    name: 'under a heading of addresses the best known place is not all, but every hospital has wards',
    rows: [
      ['姓名', '签到地址'],
      ['甲', '海州第二医院·青禾雅居'],
      ['乙', '海州第二医院(青禾书城南侧)'],
      ['丙', '海州第二医院苕南新城'],
      ['甲', '海州第二医院住院部'],
      ['甲', '海州第二医院底商，云岭水务河东营业处'],
      ['甲', '海州第二医院，请放一楼药房'],
    ],
    seen: { 海州第二医院: 'org_name' },
    found: [
      ...['B2 海州第二医院', 'B2 青禾雅居', 'B3 海州第二医院', 'B3 青禾书城南侧'],
      ...['B4 海州第二医院', 'B4 苕南新城', 'B5 海州第二医院'],
      ...['B6 海州第二医院', 'B6 云岭水务河东营业处', 'B7 海州第二医院'],
    ],
  },
  {
    name: 'beside the rent of flats a place says where they are, but beside goods it is a shelf',
    rows: [
      ['位置', '户型', '楼层', '租金', '电话'],
      ...['苕溪路12号', '云岭路8号', '青禾湾', '粮站西侧楼'].map((place) => [
        place,
        '两室',
        '甲',
        '面议',
        '乙',
      ]),
      [],
      ['位置', '数量', '备注'],
      ...['苕溪路15号', '云岭路9号', '靠窗货架', '北门货架'].map((place) => [place, '3', '甲']),
    ],
    seen: { 苕溪路12号: 'address', 云岭路8号: 'address', 苕溪路15号: 'address', 云岭路9号: 'address' },
    found: [
      ...['A2 苕溪路12号', 'A3 云岭路8号', 'A4 青禾湾', 'A5 粮站西侧楼'],
      ...['A8 苕溪路15号', 'A9 云岭路9号'],
    ],
  },
  {
    name: 'what the engine cuts short is masked to its end, and so is a name with blanks between its characters',
    rows: [
      ['姓名', '门店', '地址', '代码', '简称'],
      ['何青利', '云舟小店（青禾超市）', '海州市苕溪区苕南线', '830123.OC', '青禾基金'],
      ['郑敏', '青禾药房', '', '510123.SH', '云舟基金'],
      ['海口林晓舟', '云舟药房', '', '', ''],
      ['时 岚', '', '', '', ''],
    ],
    seen: {
      ...{ 何青利: 'name_cn', 郑敏: 'name_cn', 海口: 'name_cn', '云舟小店（': 'org_name' },
      ...{ 青禾药房: 'org_name', 云舟药房: 'org_name', 海州市苕溪区: 'address' },
    },
    found: [
      ...['A2 何青利', 'B2 云舟小店（青禾超市）', 'C2 海州市苕溪区苕南线', 'D2 830123.OC', 'E2 青禾基金'],
      ...['A3 郑敏', 'B3 青禾药房', 'A4 海口', 'A4 林晓舟', 'B4 云舟药房', 'A5 时 岚'],
    ],
  },
  {
    name: 'a telephone with its label is masked in every column',
    rows: [
      ['客户', '应收货款', '数量', '证书编号', '日期'],
      ['甲', ...Array(4).fill('电话：0571-86712345 传真：0571-86712346')],
      ['乙', '12400', '3', '丙', '丁'],
    ],
    seen: { '0571-86712345': 'phone', '0571-86712346': 'phone' },
    found: [
      ...['B2', 'C2', 'D2', 'E2'].flatMap((cell) => [`${cell} 0571-86712345`, `${cell} 0571-86712346`]),
      'B3 12400',
    ],
  },
  {
    name: 'the accounts of firms are masked with their numbers once most of them are found',
    rows: [
      ['站点', '仓库账号', '平台'],
      ...[
        '青禾QHSH',
        '云舟YZSH',
        '岚舟LZHK',
        '青禾QHCA',
        '隆兴0054',
        '隆兴0055',
        '谷河G1815',
        '谷河G1763',
      ].map((account) => ['US', account, '甲']),
    ],
    seen: {
      ...{ 青禾QHSH: 'org_name', 云舟YZSH: 'org_name', 岚舟LZHK: 'org_name', 青禾: 'org_name' },
      ...{ 隆兴0054: 'org_name', 谷河G1815: 'org_name' },
    },
    found: [
      ...['B2 青禾QHSH', 'B3 云舟YZSH', 'B4 岚舟LZHK', 'B5 青禾QHCA'],
      ...['B6 隆兴0054', 'B7 隆兴0055', 'B8 谷河G1815', 'B9 谷河G1763'],
    ],
  },
  {
    name: "among sites that are called after firms the others are too, but a bridge is everybody's",
    rows: [
      ['施工单位', '项目名称', '供货期间'],
      ...['汇川商厦', '启岚总院', '云帆幼儿园', '隆兴仓库', '海禾剧场', '天舟酒店', '新砺书城'].map(
        (site) => ['甲', site, '乙'],
      ),
      ...['岚河医院二期', '宁舟医院三期', '哥川总部', '云岭大桥', '科技楼'].map((site) => ['甲', site, '乙']),
    ],
    seen: Object.fromEntries(
      [
        '汇川商厦',
        '启岚总院',
        '云帆幼儿园',
        '隆兴仓库',
        '海禾剧场',
        '天舟酒店',
        '新砺书城',
        '岚河医院',
        '宁舟医院',
      ].map((site) => [site, 'org_name']),
    ),
    found: [
      ...['B2 汇川商厦', 'B3 启岚总院', 'B4 云帆幼儿园', 'B5 隆兴仓库', 'B6 海禾剧场', 'B7 天舟酒店'],
      ...['B8 新砺书城', 'B9 岚河医院', 'B10 宁舟医院', 'B11 哥川总部'],
    ],
  },
  {
    name: 'the project at the head of each form is masked where most others are',
    rows: ['汇川', '启岚', '云帆', '大云海'].flatMap((project) => [
      ['工程名称：', project, '油漆规格：'],
      ['序号', '构件', '重'],
      ['1', '甲', '乙'],
      [],
    ]),
    seen: { 汇川: 'org_name', 启岚: 'org_name', 云帆: 'org_name' },
    found: ['B1 汇川', 'B5 启岚', 'B9 云帆', 'B13 大云海'],
  },
  {
    name: 'so it is where the row looks like a header, with all that belongs to its name',
    rows: ['汇川', '启岚', '云帆', '隆兴厂房'].flatMap((project) => [
      ['工程名称：', project, '编号', '甲'],
      ['序号', '构件', '数量', '备注'],
      ['1', '钢梁', '3', '乙'],
      [],
    ]),
    seen: { 汇川: 'org_name', 启岚: 'org_name', 云帆: 'org_name', 隆兴: 'org_name' },
    found: ['B1 汇川', 'B5 启岚', 'B9 云帆', 'B13 隆兴厂房'],
  },
  {
    name: 'whoever stands with a number among people with theirs is somebody, whatever word he is called by',
    rows: [
      ['序号', '其他成员信息'],
      ['1', '何青利(301910206)、方向(301910926)'],
      ['2', '林晓舟（301910131）、慕远 041830103'],
      ['3', '方向(301910926)'],
    ],
    seen: { 何青利: 'name_cn', 林晓舟: 'name_cn', 慕远: 'name_cn' },
    found: [
      ...['B2 何青利', 'B2 301910206', 'B2 方向', 'B2 301910926', 'B3 林晓舟', 'B3 301910131'],
      ...['B3 慕远', 'B3 041830103', 'B4 方向', 'B4 301910926'],
    ],
  },
  {
    name: 'a name and its number that are found as one stay so among members, and a sum is nobody there',
    rows: [
      ['序号', '其他成员信息'],
      ['1', '何青利(301910206)、方向(301910926)'],
      ['2', '林晓舟（301910131）、慕远 041830103'],
      ['3', '黎伟 202115465'],
      ['4', '合计 30000000、押金 20000000'],
      ['5', '王金 301910208'],
    ],
    seen: {
      ...{ 何青利: 'name_cn', 林晓舟: 'name_cn', 慕远: 'name_cn', 方向: 'name_cn' },
      '黎伟 202115465': 'cert_no',
    },
    found: [
      ...['B2 何青利', 'B2 301910206', 'B2 方向', 'B2 301910926', 'B3 林晓舟', 'B3 301910131'],
      ...['B3 慕远', 'B3 041830103', 'B4 黎伟 202115465', 'B5 20000000'],
      ...['B6 王金', 'B6 301910208'],
    ],
  },
  {
    name: 'whoever a program writes into a list of people is one of them, with the whole surname; but a list may go on with other words',
    rows: [
      ['组别', '今日名单'],
      ['1', "['林晓舟', '郤青禾', '高山', '何青利', 'Nina']"],
      ['2', '何青利, 林晓舟, 水电, 楼禾'],
      ['3', '何青利, 水电, 楼禾, 安全'],
    ],
    seen: { 林晓舟: 'name_cn', 青禾: 'name_cn', 何青利: 'name_cn', Nina: 'name_cn' },
    found: [
      ...['B2 林晓舟', 'B2 郤青禾', 'B2 高山', 'B2 何青利', 'B2 Nina'],
      ...['B3 何青利', 'B3 林晓舟', 'B4 何青利'],
    ],
  },
  {
    name: 'the number of a student is masked in a row that has slipped by one column, but no number that is written otherwise',
    rows: [
      ['学号', '学院', '姓名'],
      ...[11, 24, 38, 42, 57].map((end) => [`2021345${end}`, '信息学院', '林晓舟']),
      ['林晓舟', '202134568', '信息学院'],
      ['林晓舟', '31', '信息学院'],
    ],
    seen: Object.fromEntries([11, 24, 38, 42, 57].map((end) => [`2021345${end}`, 'cert_no'])),
    found: ['A2 202134511', 'A3 202134524', 'A4 202134538', 'A5 202134542', 'A6 202134557', 'B7 202134568'],
  },
  {
    name: 'a first name in brackets behind somebody is his, too, and what he does is none',
    rows: [
      ['姓名', '岗位'],
      ['林晓舟（Nini）', '甲'],
      ['何青利(Java)', '乙'],
    ],
    seen: { 林晓舟: 'name_cn', 何青利: 'name_cn' },
    found: ['A2 林晓舟', 'A2 Nini', 'A3 何青利'],
  },
  {
    name: 'a heading in two languages means what its Chinese words say',
    rows: [
      ['No.(序号)', 'Name(品名)', 'Price(单价)'],
      ['1', '方向盘', '35.5'],
      ['2', '链条', '88'],
    ],
    seen: {},
    found: ['C2 35.5', 'C3 88'],
  },
  {
    name: 'a telephone in the letterhead above a list of goods is one, though it stands over the goods',
    rows: [
      ['Tel.(电话）:', '', '62345678'],
      ['日期：', '', '38869123'],
      ['序号', '规格', '品名', '数量'],
      ['1', '甲', '轴承', '20'],
      ['2', '乙', '齿轮', '12'],
    ],
    found: ['C1 62345678'],
  },
  {
    name: 'half-days above a list of people are nobody',
    rows: [
      ['上午', '', '下午', ''],
      ['姓名', '签到', '姓名', '签到'],
      ['林晓舟', '', '何青利', ''],
      ['何青利', '', '林晓舟', ''],
    ],
    seen: { 林晓舟: 'name_cn', 何青利: 'name_cn' },
    found: ['A3 林晓舟', 'C3 何青利', 'A4 何青利', 'C4 林晓舟'],
  },
  {
    name: 'what stands on goods is neither a card nor a telephone where all numbers of the column are barcodes',
    rows: [
      ['国标码', '规格', '回访'],
      ['6901234567892', '甲', '6901234567892'],
      ['012345000423', '乙', '012345000424'],
      ['8012345000128', '丙', '8012345000128'],
      ['6923450657713', '丁', ''],
    ],
    seen: { '8012345000128': 'bank_card', '012345000423': 'phone', '012345000424': 'phone' },
    found: ['C3 012345000424', 'C4 8012345000128'],
  },
  {
    name: 'but under the heading of their numbers the cards of members are theirs, whatever their last digit fits',
    rows: [
      ['会员卡号', '规格'],
      ...['2900123456013', '2900123456020', '2900123456037', '2900123456044'].map((card) => [card, '甲']),
    ],
    seen: { '2900123456013': 'cert_no', '2900123456020': 'cert_no' },
    found: ['A2 2900123456013', 'A3 2900123456020', 'A4 2900123456037', 'A5 2900123456044'],
  },
  {
    name: 'below areas may stand what was paid',
    rows: [
      ['门厅4120*2350', '9.682'],
      ['书房3260*2890', '9.4214'],
      ['定做费', '5800'],
    ],
    seen: { 5800: 'contract_amount' },
    found: ['B3 5800'],
  },
  {
    name: 'a name ends before the word that the engine has cut, unless it ends like a firm there',
    rows: [
      ['事项', '说明'],
      ['青禾地铁库存', '甲'],
      ['赴海州市第二中学寒假社会实践', '乙'],
      ['云舟合作社会计培训', '丙'],
      ['青禾传媒体验课', '丁'],
    ],
    seen: {
      青禾传媒: 'org_name',
      青禾地铁库: 'org_name',
      海州市第二中学寒假社: 'org_name',
      云舟合作社: 'org_name',
    },
    found: ['A2 青禾地铁', 'A3 海州市第二中学', 'A4 云舟合作社', 'A5 青禾传媒'],
  },
  {
    name: 'the letters of somebody tell in every cell who has got something, and so does a surname with one',
    rows: [
      ['日期', '备注', '人员'],
      ['甲', '早餐', 'E.J'],
      ['乙', 'EJ工资', 'C.P'],
      ['丙', 'CP零件', 'E.J'],
      ['丁', '9.4 EJ', ''],
      ['', '李J', ''],
      ['', '黄M', ''],
    ],
    found: ['C2 E.J', 'B3 EJ', 'C3 C.P', 'C4 E.J', 'B5 EJ', 'B6 李J'],
  },
  {
    name: 'within a mail address or a number the letters of somebody leave the whole masked',
    rows: [
      ['日期', '邮箱', '工号', '人员'],
      ['甲', 'E.J@example.com', 'EJ-20231187', 'E.J'],
    ],
    seen: { 'E.J@example.com': 'email', 'EJ-20231187': 'cert_no' },
    found: ['B2 E.J@example.com', 'C2 EJ-20231187', 'D2 E.J'],
  },
  {
    name: 'the parts of a building are nobody, though a beam is written like a surname',
    rows: [
      ['构件', '数量', '备注'],
      ['梁A', '3', '甲'],
      ['梁B', '4', '李J'],
    ],
    found: ['C3 李J'],
  },
  {
    name: 'but among others 梁J and 梁K are people',
    rows: [['桌', '去向', '备注'], ...['李J', '梁J', '梁K'].map((name) => ['甲', name, '乙'])],
    found: ['B2 李J', 'B3 梁J', 'B4 梁K'],
  },
  {
    name: 'a site that is called by a number is masked among those of firms, and the project of a row among firms',
    rows: [
      ['日期', '工地', '备注'],
      ...['汇川商厦', '启岚总院', '云帆幼儿园', '隆兴仓库', '海禾剧场', '岚河医院二期', '新砺A2'].map(
        (site) => ['甲', site, '乙'],
      ),
      [],
      ['日期', '事项', '公司'],
      ...['青禾', '云舟', '隆兴'].map((firm) => ['甲', '乙', firm]),
      ['甲', '工程名称：', '青禾总部'],
    ],
    seen: Object.fromEntries(
      [
        ...['汇川商厦', '启岚总院', '云帆幼儿园', '隆兴仓库', '海禾剧场', '岚河医院'],
        ...['青禾', '云舟'],
      ].map((firm) => [firm, 'org_name']),
    ),
    found: [
      ...['B2 汇川商厦', 'B3 启岚总院', 'B4 云帆幼儿园', 'B5 隆兴仓库', 'B6 海禾剧场'],
      ...['B7 岚河医院二期', 'B8 新砺A2', 'C11 青禾', 'C12 云舟', 'C13 隆兴', 'C14 青禾总部'],
    ],
  },
  {
    name: 'who is listed below the expenses of a notebook is no sum',
    rows: [
      ...['晚饭 26.5', '打车 18', '停车 10', '水果 13.5', '早饭 7', '加油 300', '火车 115.5', '午饭 20'],
      ...['话费 50', '门票 80', '共计 640.5', '', '', ' 林晓舟', ' 方向', ' 郑敏', ' 慕远', ' 时岚'],
    ].map((row) => row.split(' ')),
    seen: { 林晓舟: 'name_cn', 郑敏: 'name_cn', 慕远: 'name_cn', 时岚: 'name_cn' },
    found: [
      ...['26.5', '18', '10', '13.5', '7', '300', '115.5', '20', '50', '80', '640.5'],
      ...['', '', '林晓舟', '方向', '郑敏', '慕远', '时岚'],
    ].flatMap((text, row) => (text ? `B${row + 1} ${text}` : [])),
  },
  {
    name: 'what is much more than the weight beside it is a price',
    rows: [
      ['构件', '数量', '单重', '总重', '合计'],
      ['钢梁', '14', '110.5', '1547', '10829'],
      ['钢柱', '8', '85', '680', '4760'],
    ],
    found: ['E2 10829', 'E3 4760'],
  },
  {
    name: 'what is left beside weights is a sum, however small',
    rows: [['构件', '单重', '总重', '结余'], ...['80', '95', '90'].map((left) => ['钢梁', '10', '50', left])],
    found: ['D2 80', 'D3 95', 'D4 90'],
  },
  {
    name: 'all pupils of a school are no sum, and neither is anybody above them, but all costs are',
    rows: [
      ['年级', '东区', '西区'],
      ['甲', '312', '287'],
      ['乙', '298', '301'],
      ['全校合计', '610', '588'],
      [],
      ['类别', '东区', '西区'],
      ['甲', '412', '387'],
      ['乙', '398', '401'],
      ['费用合计', '810', '788'],
    ],
    found: ['B7 412', 'C7 387', 'B8 398', 'C8 401', 'B9 810', 'C9 788'],
  },
  {
    name: 'winners are counted, though the title speaks of their reward',
    rows: [
      ['学生奖励情况统计'],
      ['班级', '一等奖', '二等奖', '三等奖'],
      ['甲', '12', '30', '65'],
      ['乙', '10', '31', '64'],
    ],
    found: [],
  },
  {
    name: 'in a row of winners more may have won the first prize than the third',
    rows: [
      ['项目', '一等奖', '二等奖', '三等奖'],
      ['获奖人数', '120', '80', '60'],
    ],
    found: [],
  },
  {
    name: 'the title says it of the whole table',
    rows: [
      ['各校获奖人数'],
      ['学校', '一等奖', '二等奖', '三等奖'],
      ['甲', '120', '80', '60'],
      ['乙', '20', '30', '60'],
    ],
    found: [],
  },
  {
    name: 'below the winners may stand what each of them gets',
    rows: [
      ['项目', '一等奖', '二等奖', '三等奖'],
      ['获奖人数', '120', '80', '60'],
      ['标准', '5000', '3000', '1000'],
    ],
    found: ['B2 120', 'C2 80', 'D2 60', 'B3 5000', 'C3 3000', 'D3 1000'],
  },
  {
    name: 'among sums a room, a voucher, an account and an enclosure have numbers, but a night has a price',
    rows: [
      ['日期', '金额'],
      ...['房间1203', '凭证1203', '科目1002', '见附件12', '房间380，早餐50', '无凭证5000', '500'].map(
        (text) => ['甲', text],
      ),
    ],
    seen: { 1203: 'contract_amount' },
    found: ['B6 380', 'B6 50', 'B7 5000', 'B8 500'],
  },
  {
    name: 'boys and girls are counted where each pays the same, and marks are no gifts',
    rows: [
      ['日期', '备注', '成绩'],
      ['甲', '聚餐每人50元，男生20，女生30', '林晓舟100'],
      ['乙', '男生80，女生50，共650元', '郑敏50'],
      ['丙', '人均65元，男生80，女生50', '时岚100'],
    ],
    seen: {
      ...{ '50元': 'contract_amount', '65元': 'contract_amount', '650元': 'contract_amount' },
      ...{ 林晓舟: 'name_cn', 郑敏: 'name_cn', 时岚: 'name_cn' },
    },
    found: [
      ...['B2 50元', 'C2 林晓舟', 'B3 80', 'B3 50', 'B3 650元', 'C3 郑敏'],
      ...['B4 65元', 'B4 80', 'B4 50', 'C4 时岚'],
    ],
  },
  {
    name: 'the questions of a form head the answers, and whoever has none is no firm',
    rows: [
      ['序号', '您的大名', '你的学校 / 工作单位 ？', '您用过哪些工具呢？'],
      ['1', '林晓舟', '青禾大学', '甲'],
      ['2', '郑敏', '云舟大学', '乙'],
      ['3', '慕远', '青大', '丙'],
      ['4', '时岚', 'freelancer', '丁'],
    ],
    seen: { 林晓舟: 'name_cn', 郑敏: 'name_cn', 青禾大学: 'org_name', 云舟大学: 'org_name' },
    found: ['B2 林晓舟', 'C2 青禾大学', 'B3 郑敏', 'C3 云舟大学', 'B4 慕远', 'C4 青大', 'B5 时岚'],
  },
  {
    name: 'a machine that knows somebody by his number only has it in place of his name',
    rows: [
      ['姓名', '考勤号码', '机器号'],
      ...[
        ['林晓舟', '34'],
        ['郑敏', '35'],
        ['47', '47'],
        ['慕远', '48'],
      ].map((row) => [...row, '47']),
    ],
    seen: { 林晓舟: 'name_cn', 郑敏: 'name_cn', 慕远: 'name_cn' },
    found: ['A2 林晓舟', 'B2 34', 'A3 郑敏', 'B3 35', 'A4 47', 'B4 47', 'A5 慕远', 'B5 48'],
  },
  {
    name: 'friends who settle their expenses stand on two sides of a square, unlike cities and their distances',
    rows: [
      ['谁欠谁', 'qz', '橘子', 'Theo Grant'],
      ['qz', '', '20', '30'],
      ['橘子', '15', '', '5'],
      ['Theo Grant', '15', '8', ''],
      [],
      ['', '海口', '三亚', '儋州'],
      ['海口', '', '300', '130'],
      ['三亚', '300', '', '280'],
      ['儋州', '130', '280', ''],
    ],
    seen: { 'Theo Grant': 'name_cn', 儋州: 'name_cn' },
    found: ['B1 qz', 'C1 橘子', 'D1 Theo Grant', 'A2 qz', 'A3 橘子', 'A4 Theo Grant', 'D6 儋州', 'A9 儋州'],
  },
  {
    name: 'a region and a protein may be somebody, and what is sent may name who gets it',
    rows: [
      ['联系人', '去向', '发货明细', '件数'],
      ['LJH88a', '吴忠市场部', '高峰 青柚2箱', '2'],
      ['ZW01b', '海州', '云舟', '3'],
    ],
    seen: { LJH88a: 'name_cn', ZW01b: 'name_cn', 吴忠: 'name_cn', 高峰: 'name_cn', 云舟: 'org_name' },
    found: ['A2 LJH88a', 'B2 吴忠', 'C2 高峰', 'A3 ZW01b', 'C3 云舟'],
  },
  {
    name: 'and so it may where a table names its salesmen or drivers, or tells where somebody of that name has been',
    rows: [
      ['业务员姓名', '去向', '发货明细', '件数'],
      ['郑敏', '吴忠市内打车', '高峰 青柚2箱', '2'],
    ],
    seen: { 郑敏: 'name_cn', 吴忠: 'name_cn', 高峰: 'name_cn' },
    found: ['A2 郑敏', 'B2 吴忠', 'C2 高峰'],
  },
  {
    name: 'above 水电合计 stand sums',
    rows: [
      ['日期', '东区', '西区'],
      ['1日', '1520', '1310'],
      ['2日', '1480', '1625'],
      ['水电合计', '3000', '2935'],
    ],
    found: ['B2 1520', 'C2 1310', 'B3 1480', 'C3 1625', 'B4 3000', 'C4 2935'],
  },
  {
    name: 'above 采购合计 and 工程合计 stand sums',
    rows: [
      ['日期', '东区', '西区'],
      ['1日', '1520', '1310'],
      ['2日', '1480', '1625'],
      ['采购合计', '3000', '2935'],
      [],
      ['类别', '东区', '西区'],
      ['甲', '412', '387'],
      ['乙', '398', '401'],
      ['工程合计', '810', '788'],
    ],
    found: [
      ...['B2 1520', 'C2 1310', 'B3 1480', 'C3 1625', 'B4 3000', 'C4 2935'],
      ...['B7 412', 'C7 387', 'B8 398', 'C8 401', 'B9 810', 'C9 788'],
    ],
  },
  {
    name: 'above 本月合计 they do if it has cents',
    rows: [
      ['名称', '东区', '西区'],
      ['甲', '1520', '1310'],
      ['乙', '1480.35', '1625'],
      ['本月合计', '3000.35', '2935'],
    ],
    found: ['B2 1520', 'C2 1310', 'B3 1480.35', 'C3 1625', 'B4 3000.35', 'C4 2935'],
  },
  {
    name: 'among many people 江宗师 is one, whatever his last character says, but 施工员 is a trade and 新员工 anybody',
    rows: [['序号', '去向'], ...[...MANY_PEOPLE, '江宗师', '施工员', '新员工'].map((name) => ['甲', name])],
    seen: Object.fromEntries(MANY_PEOPLE.map((name) => [name, 'name_cn'])),
    found: [...MANY_PEOPLE, '江宗师'].map((name, index) => `B${index + 2} ${name}`),
  },
  {
    name: 'English headings speak of sums and publishers, too',
    rows: [
      ['title', 'money', 'tax', 'Publisher'],
      ['甲', '58.0', '320', '青禾出版社'],
      ['乙', '60.0', '410', '云舟文艺'],
      ['丙', '24.0', '150', '星野出版社'],
      ['丁', '', '', 'Unknown'],
    ],
    seen: { 青禾出版社: 'org_name', 星野出版社: 'org_name' },
    found: [
      ...['B2 58.0', 'C2 320', 'D2 青禾出版社', 'B3 60.0', 'C3 410', 'D3 云舟文艺'],
      ...['B4 24.0', 'C4 150', 'D4 星野出版社'],
    ],
  },
  {
    name: 'what is sent has a brand and a code, and a share may begin with letters',
    rows: [
      ['收件人', '手机', '发货信息', '快递号'],
      ['林晓舟', PHONE, '青柚大果3307', ''],
      [],
      ['000417.SZ', 'KLM科技'],
    ],
    seen: { 林晓舟: 'name_cn', 青柚大果3307: 'org_name' },
    found: ['A2 林晓舟', `B2 ${PHONE}`, 'A4 000417.SZ', 'B4 KLM科技'],
  },
  {
    name: 'the next part of a table repeats a few of its headings, and its sums stand where they did',
    rows: [
      ['日期', '货款', '付款', '签收', '甲型'],
      ['3月1日', '5400', '5300', '甲', '3'],
      [],
      ['日期', '', '', '签收', '乙型', '2031'],
      ['4月1日', '1840', '1540', '甲', '2', '7'],
    ],
    found: ['B2 5400', 'C2 5300', 'B5 1840', 'C5 1540'],
  },
  {
    name: 'a list goes on beside itself without headings, but beside it may stand another one',
    rows: [
      ['日期', '货款', '付款', '', '', '', '', '', '房间', '宽', '高'],
      ['3月1日', '540', '530', '', '4月1日', '840', '710', '', '甲', '2840', '3540'],
      ['3月2日', '2650', '2640', '', '4月2日', '2120', '2100', '', '乙', '2650', '2640'],
    ],
    found: ['B2 540', 'C2 530', 'F2 840', 'G2 710', 'B3 2650', 'C3 2640', 'F3 2120', 'G3 2100'],
  },
  {
    name: 'headings in two languages say what the Chinese one does',
    rows: [
      [
        'ITEM\n品名',
        'PURCHASING PRICE\n进价',
        '售价\nGiá bán',
        '合同额 Contract Value',
        '重量\nGross Weight',
      ],
      ['甲', '35', '42', '3500', '1200'],
    ],
    found: ['B2 35', 'C2 42', 'D2 3500'],
  },
  {
    name: 'the code of goods under 条形码 tells nobody, that of a parcel may',
    rows: [
      ['序号', '条形码', '品名'],
      ['1', '4006381333931', '甲'],
      ['2', '036000291452', '乙'],
      [],
      ['序号', '条形码', '收件人'],
      ['1', '773012345678', '江河'],
      ['2', '773012345671', '高山'],
    ],
    seen: { '036000291452': 'phone' },
    found: ['B6 773012345678', 'B7 773012345671'],
  },
  {
    name: 'what was weighed or measured is no sum, but what 王志高 has paid is one',
    rows: [
      ['3月1日', '', '重量（kg)', '', '门厅4120*2350', '9.682'],
      ['3月2日', '今日入库', '20836.4', '', '书房3260*2890', '9.4214'],
      ['3月3日', '本月入库', '40127.5', '', '', '19.1034'],
      [],
      ['房租', '王志高'],
      ['3月', '3200'],
      ['4月', '3300'],
    ],
    seen: { '20836.4': 'contract_amount', '9.682': 'contract_amount', '3200': 'contract_amount' },
    found: ['B6 3200'],
  },
  {
    name: 'the unit of a table speaks for its columns where no heading does, but for no counts',
    rows: [
      ['单位：万元'],
      ['甲', '一标', '二标', '人数'],
      ['土方', '12.5', '33', '12'],
      ['结构', '120', '88.1', '30'],
    ],
    found: ['B3 12.5', 'C3 33', 'B4 120', 'C4 88.1'],
  },
  {
    name: 'what is paid back on a loan stands below days, under no word for money; the terms of a lease are none',
    rows: [
      ['日期', '借支', '来源', '还款方法', '', ''],
      ['2025.03.09', '24000', '甲', '2025.04.06', '2025.05.06', '2025.06.06'],
      ['', '', '', '310\n(已付)', '58', '24290.5'],
      [],
      ['物品', '租出', '归还', '天数'],
      ['甲', '2025.04.06', '2025.05.06', '30'],
      ['乙', '2025.04.07', '2025.04.17', '10'],
    ],
    found: ['B2 24000', 'D3 310', 'E3 58', 'F3 24290.5'],
  },
  {
    name: 'what shops want for goods is a price, but not how many they have or how much buyers like them',
    rows: [
      ['名称', '青禾商城', '天猫', '备注'],
      ['插座', '31.25', '46.8', '16'],
      ['开关', '17.35', '', '10'],
      ['灯带', '62.9', '230', '12'],
      [],
      ['名称', '京东', '天猫', '备注'],
      ['插座', '4.8', '4.9', '16'],
      ['开关', '125', '37', '10'],
      ['灯带', '4.7', '240', '12'],
    ],
    found: ['B2 31.25', 'C2 46.8', 'B3 17.35', 'B4 62.9', 'C4 230'],
  },
  {
    name: 'what is due on a day is a sum beside a debt, and nothing else is',
    rows: [
      ['事项', '甲', '乙'],
      ['房贷', '4150    2025/7/30', '4150   2025/8/30'],
      ['巡检', '4150    2025/7/30', '4150   2025/8/30'],
    ],
    found: ['B2 4150', 'C2 4150'],
  },
  {
    name: 'a calculation that goes on and comes out right holds sums only, but no days',
    rows: [
      ['事项', '金额', '说明'],
      ['甲', '5', '4180+(9000-7940.35见下表)-119.2(2025.12.05付)=5120.45-310.20=4810.25+1200=6010.25'],
      ['乙', '6', '2.5*3.2+(14-6)=5120.45-310.20=4810.25'],
      ['丙', '7', '500+300=800株洲店'],
      ['丁', '8', '1200+300.50=1500.50 HT-2031-0312 2031-12-05（2031年11月，35人）'],
    ],
    found: [
      ...['B2 5', 'C2 4180', 'C2 9000', 'C2 7940.35', 'C2 119.2', 'C2 5120.45', 'C2 310.20', 'C2 4810.25'],
      ...['C2 1200', 'C2 6010.25', 'B3 6', 'C3 5120.45', 'C3 310.20', 'C3 4810.25'],
      ...['B4 7', 'C4 500', 'C4 300', 'C4 800', 'B5 8', 'C5 1200', 'C5 300.50', 'C5 1500.50'],
    ],
  },
  {
    name: 'a branch of industry and the state of things are no firms, whose names may hold such words',
    rows: [
      ['企业名称', '所属行业', '备注'],
      ['青禾科技', '互联网科技', '已换\nOK'],
      ['云舟通信', '新能源汽车', '电放已确认'],
      ['苕溪生物', '青禾生物科技', '云舟OK'],
      ['OK', '', 'OK便利店'],
    ],
    seen: {
      青禾科技: 'org_name',
      云舟通信: 'org_name',
      苕溪生物: 'org_name',
      互联网科技: 'org_name',
      新能源汽车: 'org_name',
      青禾生物科技: 'org_name',
      电放: 'org_name',
      OK: 'org_name',
      云舟OK: 'org_name',
    },
    found: ['A2 青禾科技', 'A3 云舟通信', 'A4 苕溪生物', 'B4 青禾生物科技', 'C4 云舟OK', 'A5 OK', 'C5 OK'],
  },
  {
    name: 'a remark tells what a sum is made of',
    rows: [
      ['事项', '金额', '说明'],
      ['甲', '5700', '150x38人'],
      ['乙', '225', '灯30x4,挂钩45,打孔60'],
      ['丙', '', '硬装：3200，软装：1800，总计：5,000'],
      ['丁', '1449', '300x600'],
      ['戊', '165', '灯总计50，挂钩45，打孔70'],
      ['己', '', '男700，女500，总计1200'],
    ],
    found: [
      ...['B2 5700', 'C2 150', 'B3 225', 'C3 30', 'C3 45', 'C3 60'],
      ...['C4 3200', 'C4 1800', 'C4 5,000', 'B5 1449'],
      ...['B6 165', 'C6 50', 'C6 45', 'C6 70'],
    ],
  },
  {
    name: 'the unit of each row of a report tells sums from counts, also behind a row that names a bank each month',
    rows: [
      ['贷款余额', '万元', '6200', '6150', '6100', '6050'],
      ['牵头行', '海州银行', '海州银行', '海州银行', '海州银行', '海州银行'],
      ['成本', '%', '4.35', '4.35', '4.3', '4.3'],
      [],
      ['带看量', '人次', '120', '210', '280', '350'],
      ['花费', '元', '35200', '33100', '29800', '30100'],
      ['租金效率', '元/㎡', '45', '45', '44', '44'],
      ['工资总数', '人', '42000', '43500', '41800', '44000'],
      [],
      ['事项', '单位', '数量', '单价', '合计'],
      ['参会人数', '人', '12', '350', '4200'],
    ],
    found: [
      ...['C1 6200', 'D1 6150', 'E1 6100', 'F1 6050', 'C6 35200', 'D6 33100', 'E6 29800', 'F6 30100'],
      ...['C7 45', 'D7 45', 'E7 44', 'F7 44', 'C8 42000', 'D8 43500', 'E8 41800', 'F8 44000'],
      ...['D11 350', 'E11 4200'],
    ],
  },
  {
    name: 'rents stay sums before how they are paid, and so does what a report has earned more',
    rows: [
      ['项目', '单位', '本季', '上季', '同比增收（元）', '说明'],
      ['带看量', '人次', '350', '420', '58000', '一居4500-4800年付，二居5200-5600房东自租'],
    ],
    found: ['E2 58000', 'F2 4500', 'F2 4800', 'F2 5200', 'F2 5600'],
  },
  {
    name: 'a bank over each column heads none of the sums below it',
    rows: [
      ['海州银行', '海州银行', '海州银行'],
      ['余额', '52000', '48000'],
      ['利息', '520', '480'],
    ],
    found: ['B2 52000', 'C2 48000', 'B3 520', 'C3 480'],
  },
  {
    name: 'names stand below their heading, even if the rows between are empty',
    rows: [
      ['组别', '面积', '负责人'],
      [],
      [],
      ['甲', '35', '林晓舟'],
      ['乙', '42', '郑敏'],
      ['丙', '28', '高处'],
    ],
    seen: { 林晓舟: 'name_cn', 郑敏: 'name_cn' },
    found: ['C4 林晓舟', 'C5 郑敏', 'C6 高处'],
  },
  {
    name: '人 heads those who work at the weekends of a month',
    rows: [
      ['组别', '人', '6', '13', '20'],
      ['甲', '林晓舟', '值', '', '值'],
      ['乙', '郑敏', '', '值', ''],
      ['丙', '王建国', '', '值', ''],
      ['丁', '沈方舟', '值', '', '值'],
      ['戊', '高处', '值', '', '值'],
    ],
    seen: { 林晓舟: 'name_cn', 郑敏: 'name_cn', 王建国: 'name_cn', 沈方舟: 'name_cn' },
    found: ['B2 林晓舟', 'B3 郑敏', 'B4 王建国', 'B5 沈方舟', 'B6 高处'],
  },
  {
    name: 'how much the rows of a report have changed makes no money of what they count',
    rows: [
      ['指标', '单位', '本季', '上季', '同比（%）'],
      ['营业收入', '万元', '3862.4', '3517.9', '9.8'],
      ['出租率', '%', '82.5', '79.1', '3.4'],
    ],
    found: ['C2 3862.4', 'D2 3517.9'],
  },
  {
    name: 'a cell may tell the price of each kind, but also how many there are, or which rooms',
    rows: [
      ['各房型租金水平', '一居3200-3500/二居3900-4200', '单间42/一居39'],
      ['各户型套数', '一居120/二居80', '两居1201-1205'],
      ['材料价格', '沙子120，水泥450', '3月/4月'],
      ['竞品', '两室4600-4900', '三居95-110，两室1210-1220房'],
    ],
    found: [
      ...['B1 3200', 'B1 3500', 'B1 3900', 'B1 4200', 'C1 42', 'C1 39'],
      ...['B3 120', 'B3 450', 'B4 4600', 'B4 4900'],
    ],
  },
  {
    name: 'what rises and falls with the price of goods is one too, but no size and no count',
    rows: [
      ['品名', '代理', '克重', '每箱', '零售价'],
      ['茶一', '25', '100', '48', '45'],
      ['茶二', '58', '250', '12', '99'],
      ['茶三', '110', '500', '72', '188'],
    ],
    found: ['B2 25', 'E2 45', 'B3 58', 'E3 99', 'B4 110', 'E4 188'],
  },
  {
    name: 'below people stands what they were paid if the title says so, and below banks what lies there',
    rows: [
      ['工资明细'],
      ['日期', '二哥', '林晓舟', '周青禾'],
      ['20230106', '1530', '1400', ''],
      ['202302', '33640', '', '8250'],
      [],
      ['日期', '海州银行', '现金'],
      ['1月', '52000', '800'],
    ],
    found: ['B3 1530', 'C3 1400', 'B4 33640', 'D4 8250', 'B7 52000', 'C7 800'],
  },
  {
    name: 'several columns of people may have the same heading',
    rows: [
      ['员工姓名', '员工姓名'],
      ['沈方舟', '王建国'],
      ['周青禾', '郑敏'],
      ['高处', '陆江浩'],
    ],
    seen: { 沈方舟: 'name_cn', 王建国: 'name_cn', 周青禾: 'name_cn', 郑敏: 'name_cn' },
    found: ['A2 沈方舟', 'B2 王建国', 'A3 周青禾', 'B3 郑敏', 'A4 高处', 'B4 陆江浩'],
  },
  {
    name: 'headings stand apart where somebody has cleared the rows below them',
    rows: [['名称', '', '价格'], [], [], ['布袋', '8811', '65'], ['布袋', '8818', '72']],
    found: ['C4 65', 'C5 72'],
  },
  {
    name: 'long blanks take no time',
    rows: [
      ['说明', `注：${' '.repeat(600_000)}x`],
      ...Array(60).fill(['材料价格', `${'沙3    '.repeat(13)}x`]),
    ],
    found: [],
  },
  {
    name: '人 beside figures is a unit, under which nobody stands, but beside the days of a month it heads people',
    rows: [
      ['新增粉丝', '人', '0', '0', '120'],
      ['浏览量', '万次', '0', '0', '2.5'],
      ['会话', '方', '0', '0', '25'],
      [],
      ['组别', '人', '1', '2', '3'],
      ['甲', '林晓舟', '8', '8', '0'],
      ['甲', '郑敏', '8', '0', '8'],
    ],
    seen: { 林晓舟: 'name_cn', 郑敏: 'name_cn' },
    found: ['B6 林晓舟', 'B7 郑敏'],
  },
  {
    name: 'a starred name is one whatever its surname, and an address goes on behind commas to its postcode',
    rows: [
      ['收件人', '地址'],
      ['林**', '海州市云岭区，大学城，苕溪路地铁站C口7楼'],
      ['郑**', '海州市云岭区苕溪路12号516120'],
      ['火**', '海州市云岭区，请放门口'],
    ],
    seen: { 林: 'name_cn', 郑: 'name_cn', 海州市云岭区: 'address' },
    found: [
      ...['A2 林**', 'B2 海州市云岭区，大学城，苕溪路地铁站C口7楼', 'A3 郑**'],
      ...['B3 海州市云岭区苕溪路12号516120', 'A4 火**', 'B4 海州市云岭区'],
    ],
  },
  {
    name: 'a small product is a sum beside its result, while pieces, orders and who pays an employer are none',
    rows: [
      ['单位名称', '规格', '备注', '金额'],
      ['青禾体育总会（公疗）', '30*2', '320716083154902定金', '60'],
      ['云舟贸易公司（苕禾）', '80块*12', '30*2', '60'],
      ['海桐贸易公司', '80块/份', '', '90'],
    ],
    seen: {
      青禾体育总会: 'org_name',
      云舟贸易公司: 'org_name',
      海桐贸易公司: 'org_name',
      '80块': 'contract_amount',
    },
    found: [
      ...['A2 青禾体育总会', 'D2 60', 'A3 云舟贸易公司', 'A3 苕禾', 'C3 30', 'D3 60'],
      ...['A4 海桐贸易公司', 'B4 80块', 'D4 90'],
    ],
  },
  {
    name: 'money in the corner speaks of the numbers of the next row, unless they are measured or something stands below it',
    rows: [['成本费用', '论文', '软著'], ['', '120', '600'], [], ['费用', '数量', '面积'], ['', '12', '30']],
    found: ['B2 120', 'C2 600'],
  },
  {
    name: 'whose owner somebody is tells the firm, if it begins with its town',
    rows: [
      ['姓名', '电话'],
      ['周总（青岛蓝湾渔具工厂老板）', ''],
      ['李姐（菜市场水果店老板）', ''],
    ],
    found: ['A2 青岛蓝湾渔具工厂'],
  },
])('$name', async ({ rows, seen = {}, found }) => {
  const types = [
    ...TYPES,
    ...['address', 'email', 'wechat_id', 'website_url', 'cert_no', 'contract_amount', 'other'],
  ];
  const entities = await detectExcelEntities(bookOf(rows), types, async (text) => ({
    matches: Object.entries(seen).flatMap(([name, type]) =>
      [...text.matchAll(new RegExp(name, 'g'))].map(({ index }) => ({
        ...matchIn(text, name, type),
        position: { start: index, end: index + name.length },
      })),
    ),
  }));
  expect(entities.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual(found);
});

test.each([
  ['云河业务中心二部', ['云河', '云河业', '云河业务'], 'org_name', 0],
  ['青禾记订货', ['青禾记', '青禾记', '青禾', '青禾记', '青禾记'], 'org_name', 6],
  ['问过郑重明', ['郑重明', '郑重明'], 'name_cn', 6],
])('six equal cells %s, of which the engine sees %j, hold the same', async (value, seen, type, masked) => {
  const book = bookOf([['说明甲', '说明乙'], ...Array.from({ length: 6 }, () => [value, '乙'])]);
  const found = await detectExcelEntities(book, TYPES, async (text) => {
    const cells = [...text.matchAll(new RegExp(value, 'g'))];
    return {
      matches: seen.map((name, row) => {
        const start = cells[row].index + value.indexOf(name);
        return {
          ...matchIn(text, name, type),
          position: { start, end: start + name.length },
          confidence: 0.6,
        };
      }),
    };
  });
  expect(found.map(({ text }) => text)).toEqual(Array(masked).fill(seen[0]));
});

test('whoever a list names is masked on a sheet above it that has slipped under other headings, but no word and no city', async () => {
  const slipped = [
    ['编号', '省份', '城市'],
    ['甲', '甄岚', '高峰'],
    ['乙', '佛山', '新砺岚'],
  ];
  const list = [['姓名', '供应商'], ...['甄岚', '高峰', '佛山'].map((name) => [name, '新砺岚'])];
  const sheets = [slipped, list].map((rows, index) => ({ ...bookOf(rows).sheets[0], id: `${index}` }));
  const found = await detectExcelEntities({ ...bookOf([]), sheets }, TYPES, async (text) => ({
    matches: ['甄岚', '高峰', '佛山', '新砺岚'].flatMap((name) =>
      text.includes('供应商') || text.includes(`姓名：${name}`) || text.includes(`机构名称：${name}`)
        ? [matchIn(text, name, name === '新砺岚' ? 'org_name' : 'name_cn')]
        : [],
    ),
  }));
  expect(
    found.flatMap(({ sheetId, cellRef, text }) => (sheetId === '0' ? `${cellRef} ${text}` : [])),
  ).toEqual(['B2 甄岚', 'C3 新砺岚']);
});

test('a place that the engine takes for a firm in a few of its cells stays masked there', async () => {
  const rows = [['姓名', '签到地址'], ...Array.from({ length: 8 }, () => ['甲', '海口医院'])];
  const found = await detectExcelEntities(bookOf(rows), [...TYPES, 'address'], async (text) => ({
    matches: [...text.matchAll(/海口医院/g)].map(({ 0: name, index }, row) => ({
      ...matchIn(text, name, row < 2 ? 'org_name' : 'address'),
      position: { start: index, end: index + name.length },
    })),
  }));
  expect(found.map(({ type }) => type)).toEqual(Array(8).fill('address'));
});

test('a list without headings holds sums if its title, their format or another sheet says so', async () => {
  const sums = ['5120', '31847.6', '18226.35', '11470.5', '7315.5', '4918.2'];
  const titled = bookOf([
    ['帐篷', '57'],
    ['睡垫', '83.6'],
    ['炭火', '140'],
  ]).sheets[0];
  const farBelow = bookOf([['类别', '备注'], [], ['帐篷', '57'], ['睡垫', '83.6'], ['炭火', '140']])
    .sheets[0];
  const shown = bookOf([['甲', '640', '30']]).sheets[0];
  shown.cells[1].numberFormat = '[$$]#,##0';
  shown.cells[2].numberFormat = '[$-804]d"日"';
  const sheets = [
    bookOf(sums.map((sum, row) => [sum, `${8 * Number(sum)}`, `${row * row + 501}`])).sheets[0],
    bookOf([['客户', '总金额'], ...sums.map((sum) => ['甲', sum])]).sheets[0],
    { ...titled, name: '露营花费' },
    shown,
    { ...farBelow, name: '露营花费' },
  ].map((sheet, index) => ({ ...sheet, id: `${index}` }));
  const found = await detectExcelEntities({ ...bookOf([]), sheets }, ['contract_amount'], async () => ({
    matches: [],
  }));
  const columns = new Set(found.map(({ sheetId, cellRef }) => `${sheetId}:${cellRef[0]}`));
  expect([...columns]).toEqual(['0:A', '0:B', '1:B', '2:B', '3:B', '4:B']);
});

test('a day is no sum, but a sum that is shown as one is, and a number is masked with its exponent', async () => {
  const book = bookOf([
    ['项目', '付款', '主机', '尾款'],
    ['1月货款', '300', '415', '6.0000000000000001E-2'],
    ['2月货款', '450', '46386.0360924684', '8.5'],
    ['3月货款', '620', '530', '46386'],
  ]);
  const shown = { C3: '2026-12-30 00:51', D3: '1900-01-08 12:00', D4: '2026-12-30' };
  for (const cell of book.sheets[0].cells) cell.display = shown[cell.ref as keyof typeof shown] ?? cell.text;
  const found = await detectExcelEntities(book, ['contract_amount'], async (text) => ({
    matches: [matchIn(text, '6.0000000000000001', 'contract_amount')],
  }));
  expect(found.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual([
    ...['B2 300', 'C2 415', 'D2 6.0000000000000001E-2', 'B3 450', 'D3 8.5'],
    ...['B4 620', 'C4 530', 'D4 46386'],
  ]);
});

test('what a formula adds up with sums is one too, and so is a share of a sum, but no count', async () => {
  const book = bookOf([
    ['项目', '合同金额', '易耗', '机组', '杂项', ''],
    ['甲', '40000', '1000', '300', '310', ''],
    ['乙', '52000', '1300', '700', '450', ''],
    ['', '92000', '2300', '1000', '760', '88940'],
  ]);
  const formulas = {
    ...{ B4: 'SUM(B2:B3)', C2: 'B2*0.025', C3: 'B3*0.025', C4: 'SUM(C2:C3)', D4: 'SUM(D2:D3)' },
    ...{ E4: 'SUM(E2:E3)', F4: 'B4-C4-E4' },
  };
  for (const cell of book.sheets[0].cells) cell.formula = formulas[cell.ref as keyof typeof formulas];
  const found = await detectExcelEntities(book, ['contract_amount'], async () => ({ matches: [] }));
  expect(found.map(({ cellRef }) => cellRef)).toEqual([
    ...['B2', 'C2', 'E2', 'B3', 'C3', 'E3', 'B4', 'C4', 'E4', 'F4'],
  ]);
});

test('the second column of a merged cell keeps a table together', () => {
  const rows = [
    ['名称', '单价', '', '合价'],
    ['甲', '38.6', '', '92640'],
  ];
  const [{ cells }] = bookOf(rows).sheets;
  const merges = ['B1:C1', 'B2:C2'].map(excelRange);
  const filled = cells.filter(({ text }) => text);
  expect(analyzeExcelSheetStructure({ id: '1', cells: filled, merges })).toMatchObject([
    { fields: { 1: '金额', 3: '金额' } },
  ]);
});

test('a column that most blocks of a table show to hold sums does so in all of them', () => {
  const structure = new BlockStructure('1', []);
  const rowOf = (balance: number, paid: number, remark = '') => ['甲', `${paid}`, `${balance}`, remark];
  const blocks = [
    [['客户', '付款', '情况'], rowOf(1210, 105), rowOf(1325, 115), rowOf(1450, 125)],
    // Nothing adds up here, and a remark makes its rows wider.
    [rowOf(900, 135, '急'), rowOf(901, 145), rowOf(777, 155)],
    [rowOf(1315, 105), rowOf(1430, 115), rowOf(1555, 125)],
  ];
  const { cells } = bookOf(blocks.flat()).sheets[0];
  for (const from of [0, 4, 7])
    structure.add(cells.filter(({ row }) => from <= row && row < (from || 1) + 3));
  expect(structure.regions.map(({ fields }) => fields[2])).toEqual(structure.regions.map(() => '金额'));
});

test('the name of a client is masked in that of its product too', async () => {
  const book = bookOf([
    ['客户名称', '产品名称', '日期'],
    ['青禾科技集团', '青禾科技集团年卡', '甲'],
    ['美团', '九阳豆浆机', '乙'],
  ]);
  const recognize = async (text: string) => ({
    matches: ['青禾科技集团', '九阳'].map((name) => matchIn(text, name, 'org_name')),
  });
  const found = await detectExcelEntities(book, TYPES, recognize);
  expect(found.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual([
    'A2 青禾科技集团',
    'B2 青禾科技集团',
  ]);
});

test('a log-in name that holds a masked account is masked too, wherever it stands', async () => {
  const book = bookOf([
    ['摘要', '账号'],
    ['1234567814000001.c.1302', ''],
    ['0227104290712345678', ''],
    ['1234500000000001.c.1302', ''],
    ['甲', '1302012912345678140'],
    ['乙', '104290712345678'],
  ]);
  const found = await detectExcelEntities(book, TYPES, async () => ({ matches: [] }));
  expect(found.map(({ cellRef }) => cellRef)).toEqual(['A2', 'A3', 'B5', 'B6']);
});

const rulesOf = (...entries: [kind: string, pattern: string, entityType: string][]) =>
  ({
    applicability: { mode: 'all' },
    entries: entries.map(([kind, pattern, entityType]) => ({
      ...{ id: pattern, kind, pattern, normalizedPattern: pattern, entityType },
      ...{ matchMode: 'contains', enabled: true },
    })),
  }) as RuleSetV1;

test('a rule set reads each cell, never a label or two cells at once', async () => {
  const ruleSetSnapshot = rulesOf(
    ['forceDetect', '青鸟', 'org_name'],
    ['forceDetect', '联系电话', 'org_name'],
    ['forceSkip', PHONE, 'phone'],
    // Neither type is looked for.
    ['forceDetect', '代号', 'other'],
    ['forceDetect', '8800', 'contract_amount'],
  );
  const book = bookOf([
    ['备注', '摘要', '手机', '金额'],
    ['青', '鸟', PHONE, '8800'],
    ['代号青鸟', '无', '13912345678', '8801'],
  ]);
  const found = await detectExcelEntities(book, TYPES, async () => ({ matches: [] }), undefined, {
    ruleSetSnapshot,
  });
  expect(found.map(({ cellRef, start, text }) => `${cellRef} ${start} ${text}`)).toEqual([
    'D2 0 8800',
    'A3 0 代号',
    'A3 2 青鸟',
    'C3 0 13912345678',
  ]);
});

test('what a longer text covers is found with it, and tells of its other places', async () => {
  const ruleSetSnapshot = rulesOf(
    ['forceDetect', '张伟与李娜的协议', 'other'],
    ['forceDetect', '甲方张伟', 'name_cn'],
    ['forceDetect', '方王', 'other'],
    ['forceDetect', '腾飞', 'other'],
    ['forceSkip', '赵敏', 'name_cn'],
    ['forceSkip', '李明明商行', 'org_name'],
  );
  const book = bookOf([
    ['备注', '附注'],
    ['张伟与李娜的协议', '甲方张伟到场'],
    ['李娜签收', '乙方王芳到场'],
    ['张伟与李娜的协议书', '深圳腾飞公司、陈丽华商行'],
    ['赵敏的张伟与李娜的协议', '李明明商行'],
  ]);
  const people = ['张伟', '李娜', '王芳', '赵敏', '陈丽华', '李明明'];
  const companies = ['深圳腾飞公司', '陈丽华商行', '李明明商行'];
  // Each in one place only.
  const recognize = async (text: string) => ({
    matches: [
      ...people.map((name) => matchIn(text, name, 'name_cn')),
      ...companies.map((name) => matchIn(text, name, 'org_name')),
    ],
  });
  const run = async (resumeProgress?: ExcelRecognitionProgress) => {
    let progress: ExcelRecognitionProgress | undefined;
    const context = { ruleSetSnapshot, resumeProgress };
    const onProgress = (update: ExcelRecognitionProgress) => {
      progress = structuredClone(update);
    };
    const found = await detectExcelEntities(book, TYPES, recognize, undefined, context, { onProgress });
    const shown = found.map(({ cellRef, text, selected }) => `${cellRef} ${selected ? text : `(${text})`}`);
    return { progress, shown };
  };
  const { progress, shown } = await run();
  expect(shown).toEqual([
    'A2 张伟与李娜的协议',
    'A2 (张伟)',
    'A2 (李娜)',
    'B2 甲方张伟',
    'B2 (张伟)',
    'A3 李娜',
    'B3 方王芳',
    'B3 (王芳)',
    'A4 张伟与李娜的协议',
    'A4 (张伟)',
    'A4 (李娜)',
    'B4 深圳腾飞公司',
    'B4 (腾飞)',
    'B4 陈丽华商行',
    'B4 (陈丽华)',
    'A5 张伟与李娜的协议',
    'A5 (张伟)',
    'A5 (李娜)',
    'B5 李明明',
  ]);
  expect((await run(progress)).shown).toEqual(shown);
});

test('names that other documents have taught go on telling whose column they stand in', async () => {
  const book = bookOf([
    ['姓名', '备注'],
    ...['欧阳文博', '沈玉兰', '陆晓峰', '蒋红琪'].map((name) => [name, '无']),
  ]);
  // All but the last one.
  const recognize = async (text: string) => ({
    matches: ['欧阳文博', '沈玉兰', '陆晓峰'].map((name) => matchIn(text, name, 'name_cn')),
  });
  const workspaceCorrections = ['沈玉兰', '陆晓峰'].map((pattern) => ({
    ...{ kind: 'forceDetect' as const, matchMode: 'exact', enabled: true },
    ...{ entityType: 'name_cn', pattern },
  }));
  const found = await detectExcelEntities(book, TYPES, recognize, undefined, { workspaceCorrections });
  expect(found.map(({ text }) => text)).toEqual(['欧阳文博', '沈玉兰', '陆晓峰', '蒋红琪']);
});

test('an identity number that fills its cell needs no engine, and one with a name beside it does', async () => {
  const [alone, beside] = ['440304199001011233', '王建国 440304199001011233'];
  const book = bookOf([
    ['备注', '身份证号'],
    ['甲', alone],
    ['乙', beside],
  ]);
  const texts: string[] = [];
  const recognize = async (text: string) => {
    texts.push(text);
    return { matches: [matchIn(text, '王建国', 'name_cn')] };
  };
  const found = await detectExcelEntities(book, [...TYPES, 'id_card'], recognize);
  expect(texts.join().split(alone)).toHaveLength(2);
  expect(texts.join()).toContain(beside);
  expect(found.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual([
    `B2 ${alone}`,
    `B3 王建国`,
    `B3 ${alone}`,
  ]);
});

test('a name that the engine has seen in one row only is masked in the others, where it stands by itself', async () => {
  const texts = [
    '付云舟运费',
    '收云舟QH1020',
    '货款120\n付云舟10月份',
    '（云舟）',
    '云舟升旗',
    '付隆兴',
    '隆兴',
  ];
  const trade = ['激活甲', ...Array.from({ length: 6 }, () => '激活')];
  const book = bookOf([['摘要', '备注'], ...texts.map((text, row) => [text, trade[row]])]);
  const unsure = { source: 'ner_direct' };
  const found = await detectExcelEntities(book, TYPES, async (text) => ({
    matches: ['云舟', '隆兴', '激活'].map((name) => ({
      ...matchIn(text, name, 'org_name', unsure),
      confidence: 0.7,
    })),
  }));
  expect(found.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual([
    ...['A2 云舟', 'B2 激活', 'A3 云舟', 'A4 云舟', 'A5 云舟', 'A7 隆兴'],
  ]);
});

test('a short firm that the engine has seen in two cells is masked within longer ones, but not where its characters belong to words', async () => {
  const book = bookOf([
    ['事项', '说明'],
    ['岚舟VGM', '（岚舟单据）'],
    ['岚舟舱单', '等岚舟放单后再放'],
    ['山岚舟车', '甲'],
  ]);
  const found = await detectExcelEntities(book, TYPES, async (text) => ({
    matches: ['岚舟VGM', '岚舟单据'].map((cell) => {
      const start = text.indexOf(cell);
      return { ...matchIn(text, '岚舟', 'org_name'), position: { start, end: start + 2 } };
    }),
  }));
  expect(found.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual([
    ...['A2 岚舟', 'B2 岚舟', 'A3 岚舟', 'B3 岚舟'],
  ]);
});

test('what was often read with nothing to mask in it is kept from the engine', async () => {
  const rows = Array.from({ length: 5000 }, (_, row) => ['仓储部', row % 2 ? '客户甲' : `第${row}项`]);
  const texts: string[] = [];
  const found = await detectExcelEntities(bookOf(rows), TYPES, async (text) => {
    texts.push(text);
    return { matches: [matchIn(text, '客户甲', 'org_name')] };
  });
  expect(texts.findIndex((text) => !text.includes('仓储部'))).toBe(20);
  expect(texts.every((text) => text.includes('客户甲'))).toBe(true);
  expect(found.length).toBeGreaterThan(0);
});

test('a stopped run resumes to the same findings, and a late name reaches the early rows', async () => {
  // No rule takes this for a name: it spreads only because the model is sure of it.
  const name = '买买提艾力江';
  const rows = Array.from({ length: 700 }, (_, row) => [`第${row}项`, `138${10_000_000 + row}`]);
  rows[0] = ['备注', '电话'];
  rows[1][0] = `转交${name}`;
  rows[300][0] = `证人${name}`;
  const book = bookOf(rows);
  const run = async (
    resumeProgress?: ExcelRecognitionProgress,
    stopAt?: number,
    types = TYPES,
    workspaceCorrections: WorkspaceCorrection[] = [],
  ) => {
    const controller = new AbortController();
    const texts: string[] = [];
    const caches: RecognitionTiming['cache'][] = [];
    let progress: ExcelRecognitionProgress | undefined;
    const recognize = async (text: string) => {
      if (texts.push(text) === stopAt) controller.abort();
      const sure = matchIn(text, name, 'name_cn', { ner: { type: 'name_cn', score: 0.99 } });
      return { matches: text.includes('证人') ? [sure] : [] };
    };
    const entities = await detectExcelEntities(
      book,
      types,
      recognize,
      controller.signal,
      { resumeProgress, workspaceCorrections, incrementalProgress: true },
      {
        onProgress(update) {
          progress = mergeRecognitionProgress(progress, update);
        },
        onTiming: ({ phase, cache }) => phase === 'chunk' && caches.push(cache),
      },
    ).catch((): TableEntity[] => []);
    return { texts, caches, progress, found: entities.map(({ cellRef, text }) => `${cellRef} ${text}`) };
  };

  const whole = await run();
  expect(whole.found).toHaveLength(701);
  expect(whole.found).toContain(`A2 ${name}`);
  expect(whole.texts.join()).not.toContain('13810');

  const { progress } = await run(undefined, 3);
  expect(progress).toMatchObject({ status: 'canceled', processedCells: 800 });
  const resumed = await run(progress);
  expect(resumed.caches).toEqual(['checkpoint', 'checkpoint', 'none', 'none']);
  expect(resumed.found).toEqual(whole.found);
  expect((await run(progress, undefined, ['phone'])).caches).not.toContain('checkpoint');

  const corrections = (kind: WorkspaceCorrection['kind']) => [
    { kind, pattern: '第5项', entityType: 'name_cn', matchMode: 'exact', enabled: true },
  ];
  const taught = await run(progress, undefined, TYPES, corrections('forceDetect'));
  expect(taught.caches).toEqual(resumed.caches);
  expect(taught.found).toContain('A6 第5项');
  const untaught = await run(taught.progress);
  expect(untaught.caches).toEqual(['none', 'checkpoint', 'checkpoint', 'checkpoint']);
  expect(untaught.found).toEqual(whole.found);
  const spared = await run(progress, undefined, TYPES, corrections('forceSkip'));
  expect(spared.caches).not.toContain('checkpoint');

  // As earlier versions have stored it
  const asRecords = structuredClone(progress!);
  const chunks = buildExcelRecognitionChunks(book);
  for (const chunk of asRecords.checkpoint!.chunks) {
    const findings = unpackFindings(chunks[chunk.index], chunk.matches as PackedMatches);
    chunk.matches = findings.map(({ type, original: text, position, confidence, meta }) => ({
      ...{ type, text, confidence, sureScore: meta?.ner?.score },
      ...position,
    }));
  }
  const continued = await run(asRecords);
  expect(continued.caches).toEqual(resumed.caches);
  expect(continued.found).toEqual(whole.found);
});

test.each([
  {
    name: 'in one of the equal cells of a row',
    rows: [['丹东苕禾厂老板', '丹东苕禾厂老板', '甲']],
    seen: ['苕禾厂'],
    found: ['A1 苕禾厂', 'B1 苕禾厂'],
  },
  {
    name: 'alone, and behind somebody',
    rows: [
      ['备注', '姓名'],
      ['三和', '甲'],
      ['乙', '林晓舟（三和）'],
      ['丙', '沈方舟（财务）'],
    ],
    seen: ['三和'],
    found: ['A2 三和', 'B3 三和'],
  },
  {
    name: 'in a cell that has slipped under another heading',
    rows: [
      ['项目名称', '日期'],
      ['山河苕禾', '3月'],
      ['甲', '山河苕禾'],
    ],
    seen: ['山河苕禾'],
    found: ['A2 山河苕禾', 'B3 山河苕禾'],
  },
  {
    name: 'and made several of the goods that begin like it',
    rows: [['品名', '单价'], ['岚苕'], ['岚苕青酿红卡'], ['岚苕禾曲'], ['岚苕陈酿'], ['不锈钢水槽']],
    seen: ['岚苕', '岚苕青酿', '岚苕禾曲'],
    found: ['A2 岚苕', 'A3 岚苕青酿', 'A4 岚苕禾曲', 'A5 岚苕'],
  },
])('a firm that the engine has seen $name', async ({ rows, seen, found }) => {
  const entities = await detectExcelEntities(bookOf(rows), TYPES, async (text) => ({
    matches: [
      ...seen.map((name) => matchIn(text, name, 'org_name')),
      ...['林晓舟', '沈方舟'].map((name) => matchIn(text, name, 'name_cn')),
    ].filter(({ position }) => position.start >= 0),
  }));
  const firms = entities.filter(({ type }) => type !== 'name_cn');
  expect(firms.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual(found);
});

test('the engine gets the next rows before the last ones are marked, and its failure takes nothing from these', async () => {
  const rows = Array.from({ length: 1600 }, (_, row) => [`转交客户${row}`]);
  let progress: ExcelRecognitionProgress | undefined;
  const markedAtCalls: (number | undefined)[] = [];
  const recognize = async (text: string) => {
    if (markedAtCalls.push(progress?.processedCells) === 4) throw new Error('The model has ended');
    return { matches: [matchIn(text, '客户', 'org_name')] };
  };
  const onProgress = (update: ExcelRecognitionProgress) => {
    progress = structuredClone(update);
  };
  const run = detectExcelEntities(bookOf(rows), TYPES, recognize, undefined, {}, { onProgress });
  await expect(run).rejects.toThrow('The model has ended');
  expect(markedAtCalls).toEqual([0, 0, 400, 800]);
  expect(progress).toMatchObject({ status: 'failed', processedCells: 1200 });
  expect(progress?.ranges.map(({ status }) => status)).toEqual([
    ...['complete', 'complete', 'complete', 'failed'],
  ]);
  expect(progress?.checkpoint?.chunks).toHaveLength(3);
});

test('a cell that calculates in every line names each sum a few times at most', () => {
  const lines = Array(200).fill('1200.50+300=1500.50').join('\n');
  const [chunk] = buildExcelRecognitionChunks(
    bookOf([
      ['金额', '说明'],
      ['5', lines],
    ]),
  );
  expect([...calculatedSumsIn(chunk)].length).toBeLessThanOrEqual(2 * 3 * 200);
});
