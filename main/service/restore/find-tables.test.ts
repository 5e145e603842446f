import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import type { PseudonymMappingStore } from '#main/storage/pseudonym-tables/pseudonym-mapping-store.ts';
import { savePseudonymMapping } from '#main/storage/pseudonym-tables/save-mapping.ts';
import { createTestTables, pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { findRestoreTables } from './find-tables.ts';

const FILE = '起诉状.md';
const FIGURES = '货款38,250元应于2024年3月5日付清，合同编号HT-20240118。';
const OTHER_FIGURES = '租金5,230元付至2024年6月7日，押金收据编号20230917。';
const TEMPLATE = (name: string, phone: string, facts: string, figures = FIGURES) =>
  `原告${name}，电话${phone}，向本院提出诉讼请求。事实与理由：${facts}，经多次催告仍未履行。${figures}`;
const STEEL = '双方于三月签订钢材买卖合同，约定月底之前交付';
const CLOTH = '双方因房屋租赁押金的退还发生争议，至今没有结果';
const TERMS =
  '双方还约定了质量标准、验收程序、运输方式、保险责任、违约金的计算以及争议的管辖法院，并各执一份原件。' +
  '收货后七日内未提异议的视为合格，逾期付款每日按万分之五计付利息，不可抗力须在三日内书面告知对方';

/** The table of a document that left with this text, and the copy of it. */
async function leaves(
  tables: PseudonymMappingStore,
  facts: string,
  [name, phone]: [string, string],
  { isNoted = true, token = '【姓名001】', figures = FIGURES } = {},
) {
  const text = TEMPLATE(name, phone, facts, figures);
  const matches = [pseudonymAt(name, token, 2), pseudonymAt(phone, '【联系001】', 8, {}, 'phone')];
  const { filePath } = await savePseudonymMapping(tables, {
    ...{ matches, sourceFile: FILE },
    ...(isNoted && { texts: { [FILE]: text } }),
  });
  return { filePath, copy: text.replace(name, token).replace(phone, '【联系001】') };
}

async function finds(tables: PseudonymMappingStore, ...texts: string[]) {
  const folder = await temporaryFolder();
  const inputPaths = texts.map((_, index) => join(folder, `回件${index}.md`));
  for (const [index, path] of inputPaths.entries()) await writeFile(path, texts[index]);
  return findRestoreTables({ inputPaths }, tables, new LegacyOfficeService());
}

const [WANG, LI]: [string, string][] = [
  ['王建国', '13812345678'],
  ['李小明', '13987654321'],
];

test('of two documents of one name each leads to its own table, under any name and edited', async () => {
  const { tables } = await createTestTables();
  const steel = await leaves(tables, STEEL, WANG);
  const cloth = await leaves(tables, CLOTH, LI, { figures: OTHER_FIGURES });
  for (const { filePath, copy } of [steel, cloth]) {
    const found = await finds(
      tables,
      `2. ${copy.replace('【联系001】', '$&[^1]').replace('多次催告', '书面催告')}`,
    );
    expect(found).toMatchObject({ matchedPath: filePath, tokenCount: 2 });
    expect(found.tables[0].filePath).toBe(filePath);
  }
  expect((await finds(tables, steel.copy)).tables.map(({ names }) => names)).toEqual([WANG, LI]);
  // As the text of a PDF, or as assistants like to write.
  const spaced = steel.copy.replace(/(?<=\d)(?=[年月日】])|(?<=[年月名系])(?=\d)/g, ' ');
  expect(spaced).toMatch(/【姓名 001 】.*2024 年 3 月 5 日/);
  expect(await finds(tables, spaced)).toMatchObject({ matchedPath: steel.filePath, tokenCount: 2 });

  const [written, traditional] = ['诉讼请说时双经货号电话姓联系应与', '訴訟請說時雙經貨號電話姓聯繫應與'];
  const converted = steel.copy.replace(/./gs, (sign) => traditional[written.indexOf(sign)] ?? sign);
  expect(converted).toContain('【聯繫001】');
  expect(await finds(tables, converted)).toMatchObject({ matchedPath: steel.filePath, tokenCount: 2 });

  // Two at once, or joined by an assistant, belong to neither.
  for (const [doubt, ...texts] of [
    ['divided', steel.copy, cloth.copy],
    ['divided', steel.copy, '第三份文档，没有假名。', cloth.copy],
    ['mixed', steel.copy + cloth.copy],
  ]) {
    const found = await finds(tables, ...texts);
    expect(found).toMatchObject({ doubt });
    expect(found).not.toHaveProperty('matchedPath');
  }
  expect(await finds(tables, steel.copy, steel.copy)).toHaveProperty('matchedPath', steel.filePath);
});

test('a like document whose own table is on another computer is left to the user', async () => {
  const { tables } = await createTestTables();
  const { filePath, copy } = await leaves(tables, STEEL, WANG);
  expect(await finds(tables, copy.replace('38,250', '38250'))).toHaveProperty('matchedPath', filePath);
  for (const elsewhere of [copy.replace('3月5日', '4月8日'), copy.replace(FIGURES, '')]) {
    const found = await finds(tables, elsewhere);
    expect(found).toMatchObject({ tokenCount: 2, tables: [{ filePath, names: WANG, knownTokens: 2 }] });
    expect(found).not.toHaveProperty('matchedPath');
  }
  // The same document has left from there as well, with other pseudonyms.
  const again = copy.replace('原告【姓名001】', '原告【姓名002】与【姓名001】');
  expect(await finds(tables, again)).not.toHaveProperty('matchedPath');
  // A form in which everything else was masked is the same for everybody.
  const form = `委托人【姓名001】委托本所律师代理与对方的买卖合同纠纷一案，代理权限为特别授权。`;
  const matches = [pseudonymAt(WANG[0], '【姓名001】', 3)];
  const texts = { [FILE]: form.replace('【姓名001】', WANG[0]) };
  await savePseudonymMapping(tables, { matches, sourceFile: FILE, texts });
  expect(await finds(tables, form)).not.toHaveProperty('matchedPath');
});

test('a contract whose number no earlier version noted is known by its other figures', async () => {
  const { tables } = await createTestTables();
  const figures = '编号：CG-2025-015，货款38,250元应于2024年3月5日付清，收据编号20230917。';
  const { filePath, copy } = await leaves(tables, STEEL, WANG, { figures });
  expect(await finds(tables, copy.replace('编号', '合同编号'))).toHaveProperty('matchedPath', filePath);
});

test('an edited document belongs to the only table that knows all its people, the most frequent named first', async () => {
  const { tables } = await createTestTables();
  const tokens = { 赵建国: '【原告赵某】', 钱小明: '【被告钱某】', 孙志强: '【孙某1】' };
  const text = `原告赵建国与被告钱小明签订钢材买卖合同，由证人孙志强负责交付。钱小明提走货物以后至今没有付款。${FIGURES}`;
  const leavesAs = (people: Record<string, string>) => {
    const matches = Object.entries(people).flatMap(([name, token]) =>
      [...text.matchAll(new RegExp(name, 'g'))].map(({ index }) => pseudonymAt(name, token, index)),
    );
    return savePseudonymMapping(tables, { matches, sourceFile: FILE, texts: { [FILE]: text } });
  };
  const copy = Object.entries(tokens).reduce((read, [name, token]) => read.replaceAll(name, token), text);
  const edited = `${copy}本案已于2024年9月3日受理。`;

  const { 孙志强: _, ...parties } = tokens;
  await leavesAs(parties);
  const { filePath } = await leavesAs(tokens);
  const found = await finds(tables, edited);
  expect(found).toHaveProperty('matchedPath', filePath);
  expect(found.tables.map(({ names }) => names[0])).toEqual(['钱小明', '钱小明']);
  // Another client's copy of the same form, from another computer.
  expect(await finds(tables, edited.replace('3月5日', '4月8日'))).not.toHaveProperty('matchedPath');

  await savePseudonymMapping(tables, {
    matches: Object.values(tokens).map((token, index) =>
      pseudonymAt(['赵丽', '钱进', '孙洋'][index], token, index),
    ),
    sourceFile: FILE,
  });
  expect(await finds(tables, edited)).not.toHaveProperty('matchedPath');
});

test('an untouched contract belongs to the only table that knows it, by one date and three surnames', async () => {
  const { tables } = await createTestTables();
  const text =
    '甲方代表赵建国，乙方代表钱小明。乙方将设备运至甲方工厂并由孙立安装调试，签订日期：2024年3月5日。';
  const people = [
    ['赵建国', '【赵某1】'],
    ['钱小明', '【钱某1】'],
    ['孙立', '【孙某1】'],
  ];
  const matches = people.map(([name, token]) => pseudonymAt(name, token, text.indexOf(name)));
  const { filePath } = await savePseudonymMapping(tables, {
    matches,
    sourceFile: FILE,
    texts: { [FILE]: text },
  });
  const copy = people.reduce((written, [name, token]) => written.replace(name, token), text);
  expect(await finds(tables, copy)).toHaveProperty('matchedPath', filePath);
  for (const other of [copy.replace('3月5日', '4月8日'), copy.replace('安装调试', '调试')])
    expect(await finds(tables, other)).not.toHaveProperty('matchedPath');

  await savePseudonymMapping(tables, {
    matches: people.map(([, token], index) => pseudonymAt(`${token[1]}丽`, token, index * 2)),
    sourceFile: FILE,
  });
  expect(await finds(tables, copy)).not.toHaveProperty('matchedPath');
});

test('the lawyers who sign for every client of a day prove nothing', async () => {
  const { tables } = await createTestTables();
  const client = '青州霁川贸易有限公司';
  const text = `委托人${client}，受托人指派赵建国、钱小明、孙立担任代理人，代理权限为特别授权，签订日期：2024年3月5日。`;
  const people = ['赵建国', '钱小明', '孙立'].map((name) => [name, `【${name[0]}某1】`]);
  const matches = [
    pseudonymAt(client, '【公司001】', text.indexOf(client), {}, 'org_name'),
    ...people.map(([name, token]) => pseudonymAt(name, token, text.indexOf(name))),
  ];
  await savePseudonymMapping(tables, { matches, sourceFile: FILE, texts: { [FILE]: text } });
  const ofOther = [[client, '【公司001】'], ...people].reduce(
    (copy, [name, token]) => copy.replace(name, token),
    text,
  );
  expect(await finds(tables, ofOther)).not.toHaveProperty('matchedPath');
});

test.each<[what: string, isKnown: boolean, ofOne: string, ofOther?: string]>([
  ['nothing but dates', false, '分别于2026年2月9日、2026年4月13日、2026年7月20日和2026年10月12日交货。'],
  ['what the client builds and orders', false, '项目编号：XM20257731，型号HX-4520，1220×2440，符合ISO9001。'],
  ['the contract under which both stand', false, '主合同编号：〔2025〕青借字第0132号。'],
  ['those who sign for the client', false, '甲方代表陈立行、联系人田禾。'],
  ['a number', true, '合同编号：CG-2025-015', '合同编号：CG-2025-016'],
  ['a number with Chinese signs', true, '合同编号：青采〔2025〕第015号', '合同编号：青采〔2025〕第016号'],
  ['a sum', true, '总价38650元。', '总价12580元。'],
  [
    'people of both sides',
    true,
    '甲方代表陈立行，乙方代表钱小明、孙立。',
    '甲方代表陈立行，乙方代表赵丽、周进。',
  ],
])('contracts of one client and day are told apart by %s: %s', async (_, isKnown, ofOne, ofOther = ofOne) => {
  const { tables } = await createTestTables();
  const [client, supplier] = ['青州霁川食品有限公司', '临沂澄海包装有限公司'];
  const textWith = (more: string) =>
    `甲方（采购方）：${client}\n乙方（供应方）：${supplier}\n${more}\n乙方将包装材料运至甲方指定的仓库，甲方验收合格后付款。` +
    '合同期限自2026年1月5日起至2026年12月31日止，签订日期：2025年12月22日';
  const tokens = [
    [client, '【机构001】'],
    [supplier, '【机构002】'],
    ...['陈立行', '田禾', '钱小明', '孙立', '赵丽', '周进'].map((name) => [name, `【${name[0]}某1】`]),
  ];
  const text = textWith(ofOne);
  const matches = tokens.flatMap(([name, token]) =>
    text.includes(name)
      ? pseudonymAt(name, token, text.indexOf(name), {}, token.includes('机构') ? 'org_name' : 'name_cn')
      : [],
  );
  const { filePath } = await savePseudonymMapping(tables, {
    ...{ matches, sourceFile: FILE, texts: { [FILE]: text } },
  });
  // That of the other supplier was masked on another computer.
  const [own, foreign] = [ofOne, ofOther].map((more) =>
    tokens.reduce((copy, [name, token]) => copy.replaceAll(name, token), textWith(more)),
  );
  expect((await finds(tables, own)).matchedPath).toBe(isKnown ? filePath : undefined);
  if (foreign !== own) expect(await finds(tables, foreign)).not.toHaveProperty('matchedPath');
});

test('figures that a document has whoever its client is prove nothing', async () => {
  const { tables } = await createTestTables();
  const form = (name: string, figures: string) =>
    `委托人${name}因买卖合同纠纷一案，委托本所律师为诉讼代理人，代理权限为特别授权。${figures}`;
  const leavesWith = async (name: string, figures: string) => {
    const text = form(name, figures);
    const matches = [pseudonymAt(name, '【姓名001】', 3)];
    const fee = text.indexOf('差旅费');
    if (fee >= 0) matches.push(pseudonymAt('差旅费', '【其他001】', fee, {}, 'other'));
    await savePseudonymMapping(tables, { matches, sourceFile: FILE, texts: { [FILE]: text } });
  };
  const returned = async (figures: string) => finds(tables, form('【姓名001】', figures));
  const law =
    '依据民法典第1165条、自2024年1月1日起施行的民事诉讼法，本表于2023年5月18日启用，收费标准为50000元、120000元，电话010-85251234。';
  await leavesWith(WANG[0], law);
  expect(await returned(law)).not.toHaveProperty('matchedPath');

  // Only a second client shows that these come from the letterhead.
  const letterhead = '本所于1998年3月12日成立，许可文号31101199, 编码20987543。';
  await leavesWith(WANG[0], letterhead);
  await leavesWith(WANG[0], `${letterhead}另收取差旅费。`);
  expect(await returned(letterhead)).toHaveProperty('matchedPath');
  await leavesWith(LI[0], `${letterhead}另收取差旅费。`);
  expect(await returned(letterhead)).not.toHaveProperty('matchedPath');

  // Nor does it say anything against them that a ledger of another client has the same dates.
  const facts = '货款30250元应于2024年3月5日付清，逾期的自2024年4月18日起计付利息。';
  await leavesWith(WANG[0], facts);
  await leavesWith(LI[0], '收支明细：2024年3月5日购入办公用品，2024年4月18日支付房屋租金。');
  expect(await returned(facts)).toHaveProperty('matchedPath');
});

test('another export of the same document, which numbered its people differently, is left to the user', async () => {
  const { tables } = await createTestTables();
  const text = `${WANG[0]}向${LI[0]}购买钢材，收到货物的${WANG[0]}至今没有付款给${LI[0]}。${FIGURES}`;
  const matches = [pseudonymAt(WANG[0], '【姓名001】', 0), pseudonymAt(LI[0], '【姓名002】', 4)];
  await savePseudonymMapping(tables, { matches, sourceFile: FILE, texts: { [FILE]: text } });
  const copyWith = (first: string, second: string) =>
    text.replaceAll(WANG[0], first).replaceAll(LI[0], second);
  expect(await finds(tables, copyWith('【姓名001】', '【姓名002】'))).toHaveProperty('matchedPath');
  expect(await finds(tables, copyWith('【姓名002】', '【姓名001】'))).not.toHaveProperty('matchedPath');
});

test('a passage from the copy of another client is pointed out', async () => {
  const { tables } = await createTestTables();
  const steel = await leaves(tables, `${STEEL}。${TERMS}`, WANG);
  const cloth = await leaves(tables, CLOTH, LI, { figures: OTHER_FIGURES });
  const passage = cloth.copy.slice(cloth.copy.indexOf('事实'), cloth.copy.indexOf('，经'));
  const quoting = await finds(tables, `${steel.copy}另案：${passage}，【联系001】。`);
  expect(quoting).toMatchObject({ matchedPath: steel.filePath, doubt: 'mixed' });
  expect(await finds(tables, `${steel.copy}另附清单。`)).not.toHaveProperty('doubt');
  // Without figures nothing proves whose it is, but it was not joined from both either.
  const unproven = await finds(tables, `${steel.copy.replace(FIGURES, '')}另案：${passage}`);
  expect(unproven).toMatchObject({ doubt: 'mixed' });
  expect(unproven).not.toHaveProperty('matchedPath');
});

test('no table is chosen beforehand for joined copies in which a pseudonym means two people', async () => {
  const { tables } = await createTestTables();
  const facts = `${STEEL}。${TERMS}`;
  const { copy } = await leaves(tables, facts, WANG);
  const receipt = (name: string) =>
    `今收到${name}交来的部分货款，其余部分由其在月底之前转入本公司的账户。2024年3月5日`;
  const matches = [pseudonymAt(LI[0], '【姓名001】', 3)];
  const texts = { '收条.md': receipt(LI[0]) };
  await savePseudonymMapping(tables, { matches, sourceFile: '收条.md', texts });
  const returned = receipt('【姓名001】');
  for (const text of [copy + returned, returned + copy]) {
    const found = await finds(tables, text);
    expect(found).toHaveProperty('doubt', 'mixed');
    expect(found).not.toHaveProperty('matchedPath');
  }
  // The same form, filled in anew.
  expect(await finds(tables, copy + receipt('买受人'))).toHaveProperty('doubt', 'mixed');
  // In both copies the pseudonyms stand for the same people.
  const { tables: agreeing } = await createTestTables();
  await leaves(agreeing, facts, WANG);
  const own = { matches: [pseudonymAt(WANG[0], '【姓名001】', 3)], texts: { '收条.md': receipt(WANG[0]) } };
  await savePseudonymMapping(agreeing, { ...own, sourceFile: '收条.md' });
  expect(await finds(agreeing, copy + returned)).toHaveProperty('matchedPath');
});

test('a clause that another client has too, from a template, neither joins nor divides what came back', async () => {
  const clause =
    '双方对在履行中知悉的商业秘密负有保密义务，该义务在合同终止后继续有效三年，违反的应赔偿全部损失。';
  const forOther = { figures: `${OTHER_FIGURES}${clause}` };
  const { tables } = await createTestTables();
  const { copy } = await leaves(tables, STEEL, WANG);
  await leaves(tables, STEEL, LI, forOther);
  expect(await finds(tables, copy + clause)).toHaveProperty('doubt', 'mixed');

  // Nor does it when another document of the batch has it.
  const { tables: ofBatch } = await createTestTables();
  const second = `${TEMPLATE('赵志强', '【联系002】', STEEL, '')}${clause}`;
  await savePseudonymMapping(ofBatch, {
    ...{ scope: 'project', sourceFiles: [FILE, '笔录.md'] },
    texts: { [FILE]: TEMPLATE(...WANG, STEEL), '笔录.md': second },
    matches: [
      pseudonymAt(WANG[0], '【姓名001】', 2, { sourceFile: FILE }),
      pseudonymAt(WANG[1], '【联系001】', 8, { sourceFile: FILE }, 'phone'),
      pseudonymAt('赵志强', '【姓名002】', 2, { sourceFile: '笔录.md' }),
    ],
  });
  await leaves(ofBatch, STEEL, LI, forOther);
  const found = await finds(ofBatch, copy + clause, second.replace('赵志强', '【姓名002】'));
  expect(found).toHaveProperty('doubt', 'mixed');
});

test('where texts are alike the user chooses, unless both tables say the same', async () => {
  const { tables } = await createTestTables();
  const first = await leaves(tables, STEEL, WANG);
  const again = await leaves(tables, STEEL, WANG);
  expect([first.filePath, again.filePath]).toContain((await finds(tables, first.copy)).matchedPath);
  await leaves(tables, STEEL, LI);
  const found = await finds(tables, first.copy);
  expect(found).not.toHaveProperty('matchedPath');
  expect(found.tables).toHaveLength(3);
});

test('a document from before tables had notes is not taken for its like', async () => {
  const { tables } = await createTestTables();
  const old = await leaves(tables, STEEL, LI, { isNoted: false });
  await leaves(tables, STEEL, WANG);
  expect(await finds(tables, old.copy)).not.toHaveProperty('matchedPath');
});

test('clauses that a deletion brought together, as in another document, prove nothing', async () => {
  const { tables } = await createTestTables();
  const clauses = [
    '乙方应当于每月五日之前支付当月租金。',
    '任何一方不得转让本合同项下的权利。',
    '押金在合同终止之后七日内退还。',
  ];
  const copies: string[] = [];
  for (const [name, own] of [
    ['王建国', clauses],
    ['李小明', [clauses[0], clauses[2]]],
  ] as const) {
    const text = `承租人${name}同意以下条款。${own.join('')}${FIGURES}`;
    const matches = [pseudonymAt(name, '【姓名001】', 3)];
    await savePseudonymMapping(tables, { matches, sourceFile: FILE, texts: { [FILE]: text } });
    copies.push(text.replace(name, '【姓名001】'));
  }
  const shortened = copies[0].replace(clauses[1], '').replace('同意以下条款', '签字');
  expect(await finds(tables, shortened)).not.toHaveProperty('matchedPath');
});

test('a copy of an earlier export leads to the table of that export', async () => {
  const { tables } = await createTestTables();
  const text = `${WANG[0]}与${LI[0]}于三月签订钢材买卖合同，${LI[0]}收款后至今没有交付货物。${FIGURES}`;
  const paths: string[] = [];
  for (const names of [
    [WANG[0], LI[0]],
    [LI[0], WANG[0]],
  ]) {
    const matches = names.map((name, index) =>
      pseudonymAt(name, `【姓名00${index + 1}】`, text.indexOf(name)),
    );
    paths.push(
      (await savePseudonymMapping(tables, { matches, sourceFile: FILE, texts: { [FILE]: text } })).filePath,
    );
  }
  const copy = text.replace(WANG[0], '【姓名001】').replaceAll(LI[0], '【姓名002】');
  expect((await finds(tables, copy)).matchedPath).toBe(paths[0]);
});

test('equal pseudonyms, or the name of the file, prove nothing', async () => {
  const { tables } = await createTestTables();
  const { filePath, copy } = await leaves(tables, STEEL, WANG, { isNoted: false });
  expect(await finds(tables, copy)).toMatchObject({ tables: [{ filePath, names: WANG, knownTokens: 2 }] });
  expect(await finds(tables, copy)).not.toHaveProperty('matchedPath');
  expect(await finds(tables, '没有假名的文档。')).toMatchObject({
    tokenCount: 0,
    tables: [{ knownTokens: 0 }],
  });
  expect(await finds(tables, '【姓名009】')).toMatchObject({ tokenCount: 1, tables: [{ knownTokens: 0 }] });
});
