import type { DesktopWindow } from './types.ts';

/** What the layer itself needs of a window. */
export interface HostedWindow extends DesktopWindow {
  /** The browser's name for the window's page, once it stands. */
  readonly targetId: string | undefined;
  readonly hasFocus: boolean;
  /** Runs a line of script in the page. Answers nothing when the page has gone or the script fails. */
  evaluate(expression: string): Promise<unknown>;
  /** The same with the right to use the clipboard; a failure rejects. */
  evaluateWithClipboard(expression: string): Promise<unknown>;
  openElsewhere(address: string): void;
  /** While a dialog stands over the window. */
  blockInput(isBlocked: boolean): void;
  /** The browser behind the window has gone. */
  abandon(): void;
}

/** Every open window, the oldest first. */
export const openWindows: HostedWindow[] = [];

let onAllClosed: (() => void) | undefined;

/** Told whenever the last window has closed. */
export function watchLastWindow(listener: () => void): void {
  onAllClosed = listener;
}

export function addWindow(window: HostedWindow): void {
  openWindows.push(window);
  window.on('closed', () => {
    openWindows.splice(openWindows.indexOf(window), 1);
    if (openWindows.length === 0) onAllClosed?.();
  });
}
