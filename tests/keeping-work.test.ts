// No decision of the user is lost: not by leaving, closing, or a crash.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { footnoteMark, makeDocx, paragraph, table } from './helpers/documents/docx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

const PASSWORD = '口令 2026';
/**
 * The same name stands in the body, a table, the header and a footnote, so a review has to cope
 * with all these parts of a Word file. '降价方案' is plain wording, which a test can add by hand.
 */
const COMPLAINT = makeDocx({
  body: [
    '民事起诉状',
    paragraph('原告：张建国，电话13812345678。', footnoteMark(1)),
    '被告：李小明，电话13912345678。双方因降价方案发生纠纷。',
    table(['证人', '张建国']),
  ],
  headers: { default: ['张建国诉李小明'] },
  footnotes: ['张建国于2024年签字。'],
});
/**
 * The bold marks split the name, yet the tests expect it as one: '王丽华'.
 */
const NOTES = '# 会见记录\n\n证人**王**丽华，电话13712345678，邮箱 wang@example.cn。\n';

/** For a page that comes back from a crash. */
let app: TestApp;
let user: User;

/**
 * Sets both variables together, since `user` acts on one application only. With `userData` it
 * continues on the data of an earlier run, without it a run starts afresh.
 */
async function start(userData?: string): Promise<void> {
  app = await startTestApp({ userData });
  user = userOf(app);
}
beforeEach(() => start());
// Stops only the application that is current at the end; a test that starts another one must stop
// the first itself.
afterEach(() => app?.stop());

async function folderWith(files: Record<string, string | Uint8Array>): Promise<string> {
  const folder = await temporaryFolder();
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content);
  return folder;
}

async function deleteMark(text: string): Promise<void> {
  await user.rightClicksMark(text);
  await user.presses('删除');
  // Waits until no mark with this text is left, so that marks read afterwards already include the
  // decision.
  await expect.poll(user.marks).not.toContain(text);
}

async function addText(text: string): Promise<void> {
  await user.presses('补录');
  await app.page.locator('[aria-label=需要补录的原文]').fill(text);
  await user.presses('确认添加');
  // The dialog must be gone before the marks are read, and later clicks would otherwise meet it.
  await user.noLongerSees('手动添加敏感信息');
  await expect.poll(user.marks).toContain(text);
}

const previewMarks = () => app.page.$$eval('.preview-mask', (marks) => marks.map((mark) => mark.textContent));

test('a review is saved on leaving, and opens with its findings, decisions and pseudonyms', async () => {
  const folder = await folderWith({ '起诉状.docx': COMPLAINT });
  const saved = join(folder, '起诉状.qav');
  await user.reviews(join(folder, '起诉状.docx'));
  // One finding is taken away and one is added, so both kinds of decision have to survive the
  // file.
  await deleteMark('13912345678');
  await addText('降价方案');
  const marks = await user.marks();
  await user.presses('脱敏设置并预览');
  await user.presses('假名');
  await app.page.locator('[aria-label=张建国的假名]').fill('【甲方】');
  await app.page.keyboard.press('Enter');
  await expect.poll(previewMarks).toContain('【甲方】');
  const preview = await previewMarks();

  // Leaving is broken off once and then repeated: turning back must neither lose the review nor
  // stop the question from coming again.
  await user.presses('取消审查');
  await user.presses('返回审查');
  await user.presses('取消审查');
  app.dialogs.answer([saved]);
  // Pressed twice, though only one file is chosen: the second press must not start another save.
  await user.presses('保存并退出', 2);
  await user.setsPassword(PASSWORD);
  await user.sees('审查文件已保存');
  // The notice has to disappear before the file is read and the application stopped.
  await user.noLongerSees('审查文件已保存');
  // The name is searched for in its UTF-8 bytes; the saved file must not show it in the clear.
  expect(readFileSync(saved).includes('张建国')).toBe(false);

  // A new process on the same data: whatever is found below comes from the disk and not from
  // memory.
  await app.stop({ keepData: true });
  await start(app.userData);
  await user.presses('文档脱敏');
  await user.presses('审查记录');
  await user.presses('审查保存时间');
  await user.entersPassword(PASSWORD);
  // The review was left in its preview and opens there again, so the preview is compared before
  // the marks.
  await expect.poll(previewMarks).toEqual(preview);
  await user.presses('返回审查');
  await expect.poll(user.marks).toEqual(marks);

  // Looking is no change: nothing is asked.
  await user.presses('取消审查');
  await user.sees('点击“+”');
});

test('a review is saved without leaving it, by its button and by the keyboard', async () => {
  const folder = await folderWith({ '记录.md': NOTES });
  const saved = join(folder, '记录.qav');
  await user.reviews(join(folder, '记录.md'));
  app.dialogs.answer([saved]);
  await user.presses('保存进度');
  await user.presses('继续保存');
  await user.setsPassword(PASSWORD);
  await user.sees('审查进度已保存');
  // The same notice is expected again below. If this one were still on the screen, the later check
  // would pass before the second save.
  await user.noLongerSees('审查进度已保存');

  await user.presses('脱敏设置并预览');
  await user.presses('假名脱敏');
  await user.fills('王丽华的假名', '【证人甲】');
  await app.page.keyboard.down('Control');
  await app.page.keyboard.press('s');
  await app.page.keyboard.up('Control');
  await user.sees('审查进度已保存');

  // Nothing is asked, so nothing was left unsaved.
  await user.presses('取消审查');
  await user.presses('审查记录');
  await user.sees('打开审查文件');
  // The focus returns to the button that opened the list.
  await app.page.keyboard.press('Escape');
  await user.noLongerSees('打开审查文件');
  await app.page.keyboard.press('Enter');
  await user.presses('审查保存时间');
  await expect.poll(previewMarks).toContain('【证人甲】');
});

test('a batch that was being reviewed when the application died is offered at the next start', async () => {
  await user.sees('文档脱敏');
  await dropOnPage(app.page, await folderWith({ '1 起诉状.docx': COMPLAINT, '2 记录.md': NOTES }));
  await user.reviewsBatch();
  await deleteMark('13912345678');
  const wordMarks = await user.marks();
  // The second document is opened only when the batch has been read, so its findings are complete.
  await user.noLongerSees('识别中');
  await user.presses('2 记录');
  await expect.poll(user.marks).toContain('13712345678');
  await deleteMark('13712345678');
  const markdownMarks = await user.marks();
  // Plays the request that comes before a close: the page hands its outcome to `setCompletion`,
  // which settles the promise. Awaiting it ensures that the last decision is dealt with before the
  // process is killed.
  const flushed = app.page.evaluate(
    () =>
      new Promise((settle) => {
        const detail = { setCompletion: settle, setWarning: () => undefined };
        window.dispatchEvent(new CustomEvent('workspace:prepare-close', { detail }));
      }),
  );
  expect(await flushed).toBe(true);

  // A killed process gets no chance to save on its way out, so only what is already on the disk
  // can come back.
  app.process.kill('SIGKILL');
  await app.stop({ keepData: true });
  await start(app.userData);
  await user.sees('发现可恢复的审查记录');
  await user.presses('恢复审查');
  // Nobody needs a password to review, and none was set before.
  await user.setsPassword(PASSWORD);
  // The batch returns with the document that was open last; the other one is checked after
  // switching to it.
  await expect.poll(user.marks).toEqual(markdownMarks);
  await user.presses('1 起诉状');
  await expect.poll(user.marks).toEqual(wordMarks);
});

test('a crash gives back what is newer than the opened review file', async () => {
  const folder = await folderWith({ '记录.md': NOTES });
  const saved = join(folder, '记录.qav');
  await user.reviews(join(folder, '记录.md'));
  await addText('记录');
  // Selects a mark with Control held, so that the Delete below would have something to remove if
  // it got through.
  await app.page.keyboard.down('Control');
  await user.clicksText('13712345678');
  await app.page.keyboard.up('Control');
  await user.sees('已选 1 处');
  await user.presses('取消审查');
  await user.presses('保存并退出');
  await user.setsPassword(PASSWORD);
  await user.sees('正在保存审查文件');
  // What lies behind the notice stays as it is.
  await app.page.keyboard.press('Delete');
  // The file dialog is answered only after Delete was pressed, so the save is still under way at
  // that moment. The number is looked for again after the restart.
  app.dialogs.answer([saved]);
  await user.sees('审查文件已保存');
  await user.noLongerSees('审查文件已保存');
  await app.startAgain(saved);
  await expect.poll(user.marks).toContain('13712345678');
  // True for exactly one recovery; a failed listing counts as none, and polling goes on.
  const isKept = () =>
    app.page.evaluate(async () => {
      const listed = await window.pelno!.workspace.listRecoveries();
      return listed.success && listed.data.length === 1;
    });

  await deleteMark('13712345678');
  const marks = await user.marks();
  // The decision reaches the recovery some time after the click. A crash before that would leave
  // nothing newer than the file.
  await expect.poll(isKept).toBe(true);
  app.dialogs.answer(0);
  // A crashed page may never answer the command, so it is not awaited and its failure is ignored.
  (await app.page.createCDPSession()).send('Page.crash').catch(() => undefined);
  // While the page is down its text cannot be read; the empty string keeps the polling alive until
  // the page is back.
  await expect.poll(() => user.screenText().catch(() => '')).toContain('发现可恢复的审查记录');
  await user.findsFocusIn('[name=recovery]');
  await app.page.keyboard.press('Enter');
  await expect.poll(user.marks).toEqual(marks);

  // Accepting the recovery does not use it up: as long as the review is unsaved, a second crash
  // must find it again.
  await expect.poll(isKept).toBe(true);
  app.process.kill('SIGKILL');
  await app.stop({ keepData: true });
  // Started without the helper, because the review file is passed as an argument; `user` has to be
  // renewed by hand.
  app = await startTestApp({ userData: app.userData, args: [saved] });
  user = userOf(app);
  // Who leaves the offer undecided is asked before the file takes its place.
  await user.sees('发现可恢复的审查记录');
  await app.page.keyboard.press('Escape');
  await user.entersPassword(PASSWORD);
  await user.sees('恢复上次未保存的修改？');
  await user.presses('恢复审查');
  await expect.poll(user.marks).toEqual(marks);
});

test('a review whose file another program overwrites is exported, and saved under another name', async () => {
  const folder = await folderWith({ '记录.md': NOTES });
  const [saved, other, exported] = ['记录.qav', '另存.qav', '脱敏.md'].map((name) => join(folder, name));
  await user.reviews(join(folder, '记录.md'));
  await addText('记录');
  await user.savesAndLeaves(saved, PASSWORD);
  await app.startAgain(saved);
  await expect.poll(user.marks).toContain('13712345678');
  // From now on the file holds something that is no review, as when a synchronising program has
  // replaced it.
  writeFileSync(saved, '同步');

  await deleteMark('13712345678');
  const marks = await user.marks();
  await user.presses('保存进度');
  await user.presses('继续保存');
  await user.sees('原审查文件已无法读取');
  await user.presses('脱敏设置并预览');
  await user.asksForExport();
  app.dialogs.answer([exported]);
  await user.presses('确认导出');
  await user.sees('推荐保存审查文件');
  // The deleted mark leaves its number readable in the export, which proves that the current
  // decisions were used. The foreign content must be untouched: the failed save may not write over
  // it.
  expect([readFileSync(exported, 'utf8'), readFileSync(saved, 'utf8')]).toEqual([
    expect.stringContaining('13712345678'),
    '同步',
  ]);

  app.dialogs.answer([other]);
  await user.presses('保存审查');
  await user.sees('点击“+”');
  await app.startAgain(other);
  // The review was saved from its preview, so it opens there and the marks are one step away.
  await user.presses('返回审查');
  await expect.poll(user.marks).toEqual(marks);
});

test('a batch is saved whole though a Markdown file of it was never read', async () => {
  // The bytes 0xff and 0xfe occur nowhere in valid UTF-8, so the text cannot be read.
  const unreadable = new Uint8Array([0xff, 0xfe, 0xc8]);
  const folder = await folderWith({ '1 记录.md': NOTES, '2 乱码.markdown': unreadable });
  await user.sees('文档脱敏');
  await dropOnPage(app.page, folder);
  await user.reviewsBatch();
  await user.sees('识别失败');
  await deleteMark('13712345678');
  const marks = await user.marks();
  await user.savesAndLeaves(join(folder, '批次.qav'), PASSWORD, '退出批量审查');

  await user.presses('审查记录');
  await user.presses('审查保存时间');
  await expect.poll(user.marks).toEqual(marks);
  await user.presses('2 乱码');
  // The reason for the failure is still shown after the batch was saved and opened again.
  await user.sees('不是有效的 UTF-8');
});

test('closing the window with unsaved work asks, and saves the latest decision', async () => {
  const folder = await folderWith({ '记录.md': NOTES });
  const saved = join(folder, '记录.qav');
  // Closes as the window's own button would, so the page gets the chance to object and ask.
  const close = async () => (await app.page.createCDPSession()).send('Page.close');
  await user.reviews(join(folder, '记录.md'));
  await deleteMark('13712345678');
  await close();
  await user.sees('保存审查进度再退出？');
  await user.presses('取消');

  // Made after the first question was dismissed: the second close has to save this decision too,
  // not the state at the first attempt.
  await addText('记录');
  const marks = await user.marks();
  await close();
  app.dialogs.answer([saved]);
  await user.findsFocusIn('[aria-modal=true] [data-variant=primary]');
  await app.page.keyboard.press('Enter');
  await user.setsPassword(PASSWORD);
  // The application ends by itself once the save is done; starting again earlier could meet an
  // unfinished file.
  await app.ended;

  await app.stop({ keepData: true });
  app = await startTestApp({ userData: app.userData, args: [saved] });
  user = userOf(app);
  await user.entersPassword(PASSWORD);
  await expect.poll(user.marks).toEqual(marks);
});
