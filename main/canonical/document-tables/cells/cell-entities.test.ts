/*
 * Runs detectTableCellEntities over small tables and compares the type, text and evidence of the
 * matches it reports. Rows go through detect, which builds the table and switches off the search
 * for places in a body text, and mostly through summary, which shortens each match to one line.
 * Names are recognised through a service that tests share: it is set to know no names before each
 * test, replaced by useNameModel where a test needs a model, and removed afterwards. Many
 * expectations are exact lists, so a surplus match or a changed order fails them as well.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { setNerService } from '#main/engine/ner/ner-service.ts';
import { normalizeEntityType } from '#shared/entities/entity-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { newNameSearch, tableOf, useNameModel, useNoNameModel } from '#tests/helpers/documents/tables.ts';
import { widenAmountSpan } from '../table-anchoring.ts';
import { detectTableCellEntities, type TableDetectionOptions } from './cell-entities.ts';

beforeEach(useNoNameModel);
// Without this, a model installed by one test would stay in place after it.
afterEach(() => setNerService(undefined));

/**
 * The body text is empty, and with anchoring left on an empty body yields no matches at all, as
 * the test on places shows. Options are spread last so that a test can override this.
 */
const detect = (rows: string[][], options: TableDetectionOptions = {}) =>
  detectTableCellEntities(tableOf(rows), '', 'docx', newNameSearch(), {
    anchorToBodyText: false,
    ...options,
  });

/**
 * Falls back to the source where a match has no matchMode, so a find by label ends in label_value
 * and one by format in its table_cell_format source.
 */
const summary = (matches: PIIMatch[]) =>
  matches.map(({ type, original, meta }) => `${type} ${original} ${meta.matchMode ?? meta.source}`);

test('labels beside, above and inside a cell announce its value', async () => {
  // One number gives two matches: the label makes it a phone, its own shape a mobile.
  expect(summary(await detect([['联系电话', '13800138000']]))).toEqual([
    'phone 13800138000 label_value',
    expect.stringMatching(/^mobile 13800138000 table_cell_format_docx:/),
  ]);
  const phones = await detect([['传真', '0755-12345678', '0755-87654321']]);
  // One label speaks for both numbers to its right. The pattern leaves the mode open between a
  // single value and a row of values.
  expect(summary(phones).filter((text) => /label_(?:row_)?values?$/.test(text))).toHaveLength(2);
  const columns = await detect([
    ['姓名', '银行账号', '地址'],
    ['张三', '6222 0212 3456 7890', '无'],
  ]);
  expect(summary(columns)).toContain('bank_card 6222 0212 3456 7890 label_vertical');
  // The cell runs the bank's name and the account together; just the digits are the finding, and
  // the password column beside it must not disturb that.
  const besidePassword = await detect([
    ['开户行及账号', '网银密码'],
    ['青州农商行40102233', 'Xy123456'],
  ]);
  expect(summary(besidePassword)).toContain('bank_card 40102233 label_vertical');
  // Two labelled values share a cell, so the amount has to end before the label of the tax number.
  expect(summary(await detect([['备注', '金额：1,000元 税号：91440300MA5ABCDE1X']]))).toContain(
    'contract_amount 1,000元 inline_label_value',
  );
  // The comma and the semicolon that close the values are not part of them.
  const together = await detect([['联系电话：13800138000，单位名称：华砺钢铁有限公司；']]);
  expect(summary(together)).toEqual(
    expect.arrayContaining([
      'phone 13800138000 inline_label_value',
      'org_name 华砺钢铁有限公司 inline_label_value',
    ]),
  );
});

// A lone number is cut out of the words or brackets around it. Where two numbers stand together,
// the value is kept whole, with its remark, so that neither is lost.
test.each([
  ['13800138000\n代理权限：特别授权☑', '13800138000'],
  ['家里（0513-80112233）', '0513-80112233'],
  ['13800138000、13900139000(家)', '13800138000、13900139000(家)'],
])('of %j the phone number is taken, or all that may hold one', async (value, found) => {
  expect(summary(await detect([['联系电话', value]]))).toContain(`phone ${found} label_value`);
});

// Undefined demands that nothing is found. The negative rows come close to the positive ones: 機房號
// and 实验室号 end like the headers of a room number, and 20240305 has the shape of a date.
// Traditional characters, full-width digits and a note in brackets must not hide a header.
test.each([
  ['护照号码', 'EA1234567', 'id_card'],
  ['法定代表人身份证号/护照号', 'E12345678', 'id_card'],
  ['港澳居民来往内地通行证', '01234567(B)', 'id_card'],
  ['军官证号', '军字第1234567号', 'id_card'],
  ['证件号码', '20240305', undefined],
  ['微信', 'lixy_1990', 'wechat_id'],
  ['房号', '3-1102', 'address'],
  ['室號', '３０１', 'address'],
  ['资金账号', '３０９５１８７２４６', 'securities_account'],
  ['楼层', '301', undefined],
  ['機房號', 'A1203', undefined],
  ['实验室号', 'L2031', undefined],
  ['單元房號（必填）', '2栋1单元301', 'address'],
  ['發動機號', 'BKT511959', 'cert_no'],
  ['Student No.', '2021769865', 'cert_no'],
])('the header %s alone makes %s a finding', async (header, value, type) => {
  const found = await detect([
    ['序号', header],
    ['1', value],
  ]);
  // Types are normalised before they are compared, and the set lets several matches agree on one
  // type. The 1 under 序号 must add none.
  const types = new Set(found.map((match) => normalizeEntityType(match.type)));
  expect([...types]).toEqual(type ? [type] : []);
});

test('the labels at the top of a form say nothing of the courses below it', async () => {
  // The same number stands under a varying header, with an identity label higher up in its column.
  // Under 课程编号 it must stay unfound, which shows that the upper label does not reach down; under
  // 证书编号 it is found by its nearer header.
  const form = (header: string) =>
    detect([
      ['姓名', '王小明'],
      ['身份证号', '无'],
      [header, '课程名称'],
      ['002000731', '高等数学'],
    ]);
  expect(summary(await form('课程编号'))).not.toContainEqual(expect.stringContaining('002000731'));
  expect(summary(await form('证书编号'))).toContainEqual(expect.stringContaining('002000731'));
  // The reverse case: a passport header further down replaces the course label above it.
  const students = await detect([
    ['课程编号', 'B0021'],
    ['护照号', '姓名'],
    ['002000731', '王小明'],
  ]);
  expect(summary(students)).toContainEqual(expect.stringContaining('passport 002000731'));
});

test('a title and the name of a group stand above the header of a column', async () => {
  // The row 学号 stands third, below a title and a group name, and still heads the number. The exact
  // list also shows that none of the headings is taken for a value.
  const found = await detect([['学生名册'], ['基本信息', '联系电话'], ['学号'], ['2021769865']]);
  expect(found.map(({ original }) => original)).toEqual(['2021769865']);
});

test('where each column is about somebody, the row says what of him', async () => {
  // The table is turned: the first column says what each row holds, and every further column is
  // one person. The set removes double finds of one value, and the departments must not appear.
  const found = await detect([
    ['小组情况', '组长', '组员', '组员'],
    ['姓名', '莫晓舟', '高云帆', '林思远'],
    ['学号', 'K205100471', 'K205100472', 'K205100538'],
    ['院系', '计算机', '计算机', '计算机'],
  ]);
  expect([...new Set(found.map(({ original }) => original))]).toEqual([
    ...['莫晓舟', '高云帆', '林思远'],
    ...['K205100471', 'K205100472', 'K205100538'],
  ]);
});

test('amounts are found by their table, and never where numbers are no money', async () => {
  // The shares 60 and 40 are bare numbers like the sums but belong to a percentage column. The
  // note in brackets after 400,000 is cut off.
  const matches = await detect([
    ['股东名称', '出资额', '持股比例'],
    ['某某有限公司', '600,000', '60'],
    ['某某集团', '400,000（以验资报告为准）', '40'],
  ]);
  const amounts = matches.filter(({ type }) => type === 'contract_amount');
  expect(amounts.map(({ original }) => original)).toEqual(['600,000', '400,000']);
  expect(amounts[0].meta).toMatchObject({
    source: 'table_financial_amount_docx',
    rowLabel: '某某有限公司',
    rawValue: '600,000',
  });
});

test('labels, signatures and definitions vouch for names that the model leaves', async () => {
  // The order of these rows fixes the indexes used below: the glossary alias is match 2 and the
  // first rebuilt signature is match 4. 同上 is a reference rather than a name, and 高, 中, 低 stay
  // unjoined although 高 is also a surname.
  const rows = [
    ['姓名', '张三'],
    ['经办人', '任重'],
    ['联系人', '同上'],
    ['飞马', '指', '深圳飞马科技有限公司'],
    ['李', '四', '王五'],
    ['李', '少', '恒', '张', '三', '女'],
    ['高', '中', '低'],
  ];
  const withoutModel = await detect(rows);
  expect(summary(withoutModel)).toEqual([
    'name_cn 张三 label_value',
    'name_cn 任重 label_value',
    'org_name 飞马 glossary_alias',
    'org_name 深圳飞马科技有限公司 glossary_full_org',
    'name_cn 李四 signature_fragment_reconstruction',
    'name_cn 王五 signature_fragment_reconstruction',
    'name_cn 李少恒 signature_fragment_reconstruction',
    'name_cn 张三 signature_fragment_reconstruction',
  ]);
  expect(withoutModel[2]).toMatchObject({
    confidence: 0.99,
    meta: { strictGlossaryDefinition: true, glossaryEvidence: { confirmedByDefinition: true } },
  });
  // 李 and 四 stand in columns 0 and 1; the match remembers both cells it was joined from.
  expect(withoutModel[4].meta.fragmentColumns).toEqual([0, 1]);

  useNameModel({ name_cn: ['张三'], org_name: ['深圳飞马科技有限公司'] });
  // The gap skips the second person, whom this model does not know.
  const [person, , alias, org] = await detect(rows);
  // With a model the match comes from the model, and the label is kept as its structural evidence.
  expect(person).toMatchObject({
    original: '张三',
    confidence: 0.915,
    meta: {
      source: 'table_context_ner_docx',
      structuralEvidence: { matchMode: 'label_value', label: '姓名' },
    },
  });
  expect(alias!.meta.glossaryEvidence).toMatchObject({ confirmedByNer: true, confirmedByDefinition: true });
  expect(org).toMatchObject({ original: '深圳飞马科技有限公司', confidence: 0.99 });
  // Model and definition found the same organisation; the two are merged into one match that names
  // both sources.
  expect(org!.meta.duplicateSources).toEqual(['table_context_ner_docx', 'table_glossary_docx']);
});

test('a word is a person where the others of its column are', async () => {
  // 和平 is also an ordinary word and counts as a name because of its column. In the last row 和 is
  // first a part of a name and then the word that joins two others, so the split cannot simply cut
  // at it.
  const matches = await detect([
    ['工期', '项目经理', '得分'],
    ['180日', '易中海', '92'],
    ['175日', '和平', '89'],
    ['170日', '张和平、李明和王强', '85'],
  ]);
  expect(matches.map(({ original }) => original)).toEqual(['易中海', '和平', '张和平', '李明', '王强']);
});

test('under a known header most values speak for the others', async () => {
  // The model knows two of the three firms and one of the contacts. The values it does not know
  // are accepted because of their header and neighbours.
  useNameModel({ org_name: ['青禾商贸有限公司', '澄陌机械有限公司'], name_cn: ['王建国'] });
  const rows = [
    ['单位名称', '联系人', '联系地址', '款式'],
    ['青禾商贸有限公司', '王建国', '塔影路468号', '圆领'],
    ['糖灶台', '贝壳', '粮站后面二楼', '连帽'],
    ['澄陌机械有限公司', '同上', '榆钱路17号', '立领'],
  ];
  const found = (await detect(rows)).map(({ original }) => original);
  expect(found).toEqual(expect.arrayContaining(['糖灶台', '贝壳', '粮站后面二楼']));
  // 同上 stands under a name header yet refers to the row above, and the styles stand under a header
  // that announces nothing personal.
  for (const word of ['同上', '圆领', '连帽', '立领']) expect(found).not.toContain(word);
});

// Labels and headers stand where values would be, next to other labels, so a search that trusts
// position alone would report them.
test('what a form says itself is no value', async () => {
  const rows = [
    ['姓名', '中文', '汉语拼音'],
    ['成员', '角色', '具体任务', '提交要求'],
    ['院长意见：同意推荐。签名：年月日'],
  ];
  expect(await detect(rows)).toEqual([]);
  expect(await detect([['首席设计师', '平米', '95']])).toEqual([]);
  expect(await detect([['迁入地址', '实际居住地集体户', '是否为编制内人员', '黎明']])).toEqual([]);
  const firms = await detect([['供应商', '网络通', '主办方', '腾讯会议']]);
  expect(firms.map(({ original }) => original)).toEqual(['网络通']);
});

test('a name is found beside what else its cell holds, and without a known surname among others', async () => {
  useNameModel({ name_cn: ['貌敏'] });
  // The staff number is cut from each name. In the mixed cell the name in brackets is expected
  // before the Latin one, although it stands behind it. The address under 备注 is not expected, and
  // neither are the two placeholders.
  const matches = await detect([
    ['序号', '姓名/工号', '备注'],
    ['1', '郝建民A001', '产假'],
    ['2', '排早扎B014', '返聘'],
    ['3', 'Aung Min Htet（貌敏）C003', '瑞丽市姐告国门大道12号'],
    ['4', '待补充', '无'],
    ['5', '同上', '无'],
  ]);
  expect(matches.map(({ original }) => original)).toEqual(['郝建民', '排早扎', '貌敏', 'Aung Min Htet']);
});

test('each pair of brackets in a signature holds a value', async () => {
  // The brackets are the only border between the firm and the signatory; the date behind them is
  // left out.
  const matches = await detect([['签署人：[青禾商贸有限公司][郝建民]日期：2021-03-04']]);
  expect(matches.map(({ original }) => original)).toEqual(['青禾商贸有限公司', '郝建民']);
});

test('a sum with its currency is one in any column', async () => {
  // The column counts receipts, so its header speaks against money. The currency sign outweighs
  // that, while the plain 9.11 and 2 stay unfound.
  const matches = await detect([
    ['日期', '事由', '票据张数'],
    ['9.11', '住宿', '2'],
    ['合计', '小写', '￥1,975.50'],
  ]);
  expect(matches.map(({ original }) => original)).toEqual(['￥1,975.50']);
});

test('persons under a role label are found one by one', async () => {
  useNameModel({ name_cn: ['张三', '李四'] });
  // The cell names two people and a party without a name. Two entries mean that the last part is
  // not reported, and both people keep the evidence of the label.
  const matches = await detect([['交易对方', '张三、李四和上市公司', '说明']]);
  const evidence = matches.map(({ meta }) => (meta.structuralEvidence as { matchMode: string }).matchMode);
  expect(evidence).toEqual(['label_value', 'label_value']);
});

test('columns without labels are judged by their values only when asked', async () => {
  const rows = [['6222021234567890'], ['6222021234567891'], ['无']];
  // 无 counts as a filled cell but not as a hit, hence 2 hits in 3 cells. A ratio of 2/3 is enough
  // for the column to be taken as bank cards.
  const profiled = await detect(rows, { enableColumnProfile: true });
  expect(profiled[0].meta.columnProfile).toEqual({
    type: 'bank_card',
    colIndex: 0,
    hitCount: 2,
    nonEmptyCount: 3,
    ratio: 2 / 3,
  });
  expect((await detect(rows)).some(({ meta }) => meta.columnProfile)).toBe(false);
});

// With profiling on, the stages 1 and 2 are numbers in a column of their own and could pass for
// sums.
test('a column that only counts the rows is not judged to hold amounts', async () => {
  const rows = [
    ['阶段', '交付内容', '金额（元）'],
    ['1', '需求说明', '204,000'],
    ['2', '系统上线', '408,000'],
  ];
  const matches = await detect(rows, { enableColumnProfile: true });
  expect(matches.map(({ original }) => original)).toEqual(['204,000', '408,000']);
});

test('every match gets its own place in the text of the document', async () => {
  // Built so that plain search goes astray: 1,000 is also the start of 1,000元整, the phone number
  // occurs twice, and the name is broken by a wide space. The sums start at 6 and 34, the phone at
  // 17 and again at 44.
  const body = `合同\n金额\t1,000元整\n经办\t0755-12345678\n金额\t1,000\n李　四 0755-12345678`;
  const cells = [
    ...tableOf([
      ['金额', '1,000元整'],
      ['联系电话', '0755-12345678'],
    ]),
    ...tableOf(
      [
        ['金额', '1,000'],
        ['李', '四'],
        ['金额', '7,777'],
      ],
      { tableId: 1 },
    ),
  ];
  // No options are passed, so matches are tied to the body text here, unlike in detect.
  const matches = await detectTableCellEntities(cells, body, 'docx', newNameSearch());
  for (const { original, position, meta } of matches) {
    // A name joined from cells does not occur in the body as such; its position is checked against
    // the broken form kept in meta.
    expect(body.slice(position.start, position.end)).toBe(meta.fragmentedBodyText ?? original);
  }
  const placesOf = (type: string) =>
    matches.filter((match) => match.type === type).map(({ position }) => position.start);
  // 7,777 is in the table but not in the body, so it has no place and is dropped.
  expect(matches.map(({ original }) => original)).not.toContain('7,777');
  // The shorter sum must not settle at 6, inside the longer one that already has that place.
  expect(placesOf('contract_amount')).toEqual([body.indexOf('1,000元整'), body.lastIndexOf('1,000')]);
  expect(matches.find(({ type }) => type === 'contract_amount')).toMatchObject({ original: '1,000元整' });
  // Both readings of one number stay in its cell, though it stands elsewhere too.
  expect(new Set([...placesOf('phone'), ...placesOf('landline')])).toEqual(new Set([body.indexOf('0755')]));
  expect(matches.find(({ type }) => type === 'name_cn')!.meta.fragmentedBodyText).toBe('李　四');
  expect(await detectTableCellEntities(cells, '', 'docx', newNameSearch())).toEqual([]);
});

// Widening runs both ways: in 共12345元 the single digit at [3, 4) grows to [1, 7). It takes in a
// unit, even behind a space, but stops at a tab, which parts two cells. An empty span gives
// nothing.
test.each([
  ['共1,000万元整。', 1, 6, '1,000万元整'],
  ['共12345元', 3, 4, '12345元'],
  ['100\t200', 0, 3, '100'],
  ['100 元', 0, 3, '100 元'],
  ['共1,000，', 1, 6, undefined],
  ['100', 2, 2, undefined],
])('the amount in %j at %i to %i is widened to %s', (text, start, end, expected) => {
  const wider = widenAmountSpan(text, start, end);
  expect(wider?.text).toBe(expected);
  if (wider) expect(text.slice(wider.start, wider.end)).toBe(wider.text);
});

// Single characters are names under 姓名 and 签名, or where 姓 and 名 stand side by side, but 名 without
// 姓 proves nothing. In the first list 甘 is expected once: the one under 部门 is no name.
test.each([
  [
    'some lists of people have no more than surnames',
    [
      ['姓名', '签名', '部门'],
      ['仇', '甘', '甘'],
      ['无', '有', '全'],
    ],
    ['仇', '甘'],
  ],
  [
    'others keep surname and given name apart',
    [
      ['姓', '名', '部门'],
      ['顾', '晓雯', '财务'],
      ['欧阳', '磊', '市场'],
    ],
    ['顾', '晓雯', '欧阳', '磊'],
  ],
  [
    'but a given name alone heads no column',
    [
      ['编号', '名', '部门'],
      ['1', '磊', '市场'],
    ],
    [],
  ],
])('%s', async (_, list, names) => {
  expect((await detect(list)).map(({ type, original }) => `${type} ${original}`)).toEqual(
    names.map((name) => `name_cn ${name}`),
  );
});

test('the heading makes a name of whatever stands below it', async () => {
  // The model knows none of the short forms below, so QZU, ROY, eNord and 澄美 rest on their
  // headings. 江河 stands in the hobby column and is found because the model names it.
  useNameModel({ name_cn: ['沈青', '李知秋', '莫远山', '江河'], org_name: ['青州大学'] });
  const people = await detect([
    ['姓名', '单位', '爱好'],
    ['沈青', '青州大学', '跑步'],
    ['李知秋', 'QZU', '骑行'],
    ['ROY', 'eNord', '绘画'],
    ['莫远山', '澄美', '围棋'],
    ['沈岚', '青州大学', '和江河爬山'],
  ]);
  const texts = people.map(({ original }) => original);
  expect(texts).toEqual(expect.arrayContaining(['QZU', 'ROY', 'eNord', '澄美', '江河']));
  for (const hobby of ['跑步', '骑行', '绘画', '围棋']) expect(texts).not.toContain(hobby);
  // 单位 means an employer above and a unit of measure here; the column of goods beside it and the
  // values decide which.
  const goods = await detect([
    ['货物名称', '单位', '数量'],
    ['防水卷材', '平方米', '300'],
    ['商品混凝土', '立方米', '58'],
  ]);
  expect(goods).toEqual([]);
});

test('an address ends before the telephones in its cell', async () => {
  const found = await detect([['青州分公司', '青州市锦绣路18号\n13812345678 沈先生/13912345678 白先生']]);
  const names = found.filter(({ type }) => type === 'org_name' || type === 'address');
  // Seven digits in a row would mean that a telephone was swallowed by the address or the firm.
  expect(names.map(({ original }) => original).join()).not.toMatch(/\d{7}/);
  const people = await detect([['收货地址', '石桥头东侧 13812345678 沈青 13912345678 白雪']]);
  expect(people.find(({ type }) => type === 'address')?.original).toBe('石桥头东侧');
  // Sixty numbers in a row, some 840 characters, make a search that tries every way to split them
  // run past the test's time limit.
  const many = `石桥头 ${'13812345678 / '.repeat(60)}白天打，晚上勿扰`;
  expect(await detect([['收货地址', many]]), 'read in no time').toEqual([]);
  // Here the place comes after a number, between two of them or behind the last, so stopping at
  // the first telephone would lose it. toContain leaves open how much more the match takes in.
  const between = await detect([['收货地址', '沈伯 13812345678 东坝村 13912345678']]);
  expect(between.find(({ type }) => type === 'address')?.original).toContain('东坝村');
  const behind = await detect([['收货地址', '沈伯 13812345678 东坝3栋502室']]);
  expect(behind.find(({ type }) => type === 'address')?.original).toContain('东坝3栋502室');
});

// The two errors are treated differently: one thrown by the model is absorbed and the call still
// resolves, while one thrown by onProgress has to reach the caller, since that is how a search is
// stopped.
test('a caller may end the search, which a model that fails does not', async () => {
  const rows = [['姓名', '张三', '备注', '李四住在平安里']];
  const stop = () => {
    throw new Error('stopped');
  };
  useNameModel({}, { failsOn: '李四' });
  await expect(detect(rows)).resolves.toEqual(expect.any(Array));
  useNameModel({});
  await expect(detect(rows, { onProgress: stop })).rejects.toThrow('stopped');
});
