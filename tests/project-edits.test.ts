// What the user adds, deletes or corrects in the whole project reaches every document, also those never opened.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf } from './helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * The second and third lines hold one finding each. The heading is none until the user adds it,
 * and it stands in all six documents.
 */
const LINES = ['会议记录', '收款人：覃玉梅，女，汉族。', '联系电话：13766554433。'];

let app: TestApp;
let user: User;

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
});
afterAll(() => app?.stop());

async function writeSources(folder: string): Promise<void> {
  const picture = drawTextPicture(
    { width: 1200, height: 1600 },
    LINES.map((text, at) => ({ text, x: 160, y: 240 + 80 * at, size: 32 })),
  ).png;
  const scan = await PDFDocument.create();
  // The same picture serves as photo and as scan, here 1200 by 1600 pixels on 600 by 800 points.
  scan.addPage([600, 800]).drawImage(await scan.embedPng(picture), { width: 600, height: 800 });
  const text = await makePdf((tools) => {
    for (const [at, line] of LINES.entries())
      drawChinese(tools, line, { x: 100, y: 700 - 40 * at, size: 12 });
  });
  const cells = ['材料', '会议记录'].map(
    (value, row) => `<row r="${row + 1}"><c r="A${row + 1}" t="inlineStr"><is><t>${value}</t></is></c></row>`,
  );
  mkdirSync(folder);
  // The leading numbers match the order in which the counts are expected. The spreadsheet holds
  // the heading but neither name nor phone number, so it starts at 0.
  for (const [name, content] of [
    ['1 起诉状.docx', makeDocx({ body: LINES })],
    ['2 笔录.md', LINES.join('\n\n')],
    ['3 证据.pdf', text],
    ['4 扫描.pdf', await scan.save()],
    ['5 照片.png', picture],
    ['6 名单.xlsx', workbookOf({ rows: cells.join('') })],
  ] as const)
    writeFileSync(join(folder, name), content);
}

/** How many findings the rail counts for each document. */
const counts = () =>
  app.page.$$eval('[aria-label=批量审查文档列表] > li', (rows) =>
    rows.map((row) => Number(/(\d+)\s*处/.exec(row.textContent ?? '')?.[1] ?? 0)),
  );

/** The page may still be finding its size when its first box is there. */
async function opensMenuOfFirstBox(surface: '.pdf-surface' | '.picture-surface'): Promise<void> {
  await app.page.waitForSelector(surface);
  const opens = async () => {
    // Measured anew on each try, because a box may have moved since the last one. Sorting by y
    // makes the topmost box the target; while there is none, nothing is clicked and the poll goes
    // on.
    const places = await app.page.$$eval('.entity-bbox', (boxes) =>
      boxes
        .map((box) => box.getBoundingClientRect())
        .map(({ x, y, width, height }) => [x + width / 2, y + height / 2])
        .sort((a, b) => a[1] - b[1]),
    );
    if (places[0]) await app.page.mouse.click(places[0][0], places[0][1], { button: 'right' });
    return (await user.screenText()).includes('删除此处');
  };
  await expect.poll(opens, { interval: 500 }).toBe(true);
}

test('a selected text is added and deleted in the whole project', async () => {
  const folder = join(await temporaryFolder(), '案卷');
  await writeSources(folder);
  await user.sees('文档脱敏');
  await dropOnPage(app.page, folder);
  await user.reviewsBatch();
  // The counts are compared after the rail stops showing documents as queued or being read.
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中|等待/);
  await expect.poll(counts).toEqual([2, 2, 2, 2, 2, 0]);
  await user.presses('1 起诉状');
  await user.seesMarks('覃玉梅', 1);
  await user.presses('统一识别');
  await user.sees('全文档假名核对台');

  await user.selects('会议记录');
  await user.presses('项目内全部添加');
  await user.sees('6 份');
  await user.presses('确认添加');
  // One more in each document, including the spreadsheet, which the test has not opened.
  await expect.poll(counts).toEqual([3, 3, 3, 3, 3, 1]);

  await user.presses('3 证据');
  // The heading is now the topmost box of the PDF, so the menu belongs to it, and deleting it
  // takes one place from each of the six.
  await opensMenuOfFirstBox('.pdf-surface');
  await user.presses('项目内全部删除');
  await user.sees('6 处');
  await user.presses('确认删除');
  await expect.poll(counts).toEqual([2, 2, 2, 2, 2, 0]);
});

test('a misread text is corrected in every scan and photo', async () => {
  await user.presses('5 照片');
  // With the heading deleted, the topmost box is the name.
  await opensMenuOfFirstBox('.picture-surface');
  await user.presses('修改识别');
  await user.fills('修改为', '覃玉莓');
  await user.presses('校正并补录项目所有文档');
  await user.presses('去核查');
  // Two places, the photo and the scan: the four documents with text of their own are not touched
  // by a correction of OCR.
  await user.sees('2 处');
  await user.presses('确认修改');
  await user.presses('4 扫描');
  await opensMenuOfFirstBox('.pdf-surface');
  await user.presses('修改识别');
  await user.sees('覃玉梅');
  // The scan already offers the corrected name, although the correction was made in the photo.
  expect(await app.page.$eval('input::-p-aria(修改为)', (input) => (input as HTMLInputElement).value)).toBe(
    '覃玉莓',
  );
});
