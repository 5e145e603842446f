import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type * as confirmStore from '#renderer/shell/confirm-store.ts';
import type * as toastStore from '#renderer/shell/toast-store.ts';
import { mount } from '../helpers/mount.ts';

const focusedText = (page: Page) => page.evaluate(() => document.activeElement?.textContent?.trim());

test('a dialog keeps the focus inside, closes on Escape and gives the focus back', async () => {
  const { page, show, hide, emitted } = await mount('design/UiDialog.vue', {
    props: { title: '导出' },
    slots: { actions: '<button>取消</button><button>确定</button>' },
    isShown: false,
  });
  await page.evaluate(() =>
    document.body.insertAdjacentHTML('beforeend', '<button id="opener">打开</button>'),
  );
  await page.focus('#opener');
  await show();

  for (const label of ['取消', '确定', '取消']) {
    await page.keyboard.press('Tab');
    expect(await focusedText(page)).toBe(label);
  }
  await page.click('h2');
  // It drops the candidates of an input method.
  await page.evaluate(() => {
    const composing = { key: 'Escape', isComposing: true, bubbles: true };
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', composing));
  });
  expect(await emitted('close')).toEqual([]);
  await page.keyboard.press('Escape');
  expect(await emitted('close')).toEqual([[]]);
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.keyboard.press('Escape');
  expect(await emitted('close')).toEqual([[], []]);

  await hide();
  expect(await focusedText(page)).toBe('打开');

  await show();
  const other = '<div class="ui-dialog-overlay"><div class="panel" tabindex="-1">另一个</div></div>';
  await page.evaluate((html) => document.body.insertAdjacentHTML('beforeend', html), other);
  await hide();
  expect(await focusedText(page)).toBe('另一个');
  // Opened below it, the dialog is covered, unless its layer is a higher one.
  await show();
  expect(await focusedText(page)).toBe('另一个');
  await hide();
  await page.evaluate(() => {
    const overlay = document.querySelector<HTMLElement>('.ui-dialog-overlay')!;
    document.body.prepend(overlay);
    overlay.dataset.covers = 'top';
    document.querySelector<HTMLElement>('#opener')!.focus();
  });
  await show();
  expect(await focusedText(page)).toBe('打开');
});

test('the second half of a double click presses nothing in the dialog that the first half opened', async () => {
  const { page, emitted } = await mount('design/UiDialog.vue', {
    props: { title: '删除？', closeButton: true },
  });
  await page.hover('[aria-label=关闭]');
  const session = await page.createCDPSession();
  const at = await (await page.$('[aria-label=关闭]'))!.clickablePoint();
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await session.send('Input.dispatchMouseEvent', { type, ...at, button: 'left', clickCount: 2 });
  expect(await emitted('close')).toEqual([]);
  await page.click('[aria-label=关闭]');
  expect(await emitted('close')).toEqual([[]]);
});

test.each([
  ['Enter', true],
  ['Escape', false],
] as const)('%s answers a question with %s', async (key, expected) => {
  const { page, storeModule } = await mount('shell/UiConfirmHost.vue');
  const store = await storeModule<typeof confirmStore>('shell/confirm-store.ts');
  const answer = store.evaluate(({ useConfirmStore }) => useConfirmStore().open({ title: '删除？' }));
  await expect.poll(() => focusedText(page)).toBe('确定');
  await page.keyboard.press(key);
  expect(await answer).toBe(expected);
});

test('Enter gives the only answer of a dialog', async () => {
  const { page, emitted } = await mount('shell/notices/InfoPreferenceDialog.vue', {
    props: {
      visible: true,
      title: '保存审查进度',
      description: '加密保存。',
      confirmText: '继续保存',
      preferenceKey: 'x',
    },
  });
  await expect.poll(() => focusedText(page)).toBe('继续保存');
  await page.keyboard.press('Enter');
  expect([await emitted('confirm'), await emitted('close')]).toEqual([[[]], []]);
});

test('an Enter too many stops no export, and the button for it is a Tab away', async () => {
  const { page } = await mount('workbench/export/dialogs/ExportProgressOverlay.vue');
  await page.waitForSelector('footer button');
  expect(await focusedText(page)).toContain('正在导出');
  await page.keyboard.press('Tab');
  expect(await focusedText(page)).toBe('取消并返回审查');
});

test('the window buttons follow the back end, and a close with nothing to lose is allowed unasked', async () => {
  const { page, send, calls } = await mount('shell/AppWindowControls.vue', {
    props: { workspace: null },
    frame: 'page',
    answers: { 'window:is-maximized': () => true, 'window:resolve-close': () => true },
  });
  await page.waitForSelector('[aria-label="还原"]');
  await send('window:before-close', { requestId: 'one' });
  await expect.poll(() => calls('window:resolve-close')).toEqual([[{ requestId: 'one', decision: 'allow' }]]);
});

test('messages stay within the top bar, the newest before the others', async () => {
  const { page, storeModule } = await mount('shell/UiToastHost.vue');
  const store = await storeModule<typeof toastStore>('shell/toast-store.ts');
  await store.evaluate(async ({ useToastStore }) => {
    useToastStore().warning('先前的提示');
    await new Promise((resolve) => setTimeout(resolve, 5));
    useToastStore().error('文件未能保存，请检查磁盘空间后重试', {
      description: '已生成的文件保留。',
      code: 'OCR-001',
    });
  });
  const shown = () =>
    page.$$eval('.ui-message', (messages) =>
      messages
        .filter((message) => message.checkVisibility())
        .map((message) => [message.textContent.slice(0, 4), message.getBoundingClientRect().bottom <= 44]),
    );
  await expect.poll(shown).toEqual([['文件未能', true]]);
  await page.click('[aria-label=关闭通知]');
  await expect.poll(shown).toEqual([['先前的提', true]]);
});
