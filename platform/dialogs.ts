import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { runBlocking, runCommand } from './host/system-command.ts';
import { type FileDialogRequest, fileDialog, messageBox, type SystemDialog } from './host/system-dialogs.ts';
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
  const dialog = messageBox(options);
  return dialog ? overParent(options.parent, dialog) : askInPage(options);
}

/** The same, holding the whole process until the user has answered. Throws when no box can be shown. */
export function showBlockingMessageBox(options: MessageBoxOptions): number {
  const testControl = getTestControl();
  if (testControl) return testControl.askBlocking('message-box', options) as number;
  const dialog = messageBox(options);
  if (!dialog) throw new Error('No program for message boxes is installed (zenity or kdialog).');
  return dialog.read(runBlocking(dialog.command));
}

async function chooseFiles(kind: string, request: FileDialogRequest): Promise<string[]> {
  const testControl = getTestControl();
  if (testControl) return (await testControl.ask(kind, request)) as string[];
  const dialog = fileDialog(request);
  if (dialog) return overParent(request.parent, dialog);
  const paths = await askPathsInPage(request);
  return request.isSave && paths.some(existsSync) && !(await mayReplace(request, paths[0])) ? [] : paths;
}

/** The dialogs of the system ask this by themselves. */
async function mayReplace({ title, parent }: FileDialogRequest, path: string): Promise<boolean> {
  const message = `“${basename(path)}”已存在，要替换它吗？`;
  const buttons = ['替换', '取消'];
  return (await askInPage({ type: 'warning', title, message, buttons, defaultId: 1, parent })) === 0;
}

/** The system doesn't know that the dialog belongs to the window, so the window itself stops taking input. */
async function overParent<Answer>(
  parent: DesktopWindow | undefined,
  dialog: SystemDialog<Answer>,
): Promise<Answer> {
  const window = parent as HostedWindow | undefined;
  window?.blockInput(true);
  try {
    return dialog.read(await runCommand(dialog.command));
  } finally {
    window?.blockInput(false);
  }
}
