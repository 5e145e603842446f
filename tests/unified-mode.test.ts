// The documents of one matter share their parties: whatever their kind, one party leaves under one pseudonym.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf } from './helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { savedByOffice, workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

/**
 * Two parties, each followed by a telephone number. This order comes back in the list of tokens
 * that is expected of every exported file, so a line that is moved here changes that list too.
 */
const LINES = [
  '民事起诉状',
  '原告：欧阳建国，男，汉族。',
  '联系电话：13766554433。',
  '被告：覃玉梅，女，汉族。',
  '联系电话：13500112233。',
];
/**
 * Read row by row, the cells give name, number, name, number, the same order as in LINES. One list
 * of expected tokens therefore fits the workbook as well.
 */
const ROWS = [
  ['姓名', '电话'],
  ['欧阳建国', '13766554433'],
  ['覃玉梅', '13500112233'],
];
/**
 * With the `g` flag `match` returns each occurrence and not just the first, so a number that is
 * left standing twice would show up twice in the comparison.
 */
const PERSONAL = /欧阳建国|13766554433|覃玉梅|13500112233|汉族/g;
let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword('口令 2026'));
});
afterAll(() => app?.stop());

/**
 * The baselines lie 80 pixels apart, from 240 for the first line to 560 for the fifth. The same
 * PNG serves as the photo and as the content of the scanned PDF.
 */
const picture = drawTextPicture(
  { width: 1200, height: 1600 },
  LINES.map((text, at) => ({ text, x: 160, y: 240 + 80 * at, size: 32 })),
).png;

/**
 * The page holds nothing but the picture, so its text can't be taken from the PDF and has to be
 * recognised. 600 by 800 is half of 1200 by 1600, which keeps the letters undistorted.
 */
async function scan(): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const drawn = await document.embedPng(picture);
  document.addPage([600, 800]).drawImage(drawn, { width: 600, height: 800 });
  return document.save();
}

/**
 * The cells carry their text inline, so no table of shared strings is needed. The second row
 * becomes A2 and B2; `'AB'` has letters for two columns, and a third would get the name
 * `undefined`.
 */
function workbook(): Uint8Array {
  const rows = ROWS.map((row, index) => {
    const cells = row.map(
      (text, column) => `<c r="${'AB'[column]}${index + 1}" t="inlineStr"><is><t>${text}</t></is></c>`,
    );
    return `<row r="${index + 1}">${cells.join('')}</row>`;
  });
  return workbookOf({ rows: rows.join('') });
}

/**
 * `folder` must not exist yet, but its parent must, because `mkdirSync` isn't called with
 * `recursive`. In the PDF y counts from the bottom: the lines go down from 700 to 540.
 */
async function writeSources(folder: string): Promise<void> {
  const text = await makePdf((tools) => {
    for (const [at, line] of LINES.entries())
      drawChinese(tools, line, { x: 100, y: 700 - 40 * at, size: 16 });
  });
  mkdirSync(folder);
  for (const [name, content] of [
    ['1 起诉状.docx', makeDocx({ body: LINES })],
    ['2 笔录.md', LINES.join('\n\n')],
    ['3 证据.pdf', text],
    ['4 扫描.pdf', await scan()],
    ['5 照片.png', picture],
    ['6 当事人.xlsx', workbook()],
  ] as const)
    writeFileSync(join(folder, name), content);
}

/**
 * Takes 【甲方】 and tokens that end in three digits, such as 【联系001】. What replaces 汉族 isn't expected
 * among them. Without a hit `match` returns null, hence the empty list.
 */
const tokensIn = (text: string) => text.match(/【(?:甲方|[^】]*\d{3})】/g) ?? [];

/**
 * A workbook goes through the office program to CSV, which puts its cells in reading order.
 * Markdown is taken as it is.
 */
async function textOf(path: string): Promise<string> {
  const data = readFileSync(path);
  if (path.endsWith('.docx')) return readDocx(data).text('word/document.xml');
  return path.endsWith('.xlsx') ? (await savedByOffice(data, 'csv')).toString() : data.toString();
}

const opensPreview = async (document: string) => {
  await user.presses(document);
  await user.presses('脱敏设置并预览');
};
/**
 * While the field isn't on the page `$eval` rejects; the empty string put in its place lets the
 * poll go on until the view has changed.
 */
const seesToken = (name: string, token: string) =>
  expect
    .poll(() => app.page.$eval(`input[aria-label="${name}的假名"]`, ({ value }) => value).catch(() => ''))
    .toBe(token);

test('the parties of six documents keep one pseudonym each, in every view and every file', async () => {
  const folder = await temporaryFolder();
  // Lies beside 案卷 and not in it, so that it isn't dropped on the page with the sources.
  const outputs = join(folder, '导出');
  mkdirSync(outputs);
  await writeSources(join(folder, '案卷'));
  await dropOnPage(app.page, join(folder, '案卷'));
  await user.reviewsBatch();
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中|等待/);

  await user.presses('2 笔录');
  // Deleted before the documents are joined. The deletion has to outlast the switch to the common
  // mode, the way back and the export.
  await user.deletesMark('13500112233');
  await user.presses('统一识别');
  await user.sees('假名核对台');

  // Typed in one document, it shows in all others, whether or not they have been open.
  await opensPreview('1 起诉状');
  await user.fills('欧阳建国的假名', '【甲方】\n');
  await user.sees('还出现在其他 5 份文档中');
  await user.presses('全部文档');
  for (const name of ['2 笔录', '3 证据', '4 扫描', '5 照片', '6 当事人']) {
    await opensPreview(name);
    await seesToken('欧阳建国', '【甲方】');
  }

  // Two parties share one only when the user says so.
  await user.fills('覃玉梅的假名', '【甲方】\n');
  await user.sees('该假名已被使用');
  // Cancelling must bring back the pseudonym that was proposed before; only the second attempt is
  // confirmed.
  await user.presses('取消修改');
  await seesToken('覃玉梅', '【被告覃某】');
  await user.fills('覃玉梅的假名', '【甲方】\n');
  await user.presses('确认共用');
  await user.presses('1 起诉状');
  await seesToken('覃玉梅', '【甲方】');

  // Every document goes on with what it has: pseudonyms, findings and deletions.
  await user.presses('独立识别');
  // The first attempt to leave is called off and must change nothing; the second one goes through.
  await user.presses('保留设置');
  await seesToken('覃玉梅', '【甲方】');
  await user.presses('独立识别');
  await user.presses('确认关闭');
  await user.noLongerSees('全文档假名核对台');
  await user.presses('2 笔录');
  await seesToken('覃玉梅', '【甲方】');
  await user.presses('返回审查');
  await user.seesMarks('覃玉梅', 1);
  await user.seesMarks('13500112233', 0);

  await user.presses('统一识别');
  await user.sees('全文档假名核对台');
  // Nobody looked for it, and no other document hears of it.
  await user.presses('1 起诉状');
  await user.presses('返回审查');
  await user.addsText('汉族');
  await user.presses('脱敏导出');
  await user.presses('附加 Markdown');
  app.dialogs.answer([outputs]);
  await user.presses('导出这 6 份');
  // The two are 汉族, added by hand in one document but readable in others, and the number whose
  // mark was deleted in 2 笔录. Only the first is masked by the next step.
  await user.sees('有 2 项内容在部分位置仍可读');
  // What was deleted above is named, and stays as it is.
  await user.presses('脱敏这 1 项并继续');
  await user.sees('批量导出完成');

  // The names are relative to `outputs`, subfolders included, so they can be joined to it again.
  // PDFs and pictures are left out, as `textOf` has no way to read them.
  const files = readdirSync(outputs, { recursive: true, encoding: 'utf8' }).filter((name) =>
    /\.(?:docx|md|xlsx)$/.test(name),
  );
  const tokens = ['【甲方】', '【联系001】', '【甲方】', '【联系002】'];
  expect(files).toHaveLength(8);
  for (const name of files) {
    const text = await textOf(join(outputs, name));
    // For 笔录 the list is cut to its first three tokens, 4 - 1, and the second number must stand
    // there exactly once. All others need four tokens and no personal text. The name is compared
    // along with them so that a failure tells which file it was.
    const kept = name.includes('笔录') ? ['13500112233'] : [];
    expect([name, tokensIn(text), text.match(PERSONAL) ?? []]).toEqual([
      name,
      tokens.slice(0, tokens.length - kept.length),
      kept,
    ]);
  }
});
