// Where the user wants a file. A typed name often lacks its extension.
import { basename } from 'node:path';
import { pathExists } from '#main/base/path-exists.ts';
import { showMessageBox, showSaveDialog } from '#platform/dialogs.ts';
import type { SaveDialogOptions } from '#platform/types.ts';

/** `extensions` are those that the name may have, the one it gets first. Nothing when the user cancels. */
export async function askSavePath(
  options: SaveDialogOptions,
  extensions: readonly string[],
): Promise<string | undefined> {
  const { filePath } = await showSaveDialog(options);
  if (!filePath) return undefined;
  const isComplete = extensions.some((extension) => filePath.toLowerCase().endsWith(`.${extension}`));
  if (isComplete || extensions.length === 0) return filePath;
  // The system's dialog has asked about the name without the ending, not about the file that would be lost.
  const completed = `${filePath.replace(/\.$/, '')}.${extensions[0]}`;
  return !(await pathExists(completed)) || (await confirmReplace(options, completed)) ? completed : undefined;
}

async function confirmReplace({ title, parent }: SaveDialogOptions, path: string): Promise<boolean> {
  const choice = await showMessageBox({
    type: 'warning',
    title,
    message: `“${basename(path)}”已存在，要替换它吗？`,
    buttons: ['替换', '取消'],
    defaultId: 1,
    cancelId: 1,
    namesDocument: true,
    parent,
  });
  return choice === 0;
}
