// A matter on its whole way: read, corrected, saved, lost in a crash and found again, sent out and brought back. After
// that day nobody who searches this computer learns who its parties are.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { expect, onTestFinished, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import {
  commented,
  editPart,
  entriesWith,
  footnoteMark,
  makeDocx,
  paragraph,
  table,
} from './helpers/documents/docx-fixtures.ts';
import { drawTextPicture } from './helpers/documents/text-pictures.ts';
import { filesBelow } from './helpers/files-below.ts';
import { dropOnPage, recoverableReview } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * Follows four documents of one matter through review, saving, a kill, restoring, export and the
 * return of a revised copy. Names and a phone number are planted in many places of the sources,
 * and filesWith() later searches the exported files and the folders the application could write
 * to. Home and temporary folder are redirected below one root before the start, so that whatever
 * the application leaves there can be found.
 */
const MAIN = 'word/document.xml';
const PASSWORD = '口令 2026';
const PLAINTIFF = '上官文博';
const DEFENDANT = '慕容雪梅';
const PHONE = '13862175594';
const SECRETS = [PLAINTIFF, DEFENDANT, PHONE];
/**
 * An ordinary phrase that is marked by hand. It is missing from SECRETS and is searched for in the
 * exported files alone.
 */
const CORRECTION = '降价方案';

/**
 * Spreads the parties over body, table, header, footnote, comment text and comment author, since
 * these are stored apart from one another and masking the body alone would leave the rest
 * readable.
 */
const COMPLAINT = {
  body: [
    '民事起诉状',
    paragraph(`原告：${PLAINTIFF}，男，汉族，联系电话：${PHONE}。`, footnoteMark(1)),
    paragraph(commented(0, `被告：${DEFENDANT}，女，汉族。`)),
    `双方因${CORRECTION}发生纠纷。`,
    table(['提供人', PLAINTIFF]),
  ],
  headers: { default: [`${PLAINTIFF}诉${DEFENDANT}`] },
  footnotes: [`${PLAINTIFF}已签字。`],
  comments: [{ author: DEFENDANT, text: `请核对${PHONE}。` }],
};
const NOTES = `# 会见笔录\n\n会见人：**${PLAINTIFF}**，电话 ${PHONE}。\n\n> 对方当事人：${DEFENDANT}\n`;
const CONTACTS = `姓名,联系电话\r\n${PLAINTIFF},${PHONE}\r\n${DEFENDANT},\r\n`;
const RECEIPT = ['收条', `收款人：${PLAINTIFF}`, `联系电话：${PHONE}`];

let app: TestApp;
let user: User;

/**
 * The receipt is drawn as a picture of 1200 by 1600 pixels and laid over a page of 600 by 800
 * points. The PDF has no text of its own, so its names can be found only by reading the picture.
 */
async function scan(): Promise<Uint8Array> {
  const lines = RECEIPT.map((text, at) => ({ text, x: 160, y: 240 + 80 * at, size: 32 }));
  const document = await PDFDocument.create();
  const picture = await document.embedPng(drawTextPicture({ width: 1200, height: 1600 }, lines).png);
  document.addPage([600, 800]).drawImage(picture, { width: 600, height: 800 });
  return document.save();
}

async function writeMatter(folder: string): Promise<void> {
  writeFileSync(join(folder, '1 起诉状.docx'), makeDocx(COMPLAINT));
  writeFileSync(join(folder, '2 收条.pdf'), await scan());
  writeFileSync(join(folder, '3 通讯录.csv'), CONTACTS);
  writeFileSync(join(folder, '4 笔录.md'), NOTES);
}

/** What the other side sends back: our copy with a sentence of its own. */
const revised = (copy: Buffer): Buffer =>
  editPart(copy, MAIN, (xml) => xml.replace('发生纠纷', '发生纠纷，【甲方】要求付款'));

/** Databases of a browser keep a text as it is or with two bytes a character. */
const holds = (data: Buffer, text: string): boolean =>
  data.includes(text) ||
  data.includes(Buffer.from(text, 'utf16le')) ||
  (data.subarray(0, 2).toString() === 'PK' && entriesWith(text, data).length > 0);

/**
 * Paths count as well as contents, because a file name can give a party away too. ZIP-based files
 * are also searched by their parts, whose compressed bytes would hide a text. An empty result
 * means that no file matched.
 */
function filesWith(texts: string[], folder: string): string[] {
  return filesBelow(folder)
    .filter(({ path, bytes }) => texts.some((text) => path.includes(text) || holds(bytes, text)))
    .map(({ path }) => relative(folder, path));
}

test('a matter survives a crash, goes out and comes back, and leaves no party behind on the computer', async () => {
  const root = await temporaryFolder();
  const folders = ['案件', 'home', 'tmp', '外发'].map((name) => join(root, name));
  const [matter, home, temp, outputs] = folders;
  for (const folder of folders) mkdirSync(folder);
  const start = async (userData?: string) => {
    // Without these variables the application would use the real home and temporary folders, and
    // the searches at the end would look in the wrong place.
    app = await startTestApp({ userData, env: { HOME: home, TMPDIR: temp } });
    user = userOf(app);
  };
  await writeMatter(matter);
  await start();
  onTestFinished(() => app.stop());

  await user.sees('文档脱敏');
  await dropOnPage(app.page, matter);
  await user.reviewsBatch();
  await user.presses('统一识别');
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中|等待/);
  // Added before the saving by hand, while the pseudonym further down is set after it. The export
  // after the crash has to respect both.
  await user.addsText(CORRECTION);
  app.dialogs.answer([join(root, '案件.qav')]);
  await user.presses('保存进度');
  await user.presses('继续保存');
  await user.setsPassword(PASSWORD);
  await user.sees('审查进度已保存');

  await user.presses('脱敏设置并预览');
  await user.fills(`${PLAINTIFF}的假名`, '【甲方】\n');
  await user.presses('全部文档');
  // What follows the last saving by hand is in the recovery point alone, and that is written some seconds later.
  const keptTokens = async () => JSON.stringify((await recoverableReview(app.page))?.projectModeSnapshot);
  await expect.poll(keptTokens, { interval: 500 }).toContain('【甲方】');
  app.process.kill('SIGKILL');
  // The data folder must outlive the killed process, since the next start restores the review from
  // it.
  await app.stop({ keepData: true });
  await start(app.userData);
  await user.presses('恢复审查');
  await user.entersPassword(PASSWORD);

  await user.presses('脱敏导出');
  await user.presses('附加 Markdown');
  app.dialogs.answer([outputs]);
  await user.presses('导出这 4 份');
  await user.sees('批量导出完成');
  expect(filesWith([...SECRETS, CORRECTION], outputs)).toEqual([]);
  await user.presses('不保存');
  await user.noLongerSees('批量导出完成');

  const [revision, result] = ['修订稿.docx', '修订稿_已回填.docx'].map((name) => join(root, name));
  // The copy is changed in its main part only: 发生纠纷 becomes 发生纠纷，【甲方】要求付款, as if the other side
  // had used the pseudonym in a sentence of its own.
  writeFileSync(revision, revised(readFileSync(join(outputs, '案件_已脱敏', '1 起诉状_已脱敏.docx'))));
  await user.restores([revision], result, { password: PASSWORD, table: '假名表名称' });
  // 【甲方】要求付款 has to come back as 上官文博要求付款, which shows that a pseudonym is also resolved where the
  // export did not put it.
  expect(entriesWith(`${PLAINTIFF}要求付款`, readFileSync(result))).toEqual([MAIN]);

  // The application is stopped before the search, so that its files no longer change, and the data
  // is kept so that there is something to search.
  await app.stop({ keepData: true });
  expect(filesWith(SECRETS, app.userData)).toEqual([]);
  expect(filesWith(SECRETS, home)).toEqual([]);
  // Only a development run keeps texts, for inspection.
  const kept = filesWith(SECRETS, temp);
  expect(kept.filter((file) => !file.startsWith('.morvek-cache'))).toEqual([]);
  // The cache must contain a hit. That proves the search can find these texts, so the empty
  // results above mean something.
  expect(kept).not.toEqual([]);
});
