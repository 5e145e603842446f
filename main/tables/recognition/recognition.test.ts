/*
 * Hands small tables, written as rows of strings, to the recognition of workbooks and checks the
 * labels, columns and findings that come out. The first tests look at single stages: the field of
 * a heading, the text of a chunk, the structure of a sheet that arrives in blocks, and what
 * reconciliation keeps. Later ones run the whole detection with a function in place of the engine
 * that returns fixed matches, so that whatever else is found must come from the table or from
 * rules. Some of the last ones stop, resume or break a run and compare its progress.
 */
import { expect, test } from 'vitest';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { excelAddress, excelRange } from '#shared/tables/cell-address.ts';
import type { ExcelRecognitionProgress, PackedMatches } from '#shared/tables/recognition-progress.ts';
import { mergeRecognitionProgress } from '#shared/tables/recognition-updates.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import { emptySheet, type TableBook } from '#shared/tables/workbook.ts';
import type { RuleSetV1, WorkspaceCorrection } from '#shared/user-rules/rule-set.ts';
import { BlockStructure } from '../disk/block-structure.ts';
import { unpackFindings } from './checkpoint.ts';
import { detectExcelEntities, type RecognitionTiming } from './detect-table.ts';
import { classifyHeaderField } from './header-fields.ts';
import { buildExcelRecognitionChunks } from './recognition-chunks.ts';
import { reconcileChunkMatches } from './reconcile.ts';
import { analyzeExcelSheetStructure } from './sheet-structure.ts';

/**
 * What most runs look for. Sums, addresses, log-ins and identity numbers are not among them, so a
 * test that expects these adds their types. What a rule forces is found even if its type is not
 * listed.
 */
const TYPES = ['name_cn', 'org_name', 'phone', 'bank_card', 'uscc'];
/**
 * Eleven digits, so that one more digit in front of it, or a fraction behind it, makes another
 * number of it.
 */
const PHONE = '13812345678';

/**
 * Builds a book of one sheet, with rows and columns counted from 0: the first text of the first
 * row becomes A1. An empty list leaves its row without cells but still counts as a row, so it
 * stands for the blank between two tables, while an empty string makes a cell without text. Merges
 * are given as addresses, like A1:B1.
 */
function bookOf(rows: string[][], merges: string[] = []): TableBook {
  // All cells share this `css` and these `literals`, so a test that needs others must assign new
  // ones to its cell, and not change them in place.
  const plain = { type: 's', styleId: 0, hasCachedResult: true, css: {}, literals: [] };
  // `display` repeats the text, so a cell shows what it keeps unless a test changes that
  // afterwards.
  const cells = rows.flatMap((texts, row) =>
    texts.map((text, col) => ({ ...plain, ref: excelAddress(row, col), row, col, text, display: text })),
  );
  const sheet = { ...emptySheet('1', 'Sheet1', ''), cells, merges: merges.map(excelRange) };
  // Cells with an empty text are counted as well.
  return { sourceFingerprint: 'f', sheets: [sheet], warnings: [], cellCount: cells.length };
}

/**
 * A finding as the engine would report it, at the first place where the words stand. Where they
 * are absent the start is -1, so a caller whose text may lack them asks for them first or drops
 * negative starts afterwards. Words that stand in several cells are reported for the first one
 * alone, which lets a test see whether a finding spreads to the others.
 */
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

// undefined means that the heading tells no field. Words that resemble each other have to stay
// apart: 工资 is a sum but 工资卡 an account, and the fee of Service Fee is a word of its own while
// that of coffee is not. Of two things in one heading one wins: 开户行及账号 stands for the number, not
// for the bank. Brackets, blanks, colons, traditional characters or a second language must not
// hide the word.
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
  ['微信ID', '微信号'],
  ['食品经营许可证', '证照编号'],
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

// `labelled` has the lines with ： in the order of the text. A cell that is missing there got no
// label, either because it has no field or because its field is not spoken. A line like 姓名： alone
// is no label before an empty value but the cell of a form itself, which ends so. In 金额 | 1 | 2 |
// 无 the first word speaks for both numbers, though only 1 stands beside it, and not for 无, which
// is no number.
test.each([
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
    name: 'what somebody is or has paid with says nothing of the next column',
    rows: [
      ['日期', '支付方式', '渠道', '职务', '部门', '金额'],
      ['甲', '微信', '付款小程序', '员工', '管理部', '1'],
    ],
    labelled: ['金额：1'],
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
    name: 'a list may have a column for each person',
    rows: [
      ['使用人', '高山', '江河'],
      ['护照号', 'E12345678', 'E87654321'],
      ['部门', '财务', '销售'],
      ['月薪', '1', '2'],
    ],
    labelled: [
      '姓名：高山',
      '姓名：江河',
      '证件号码：E12345678',
      '证件号码：E87654321',
      '金额：1',
      '金额：2',
    ],
  },
  {
    name: 'but one that begins with 姓名 may be upright',
    rows: [
      ['姓名', '房租', '押金'],
      ['房东', '1', '2'],
      ['老王', '3', '4'],
      ['中介', '5', '6'],
    ],
    labelled: [
      ...['姓名：房东', '金额：1', '金额：2', '姓名：老王', '金额：3', '金额：4'],
      ...['姓名：中介', '金额：5', '金额：6'],
    ],
  },
  {
    name: 'a word over a whole list heads none of its columns',
    rows: [['员工'], ['员工编码', '员工姓名', '员工处室', '级别'], ['A1', '高山', '甲', '乙']],
    merges: ['A1:D1'],
    labelled: ['证照编号：A1', '姓名：高山'],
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
    name: 'the engine is told which number it reads',
    rows: [
      ['性质', '住院号', '专利申请号'],
      ['甲', '20310567', '202110234567.8'],
    ],
    labelled: ['住院号：20310567', '专利申请号：202110234567.8'],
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
  // These tables have far fewer than 400 cells, so the first chunk holds the whole sheet.
  const [{ text }] = buildExcelRecognitionChunks(bookOf(rows, merges));
  // The separator puts each value on a line of its own with its label before it. Its own line has
  // the sign ；, which is not the ： that is looked for, and so drops out.
  expect(text.split('\n').filter((line) => line.includes('：'))).toEqual(labelled);
});

// `sums` lists the columns, counted from 0, that are taken for money. In the first two cases the
// second column below a merged heading has no words of its own. 62.5, 320 and 45 come again under
// 总花费 and are prices, while 3, 12 and 45 beside 经手人 are pieces. In the other two a second row of
// words stands below the merged cells, and it must be read as headings and not as data.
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
  {
    name: 'few numbers below them do as well, and so do words that head columns',
    rows: ['学生,登记信息,,', ',班,老师,缴费', '甲,一班,林晓舟,', '乙,二班,周青禾,1500'],
    merges: ['B1:D1'],
    sums: [3],
  },
])('$name', ({ rows, merges, sums }) => {
  // A gap between commas becomes a cell without text, so 甲,一班,林晓舟, has four cells and keeps its
  // place under 缴费.
  const [sheet] = bookOf(
    rows.map((row) => row.split(',')),
    merges,
  ).sheets;
  // The last region is the one that holds the data, should the rows above it have been taken for
  // one of their own.
  const { fields } = analyzeExcelSheetStructure(sheet).at(-1) ?? { fields: {} };
  // The columns are keys of an object and therefore strings. Keys that are whole numbers come in
  // ascending order, so the result can be compared with the list as it stands.
  expect(Object.entries(fields).flatMap(([col, field]) => (field === '金额' ? [Number(col)] : []))).toEqual(
    sums,
  );
});

// 来源方 and 借支 are weak words, which may just as well be values further down. Here they head their
// columns, and below 来源方 each cell decides for itself whether it is somebody or a firm: 高山 gets 姓名
// and 美团 gets 机构名称.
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
])('$name', ({ rows, labelled }) => {
  const [{ text, spans }] = buildExcelRecognitionChunks(bookOf(rows));
  // Leaves out the headings themselves, which stand in row 1. Taking the number from the second
  // character on works for columns of one letter, such as the 2 of B2.
  const data = spans.filter(({ cellRef, field }) => Number(cellRef.slice(1)) > 1 && field);
  // From `contextStart` the label is included, so the line for 5.5 reads 金额：5.5. From `start` it
  // would be the value alone.
  const lines = data.map(({ contextStart, end }) => text.slice(contextStart, end));
  expect(lines.filter((line) => line.includes('：'))).toEqual(labelled);
});

// A sheet that is read in blocks must give the same table as one that is read at once. Tom and Ann
// look no more like the 高山 above them than like headings, so only the first block can tell what
// their column holds.
test('a header speaks for the next block too, whatever the names there look like', () => {
  const structure = new BlockStructure('1', []);
  const { cells } = bookOf([
    ['姓名', '1'],
    ['高山', '8'],
    ['Tom', '8'],
    ['Ann', '8'],
  ]).sheets[0];
  // Each row has two cells, so four cells are the heading and the row of 高山. The second block
  // begins with Tom and has no heading of its own.
  structure.add(cells.slice(0, 4));
  structure.add(cells.slice(4));
  // An array is matched in its full length, so a second region for the later block would fail
  // here.
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 3 }, headerRows: [0], fields: { 0: '姓名' } },
  ]);
});

// Both cuts go through a merged cell: the first block ends in row 1 while 甲 runs down to row 3,
// and the second ends in row 4 while 乙 runs down to row 5. The rows below the cuts begin with a
// blank, and must still belong to the table with the heading of row 0.
test('merged cells that run over the end of a block keep its header for the next one', () => {
  const filled = ['类别,用途,金额', '甲,茶,500', ',伞,600', ',书,700', '乙,笔,800', ',纸,900'];
  const rows = filled.map((row) => row.split(','));
  const merges = ['A2:A4', 'A5:A6'];
  // The merges are known from the start, before any cells are, so a block can tell that a merged
  // cell goes on below its end.
  const structure = new BlockStructure('1', bookOf(rows, merges).sheets[0].merges);
  const { cells } = bookOf(rows).sheets[0];
  // The rows of each block from the first to the last. [5] has no second number, so it is row 5
  // alone.
  for (const of of [[0, 1], [2, 4], [5]])
    structure.add(cells.filter(({ row }) => of[0] <= row && row <= (of[1] ?? of[0])));
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 5 }, headerRows: [0], fields: { 2: '金额' } },
  ]);
});

// 姓名 is two rows tall, and 工资 lies over 税前 and 税后. With one row to a block, neither the first nor
// the second block has the whole heading, and data comes only in the third.
test('a header that the end of a block divides heads the blocks below with both its rows', () => {
  const rows = ['姓名,工资,', ',税前,税后', '高山,1,2', '江河,3,4'].map((row) => row.split(','));
  const structure = new BlockStructure('1', bookOf(rows, ['A1:A2', 'B1:C1']).sheets[0].merges);
  const { cells } = bookOf(rows).sheets[0];
  for (const of of [0, 1, 2, 3]) structure.add(cells.filter(({ row }) => row === of));
  // Looks up the region that a row belongs to as the last one that begins at or above it, so it
  // does not matter into how many regions the blocks were divided. Column 2 gets 金额 although the
  // word 工资 stands in column 1: the merged cell carries it over.
  for (const row of [2, 3])
    expect(structure.regions.findLast(({ range }) => range.r1 <= row)?.fields).toMatchObject({
      0: '姓名',
      1: '金额',
      2: '金额',
    });
});

// Rows 0 to 3 make the first block. Its last row, 客户 and 地址, has nothing below it yet, and could
// pass for a single row of data until the second block arrives.
test('a header that is all a block holds of its table heads the next one', () => {
  const structure = new BlockStructure('1', []);
  const rows = ['品名,数量', '灯,1', '', '客户,地址', '高山,长安路5号', '江河,长安路6号'];
  // An empty string would split into one cell without text. The empty list makes a row without
  // cells instead.
  const { cells } = bookOf(rows.map((row) => (row ? row.split(',') : []))).sheets[0];
  for (const [from, to] of [
    [0, 3],
    [4, 5],
  ])
    structure.add(cells.filter(({ row }) => from <= row && row <= to));
  // The last table starts at row 3, in the first block, and ends at row 5, in the second: the
  // heading was not left behind as a table of its own.
  expect(structure.regions.at(-1)).toMatchObject({ range: { r1: 3, r2: 5 }, fields: { 1: '联系地址' } });
});

// Row 2 is empty, and the second block begins below it with 江河, far from the heading. The third
// block then continues what the second began.
test('a table goes on below an empty row, also where a block begins', () => {
  const structure = new BlockStructure('1', []);
  const { cells } = bookOf([
    ['姓名', '部门', '工资'],
    ['高山', '甲', '1'],
    [],
    ['江河', '', '2'],
    ['方山', '', '3'],
  ]).sheets[0];
  // Cells are picked by their rows, and row 2 has none, so it does not appear in any block.
  for (const rows of [[0, 1], [3], [4]]) structure.add(cells.filter(({ row }) => rows.includes(row)));
  const fields = { 0: '姓名', 2: '金额' };
  // The empty row parts the table into two regions, 0 to 1 and 3 to 4. Both need the same fields,
  // since the second has no heading from which it could get them.
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 1 }, fields },
    { range: { r1: 3, r2: 4 }, fields },
  ]);
});

// Of ten rows in a block five are filled, and neither 同上 nor 面议 says what its column holds.
// Without the heading the second block would have nothing to go by.
test('the header of a list with an empty row below each other one reaches all its blocks', () => {
  const structure = new BlockStructure('1', []);
  const filled = ['姓名,班次,工资', ...Array.from({ length: 9 }, () => '同上,甲,面议')];
  // Each filled row is followed by one with a single blank cell, which puts the heading in row 0
  // and the data in rows 2, 4 and so on up to 18.
  const { cells } = bookOf(filled.flatMap((row) => [row.split(','), ['']])).sheets[0];
  for (const from of [0, 10]) structure.add(cells.filter(({ row }) => from <= row && row < from + 10));
  const fields = { 0: '姓名', 2: '金额' };
  // The regions end with their last filled rows, 8 and 18, and not with the ends of the blocks, 9
  // and 19.
  expect(structure.regions).toMatchObject([
    { range: { r1: 0, r2: 8 }, fields },
    { range: { r1: 10, r2: 18 }, fields },
  ]);
});

// 张经理 stands in row 40 among cells that all read 高山, so it differs from its neighbours as a
// heading would.
test('a name far down a list without a header is no header, wherever a block begins', () => {
  const structure = new BlockStructure('1', []);
  const rows = Array.from({ length: 60 }, (_, row) => [row === 40 ? '张经理' : '高山', '8']);
  const { cells } = bookOf(rows).sheets[0];
  // 78 cells are 39 rows, so the second block starts with row 39 and has 张经理 as its second row,
  // near enough to its top to be mistaken. The result must be one region of 60 rows with no
  // heading.
  structure.add(cells.slice(0, 78));
  structure.add(cells.slice(78));
  expect(structure.regions).toMatchObject([{ range: { r1: 0, r2: 59 }, headerRows: [] }]);
});

// The last value tells whether the finding of the engine is kept. What touches the digits decides:
// one more digit in front, a fraction like .55 or a 元 behind makes another number of them, while
// +86, letters, a comma or the 1. of a numbered list do not. A fraction of .0 is no objection
// under 备注, but .00 under 金额 is. Under 证照编号 the bare number is dropped, and one that brings its
// own 电话： stays.
test.each([
  ['电话', PHONE, true],
  ['金额', PHONE, true],
  ['金额', `${PHONE}.00`, false],
  ['金额', PHONE, true, { source: 'workspace_correction_force_detect' }],
  ['证照编号', PHONE, false],
  ['证照编号', `电话：${PHONE}`, true],
  ['备注', `+86${PHONE}`, true],
  ['备注', `加V${PHONE}Email`, true],
  ['备注', `1${PHONE}`, false],
  ['备注', `${PHONE}元`, false],
  ['备注', `${PHONE}.55`, false],
  ['备注', `${PHONE}.0`, true],
  ['备注', `1.${PHONE} 2.13912345678`, true],
  ['电话', `${PHONE},13912345678`, true],
])('a phone number under %s in "%s" stays: %s', (header, value, stays, meta: object = {}) => {
  // The finding is placed in the text of the chunk, which has the headings and possibly a label
  // before the value, and not in the value itself.
  const [chunk] = buildExcelRecognitionChunks(
    bookOf([
      ['单位', header],
      ['甲', value],
    ]),
  );
  // Calls reconciliation alone, without the rest of detection, so no column can add a finding and
  // the count is 0 or 1.
  const found = reconcileChunkMatches(chunk, [matchIn(chunk.text, PHONE, 'phone', meta)], new Set(TYPES));
  expect(found).toHaveLength(stays ? 1 : 0);
});

// `kept` is what must be left of the finding, and `seen` what the engine has reported, if that was
// something else. Findings change in both directions: 张大 grows to 张大标 and 欧阳 to 欧阳明, because the
// cell goes on with the name, but in 王建男 the last character is not added. In 0.6222021234567890123
// the digits behind the point are dropped under any of the two headings.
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
  // Where nothing may be kept, `seen` is undefined as well, since it falls back on `kept`. The
  // words for the engine are then taken from the value: 建设银行, or the first run of at least eleven
  // digits, which for 0.6222021234567890123 is the part behind the point.
  const text = seen ?? /建设银行|\d{11,}/.exec(value)?.[0] ?? '';
  const found = reconcileChunkMatches(
    chunk,
    [matchIn(chunk.text, text, type)],
    new Set([...TYPES, 'id_card']),
  );
  // Compares the words, so a finding that was cut or widened wrongly fails here although it is
  // still there.
  expect(found.map(({ original }) => original)).toEqual(kept ? [kept] : []);
});

// Both names are Latin words behind a Chinese one, and the engine reports both. Name stands in the
// heading and repeats 姓名, while Lily stands below it and is somebody.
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

// The long string looks like an identity number, yet it is the key by which the formula finds its
// picture.
test('the formula that shows a picture in its cell is not read: a mark would destroy it', () => {
  const formula = '_xlfn.DISPIMG("ID_6222021102012345678A",1)';
  const book = bookOf([['张三', formula]]);
  // The text of the cell is the formula, too, so the string could get in twice: with the value and
  // as a literal. The new array of literals replaces the one that all cells share.
  Object.assign(book.sheets[0].cells[1], { formula, literals: [{ text: 'ID_6222021102012345678A' }] });
  expect(buildExcelRecognitionChunks(book).map(({ text }) => text.trim())).toEqual(['张三']);
});

// The engine returns nothing, so both findings come from rules. A1 needs no heading, and in B1 the
// words before the number serve as its label.
test('a credit code and a labelled account are found without the engine', async () => {
  const book = bookOf([['91350100M000100Y43', '工资卡：6222021234567890128；其他']]);
  const found = await detectExcelEntities(book, TYPES, async () => ({ matches: [] }));
  // Places count within the cell: 工资卡： takes the first 4 characters, and 19 digits from there end
  // at 23. What follows, ；其他, is left out.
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
  ['身份证号', '4.403041990030712e+17', 'id_card'],
  ['身份证号', '440,304,199,003,071,234', 'id_card'],
  ['数量', '1.5E+12', undefined],
  ['QQ', '8.6971432E7', 'wechat_id'],
  ['报修电话', '8.6712345E7', 'phone'],
  ['直拨', '86712345', 'phone'],
  ['联系方式', '办：86712345', 'phone', '86712345'],
  ['A/C No.', '40102233445', 'bank_card'],
  ['备注', '13812345678/86712345-801', 'phone', '86712345-801'],
  ['备注', '13812345678 转来2500000 2500000', undefined],
  ['备注', '钱（副部长）', 'name_cn', '钱'],
  ['备注', '钱（现金）', undefined],
  ['人民币', '500', 'contract_amount'],
  ['报修电话', '86712345.0', 'phone', '86712345'],
  ['证照编号', '440301103821957.0', 'cert_no', '440301103821957'],
  ['违约金', '500.0', 'contract_amount'],
  ['备注', 'NORDHAVEN\\p01234', 'wechat_id'],
  ['备注', 'DATA\\list.csv', undefined],
  ['姓名', 'b2-Gao, Pearl', 'name_cn'],
  ['身份证号', '321****8765432****', 'id_card'],
  ['银行卡号', '623****45678901****', 'bank_card'],
  ['银行卡号', '*******************', undefined],
])('under %s, the table alone decides on %s', async (header, value, type, text = value) => {
  // The first column only makes a table of it. 甲 under 当事人 must not be found, or the result would
  // have one entry too many.
  const book = bookOf([
    ['当事人', header],
    ['甲', value],
  ]);
  // All types are asked for in every case, so a value that is taken for the wrong one shows up
  // instead of being left out.
  const found = await detectExcelEntities(
    book,
    [...TYPES, 'id_card', 'wechat_id', 'address', 'contract_amount', 'securities_account', 'cert_no'],
    async () => ({
      matches: [],
    }),
  );
  // The length of the list counts, too: there has to be exactly one finding, or none where no type
  // is given.
  expect(found).toMatchObject(type ? [{ text, type }] : []);
});

// 0.0 is a number under a heading for sums, and the engine itself reports it. 318.4 beside it
// shows that the column is otherwise treated as money.
test('a cell of 0.0 tells of no sum, whatever the engine makes of it', async () => {
  const book = bookOf([
    ['当事人', '佣金'],
    ['甲', '0.0'],
    ['乙', '318.4'],
  ]);
  // Asks first whether the text has the number, because the detection decides what it hands over,
  // and an absent one would be placed at -1.
  const found = await detectExcelEntities(book, ['contract_amount'], async (text) => ({
    matches: ['0.0', '318.4']
      .filter((original) => text.includes(original))
      .map((original) => matchIn(text, original, 'contract_amount')),
  }));
  expect(found.map(({ text }) => text)).toEqual(['318.4']);
});

/**
 * What the engine knows in the next test. A cell that is found without standing here was judged by
 * the others of its column.
 */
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

// `covered` lists the cells that must be found although the engine does not see them. The heading
// and the word both matter: 宁波 is covered where five of six cells under 去向 are people, but 盘点 in
// the same place is not, and under 备注 two names prove nothing for 已付款. Words that fill a gap, such
// as 合计, 暂无 and 同上, stay out. One name has a character of private use, which belongs to no script,
// and is covered all the same.
test.each([
  ['客户', ['王建国', '李秀英', '青禾贸易有限公司', '麦记', 'Smith', '合计', '暂无'], ['麦记', 'Smith']],
  ['姓名', ['王建国', '李秀英', '张\ue863波'], ['张\ue863波']],
  ['发货地点', ['苕溪西路218号', '鸣凰路77号', '粮站后面二楼', '同上'], ['粮站后面二楼']],
  ['去向', ['王建国', '李秀英', '张晓明', '陈志强', '赵文博', '宁波'], ['宁波']],
  ['去向', ['王建国', '李秀英', '张晓明', '陈志强', '赵文博', '盘点'], []],
  ['备注', ['王建国', '李秀英', '已付款'], []],
])('under %s, cells of %j are covered because most others are found', async (header, values, covered) => {
  // 序号, 日期 and their fillers give each list three columns, so that its heading is recognised as
  // the first row of a table.
  const book = bookOf([['序号', '日期', header], ...values.map((value) => ['甲', '乙', value])]);
  // The type follows from the ending: 号 for an address, 公司 for a firm, and a person otherwise.
  const recognize = async (text: string) => ({
    matches: LISTED.filter((listed) => text.includes(listed)).map((listed) =>
      matchIn(text, listed, /号$/.test(listed) ? 'address' : /公司$/.test(listed) ? 'org_name' : 'name_cn'),
    ),
  });
  const found = await detectExcelEntities(book, [...TYPES, 'address'], recognize);
  // Takes away what the engine has reported, so that only the cells remain that the column has
  // added.
  expect(found.map(({ text }) => text).filter((text) => !LISTED.includes(text))).toEqual(covered);
});

// 往来 and 麦记 both differ from the five firms between them. The one at the bottom is covered as
// another firm, while the one at the top may be the name of the column and stays.
test('in a list without headings the other cells of a column tell, but its top may be a heading', async () => {
  const firms = ['青禾', '云帆', '鸣凰', '苕溪', '宁远'].map((name) => `${name}贸易有限公司`);
  // Each name gets 甲 beside it, also the first, so nothing in the second column marks the top row
  // as a heading.
  const found = await detectExcelEntities(
    bookOf(['往来', ...firms, '麦记'].map((name) => [name, '甲'])),
    TYPES,
    async (text) => ({ matches: firms.map((firm) => matchIn(text, firm, 'org_name')) }),
  );
  expect(found.map(({ text }) => text)).toEqual([...firms, '麦记']);
});

/**
 * The people whom the engine sees in the next test. They are filtered from the result, so `found`
 * has what the table adds to them.
 */
const PEOPLE = ['王建国', '李秀英', '张晓明', '陈志强', '赵文博', '孙立新', '郑黎娜'];

// In the first case 301 plus half of 0, 1 and 2, rounded down, gives 301, 301 and 302, so two
// people share 301. The second number is 4021, 4028 and so on, a new one in each row, so everybody
// has two of them. Neither can be the number of a person. In the last case 黄 and 白 might be
// surnames as well, but they share their column with 红 and must not be found.
test.each([
  {
    name: 'what several people share, or one has several of, is nobody’s',
    rows: [
      ['考勤号', '登记号', '姓名'],
      ...[0, 1, 2, 1, 0, 2].map((who, row) => [`${301 + (who >> 1)}`, `${4021 + 7 * row}`, PEOPLE[who]]),
    ],
    found: [],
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
])('$name', async ({ rows, found }) => {
  // cert_no is added so that the numbers of the first case could be found at all: without it their
  // absence would prove nothing.
  const entities = await detectExcelEntities(bookOf(rows), [...TYPES, 'cert_no'], async (text) => ({
    matches: PEOPLE.filter((person) => text.includes(person)).map((person) =>
      matchIn(text, person, 'name_cn'),
    ),
  }));
  expect(entities.map(({ text }) => text).filter((text) => !PEOPLE.includes(text))).toEqual(found);
});

// 65 and 18.5 pass for prices, and 3 follows them. 0 and 5% stand in the same column but stay out,
// and so does the 3 under 数量, which differs from the covered one by its heading alone.
test('a small number is a sum where most others of its column are', async () => {
  const rows = ['65', '18.5', '3', '0', '5%'].map((price) => ['甲', price, '3']);
  const found = await detectExcelEntities(
    bookOf([['名称', '单价', '数量'], ...rows]),
    ['contract_amount'],
    async () => ({ matches: [] }),
  );
  // Row 1 has the headings, so the five prices are B2 to B6, and the last two are missing here.
  expect(found.map(({ cellRef }) => cellRef)).toEqual(['B2', 'B3', 'B4']);
});

// Both values are general words for a kind of place and lead to nobody. `masked` collects whatever
// is listed after the value, and is empty in these cases.
test.each([
  ['项目名称', '老旧小区'],
  ['渠道', '大型超市'],
])('under %s, of %s is masked: %s', async (header, value, ...masked) => {
  // The two columns before it make a table with a heading, so that the value is judged by 项目名称 or
  // 渠道 and not as a loose cell.
  const book = bookOf([
    ['序号', '日期', header],
    ['甲', '乙', value],
  ]);
  const found = await detectExcelEntities(book, [...TYPES, 'address'], async () => ({ matches: [] }));
  expect(found.map(({ text }) => text)).toEqual(masked);
});

// The engine takes the whole cell for the given type, and heading and word decide together whether
// that is believed. 全职 is dropped under 员工类型, which expects such words, but stays under 备注, which
// says nothing. A real name stays even under 部门, where none is expected.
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
  ['公司', '贝叶斯', 'org_name', true],
  ['公司', '槽钢', 'org_name', true],
  ['联系人', '张伟下单', 'name_cn', true],
])('under %s, %s as %s stays: %s', async (header, value, type, stays) => {
  const book = bookOf([
    ['序号', '日期', header],
    ['甲', '乙', value],
  ]);
  // The finding covers the cell from end to end, so it is either kept whole or dropped, never
  // shortened.
  const found = await detectExcelEntities(book, TYPES, async (text) => ({
    matches: [matchIn(text, value, type)],
  }));
  expect(found.map(({ text }) => text)).toEqual(stays ? [value] : []);
});

// 持股数量 is a count beside a name, which is how goods are listed, but what is counted are shares,
// and 名称 then stands for their holder.
test.each([
  {
    name: 'who holds shares is no goods, though the shares are counted',
    rows: [
      ['名称', '持股数量', '持股比例'],
      ['云舟创业', '3', '甲'],
    ],
    seen: ['云舟创业'],
    found: ['A2 云舟创业'],
  },
])('$name', async ({ rows, seen, found }) => {
  // Reports each place where a name stands, unlike `matchIn`, whose position is replaced here by
  // that of the match. More than three characters make it a firm, so 云舟创业 is one. `ner.supported`
  // goes along in `meta`, as a sign from the name model would.
  const recognize = async (text: string) => ({
    matches: seen.flatMap((name) =>
      [...text.matchAll(new RegExp(name, 'g'))].map(({ index }) => ({
        ...matchIn(text, name, name.length > 3 ? 'org_name' : 'name_cn', { ner: { supported: true } }),
        position: { start: index, end: index + name.length },
      })),
    ),
  });
  const entities = await detectExcelEntities(bookOf(rows), TYPES, recognize);
  // The cell stands before the text, so a finding in the wrong cell fails as well as a wrong text.
  expect(entities.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual(found);
});

// `seen` gives the words that the engine reports, with their types, and without it the engine sees
// nothing. `found` lists the result as cell and text, and a cell that is missing there must stay
// readable. An empty row parts tables that share a case since one is the opposite of the other:
// 312 + 298 = 610 adds up just as 412 + 398 = 810 does, so only 全校合计 and 费用合计 tell pupils from
// money. Several cases with one table hold such opposites in neighbouring columns.
test.each([
  {
    name: 'all pupils of a school are no sum, but all costs are',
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
    name: 'sums of a large firm have as many digits as an account',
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
    name: 'below people stands what they were paid if the title says so',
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
    name: 'the marks of an import form hide nothing of what its headings say',
    rows: [
      ['*登录名', '【密码】', '3.应发', '传真[必填]', '微信号_wx_no', '月租金（元）*', '客户_id'],
      ['qinghe01', 'Qh@2031xyz', '8500', '86712345', 'qinghe_wx', '96', '甲'],
    ],
    found: ['A2 qinghe01', 'B2 Qh@2031xyz', 'C2 8500', 'D2 86712345', 'E2 qinghe_wx', 'F2 96'],
  },
  {
    name: 'a log-in stands anywhere beside its password, above it, or under 管理员',
    rows: [
      ['密码', '地区', '账号', '管理员'],
      ['Qh@2031xyz', '甲', 'qinghe01', '18801'],
      [],
      ['账号', 'qinghe02'],
      ['地区', '乙'],
      ['密码', 'Qh@2032xyz'],
    ],
    found: ['A2 Qh@2031xyz', 'C2 qinghe01', 'D2 18801', 'B4 qinghe02', 'B6 Qh@2032xyz'],
  },
  {
    name: 'sums stand under what is due or was paid, up to a day or for how long',
    rows: [
      ['Item', 'Amount Due', 'Total Paid', '总消费20231105', '1年以内', 'Gross (KG)'],
      ['甲', '1347', '1147', '952', '1200', '1200'],
      ['乙', '952', '900', '788', '960', '980'],
    ],
    found: [...['B2 1347', 'C2 1147', 'D2 952', 'E2 1200'], ...['B3 952', 'C3 900', 'D3 788', 'E3 960']],
  },
  {
    name: '车位 may be counted as well as named',
    rows: [
      ['序号', '车牌', '车位', '类型'],
      ['1', '', 'B1-017', '甲'],
      ['2', '', '156', '乙'],
      [],
      ['序号', '户数', '车位', '类型'],
      ['1', '1200', '1500', '甲'],
      ['2', '800', '620', '乙'],
    ],
    found: ['C2 B1-017', 'C3 156'],
  },
  {
    name: 'the word for a total heads sums',
    rows: [
      ['事项', '合计'],
      ['船票', '673'],
      ['住宿', '271'],
      ['门票', '131'],
    ],
    found: ['B2 673', 'B3 271', 'B4 131'],
  },
  {
    name: 'pieces are no sums, however many, and short numbers are those of people under such a heading alone',
    rows: [
      ['工牌号', '手机台数', '批次'],
      ['8311', '1200', '8312'],
      ['M0012', '4500', 'M0013'],
      ['5695', '3000', '5696'],
    ],
    found: ['A2 8311', 'A3 M0012', 'A4 5695'],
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
    name: 'days off, goods in store and winners are counted, though their columns have totals',
    rows: [
      ['员工', '出勤', '事假', '病假', '合计'],
      ['甲', '20', '11', '12', '43'],
      ['乙', '19', '12', '13', '44'],
      [],
      ['品名', '期初', '入库', '出库', '结存'],
      ['胶水', '1200', '500', '800', '900'],
      ['纸张', '300', '100', '150', '250'],
      [],
      ['班级', '一等奖', '二等奖', '三等奖', '是否付款'],
      ['甲', '12', '30', '65', '1'],
      ['乙', '10', '31', '64', '2'],
    ],
    found: [],
  },
  {
    name: 'what was spent on each day has a total of sums',
    rows: [
      ['日期', '早餐', '午餐', '晚餐', '合计'],
      ['甲', '6', '18.2', '25', '49.2'],
      ['乙', '5.5', '22', '31.8', '59.3'],
    ],
    found: ['B2 6', 'C2 18.2', 'D2 25', 'E2 49.2', 'B3 5.5', 'C3 22', 'D3 31.8', 'E3 59.3'],
  },
  {
    name: 'the unit above a table makes sums of what stands below periods',
    rows: [['单位：万元'], ['片区', '一季度', '上半年'], ['甲', '125', '231'], ['乙', '98', '187']],
    found: ['B3 125', 'C3 231', 'B4 98', 'C4 187'],
  },
  {
    name: 'the unit of each row tells sums from shares and visitors',
    rows: [
      ['指标', '单位', '本季', '上季'],
      ['营业收入', '万元', '3862.4', '3517.9'],
      ['出租率', '%', '82.5', '79.1'],
      ['客流', '人次', '35210', '33120'],
    ],
    found: ['C2 3862.4', 'D2 3517.9'],
  },
  {
    name: 'what a row is called tells of costs, below people and without any heading',
    rows: [
      ['项目', '王建国', '李娜'],
      ['房租', '1200', '1300'],
      ['打车', '35', '42'],
      [],
      ['营业收入', '3200.5'],
      ['税金及附加', '31'],
      ['职工人数', '35'],
    ],
    seen: { 王建国: 'name_cn', 李娜: 'name_cn' },
    found: ['B1 王建国', 'C1 李娜', 'B2 1200', 'C2 1300', 'B3 35', 'C3 42', 'B5 3200.5', 'B6 31'],
  },
  {
    name: 'a telephone in the letterhead above a list of goods is one, though a column is empty before it',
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
    name: 'barcodes tell nobody, but the number of whoever has entered a row does, as does a mail address for an account',
    rows: [
      ['条形码', '最后操作人', '系统账号', '系统密码'],
      ['6901234567892', '0057', 'linyi@yunzhou.example', '246810'],
      ['4006381333931', '0058', 'wangxm', 'Xy123456'],
    ],
    found: [
      ...['B2 0057', 'C2 linyi@yunzhou.example', 'D2 246810'],
      ...['B3 0058', 'C3 wangxm', 'D3 Xy123456'],
    ],
  },
  {
    name: 'the parts of a name have columns of their own',
    rows: [
      ['姓氏', '名字', '姓名', '性别'],
      ['王', '骏', '王骏', '男'],
      ['寺泽', '明', '寺泽明', '男'],
    ],
    seen: { 王骏: 'name_cn', 寺泽明: 'name_cn' },
    found: ['A2 王', 'B2 骏', 'C2 王骏', 'A3 寺泽', 'B3 明', 'C3 寺泽明'],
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
    name: 'the number of a firm in Taiwan is masked, and the code of goods is none',
    rows: [
      ['營利事業統一編號', '税号'],
      ['30285174', '39241000'],
    ],
    found: ['A2 30285174'],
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
    name: 'below 甲方 and 乙方 the words in front of the rows say what stands there',
    rows: [
      ['项目', '甲方', '乙方'],
      ['电话', '86712345', '4672-6586'],
      ['账号', '40102233445566', '50102233445566'],
      ['合同金额', '615900', '707100'],
      ['份数', '40', '60'],
      ['收费标准', '8000', '9000'],
    ],
    found: [
      ...['B2 86712345', 'C2 4672-6586', 'B3 40102233445566', 'C3 50102233445566'],
      ...['B4 615900', 'C4 707100', 'B6 8000', 'C6 9000'],
    ],
  },
  {
    name: 'the number of a contract is no sum, and shows the others to be some',
    rows: [
      ['项目', '甲方', '乙方'],
      ['注册资本', '5000000', '3000000'],
      ['合同编号', '20230102', '20230103'],
      ['已付款', '60000', '45000'],
    ],
    found: ['B2 5000000', 'C2 3000000', 'B4 60000', 'C4 45000'],
  },
  {
    name: 'creditors and shops may be called as a label ends: beside them each column holds one kind',
    rows: [
      ['债权人', '债权金额'],
      ['星河贷款', '430'],
      ['澄陌一号', '260'],
      [],
      ['客户', '联系人'],
      ['海州贷款', '林晓舟'],
      ['城东酒店', '高云'],
      [],
      ['门店（万元）', '2023年'],
      ['城南店', '168.5'],
      ['城北店', '99.6'],
      ['合计', '268.1'],
    ],
    seen: { 星河贷款: 'org_name', 海州贷款: 'org_name' },
    found: [
      ...['A2 星河贷款', 'B2 430', 'A3 澄陌一号', 'B3 260'],
      ...['A6 海州贷款', 'B6 林晓舟', 'A7 城东酒店', 'B7 高云'],
      ...['B10 168.5', 'B11 99.6', 'B12 268.1'],
    ],
  },
  {
    name: 'English headings may look like names, but their values stand below them',
    rows: [
      ['Name', 'Job Title', 'Amount', 'Due Date'],
      ['Li', 'Manager', '45', '2031-03-01'],
      ['Wang', 'Driver', '32', '2031-03-02'],
    ],
    found: ['A2 Li', 'C2 45', 'A3 Wang', 'C3 32'],
  },
  {
    name: 'what came by telephone is no telephone number, but one at the foot of a list is',
    rows: [
      ['来源', '数量', '金额'],
      ['电话', '2800000', '1250'],
      ['网站', '3900000', '1360'],
      ['介绍', '4500000', '1480'],
      ['电话', '86712345'],
    ],
    found: ['C2 1250', 'C3 1360', 'C4 1480', 'B5 86712345'],
  },
  {
    name: 'a row of labels with their values above a list heads none of its columns',
    rows: [
      ['施工方', '青禾', '合同价', '500000'],
      ['期数', '小时', '费率', '状态'],
      ['1', '5', '1800', '已付'],
      ['2', '7', '1800', '未付'],
    ],
    found: ['D1 500000', 'C3 1800', 'C4 1800'],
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
    name: 'a word in each row is no name, and a name in each row is one',
    rows: [['条件', '跟单'], ...Array.from({ length: 12 }, () => ['常温', '郑重明'])],
    seen: { 常温: 'name_cn', 郑重明: 'name_cn' },
    found: Array.from({ length: 12 }, (_, row) => `B${row + 2} 郑重明`),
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
    name: 'the supplier in brackets behind its goods is masked, though it is a word elsewhere',
    rows: [
      ['商品', '供应商'],
      ['橙汁（家家）', '家家'],
    ],
    seen: { 家家: 'org_name' },
    found: ['A2 家家', 'B2 家家'],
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
      ['开关', '15.8', '17.4', '6'],
      ['插座', '22.7', '24.4', '4'],
      ['总价', '185.6', '202', ''],
    ],
    found: [
      ...['B3 6770', 'C3 1000', 'D3 4000', 'E3 400'],
      ...['B4 6890', 'C4 1000', 'B5 7040', 'C5 1000'],
      ...['B8 15.8', 'C8 17.4', 'B9 22.7', 'C9 24.4', 'B10 185.6', 'C10 202'],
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
    name: 'but under the heading of their numbers the cards of members are theirs, whatever their last digit fits',
    rows: [
      ['会员卡号', '规格'],
      ...['2900123456013', '2900123456020', '2900123456037', '2900123456044'].map((card) => [card, '甲']),
    ],
    seen: { '2900123456013': 'cert_no', '2900123456020': 'cert_no' },
    found: ['A2 2900123456013', 'A3 2900123456020', 'A4 2900123456037', 'A5 2900123456044'],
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
    name: 'what is left beside weights is a sum, however small',
    rows: [['构件', '单重', '总重', '结余'], ...['80', '95', '90'].map((left) => ['钢梁', '10', '50', left])],
    found: ['D2 80', 'D3 95', 'D4 90'],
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
    name: 'and so it may where a table names its salesmen or drivers, or tells where somebody of that name has been',
    rows: [
      ['业务员姓名', '去向', '发货明细', '件数'],
      ['郑敏', '吴忠市内打车', '高峰 青柚2箱', '2'],
    ],
    seen: { 郑敏: 'name_cn', 吴忠: 'name_cn', 高峰: 'name_cn' },
    found: ['A2 郑敏', 'B2 吴忠', 'C2 高峰'],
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
    name: 'surname and given name have a column each, but 名字 alone may head goods',
    rows: [
      ['姓', '名', '部门'],
      ['顾', '晓雯', '财务'],
      ['陆', '磊', '市场'],
      [],
      ['名字', '规格'],
      ['苹果', '甲'],
      ['晨光', '乙'],
    ],
    found: ['A2 顾', 'B2 晓雯', 'A3 陆', 'B3 磊'],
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
    name: 'the columns of a form say nothing of its cells, and a label with its value behind it is nobody',
    rows: [
      ['施工单位', '青州屹桦建设有限公司', '监理单位', '海州云帆监理有限公司'],
      ['签约代表', '王建国', '监理工程师', '李秀英'],
      ['坍落度', '180', '方量', '20'],
      ['外加剂', '早强', '抗渗', '防冻'],
    ],
    seen: { '机构名称：早强': 'org_name', 方量: 'name_cn', 王建国: 'name_cn' },
    found: ['B2 王建国'],
  },
])('$name', async ({ rows, seen = {}, found }) => {
  // Wide enough for what the cases expect and for what they must not find: a sum that is wrongly
  // seen in a count would show up, since contract_amount is among them. The type of a finding is
  // not compared below, only its cell and its text.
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
  // The order counts, and two findings in one cell are two entries, as B2 mzheng and B2 郑敏. For
  // the case with 600000 blanks in a cell the list is empty, and what it guards is time: a pattern
  // that tried each blank as a new beginning would run into the limit of the test runner.
  expect(entities.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual(found);
});

// Five sheets in one book. None has a heading right above its sums except the second, so the
// others need something else: equal numbers in another sheet, the name of the sheet, or the format
// of the cell.
test('a list without headings holds sums if its title, their format or another sheet says so', async () => {
  // Used twice: without a heading in the first sheet and below 总金额 in the second, from which the
  // first one can learn what its numbers are.
  const sums = ['5120', '31847.6', '18226.35', '11470.5', '7315.5', '4918.2'];
  const titled = bookOf([
    ['帐篷', '57'],
    ['睡垫', '83.6'],
    ['炭火', '140'],
  ]).sheets[0];
  // Has headings, but two empty rows keep them apart from the numbers, so 备注 does not speak for
  // these.
  const farBelow = bookOf([['类别', '备注'], [], ['帐篷', '57'], ['睡垫', '83.6'], ['炭火', '140']])
    .sheets[0];
  const shown = bookOf([['甲', '640', '30']]).sheets[0];
  // 640 is shown as $640, which makes a sum of it. The brackets of the next format hold only a
  // language, without any currency, and 30 is shown as a day.
  shown.cells[1].numberFormat = '[$$]#,##0';
  shown.cells[2].numberFormat = '[$-804]d"日"';
  // Column A of the first sheet has the sums of the second, and B has eight times as much: 40960
  // beside 5120. Column C counts 501, 502, 505 and so on, which agrees with nothing and must not
  // be found.
  const sheets = [
    bookOf(sums.map((sum, row) => [sum, `${8 * Number(sum)}`, `${row * row + 501}`])).sheets[0],
    bookOf([['客户', '总金额'], ...sums.map((sum) => ['甲', sum])]).sheets[0],
    { ...titled, name: '露营花费' },
    shown,
    { ...farBelow, name: '露营花费' },
  ].map((sheet, index) => ({ ...sheet, id: `${index}` }));
  // The empty book provides the fields that a book needs besides its sheets.
  const found = await detectExcelEntities({ ...bookOf([]), sheets }, ['contract_amount'], async () => ({
    matches: [],
  }));
  // Reduces the findings to sheet and column, since the question is which columns count as sums. A
  // Set keeps the order in which its entries came, so the order of the sheets is compared, too.
  const columns = new Set(found.map(({ sheetId, cellRef }) => `${sheetId}:${cellRef[0]}`));
  expect([...columns]).toEqual(['0:A', '0:B', '1:B', '2:B', '3:B', '4:B']);
});

// Column C is empty in both rows, and an empty column may part two tables. Here the merged cells
// reach over it, so 单价 and 合价 belong together.
test('the second column of a merged cell keeps a table together', () => {
  const rows = [
    ['名称', '单价', '', '合价'],
    ['甲', '38.6', '', '92640'],
  ];
  const [{ cells }] = bookOf(rows).sheets;
  const merges = ['B1:C1', 'B2:C2'].map(excelRange);
  // Drops the blank cells, so that nothing but the merges tells of column C.
  const filled = cells.filter(({ text }) => text);
  // A single region with both fields is expected. Two regions would fail by the length of the list
  // alone.
  expect(analyzeExcelSheetStructure({ id: '1', cells: filled, merges })).toMatchObject([
    { fields: { 1: '金额', 3: '金额' } },
  ]);
});

/**
 * Makes a rule set from kind, pattern and type. The mode is `contains`, so a pattern also applies
 * within a longer text. The pattern serves as the id, too, so it must not come twice in one set.
 * The cast stands in for the fields that these rules leave out.
 */
const rulesOf = (...entries: [kind: string, pattern: string, entityType: string][]) =>
  ({
    applicability: { mode: 'all' },
    entries: entries.map(([kind, pattern, entityType]) => ({
      ...{ id: pattern, kind, pattern, normalizedPattern: pattern, entityType },
      ...{ matchMode: 'contains', enabled: true },
    })),
  }) as RuleSetV1;

// Rules are applied to the values and not to the text that the engine reads. There 联系电话 stands as
// a label before each number, and 青 and 鸟 follow each other in neighbouring cells, so a search in
// the text could mark what no cell contains.
test('a rule set reads each cell, never a label or two cells at once', async () => {
  const ruleSetSnapshot = rulesOf(
    ['forceDetect', '青鸟', 'org_name'],
    ['forceDetect', '联系电话', 'org_name'],
    ['forceSkip', PHONE, 'phone'],
    // Neither type is looked for.
    ['forceDetect', '代号', 'other'],
    ['forceDetect', '8800', 'contract_amount'],
  );
  // PHONE stands in C2 under 手机 and would be found if no rule spared it, as the number in C3
  // shows. 8801 differs from the forced 8800 by one digit.
  const book = bookOf([
    ['备注', '摘要', '手机', '金额'],
    ['青', '鸟', PHONE, '8800'],
    ['代号青鸟', '无', '13912345678', '8801'],
  ]);
  const found = await detectExcelEntities(book, TYPES, async () => ({ matches: [] }), undefined, {
    ruleSetSnapshot,
  });
  // The start counts within the cell, so in 代号青鸟 the second rule finds its word at 2. Two
  // findings, 8800 and 代号, have types that are not in TYPES: a rule is followed all the same. 8801
  // is no finding, since no rule names it and sums are not looked for.
  expect(found.map(({ cellRef, start, text }) => `${cellRef} ${start} ${text}`)).toEqual([
    'D2 0 8800',
    'A3 0 代号',
    'A3 2 青鸟',
    'C3 0 13912345678',
  ]);
});

// Somebody who writes a rule copies what the cell shows, but the cell keeps 88888 or 45369. The
// patterns therefore have to be compared with the shown form, and the finding has to fit the kept
// one.
test('a rule set knows a date and a sum as their cells show them', async () => {
  const book = bookOf([['备注'], ['88888'], ['45369'], ['66666'], ['188888']]);
  const [{ cells }] = book.sheets;
  // With a single column the index of a cell is its row, and 0 is the heading, so 1 is A2. The
  // last number, 188888, keeps its plain display.
  for (const [at, display] of [
    [1, '88,888'],
    [2, '2024-03-18'],
    [3, '66,666'],
  ] as const)
    Object.assign(cells[at], { type: 'n', display });
  // The rule that spares 66,666 has to work against the engine, which reports the number as it is
  // kept, without a comma.
  const ruleSetSnapshot = rulesOf(
    ['forceDetect', '88,888', 'other'],
    ['forceDetect', '2024-03-18', 'other'],
    ['forceSkip', '66,666', 'contract_amount'],
  );
  const recognize = async (text: string) => ({ matches: [matchIn(text, '66666', 'contract_amount')] });
  const types = ['contract_amount'];
  const found = await detectExcelEntities(book, types, recognize, undefined, { ruleSetSnapshot });
  // The end counts in the kept text, so it is 5 for both: 88888 and 45369 have five characters.
  // The text of the date is nevertheless the shown one, with ten. 188888 is absent, though it ends
  // in 88888.
  expect(found.map(({ cellRef, text, end }) => `${cellRef} ${text} ${end}`)).toEqual([
    'A2 88888 5',
    'A3 2024-03-18 5',
  ]);
});

// Two of the names are known from corrections as well as from the engine. They have to go on
// counting as people for their column, or 蒋红琪, which nobody has reported, would be left with too
// little beside it.
test('names that other documents have taught go on telling whose column they stand in', async () => {
  const book = bookOf([
    ['姓名', '备注'],
    ...['欧阳文博', '沈玉兰', '陆晓峰', '蒋红琪'].map((name) => [name, '无']),
  ]);
  // All but the last one.
  const recognize = async (text: string) => ({
    matches: ['欧阳文博', '沈玉兰', '陆晓峰'].map((name) => matchIn(text, name, 'name_cn')),
  });
  // The mode is `exact`, so each correction applies to the cell that holds this name and nothing
  // else.
  const workspaceCorrections = ['沈玉兰', '陆晓峰'].map((pattern) => ({
    ...{ kind: 'forceDetect' as const, matchMode: 'exact', enabled: true },
    ...{ entityType: 'name_cn', pattern },
  }));
  const found = await detectExcelEntities(book, TYPES, recognize, undefined, { workspaceCorrections });
  // Each name comes once, although two of them were reported by the engine and taught by a
  // correction.
  expect(found.map(({ text }) => text)).toEqual(['欧阳文博', '沈玉兰', '陆晓峰', '蒋红琪']);
});

// Saves the engine what a rule can settle. The same number stands in both rows, so only its
// surroundings can make the difference.
test('an identity number that fills its cell needs no engine, and one with a name beside it does', async () => {
  const [alone, beside] = ['440304199001011233', '王建国 440304199001011233'];
  const book = bookOf([
    ['备注', '身份证号'],
    ['甲', alone],
    ['乙', beside],
  ]);
  // Collects what the engine was given, since the findings alone would not show whether it had
  // read the number.
  const texts: string[] = [];
  const recognize = async (text: string) => {
    texts.push(text);
    return { matches: [matchIn(text, '王建国', 'name_cn')] };
  };
  const found = await detectExcelEntities(book, [...TYPES, 'id_card'], recognize);
  // Splitting at the number gives one piece more than there are places, so two pieces mean that
  // the engine has read it once. That is the cell with 王建国, as the next line confirms.
  expect(texts.join().split(alone)).toHaveLength(2);
  expect(texts.join()).toContain(beside);
  // The engine reports only the name. The number beside it in B3 is found by rule, in spite of its
  // longer cell.
  expect(found.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual([
    `B2 ${alone}`,
    `B3 王建国`,
    `B3 ${alone}`,
  ]);
});

// Once enough rows have shown what a column holds, its later cells can be judged without the
// engine. This needs a table of many chunks: three cells a row put 133 rows into each, and there
// are more than 7000 rows.
test('of a long table the engine reads no more what its columns prove, and all of it is found', async () => {
  const surnames = '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨';
  // 16 surnames and twice 10 characters give 1600 different names, and the digits of the row
  // choose them: 0 gives 赵伟勇, and 17 gives 钱芳勇, since 17 % 16 is 1, 17 >> 4 is 1 and 17 / 160 is
  // below 1.
  const nameAt = (row: number) =>
    surnames[row % 16] +
    '伟芳娜敏静丽强磊军洋'[(row >> 4) % 10] +
    '勇艳杰娟涛明超秀霞平'[Math.floor(row / 160) % 10];
  // The names repeat after 1600 rows, while the telephone numbers go up by one from row to row and
  // stay different. The third column has order numbers, which are not to be found.
  const rows = Array.from({ length: 7000 }, (_, row) => [
    nameAt(row % 1600),
    `${13_800_000_000 + row}`,
    `HT${row}`,
  ]);
  // A name that does not occur above, so that it cannot be known from an earlier row. Its note
  // holds a telephone number within other words, which the column of numbers does not settle.
  rows.push(['欧阳振华', '13912345678', '加V13812345678']);
  const texts: string[] = [];
  const found = await detectExcelEntities(
    bookOf([['姓名', '联系电话', '备注'], ...rows]),
    TYPES,
    async (text) => {
      texts.push(text);
      // Finds names by the label that the text puts before them, so this also relies on the
      // heading reaching every chunk. The place of each match is set by hand, since `matchIn` was
      // given the bare name.
      const names = [...text.matchAll(/(?<=姓名：)\S+/g)].map(({ 0: name, index }) => ({
        ...matchIn(name, name, 'name_cn'),
        position: { start: index, end: index + name.length },
      }));
      return {
        matches: [...names, ...(text.includes('加V') ? [matchIn(text, '13812345678', 'phone')] : [])],
      };
    },
  );
  // The last text that went to the engine lacks the name, because its column is proven by then.
  expect(texts.at(-1)).not.toContain('欧阳振华');
  // Each row has a name and a telephone number, and the last row has one number more in its note.
  // With 7001 rows these are 14003 findings.
  expect(found).toHaveLength(2 * rows.length + 1);
  // The last name and its number are found although the engine has not read the name, so leaving
  // cells out costs no finding.
  expect(found.slice(-3).map(({ text }) => text)).toEqual(['欧阳振华', '13912345678', '13812345678']);
});

// `matchIn` reports each name at its first place only, so the engine gives A2, B2 and A7. The
// findings in A3, A4 and A5 come from spreading 云舟, each time beside something that is no part of
// a name: a code, a month, a bracket.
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
  // The first cell has 激活甲 and the six others 激活 alone. The word comes in every row, as a kind of
  // trade does.
  const trade = ['激活甲', ...Array.from({ length: 6 }, () => '激活')];
  const book = bookOf([['摘要', '备注'], ...texts.map((text, row) => [text, trade[row]])]);
  // A low confidence and no sure sign from the model: a finding like this must not spread by its
  // own weight.
  const unsure = { source: 'ner_direct' };
  const found = await detectExcelEntities(book, TYPES, async (text) => ({
    matches: ['云舟', '隆兴', '激活'].map((name) => ({
      ...matchIn(text, name, 'org_name', unsure),
      confidence: 0.7,
    })),
  }));
  // A6 is missing, where 云舟 goes on as 云舟升旗, and so are A8 and B3 to B8: the other two words stay
  // where the engine has seen them.
  expect(found.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual([
    ...['A2 云舟', 'B2 激活', 'A3 云舟', 'A4 云舟', 'A5 云舟', 'A7 隆兴'],
  ]);
});

// 700 rows of two cells are 1400 cells, so at 400 to a chunk there are four: three of 200 rows and
// one of 100. The engine reports the name in the second chunk alone, while it also stands in the
// first. It has to get there whether the second chunk is read anew or comes from a checkpoint.
test('a stopped run resumes to the same findings, and a late name reaches the early rows', async () => {
  // No rule takes this for a name: it spreads only because the model is sure of it.
  const name = '买买提艾力江';
  // The numbers run from 13810000001 on, one in each row below the heading, so their first digits
  // tell whether any of them has reached the engine.
  const rows = Array.from({ length: 700 }, (_, row) => [`第${row}项`, `138${10_000_000 + row}`]);
  rows[0] = ['备注', '电话'];
  // The words 转交 stand in row 2, where the engine reports nothing, and 证人 in row 301, where it
  // does.
  rows[1][0] = `转交${name}`;
  rows[300][0] = `证人${name}`;
  const book = bookOf(rows);
  // One run of the detection with all that the checks below need: the texts that the engine got,
  // where each chunk came from, the last progress and the findings.
  const run = async (
    resumeProgress?: ExcelRecognitionProgress,
    stopAt?: number,
    types = TYPES,
    workspaceCorrections: WorkspaceCorrection[] = [],
    hasOnlyRules = false,
  ) => {
    const controller = new AbortController();
    const texts: string[] = [];
    const caches: RecognitionTiming['cache'][] = [];
    let progress: ExcelRecognitionProgress | undefined;
    const recognize = async (text: string) => {
      // `push` returns the new length, so the run is aborted during the call with the number
      // `stopAt`. Without `stopAt` that never happens.
      if (texts.push(text) === stopAt) controller.abort();
      // The score marks the model as sure, which lets the name spread from here to row 2.
      const sure = matchIn(text, name, 'name_cn', { ner: { type: 'name_cn', score: 0.99 } });
      // `hasOnlyRules` tells that the answer came without the name model, so its chunk must not be
      // reused later.
      return { matches: text.includes('证人') ? [sure] : [], hasOnlyRules };
    };
    const entities = await detectExcelEntities(
      book,
      types,
      recognize,
      controller.signal,
      { resumeProgress, workspaceCorrections, incrementalProgress: true },
      {
        onProgress(update) {
          // With `incrementalProgress` an update need not repeat what was told before, so the
          // updates are merged into one state that can be resumed.
          progress = mergeRecognitionProgress(progress, update);
        },
        // Notes for each chunk whether it was read or taken from the checkpoint. Other phases have
        // timings, too, and are passed over.
        onTiming: ({ phase, cache }) => phase === 'chunk' && caches.push(cache),
      },
    ).catch((): TableEntity[] => []);
    // An aborted run rejects, and its findings become an empty list. Its progress has been kept by
    // then and is what the next run needs.
    return { texts, caches, progress, found: entities.map(({ cellRef, text }) => `${cellRef} ${text}`) };
  };

  const whole = await run();
  // 699 telephone numbers and the name in two rows make 701.
  expect(whole.found).toHaveLength(701);
  expect(whole.found).toContain(`A2 ${name}`);
  // The numbers are found without the engine: their column proves them, and they are left out of
  // its text.
  expect(whole.texts.join()).not.toContain('13810');

  const { progress } = await run(undefined, 3);
  // The third call was stopped, so only the two chunks before it count, with 400 cells each.
  expect(progress).toMatchObject({ status: 'canceled', processedCells: 800 });
  const resumed = await run(progress);
  // The two finished chunks are not read again, and the two others are.
  expect(resumed.caches).toEqual(['checkpoint', 'checkpoint', 'none', 'none']);
  expect(resumed.found).toEqual(whole.found);
  // With other types the old findings would not be complete, so the checkpoint is left aside
  // altogether.
  expect((await run(progress, undefined, ['phone'])).caches).not.toContain('checkpoint');

  // The name model has failed there.
  const byRules = await run(undefined, 3, TYPES, [], true);
  // The chunks of this run were finished as well, but without the model, and a later run with the
  // model has to read them again.
  expect((await run(byRules.progress)).caches).not.toContain('checkpoint');

  // 第5项 stands in A6, so the correction concerns the first chunk only.
  const corrections = (kind: WorkspaceCorrection['kind']) => [
    { kind, pattern: '第5项', entityType: 'name_cn', matchMode: 'exact', enabled: true },
  ];
  const taught = await run(progress, undefined, TYPES, corrections('forceDetect'));
  // Teaching a name costs no new reading: it is added to what the checkpoint holds.
  expect(taught.caches).toEqual(resumed.caches);
  expect(taught.found).toContain('A6 第5项');
  const untaught = await run(taught.progress);
  // Without the correction the first chunk is read again, since its stored findings were made with
  // it. The other three do not contain 第5项 and are taken over.
  expect(untaught.caches).toEqual(['none', 'checkpoint', 'checkpoint', 'checkpoint']);
  expect(untaught.found).toEqual(whole.found);
  const spared = await run(progress, undefined, TYPES, corrections('forceSkip'));
  // A correction that spares something works the other way round from one that adds: here nothing
  // of the checkpoint is used.
  expect(spared.caches).not.toContain('checkpoint');

  // As earlier versions have stored it
  const asRecords = structuredClone(progress!);
  // The same book and the same limits give the same cuts as in the run, so the index of a stored
  // chunk leads to its text. The packed findings cannot be unpacked without that chunk.
  const chunks = buildExcelRecognitionChunks(book);
  for (const chunk of asRecords.checkpoint!.chunks) {
    const findings = unpackFindings(chunks[chunk.index], chunk.matches as PackedMatches);
    // Turns each finding into a plain record, with its place spread into `start` and `end` and the
    // score of the model under `sureScore`. The score must survive, because only a sure name
    // spreads to row 2.
    chunk.matches = findings.map(({ type, original: text, position, confidence, meta }) => ({
      ...{ type, text, confidence, sureScore: meta?.ner?.score },
      ...position,
    }));
  }
  // Both forms of a checkpoint have to lead to the same result: the same chunks are reused, and
  // the name still reaches A2.
  const continued = await run(asRecords);
  expect(continued.caches).toEqual(resumed.caches);
  expect(continued.found).toEqual(whole.found);
});

// Each table has four cells, so a chunk of 400 cells holds 100 tables.
test('a chunk brings what speaks for its own columns, and not for those of every table of the sheet', () => {
  const table = [['客户', '金额'], ['林晓舟', '1250.5'], []];
  const chunks = buildExcelRecognitionChunks(bookOf(Array.from({ length: 250 }, () => table).flat()));
  // Two columns to a table make 200 in each of the first two chunks and 100 in the last, which has
  // the remaining 50 tables. If each chunk brought the whole sheet, all three would have 500.
  expect(chunks.map(({ columns }) => Object.keys(columns).length)).toEqual([200, 200, 100]);
});

// The engine reports the firm in A1, the first place of the words. B1 holds exactly the same text
// and has to be treated alike, though no finding points there.
test.each([
  {
    name: 'in one of the equal cells of a row',
    rows: [['丹东苕禾厂老板', '丹东苕禾厂老板', '甲']],
    seen: ['苕禾厂'],
    found: ['A1 苕禾厂', 'B1 苕禾厂'],
  },
])('a firm that the engine has seen $name', async ({ rows, seen, found }) => {
  // Names that the row does not contain get a start of -1 and are dropped by the filter.
  const entities = await detectExcelEntities(bookOf(rows), TYPES, async (text) => ({
    matches: [
      ...seen.map((name) => matchIn(text, name, 'org_name')),
      ...['林晓舟', '沈方舟'].map((name) => matchIn(text, name, 'name_cn')),
    ].filter(({ position }) => position.start >= 0),
  }));
  // Leaves people aside, since the test is about the firm.
  const firms = entities.filter(({ type }) => type !== 'name_cn');
  expect(firms.map(({ cellRef, text }) => `${cellRef} ${text}`)).toEqual(found);
});

// With one cell to a row there are four chunks of 400. The engine can work on the next one while
// the findings of the last are being marked, and this overlap must not lose a finished chunk when
// the engine fails.
test('the engine gets the next rows before the last ones are marked, and its failure takes nothing from these', async () => {
  const rows = Array.from({ length: 1600 }, (_, row) => [`转交客户${row}`]);
  let progress: ExcelRecognitionProgress | undefined;
  const markedAtCalls: (number | undefined)[] = [];
  const recognize = async (text: string) => {
    // Writes down how many cells were marked when each call came, and fails in the fourth call,
    // that of the last chunk.
    if (markedAtCalls.push(progress?.processedCells) === 4) throw new Error('The model has ended');
    return { matches: [matchIn(text, '客户', 'org_name')] };
  };
  const onProgress = (update: ExcelRecognitionProgress) => {
    // The copy keeps the progress as it was told, even if the same object should change later.
    // Each update is taken as the whole state here, since `incrementalProgress` is not set.
    progress = structuredClone(update);
  };
  const run = detectExcelEntities(bookOf(rows), TYPES, recognize, undefined, {}, { onProgress });
  // The error of the engine reaches the caller as it is, and is not turned into an empty result.
  await expect(run).rejects.toThrow('The model has ended');
  // The second call comes while nothing is marked yet, the third after the first 400 cells, and
  // the fourth after 800: each call is one chunk ahead of the marking.
  expect(markedAtCalls).toEqual([0, 0, 400, 800]);
  // When the fourth call failed only 800 cells were marked. The third chunk had been read by then
  // and is still finished, which makes 1200.
  expect(progress).toMatchObject({ status: 'failed', processedCells: 1200 });
  expect(progress?.ranges.map(({ status }) => status)).toEqual([
    ...['complete', 'complete', 'complete', 'failed'],
  ]);
  // Only the finished chunks are stored, so a run that resumes from here has to read the last one
  // again.
  expect(progress?.checkpoint?.chunks).toHaveLength(3);
});
