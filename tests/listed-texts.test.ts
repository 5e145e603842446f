// A text of the black list may cover several names. They stay masked when its mark is deleted.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RuleEntryV1 } from '#shared/user-rules/rule-set.ts';
import { startTestApp, type TestApp } from './app.ts';
import { entriesWith } from './helpers/documents/docx-fixtures.ts';
import { MAIN, relationships, workbookOf } from './helpers/documents/xlsx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * Puts two texts on the black list, one covering two names and one covering a single name, and
 * deletes their marks in a workbook. The names inside must then be marked by themselves, survive
 * saving and reopening, and be missing from the export. One text stands in a cell and the other in
 * a comment, so both views of the workbook are passed through.
 */
const [AGREEMENT, PARTY] = ['王建国与李秀英的协议', '甲方赵敏华'];

let app: TestApp;
let user: User;

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
  // The bridge on `window` is used directly below, so the page has to be up first.
  await app.page.waitForSelector('::-p-text(文档脱敏)');
  // The function runs in the page and cannot see the constants of this module; the two texts are
  // therefore handed over as an argument.
  await app.page.evaluate(
    async (patterns) => {
      const { auth, rulesets } = window.pelno!;
      await auth.setPassword('口令 2026');
      const created = await rulesets.create({ name: '协议' });
      // A failed answer is turned into an exception here. Without it the tests would go on without
      // the list and fail in a place that explains nothing.
      if (!created.success) throw new Error(created.error.message);
      const { ruleSet, revision } = created.data;
      const { createdAt, updatedAt } = ruleSet;
      const entries = patterns.map(
        (pattern, index): RuleEntryV1 => ({
          ...{
            id: `${index}`,
            kind: 'forceDetect',
            pattern,
            normalizedPattern: pattern,
            entityType: 'other',
          },
          ...{ matchMode: 'exact', enabled: true, source: 'manual', createdAt, updatedAt },
        }),
      );
      // The update needs the rule set and the revision that the creation returned, so the calls
      // cannot be reordered.
      const updated = await rulesets.update({ ruleSet: { ...ruleSet, entries }, revision });
      if (!updated.success) throw new Error(updated.error.message);
      await rulesets.setActive({ id: ruleSet.id });
    },
    [AGREEMENT, PARTY],
  );
  // The list was changed past the user interface; after reloading, the page starts with the new
  // state.
  await app.page.reload();
  await user.sees('文档脱敏');
});
afterAll(() => app?.stop());

test('the names stay masked in the cells and in the comments of a workbook, after reopening too', async () => {
  // The listed text is followed by 已归档, so the mark covers a part of the cell and the rest must
  // remain.
  const cell = `<c r="A1" t="inlineStr"><is><t>${AGREEMENT}已归档</t></is></c>`;
  // A sheet finds its comments through its relationships. The target is relative to xl/worksheets,
  // so ../comments1.xml leads to xl/comments1.xml.
  const parts = {
    'xl/worksheets/_rels/sheet1.xml.rels': relationships(['comments', '../comments1.xml']),
    'xl/comments1.xml': `<comments xmlns="${MAIN}"><commentList><comment ref="A1"><text><t>${PARTY}到场</t></text></comment></commentList></comments>`,
  };
  const folder = await temporaryFolder();
  const [source, saved, output] = ['协议.xlsx', '协议.qav', '脱敏.xlsx'].map((name) => join(folder, name));
  writeFileSync(source, workbookOf({ rows: `<row r="1">${cell}</row>`, parts }));
  const marks = () => app.page.$$eval('.highlight', (all) => all.map(({ textContent }) => textContent));
  const deletes = async (text: string) => {
    await app.page.locator(`.highlight::-p-text(${text})`).click();
    await user.presses('删除此处');
  };
  await dropOnPage(app.page, source);
  await user.presses('开始审查');
  // One mark covers both names at first. The comment's text is not among the marks until its view
  // is opened.
  await expect.poll(marks).toEqual([AGREEMENT]);
  await user.noLongerSees('停止识别');
  await user.waitsForReview();
  await deletes(AGREEMENT);
  // With the long mark gone, 王建国与李秀英的协议 is split into its two names, while 与 and 的协议 become
  // readable.
  await expect.poll(marks).toEqual(['王建国', '李秀英']);

  await user.presses('取消审查');
  app.dialogs.answer([saved]);
  await user.presses('保存并退出');
  await user.sees('审查文件已保存');
  await user.presses('审查记录');
  await user.presses('审查保存时间');
  // Had the file kept just the deletion, the names would now be missing; had it lost the deletion,
  // the long mark would be back.
  await expect.poll(marks).toEqual(['王建国', '李秀英']);
  await user.presses('批注/其他文字');
  await expect.poll(marks).toContain(PARTY);
  await deletes(PARTY);
  await expect.poll(marks).toContain('赵敏华');

  await user.asksForExport();
  app.dialogs.answer([output]);
  await user.presses('确认导出');
  await user.sees('导出成功');
  const written = readFileSync(output);
  expect(['王建国', '李秀英', '赵敏华'].flatMap((name) => entriesWith(name, written))).toEqual([]);
  // The text after the second name is still there, so the names alone were masked and not the
  // whole listed text.
  expect(entriesWith('的协议已归档', written)).toHaveLength(1);
});
