// The project's panel over a batch: what the user does there shows in every document.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import { makeDocx } from './helpers/documents/docx-fixtures.ts';
import { dropOnPage } from './helpers/page-calls.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

/**
 * The court is named in the complaint alone, which is why the test about kept organisations looks
 * just there.
 */
const COURT = '上海市浦东新区人民法院';
/**
 * The phones are spread on purpose: the complaint has both, the notes have the plaintiff's and the
 * reply has the defendant's. A token that counts across the batch can so be told from one that
 * counts within a document.
 */
const COMPLAINT = makeDocx({
  body: ['民事起诉状', '原告：张建国，电话13812345678。', '被告：李小明，电话13912345678。', `此致${COURT}`],
});
const NOTES = '# 会见记录\n\n原告：张建国，电话13812345678。\n\n被告：李小明。李小明称已还款。\n';
const REPLY = makeDocx({ body: ['答辩状', '答辩人：李小明，电话13912345678。', '原告：张建国。'] });

let app: TestApp;
let user: User;

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
});
afterAll(() => app?.stop());

const card = (text: string) => `[role=group][aria-label="${text}"]`;
const click = (selector: string) => app.page.locator(selector).click();
/**
 * Gives one string for each token on the card, and an empty array while there is no such card.
 * Callers poll it after a change, because the panel may not have caught up.
 */
const tokensOf = (text: string) =>
  app.page.$$eval(`${card(text)} .token`, (tokens) => tokens.map((token) => token.textContent));

async function opensBatch(): Promise<void> {
  const folder = await temporaryFolder();
  writeFileSync(join(folder, '1 起诉状.docx'), COMPLAINT);
  writeFileSync(join(folder, '2 记录.md'), NOTES);
  writeFileSync(join(folder, '3 答辩状.docx'), REPLY);
  await user.sees('文档脱敏');
  await dropOnPage(app.page, folder);
  await user.reviewsBatch();
  // Recognition goes on after the batch is open, so this waits until no document is being read or
  // queued.
  await expect.poll(user.screenText).not.toMatch(/识别中|排队中/);
}

/** The text of a document as it would leave. */
async function previews(name: string): Promise<string> {
  // Starts and ends in the review, so that calls can follow one another. The document is opened by
  // its name first, because the preview belongs to the one that is open.
  await user.presses(name);
  await user.presses('脱敏设置并预览');
  await user.sees('全部重置');
  const text = await app.page.$eval('[role=document]', (document) => document.textContent ?? '');
  await user.presses('返回审查');
  await user.sees('假名核对台');
  return text;
}

/**
 * The place is part of the selector because the same words can stand on more than one button: the
 * merge button is pressed in the header first and in the footer later.
 */
const press = (where: string, text: string) => click(`${where} button::-p-text(${text})`);

test('what the user does in the panel holds in every document', async () => {
  await opensBatch();
  await user.presses('统一识别');
  await user.sees('假名核对台');
  await click('.toggle::-p-text(姓名)');
  // Kept so that clearing the typed pseudonym can be shown to bring back this very token.
  const [automatic] = await tokensOf('张建国');

  await click(`${card('张建国')} .token`);
  // The line break at the end is pressed as Enter. The name is typed without brackets and is
  // expected in the documents with them.
  await app.page.keyboard.type('甲方\n');
  await user.presses('确认修改');
  await user.sees('假名已更新');
  for (const name of ['1 起诉状', '2 记录', '3 答辩状'])
    expect(await previews(name)).toContain('原告：【甲方】');
  await click(`${card('张建国')} .token`);
  await app.page.keyboard.press('Delete');
  await app.page.keyboard.press('Enter');
  await expect.poll(() => tokensOf('张建国')).toEqual([automatic]);

  await press('header', '合并实体');
  await click('[aria-label=全选姓名]');
  await press('footer', '合并实体');
  await app.page.type('[aria-label=输入新假名]', '当事人\n');
  await user.sees('已合并为「【当事人】」');
  // The two names stand in different paragraphs of the notes, so the s flag lets the pattern run
  // across line breaks.
  expect(await previews('2 记录')).toMatch(/原告：【当事人】.*被告：【当事人】/s);
  // A merged card is labelled with its members, joined by a slash, and the cards of the single
  // names can't be used until it is split.
  const merged = '李小明 / 张建国';
  await click(`${card(merged)} .text`);
  await user.presses('拆分合并项');
  await user.presses('拆分 张建国');
  await user.presses('确认');
  await expect.poll(() => tokensOf('李小明')).toEqual(['【当事人】']);
  // Read from the card, since the name that was split off has no token that the test could know
  // beforehand.
  const [renewed] = await tokensOf('张建国');
  // The reply holds a single phone, yet its token ends in 002: the numbers run through the batch
  // and not through each document.
  expect(await previews('3 答辩状')).toContain(`答辩人：【当事人】，电话【联系002】。原告：${renewed}`);

  await click(`${card('张建国')} .text`);
  await press(card('张建国'), '拆分到指定文件');
  await user.presses('2 记录.md');
  await user.presses('确认拆分');
  await expect.poll(async () => (await tokensOf('张建国')).length).toBe(2);
  // The card lists the common token first and that of the separated file second. The previews
  // below depend on this order.
  const [main, apart] = await tokensOf('张建国');
  expect(await previews('2 记录')).toContain(`原告：${apart}`);
  expect(await previews('1 起诉状')).toContain(`原告：${main}`);
});

// Goes on with the batch that the test before it left open, so the tests of this file must run in
// order.
test('an organisation that is kept is told, and what is deleted leaves all documents', async () => {
  await user.presses('本轮豁免机构');
  await user.presses('豁免司法机关');
  await app.page.keyboard.press('Escape');
  await user.sees('恢复遮蔽');
  expect(await previews('1 起诉状')).toContain(`此致${COURT}`);
  await user.presses('恢复遮蔽');
  await user.noLongerSees('恢复遮蔽');
  expect(await previews('1 起诉状')).not.toContain(COURT);

  await click('.toggle::-p-text(手机号)');
  await app.page.hover(card('13912345678'));
  await click(`${card('13912345678')} [aria-label=删除此项]`);
  await user.presses('确认删除');
  await expect.poll(() => app.page.$(card('13912345678'))).toBeNull();
  // Deleting an entry takes its masking away, so the number is expected readable in the reply.
  expect(await previews('3 答辩状')).toContain('13912345678');
});

test('a check finds what a document lacks, leads there and adds it', async () => {
  await user.presses('3 答辩状');
  // The mark goes in the reply alone, which makes the check report one omission in one file.
  await user.deletesMark('李小明');
  await click(`${card('李小明')} [aria-label=全文档检查]`);
  await user.sees('检查完成，遗漏 1 处（1 个文件）');
  // Another document is opened first. The words awaited after the press on the omission stand just
  // in the reply, so seeing them proves that the press led there.
  await user.presses('1 起诉状');
  await user.seesMarks('张建国', 1);
  await user.presses('遗漏1处');
  await user.sees('答辩人：李小明');
  await user.presses('全部补录');
  await user.sees('已补录全部遗漏（1 处高亮）');
  await user.seesMarks('李小明', 1);
  await user.sees('检查完成，未发现遗漏');
});
