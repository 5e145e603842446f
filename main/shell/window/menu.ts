/*
 * Chooses the application menu by platform and hands it over: a full template on macOS, null
 * elsewhere. Entries for the information pages call the given openers, while the standard commands
 * carry a role for the platform to act on, with a Chinese label beside it. The edit submenu is the
 * shared EDIT_MENU list, so a change to that list shows here too.
 */
import { setApplicationMenu } from '#platform/menu.ts';
import type { MenuItem } from '#platform/types.ts';
import { EDIT_MENU } from './edit-menu.ts';
import type { InfoPageOpeners } from './information-pages.ts';

const APP_MENU_LABELS = {
  title: 'MorvekTavrin',
  about: '关于',
  agreement: '用户协议',
  intro: '功能介绍',
  contact: '联系我们',
  hide: '隐藏',
  hideOthers: '隐藏其他',
  showAll: '显示全部',
  quit: '退出',
  edit: '编辑',
} as const;

const WINDOW_MENU_LABELS = {
  title: '窗口',
  minimize: '最小化',
  zoom: '缩放',
  front: '前置全部',
} as const;

/** Only macOS shows a menu outside the window; everywhere else the page draws its own. */
export function installApplicationMenu(platform: NodeJS.Platform, openers: InfoPageOpeners): void {
  setApplicationMenu(platform === 'darwin' ? menuTemplate(openers) : null);
}

/**
 * The openers are passed on without their object, so they must work without this.
 */
function menuTemplate(openers: InfoPageOpeners): MenuItem[] {
  const app = APP_MENU_LABELS;
  const window = WINDOW_MENU_LABELS;
  // macOS treats the first menu as the application's own, so that entry has to stay in front.
  return [
    {
      label: app.title,
      submenu: [
        { label: app.about, click: openers.openAbout },
        { label: app.agreement, click: openers.openAgreement },
        { label: app.intro, click: openers.openIntro },
        { label: app.contact, click: openers.openContact },
        { separator: true },
        { role: 'hide', label: app.hide },
        { role: 'hideOthers', label: app.hideOthers },
        { role: 'showAll', label: app.showAll },
        { separator: true },
        { role: 'quit', label: app.quit },
      ],
    },
    { label: app.edit, submenu: EDIT_MENU },
    {
      label: window.title,
      submenu: [
        { role: 'minimize', label: window.minimize },
        { role: 'zoom', label: window.zoom },
        { role: 'front', label: window.front },
      ],
    },
  ];
}
