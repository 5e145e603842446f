// A matter whose documents share their parties: one token for each of them, and one table that leads all of them back.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { savedByOffice, workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { dropOnPage, recoverableReview } from './helpers/page-calls.ts';
import { type User, userOf } from './helpers/user.ts';

const PASSWORD = '口令 2026';
const TABLE = { password: PASSWORD, table: '假名表名称: 华砺案' };
/**
 * The full company name comes once, followed by the short form that the contract defines for it.
 * The person is named twice and the phone once.
 */
const BODY = [
  '买卖合同',
  '卖方：华砺（上海）钢铁有限公司（以下简称“华砺公司”）。',
  '现场由王建国收货，电话13812345678。',
  '华砺公司应于2024年5月1日前交货，王建国验收后付款。',
];
/**
 * The company also stands in the page header, so masking the body alone would leave it readable.
 */
const CONTRACT = makeDocx({ headers: { default: ['华砺（上海）钢铁有限公司'] }, body: BODY });
const NOTES = '# 询问笔录\n\n王建国称，华砺（上海）钢铁有限公司尚未交货。\n\n联系电话：13812345678。\n';
const ROWS = [
  ['姓名', '电话', '单位'],
  ['王建国', '13812345678', '华砺（上海）钢铁有限公司'],
];
/**
 * Has no g flag, so repeated calls of test keep no position between the texts.
 */
const PERSONAL = /王建国|13812345678|华砺/;

let app: TestApp;
let user: User;
let root: string;

/**
 * Throws if the folder is already there, so each name can be used once per run.
 */
function folderOf(name: string): string {
  mkdirSync(join(root, name));
  return join(root, name);
}

/**
 * Without an argument the application starts on data of its own; with the folder of a stopped one
 * it goes on from there. The user is bound to one application and must be renewed with it.
 */
async function start(userData?: string): Promise<void> {
  app = await startTestApp({ userData });
  user = userOf(app);
  await app.page.waitForSelector('::-p-text(文档脱敏)');
}

beforeAll(async () => {
  root = mkdtempSync(join(tmpdir(), 'tavrin-project-'));
  const matter = folderOf('案件');
  const cells = (row: string[], at: number) =>
    row.map((text, column) => `<c r="${'ABC'[column]}${at}" t="inlineStr"><is><t>${text}</t></is></c>`);
  // Row and column make the cell's reference: the phone, at column index 1 of the second row,
  // becomes B2. The text is stored in the cell itself as an inline string.
  const rows = ROWS.map((row, index) => `<row r="${index + 1}">${cells(row, index + 1).join('')}</row>`);
  writeFileSync(join(matter, '1 合同.docx'), CONTRACT);
  writeFileSync(join(matter, '2 笔录.md'), NOTES);
  writeFileSync(join(matter, '3 台账.xlsx'), workbookOf({ rows: rows.join('') }));
  await start();
  await app.page.evaluate((password) => window.pelno!.auth.setPassword(password), PASSWORD);
});
afterAll(async () => {
  await app?.stop();
  rmSync(root, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Reads the headers along with the body, then drops the tags, so that a name left in a header is
 * noticed too.
 */
const wordText = (path: string) => {
  const { names, text } = readDocx(readFileSync(path));
  const parts = names.filter((name) => /^word\/(?:document|header\d)\.xml$/.test(name));
  return parts.map((name) => text(name).replace(/<[^>]+>/g, '')).join('\n');
};
const sheetText = async (path: string) => (await savedByOffice(readFileSync(path), 'csv')).toString();

/** Each file of a folder as its text, by the name that it had at first. */
async function textsIn(folder: string): Promise<Record<string, string>> {
  const texts: Record<string, string> = {};
  for (const path of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
    // Takes the last part of the path if it starts with 1, 2 or 3 and a space, and cuts what was
    // added before the extension: "1 合同_已脱敏.docx" becomes "1 合同.docx". Other entries, such as
    // folders, give undefined and are passed over.
    const name = /[123] [^\\/]+$/.exec(path)?.[0].replace(/_已.*(?=\.)/, '');
    const file = join(folder, path);
    if (name?.endsWith('.docx')) texts[name] = wordText(file);
    else if (name?.endsWith('.md')) texts[name] = readFileSync(file, 'utf8');
    else if (name?.endsWith('.xlsx')) texts[name] = await sheetText(file);
  }
  return texts;
}

/**
 * Expects an open review and leaves it closed. Set leavesReadable when something personal was
 * unmasked by hand, as the export then asks once more before it goes on.
 */
async function exportsTo(folder: string, choices: string[] = [], leavesReadable = false): Promise<void> {
  await user.presses('脱敏导出');
  for (const name of choices) await app.page.locator(`input::-p-aria(${name})`).click();
  await user.fills('项目假名表名称', '华砺案');
  // The answer must be waiting before the button is pressed that opens the folder dialog.
  app.dialogs.answer([folder]);
  await user.presses('导出这 3 份');
  if (leavesReadable) await user.keepsReadable();
  await user.sees('批量导出完成');
  // The closing dialog has one of two forms, depending on whether it recommends saving the review.
  // Either way the review is closed without saving.
  await user.presses((await user.screenText()).includes('推荐保存审查文件') ? '不保存' : '关闭');
  await user.noLongerSees('假名核对台');
}

async function opensReview(): Promise<void> {
  await user.presses('审查记录');
  await user.presses('审查保存时间');
  // Whether the password is asked for depends on whether the application is still unlocked, so
  // either screen ends the wait.
  await expect.poll(user.screenText).toMatch(/输入Tavrin加密密码|全文档假名核对台/);
  if ((await user.screenText()).includes('输入Tavrin加密密码')) await user.entersPassword(PASSWORD);
  await user.sees('全文档假名核对台');
}

/**
 * Filled by the first test and compared with in the second, which therefore can't run alone.
 */
let exported: Record<string, string>;

test('a Word file, a Markdown file and a workbook leave together and come back with one table', async () => {
  const [outputs, restored] = ['外发', '回填'].map(folderOf);
  const matter = join(root, '案件');
  await dropOnPage(app.page, matter);
  await user.reviewsBatch();
  await expect.poll(user.screenText).not.toMatch(/识别中|等待/);
  await user.presses('统一识别');
  await user.sees('全文档假名核对台');

  // The review saved here is the one that the next test opens from the records.
  app.dialogs.answer([join(root, '华砺案.qav')]);
  await user.presses('保存进度');
  await user.presses('继续保存');
  await user.sees('审查进度已保存');
  await exportsTo(outputs, ['1 合同.docx附加 Markdown']);

  exported = await textsIn(outputs);
  // Three documents and the Markdown copy of the contract.
  expect(Object.keys(exported)).toHaveLength(4);
  expect(Object.values(exported).filter((text) => PERSONAL.test(text))).toEqual([]);
  const tokens = Object.values(exported).map((text) => new Set(text.match(/【[^】]+】/g)));
  // A token common to all texts is necessarily in any one of them, so filtering one set is enough.
  // The three are the person, the phone and the company, which are all that the workbook has to
  // mask.
  const shared = [...tokens[1]].filter((token) => tokens.every((own) => own.has(token)));
  expect(shared).toHaveLength(3);
  const { records } = await app.page.evaluate(() => window.pelno!.pseudonym.listMappings());
  expect(records).toMatchObject([{ displayName: '华砺案', scope: 'project' }]);

  const files = readdirSync(outputs, { recursive: true, encoding: 'utf8' }).map((path) =>
    join(outputs, path),
  );
  const returned = (extension: string) => files.filter((path) => path.endsWith(extension));
  await user.restores(returned('.docx'), join(restored, '1 合同.docx'), TABLE);
  await user.restores(returned('.xlsx'), join(restored, '3 台账.xlsx'), TABLE);
  // Two of them at once.
  await user.restores(returned('.md'), restored, TABLE);
  // The copy has no counterpart among the sources and is held against the lines of the contract
  // instead. The other three must equal their sources exactly.
  const { '1 合同.md': restoredCopy, ...others } = await textsIn(restored);
  expect(others).toEqual(await textsIn(matter));
  for (const line of BODY.slice(1)) expect(restoredCopy).toContain(line);
});

test('the matter keeps its tokens when it is opened again, and when the application dies', async () => {
  const [again, recovered] = ['再次外发', '恢复后外发'].map(folderOf);
  await app.stop({ keepData: true });
  await start(app.userData);
  await user.presses('文档脱敏');
  await opensReview();
  await exportsTo(again);
  // No extra Markdown is ticked this time, yet the copy belongs to what is compared: the saved
  // review has to bring that choice back too.
  expect(await textsIn(again)).toEqual(exported);

  await opensReview();
  await user.presses('2 笔录');
  await user.seesMarks('13812345678', 1);
  await user.deletesMark('13812345678');
  const keptDeletions = async () => (await recoverableReview(app.page))?.reviewDecisionEvents.length;
  // The kill must wait until the deletion is in the recoverable review. An earlier one could lose
  // the very change that is to be recovered.
  await expect.poll(keptDeletions, { interval: 500 }).toBe(1);
  // SIGKILL can't be handled, so the application gets no chance to save anything on its way out.
  app.process.kill('SIGKILL');
  await app.stop({ keepData: true });
  await start(app.userData);
  await user.sees('发现可恢复的审查记录');
  await user.presses('恢复审查');
  await user.entersPassword(PASSWORD);
  await user.sees('全文档假名核对台');
  await exportsTo(recovered, [], true);
  const { '2 笔录.md': notes, ...others } = await textsIn(recovered);
  // Checked from this side because the earlier export may hold more files than this one; each file
  // that did come out must be the same as before.
  expect(exported).toMatchObject(others);
  // The one difference allowed is the number whose mark was deleted. The lookbehind keeps its
  // label, and the lazy match ends at the first closing bracket.
  expect(notes).toBe(exported['2 笔录.md'].replace(/(?<=联系电话：)【.*?】/, '13812345678'));
});
