import { expect, test } from 'vitest';
import { pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import { buildPseudonymTable } from './build-table.ts';
import { buildRestoreMapping } from './restore-mapping.ts';

const COMPANY = '星河科技有限公司';
const vague = (masked: string) => pseudonymAt('123万元', masked, 90, { mixedAction: 'amount_fuzz' });

test('a token gets its longest original, and keeps each form and place', () => {
  const table = buildPseudonymTable(
    [
      pseudonymAt('张 三', '【姓名001】', 30),
      pseudonymAt('星河科技', '【机构001】', 20, { fullName: COMPANY, subjectId: 's1' }, 'org'),
      pseudonymAt('**', '【姓名001】', 10, { restoreOriginal: '张三' }),
      pseudonymAt('李四', 'constructor', 40),
      pseudonymAt('王五', '王*', 50, { mixedAction: 'partial_star' }),
      vague('约一百万元'),
    ],
    '合同.docx',
  );
  expect(table.mappings).toEqual({ '【姓名001】': '张三', '【机构001】': COMPANY, constructor: '李四' });
  expect(table._meta).toMatchObject({
    totalMappings: 3,
    byType: { name_cn: 2, org: 1 },
    irreversibleAmountCount: 1,
  });
  expect(table.occurrences?.map(({ original }) => original)).toEqual(['张三', '星河科技', '张 三', '李四']);
  expect(table.details?.[0].forms).toHaveLength(2);
  expect(table.entityMap?.['【机构001】']).toMatchObject({
    subjectIds: ['s1'],
    forms: [{ original: '星河科技', role: 'definedAlias', aliasOf: COMPANY, count: 1 }],
  });
});

test.each([
  ['overlap', pseudonymAt('公司大楼', '【地址001】', 7, {}, 'address'), '张三公司大楼'],
  ['disagree', pseudonymAt('工厂大楼', '【地址001】', 7, {}, 'address'), undefined],
  ['only touch', pseudonymAt('大楼', '【地址001】', 9, {}, 'address'), undefined],
  ['are in two files', pseudonymAt('公司大楼', '【地址001】', 7, { sourceFile: 'b' }, 'address'), undefined],
])('the joined key of two entities that %s', (_how, second, original) => {
  const { mappings } = buildPseudonymTable([second, pseudonymAt('张三公司', '【机构001】', 5, {}, 'org')]);
  expect(mappings['【机构001】【地址001】']).toBe(original);
});

test('the joined key is what a file shows of pseudonyms that overlap', () => {
  const { mappings } = buildPseudonymTable([
    ...[
      pseudonymAt('人民币50万元', '【金额001】', 0),
      pseudonymAt('50万元账号', '【其他001】', 3, {}, 'other'),
    ],
    ...[pseudonymAt('元账号', '【元某1】', 6), pseudonymAt('王建', '【王某1】', 20)],
    ...[pseudonymAt('建国', '【建某1】', 21), { ...pseudonymAt('国于', '**', 22), meta: {} }],
    ...[pseudonymAt('致Tom', '【致某1】', 30), pseudonymAt('Tom Lee', '【姓名001】', 31)],
  ]);
  expect(Object.entries(mappings).filter(([token]) => /】【/.test(token))).toEqual([
    ['【金额001】【其他001】', '人民币50万元账号'],
    ['【王某1】【*某1】', '王建国'],
    ['【致某1】【姓名001】', '致Tom Lee'],
  ]);
});

test('what masks leave of two pseudonyms alike comes back as neither person', () => {
  const { mappings } = buildPseudonymTable([
    ...[{ ...pseudonymAt('送交王', '***', 0), meta: {} }, pseudonymAt('王建', '【王某1】', 2)],
    ...[{ ...pseudonymAt('送交李', '***', 6), meta: {} }, pseudonymAt('李明明', '【李某1】', 8)],
  ]);
  expect(mappings).toEqual({ '【王某1】': '王建', '【李某1】': '李明明' });
});

test('what the user corrected comes back, not what recognition read', () => {
  const ocrTextCorrection = {
    recognizedText: '王建圆',
    correctedText: '王建国',
    originalType: 'name_cn',
    correctedType: 'name_cn',
    source: 'manual-draw',
    correctedAt: '',
  } as const;
  const meta = { restoreOriginal: '王建圆', ocrTextCorrection };
  const table = buildPseudonymTable([pseudonymAt('王建国', '【姓名001】', 0, meta)]);
  expect(buildRestoreMapping(table).mappingData).toMatchObject({
    ...{ mappings: { '【姓名001】': '王建国' }, occurrenceQueues: {} },
  });
});

test('there is no table with a token that leads nowhere, or that stands in a vague amount', () => {
  expect(() => buildPseudonymTable([pseudonymAt(' ', '【姓名001】', 0)])).toThrow('缺少原文');
  expect(() => buildPseudonymTable([pseudonymAt('5元', '【金额001】', 0), vague('约【金额001】')])).toThrow(
    '模糊金额重合',
  );
});
