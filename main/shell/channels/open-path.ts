// A workspace file that the user opens from the system arrives on a command line: on ours at a cold start, on
// that of a second start otherwise, which hands it over and ends.
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { handle, sendToPage } from '#main/base/channels.ts';
import { app } from '#platform/app.ts';
import type { DesktopWindow } from '#platform/types.ts';
import { allWindows } from '#platform/windows.ts';

let pendingOpenPath: string | undefined;

/** The first argument that names an existing workspace file. */
export function findQavArgument(commandLine: readonly unknown[], folder = process.cwd()): string | undefined {
  return commandLine
    .filter((argument): argument is string => typeof argument === 'string')
    .filter((argument) => argument.toLowerCase().endsWith('.qav'))
    .map((argument) => resolve(folder, argument))
    .find((path) => existsSync(path));
}

function bringForward(window: DesktopWindow): void {
  if (window.isMinimized) window.restore();
  window.focus();
}

function acceptSecondStart(commandLine: readonly string[], folder: string): void {
  const path = findQavArgument(commandLine, folder);
  if (path) pendingOpenPath = path;
  const window = allWindows()[0];
  if (!window) return;
  bringForward(window);
  if (!path) return;
  const send = () => sendToPage(window.page, 'app:open-path', path);
  if (window.isLoading) window.once('load-finished', send);
  else send();
}

export function listenForSecondStarts(): void {
  app.on('second-instance', acceptSecondStart);
}

export function registerOpenPathChannel(): void {
  pendingOpenPath = findQavArgument(process.argv) ?? pendingOpenPath;
  handle('app:consume-open-path', () => {
    const path = pendingOpenPath ?? null;
    pendingOpenPath = undefined;
    return path;
  });
}
