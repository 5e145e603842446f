// The browser's clipboard is the system's, on every system and without a program for it.
import { openWindows } from './open-windows.ts';

export async function writeClipboardText(text: string): Promise<void> {
  await inPage(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
}

export async function readClipboardText(): Promise<string> {
  return String((await inPage('navigator.clipboard.readText()')) ?? '');
}

function inPage(expression: string): Promise<unknown> {
  const [window] = openWindows;
  if (!window) return Promise.reject(new Error('The clipboard needs an open window.'));
  return window.evaluateWithClipboard(expression);
}
