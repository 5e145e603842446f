// Seals are called alike in all documents, and yet each is one of its own.
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';
import { drawSheet, seal } from './helpers/visual-marks.ts';

/**
 * Three pictures with the same two seals are reviewed as one batch, and in each of them one seal
 * is deleted from the findings by way of a different list. After the export the two places are
 * measured in each picture, so a deletion that reached further than its own seal or document would
 * change the count of seals still visible. The steps build on one another and cannot be reordered
 * freely.
 */
let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword('口令 2026'));
});
afterAll(() => app?.stop());

const SEALS = [
  { x: 200, y: 300, width: 240, height: 240 },
  { x: 700, y: 1100, width: 240, height: 240 },
];

/** Whether each of them can still be seen. */
async function sealsIn(path: string): Promise<boolean[]> {
  const colours = await Promise.all(
    SEALS.map(async ({ x: left, y: top, width, height }) => {
      const place = await sharp(path).extract({ left, top, width, height }).toBuffer();
      // The cut-out goes through a buffer first, because sharp takes statistics from its input and
      // not from the result of pending operations such as extract.
      const { channels } = await sharp(place).stats();
      // White, grey and black have about equal red and green, so a covered place gives a value
      // near 0. Red ink on white lowers green more than red: means of 250 and 225 give 25, which
      // is above the limit of 10.
      return channels[0].mean - channels[1].mean;
    }),
  );
  return colours.map((red) => red > 10);
}

test('a seal that is deleted in a list is the only one that stays readable', async () => {
  const [sources, outputs] = await Promise.all([temporaryFolder(), temporaryFolder()]);
  const sheet = await drawSheet(SEALS.map((box) => seal(box)));
  for (const name of ['1 合同.png', '2 合同.png', '3 合同.png']) writeFileSync(join(sources, name), sheet);
  await user.sees('文档脱敏');
  await dropOnPage(app.page, sources);
  await user.reviewsBatch();
  await expect.poll(user.screenText).not.toMatch(/识别中|等待|排队中/);
  const deletesFirst = async (row: string) => {
    // The number of rows is taken before the click, and the wait ends only at exactly one less.
    // This also keeps the next step from starting on a list that is not yet redrawn.
    const before = (await app.page.$$(row)).length;
    await app.page.locator(row).hover();
    await app.page.locator(`${row} [aria-label=删除此项]`).click();
    await user.presses('确认删除');
    await expect.poll(async () => (await app.page.$$(row)).length).toBe(before - 1);
  };
  // In the list beside the document
  await user.presses('1 合同');
  await app.page.locator('.tree-row.type').click();
  await deletesFirst('.tree-row.group');
  // In that of the preview
  await user.presses('2 合同');
  await user.presses('脱敏设置并预览');
  await app.page.locator('.rules-panel header ::-p-text(批量删除)').click();
  await app.page.locator('.rules-panel [aria-label="选择 印章"]').click();
  await app.page.locator('.rules-panel footer ::-p-text(批量删除)').click();
  await user.presses('确认删除');
  await user.presses('返回审查');
  // One of the two seals must be left in this document before the panel of all documents is
  // opened.
  await user.sees('1处');
  // In the panel of all documents
  await user.presses('统一识别');
  await app.page.locator('.toggle::-p-text(印章)').click();
  await deletesFirst('[role=group][aria-label="印章"]');

  await user.presses('导出');
  app.dialogs.answer([outputs]);
  await user.presses('导出这 3 份');
  await user.presses('不保存');
  await user.noLongerSees('文档列表');
  // Names are read recursively and are relative to the output folder, so pictures in a subfolder
  // are found and can be joined to it.
  const files = readdirSync(outputs, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.png'),
  );
  const seen = await Promise.all(files.map((name) => sealsIn(join(outputs, name))));
  // Three files with two places each give six answers. Sorting puts false before true, so the test
  // asks for the totals and not for which of the two seals stayed visible.
  expect(seen.flat().sort()).toEqual([false, false, false, true, true, true]);
});
