// The review of a text PDF, with mouse and keyboard.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { drawChinese, makePdf, type PdfTools } from './helpers/documents/pdf-fixtures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { settled, type User, userOf } from './helpers/user.ts';

/**
 * Holds nothing that is detected, so it fills the pages without changing any count.
 */
const FILLER = '本院经审理查明，双方约定按期支付租金，对此并无异议，上述事实有收据为证。';
/**
 * Detection finds four places on page 1 (two names, a phone number, an address) and one each on
 * pages 2 and 3, six in all. The repeated phrase about the price is not among them.
 */
const PAGES = [
  ['原告：张建国，联系电话13812345678', '被告：李小明，邮箱 li@example.cn', '双方因降价方案发生纠纷。'],
  ['证人的联系电话为13912345678', '降价方案已经终止。'],
  ['身份证号码450103198805061237'],
];

/**
 * The tests share one app and one open document. Each goes on from the boxes the one before left,
 * so they have to run in this order.
 */
let app: TestApp;
let user: User;

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
});
afterAll(() => app?.stop());

/** Digits and letters in a font of their own, as word processors set them. */
function drawLine(tools: PdfTools, line: string, y: number): void {
  // Splits where a run of ASCII characters begins, with a leading space going to the second part.
  // A line must start with Chinese and have at most one such run, at its end.
  const [chinese, latin] = line.split(/(?=[ -~])(?<![ -~])/);
  drawChinese(tools, chinese, { x: 60, y });
  // Each Chinese character is as wide as the font size, 12. After eleven of them the number starts
  // at 60 + 132 = 192.
  if (latin) tools.page.drawText(latin, { x: 60 + 12 * chinese.length, y, size: 12, font: tools.latin });
}

/**
 * Without a type the attribute part is left out and every box of the page matches. With one, it is
 * enough that the type contains the word.
 */
const onPage = (page: number, type = '') =>
  `[data-page="${page}"] .entity-bbox${type && `[data-type*="${type}"]`}`;
const seesBoxes = (selector: string, count: number) =>
  expect.poll(async () => (await app.page.$$(selector)).length).toBe(count);
const seesTotal = (count: number) =>
  expect
    .poll(() =>
      app.page.$eval('[aria-label=敏感信息清单] .total', (total) => Number.parseInt(total.textContent, 10)),
    )
    .toBe(count);

/**
 * Waits until the element exists and its position has settled, because a click at a place measured
 * too early would miss.
 */
async function rectOf(selector: string) {
  const boxOf = async () => (await app.page.waitForSelector(selector))!.boundingBox();
  const { x, y, width, height } = (await settled(boxOf))!;
  return { x, y, width, height, middle: [x + width / 2, y + height / 2] as const };
}

async function clicks(selector: string, button: 'left' | 'right' = 'left'): Promise<void> {
  await app.page.mouse.click(...(await rectOf(selector)).middle, { button });
}

async function drags([x, y]: readonly [number, number], dx: number, dy: number): Promise<void> {
  await app.page.mouse.move(x, y);
  await app.page.mouse.down();
  // Moves in four steps, so that the page gets several move events as in a drag by hand.
  await app.page.mouse.move(x + dx, y + dy, { steps: 4 });
  await app.page.mouse.up();
}

/** The display's own pointer breaks a drag off when another window comes or goes under it. */
async function dragsUntil(drag: () => Promise<void>, hasWorked: () => Promise<unknown>): Promise<void> {
  // Looks first and drags only if nothing has happened yet, so a drag that worked is not repeated.
  // After a drag the value is false or undefined, which makes the poll look again.
  await expect.poll(async () => !!(await hasWorked()) || void (await drag())).toBe(true);
}

async function withControl(action: () => Promise<void>): Promise<void> {
  await app.page.keyboard.down('Control');
  await action();
  await app.page.keyboard.up('Control');
}

test('boxes are deleted and brought back, and a selected text is added', async () => {
  const path = join(await temporaryFolder(), '判决书.pdf');
  const pageOf = (lines: string[]) => (tools: PdfTools) => {
    for (const [row, line] of [...lines, FILLER, FILLER].entries()) drawLine(tools, line, 700 - 30 * row);
  };
  writeFileSync(path, await makePdf(...PAGES.map(pageOf)));
  await user.reviews(path);
  await seesBoxes(onPage(1), 4);
  await seesTotal(6);

  await clicks(onPage(1, 'email'), 'right');
  await user.sees('调整范围');
  // Correcting the recognition is not offered here, since the text comes from the PDF itself.
  expect(await user.screenText()).not.toContain('修改识别');
  await user.presses('删除此处');
  await seesBoxes(onPage(1, 'email'), 0);

  await withControl(() => clicks(onPage(1, 'mobile')));
  await app.page.keyboard.press('Delete');
  await seesBoxes(onPage(1, 'mobile'), 0);
  await withControl(() => app.page.keyboard.press('z'));
  await seesBoxes(onPage(1, 'mobile'), 1);

  await user.selects('降价方案');
  await app.page.keyboard.press('Enter');
  // Four again: the email is gone and the phrase has come. It also stands on page 2, but a total
  // of six shows that only the selected place was added.
  await seesBoxes(onPage(1), 4);
  await seesTotal(6);
});

test('a box is moved and resized, and another drawn and deleted by key', async () => {
  // Escape would close this message first.
  await user.noLongerSees('已撤销');
  const phone = onPage(1, 'mobile');
  // Measured before any change; the drags and the clicks further down are all reckoned from it.
  const before = await rectOf(phone);
  await clicks(phone, 'right');
  await user.presses('调整范围');
  const grown = async () => (await rectOf(phone)).width - before.width;
  const risen = async () => before.y - (await rectOf(phone)).y;
  // The handle is located anew for each attempt, as an earlier one may have moved it. More than 5
  // pixels counts as a drag that worked.
  await dragsUntil(
    async () => drags((await rectOf('[data-handle=e]')).middle, 30, 0),
    async () => (await grown()) > 5,
  );
  await dragsUntil(
    async () => drags((await rectOf(phone)).middle, 0, -20),
    async () => (await risen()) > 5,
  );
  // A precision of -0.7 allows a difference of about 2.5 pixels, half of 10 to the power of 0.7.
  expect([await grown(), await risen()]).toEqual([expect.closeTo(30, -0.7), expect.closeTo(20, -0.7)]);
  await app.page.keyboard.press('Escape');
  await seesBoxes('[data-handle]', 0);

  await user.presses('矩形补录');
  await dragsUntil(
    () => drags([before.x, before.y + 260], 120, 50),
    () => app.page.$('[role=dialog]'),
  );
  await user.fills('OCR识别文字', '延期办法');
  await user.presses('此处添加');
  await seesBoxes(onPage(1), 5);
  await app.page.keyboard.press('Escape');
  // The middle of the drawn box, which starts 260 below the phone number and measures 120 by 50:
  // 60 across and 260 + 25 down.
  await app.page.mouse.click(before.x + 60, before.y + 285);
  await app.page.keyboard.press('Delete');
  await seesBoxes(onPage(1), 4);
  await seesTotal(6);
});

test('a search leads to the next page, which is turned, deleted and restored', async () => {
  await withControl(() => app.page.keyboard.press('f'));
  await user.findsFocusIn('.canvas-toolbar input');
  await app.page.keyboard.type('降价方案');
  // On page 1 the hit lies in the box that the first test added; on page 2 the phrase has no box
  // yet.
  await seesBoxes('[data-page="1"] .search-hit.active.in-entity', 1);
  await app.page.keyboard.press('Enter');
  await seesBoxes('[data-page="2"] .search-hit.active:not(.in-entity)', 1);
  await app.page.keyboard.press('Escape');
  await seesBoxes('.search-hit', 0);

  // The second click would meet the next page.
  await user.presses('删除本页', 2);
  await user.sees('已删除第 2 页');
  // Page 2 takes its single box with it, and restoring the page brings it back.
  await seesTotal(5);
  await user.presses('恢复已删页');
  await user.presses('查看缩略图');
  await app.page.waitForSelector('img[alt^="第 2 页"]');
  await app.page.keyboard.press('Escape');
  await user.presses('恢复');
  await app.page.keyboard.press('Escape');
  await seesTotal(6);

  await user.presses('旋转90°');
  await user.sees('第 3 页(90°)');
  await user.presses('开始智能识别');
  await user.noLongerSees('已选择旋转');
  await seesBoxes(onPage(3, 'id_card'), 1);
  const turned = await rectOf(onPage(3, 'id_card'));
  // The long number now runs down the page, so its box must be tall instead of wide.
  expect(turned.height).toBeGreaterThan(3 * turned.width);
  // The whole text is searched for it, which by now knows the word that was added on page 1.
  await seesTotal(7);

  await user.presses('预览', 2);
  await app.page.waitForSelector('.entity-mask');
});
