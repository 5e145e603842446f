// Programs beside the application hand over tables and review files, and lead its page to "#/spreadsheets".
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { registerFile } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

/**
 * Recognition finds the two names and two numbers, four marks in all. 007 is not among them, so a
 * mark on it must have been added by hand.
 */
const TABLE = '姓名,电话,编号\n王建国,13812345678,007\n李秀英,13987654321,008\n';
const PHONES = ['13812345678', '13987654321'];

let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword('口令 2026'));
});
afterAll(() => app?.stop());

/** Answers the session of the table. */
async function handsOver(path: string, choice: { enabledTypes?: string[]; detect?: boolean } = {}) {
  const sourceRefs = [await registerFile(app.page, path)];
  return app.page.evaluate(
    async (request, options) => {
      // This function runs inside the page and sees no variables of the test, which is why the
      // request and the choice are passed as arguments.
      const answer = await window.pelno!.excel.import(request);
      if (!answer.success || answer.canceled) throw new Error('not imported');
      // The answer has to be on the window before the address changes, because the change is what
      // makes the page look for it.
      Object.assign(window, { __morvekExcelImport: { ...answer, ...options } });
      location.hash = '#/spreadsheets';
      return answer.documents[0].sessionId;
    },
    { sourceRefs },
    choice,
  );
}

/**
 * Cells can be read while a session lives, so success here tells whether the application still
 * holds the table.
 */
const isOpen = (sessionId: string) =>
  app.page.evaluate(async (id) => {
    const answer = await window.pelno!.excel.readCells({ sessionId: id });
    return answer.success;
  }, sessionId);

test('what is handed over is reviewed as any other document, and an open review is left first', async () => {
  const folder = await temporaryFolder();
  const [own, other, saved] = ['甲.csv', '乙.csv', '甲.qav'].map((name) => join(folder, name));
  for (const path of [own, other]) writeFileSync(path, TABLE);
  const kept = await handsOver(own, { enabledTypes: ['phone'] });
  await expect.poll(user.marks).toEqual(PHONES);
  await user.waitsForReview();
  await user.addsText('007');

  // The open review has an unsaved mark, so the page asks. Going back must close the session just
  // handed over and keep the first one.
  const refused = await handsOver(other);
  await user.presses('返回审查');
  await expect.poll(() => isOpen(refused)).toBe(false);
  expect(await isOpen(kept)).toBe(true);

  await app.page.evaluate(() => {
    location.hash = '#/spreadsheets?import=1';
  });
  // Two dialogs follow one another, the one for saving and then the one for choosing a table, and
  // they take these answers in this order.
  app.dialogs.answer([saved]);
  app.dialogs.answer([other]);
  await user.presses('保存并退出');
  // No types were restricted this time, so the names are marked as well.
  await expect.poll(user.marks).toEqual(['王建国', PHONES[0], '李秀英', PHONES[1]]);
  expect(await isOpen(kept)).toBe(false);

  const tables = await app.page.evaluate(async (filePath) => {
    const { workspace, excel } = window.pelno!;
    const answer = await workspace.open({ filePath });
    if (!answer.success) throw new Error(answer.error.message);
    Object.assign(window, { __morvekExcelWorkspace: answer.data });
    location.hash = '#/spreadsheets';
    return excel.openWorkspace({ opened: answer.data });
  }, saved);
  expect(tables).toMatchObject({ success: true, documents: [{ fileName: '甲.csv' }] });
  // Saved over from there, the file would lose what else the review holds.
  expect(tables).not.toHaveProperty('filePath', saved);
  // The marks are those of the saved review: its phone numbers and the 007 added by hand, without
  // the names.
  await expect.poll(user.marks).toEqual([PHONES[0], '007', PHONES[1]]);

  // With detection off the table opens unmarked, and recognition waits for the button.
  await handsOver(other, { detect: false });
  await user.sees('重新识别');
  expect(await user.marks()).toEqual([]);
  await user.presses('重新识别');
  await expect.poll(user.marks).toHaveLength(4);
  expect(await app.page.evaluate(() => location.hash)).toBe('#/');
});
