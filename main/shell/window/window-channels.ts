import { handle } from '#main/base/channels.ts';

/** The page draws its own title bar; its buttons act on the window that they stand in. */
export function registerWindowChannels(): void {
  handle('window:minimize', ({ window }) => {
    window.minimize();
    return true;
  });
  handle('window:toggle-maximize', ({ window }) => {
    if (window.isMaximized) window.restore();
    else window.maximize();
    return true;
  });
  handle('window:is-maximized', ({ window }) => window.isMaximized);
  handle('window:close', ({ window }) => {
    window.close();
    return true;
  });
}
