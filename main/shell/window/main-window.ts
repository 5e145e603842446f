// Creates the one main window, decides when it becomes visible, and watches its page.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { appendCrashLog } from '#main/base/crash-log.ts';
import { getAppRoot, getUserDataPath } from '#main/base/paths.ts';
import { app } from '#platform/app.ts';
import { showBlockingMessageBox } from '#platform/dialogs.ts';
import { openLink } from '#platform/shell-actions.ts';
import type { DesktopWindow } from '#platform/types.ts';
import { createWindow } from '#platform/windows.ts';
import { isOutsideLink } from '#shared/outside-link.ts';
import { developmentTaskLabel, windowTitle } from '../app-identity.ts';
import { endGuardedStart } from '../health/gpu-guard.ts';
import { type CloseServices, confirmClose } from './close-confirmation.ts';
import { loadFromDevelopmentServer } from './development-page.ts';
import { EDIT_MENU } from './edit-menu.ts';
import { createInfoPageOpeners } from './information-pages.ts';
import { installApplicationMenu } from './menu.ts';
import { showUnresponsiveDialog } from './unresponsive-dialog.ts';

const SHOW_AT_LATEST_MS = 8_000;
const UNRESPONSIVE_DIALOG_AFTER_MS = 5_000;
const LOAD_ABORTED = -3;
const ENTRY_DOCUMENT = 'index.html';

export interface MainWindowServices extends CloseServices {
  runningWorkspaceWrites(): number;
  /** Lets the page of this window deal with the jobs of outside assistants. */
  bindToAssistants(window: DesktopWindow): void;
}

/** Finishes when the page has loaded for the first time; the window is shown in any case. */
export async function createMainWindow(services: MainWindowServices): Promise<DesktopWindow> {
  const icon = join(getAppRoot(), 'logo02.png');
  const window = createWindow({
    title: windowTitle(),
    width: 1280,
    height: 800,
    minWidth: 1024,
    minHeight: 720,
    show: false,
    icon: existsSync(icon) ? icon : undefined,
    backgroundColor: '#1b0a36',
    developerTools: !app.isPackaged,
    bridge: true,
  });
  installApplicationMenu(process.platform, createInfoPageOpeners(window, app.version));
  if (developmentTaskLabel()) {
    // The page comes with a title of its own.
    window.on('load-finished', () => window.setTitle(windowTitle()));
    window.on('title-changed', (event) => event.preventDefault());
  }
  services.bindToAssistants(window);
  confirmClose(window, services);
  watchPage(window, services);
  restrictNavigation(window);
  showMainWindowOnce(window);
  if (!(await loadFromDevelopmentServer(window))) await window.loadFile(ENTRY_DOCUMENT);
  return window;
}

/** Shows the window when its page has painted, when it can't, or when it takes too long. */
function showMainWindowOnce(window: DesktopWindow): void {
  let shown = false;
  const show = () => {
    clearTimeout(timer);
    if (shown || window.isClosed) return;
    shown = true;
    window.show();
    endGuardedStart(getUserDataPath());
  };
  const timer = setTimeout(show, SHOW_AT_LATEST_MS);
  window.on('ready-to-show', show);
  window.on('load-failed', ({ isMainFrame, code }) => {
    if (isMainFrame && code !== LOAD_ABORTED) show();
  });
  window.on('closed', () => clearTimeout(timer));
}

function restrictNavigation(window: DesktopWindow): void {
  // Going back would leave the review; the page has no history of its own.
  window.setKeyFilter(({ alt, key }) => alt && /^(?:Arrow)?(?:Left|Right)$/.test(key));
  if (app.isPackaged) window.setEditMenu(EDIT_MENU);
  window.setNewWindowHandler((address) => {
    if (isOutsideLink(address)) openLink(address).catch(() => undefined);
  });
}

function watchPage(window: DesktopWindow, services: MainWindowServices): void {
  let unresponsive = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dialog: DesktopWindow | undefined;

  const endWatch = () => {
    unresponsive = false;
    clearTimeout(timer);
    if (dialog && !dialog.isClosed) dialog.destroy();
    dialog = undefined;
  };

  window.on('unresponsive', () => {
    appendCrashLog('RENDERER UNRESPONSIVE (UI 卡死)');
    if (unresponsive) return;
    unresponsive = true;
    timer = setTimeout(() => {
      dialog = showUnresponsiveDialog({
        window,
        isUnresponsive: () => unresponsive,
        runningWorkspaceWrites: services.runningWorkspaceWrites,
      });
    }, UNRESPONSIVE_DIALOG_AFTER_MS);
  });
  window.on('responsive', () => {
    endWatch();
    appendCrashLog('RENDERER RESPONSIVE (已恢复)');
  });
  window.on('page-gone', ({ reason, exitCode }) => {
    endWatch();
    services.cancelBackgroundTasks(window.page, '审查页面崩溃，已取消后台处理');
    appendCrashLog(`RENDERER CRASH\n渲染进程崩溃: reason=${reason}, exitCode=${exitCode}`, { ruler: true });
    if (askToReload(reason, exitCode)) {
      window.reload();
      return;
    }
    // Closing would wait for the consent of a page that is no longer there.
    window.destroy();
    app.quit();
  });
  window.on('closed', endWatch);
}

function askToReload(reason: string, exitCode: number): boolean {
  try {
    const choice = showBlockingMessageBox({
      type: 'error',
      title: 'Tavrin - 页面崩溃',
      message: '页面进程意外退出，需要重新加载。',
      detail: `原因: ${reason}\n退出码: ${exitCode}\n\n点击"重新加载"尝试恢复。`,
      buttons: ['重新加载', '关闭软件'],
      cancelId: 0,
    });
    return choice === 0;
  } catch {
    return true;
  }
}
