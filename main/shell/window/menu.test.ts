/*
 * Tests the menu and the information pages together, replacing only the platform's modules for
 * windows and menus. Clicking a recorded menu entry runs the real opener, which leaves its window
 * options and HTML in opened.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { DesktopWindow, MenuItem, WindowOptions } from '#platform/types.ts';
import { createInfoPageOpeners } from './information-pages.ts';
import { installApplicationMenu } from './menu.ts';

const opened = vi.hoisted(() => [] as { options: WindowOptions; html: string }[]);
/**
 * Starts as undefined so that null, meaning no menu, proves that the setter was called.
 */
const menu = vi.hoisted(() => ({ items: undefined as MenuItem[] | null | undefined }));

vi.mock('#platform/windows.ts', () => ({
  createWindow: (options: WindowOptions) => ({
    once: () => () => {},
    loadDocument: async (html: string) => void opened.push({ options, html }),
  }),
}));
vi.mock('#platform/menu.ts', () => ({
  setApplicationMenu: (items: MenuItem[] | null) => {
    menu.items = items;
  },
}));

const mainWindow = {} as DesktopWindow;

beforeEach(() => {
  opened.length = 0;
});

test('macOS gets a menu whose entries open the information pages; other systems have none', () => {
  // The angle brackets show whether the version is escaped: <beta> must arrive as &lt;beta&gt;.
  const openers = createInfoPageOpeners(mainWindow, '9.8.7 <beta>');
  installApplicationMenu('win32', openers);
  expect(menu.items).toBeNull();

  installApplicationMenu('darwin', openers);
  expect(menu.items?.map((item) => item.label)).toEqual(['MorvekTavrin', '编辑', '窗口']);
  // Separators and role entries have no click and are skipped. The fake loadDocument records
  // before it returns its promise, so nothing needs awaiting.
  for (const item of menu.items?.[0]?.submenu ?? []) item.click?.();

  expect(opened.map(({ options }) => options.title)).toEqual(['关于', '用户协议', '功能介绍', '联系我们']);
  expect(opened[1]?.html).toContain('版本 9.8.7 &lt;beta&gt;（离线法律文档脱敏工具）');
  expect(
    opened.every(({ options }) => options.modal && options.parent === mainWindow && !options.bridge),
  ).toBe(true);
});
