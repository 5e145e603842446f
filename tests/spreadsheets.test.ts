// Spreadsheets from the drop to the export and back, with mouse and keyboard.
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import officeCrypto from 'officecrypto-tool';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { entriesWith } from './helpers/documents/docx-fixtures.ts';
import { MAIN, relationships, savedByOffice, workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

const PASSWORD = '口令 2026';
/** Among the buttons of the question about the delimiter. */
const SEMICOLON = 1;
/**
 * The numbers in the last column are not personal. Their leading zeros show whether cells stay
 * text on the way through.
 */
const ROWS = [
  ['姓名', '电话', '身份证号', '编号'],
  ['王建国', '13812345678', '11010519491231002X', '007'],
  ['李秀英', '13987654321', '440304199001011233', '008'],
];
/**
 * The global flag makes match list each remaining text, so a failed expectation names what leaked;
 * without a hit it gives null.
 */
const PERSONAL = /王建国|李秀英|13812345678|13987654321|11010519491231002X|440304199001011233/g;

let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword(PASSWORD));
});
afterAll(() => app?.stop());

/** Its column E repeats the name by a formula. */
function workbook(after = '', comment = ''): Uint8Array {
  const rows = ROWS.map((row, index) => {
    // Row addresses start at 1, so index 1, 王建国, becomes row 2. That row alone gets E2 with the
    // formula A2 and the name as its stored value.
    const at = index + 1;
    const cells = row.map(
      (text, column) => `<c r="${'ABCD'[column]}${at}" t="inlineStr"><is><t>${text}</t></is></c>`,
    );
    return `<row r="${at}">${cells.join('')}${at === 2 ? `<c r="E2" t="str"><f>A2</f><v>${row[0]}</v></c>` : ''}</row>`;
  });
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': relationships(['comments', '../comments1.xml']),
    'xl/comments1.xml': `<comments xmlns="${MAIN}"><authors><author>审核</author></authors><commentList><comment ref="B2" authorId="0"><text><t>${comment}</t></text></comment></commentList></comments>`,
  };
  // An empty comment spreads nothing, and the workbook then has no comment part at all.
  return workbookOf({ rows: rows.join(''), after, ...(comment && { parts }) });
}

/**
 * Going through an office program compares what a reader would see in the cells and not how the
 * XML is written.
 */
const cellsOf = async (path: string) => (await savedByOffice(readFileSync(path), 'csv')).toString();

async function fileOf(name: string, content: Uint8Array | string) {
  const folder = await temporaryFolder();
  writeFileSync(join(folder, name), content);
  return { folder, path: join(folder, name) };
}

async function recognitionEnds(): Promise<void> {
  // The order counts: 停止识别 is also absent before recognition begins, so the table itself has to be
  // on screen first.
  await user.sees('李秀英');
  await user.noLongerSees('停止识别');
  await user.waitsForReview();
}

/** The pseudonyms are offered for a look first. */
async function opensExportOptions(): Promise<void> {
  await user.presses('脱敏设置并预览');
  await user.sees('【姓名001】');
  await user.presses('脱敏导出');
  await user.sees('确认导出');
}

test('a locked workbook with names beside its cells is saved, reopened, exported and restored', async () => {
  // In the header &amp;amp;C is the escaped code for centring, so the text shown is 王建国的客户. Phone,
  // name and amount in the comment lie outside the cells too.
  const plain = await savedByOffice(
    workbook(
      '<headerFooter><oddHeader>&amp;C王建国的客户</oddHeader></headerFooter>',
      '先联系赵敏华，电话13700001111，欠8500元',
    ),
    'xlsx',
  );
  const besideCells = ['王建国的客户', '赵敏华', '13700001111', '8500'];
  const { folder, path } = await fileOf('客户.xlsx', officeCrypto.encrypt(plain, { password: 'secret' }));
  const [saved, output, restored] = ['客户.qav', '客户_已脱敏.xlsx', '回填.xlsx'].map((name) =>
    join(folder, name),
  );
  await user.drops(path);
  await user.presses('开始审查');
  await user.findsFocusIn('input[type=password]');
  await app.page.keyboard.type('secret\n');
  await recognitionEnds();
  // Recognition leaves the serial numbers alone. 008 is added by hand and must be masked later,
  // while 007 must stay readable.
  await user.addsText('008');
  await user.presses('批注/其他文字');
  await user.sees('批注 B2');
  await user.addsText('8500');
  // C3 holds the identity number of 李秀英. Removing the mark does not release it: the page says so,
  // and the export is checked for it below.
  await app.page.locator('[data-ref=C3] .highlight').click();
  await user.presses('删除此处');
  await user.sees('此处导出时仍会脱敏');
  await user.presses('名单');

  await user.presses('取消审查');
  app.dialogs.answer([saved]);
  await user.presses('保存并退出');
  await user.sees('审查文件已保存');
  await user.presses('审查记录');
  await user.presses('审查保存时间');
  await recognitionEnds();

  await opensExportOptions();
  await user.presses('确认导出');
  app.dialogs.answer([output]);
  await user.presses('我已了解');
  await user.presses('确认并导出');
  await user.sees('导出成功');
  // Searches all entries of the archive, so a name left in the header or in the comment counts as
  // much as one in a cell.
  expect(['王建国', ...besideCells].flatMap((text) => entriesWith(text, readFileSync(output)))).toEqual([]);
  const masked = await cellsOf(output);
  expect(masked.match(PERSONAL)).toBeNull();
  // Columns A and E carry the same pseudonym, so the result of the formula follows the masked
  // name.
  expect(masked).toMatch(/【姓名001】,.*,007,【姓名001】/);
  expect(masked).not.toContain('008');
  await app.page.keyboard.press('Escape');
  await user.noLongerSees('保存进度');

  await user.restores([output], restored, { password: PASSWORD });
  // Both sides go through the same conversion to CSV, so differences in how the workbook is packed
  // do not matter.
  expect(await cellsOf(restored)).toBe((await savedByOffice(plain, 'csv')).toString());
  for (const text of besideCells)
    expect(entriesWith(text, readFileSync(restored))).toEqual(entriesWith(text, plain));
});

test('a GB18030 file with an unclear delimiter leaves as CSV and Markdown, and comes back byte for byte', async () => {
  const rows = [...ROWS, ['=WEBSERVICE(A2)', '', '', '']];
  // Each line has three semicolons and three commas, as in 姓名;电话;身份证号;编号,甲,乙,丙, so counting cannot
  // settle the delimiter and the application has to ask.
  const source = iconv.encode(rows.map((row) => `${row.join(';')},甲,乙,丙\r\n`).join(''), 'gb18030');
  const { folder, path } = await fileOf('名单.csv', source);
  await user.drops(path);
  app.dialogs.answer(SEMICOLON);
  await user.presses('开始审查');
  await recognitionEnds();
  await opensExportOptions();
  await user.presses('CSV 和 Markdown');
  app.dialogs.answer([folder]);
  await user.presses('确认导出');
  await user.sees('导出成功');
  await user.presses('不保存');
  await user.noLongerSees('保存进度');

  // The two files are taken by position, so the names are sorted to bring the CSV before the
  // Markdown.
  const [csv, markdown] = readdirSync(join(folder, '已脱敏'))
    .sort()
    .map((name) => join(folder, '已脱敏', name));
  for (const text of [iconv.decode(readFileSync(csv), 'gb18030'), readFileSync(markdown, 'utf8')]) {
    expect(text.match(PERSONAL)).toBeNull();
    expect(text).toContain('【姓名002】');
  }
  // Others get no formula that asks a server.
  expect(readFileSync(csv, 'latin1')).toContain("'=WEBSERVICE(A2)");
  // The restored bytes must equal the source, so the apostrophe put before the formula has to go
  // again and the encoding and line ends have to hold.
  await user.restores([csv], join(folder, '回填.csv'), { password: PASSWORD, delimiter: SEMICOLON });
  expect(readFileSync(join(folder, '回填.csv'))).toEqual(source);
});

test('in a batch each table has its own format, and formulas are asked about', async () => {
  // Both workbooks have the same content, so the chosen format is the only thing in which their
  // exports differ.
  const [own, values] = await Promise.all(['甲.xlsx', '乙.xlsx'].map((name) => fileOf(name, workbook())));
  // The second drop waits until the first has been taken in; then it turns the import into a
  // batch.
  await dropOnPage(app.page, own.path);
  await user.sees('开始审查');
  await dropOnPage(app.page, values.path);
  await user.sees('批量导入');
  await user.presses('开始审查');
  await recognitionEnds();
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中/);
  await user.presses('脱敏导出');
  await user.sees('2/2');
  await app.page.select('[aria-label="乙.xlsx导出格式"]', 'values');
  await user.presses('导出这 2 份');
  app.dialogs.answer([own.folder]);
  await user.presses('我已了解，保留当前值');
  await user.sees('批量导出完成');
  for (const name of ['甲_已脱敏.xlsx', '乙_已脱敏.xlsx']) {
    // The last column has to show the pseudonym whether the formula was kept, as in 甲, or replaced
    // by its value, as in 乙.
    expect(await cellsOf(join(own.folder, '已脱敏', name))).toMatch(
      /【姓名001】,【联系001】,【证件001】,007,【姓名001】/,
    );
  }
});
