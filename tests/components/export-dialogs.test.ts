/*
 * Mounts the export dialogs in a browser page and drives them by accessible name, mouse and
 * keyboard. Props go in through mount and setProps, and what a dialog decides comes back through
 * emitted, which lists the events of one name as arrays of arguments: [[]] is one event without
 * arguments, [] is no event. Events add up during a test, so later checks compare the whole list
 * or pick an index, and the order of the presses matters.
 */
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { mount } from '../helpers/mount.ts';

/**
 * The name goes into the selector as it is, so a caller can put an attribute filter such as a role
 * behind the label. The locator waits until the element can be clicked.
 */
const press = (page: Page, name: string) => page.locator(`::-p-aria(${name})`).click();
const buttonsOf = (page: Page) =>
  page.$$eval('footer button', (all) => all.map((one) => one.textContent?.trim()));

test('the batch dialog: a blocked mode says so, Escape closes the menu alone, and preparing locks the rows', async () => {
  const row = {
    mode: 'default_star',
    modeLabel: '半 * 号脱敏',
    pseudonymTableName: '',
    hasSelectivePseudonymReady: false,
  };
  // Only the docx has a boolean in leavesAsMarkdown. The null of the other two leaves their boxes
  // disabled, which is why a single enabled input is expected further down.
  const items = [
    { ...row, id: 'a', fileName: 'a.docx', fileKind: 'docx', leavesAsMarkdown: false },
    { ...row, id: 'b', fileName: 'b.md', fileKind: 'markdown', leavesAsMarkdown: null },
    { ...row, id: 'c', fileName: 'c.pdf', fileKind: 'pdf', leavesAsMarkdown: null },
  ];
  const dialog = await mount('workbench/export/dialogs/BatchExportDialog.vue', {
    props: { items, scopeSummary: '' },
  });
  const { page } = dialog;
  // Both rows ask for the same mode. The docx reports update-mode and the Markdown file
  // mode-blocked, so one event of each name is left.
  for (const name of ['a.docx', 'b.md']) {
    await press(page, `${name}：半 * 号脱敏`);
    await (await page.waitForSelector('::-p-aria(混合脱敏)'))?.click();
  }
  expect(await dialog.emitted('update-mode')).toEqual([[{ id: 'a', mode: 'selective_pseudonym' }]]);
  expect(await dialog.emitted('mode-blocked')).toHaveLength(1);
  // A Markdown file has no choice, and so does not count.
  await press(page, '全选附加 Markdown 文档');
  expect(await dialog.emitted('update-export-markdown-all')).toEqual([[true]]);
  expect(await page.$$('td input:enabled')).toHaveLength(1);

  await press(page, '批量设置脱敏方式');
  await page.waitForSelector('[role=menuitemradio]');
  const modes = await page.$$eval('[role=menuitemradio]', (all) => all.map((one) => one.textContent?.trim()));
  const ofTexts = ['假名脱敏', '混合脱敏', '全 * 号脱敏', '半 * 号脱敏'];
  // Eleven entries in three runs of four, three and four. Labels recur between the runs, so the
  // order has to be compared along with the names.
  expect(modes).toEqual([...ofTexts, '仅遮罩脱敏', '假名脱敏', '混合脱敏', ...ofTexts]);
  await page.keyboard.press('Escape');
  // The first Escape was spent on the menu. With a preparation stage set, the second emits
  // stop-preparation, and cancel must still be empty after both.
  await dialog.setProps({ preparationStage: '准备假名映射' });
  expect(await page.$$('table button:enabled')).toHaveLength(0);
  await page.keyboard.press('Escape');
  expect([await dialog.emitted('cancel'), await dialog.emitted('stop-preparation')]).toEqual([[], [[]]]);
});

test('a result shows what stayed readable as text, and Escape leads back to a review that is not saved', async () => {
  // The angle brackets belong to the text. Were it inserted as HTML, textContent would lose them
  // and the check for the literal string would fail.
  const findings = [{ text: '<b>张建国</b>', place: '图表', count: 2 }];
  const notices = [
    { tone: 'warning', title: '部分页面未完成自动识别', text: '' },
    { tone: 'error', title: '仍有 2 处', text: '', findings },
  ];
  const item = {
    id: 'a',
    fileName: 'a.docx',
    outputPath: '/a.docx',
    mode: 'full_star',
    entityStats: [],
    notices,
    markdownReport: { status: 'success', sourcePages: { message: '已保留 2 页原文页码' } },
  };
  const result = { exportTime: '', outputDir: '/案件_已脱敏_2', items: [item], failedItems: [] };
  const props = { result, reviewFileActionRequired: true, saving: null };
  const single = await mount('workbench/export/dialogs/ExportSuccessDialog.vue', { props });
  expect(await single.page.$eval('[role="alert"]', (banner) => banner.textContent)).toContain(
    '<b>张建国</b>（图表，2 处）',
  );
  const masked = { ...item, mode: 'selective_pseudonym', modeLabel: '混合脱敏', maskStyle: 'black' };
  await single.setProps({ result: { ...result, items: [masked] } });
  // textContent joins neighbouring elements without a space, hence mode and mask colour in one
  // run.
  expect(await single.page.$eval('dl', ({ textContent }) => textContent)).toContain('混合脱敏黑色遮盖');
  await single.setProps({ result });
  // Whoever cites pages from the copy has to know whether it has them.
  const batch = await mount('workbench/export/dialogs/BatchExportSuccessDialog.vue', { props });
  for (const { page } of [single, batch])
    expect(await page.$eval('body', ({ textContent }) => textContent)).toContain('已保留 2 页原文页码');
  expect(await batch.page.$eval('[role="alert"]', ({ textContent }) => textContent)).toContain('图表，2 处');
  expect(await batch.page.$eval('.folder', ({ textContent }) => textContent)).toContain('案件_已脱敏_2');

  // The frame is mounted by itself for its footer and keys. With a review file still to be dealt
  // with and no failed item it offers five buttons.
  const dialog = await mount('workbench/export/dialogs/ResultFrame.vue', {
    props: { ...props, headline: { tone: 'error', title: '仍有内容未脱敏' }, width: 600, reviewFileText: '' },
  });
  const { page } = dialog;
  expect(await buttonsOf(page)).toEqual(['生成脱敏报告', '返回审查', '打开目录', '不保存', '保存审查']);
  const markdownDraft = { content: '', outputPath: '/a.md', issueCount: 1 };
  const failedItems = [{ id: 'a', fileName: 'a.docx', copy: 'markdown', reason: '', markdownDraft }];
  // A failed item that carries a Markdown draft takes away 打开目录 and 不保存 and adds the export of
  // drafts, with their number in the label.
  await dialog.setProps({ result: { ...result, failedItems } });
  expect(await buttonsOf(page)).toEqual(['生成脱敏报告', '返回审查', '保存审查', '导出待人工处理稿（1份）']);
  // Enter exports the drafts. Escape goes back to the review and must not emit close, which would
  // leave with the review file unsaved.
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  expect(await dialog.emitted('export-drafts')).toEqual([[]]);
  expect([await dialog.emitted('close'), await dialog.emitted('return-to-review')]).toEqual([[], [[]]]);
});

test('what stays readable in dozens of documents takes a few lines, and what may stay comes last', async () => {
  // Gives each place a file of its own, so the number of places is also the number of documents.
  const placesIn = (count: number) =>
    Array.from({ length: count }, (_, at) => ({ id: `${at}`, fileId: `${at}`, fileName: `${at + 1}.docx` }));
  const texts = [
    { text: '安宁', type: 'name_cn', places: placesIn(1), isDoubtful: true },
    { text: '6800元', type: 'contract_amount', places: placesIn(1), isTableSum: true },
    { text: '张三', type: 'name_cn', places: placesIn(1), isDeleted: true },
    { text: '知礼', type: 'name_cn', places: placesIn(50), context: '请与知礼联系' },
  ];
  const { page, emitted } = await mount('workbench/export/dialogs/ReadableTextsDialog.vue', {
    props: { texts },
  });
  const rows = () =>
    page.$$eval('tbody tr', (all) => all.map((row) => row.querySelectorAll('button').length));
  // 知礼 is last in the props but first here: three file buttons and one for the other 47 of its 50
  // make 4. The three flagged texts follow with one button each.
  expect(await rows()).toEqual([4, 1, 1, 1]);
  await press(page, '显示其余 47 份文档');
  expect(await rows()).toEqual([50, 1, 1, 1]);
  expect(await page.$eval('tbody', (body) => body.innerText)).toContain('请与知礼联系');
  // Only the text without a flag starts out ticked, so the first answer holds one entry.
  await press(page, '脱敏这 1 项并继续');
  expect(await emitted('answer')).toMatchObject([[[{ text: '知礼' }]]]);
  // The first press takes in what wasn't ticked: no single one leaves all of them readable.
  await page.locator('th label').click();
  await press(page, '脱敏这 4 项并继续');
  await page.locator('th label').click();
  await press(page, '全部保留原文并继续');
  // Index 2 is the third answer, after those with one and four texts. Its one argument is an empty
  // list.
  expect((await emitted('answer'))[2]).toEqual([[]]);
});

test('of a hundred readable texts those in most places are shown, and the others go along with them', async () => {
  // The text at an index has index + 1 places, all in one file, so 商户99 with 100 places has to
  // lead although it comes last in the props.
  const texts = Array.from({ length: 100 }, (_, index) => {
    const place = { fileId: 'a', fileName: 'a.xlsx', id: `${index}` };
    return { text: `商户${index}`, type: 'org_name', places: Array(index + 1).fill(place) };
  });
  const { page, emitted } = await mount('workbench/export/dialogs/ReadableTextsDialog.vue', {
    props: { texts },
  });
  const rows = () => page.$$eval('tbody tr', (all) => all.map((row) => (row as HTMLElement).innerText));
  // Twenty texts, and one more row that stands for the other 80.
  expect(await rows()).toHaveLength(21);
  expect((await rows())[0]).toContain('商户99');
  // The role narrows the match to the button, since a row or cell around it can take the same
  // accessible name from its content.
  await press(page, '显示其余 80 项（已勾选 80 项）[role="button"]');
  expect(await rows()).toHaveLength(100);
  await press(page, '脱敏这 100 项并继续');
  expect((await emitted('answer'))[0]).toMatchObject([{ length: 100 }]);
});
