/*
 * Checks the rules panel for pseudonyms: how typed tokens are taken over, which modes can be
 * chosen and how entities are merged. Each test mounts the panel with the same two entries, works
 * it by keyboard or button text, and reads the updates it emits to its parent.
 */
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { newPseudonymEntry } from '#renderer/review/model/pseudonyms/pseudonym-entry.ts';
import { mount } from '../helpers/mount.ts';

const PANEL = 'review/components/pseudonyms/PreviewRulesPanel.vue';
const entries = [
  newPseudonymEntry('name_cn:张三', '【张某1】', 3),
  newPseudonymEntry('name_cn:老张', '【老某1】', 1),
];
/**
 * The same label can stand in the header and in the footer, so within says which one is meant.
 */
const press = (page: Page, text: string, within = '') =>
  page.locator(`${within} button::-p-text(${text})`.trim()).click();

test('Enter keeps a typed token, Escape drops it', async () => {
  const { page, emitted } = await mount(PANEL, { props: { modelValue: 'custom-pseudo', entries } });
  await page.locator('input.token').click();
  await page.keyboard.type('X');
  await page.keyboard.press('Escape');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  await page.keyboard.type(' Y ');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Tab');
  // One event in all: the X was dropped, the spaces around Y were trimmed, and the Tab after Enter
  // did not send Y a second time. A typed token is also locked.
  expect(await emitted('update:entry')).toEqual([['name_cn:老张', { currentValue: 'Y', locked: true }]]);
});

test('where a copy has to be restored, the stars say why nobody can choose them', async () => {
  const starsBlockedBy = '只能使用假名脱敏';
  const props = { modelValue: 'custom-pseudo', entries, starsBlockedBy };
  const { page, setProps } = await mount(PANEL, { props });
  const names = () => page.$$eval('.settings button:enabled', (all) => all.map((one) => one.textContent));
  expect(await names()).toEqual(['假名脱敏']);
  await page.waitForSelector(`::-p-text(${starsBlockedBy})`);
  await setProps({ maskStyle: 'black' });
  expect(await names()).toEqual(['自定假名']);
  // A review of an earlier version may still show none.
  await setProps({ modelValue: 'full-star' });
  expect(await page.$('[role=switch]:enabled')).not.toBeNull();
});

test('a merge sends the keys in the order of their selection, and needs a token', async () => {
  const { page, emitted } = await mount(PANEL, { props: { modelValue: 'custom-pseudo', entries } });
  await press(page, '合并实体', 'header');
  await press(page, '老张');
  await press(page, '张三');
  await press(page, '合并实体', 'footer');
  await page.locator('input.typed').click();
  await press(page, '确认合并');
  // Confirming without a token gives a message and sends no merge, as the single merge below
  // proves.
  expect(await emitted('validation-toast')).toHaveLength(1);
  await page.type('input.typed', 'Z\n');
  // Opposite to the order of entries: 老张 was clicked first and so leads the list.
  expect(await emitted('pv-merge')).toEqual([[['name_cn:老张', 'name_cn:张三'], 'Z']]);
});
