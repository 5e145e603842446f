// What the user adds by hand may lie over names that are only recognised later. They stay masked when it is taken back,
// and so do the findings of a page that was kept turned.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { TestApp } from './app.ts';
import { makeDocx, readDocx } from './helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf } from './helpers/documents/pdf-fixtures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { startWithPassword, type User } from './helpers/user.ts';

const BOTH = '王建国、李秀英';
const LINES = [`到场的有${BOTH}。`, '证人：张丽华，电话13812345678。'];

let app: TestApp;
let user: User;

beforeAll(async () => {
  ({ app, user } = await startWithPassword('口令 2026'));
});
afterAll(() => app?.stop());

async function undoes(): Promise<void> {
  await app.page.keyboard.down('Control');
  await app.page.keyboard.press('z');
  await app.page.keyboard.up('Control');
}

const seesTotal = (count: number) =>
  expect
    .poll(() =>
      app.page.$eval('[aria-label=敏感信息清单] .total', (total) => Number.parseInt(total.textContent, 10)),
    )
    .toBe(count);

/** At first without looking for names, and then for them too. */
async function reviewsWithLateNames(path: string): Promise<void> {
  await user.drops(path);
  await user.presses('脱敏高级设置');
  await app.page.locator('button[aria-label^="识别范围"]').click();
  // The choice for the last document is still there.
  await user.presses('全选');
  await user.presses('姓名');
  await app.page.keyboard.press('Escape');
  await user.presses('开始审查');
  await expect.poll(user.screenText).toMatch(/进入精细审查|敏感信息清单/);
  if ((await user.screenText()).includes('进入精细审查')) await user.presses('进入精细审查');
  await user.waitsForReview();
  await seesTotal(1);
  await user.addsText(BOTH);
  await seesTotal(2);
  await user.presses('新增敏感信息类型');
  await app.page.locator('[aria-label=新增类型] label::-p-text(姓名)').click();
  await user.presses('开始识别');
}

test.each([
  ['名单.csv', () => `备注,编号\r\n${LINES.join(',1\r\n')},2\r\n`, (data: Buffer) => data.toString()],
  [
    '情况说明.docx',
    () => makeDocx({ body: LINES }),
    (data: Buffer) => readDocx(data).text('word/document.xml'),
  ],
])('names that were found under an addition are masked in %s once it is gone', async (name, make, read) => {
  const folder = await temporaryFolder();
  const [source, output] = [join(folder, name), join(folder, `脱敏_${name}`)];
  writeFileSync(source, make());
  await reviewsWithLateNames(source);
  // The addition covers two of the three names.
  await seesTotal(3);
  // What isn't drawn yet would first be shown.
  if (name.endsWith('.docx')) await user.seesMarks('张丽华', 1);
  await undoes();
  await user.sees('其中识别到的 2 处仍会脱敏');
  await seesTotal(4);

  await user.asksForExport();
  app.dialogs.answer([output]);
  await user.presses('确认导出');
  await expect.poll(user.screenText).toMatch(/导出成功|推荐保存审查文件/);
  const written = read(readFileSync(output));
  expect(written).toContain('到场的有');
  expect(written).not.toMatch(/王建国|李秀英|张丽华/);
  await user.presses('不保存');
  await user.noLongerSees('保存进度');
});

test('a page that is kept turned says what it loses, and Ctrl+Z brings it back', async () => {
  const path = join(await temporaryFolder(), '证明.pdf');
  const pageOf = (line: string) => (tools: Parameters<typeof drawChinese>[0]) =>
    drawChinese(tools, line, { x: 60, y: 700 });
  writeFileSync(path, await makePdf(pageOf('原告：张建国，被告：李小明。'), pageOf('证人：王丽华。')));
  await user.reviews(path);
  await seesTotal(3);
  await user.presses('旋转90°');
  await user.presses('保留旋转，手动审查');
  await user.sees('原有的 2 处标记将移除');
  await user.sees('张建国、李小明 2 处');
  await user.presses('保留并手动审查');
  await seesTotal(1);

  await undoes();
  await user.sees('已撤销页面旋转，2 处标记恢复脱敏');
  await seesTotal(3);
  await expect.poll(async () => (await app.page.$$('[data-page="1"] .entity-bbox')).length).toBe(2);
  expect(await user.screenText()).not.toContain('旋转后未重新识别');
  await user.presses('取消审查');
  // It asks only when it holds that something has changed.
  await expect.poll(user.screenText).toMatch(/不保存|文档脱敏/);
  if ((await user.screenText()).includes('不保存')) await user.presses('不保存');
  await user.noLongerSees('保存进度');
});

test('names on a page that was read anew under an addition are masked once it is deleted', async () => {
  const path = join(await temporaryFolder(), '起诉状.pdf');
  const line = '原告王建国与李秀英于当日到庭。';
  writeFileSync(path, await makePdf((tools) => drawChinese(tools, line, { x: 60, y: 700 })));
  await user.reviews(path);
  await user.selects('原告王建国与李秀英');
  await user.presses('此处添加');
  await seesTotal(3);
  await user.presses('旋转90°');
  await user.presses('开始智能识别');
  // From the next recovery point on, the reading looks for the addition too, and lists it without the names under it.
  await user.noLongerSees('已选择旋转');
  // Its first character: the names lie over the others.
  await app.page.locator('.entity-bbox[data-type*=other]').click({ button: 'right', offset: { x: 4, y: 4 } });
  await user.presses('删除此处');
  await seesTotal(2);
});
