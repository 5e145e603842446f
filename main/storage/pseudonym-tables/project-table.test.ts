import { expect, test } from 'vitest';
import { createTestTables, pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import { buildPseudonymTable } from './build-table.ts';
import { noteCopy } from './copy-notes.ts';
import { tableOfDocument } from './project-table.ts';
import type { PseudonymMappingStore } from './pseudonym-mapping-store.ts';
import { buildRestoreMapping } from './restore-mapping.ts';
import { savePseudonymMapping, saveSpreadsheetMapping } from './save-mapping.ts';

const PARTY = '【机构001】';
const FULL = '华砺(上海)钢铁有限公司';
const TYPED = '华砺（上海）钢铁有限公司';
const at = (original: string, start: number, sourceFile: string) =>
  pseudonymAt(original, PARTY, start, { sourceFile }, 'org');
const IN_CELL = at('华砺公司', 0, '台账.xlsx:1:B2:value');
const PROJECT = {
  matches: [
    at(FULL, 0, '合同.docx'),
    at('华砺公司', 20, '合同.docx'),
    at('华砺公司', 0, '合同2.md'),
    IN_CELL,
  ],
  sourceFiles: ['合同.docx', '合同2.md', '台账.xlsx'],
  tableName: '华砺案',
  scope: 'project' as const,
};

async function mappingFor(tables: PseudonymMappingStore, filePath: string, returned: string) {
  return buildRestoreMapping(tableOfDocument(await tables.readByPath(filePath), returned)).mappingData;
}

test('each document of a project gets its own forms back from the one table', async () => {
  const { tables } = await createTestTables();
  const saved = await savePseudonymMapping(tables, PROJECT);

  // The Word file knows how the name was typed, and its masking in which order the places stand.
  const typed = pseudonymAt(FULL, PARTY, 0, { restoreOriginal: TYPED }, 'org');
  const joining = {
    matches: [typed],
    sourceFile: '合同.docx',
    tableName: '华砺案',
    scope: 'project' as const,
  };
  expect(await savePseudonymMapping(tables, joining)).toEqual(saved);
  const written = ['华砺公司', TYPED].map((original) => ({ token: PARTY, original }));
  await tables.updateOccurrencesByPath(saved.filePath, written);

  const inCell = { ...IN_CELL, meta: { ...IN_CELL.meta, sourceFile: '1:B2:value' } };
  const ofSheet = { matches: [inCell], sourceFile: '台账.xlsx', tableName: '华砺案' };
  expect(await saveSpreadsheetMapping(tables, ofSheet)).toEqual(saved);
  expect(await tables.list()).toHaveLength(1);

  const queueOf = async (name: string) =>
    (await mappingFor(tables, saved.filePath, `/回件/${name}`)).occurrenceQueues?.[PARTY];
  expect(await queueOf('合同_已脱敏.docx')).toEqual(['华砺公司', TYPED]);
  expect(await mappingFor(tables, saved.filePath, '合同2_已脱敏.md')).toMatchObject({
    mappings: { [PARTY]: '华砺公司' },
    occurrenceQueues: {},
  });
  // A name that tells nothing: the documents disagree, and every place gets the full name.
  const unknown = await mappingFor(tables, saved.filePath, '回件.docx');
  expect(unknown).toMatchObject({
    mappings: { [PARTY]: expect.stringContaining('钢铁') },
    occurrenceQueues: {},
  });
  expect(unknown.excelCellQueues).toEqual({ '1:B2': { [PARTY]: ['华砺公司'] } });
});

test('a copy that did not leave takes its own notes along, and nothing that others need', async () => {
  const { tables } = await createTestTables();
  const saved = await savePseudonymMapping(tables, PROJECT);
  const read = () => tables.readByPath(saved.filePath);
  const before = await read();

  const { tableName, scope } = PROJECT;
  const again = { matches: [at(FULL, 5, '合同.docx')], sourceFile: '合同.docx', tableName, scope };
  const joined = await savePseudonymMapping(tables, { ...again, texts: { '合同.docx': FULL } });
  expect((await read()).occurrences).toHaveLength(3);
  await tables.withdraw(joined);
  const after = await read();
  expect(after.mappings).toEqual(before.mappings);
  expect(after.copies).toEqual([]);
  expect(new Set(after.occurrences)).toEqual(new Set(before.occurrences));

  // No copy has left with the second table, and nobody knows of the first.
  const second = await savePseudonymMapping(tables, PROJECT);
  tables.awaitCopies(second);
  for (const { filePath } of [saved, second]) await tables.withdrawUnused(filePath);
  expect((await tables.list()).map(({ filePath }) => filePath)).toEqual([saved.filePath]);
  const third = await savePseudonymMapping(tables, PROJECT);
  tables.awaitCopies(third);
  tables.noteCopy(third.tableName);
  await tables.withdrawUnused(third.filePath);
  expect(await tables.list()).toHaveLength(2);
});

test('pseudonyms that only the writing of a spreadsheet has joined get into the table of its project', async () => {
  const { tables } = await createTestTables();
  const saved = await savePseudonymMapping(tables, PROJECT);
  const inCell = { ...IN_CELL, meta: { ...IN_CELL.meta, sourceFile: '1:B2:value' } };
  const built = buildPseudonymTable([inCell], '台账.xlsx');
  built.mappings['【机构001】【地址001】'] = '华砺公司大楼';
  const request = { matches: [inCell], sourceFile: '台账.xlsx', tableName: '华砺案' };
  expect(await saveSpreadsheetMapping(tables, request, [], built)).toEqual(saved);
  const { mappings } = await tables.readByPath(saved.filePath);
  expect(mappings).toMatchObject({ ...built.mappings, [PARTY]: expect.stringContaining('钢铁') });
});

test('a spreadsheet with other pseudonyms than the project of that name keeps a table of its own', async () => {
  const { tables } = await createTestTables();
  await savePseudonymMapping(tables, PROJECT);
  const matches = [pseudonymAt('李四', PARTY, 0, { sourceFile: '1:B2:value' })];
  await saveSpreadsheetMapping(tables, { matches, sourceFile: '台账.xlsx', tableName: '华砺案' });
  expect((await tables.list()).map(({ scope }) => scope).sort()).toEqual(['project', 'single']);
});

test.each([
  ['合同_DOCX_已脱敏.md', '甲'],
  ['合同_已脱敏.md', '乙'],
  ['合同 (1).docx', '甲'],
  ['合同二_已脱敏.docx', undefined],
  ['张＊＊案_已脱敏.docx', '甲'],
])('whose places %s gets', (returned, original) => {
  const place = (name: string, text: string) => ({ token: PARTY, original: text, sourceFile: name });
  const table = {
    _meta: {
      scope: 'project' as const,
      sourceFiles: ['合同.docx', '合同.md'],
      outputNames: { '合同.docx': '一审/张＊＊案.docx' },
    },
    mappings: { [PARTY]: '甲乙' },
    occurrences: [place('合同.docx', '甲'), place('合同.md', '乙')],
  };
  const { occurrences = [] } = tableOfDocument(table, returned);
  expect(occurrences.length === 1 ? occurrences[0].original : undefined).toBe(original);
});

/** Of one buyer, from one template. */
const DEALS = [
  { seller: '华砺钢铁有限公司', price: '38,650元', goods: '热轧钢板', number: 'CG-2024-0117' },
  { seller: '恒锐机械有限公司', price: '1.4 万元', goods: '数控车床', number: 'CG-2024-0233' },
  { seller: '瑞丰塑料有限公司', price: '92,300元', goods: '注塑颗粒', number: 'CG-2024-0351' },
].map((deal, index) => ({
  name: `采购合同${index + 1}.docx`,
  masks: { [deal.seller]: `【乙方某公司${'一二三'[index]}】`, [deal.price]: `【金额00${index + 1}】` },
  clauses: [
    `合同编号：${deal.number}`,
    `甲方向${deal.seller}采购${deal.goods}，总价为${deal.price}。`,
    `${deal.seller}应在收到甲方通知后十日内将${deal.goods}运至甲方仓库。`,
    '甲方应在验收合格后三十日内支付全部货款，逾期每日按未付款项的万分之五支付违约金。',
  ],
}));
const masked = ({ masks, clauses }: (typeof DEALS)[number]) =>
  clauses.map((clause) =>
    Object.entries(masks).reduce((text, [original, token]) => text.replaceAll(original, token), clause),
  );
const TOKENS = DEALS.flatMap(({ masks }) => Object.values(masks));
const NEW_CLAUSE = `${TOKENS.join('、')}均已知悉本条。`;
const [FIRST, SECOND, THIRD] = DEALS.map(masked);
const MUCH_NEW = [
  NEW_CLAUSE,
  '质量保证期为二十四个月，自最终验收之日起计算，期内出现的缺陷由供货一方免费修理或者更换。',
  '双方因履行本条发生争议的，先行协商；协商不成的，任何一方均可向被告住所地的人民法院提起诉讼。',
  '因不可抗力不能履行的，受影响的一方应当及时通知对方，并在合理期限内提供有关机构出具的证明文件。',
  '未经对方书面同意，任何一方不得将权利义务转让给第三人，也不得向他人披露因签约知悉的商业秘密。',
];

test.each<[string, string[], number[], string?]>([
  ['a contract with a new clause', [...SECOND, NEW_CLAUSE], [1]],
  ['one with a clause of its own for the wrong seller', [...SECOND, FIRST[2], NEW_CLAUSE], [1]],
  ['one that has grown, under its name', [...SECOND, ...MUCH_NEW], [1], '采购合同2_已脱敏.docx'],
  ['two that were joined', [...SECOND, ...THIRD, NEW_CLAUSE], [1, 2]],
  ['a report', ['三份合同的比较', NEW_CLAUSE, '三家供应商的价格差异明显，建议集中议价。'], [0, 1, 2]],
  ['a report that quotes a whole contract', [...SECOND, ...MUCH_NEW], [0, 1, 2]],
  ['a report that quotes the template', [FIRST[3], '违约金偏低。', NEW_CLAUSE], [0, 1, 2]],
])('%s gets back only what left with it', async (_, lines, contracts, returned = '返回稿.docx') => {
  const { tables } = await createTestTables();
  const matches = DEALS.flatMap(({ name, masks, clauses }) =>
    Object.entries(masks).map(([original, token]) =>
      pseudonymAt(original, token, clauses.join('\n').indexOf(original), { sourceFile: name }),
    ),
  );
  const texts = Object.fromEntries(DEALS.map(({ name, clauses }) => [name, clauses.join('\n')]));
  const sourceFiles = Object.keys(texts);
  const request = { matches, texts, sourceFiles, tableName: '采购', scope: 'project' as const };
  const { filePath } = await savePseudonymMapping(tables, request);
  const stored = await tables.readByPath(filePath);
  const table = tableOfDocument(stored, returned, lines.join('\n'));
  const own = contracts.flatMap((index) => Object.values(DEALS[index].masks));
  expect(Object.keys(buildRestoreMapping(table).mappingData.mappings).sort()).toEqual(own.toSorted());
  const others = TOKENS.filter((token) => !own.includes(token));
  expect(table.foreignTokens?.toSorted() ?? []).toEqual(others.toSorted());
  const report = buildRestoreMapping(tableOfDocument(stored, returned, lines.join('\n'), true));
  expect(Object.keys(report.mappingData.mappings).sort()).toEqual(TOKENS.toSorted());
});

const GUARANTOR = '【保证人李某】';
const TERMS = [
  ...MUCH_NEW.slice(1),
  '供货一方逾期交付超过三十日的，采购一方有权解除，并要求返还已付款项以及赔偿由此产生的全部损失。',
];
const GUARANTEE = [
  `${GUARANTOR}对买方在主债权项下的全部付款义务承担连带责任保证，保证期间为债务履行期限届满之日起三年。`,
  '债权人许可转移债务而未经保证人书面同意的，保证人对未经其同意转移的部分不再承担保证责任。',
];

test.each([
  ['a passage of a longer document', [SECOND, [...GUARANTEE, ...TERMS]], [...SECOND, ...GUARANTEE]],
  [
    'a clause of the later draft, in other words',
    [TERMS, [...TERMS, GUARANTEE[0]]],
    [...TERMS, `${GUARANTOR}另行提供担保。`],
  ],
])('who left with %s comes back with it', async (_, [first, second], returned) => {
  const texts = { '合同一.docx': first.join('\n'), '合同二.docx': second.join('\n') };
  const start = texts['合同二.docx'].indexOf(GUARANTOR);
  const matches = [
    pseudonymAt('王芳', '【买方王某】', 0, { sourceFile: '合同一.docx' }),
    pseudonymAt(GUARANTOR, GUARANTOR, start, { sourceFile: '合同二.docx' }),
  ];
  const { tables } = await createTestTables();
  const request = { matches, texts, sourceFiles: Object.keys(texts), scope: 'project' as const };
  const { filePath } = await savePseudonymMapping(tables, request);
  const table = tableOfDocument(await tables.readByPath(filePath), '返回稿.docx', returned.join('\n'));
  expect(table.foreignTokens ?? []).not.toContain(GUARANTOR);
});

test.each<[string, number[]]>([
  ['催告函2.docx', [1]],
  ['返回稿.docx', [0, 1]],
])(
  'of two letters that differ in their addressee alone, %s gets back what its name says',
  async (returned, letters) => {
    const { tables } = await createTestTables();
    const masks = [
      ['张建军', '【张某】'],
      ['李秀兰', '【李某】'],
    ];
    const body = '贵方至今未付清上述工程款，请于收到本函之日起七日内付清，逾期我方将依法提起诉讼。';
    const names = ['催告函1.docx', '催告函2.docx'];
    const sourceFiles = names;
    const texts = Object.fromEntries(
      names.map((name, index) => [name, `债务人：${masks[index][0]}。${body}`]),
    );
    const matches = masks.map(([original, token], index) =>
      pseudonymAt(original, token, 4, { sourceFile: names[index] }),
    );
    const request = { matches, texts, sourceFiles, tableName: '催告', scope: 'project' as const };
    const { filePath } = await savePseudonymMapping(tables, request);
    const text = `债务人：【李某】。${body}【张某】、【李某】均应付款。`;
    const table = tableOfDocument(await tables.readByPath(filePath), returned, text);
    const { mappings } = buildRestoreMapping(table).mappingData;
    expect(Object.keys(mappings).sort()).toEqual(letters.map((index) => masks[index][1]).sort());
  },
);

test('who restores a document once more gets nothing into it that the first time has left out', async () => {
  const sellers = { '【乙方某公司一】': '华砺钢铁有限公司', '【乙方某公司二】': '恒锐机械有限公司' };
  const contractOf = (seller: string) =>
    [`甲方向${seller}采购货物，`, `货款由甲方汇入${seller}的账户，`, `${seller}收款后十日内交货，`].join('');
  const names = ['合同1.docx', '合同2.docx'];
  const originals = Object.values(sellers);
  const texts = Object.fromEntries(names.map((name, index) => [name, contractOf(originals[index])]));
  const matches = Object.entries(sellers).map(([token, original], index) =>
    pseudonymAt(original, token, 4, { sourceFile: names[index] }, 'org'),
  );
  const { tables } = await createTestTables();
  const request = { matches, texts, sourceFiles: names, scope: 'project' as const };
  const { filePath } = await savePseudonymMapping(tables, request);
  const table = await tables.readByPath(filePath);
  for (const second of ['【乙方某公司二】', '恒锐机械有限公司']) {
    const text = `${contractOf(second)}【乙方某公司一】保修。`;
    expect(tableOfDocument(table, '合同2_已还原.docx', text).foreignTokens).toEqual(['【乙方某公司一】']);
  }
});

test('what another document calls its party is an ordinary word in this one, also when all names are asked for', () => {
  const words = ['甲', '出借人', '原告', '目标公司', 'Buyer', '公司', '100'];
  const names = ['星辰公司', 'Tom Lee', '【甲】'];
  const own = { token: '【赵某】', original: '赵敏', sourceFile: '合同1.docx' };
  const others = [...words, ...names].map((token) => ({ token, original: '钱进', sourceFile: '合同2.docx' }));
  const occurrences = [own, ...others];
  const text =
    '【赵某】应于收到货物后七日内付清全部货款，逾期的按日支付违约金，并承担由此产生的全部费用和损失。';
  const table = {
    _meta: { scope: 'project' as const, sourceFiles: ['合同1.docx', '合同2.docx'] },
    mappings: Object.fromEntries(occurrences.map(({ token, original }) => [token, original])),
    occurrences,
    copies: [noteCopy('合同1.docx', text, [], []).copy],
  };
  const asked = tableOfDocument(table, '合同1_已脱敏.docx', text);
  expect(Object.keys(asked.mappings)).toEqual([]);
  expect(asked.foreignTokens).toEqual(names);
  const whole = tableOfDocument(table, '合同1_已脱敏.docx', text, true);
  expect(Object.keys(whole.mappings).sort()).toEqual(names.toSorted());
  expect(whole.foreignTokens).toEqual([]);
});
