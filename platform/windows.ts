import { BrowserWindow } from './browser-window.ts';
import { handle, onMessage } from './channels.ts';
import { addWindow, openWindows } from './open-windows.ts';
import type { AppPage, DesktopWindow, WindowOptions } from './types.ts';

/** Opens a window. It is usable at once: calls wait in order until the browser stands. */
export function createWindow(options: WindowOptions): DesktopWindow {
  const window = new BrowserWindow(options);
  addWindow(window);
  return window;
}

/** Every open window, the oldest first. */
export function allWindows(): DesktopWindow[] {
  return [...openWindows];
}

export function focusedWindow(): DesktopWindow | undefined {
  return openWindows.find(({ hasFocus }) => hasFocus);
}

/** The display of the first window without task bars. */
export async function workArea(): Promise<{ x: number; y: number; width: number; height: number }> {
  const expression =
    '({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })';
  const area = await openWindows[0]?.evaluate(expression);
  if (!area) throw new Error('The work area is known only while a window is open.');
  return area as { x: number; y: number; width: number; height: number };
}

const windowOf = (page: AppPage) => page.window as BrowserWindow;

// What the page's side of the layer tells us; see bridge/client.ts.
handle('desktop:path-of-file', (page: AppPage, number: number) => windowOf(page).pathOfFile(number));
onMessage('desktop:placement', (page) => windowOf(page).refreshPlacement());
onMessage('desktop:menu', (page, index: number) => windowOf(page).chooseMenuItem(index));
onMessage('desktop:focus', (page, hasFocus: boolean) => {
  windowOf(page).hasFocus = hasFocus === true;
});
onMessage('desktop:open', (page, address: unknown) => {
  if (typeof address === 'string') windowOf(page).openElsewhere(address);
});
