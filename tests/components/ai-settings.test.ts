import type { Page } from 'puppeteer-core';
import { expect, test } from 'vitest';
import type { McpConnectorStatus } from '#bridge/contract/mcp-connectors.ts';
import type { AiAdapterId } from '#shared/aicollab/adapters.ts';
import { mount } from '../helpers/mount.ts';

const PANEL = 'aicollab/connectors/McpSettingsPanel.vue';
const TRIGGER = '[aria-haspopup=menu]';

function statusWith(selected: AiAdapterId[], changes: Partial<McpConnectorStatus> = {}): McpConnectorStatus {
  return {
    allowed: true,
    accessMessage: 'AI 协作服务已就绪。请在 AI 客户端中导入配置。',
    runtimeState: 'ready',
    connectors: (['qwenwork', 'workbuddy', 'zuv'] as const).map((id) => ({
      id,
      selected: selected.includes(id),
      installed: false,
      state: 'ready',
      canAutoConfigure: false,
      canOpen: false,
      canCopySetup: true,
    })),
    automation: {
      schemaVersion: 1,
      sanitizedOutputDir: '/文档/Tavrin/脱敏文件',
      restoredOutputDir: '/文档/Tavrin/还原文件',
      shareRestorePassword: false,
    },
    ...changes,
  };
}

const click = (page: Page, text: string) => page.locator(`button::-p-text("${text}")`).click();
const shows = (page: Page, text: string) => page.waitForSelector(`::-p-text("${text}")`);
const chosen = (page: Page) => page.$eval(TRIGGER, (trigger) => trigger.textContent?.trim());
const says = (page: Page, role: string) =>
  page.$$eval(`[role=${role}]`, (elements) => elements.map(({ textContent }) => textContent?.trim()));

test('a client is chosen with the keyboard, its configuration copied, and the choice kept', async () => {
  const current = statusWith(['workbuddy']);
  let copy: 'fails' | 'works' = 'fails';
  const { page, calls, hide, show } = await mount(PANEL, {
    answers: {
      'mcp-connectors:get-status': () => current,
      'mcp-connectors:copy-setup': () =>
        copy === 'works' ? { success: true, snapshot: current } : { success: false, error: '剪贴板写入失败' },
    },
  });
  // The only one that was set up.
  await expect.poll(() => chosen(page)).toBe('WorkBuddy');
  await page.focus(TRIGGER);
  for (const key of ['ArrowUp', 'ArrowUp', 'Enter'] as const) await page.keyboard.press(key);
  expect(await chosen(page)).toBe('DeepSeek Harness（ZUV）');
  expect(await page.$(`${TRIGGER}:focus`)).not.toBeNull();
  await click(page, '生成并复制插件目录');
  await shows(page, '剪贴板写入失败');
  copy = 'works';
  await click(page, '生成并复制插件目录');
  await shows(page, '请完全退出并重启 ZUV');
  expect(calls('mcp-connectors:copy-setup')).toEqual([[{ id: 'zuv' }], [{ id: 'zuv' }]]);
  await shows(page, '已复制');

  await hide();
  await show();
  await expect.poll(() => chosen(page)).toBe('DeepSeek Harness（ZUV）');
  await click(page, 'DeepSeek Harness');
  await click(page, '千问办公');
  await shows(page, '复制JSON');
});

test('a folder is changed, a closed dialog changes nothing, and a refusal is told', async () => {
  let current = statusWith([]);
  const outcomes = [
    () => ({ success: false, canceled: true }) as const,
    () => Promise.reject(new Error('EACCES: permission denied')),
    () => {
      const automation = { ...current.automation, restoredOutputDir: '/私密/还原' };
      current = { ...current, automation };
      return { success: true, settings: automation } as const;
    },
  ];
  const { page, calls } = await mount(PANEL, {
    answers: {
      'mcp-connectors:get-status': () => current,
      'mcp-connectors:choose-folder': () => outcomes.shift()!(),
    },
  });
  const button = page.locator('[aria-label=选择还原成果目录]');
  const ready = () => page.waitForSelector('[aria-label=选择还原成果目录]:enabled');
  await button.click();
  await ready();
  expect(await says(page, 'status')).toEqual([current.accessMessage]);
  await button.click();
  await shows(page, 'EACCES');
  await button.click();
  await shows(page, '目录已更新。');
  await shows(page, '/私密/还原');
  expect(calls('mcp-connectors:choose-folder')[0]).toEqual([{ kind: 'restored' }]);
});

test('a service that is down can be started again, and a first reading that failed is made good', async () => {
  const broken = statusWith([], {
    allowed: false,
    runtimeState: 'error',
    accessMessage: '本机 AI 协作服务已中断，请重试。',
  });
  const answers = [undefined, broken];
  const { page } = await mount(PANEL, {
    answers: {
      'mcp-connectors:get-status': () => (answers.length > 1 ? answers.shift() : answers[0]),
      'mcp-connectors:retry': () => (answers[0] = statusWith([])),
    },
  });
  await shows(page, '无法读取 AI 协作状态');
  await shows(page, broken.accessMessage);
  expect(await says(page, 'alert')).toEqual([expect.stringContaining(broken.accessMessage)]);
  expect(
    await page.$$eval('button:disabled', (buttons) => buttons.map((button) => button.innerText)),
  ).toEqual(['复制JSON']);
  await click(page, '重新检查并启动');
  await shows(page, 'AI 协作服务已就绪');
  expect(await says(page, 'alert')).toEqual([]);
});
