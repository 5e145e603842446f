/*
 * Draws small tables as positioned text blocks and checks the text that is read back from them. A
 * table is written as rows of cells, with a slash where a cell breaks into its next line. One
 * helper turns that notation into blocks at computed coordinates, and another places them in cells
 * and groups them into lines of text. Tables that must be joined stand beside lookalikes that must
 * stay apart, so a looser or stricter rule in the placement shows up in one of them. The last two
 * tests carry a table over a page end and check column indices instead of text.
 */
import { expect, test } from 'vitest';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { placeInRowAbove } from './row-above.ts';
import { groupPdfTextRows } from './text-rows.ts';
import { placeInUnruledCells } from './unruled-tables.ts';

const SIZE = 10;
/**
 * Left edges for tables that set none of their own. A row may have no more cells than there are
 * edges, or a block gets no x.
 */
const COLUMNS = [0, 40, 90, 190, 280];

/** Each row has its cells, and each cell its lines. */
function blocksOf(
  rows: string[][],
  { padding = 0, isCentred = false, columns = COLUMNS } = {},
): PdfTextBlock[] {
  let top = 0;
  return rows.flatMap((row) => {
    const cells = row.map((cell) => cell.split('/'));
    // The tallest cell sets the height of the row: three lines of 15 make 45.
    const height = 1.5 * SIZE * Math.max(...cells.map((lines) => lines.length));
    const rowTop = top;
    top += height + padding;
    return cells.flatMap((lines, column) =>
      lines.flatMap((text, index): PdfTextBlock[] => {
        // One line beside three moves down by (45 - 15) / 2 = 15 and is level with the second.
        // Beside two it moves by 7.5 and falls between them, on a level of its own.
        const above = isCentred ? (height - 1.5 * SIZE * lines.length) / 2 : 0;
        // A Chinese character is as wide as the text is high, others half as wide: 欧阳聿 takes 30
        // and 15977 takes 25.
        const width = [...text].reduce((sum, character) => sum + (character > '\u00FF' ? SIZE : SIZE / 2), 0);
        const place = { x: columns[column], y: rowTop + above + 1.5 * SIZE * index, width, height: SIZE };
        // An empty cell leaves no block, yet its neighbours keep their places, since x comes from
        // the index of the cell. Blocks come out cell by cell, so a wrapped cell is drawn to its
        // end before the next one starts. The placement uses this order to see where a cell
        // begins.
        return text ? [{ text, ...place, pageNumber: 1, qualitySource: 'native_text' }] : [];
      }),
    );
  });
}

const read = (...table: Parameters<typeof blocksOf>): string =>
  groupPdfTextRows(placeInUnruledCells(blocksOf(...table))).text;

const WRAPPED = [
  ['1', '欧阳聿/衡', '广西柳州市鱼峰区/柳石路382号', '盐城沐棠建筑/工程有限公司/柳州分公司', '1597721836/4'],
  ['2', '邬湛', '西安市雁塔区', '霁川投资', '1897718263/5'],
];

// Without padding, the next row begins 15 below the last line of the one above, just as far as two
// lines of a cell are apart. So distance alone can't tell rows there.
test.each([
  { padding: 0, isCentred: false },
  { padding: 8, isCentred: false },
  { padding: 8, isCentred: true },
])('cells that wrap are read one by one, with %o', (layout) => {
  expect(read(WRAPPED, layout)).toBe(
    '1 欧阳聿衡 广西柳州市鱼峰区柳石路382号 盐城沐棠建筑工程有限公司柳州分公司 15977218364\n' +
      '2 邬湛 西安市雁塔区 霁川投资 18977182635',
  );
});

const broken = (text: string, length: number) => text.match(new RegExp(`.{1,${length}}`, 'g'))!.join('/');

test.each([
  { length: 2, isCentred: false },
  { length: 5, isCentred: false },
  { length: 6, isCentred: false },
  { length: 4, isCentred: true },
])('columns that are narrower than their numbers, with %o', ({ length, isCentred }) => {
  const people = [
    ['1', '韦江南', '450103198805061237', '18977102836', '6222021234567890128', '到庭'],
    ['2', '嵇明月', '11010119900307231X', '13912345678', '6217001234567890', ''],
  ];
  const rows = people.map((row) => row.map((cell) => (cell.length > 3 ? broken(cell, length) : cell)));
  // A piece is 5 wide per character and 5 more separate the columns: with a length of 4, pieces of
  // 20 stand 25 apart.
  const width = 5 * length + 5;
  const columns = [0, 20, 60, 60 + width, 60 + 2 * width, 60 + 3 * width];
  const layout = { isCentred, padding: isCentred ? 8 : 0 };
  const textOf = (from: number) => people.map((row) => row.slice(from).join(' ').trim()).join('\n');
  expect(read(rows, { ...layout, columns })).toBe(textOf(0));
  // Without anything beside them that shows where a row begins.
  const numbers = rows.map((row) => row.slice(2));
  // The edges are cut like the cells, so the remaining columns stay where they were.
  expect(read(numbers, { ...layout, columns: columns.slice(2) })).toBe(textOf(2));
});

test('columns that are narrower than their sums', () => {
  // Neither 12,34 nor 5,678 nor .90 has the form of the full amount; 12,345,678.90 has it once all
  // three are joined.
  const rows = [
    ['1', '东湖照明', '12,34/5,678/.90', '234,5/67.00'],
    ['2', '西山道路', '1,200/.50', '98.00'],
  ];
  expect(read(rows, { columns: [0, 20, 70, 110] })).toBe(
    '1 东湖照明 12,345,678.90 234,567.00\n2 西山道路 1,200.50 98.00',
  );
});

test('cells without padding, which their texts fill', () => {
  const rows = [
    ['序号', '姓名', '电话', '邮箱', '金额'],
    ['1', '邬湛', '1597721836/4', 'lin.yue@ex/ample.cn', '3,703.50'],
    ['2', '嵇明月', '1897718263/5', 'ji88@examp/le.cn', '4,938.00'],
    ['3', '欧阳聿', '1377105264/6', 'ouyang@exa/mple.cn', '6,172.50'],
  ];
  // Ten digits from 70 end at 120 and the mail address begins at 121. A gap of 1 is below the
  // usual gutter of 3.4, so the columns are told apart by the order of drawing: the address
  // follows the wrapped 4, which is on another line.
  const layout = { columns: [0, 30, 70, 121, 172] };
  expect(read(rows, layout)).toBe(
    '序号 姓名 电话 邮箱 金额\n1 邬湛 15977218364 lin.yue@example.cn 3,703.50\n' +
      '2 嵇明月 18977182635 ji88@example.cn 4,938.00\n3 欧阳聿 13771052646 ouyang@example.cn 6,172.50',
  );
  // The last row goes on on the next page.
  const blocks = blocksOf([...rows, ['4', '韦江南', '1397718263', 'wei@exampl']], layout);
  // Nothing wraps in this row, so the order of drawing shows no new cell. Without the flag, the
  // number and the address, 1 apart, would be one text in one cell.
  blocks.at(-1)!.startsCell = true;
  const cells = placeInUnruledCells(blocks).slice(-2);
  expect(cells.map(({ text, vectorTableCell: cell }) => [text, cell?.colIndex])).toEqual([
    ['1397718263', 2],
    ['wei@exampl', 3],
  ]);
});

// Each telephone is a whole number below another whole one, and the other texts are whole too.
// That makes the next level another person, although its first cell is empty.
test('people of one department, which is named once, keep their rows', () => {
  const rows = [
    ['综合办', '邬湛', '629803', '159 7721 8364', 'B07'],
    ['', '嵇明月', '697276', '189 7718 2635', 'B08'],
    ['', '韦江南', '682564', '137 7105 2646', 'C11'],
  ];
  expect(read(rows, { columns: [0, 60, 100, 140, 210] })).toBe(
    rows.map((row) => row.join(' ').trim()).join('\n'),
  );
});

test('people without a number of their own keep their rows', () => {
  const rows = [
    ['姓名', '证件', '住址'],
    ['邬湛', '1101011990/03071234', '青州市青溪区/柳石路5号'],
    ['嵇明', '', '青州市青溪区/柳石路7号'],
    ['韦江', '', '青州市青溪区/柳石路9号'],
  ];
  expect(read(rows, { columns: [0, 40, 95], isCentred: true })).toBe(
    '姓名 证件 住址\n邬湛 110101199003071234 青州市青溪区柳石路5号\n嵇明 青州市青溪区柳石路7号\n韦江 青州市青溪区柳石路9号',
  );
  // A name that wraps in the first column goes on beside the end of a number.
  const narrow = [
    ['姓名', '证件', '备注'],
    ['覃湛/衡', '1101011997/03255141', ''],
    ['杜飞', '', '担保/签字'],
  ];
  expect(read(narrow, { columns: [0, 32, 90] })).toContain('覃湛衡 110101199703255141');
});

test.each([0, 8])(
  'names and addresses wrap in columns as narrow as they are, with a padding of %i',
  (padding) => {
    const rows = [
      ['姓名', '部门', '电话', '住址', '金额'],
      ['欧阳/聿', '采购部', '13912345678', '青州市青/溪区柳石/路5号', '286,000'],
      ['嵇明/月', '法务部', '+86 139 1234/5678', '青州市青/溪区霁川/路17号', '8,600'],
    ];
    expect(read(rows, { columns: [0, 28, 65, 130, 180], padding })).toBe(
      '姓名 部门 电话 住址 金额\n欧阳聿 采购部 13912345678 青州市青溪区柳石路5号 286,000\n' +
        '嵇明月 法务部 +86 139 1234 5678 青州市青溪区霁川路17号 8,600',
    );
    // 月 is alone on its level, at most half as many texts as the three of its row, and is no usual
    // one-character cell text. So it ends 嵇明 even in a narrow column.
    const numbered = [
      ['1', '嵇明/月', '8,600'],
      ['2', '邬湛', '500'],
    ];
    expect(read(numbered, { columns: [0, 28, 65], padding })).toBe('1 嵇明月 8,600\n2 邬湛 500');
    const endsWithWord = [
      ['姓名', '性别', '部门'],
      ['王亚/男', '女', '采购部'],
      ['邬湛', '男', '法务部'],
    ];
    expect(read(endsWithWord, { columns: [0, 28, 65], padding })).toBe(
      '姓名 性别 部门\n王亚男 女 采购部\n邬湛 男 法务部',
    );
    // Here the first column holds two sexes and the others none, so 男 is an entry of its own. In
    // the table before, 男 occurs once in the name column and ends 王亚.
    const sexesBelow = [['沈岚', '采购部', '到庭'], ['男'], ['邬湛', '法务部', '到庭'], ['女']];
    expect(read(sexesBelow, { columns: [0, 28, 65], padding }).split('\n')).toHaveLength(4);
    // One character is the whole text of a cell, too.
    const short = [
      ['性别', '姓名', '备注'],
      ['男', '邬湛', ''],
      ['', '嵇月', '台'],
    ];
    expect(read(short, { columns: [0, 28, 65], padding }).split('\n')).toHaveLength(3);
  },
);

// No column has two texts here, so no line has one above it and there is no line spacing to
// measure. The rows must still come out apart.
test('no text has to stand below another one', () => {
  expect(
    read([
      ['甲', '乙', '', '丙'],
      ['', '', '丁'],
    ]),
  ).toBe('甲 乙 丙\n丁');
  const card = [['青禾茶业'], ['', '沈慕白'], ['', '', '@qinghe_tea']];
  expect(read(card, { columns: [0, 50, 100] })).toBe('青禾茶业\n沈慕白\n@qinghe_tea');
});

test('what a form is filled in with makes no table of its sentences', () => {
  const rows = [
    ['自', '三月一日', '，在', '青禾商贸有限公司的海宁路门店担任'],
    ['', '收银员', '', '兼任店长'],
  ];
  // Gaps of 5 are wide enough for cells. What gives the sentence away is ，在, which begins with a
  // comma and has no text above that it could continue.
  expect(read(rows, { columns: [0, 15, 60, 100] }).split('\n')).toHaveLength(2);
});

test('a mail address that wraps in the last row leaves the numbers beside it whole', () => {
  const rows = ['862P', '833P'].map((end) => ['1', `91330212MA1XKT/${end}`, 'shenmubai@exam/ple.cn']);
  expect(read(rows, { columns: [0, 20, 100] })).toContain('91330212MA1XKT833P');
});

test('the next line of a cell may begin with a comma', () => {
  // Unlike in the form above, the comma follows a text that fills its column, so it doesn't turn
  // the table into running text.
  const rows = [
    ['1', '青州星禾贸易有/限公司', '已核对合同原件/，尚未付款'],
    ['2', '霁川投资', '无'],
  ];
  expect(read(rows, { columns: [0, 20, 100] })).toContain('青州星禾贸易有限公司 已核对合同原件，尚未付款');
});

// A text in the first column mostly begins a row, so going on there needs a sign: the end of a
// code beside it, or an ending such as 限公司 or 1047室.
test.each([
  [
    'firms beside credit codes',
    [0, 45, 70],
    [
      ['青州星禾/机械设备/有限公司', '邬湛', '91330212/MA1XKT8/33P'],
      ['霁川投资/中心', '沈岚', '91330106/MA27XL8/Q4M'],
    ],
  ],
  [
    'firms beside telephones',
    [0, 75, 100],
    [
      ['青州星禾贸易有/限公司', '邬湛', '0571-/87654321'],
      ['霁川电子科技有/限公司', '沈岚', '0573-/82216654'],
    ],
  ],
  [
    'addresses',
    [0, 150, 215],
    [
      ['青州市柳石路151号19幢/1047室', '13912345678', '沈岚'],
      ['青州市海宁路628号16幢/404室', '13712345678', '邬湛'],
    ],
  ],
])('%s in the first column go on below', (_name, columns, rows) => {
  expect(read(rows, { columns })).toBe(rows.map((row) => row.join(' ').replaceAll('/', '')).join('\n'));
});

test('an account is broken at a blank, though its column has room for a digit', () => {
  // The bank's name makes the column reach from 40 to 150, and the first line of the account ends
  // at 135. The 15 left hold a digit, but not the blank and 164, which need 20.
  const rows = [
    ['账号', '1205 2100 0920 0387/164', '保管一方不得擅自变更用/途。'],
    ['开户行', '青禾银行青州分行营业部', '无'],
  ];
  expect(read(rows, { columns: [0, 40, 160] })).toContain('账号 1205 2100 0920 0387 164 保管');
});

test('firms below one heading of their group keep their rows', () => {
  const rows = [
    ['一标段', '青禾商贸', '合格'],
    ['', '海宁砺岚', '优'],
    ['', '星河物流', '良'],
  ];
  expect(read(rows, { columns: [0, 60, 120] })).not.toContain('青禾商贸海宁砺岚');
});

test('a line that is spread between Chinese and digits is no row', () => {
  const rows = [
    ['2.', '货物存放海宁路', '280', '弄', '316', '号，分', '3'],
    ['', '批运走。'],
  ];
  // After the clause number, the gaps are 4: wide enough to split texts, but below the 7.5 up to
  // which a single spread line counts as running text.
  const columns = [0, 20, 94, 113, 127, 146, 180];
  expect(read(rows, { columns }).replaceAll(' ', '')).toBe('2.货物存放海宁路280弄316号，分3\n批运走。');
});

test('the columns of a statement stand close together', () => {
  const rows = [
    ['20230809', '工资', '35,126.30', '代发工资专户', '工资'],
    ['20230811', '微信提/现', '3,000.00', '财付通支付科技/有限公司', '243300133'],
  ];
  // Some gaps are 4 here as well, but more than one level has several texts, which a lone spread
  // line lacks.
  const columns = [0, 44, 78, 130, 204];
  expect(read(rows, { columns })).toBe(
    '20230809 工资 35,126.30 代发工资专户 工资\n20230811 微信提现 3,000.00 财付通支付科技有限公司 243300133',
  );
});

test.each([
  [
    'of which one lacks a cell',
    [
      ['1', '张三', '男', '已经到庭'],
      ['2', '李四', '女', ''],
    ],
  ],
  [
    'that share their first cell',
    [
      ['甲组', '张三', '男', '已经到庭'],
      ['', '李四', '女', ''],
    ],
  ],
  [
    'of numbers',
    [
      ['王五', '13812345678', '5,200.00', '3'],
      ['', '13912345678', '1,800.00', '4'],
    ],
  ],
  [
    'whose scores or numbers look like one below each other',
    [
      ['62859413', '韦江南', '91', '2031-06-06', '829.55'],
      ['10593175', '嵇明月', '60', '2031-07-07', '336.98'],
      ...['61', '89', '62', '61', '53', '77', '64'].map((score, index) => {
        // Stacked, the nine scores give 916061896261537764, which has the form of a credit code,
        // and 62859413 above 10593175 gives sixteen digits like a card. Pieces of two digits and
        // dates of the same shape below each other must keep the rows apart.
        return [`3050${index}175`, '覃湛衡', score, `2031-08-0${index + 1}`, '119.20'];
      }),
    ],
  ],
  [
    'of short numbers',
    [
      ['10', '62', '1500', '2019'],
      ['11', '58', '1200', '2020'],
      ['12', '71', '980', '2021'],
    ],
  ],
])('rows %s are not joined', (_name, rows) => {
  const lines = read(rows).split('\n');
  expect(lines.map((line) => line.replaceAll(' ', ''))).toEqual(rows.map((row) => row.join('')));
});

test.each([
  ['the rest of a cut one', ['', '', '5061237', 'ample.cn', ''], [2, 3]],
  ['another one', ['3', '韦江南', '450103198805061237', 'wei@abc.cn', '无'], []],
  ['another one without a number', ['', '韦江南', '无', 'wei@abc.cn', '无'], []],
  ['a line of text', ['以上人员均已核对，电话为5061237。'], []],
])('one row below a page end is %s', (_name, row, expected) => {
  const layout = { columns: [0, 40, 90, 160, 240] };
  // The last row is cut in two columns: 45010319880 lacks 5061237, and ji.yue88@ex lacks ample.cn.
  const above = [
    ['1', '邬湛', '11010119900/307231X', 'lin.yue@exa/mple.cn', '无'],
    ['2', '嵇明月', '45010319880', 'ji.yue88@ex', '无'],
  ];
  const [textBlocks, below] = [above, [['案件材料'], row]].map((rows) =>
    placeInUnruledCells(blocksOf(rows, layout)),
  );
  const cells = placeInRowAbove(below, { textBlocks }).map(
    ({ vectorTableCell }) => vectorTableCell?.colIndex,
  );
  // Texts without a cell have no column and drop out, the heading 案件材料 among them. An empty list
  // means that nothing was placed in the row above.
  expect(cells.filter((column) => column !== undefined)).toEqual(expected);
});

test('so is the end of an address, alone below a table in which nothing else wraps', () => {
  const layout = { columns: [0, 40, 90, 160, 310] };
  // The second address is the widest text of its column and so fills it. That alone marks the
  // table as possibly cut at its foot and gets it cells, though no cell wraps.
  const above = [
    ['1', '邬湛', '13912345678', '青州市青溪区柳石路5号', '在职'],
    ['2', '嵇明月', '13812345678', '青州市青溪区霁川路17号翠湖', '在职'],
  ];
  const textBlocks = placeInUnruledCells(blocksOf(above, layout));
  const columnsOf = (...rows: string[][]) =>
    placeInRowAbove(placeInUnruledCells(blocksOf(rows, layout)), { textBlocks }).map(
      ({ vectorTableCell }) => vectorTableCell?.colIndex,
    );
  expect(columnsOf(['', '', '', '花园3幢201室'])).toEqual([3]);
  // Same place as the line before, so only the wording decides: a heading isn't the rest of an
  // address.
  expect(columnsOf(['', '', '', '人员名册'])).toEqual([undefined]);
});
