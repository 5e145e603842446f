// The review of a Word file, with mouse and keyboard.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from './app.ts';
import {
  bold,
  footnoteMark,
  hyperlink,
  makeDocx,
  paragraph,
  table,
  textBox,
} from './helpers/documents/docx-fixtures.ts';
import { temporaryFolder } from './helpers/temporary-folder.ts';
import { type User, userOf } from './helpers/user.ts';

const MARKUP = '<img src=x onerror=document.title=1>';
const COMPLAINT = makeDocx({
  body: [
    '民事起诉状',
    paragraph('原告：张', bold('建国'), '，电话13812345678。', footnoteMark(1)),
    '被告：李小明，电话13912345678。双方因降价方案发生纠纷。',
    table(['证人', '张建国'], ['事由', '降价方案']),
    paragraph(textBox('联系人：李小明')),
    `降价方案的邮箱是 li@example.cn，延期办法取消。${MARKUP}`,
  ],
  headers: { default: ['张建国诉李小明'] },
  footers: { default: ['原告：张建国'] },
  footnotes: ['张建国于2024年签字。'],
});

let app: TestApp;
let user: User;

beforeAll(async () => {
  app = await startTestApp();
  user = userOf(app);
});
afterAll(() => app?.stop());

async function opens(): Promise<void> {
  const path = join(await temporaryFolder(), '起诉状.docx');
  writeFileSync(path, COMPLAINT);
  await user.reviews(path);
  await user.seesMarks('li@example.cn', 1);
}

async function leaves(): Promise<void> {
  await user.presses('取消审查');
  await user.presses('不保存');
  await user.noLongerSees('保存进度');
}

async function holding(key: 'Control' | 'Meta', action: () => Promise<void>): Promise<void> {
  await app.page.keyboard.down(key);
  await action();
  await app.page.keyboard.up(key);
}

const marksIn = (part: string) =>
  app.page.$$eval(`.docx-pages ${part} .highlight`, (marks) =>
    marks.map((mark) => mark.textContent).join(''),
  );
const sidebarTotal = () =>
  app.page.$eval('[aria-label=敏感信息清单] .total', (total) => Number.parseInt(total.textContent ?? '', 10));

test('every finding is marked where it stands, and each way of deleting takes what it says', async () => {
  await opens();
  await expect
    .poll(() => Promise.all(['header', 'td', 'footer', 'ol'].map(marksIn)))
    .toEqual(['张建国李小明', '张建国', '张建国', '张建国']);
  await user.seesMarks('张建国', 5);
  await user.seesMarks('李小明', 3);
  await expect.poll(sidebarTotal).toBe(11);
  await user.sees(MARKUP);

  await user.deletesMark('张建国', 2);
  await expect.poll(() => marksIn('td')).toBe('');
  // The footer holds the name too, and the two can't be told apart in the file.
  await user.deletesMark('张建国', 0);
  await user.sees('此处导出时仍会脱敏');
  await user.presses('脱敏设置并预览');
  await expect
    .poll(() => app.page.$eval('.docx-pages header', (part) => part.textContent))
    .not.toContain('张建国');
  expect(await app.page.$eval('.docx-pages table', (part) => part.textContent)).toContain('张建国');
  await user.presses('返回审查');

  await holding('Control', () => app.page.keyboard.press('a'));
  const selected = await app.page.evaluate(() => String(getSelection()));
  expect([selected.includes('张建国'), selected.includes('敏感信息清单')]).toEqual([true, false]);

  // Each key has a selection of its own.
  await holding('Meta', () => user.clicksText('13812345678'));
  await user.sees('已选 1 项');
  await user.presses('批量确认');
  await user.presses('确认');
  await user.noLongerSees('已选 1 项');
  await holding('Control', async () => {
    await user.clicksText('13812345678');
    await user.clicksText('13912345678');
  });
  await user.sees('已选 2 处');
  expect(await app.page.$eval('.review-multi-selected', (mark) => getComputedStyle(mark).outlineStyle)).toBe(
    'solid',
  );
  await user.presses('删除所选');
  await expect.poll(sidebarTotal).toBe(7);
  await holding('Control', () => app.page.keyboard.press('z'));
  await user.seesMarks('13812345678', 1);
  await user.seesMarks('13912345678', 1);

  await user.clicksText('li@example.cn');
  await app.page.keyboard.press('Delete');
  await user.seesMarks('li@example.cn', 0);

  await user.clicksText('李小明', 1, 'right');
  await user.presses('批量删除');
  await app.page.keyboard.press('Escape');
  await user.noLongerSees('删除数量');
  await user.seesMarks('李小明', 3);
  await user.clicksText('李小明', 1, 'right');
  await user.presses('批量删除');
  await user.presses('确认删除');
  await user.seesMarks('李小明', 0);

  await app.page.locator('.tree-row ::-p-text(姓名)').click();
  await app.page.locator('.tree-row.group ::-p-text(张建国)').click({ button: 'right' });
  await app.page.locator('.tree-row .action').click();
  await user.presses('确认删除');
  await user.seesMarks('张建国', 0);

  await app.page.locator('[aria-label=敏感信息清单] .batch').click();
  await user.presses('在大窗口中按类型清理');
  await user.presses('13912345678');
  await user.presses('删除选中项');
  await user.presses('完成清理');
  await user.findsFocusIn('.review-sidebar button');
  await expect.poll(user.marks).toEqual(['13812345678']);
  await expect.poll(sidebarTotal).toBe(1);
  await leaves();
});

test('what was missed is added by selection, search, check and text; an overlap is shown before the export', async () => {
  await opens();
  await user.selects('降价方案', 1);
  await user.presses('此处添加');
  await user.seesMarks('降价方案', 1);
  await expect.poll(() => marksIn('td')).toBe('张建国降价方案');

  await holding('Control', () => app.page.keyboard.press('f'));
  await user.findsFocusIn('[aria-label=搜索当前文档]');
  await app.page.keyboard.type('降价方案');
  await expect
    .poll(() =>
      app.page.$$eval('[aria-label=搜索范围] b', (counts) => counts.map((count) => count.textContent)),
    )
    .toEqual(['3', '1', '2']);
  await user.presses('关闭搜索');

  await user.clicksText('降价方案', 1, 'right');
  await user.presses('全文检查');
  await user.presses('一键补录全部');
  await user.seesMarks('降价方案', 3);
  if (await app.page.$('[aria-modal=true]')) await user.presses('回到审查');

  // An addition that was deleted can be added again.
  await user.deletesMark('降价方案', 0);
  await user.selects('降价方案', 0);
  await user.presses('本文档全部添加');
  await user.seesMarks('降价方案', 3);

  await user.addsText('延期办法');
  await user.addsText('办法取消');
  await app.page.waitForSelector('.docx-conflict-warning');
  await user.presses('脱敏导出');
  await user.sees('导出前发现交叉冲突');
  await user.presses('去检查');
  await user.noLongerSees('导出前发现交叉冲突');
  await user.presses('脱敏设置并预览');
  await expect
    .poll(() => app.page.$eval('.docx-pages', (pages) => pages.textContent))
    .not.toMatch(/延期|办法|取消/);
  await leaves();
});

test('a link leaves the application only with consent, and a kind of organisation can stay readable for good', async () => {
  const path = join(await temporaryFolder(), '答辩状.docx');
  const address = 'https://example.cn/case?n=%E5%BC%A0%E5%BB%BA%E5%9B%BD';
  writeFileSync(
    path,
    makeDocx({
      body: [paragraph('见', hyperlink(address, '公告'), '。'), '答辩人：张建国', '此致北京市朝阳区人民法院'],
    }),
  );
  await user.reviews(path);
  const follows = () => holding('Control', () => user.clicksText('公告'));
  const opened = () =>
    app.dialogs.asked().flatMap(({ kind, target }) => (kind === 'open-link' ? target : []));
  await user.clicksText('公告');
  await follows();
  await user.sees('https://example.cn/case?n=张建国');
  await user.presses('取消');
  await follows();
  await user.presses('打开');
  await expect.poll(opened).toEqual([address]);
  await user.presses('脱敏设置并预览');
  await follows();
  await user.sees('预览中不显示链接的原始地址');
  expect(await app.page.evaluate(() => document.body.innerText)).not.toContain('example.cn');
  await user.presses('返回审查');

  await user.seesMarks('北京市朝阳区人民法院', 1);
  await user.presses('本轮豁免机构');
  // A preset is copied for it.
  await user.presses('司法机关设为长期保留');
  await user.sees('已复制为自定义方案');
  await user.sees('司法机关取消长期保留');
  await user.seesMarks('北京市朝阳区人民法院', 0);
  await app.page.keyboard.press('Escape');
  await leaves();
});
