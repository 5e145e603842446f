import { expect, test } from 'vitest';
import { createTestTables, pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import { buildPseudonymTable } from './build-table.ts';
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
