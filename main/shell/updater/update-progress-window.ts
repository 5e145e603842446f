// A small notice that stays in the corner of the screen while the main window closes for an update.
import type { DesktopWindow } from '#platform/types.ts';
import { createWindow, workArea } from '#platform/windows.ts';

const WIDTH = 320;
const HEIGHT = 120;
const MARGIN = 16;
const TITLE = '正在更新';

const TEXTS = {
  installing: { title: '正在自动更新', subtitle: '完成后会自动重启，请稍候' },
  downloading: { title: '正在下载更新…', subtitle: '下载完成后会自动重启，请稍候' },
};

export type UpdateProgressKind = keyof typeof TEXTS;

interface Notice {
  kind: UpdateProgressKind;
  /** None until the place for it is known. */
  window?: DesktopWindow;
}

/**
 * Set before the window exists and compared by identity later, so each call to show can tell
 * whether its notice is still the current one.
 */
let notice: Notice | undefined;

/**
 * Also true while the notice still waits for its place and has no window.
 */
export function isUpdateProgressWindowOpen(): boolean {
  return notice !== undefined;
}

export async function showUpdateProgressWindow(kind: UpdateProgressKind): Promise<void> {
  if (notice) {
    switchUpdateProgressWindow(kind);
    return;
  }
  const shown: Notice = { kind };
  // Taken before the wait below, so that a second call meanwhile only switches the text and opens
  // no second window.
  notice = shown;
  const area = await workArea().catch(() => undefined);
  // Closed during the wait, perhaps even replaced by a newer notice: no window may appear for this
  // one.
  if (notice !== shown) return;
  // A work area of 1920 × 1040 at 0, 0 gives x = 1584 and y = 904. Without an area, no position is
  // passed.
  const window = createWindow({
    title: TITLE,
    width: WIDTH,
    height: HEIGHT,
    ...(area && {
      x: area.x + area.width - WIDTH - MARGIN,
      y: area.y + area.height - HEIGHT - MARGIN,
    }),
    resizable: false,
    backgroundColor: '#1b0a36',
    developerTools: false,
  });
  shown.window = window;
  window.setNewWindowHandler(() => undefined);
  window.on('closed', () => {
    // A late event from an older window must not clear a newer notice.
    if (notice === shown) notice = undefined;
  });
  // Reads the kind only now, so a switch made during the wait counts.
  load(shown);
}

export function switchUpdateProgressWindow(kind: UpdateProgressKind): void {
  if (!notice || notice.kind === kind) return;
  // Without a window yet, load does nothing and the kind is kept for the first load.
  notice.kind = kind;
  load(notice);
}

export function closeUpdateProgressWindow(): void {
  const window = notice?.window;
  notice = undefined;
  window?.destroy();
}

function load({ kind, window }: Notice): void {
  // An update goes on without its notice.
  window?.loadDocument(documentOf(kind)).catch(() => undefined);
}

function documentOf(kind: UpdateProgressKind): string {
  const { title, subtitle } = TEXTS[kind];
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${TITLE}</title>
<style>
  body { display: grid; place-content: center; height: 100vh; margin: 0; background: #1b0a36; color: #f3effa;
    font: 13px/1.7 "Microsoft YaHei UI", "PingFang SC", "Noto Sans CJK SC", system-ui, sans-serif;
    text-align: center; user-select: none; cursor: default; }
  strong { display: block; font-size: 15px; }
</style>
</head>
<body><div><strong>${title}</strong>${subtitle}</div></body>
</html>`;
}
