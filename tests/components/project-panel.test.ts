/*
 * Checks the entity panel of a project for keyboard use and for a very long list. Rows are built
 * as plain objects, and the panel gets a fixed size of 320 by 600, on which the number of drawn
 * rows and the test of the width depend. Groups start closed, so a test opens the toggle before it
 * can reach a row.
 */
import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { mount } from '../helpers/mount.ts';

const NAMES = Array.from({ length: 2000 }, (_, index) => `证人${index}`);

function rowOf(normalized: string) {
  // The name repeats 13 characters six times without a space, so a row that cannot wrap or cut it
  // would grow wider than the panel.
  const file = { fileId: 'a', fileName: `${'关于补充提交证据材料的说明'.repeat(6)}.docx`, occurrences: 1 };
  return {
    ...{ key: `name_cn:${normalized}`, baseType: 'name_cn', normalized, displayText: normalized },
    ...{ token: `【${normalized}】`, totalOccurrences: 1, fileOccurrences: [file] },
    ...{ mergedKeys: [], splits: [] },
  };
}

async function opens(entities: object[]) {
  const mounted = await mount('project/panel/ProjectEntityPanel.vue', {
    props: {
      ...{ entities, addTypeOptions: [], defaultTokens: new Map() },
      ...{ someDetecting: false, reapplying: false },
    },
  });
  await mounted.page.addStyleTag({ content: '#app > aside { width: 320px; height: 600px }' });
  return mounted;
}

const presses = async (page: Page, ...keys: Parameters<Page['keyboard']['press']>[0][]) => {
  for (const key of keys) await page.keyboard.press(key);
};
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent);

test('a token is edited with the keyboard alone, and the focus stays with its row', async () => {
  const { page, emitted } = await opens([rowOf('张三')]);
  await page.focus('.toggle');
  await presses(page, 'Enter');
  await page.waitForSelector('.token');
  await page.focus('.token');
  await presses(page, 'Enter');
  // Typing goes to whatever has the focus, so the field must have it first.
  await page.waitForSelector('input.field:focus');
  await page.keyboard.type('甲方');
  await presses(page, 'Escape');
  // Escape has left the field only.
  await expect.poll(() => focused(page)).toBe('修改假名 【张三】');
  expect(await emitted('close')).toEqual([]);
  await presses(page, 'Escape');
  expect(await emitted('close')).toHaveLength(1);
});

test('of two thousand rows only those in sight are drawn, and long texts do not widen them', async () => {
  // Reversed, the 90 characters come first, where they are drawn at once, and 证人0 comes last.
  const { page } = await opens([...NAMES, '甲'.repeat(90)].reverse().map(rowOf));
  await page.locator('.toggle').click();
  await page.waitForSelector('.row-card');
  await page.locator('.files-toggle').click();
  await page.waitForSelector('.files');
  const list = await page.$eval('.panel-list', ({ scrollWidth, clientWidth, scrollHeight }) => ({
    isWider: scrollWidth > clientWidth,
    isWhole: scrollHeight > 2000 * 50,
  }));
  expect(list).toEqual({ isWider: false, isWhole: true });
  expect((await page.$$('.row-card')).length).toBeLessThan(30);
  await page.$eval('.panel-list', (element) => element.scrollTo(0, element.scrollHeight));
  // Appears only if scrolling to the end has drawn the last rows.
  await page.waitForSelector('[aria-label="证人0"]');
});
