/*
 * Follows one pseudonym that stands for several names through masking, table building, alignment
 * and restoring. Places are noted from the masked copy by cell and by neighbouring text, stored as
 * form places in the restore mapping, and matched again with the copy as it comes back, which
 * gives one queue of originals per cell or tab. The first tests do this for rows of CSV and
 * Markdown, the later ones for sheet names in workbooks. The mapping must be built after the form
 * places are noted and before the queues are aligned, as each step takes the result of the one
 * before.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildPseudonymTable } from '#main/storage/pseudonym-tables/build-table.ts';
import { buildRestoreMapping } from '#main/storage/pseudonym-tables/restore-mapping.ts';
import { readTableMarkdown } from '#main/tables/output/markdown-table.ts';
import { writeRestoredTable, writeTableOutput } from '#main/tables/output/write-output.ts';
import { openTablePackage } from '#main/tables/table-package.ts';
import { tablePseudonymMatches } from '#shared/tables/pseudonym-matches.ts';
import { type TableBook, TEXT_SHEET } from '#shared/tables/workbook.ts';
import { entriesWith } from '#tests/helpers/documents/docx-fixtures.ts';
import { pseudonymAt } from '#tests/helpers/documents/pseudonym-tables.ts';
import {
  MAIN,
  markOn,
  RELATED,
  relationships,
  savedByOffice,
  workbookOf,
} from '#tests/helpers/documents/xlsx-fixtures.ts';
import { temporaryFolder } from '#tests/helpers/temporary-folder.ts';
import { restoreMarkdownText } from '../restore/markdown-restore.ts';
import { alignCellQueues, formsOfTabs, noteCellForms, sheetNameMatches } from './cell-forms.ts';

/**
 * One pseudonym for both names below, so that the token alone can't tell which of them a cell had.
 */
const TOKEN = '【机构001】';
const [FULL, SHORT] = ['华砺（上海）钢铁有限公司', '华砺公司'];
/**
 * The rows are already masked. Only the month and the sum beside the token differ, and by these a
 * row is known again.
 */
const ROWS = [`三月付款,${TOKEN},五万元`, `四月付款,${TOKEN},六万元`, `五月付款,${TOKEN},七万元`];

const bookOf = (rows: string[]) => async () =>
  (await openTablePackage('台账.csv', Buffer.from(rows.join('\r\n')))).book;

// Moves a row from first to last, adds a heading and a total, and expects the names to travel with
// the months.
test('each row keeps its full or short name when rows come, go and change places', async () => {
  // Row indexes start at 0 and cell names at 1, so the short name belongs to B2, the April row.
  // The `:value` ending is cut off by `noteCellForms` before it compares cells.
  const matches = [FULL, SHORT, FULL].map((original, row) =>
    pseudonymAt(original, TOKEN, 0, { sourceFile: `csv:B${row + 1}:value` }, 'org'),
  );
  const formPlaces = await noteCellForms('台账.csv', matches, bookOf(ROWS));
  const occurrences = matches.map(({ original, meta }) => ({
    token: TOKEN,
    original,
    sourceFile: meta.sourceFile,
  }));
  const { mappingData } = buildRestoreMapping({ mappings: { [TOKEN]: FULL }, occurrences, formPlaces });
  // April now stands in row 2, May in row 3 and March in row 4. By cell alone, B2 would still get
  // the short name, but B3 would get that of May only by chance and B4 would have none.
  const returned = ['付款,单位,金额', ROWS[1], ROWS[2], ROWS[0], `合计,${TOKEN},`];
  // B5, the total, is missing here: its neighbours match no noted place, and a cell gets a queue
  // only when an original was found for each token in it.
  expect(await alignCellQueues(mappingData, bookOf(returned))).toEqual({
    'csv:B2': { [TOKEN]: [SHORT] },
    'csv:B3': { [TOKEN]: [FULL] },
    'csv:B4': { [TOKEN]: [FULL] },
  });
});

test('so does each row of a Markdown copy, which has numbers before them', async () => {
  const matches = [FULL, SHORT, FULL].map((original, row) =>
    pseudonymAt(original, TOKEN, 0, { sourceFile: `csv:B${row + 1}:value` }, 'org'),
  );
  const folder = await temporaryFolder();
  const path = join(folder, 'a.md');
  const source = await openTablePackage('台账.csv', Buffer.from(ROWS.join('\r\n')));
  // No marks are passed, since the rows hold the token already.
  await writeTableOutput(source, path, [], 'md', true);
  const copy = await readFile(path, 'utf8');
  const readCopy = async () => ({ sheets: readTableMarkdown(copy, source.book) });
  const table = buildPseudonymTable(matches, '台账.csv');
  // The places may have been noted from the Markdown copy or from the plain CSV. Both must lead
  // the Markdown text back, although only the first has the row numbers in its context.
  for (const read of [readCopy, bookOf(ROWS)]) {
    const formPlaces = await noteCellForms('台账.csv', matches, read);
    const { mappingData } = buildRestoreMapping({ ...table, formPlaces });
    const restored = (text: string) => restoreMarkdownText(text, mappingData);
    const whole = restored(copy).text;
    // The pattern stops at a space or a bar, so each match is the name in one table cell.
    expect(whole.match(/华砺[^ |]*/g)).toEqual([FULL, SHORT, FULL]);
    // Takes out the row numbered 1 and its line break; the dot doesn't run on into the next line.
    // Handing out names in their old order would now give the full name to April, which had the
    // short one.
    const fewer = copy.replace(/\n\| 1 .*/, '');
    expect(restored(fewer).text.match(/华砺[^ |]*/g)).toEqual([SHORT, FULL]);
    // The added line stands outside the table and resembles no noted place, so exactly one token
    // has to be reported as a fallback.
    expect(restored(`${copy}\n新增：${TOKEN}`).stats.restore_fallbacks).toHaveLength(1);
  }
});

/**
 * The text sheet is left out because it has no tab; `placesIn` gives it an empty tab text for the
 * same reason.
 */
const tabsOf = ({ sheets }: TableBook) =>
  sheets.filter(({ id }) => id !== TEXT_SHEET.id).map(({ name }) => name);

// Goes the whole way with a workbook whose tab names occur in a formula and in a defined name too,
// so a renamed tab must be followed in several parts of the package.
test('a tab loses the short name of a company, formulas follow it, and a restore brings the old tab back', async () => {
  const [sheet, other] = ['恒锐机械8月工资', '恒锐'];
  const cell = (ref: string, content: string) => `<c r="${ref}" ${content}</c>`;
  // The sum takes 5 from B1 of the first tab and 2 from A1 of the second, hence the stored 7.
  const total = `<f>SUM('${sheet}'!B1,'${other}'!A1)</f><v>7</v>`;
  const source = workbookOf({
    rows: `<row r="1">${cell('A1', `t="inlineStr"><is><t>${FULL}</t></is>`)}${cell('B1', '><v>5</v>')}${cell('C1', `>${total}`)}</row>`,
    after: `<headerFooter><oddHeader>&amp;C${FULL}</oddHeader></headerFooter>`,
    parts: {
      'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATED}"><sheets><sheet name="${sheet}" sheetId="1" r:id="rId1"/><sheet name="${other}" sheetId="2" r:id="rId2"/></sheets><definedNames><definedName name="total">${other}!$A$1</definedName></definedNames></workbook>`,
      'xl/_rels/workbook.xml.rels': relationships(
        ['worksheet', 'worksheets/sheet1.xml'],
        ['worksheet', 'worksheets/sheet2.xml'],
        ['styles', 'styles.xml'],
      ),
      'xl/worksheets/sheet2.xml': `<worksheet xmlns="${MAIN}"><sheetData><row r="1">${cell('A1', '><v>2</v>')}</row></sheetData></worksheet>`,
    },
  });
  const folder = await temporaryFolder();
  const [masked, restored] = [join(folder, 'masked'), join(folder, 'restored')];
  const open = async (path: string) => openTablePackage('a.xlsx', await readFile(path));
  const table = await openTablePackage('a.xlsx', source);
  const entities = [markOn(table.book, 'A1', FULL, TOKEN)];
  // Offsets count within the tab name: 0 to 2 is 恒锐, and with the end at 4 the mark covers 恒锐机械
  // and leaves 8月工资 standing.
  const place = { start: 0, end: 2, replacement: TOKEN };
  const marks = { [sheet]: [{ ...place, end: 4 }], [other]: [place] };
  await writeTableOutput(table, masked, entities, 'xlsx', true, false, undefined, marks);
  const bytes = await readFile(masked);
  const markdown = join(folder, 'a.md');
  await writeTableOutput(table, markdown, entities, 'md', true, false, undefined, marks);
  // With the `s` flag the lookahead runs over line breaks, so the short name may stand nowhere in
  // the Markdown, while the masked tab name must.
  expect(await readFile(markdown, 'utf8')).toMatch(/^(?!.*恒锐).*【机构001】8月工资/s);
  // Looks through the entries of the package, not just the tabs: the formula and the defined name
  // would otherwise still carry the old name.
  expect(entriesWith('恒锐', bytes)).toEqual([]);
  expect(tabsOf((await open(masked)).book)).toEqual([`${TOKEN}8月工资`, TOKEN]);
  expect((await savedByOffice(bytes, 'csv')).toString().trim()).toBe(`${TOKEN},5,7`);

  const matches = tablePseudonymMatches(entities);
  const readBook = async () => (await open(masked)).book;
  // The token now has three originals: the full name in A1, 恒锐机械 on one tab and 恒锐 on the other.
  // Without the tab matches it would have one, and `noteCellForms` would neither read the book nor
  // note a place.
  const own = [...matches, ...sheetNameMatches(table.book, marks, matches)];
  const formPlaces = await noteCellForms('a.xlsx', own, readBook);
  // The pseudonym table is built from the cell matches alone; the names on the tabs reach the
  // mapping through the form places.
  const { mappingData } = buildRestoreMapping({ ...buildPseudonymTable(matches, 'a.xlsx'), formPlaces });
  const queues = await alignCellQueues(mappingData, readBook);
  await writeRestoredTable(await open(masked), restored, mappingData.mappings, { cellQueues: queues });
  const { book } = await open(restored);
  expect(tabsOf(book)).toEqual([sheet, other]);
  expect(entriesWith(`C${FULL}`, await readFile(restored))).toHaveLength(1);
  // Where a cell has a formula it is compared in place of the text, which shows that the
  // references name the old tabs again.
  expect(book.sheets[0].cells.map(({ text, formula }) => formula ?? text)).toEqual([
    FULL,
    '5',
    `SUM('${sheet}'!B1,'${other}'!A1)`,
  ]);
});

// Covers tab names that can't be led back piece by piece: two become equal after masking, and a
// third grows too long for Excel.
test.each(['xlsx', 'values'] as const)(
  'tabs that the same pseudonym or their length had changed come back (%s)',
  async (format) => {
    // The third name has 29 characters. Masked in full it would have 7 + 23 + 7 = 37, more than
    // the 31 Excel allows a sheet name.
    const tabs = ['恒锐机械往来', '恒锐往来', '恒锐与供应商二〇二五年度往来款项核对明细及差异说明恒锐机械'];
    const sheetOf = (name: string, at: number) =>
      `<sheet name="${name}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`;
    const paths = tabs.map((_, at) => `worksheets/sheet${at + 1}.xml`);
    const content = `<worksheet xmlns="${MAIN}"><sheetData><row r="1"><c r="A1" t="inlineStr"><is><t>${FULL}</t></is></c></row></sheetData></worksheet>`;
    const source = workbookOf({
      rows: '',
      parts: {
        'xl/workbook.xml': `<workbook xmlns="${MAIN}" xmlns:r="${RELATED}"><sheets>${tabs.map(sheetOf).join('')}</sheets></workbook>`,
        'xl/_rels/workbook.xml.rels': relationships(
          ...paths.map((path): [string, string] => ['worksheet', path]),
          ['styles', 'styles.xml'],
        ),
        ...Object.fromEntries(paths.map((path) => [`xl/${path}`, content])),
      },
    });
    const folder = await temporaryFolder();
    const [masked, restored] = [join(folder, 'masked'), join(folder, 'restored')];
    const open = async (path: string) => openTablePackage('a.xlsx', await readFile(path));
    const table = await openTablePackage('a.xlsx', source);
    const entities = [markOn(table.book, 'A1', FULL, TOKEN)];
    const marks = Object.fromEntries(
      tabs.map((name) => {
        // The optional group is greedy, so 恒锐机械 is taken whole where it stands. On the third tab
        // this gives the places 0 to 2 and 25 to 29.
        const places = Array.from(name.matchAll(/恒锐(?:机械)?/g), ({ 0: { length }, index: start }) => ({
          ...{ start, end: start + length, replacement: TOKEN },
        }));
        return [name, places];
      }),
    );
    const { renamedSheets, removed } = await writeTableOutput(
      ...([table, masked, entities, format, true, false, undefined, marks] as const),
    );
    // The second tab gets a 2 because the first already has its name. The third loses its last
    // pseudonym as a whole and keeps 7 + 23 = 30 characters, with no half token at its end.
    expect(tabsOf((await open(masked)).book)).toEqual([
      `${TOKEN}往来`,
      `${TOKEN}往来2`,
      `${TOKEN}与供应商二〇二五年度往来款项核对明细及差异说明`,
    ]);
    expect(removed).toEqual([expect.stringContaining('工作表名称')]);

    const matches = tablePseudonymMatches(entities);
    // Whole tab names are noted here, not single tokens: the cut-off end of the third has no token
    // left in the copy to restore it by.
    const formPlaces = formsOfTabs('a.xlsx', renamedSheets, [TOKEN]);
    const { mappingData } = buildRestoreMapping({ ...buildPseudonymTable(matches, 'a.xlsx'), formPlaces });
    const queues = await alignCellQueues(mappingData, async () => (await open(masked)).book);
    await writeRestoredTable(await open(masked), restored, mappingData.mappings, { cellQueues: queues });
    expect(tabsOf((await open(restored)).book)).toEqual(tabs);
  },
);

// Runs through the cases in which a tab with stars may or may not be led back, first when forms
// are noted and then when they are looked up.
test('of what stars have taken from a tab, only a name that several share is in the pseudonym table', async () => {
  // The first entry passes since its closing number is dropped and 往来 is found in the old name.
  // The second has stars but no mark that accounts for them, so it is refused.
  const renamed = new Map([
    ['张三往来', `${TOKEN}往来2`],
    ['张三与李四', `${TOKEN}与＊＊`],
    ['恒锐', '＊＊'],
    ['恒锐与李四', '＊＊与＊＊'],
  ]);
  const stars = { start: 0, end: 2, replacement: '＊＊' };
  // The fourth tab has one restorable mark and one that isn't. A single such mark is enough to
  // keep the whole name out of the table.
  const marks = {
    恒锐: [{ ...stars, isRestorable: true }],
    恒锐与李四: [
      { ...stars, isRestorable: true },
      { ...stars, start: 3, end: 5 },
    ],
  };
  // The `**` among the tokens contains a star and is therefore not counted as a pseudonym;
  // `formsOfTabs` looks for the full-width stars by itself.
  const formPlaces = formsOfTabs('a.xlsx', renamed, [TOKEN, '**'], marks);
  expect(formPlaces).toMatchObject([{ original: '张三往来' }, { original: '恒锐' }]);
  const { mappingData } = buildRestoreMapping({ mappings: {}, formPlaces });
  // Both tabs contain the stars, but on the first they are part of a longer name and may mean
  // somebody else, so only the tab with id 1 gets a queue.
  const sheets = ['＊＊工资', '＊＊'].map((name, id) => ({ id: `${id}`, name, cells: [] }));
  expect(await alignCellQueues(mappingData, async () => ({ sheets }))).toEqual({
    '1:': { '＊＊': ['恒锐'] },
  });
});
