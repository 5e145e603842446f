import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { describe, expect, test, vi } from 'vitest';
import type { TableExportResult, TableRestoreRequest } from '#bridge/contract/excel.ts';
import type { RestoreRequest } from '#bridge/contract/pseudonym.ts';
import { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { savePseudonymMapping } from '#main/storage/pseudonym-tables/save-mapping.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import type { AppPage } from '#platform/types.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import { makeDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { createTestTables, pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import { markOn, relationships, workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { AuthSessions } from '../auth/auth-sessions.ts';
import { exportTable } from '../tables/export-table.ts';
import { restoreTables } from '../tables/restore-tables.ts';
import { TableOperations, type TableTask } from '../tables/table-operations.ts';
import { TableSessions } from '../tables/table-sessions.ts';
import { readDocumentText } from './document-text.ts';
import { MARKDOWN_RESTORE, wordRestore } from './restore-kinds.ts';
import { type RestoreServices, restoreOne } from './restore-requests.ts';

const page = { id: 1, send: () => undefined, onGone: () => () => undefined } as unknown as AppPage;
const TOKEN = '【姓名001】';

function restoreTable(request: TableRestoreRequest, passwords: RestoreServices) {
  const sessions = new TableSessions(serviceStateWith());
  return new TableOperations().run(page, request, (task) =>
    restoreTables(page, request, task, { sessions, passwords }),
  );
}

const legacyOffice = new LegacyOfficeService();
const asLegacy = async (docx: Buffer) =>
  (await legacyOffice.exportDocxToLegacy(docx, '合同.doc', '.doc')).buffer;
const word = (request: RestoreRequest, services: RestoreServices) =>
  restoreOne(page, request, wordRestore(legacyOffice), services);
const markdown = (request: RestoreRequest, services: RestoreServices) =>
  restoreOne(page, request, MARKDOWN_RESTORE, services);

const partOf = (name: string) => (file: Buffer) => strFromU8(unzipSync(file)[name]);
const asText = (file: Buffer) => file.toString();

test.each([
  ['docx', makeDocx({ body: [TOKEN] }), word, partOf('word/document.xml'), 2],
  ['md', TOKEN, markdown, asText, 2],
  [
    'xlsx',
    workbookOf({ rows: `<row r="1"><c r="A1" t="inlineStr"><is><t>${TOKEN}</t></is></c></row>` }),
    restoreTable,
    partOf('xl/worksheets/sheet1.xml'),
    1,
  ],
  ['csv', `${TOKEN},1`, restoreTable, asText, 1],
] as const)(
  'a returned %s goes into a new folder beside an earlier one, and only with the password',
  async (extension, content, restore, read, number) => {
    const { tables } = await createTestTables();
    const { filePath } = await savePseudonymMapping(tables, { matches: [pseudonymAt('张三', TOKEN, 0)] });
    const sessions = new AuthSessions();
    const folder = await temporaryFolder();
    const inputPath = join(folder, `mvr_0001_${'a'.repeat(64)}.${extension}`);
    await writeFile(inputPath, content);
    const request = {
      ...{ inputPath, mappingPath: filePath, preserveExistingOutput: true },
      outputPath: join(folder, '还原', `审查稿_已回填.${extension}`),
    };
    const restoreWith = (authToken: string) => restore({ ...request, authToken }, { tables, sessions });

    expect(await restoreWith('spent')).toMatchObject({ success: false, error_type: 'AUTH_REQUIRED' });
    expect(await readdir(folder)).toHaveLength(1);

    for (const name of [`审查稿_已回填.${extension}`, `审查稿_已回填_${number}.${extension}`]) {
      const answer = await restoreWith(sessions.issueAuthSessionToken(page.id));
      const outputPath = join(folder, '还原', name);
      expect(answer).toMatchObject({ success: true, outputPath, stats: { total_replacements: 1 } });
      expect(read(await readFile(outputPath))).toContain('张三');
    }
    expect(await readdir(join(folder, '还原'))).toHaveLength(2);
  },
);

const LEFT = ['出借人：甲，身份见附件', '甲向【乙】出借，李四保证'];
const textRow = (text: string, index: number) =>
  `<row r="${index + 1}"><c r="A${index + 1}" t="inlineStr"><is><t>${text}</t></is></c></row>`;

describe.each([
  ['docx', (lines: string[]) => makeDocx({ body: lines }), word],
  ['md', (lines: string[]) => lines.join('\n\n'), markdown],
  ['xlsx', (lines: string[]) => workbookOf({ rows: lines.map(textRow).join('') }), restoreTable],
  ['csv', (lines: string[]) => lines.join('\n'), restoreTable],
] as const)('a %s returns', (extension, write, restore) => {
  test.each([
    ['as it left', LEFT, ['出借人：徐爱珍，身份见附件', '徐爱珍向马小军出借，王建国保证'], []],
    [
      'shortened, with its parties joined',
      ['徐某不再出现', '【乙】与李四，李四及【乙】'],
      ['徐某不再出现', '马小军与王建国，王建国及马小军'],
      [],
    ],
    [
      'with the words that were pseudonyms',
      [...LEFT, '甲乙双方同意，以装甲车运送乙醇。', '签字：甲'],
      [
        '出借人：徐爱珍，身份见附件',
        '甲向马小军出借，王建国保证',
        '甲乙双方同意，以装甲车运送乙醇。',
        '签字：徐爱珍',
      ],
      ['甲', '甲', '甲'],
    ],
  ])('%s', async (_how, returned, restored, named) => {
    const { tables } = await createTestTables();
    const matches = [
      pseudonymAt('徐爱珍', '甲', 4),
      pseudonymAt('徐爱珍', '甲', 20),
      pseudonymAt('马小军', '【乙】', 25),
      pseudonymAt('王建国', '李四', 40),
    ];
    const { filePath: mappingPath } = await savePseudonymMapping(tables, { matches });
    const sessions = new AuthSessions();
    const folder = await temporaryFolder();
    const [inputPath, outputPath] = ['a', 'b'].map((name) => join(folder, `${name}.${extension}`));
    await writeFile(inputPath, write([...returned]));
    const authToken = sessions.issueAuthSessionToken(page.id);
    const answer = await restore({ inputPath, outputPath, mappingPath, authToken }, { tables, sessions });
    expect(answer).toMatchObject({ success: true, stats: { residual_tokens: named } });
    const text = (await readDocumentText(outputPath)) ?? '';
    expect(text.replace('\ufeff', '').split(/\s+/).filter(Boolean)).toEqual(restored);
  });
});

test('the workbooks of a project get back the names as each of them had written them', async () => {
  const { tables } = await createTestTables();
  const written = { '付款.csv': '华砺（上海）钢铁有限公司', '收货.csv': '华砺公司' };
  const { filePath } = await savePseudonymMapping(tables, {
    matches: Object.entries(written).map(([name, original]) =>
      pseudonymAt(original, TOKEN, 0, { sourceFile: `${name}:sheet1:A1:value` }, 'org'),
    ),
    sourceFiles: Object.keys(written),
    scope: 'project',
  });
  const sessions = new AuthSessions();
  const folder = await temporaryFolder();
  const inputPaths = ['付款_已脱敏.csv', '收货_已脱敏.csv'].map((name) => join(folder, name));
  for (const path of inputPaths) await writeFile(path, `${TOKEN},1`);
  const request = { inputPaths, mappingPath: filePath, outputDir: join(folder, '还原') };
  const authToken = sessions.issueAuthSessionToken(page.id);
  const answer = await restoreTable({ ...request, authToken }, { tables, sessions });
  expect(answer).toMatchObject({ success: true, stats: { restore_fallbacks: [] } });
  const restored = (await readdir(request.outputDir)).sort();
  const texts = await Promise.all(restored.map((name) => readFile(join(request.outputDir, name), 'utf8')));
  expect(texts.map((text) => text.replace('\ufeff', '').split(',')[0])).toEqual(Object.values(written));
});

/** Each about one of two sellers, who stand in one table. */
const SALES = {
  '合同1.docx': '买方向【卖方某公司一】采购热轧钢板两百吨，三月五日前交货',
  '合同2.docx': '买方向【卖方某公司二】采购数控车床三台，四月十八日前运抵',
};
const sellerIn = (text: string) => /【.+】/.exec(text)![0];

test.each([
  ['docx', (lines: string[]) => makeDocx({ body: lines }), word],
  ['doc', (lines: string[]) => asLegacy(makeDocx({ body: lines })), word],
  ['md', (lines: string[]) => lines.join('\n\n'), markdown],
  ['xlsx', (lines: string[]) => workbookOf({ rows: lines.map(textRow).join('') }), restoreTable],
] as const)(
  'a %s of a project names what only another document left with',
  async (extension, write, restore) => {
    const { tables } = await createTestTables();
    const sellers = { '合同1.docx': '华砺钢铁有限公司', '合同2.docx': '恒锐机械有限公司' };
    const named = Object.entries(sellers) as [keyof typeof SALES, string][];
    const { filePath: mappingPath } = await savePseudonymMapping(tables, {
      matches: named.map(([sourceFile, seller]) =>
        pseudonymAt(seller, sellerIn(SALES[sourceFile]), 3, { sourceFile }, 'org'),
      ),
      texts: Object.fromEntries(
        named.map(([name, seller]) => [name, SALES[name].replace(sellerIn(SALES[name]), seller)]),
      ),
      sourceFiles: Object.keys(SALES),
      scope: 'project',
    });
    const sessions = new AuthSessions();
    const folder = await temporaryFolder();
    const [inputPath, outputPath] = ['返回稿', '还原稿'].map((name) => join(folder, `${name}.${extension}`));
    const other = sellerIn(SALES['合同1.docx']);
    await writeFile(inputPath, await write([SALES['合同2.docx'], `${other}保修`]));
    const authToken = sessions.issueAuthSessionToken(page.id);
    const convert = vi.spyOn(legacyOffice, 'importLegacyToDocx');
    const answer = await restore({ inputPath, outputPath, mappingPath, authToken }, { tables, sessions });
    const stats = { residual_tokens: [other], has_others_tokens: true };
    expect('results' in answer ? answer.results[0] : answer).toMatchObject({ success: true, stats });
    // To know it again and to restore it takes one conversion.
    expect(convert).toHaveBeenCalledTimes(extension === 'doc' ? 1 : 0);
    convert.mockRestore();
    const text = (await readDocumentText(outputPath, legacyOffice)) ?? '';
    expect(text).toContain('买方向恒锐机械有限公司采购');
    expect(text).toContain(`${other}保修`);

    const asked = { inputPath, outputPath, mappingPath, isReport: true };
    await restore({ ...asked, authToken: sessions.issueAuthSessionToken(page.id) }, { tables, sessions });
    const whole = (await readDocumentText(outputPath, legacyOffice)) ?? '';
    expect(whole).toContain('买方向恒锐机械有限公司采购');
    expect(whole).toContain('华砺钢铁有限公司保修');
  },
);

test('pseudonyms that overlap in a comment of a workbook bring back each letter once', async () => {
  const note = '王建国于三月付款';
  const folder = await temporaryFolder();
  const filePath = join(folder, '付款.xlsx');
  const source = workbookOf({
    rows: '<row r="1"><c r="A1" t="inlineStr"><is><t>王建国</t></is></c></row>',
    parts: {
      'xl/worksheets/_rels/sheet1.xml.rels': relationships(['comments', '../comments1.xml']),
      'xl/comments1.xml': `<comments><commentList><comment ref="A1"><text><t>${note}</t></text></comment></commentList></comments>`,
    },
  });
  await writeFile(filePath, source);
  const { tables } = await createTestTables();
  const state = serviceStateWith();
  const sessions = new TableSessions(state);
  const { signal } = new AbortController();
  const task: TableTask = { signal, onProgress: () => undefined, committed: false };
  const { id: sessionId } = await sessions.openFile(page, { filePath }, { task });
  const { book } = await openTablePackage(filePath, source);
  const entities = [
    markOn(book, 'A1', '王建国', TOKEN),
    markOn(book, 'C2', '国于', '【其他001】', book.sheets[1]),
  ];
  const reviewedPseudonymPlan = buildReviewedPseudonymPlan(tablePseudonymMatches(entities), false);
  const exported = await exportTable(
    page,
    { sessionId, entities, reviewedPseudonymPlan, outputDir: folder },
    task,
    { ...state, sessions, tables },
  );
  const { outputPath: inputPath, mappingPath = '' } = exported as TableExportResult;
  const commentsOf = async (path: string) => partOf('xl/comments1.xml')(await readFile(path));
  expect(await commentsOf(inputPath)).toContain(`${TOKEN}【其他001】三月付款`);

  const auth = new AuthSessions();
  const authToken = auth.issueAuthSessionToken(page.id);
  const outputPath = join(folder, '还原.xlsx');
  const request = { inputPath, mappingPath, outputPath, authToken };
  const answer = await restoreTable(request, { tables, sessions: auth });
  expect(answer).toMatchObject({ success: true, stats: { restore_fallbacks: [], residual_tokens: [] } });
  expect(await commentsOf(outputPath)).toContain(note);
});
