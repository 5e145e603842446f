// Rule sets, profiles, the password and the menu, from their screens to what they bring about.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * The phone number, the address and both names are found by recognition alone. 降价方案 is ordinary
 * wording, so a mark on it can come only from a rule set. Marks are compared in the order in which
 * the text stands here.
 */
const COMPLAINT = makeDocx({
  body: [
    '民事起诉状',
    '原告：张建国，电话13812345678。',
    '被告：李小明，邮箱 li@example.cn。双方因降价方案发生纠纷。',
  ],
});

/**
 * Both are replaced when a test restarts the application, so the helpers read them at the moment
 * of the call. The tests share one data folder and run in order: what an earlier one saves is
 * still there for the next.
 */
let app: TestApp;
let user: User;

/**
 * Given the data folder of a stopped application, this starts a new one on the same data, and the
 * user has to be made anew for its page.
 */
async function start(userData?: string): Promise<void> {
  app = await startTestApp({ userData });
  user = userOf(app);
}
beforeAll(() => start());
afterAll(() => app?.stop());

async function chooses(entry: string): Promise<void> {
  await user.presses('应用菜单');
  await user.presses(entry);
}

/**
 * The wait matters because the key press returns before the dialog has gone, and the next press is
 * meant for the page beneath it.
 */
async function closesDialog(): Promise<void> {
  await app.page.keyboard.press('Escape');
  await app.page.waitForSelector('[aria-modal=true]', { hidden: true });
}

/**
 * Answers the folder and not the file, because the password test puts its saved review and its
 * copy beside the document.
 */
async function folderWithComplaint(): Promise<string> {
  const folder = await temporaryFolder();
  writeFileSync(join(folder, '起诉状.docx'), COMPLAINT);
  return folder;
}

async function reviewsComplaint(): Promise<string> {
  const folder = await folderWithComplaint();
  await user.reviews(join(folder, '起诉状.docx'));
  return folder;
}

/** Only a review in which something was decided asks. */
async function leaves({ isChanged = false } = {}): Promise<void> {
  await user.presses('取消审查');
  if (isChanged) await user.presses('不保存');
  // 保存进度 belongs to the review screen, so its absence tells that the review has really been left
  // before another document is dropped.
  await user.noLongerSees('保存进度');
}

test('the menu opens its texts', async () => {
  for (const entry of ['功能介绍', '用户协议', '隐私政策', '联系我们', '软件更新', 'AI 协作']) {
    await chooses(entry);
    // Read afresh at each poll, since the text may arrive after the dialog. More than 30
    // characters stands for loaded text, and only then is it worth looking for a failure message.
    const said = () => app.page.$eval('[aria-modal=true]', (dialog) => dialog.textContent ?? '');
    await expect.poll(async () => (await said()).length).toBeGreaterThan(30);
    expect(await said()).not.toMatch(/加载失败|undefined/);
    await closesDialog();
    // Closing has to hand the focus back to the button that opened the menu, or keyboard users
    // would lose their place.
    await expect.poll(() => app.page.evaluate(() => document.activeElement?.ariaLabel)).toBe('应用菜单');
  }
});

test('support gets the crash log', async () => {
  // Puts an entry into the log through the bridge, so that the export has something known to
  // contain.
  await app.page.evaluate(() => window.ipc!.invoke('log:renderer-error', 'at line 1'));
  const path = join(await temporaryFolder(), 'crash.log');
  // Answers to native dialogs are queued before the press that opens them.
  app.dialogs.answer([path]);
  await chooses('联系我们');
  await user.presses('导出崩溃日志');
  await user.sees('崩溃日志已导出');
  expect(readFileSync(path, 'utf8')).toContain('RENDERER JS ERROR');
  await closesDialog();
});

test('a rule set is written, passed on as a workbook, and decides what is found', async () => {
  const workbook = join(await temporaryFolder(), '名单.xlsx');
  await chooses('黑白名单');
  await user.presses('新建');
  await user.fills('黑白名单规则名称', '蓝鲸案');
  // The line break submits the rule. The same text a second time has to be refused, which leaves
  // one rule for 降价方案.
  await user.fills('敏感信息内容', '降价方案\n');
  await user.fills('敏感信息内容', '降价方案\n');
  await user.sees('规则已存在');
  await user.fills('敏感信息内容', '李小明');
  await user.presses('实体类型');
  await user.presses('姓名');
  await user.presses('名单类型');
  await user.presses('白名单');
  await user.presses('添加');
  // Closing with unsaved rules asks first. Choosing to go on editing has to keep both rules for
  // the save that follows.
  await app.page.keyboard.press('Escape');
  await user.presses('继续编辑');
  await user.presses('保存');
  await user.sees('黑白名单已保存');

  app.dialogs.answer([workbook]);
  await user.presses('导出黑白名单');
  await user.sees('Excel 已导出');
  // The set is deleted between export and import, so the two rules counted below can come from the
  // workbook alone.
  await user.presses('删除');
  await user.presses('确认删除');
  await user.noLongerSees('蓝鲸');
  app.dialogs.answer([workbook]);
  await user.presses('通过表格导入');
  await user.sees('可导入 2 条');
  await user.presses('导入并保存');
  await user.sees('已导入并保存');
  // An imported set may or may not be in use already. 停止使用 on the screen means that it is, and
  // pressing 本次使用 is then left out.
  if (!(await user.screenText()).includes('停止使用')) await user.presses('本次使用');
  await user.sees('停止使用');
  await closesDialog();

  await reviewsComplaint();
  // 李小明 is missing through the whitelist and 降价方案 is present through the blacklist; the other
  // three are plain recognition.
  await expect.poll(user.marks).toEqual(['张建国', '13812345678', 'li@example.cn', '降价方案']);

  // A deleted mark is what 从当前文档添加 then offers. Saved to the list, it keeps the number unmarked in
  // the next review, and it makes this review a changed one when left.
  await user.deletesMark('13812345678');
  await chooses('黑白名单');
  await user.presses('从当前文档添加');
  await user.presses('13812345678');
  await user.presses('预览重复与冲突');
  await user.presses('确认保存 1 条');
  await user.sees('已保存 1 条到黑白名单');
  await closesDialog();
  await leaves({ isChanged: true });
  await reviewsComplaint();
  await expect.poll(user.marks).toEqual(['张建国', 'li@example.cn', '降价方案']);
  await leaves();
  await chooses('黑白名单');
  await user.presses('停止使用');
  await closesDialog();

  // Within a review the list reaches what has been read, and no other review.
  await reviewsComplaint();
  await expect.poll(user.marks).toContain('13812345678');
  // The marks without any list in use, kept to compare with the review after next.
  const unlisted = await user.marks();
  await chooses('黑白名单');
  await user.presses('本次使用');
  await user.sees('本次审查已启用该黑白名单');
  await closesDialog();
  // Switching the list on changes marks that were already found: 李小明 and the number go, 降价方案
  // comes.
  await expect.poll(user.marks).toEqual(['张建国', 'li@example.cn', '降价方案']);
  await leaves({ isChanged: true });
  await reviewsComplaint();
  await expect.poll(user.marks).toEqual(unlisted);
  await leaves();
});

test('the chosen profile outlives the application, and sets the scope and the way of masking', async () => {
  // Drops the document without starting the review, because the profile is chosen before that.
  const dropsComplaint = async () => user.drops(join(await folderWithComplaint(), '起诉状.docx'));
  await dropsComplaint();
  await user.presses('脱敏高级设置');
  await app.page.locator('section section:has([aria-label=选择脱敏方案]) ::-p-text(选择其他方案)').click();
  await user.presses('现在设置');
  await user.presses('新建脱敏方案');
  await user.fills('方案名称', '对外提供');
  // The type starts selected, so this press takes it out, as the summary 不含邮箱 confirms.
  await user.presses('邮箱');
  await app.page.locator('select[aria-label="Word/WPS 默认脱敏方式"]').fill('full_star');
  await user.presses('保存方案');
  await user.presses('使用方案');
  await user.sees('对外提供 · 已选 20 类，不含邮箱');

  // The data stays on disk while the process ends, so the summary seen after the restart was read
  // back from there.
  await app.stop({ keepData: true });
  await start(app.userData);
  await dropsComplaint();
  await user.sees('对外提供 · 已选 20 类，不含邮箱');
  await user.presses('开始审查');
  await user.presses('进入精细审查');
  await user.waitsForReview();
  // The address is out of the profile's scope. 李小明 is back and 降价方案 is gone, since the list was in
  // use for one earlier review.
  await expect.poll(user.marks).toEqual(['张建国', '13812345678', '李小明']);
  await user.presses('脱敏导出');
  await user.sees('脱敏方案：对外提供；识别范围：已选 20 类，不含邮箱');
  await app.page.waitForSelector('label:has(input[name=export-method]:checked)::-p-text(全 * 号脱敏)');
  await closesDialog();
  await leaves();
});

test('after a change only the new password opens a review, and a transfer copy opens with its own', async () => {
  const folder = await reviewsComplaint();
  const [saved, copy] = ['审查.qav', '副本.qav'].map((name) => join(folder, name));
  await user.deletesMark('李小明');
  // Taken after the deletion, so that each later opening must bring back the decision and not
  // merely recognise the text again.
  const marks = await user.marks();
  await user.savesAndLeaves(saved, '旧口令 2026');

  await chooses('修改加密密码');
  await user.fills('当前加密密码', '不是它\n');
  await user.sees('当前密码未能通过验证');
  await user.fills('当前加密密码', '旧口令 2026\n');
  await user.sees('当前密码验证通过');
  await user.fills('新加密密码', '新口令 2027');
  await user.fills('再次输入新密码', '新口令 2027\n');
  await user.sees('密码修改成功');

  await app.stop({ keepData: true });
  // The saved review is passed as an argument, so the new application asks for its password
  // without any press.
  app = await startTestApp({ userData: app.userData, args: [saved] });
  user = userOf(app);
  await user.findsFocusIn('input[type=password]');
  // After a restart nothing is remembered from the change, so the refusal shows that the old
  // password no longer opens the saved file.
  await app.page.keyboard.type('旧口令 2026\n');
  await user.sees('密码未通过验证，或本机密钥数据已损坏');
  await user.entersPassword('新口令 2027');
  await expect.poll(user.marks).toEqual(marks);

  app.dialogs.answer([copy]);
  await chooses('创建审查传输副本');
  await user.sees('传输副本已创建');
  // The transfer password is shown in this dialog, so it has to be read before the dialog closes.
  const password = await app.page.$eval('[aria-modal=true] input', (field) => field.value);
  await closesDialog();
  // Nothing was decided since opening, so no question about saving comes. The review must be gone
  // for the last marks to come from the copy.
  await user.presses('取消审查');
  await user.noLongerSees('脱敏导出');
  await chooses('接收审查传输副本');
  // A wrong file is refused with the dialog left open, so the same password is entered again with
  // the right copy.
  app.dialogs.answer([join(folder, '起诉状.docx')]);
  await user.fills('传输密码', `${password}\n`);
  await user.sees('所选文件不是可用的审查传输副本');
  app.dialogs.answer([copy]);
  await user.fills('传输密码', `${password}\n`);
  await expect.poll(user.marks).toEqual(marks);
});
