import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { runBlocking, runCommand } from './host/system-command.ts';
import {
  type FileDialogRequest,
  fileDialog,
  hasFailed,
  messageBox,
  type SystemDialog,
} from './host/system-dialogs.ts';
import type { HostedWindow } from './open-windows.ts';
import { askInPage, askPathsInPage } from './page-dialogs.ts';
import { getTestControl } from './test-control.ts';
import type {
  DesktopWindow,
  MessageBoxOptions,
  OpenDialogOptions,
  OpenDialogResult,
  SaveDialogOptions,
  SaveDialogResult,
} from './types.ts';

export async function showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogResult> {
  const filePaths = await chooseFiles('open-dialog', options);
  return { canceled: filePaths.length === 0, filePaths };
}

export async function showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogResult> {
  const [filePath] = await chooseFiles('save-dialog', { ...options, isSave: true });
  return filePath === undefined ? { canceled: true } : { canceled: false, filePath };
}

/** Answers the index of the pressed button. */
export async function showMessageBox(options: MessageBoxOptions): Promise<number> {
  const testControl = getTestControl();
  if (testControl) return (await testControl.ask('message-box', options)) as number;
  // On Linux all users can read the text, as an argument of the program that shows it.
  const isExposed = options.namesDocument && process.platform === 'linux';
  const dialog = isExposed ? undefined : messageBox(options);
  return (dialog && (await overParent(options.parent, dialog))) ?? askInPage(options);
}

/** The same, holding the whole process until the user has answered. Throws when no box can be shown. */
export function showBlockingMessageBox(options: MessageBoxOptions): number {
  const testControl = getTestControl();
  if (testControl) return testControl.askBlocking('message-box', options) as number;
  const dialog = messageBox(options);
  if (!dialog) throw new Error('No program for message boxes is installed (zenity or kdialog).');
  const result = runBlocking(dialog.command);
  if (hasFailed(result)) throw new Error(`The system's message box has failed: ${result.errors}`);
  return dialog.read(result);
}

async function chooseFiles(kind: string, request: FileDialogRequest): Promise<string[]> {
  const testControl = getTestControl();
  if (testControl) return (await testControl.ask(kind, request)) as string[];
  const dialog = fileDialog(request);
  const chosen = dialog && (await overParent(request.parent, dialog));
  if (chosen) return chosen;
  const notice = dialog ? '系统的文件对话框未能打开，请在这里输入位置。' : undefined;
  if (!request.isSave) return askExistingPaths(request, notice);
  const paths = await askPathsInPage(request, notice);
  return paths.some(existsSync) && !(await mayReplace(request, paths[0])) ? [] : paths;
}

/** Whoever has mistyped a path goes on from what he wrote. */
async function askExistingPaths(request: FileDialogRequest, notice?: string): Promise<string[]> {
  const paths = await askPathsInPage(request, notice);
  const missing = paths.filter((path) => !existsSync(path));
  if (missing.length === 0) return paths;
  return askExistingPaths(
    { ...request, defaultPath: paths.join('\n') },
    `找不到 ${missing.join('、')}，请核对路径。`,
  );
}

/** The dialogs of the system ask this by themselves. */
async function mayReplace({ title, parent }: FileDialogRequest, path: string): Promise<boolean> {
  const message = `“${basename(path)}”已存在，要替换它吗？`;
  const buttons = ['替换', '取消'];
  return (await askInPage({ type: 'warning', title, message, buttons, defaultId: 1, parent })) === 0;
}

/**
 * The system doesn't know that the dialog belongs to the window, so the window itself stops taking input.
 * Answers nothing when the system's program has failed.
 */
async function overParent<Answer>(
  parent: DesktopWindow | undefined,
  dialog: SystemDialog<Answer>,
): Promise<Answer | undefined> {
  const window = parent as HostedWindow | undefined;
  window?.blockInput(true);
  try {
    const result = await runCommand(dialog.command).catch(() => undefined);
    return result && !hasFailed(result) ? dialog.read(result) : undefined;
  } finally {
    window?.blockInput(false);
  }
}
