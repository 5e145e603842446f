// Where a window stands and how large it is. The browser restores, maximises and resizes by itself when the user
// wants it, so the state is read back whenever the page notices a change.
import type { Protocol } from 'devtools-protocol';
import type { WindowOptions } from '../types.ts';
import type { PageSession } from './browser.ts';

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen';
type Bounds = Protocol.Browser.Bounds;

export class WindowPlacement {
  state: State = 'normal';
  #options: WindowOptions;

  constructor(options: WindowOptions) {
    this.#options = options;
  }

  /** Over the middle of `around` (the parent's bounds) unless the options name a place. */
  async apply(session: PageSession, around: Bounds | undefined): Promise<void> {
    const { width, height, x, y } = this.#options;
    const bounds: Bounds = { width, height };
    if (x !== undefined) bounds.left = x;
    if (y !== undefined) bounds.top = y;
    if (around && x === undefined) {
      bounds.left = Math.max(0, Math.round((around.left ?? 0) + ((around.width ?? 0) - width) / 2));
      bounds.top = Math.max(0, Math.round((around.top ?? 0) + ((around.height ?? 0) - height) / 2));
    }
    const { windowId } = await session.send('Browser.getWindowForTarget');
    await session.send('Browser.setWindowBounds', { windowId, bounds });
  }

  async change(session: PageSession, windowState: State): Promise<void> {
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
    const set = (state: State) =>
      session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: state } });
    // The browser only changes between the normal state and a special one.
    if (windowState !== 'normal' && bounds.windowState !== 'normal') await set('normal');
    await set(windowState);
  }

  /** Reads what the user has done, and keeps the window from becoming too small for its page. */
  async follow(session: PageSession): Promise<void> {
    const { windowId, bounds } = await session.send('Browser.getWindowForTarget');
    const { windowState = 'normal', width = 0, height = 0 } = bounds;
    this.state = windowState;
    if (windowState !== 'normal') return;
    const { resizable = true, minWidth = 0, minHeight = 0 } = this.#options;
    const wanted = resizable
      ? { width: Math.max(width, minWidth), height: Math.max(height, minHeight) }
      : { width: this.#options.width, height: this.#options.height };
    if (wanted.width === width && wanted.height === height) return;
    await session.send('Browser.setWindowBounds', { windowId, bounds: wanted });
  }
}
