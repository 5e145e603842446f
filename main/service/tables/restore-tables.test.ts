import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { TableExportResult } from '#bridge/contract/excel.ts';
import { savePseudonymMapping } from '#main/storage/pseudonym-tables/save-mapping.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import type { AppPage } from '#platform/types.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import type { TableEntity } from '#shared/tables/table-entities.ts';
import type { SheetNameMarks, TableBook } from '#shared/tables/workbook.ts';
import { entriesWith, packDocx, readDocx } from '#tests/helpers/documents/docx-fixtures.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';
import {
  MAIN,
  markOn,
  RELATED,
  relationships,
  savedByOffice,
  workbookOf,
} from '#tests/helpers/documents/xlsx-fixtures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { AuthSessions } from '../auth/auth-sessions.ts';
import { exportTable } from './export-table.ts';
import { restoreTables } from './restore-tables.ts';
import type { TableTask } from './table-operations.ts';
import { TableSessions } from './table-sessions.ts';

const page = { id: 1, send: () => undefined, onGone: () => () => undefined } as unknown as AppPage;
const NAME = '付款.xlsx';
/** The last two have the format of a date. */
const CELLS: [type: string, text: string, token: string][] = [
  ['n', '5000', '【金额001】'],
  ['inlineStr', '5000', '【金额001】'],
  ['n', '13812345678', '【电话001】'],
  ['inlineStr', '0012', '【账号001】'],
  ['n', '45964', '【其他001】'],
  ['inlineStr', '2025-11-03', '【其他001】'],
];

type Scope = 'single' | 'project';

/** Exports a workbook, lets somebody edit the copy, and answers both the copy and what a restore makes of it. */
async function returned(
  scope: Scope,
  source: Uint8Array,
  marked: (book: TableBook) => TableEntity[],
  {
    sheetNameMarks,
    edit = (copy) => copy,
  }: { sheetNameMarks?: SheetNameMarks; edit?(copy: Buffer): Uint8Array } = {},
): Promise<{ copy: Buffer; restored: Buffer }> {
  const folder = await temporaryFolder();
  const filePath = join(folder, NAME);
  await writeFile(filePath, source);
  const entities = marked((await openTablePackage(NAME, source)).book);
  const matches = tablePseudonymMatches(entities);

  const { tables } = await createTestTables();
  const tableName = '付款假名表';
  if (scope === 'project') {
    const inProject = matches.map((match) => ({
      ...match,
      meta: { ...match.meta, sourceFile: `${NAME}:${match.meta.sourceFile}` },
    }));
    await savePseudonymMapping(tables, { matches: inProject, sourceFiles: [NAME], tableName, scope });
  }
  const state = serviceStateWith();
  const sessions = new TableSessions(state);
  const { signal } = new AbortController();
  const task: TableTask = { signal, onProgress: () => undefined, committed: false };
  const { id: sessionId } = await sessions.openFile(page, { filePath }, { task });
  const reviewedPseudonymPlan = buildReviewedPseudonymPlan(matches, false);
  const exported = await exportTable(
    page,
    {
      ...{ sessionId, entities, reviewedPseudonymPlan, outputDir: folder, tableName, sheetNameMarks },
      formulaConsent: true,
    },
    task,
    { ...state, sessions, tables },
  );
  expect(await tables.list()).toHaveLength(1);

  const { outputPath: inputPath, mappingPath = '' } = exported as TableExportResult;
  const copy = await readFile(inputPath);
  await writeFile(inputPath, edit(copy));
  const auth = new AuthSessions();
  const outputPath = join(folder, '还原.xlsx');
  const authToken = auth.issueAuthSessionToken(page.id);
  await restoreTables(page, { inputPath, mappingPath, outputPath, authToken }, task, {
    sessions,
    passwords: { tables, sessions: auth },
  });
  return { copy, restored: await readFile(outputPath) };
}

test.each(['single', 'project'] as const)(
  'numbers come back as numbers, and texts as texts, with the table of a %s',
  async (scope) => {
    const cells = CELLS.map(([type, text], at) => {
      const start = `<c r="${'ABCDEF'[at]}1" s="${at > 3 ? 1 : 0}" t="${type}">`;
      return `${start}${type === 'n' ? `<v>${text}</v>` : `<is><t>${text}</t></is>`}</c>`;
    });
    const { restored } = await returned(
      scope,
      workbookOf({ rows: `<row r="1">${cells.join('')}</row>` }),
      (book) =>
        book.sheets[0].cells.map(({ ref, text, display }, at) => ({
          ...markOn(book, ref, text, CELLS[at][2]),
          text: display,
        })),
    );
    const { book } = await openTablePackage(NAME, restored);
    expect(book.sheets[0].cells.map(({ type, text }) => [type, text])).toEqual(
      CELLS.map(([type, text]) => [type, text]),
    );
  },
);

const [SHEET, LINKS] = ['xl/worksheets/sheet1.xml', 'xl/worksheets/_rels/sheet1.xml.rels'];
const TAB = '星澜8月工资';

/** Where the links of the first sheet lead, by cell. */
function linksOf(workbook: Uint8Array): Record<string, string> {
  const { names, text } = readDocx(workbook);
  const ids = names.includes(LINKS) ? text(LINKS).matchAll(/Id="(.*?)".*? Target="(.*?)"/g) : [];
  const targets = new Map(Array.from(ids, ([, id, target]) => [id, target]));
  const links = text(SHEET).matchAll(/<hyperlink ref="(.*?)".*? (?:r:id|location)="(.*?)"/g);
  return Object.fromEntries(Array.from(links, ([, ref, to]) => [ref, targets.get(to) ?? to]));
}

test.each(['single', 'project'] as const)(
  'tabs, links and what formulas took of a text come back with the table of a %s, and no link of others goes',
  async (scope) => {
    const text = (ref: string, content: string) =>
      `<c r="${ref}" t="inlineStr"><is><t>${content}</t></is></c>`;
    const rows =
      `<row r="1">${text('A1', '张三')}${text('B1', '110101199003071234')}` +
      `<c r="C1"><f>--MID(B1,7,8)</f><v>19900307</v></c>${text('D1', 'a@b.cn')}</row>` +
      `<row r="2">${text('A2', '张三')}${text('D2', 'c@d.cn')}${text('E2', '官网')}</row>`;
    const link = (ref: string, to: string) => `<hyperlink ref="${ref}" ${to}/>`;
    const after = `<hyperlinks>${link('A2', `location="'${TAB}'!A1"`)}${link('D1', 'r:id="rId1"')}${link('D2', 'r:id="rId2"')}${link('E2', 'r:id="rId3"')}</hyperlinks><pageMargins left="1" right="1" top="1" bottom="1" header="0" footer="0"/>`;
    const source = workbookOf({
      ...{ rows, after },
      parts: {
        'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATED}"><sheets><sheet name="${TAB}" sheetId="1" r:id="rId1"/></sheets></workbook>`,
        [LINKS]: relationships(
          ['hyperlink', 'mailto:a@b.cn'],
          ['hyperlink', 'mailto:c@d.cn'],
          ['hyperlink', 'https://a.example/'],
        ),
      },
    });
    const edit = (copy: Buffer) => {
      const { names, bytes, text } = readDocx(copy);
      return packDocx({
        ...Object.fromEntries(names.map((name) => [name, bytes(name)])),
        [SHEET]: text(SHEET).replace('</hyperlinks>', `${link('D2', 'r:id="rId1"')}$&`),
        [LINKS]: text(LINKS).replace(
          '</Relationships>',
          relationships(['hyperlink', 'https://b.example/']).replace(/^<.*?>/, ''),
        ),
      });
    };
    const marked = (book: TableBook) => [
      markOn(book, 'A1', '张三', '【姓名001】'),
      markOn(book, 'A2', '张三', '【姓名001】'),
      markOn(book, 'B1', '110101199003071234', '【证件001】'),
      markOn(book, 'D1', 'a@b.cn', '【邮箱001】'),
      markOn(book, 'D2', 'c@d.cn', '【邮箱002】'),
    ];
    const sheetNameMarks = { [TAB]: [{ start: 0, end: 2, replacement: '＊＊', isRestorable: true }] };
    const { copy, restored } = await returned(scope, source, marked, { sheetNameMarks, edit });
    expect(entriesWith('19900307', copy)).toEqual([]);
    expect(linksOf(copy)).toEqual({ E2: 'https://a.example/' });

    const [sheet] = (await openTablePackage(NAME, restored)).book.sheets;
    expect(sheet.name).toBe(TAB);
    expect(sheet.cells.find(({ ref }) => ref === 'C1')).toMatchObject({ type: 'n', text: '19900307' });
    expect(linksOf(restored)).toEqual({
      A2: `'${TAB}'!A1`,
      D1: 'mailto:a@b.cn',
      D2: 'https://b.example/',
      E2: 'https://a.example/',
    });
    expect((await savedByOffice(restored, 'csv')).toString()).toBe(
      '张三,110101199003071234,19900307,a@b.cn,\n张三,,,c@d.cn,官网\n',
    );
  },
);
