/*
 * Opens a small modal window over a page that has stopped responding and lets the user go on
 * waiting or reload it. A click on either link starts a navigation, which is cancelled, and the
 * address that it aimed at tells what was chosen. Whether the page still hangs is asked before the
 * dialog is created, before it is shown and again before a reload, because the page can recover in
 * between.
 */
import { showMessageBox } from '#platform/dialogs.ts';
import type { DesktopWindow } from '#platform/types.ts';
import { createWindow } from '#platform/windows.ts';

/**
 * Neither address gets loaded. They are compared as whole strings, so the links and choose() must
 * use the same constants.
 */
const WAIT_ADDRESS = 'morvek-recovery://wait/';
const RELOAD_ADDRESS = 'morvek-recovery://reload/';

// The page hangs, so this dialog is a document of its own: no script, nothing loaded, two links as buttons.
const DOCUMENT = `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>Tavrin - 页面暂未响应</title>
<style>
  body { margin: 0; padding: 18px 28px; background: #fff; color: #1f1f29; font: 14px/1.7 "Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif; }
  h1 { margin: 0 0 6px; font-size: 17px; }
  p { margin: 0 0 14px; color: #5b5b6b; }
  nav { display: flex; justify-content: flex-end; gap: 12px; }
  a { padding: 5px 16px; border: 1px solid #c9c9d6; border-radius: 6px; color: inherit; text-decoration: none; }
  a:first-child { border-color: #5b2fb5; background: #5b2fb5; color: #fff; }
  a:focus-visible { outline: 2px solid #5b2fb5; outline-offset: 2px; }
</style>
</head>
<body>
<h1>页面暂时没有响应</h1>
<p>软件仍在等待页面恢复。重新加载可能丢失最近尚未保存的修改；只能从最近一次已完成的保存或自动恢复点继续。</p>
<nav><a href="${WAIT_ADDRESS}">继续等待</a><a href="${RELOAD_ADDRESS}">了解风险，重新加载</a></nav>
</body>
</html>`;

export interface UnresponsivePage {
  window: DesktopWindow;
  isUnresponsive(): boolean;
  /** Workspace files that are being written now; a reload would cut them off. */
  runningWorkspaceWrites(): number;
}

/** Opens the dialog that offers to wait or to reload. Nothing to offer, no dialog. */
export function showUnresponsiveDialog(page: UnresponsivePage): DesktopWindow | undefined {
  if (!page.isUnresponsive() || page.window.isClosed) return undefined;
  const dialog = createWindow({
    title: 'Tavrin - 页面暂未响应',
    width: 470,
    height: 265,
    resizable: false,
    show: false,
    backgroundColor: '#ffffff',
    parent: page.window,
    modal: true,
    developerTools: false,
  });
  dialog.setNewWindowHandler(() => undefined);
  // The page may have recovered while the document loaded, and then the dialog isn't shown.
  dialog.on('ready-to-show', () => {
    if (page.isUnresponsive() && !dialog.isClosed) dialog.show();
  });
  dialog.on('will-navigate', (event, address) => {
    event.preventDefault();
    void choose(page, dialog, address);
  });
  // A failed load removes the window, which would otherwise stay hidden, and leaves no unhandled
  // rejection.
  dialog.loadDocument(DOCUMENT).catch(() => dialog.destroy());
  return dialog;
}

async function choose(page: UnresponsivePage, dialog: DesktopWindow, address: string): Promise<void> {
  if (address === WAIT_ADDRESS) {
    dialog.close();
    return;
  }
  // Any other address is ignored and the dialog stays open.
  if (address !== RELOAD_ADDRESS) return;
  if (page.isUnresponsive() && !page.window.isClosed) {
    if (page.runningWorkspaceWrites() > 0) {
      await showMessageBox({
        type: 'warning',
        title: '审查文件仍在写入',
        message: '正在保存审查文件，暂不能重新加载页面。',
        detail: '请等待写入完成后再选择重新加载，以免中断文件提交。',
        buttons: ['继续等待'],
        parent: dialog,
      });
      // The dialog stays open, so the user can choose again once the writes are done.
      return;
    }
    page.window.reload();
  }
  // Also reached when the page has recovered or its window is closed: nothing is reloaded then.
  dialog.close();
}
