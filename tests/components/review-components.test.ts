/*
 * Drives single review components in a browser page: the entity sidebar, the canvas toolbar, the
 * multiple selection, an icon and two dialogs. Real mouse and keyboard input goes in, and the
 * tests read what was drawn and which events came out. Props that hold functions or elements can't
 * be sent from the test process, so those components are mounted hidden, get their props inside
 * the page and are shown afterwards. Such tests have no emitted events to read and use the page
 * title as their record.
 */
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type * as confirmStore from '#renderer/shell/confirm-store.ts';
import { mount } from '../helpers/mount.ts';

const COMPONENTS = 'review/components';
/**
 * Finds a button by its accessible name, which also works for icon buttons without visible text.
 * It waits for the button, whereas count looks once and at once.
 */
const press = (page: Page, name: string) =>
  page.locator(`::-p-aria([name="${name}"][role="button"])`).click();
const count = (page: Page, selector: string) => page.$$eval(selector, (found) => found.length);

test('the sidebar draws only the rows in sight, and deletes only what was confirmed for this document', async () => {
  // The text is the index plus 10000, so row(14_000) is e4000 and row(13_999) is e3999.
  const entities = Array.from({ length: 5000 }, (_, at) => ({
    id: `e${at}`,
    type: 'phone',
    text: `${10_000 + at}`,
  }));
  const { page, setProps, emitted, storeModule } = await mount(
    `${COMPONENTS}/sidebar/EntityTreeSidebar.vue`,
    {
      props: { entities, documentKey: 'a' },
    },
  );
  const store = await storeModule<typeof confirmStore>('shell/confirm-store.ts');
  // Answers through the confirm store itself, since the sidebar is mounted without the dialog that
  // would show the question.
  const answer = (how: 'confirm' | 'cancel') =>
    store.evaluate((module, name) => module.useConfirmStore()[name](), how);
  const row = (text: number) => page.locator(`[data-group-key="phone||${text}"]`);

  await page.locator('.tree-row.type').click();
  // A selection from outside has to scroll its row into the drawn part. Otherwise the locator for
  // 14000 would find nothing among 5000 entities of which fewer than 60 rows exist.
  await setProps({ selectedId: 'e4000' });
  await row(14_000).click({ button: 'right' });
  expect(await count(page, '.tree-row')).toBeLessThan(60);
  await page.click('.action');
  await answer('cancel');
  await page.click('.action');
  // The question was asked about document a, and the answer arrives when b is open. The ids could
  // mean something else there, so a late yes must delete nothing, just like the no before it.
  await setProps({ documentKey: 'b' });
  await answer('confirm');
  expect(await emitted('delete')).toEqual([]);

  await press(page, '批量删除');
  await row(13_999).click();
  await row(13_998).click();
  await page.keyboard.press('Delete');
  await answer('confirm');
  expect(await emitted('delete')).toMatchObject([
    [{ level: 'multi', ids: ['e3999', 'e3998'], typeKey: 'phone' }],
  ]);
  // Neither the right click nor the ticking may count as selecting an entity in the document.
  expect(await emitted('select')).toEqual([]);
  expect(await count(page, 'footer')).toBe(0);

  // Another one is selected in the document.
  await page.focus('[data-group-key="phone||13997"]');
  // selectedId is still e4000, but the focus is on 13997: the key acts on the focused row. Events
  // add up over the test, hence the look at the last one.
  await page.keyboard.press('Delete');
  await answer('confirm');
  expect((await emitted('delete')).at(-1)).toMatchObject([{ level: 'group', ids: ['e3997'] }]);

  await setProps({ removalBlockedBy: '识别完成后可用' });
  await page.hover('[data-group-key="phone||13997"]');
  await page.hover('[data-group-key="phone||13997"] [aria-label="删除此项"]:disabled');
  await page.waitForSelector('.pep-tip.show::-p-text(识别完成后可用)');
  // The greyed button is not enough, as the Delete key is a second way to the same removal. The
  // total must stay at the 2 deletions from before.
  await page.focus('[data-group-key="phone||13996"]');
  await page.keyboard.press('Delete');
  await answer('confirm');
  expect(await emitted('delete')).toHaveLength(2);

  // The words on a seal can't be searched for: it is shown, and not ticked.
  await setProps({ removalBlockedBy: '', entities: [{ id: 's', type: 'seal', text: '印章' }] });
  await page.locator('.tree-row.type').click();
  await press(page, '批量删除');
  await page.hover('.tree-row.group');
  await press(page, '定位到搜索框');
  // In the bulk mode the search button still leads to the seal as a selection, while the row gets
  // no tick.
  expect(await emitted('select')).toEqual([['s']]);
  expect(await count(page, '.tree-row.checked')).toBe(0);
});

test('the toolbar labels as many tools as fit, says why one is greyed, and takes only real pages', async () => {
  const { page, show } = await mount(`${COMPONENTS}/toolbar/ReviewCanvasToolbar.vue`, { isShown: false });
  // Built inside the page, because page.evaluate serialises its arguments and functions would not
  // survive that. Accepted pages and refusals both go to tell, which writes them to the title in
  // their order.
  await page.evaluate(() => {
    const none = () => {};
    const told: unknown[] = [];
    const tell = (what: unknown) => {
      told.push(what);
      document.title = told.join();
    };
    const tools = {
      zoom: { percent: 100, blockedBy: {}, by: none, reset: none },
      search: { isOpen: false, query: '', scope: 'all', counts: { all: 0, in: 0, out: 0 }, position: 0 },
      pages: {
        ...{ current: 1, total: 12, deletedCount: 0, blockedBy: { remove: '至少保留一页' } },
        ...{ goTo: tell, refuse: tell },
      },
      checks: { blockedBy: {}, run: none },
      // Nothing can be set, as in a PDF.
      elements: { state: { headerFooter: false, watermark: false }, blockedBy: {} },
      adding: { typeText: none, drawRect: none, drawCircle: none, drawBatch: none },
    };
    return window.stage.setPageProps({ tools });
  });
  await show();
  await page.setViewport({ width: 1400, height: 700 });
  await page.waitForSelector('[data-key="search"].label-on');
  await page.click('[data-key="fixed-elements"].label-on');
  await page.waitForSelector('[role=group][aria-label=元素删除]');
  // At 620 pixels the search loses its label and the button for fixed elements disappears together
  // with its open group, while the rectangle tool keeps its label. The zero difference in width
  // proves that nothing overflows.
  await page.setViewport({ width: 620, height: 700 });
  await page.waitForSelector('[data-key="search"]:not(.label-on)');
  await page.waitForSelector('[data-key="fixed-elements"]', { hidden: true });
  await page.waitForSelector('[role=group][aria-label=元素删除]', { hidden: true });
  expect(await count(page, '[data-key="rect"].label-on')).toBe(1);
  expect(await page.$eval('.tools', (tools) => tools.scrollWidth - tools.clientWidth)).toBe(0);

  await page.hover('[data-key="remove"]:disabled');
  await page.waitForSelector('.pep-tip.show::-p-text(至少保留一页)');
  // Of 12 pages, 7 is accepted, 13 is out of range and 2.5 is not whole, so both are refused with
  // the message. The blank is dropped silently, which leaves three entries for four inputs.
  for (const typed of ['7', '13', '2.5', ' ']) {
    await press(page, '页码及跳页');
    await page.keyboard.type(`${typed}\n`);
  }
  expect(await page.title()).toBe('7,页码需在 1–12 之间,页码需在 1–12 之间');
});

test('a Ctrl-drag takes whole highlights only; Delete acts on them, but not from a field', async () => {
  const { page, show } = await mount(`${COMPONENTS}/multi-select/ReviewMultiSelect.vue`, { isShown: false });
  await page.evaluate(() => {
    const mark = (id: string, left: number) =>
      `<mark data-id="${id}" style="position:fixed;top:50px;left:${left}px">张三</mark>`;
    // The key b belongs to two marks, as with a highlight that is split into pieces.
    const marks = mark('a', 50) + mark('b', 100) + mark('b', 300) + mark('c', 400);
    document.body.insertAdjacentHTML('beforeend', `<main style="height:400px">${marks}</main><input>`);
    const surface = document.querySelector('main')!;
    surface.addEventListener('click', () => surface.setAttribute('data-clicked', ''));
    return window.stage.setPageProps({
      surface,
      selector: 'mark',
      resolveKey: (element: HTMLElement) => element.dataset.id,
      isKeyActive: () => true,
      remove(keys: string[]) {
        document.title = keys.join();
      },
    });
  });
  await show();

  await page.keyboard.down('Control');
  // Drags up and to the left, over x from 20 to 200. That covers a and the first piece of b, but
  // not its second piece at 300, so b is left out. The Ctrl-click then adds c, which makes two.
  await page.mouse.move(200, 100);
  await page.mouse.down();
  await page.mouse.move(20, 20);
  await page.mouse.up();
  await page.click('[data-id="c"]');
  await page.keyboard.up('Control');
  // No click may reach the surface either, where it would trigger whatever a plain click on the
  // text does.
  expect([await count(page, '.review-multi-selected'), await count(page, '[data-clicked]')]).toEqual([2, 0]);

  await page.focus('input');
  await page.keyboard.press('Delete');
  // In a field the key edits text, so the selection has to stay untouched until the field loses
  // the focus.
  expect(await page.title()).not.toBe('a,c');
  await page.$eval('input', (input) => input.blur());
  await page.keyboard.press('Delete');
  expect(await page.title()).toBe('a,c');
  expect(await count(page, '.review-multi-selected')).toBe(0);
});

test('an icon that only the general set has is drawn from there, and a wrong name leaves a gap', async () => {
  const { page, setProps } = await mount('review/components/UiIcon.vue', {
    props: { name: 'lock', ariaLabel: '已锁定' },
  });
  await page.waitForSelector('svg.ui-icon[aria-label="已锁定"] rect');
  // Names are case-sensitive. The unknown one gives an empty, hidden element, although ariaLabel
  // is still set, so no label is announced for a missing picture.
  await setProps({ name: 'Lock' });
  await page.waitForSelector('span.ui-icon[aria-hidden="true"]:empty');
});

test('the bulk cleaner deletes the ticked texts of all categories together', async () => {
  // a and b share one card, because the text is compared without its outer spaces and across their
  // types. d has no known type but is listed with the phone numbers. One click on 张三 and one on
  // the whole phone page therefore give a, b and d, while c stays.
  const entities = [
    { id: 'a', type: 'name_cn', text: '张三' },
    { id: 'b', type: 'name_inline', text: ' 张三 ' },
    { id: 'c', type: 'name_cn', text: '李四' },
    { id: 'd', type: 'unknown', text: '010-62345678' },
  ];
  const { page, emitted } = await mount(`${COMPONENTS}/dialogs/BulkEntityCleaner.vue`, {
    props: { entities },
  });
  await page.locator('.card[title="张三"]').click();
  await page.click('::-p-text(手机号/座机)');
  await page.click('::-p-text(全选当前页)');
  await press(page, '删除选中项');
  expect(await emitted('delete-entities')).toEqual([[['a', 'b', 'd']]]);
});

test('the export options start afresh at each opening and need an output', async () => {
  const { page, setProps, emitted } = await mount(`${COMPONENTS}/dialogs/ExportOptionsDialog.vue`, {
    props: { visible: true, mode: 'docx', shownMode: 'full_star', defaultPseudonymTableName: ' 甲案 ' },
  });
  await page.click('::-p-text(假名脱敏)');
  await page.keyboard.press('Enter');
  // The options are reset on opening, so the dialog has to be closed and opened again for new
  // props to count as a fresh start.
  await setProps({ visible: false });
  await setProps({ visible: true, mode: 'pdf', shownMode: 'default_star', hasSourceWatermarks: true });
  await page.click('::-p-text(保留原水印)');
  await page.click('::-p-text(仅遮盖敏感内容)');
  // Without the redacted PDF nothing would be produced, so confirming is blocked until Markdown is
  // ticked as another output.
  expect(await count(page, 'footer button:disabled')).toBe(1);
  await page.click('::-p-text(同时导出 Markdown)');
  await press(page, '确认导出');
  await setProps({ visible: false });
  await setProps({ visible: true, shownMode: 'custom_pseudonym' });
  await press(page, '确认导出');
  // The table name comes back trimmed. The third opening has redact true again, although the
  // second one had switched it off.
  expect(await emitted('confirm')).toMatchObject([
    [{ exportMode: 'custom_pseudonym', pseudonymTableName: '甲案' }],
    [{ exportMode: 'default_star', redact: false, exportMarkdown: true, retainSourceWatermarks: false }],
    [{ exportMode: 'custom_pseudonym', redact: true, redactPseudo: true }],
  ]);
});
