// Where an assistant reads its documents, it would read the restored ones, too. A job's own restore never goes there; a
// restore by hand starts there, since that is where the assistant's results lie.
import { mkdir } from 'node:fs/promises';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import { getUserDataPath } from '#main/base/paths.ts';
import { app } from '#platform/app.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import type { AppPage } from '#platform/types.ts';
import type { McpAutomationSettings } from '#shared/aicollab/connectors.ts';
import { defaultOutputFolders, readConnectorSettings, settingsFile } from '../connector-settings.ts';

type Folders = Pick<McpAutomationSettings, 'sanitizedOutputDir' | 'restoredOutputDir'>;

/** None while no assistant has been set up. */
async function assistantFolders(): Promise<Folders | undefined> {
  const userData = getUserDataPath();
  const settings = await readConnectorSettings(settingsFile(userData), () =>
    defaultOutputFolders(userData, app.getPath('documents')),
  );
  return settings.selected.length > 0 ? settings : undefined;
}

async function keepsPlace(page: AppPage, title: string, { restoredOutputDir }: Folders): Promise<boolean> {
  const choice = await showMessageBox({
    type: 'warning',
    title,
    message: '仍要保存到这里吗？',
    detail: `所选位置在脱敏文件目录中，AI 助手能读到还原后的文件。建议保存到还原成果目录：${restoredOutputDir}`,
    buttons: ['仍然保存', '另选位置'],
    defaultId: 1,
    cancelId: 1,
    parent: page.window,
  });
  return choice === 0;
}

/** @param ask Gets the folder to propose, if there is a better one than usual, and answers what the user has chosen. */
export async function askOutOfReach(
  page: AppPage,
  title: string,
  inputPaths: readonly string[],
  ask: (folder: string | undefined) => Promise<string | undefined>,
): Promise<string | undefined> {
  const folders = await assistantFolders();
  const isWithinReach = (path: string) => folders && isInsideFolder(path, folders.sanitizedOutputDir);
  let proposed = inputPaths.some(isWithinReach) ? folders?.restoredOutputDir : undefined;
  for (;;) {
    // A dialog opens only in a folder that exists.
    if (proposed) await mkdir(proposed, { recursive: true }).catch(() => undefined);
    const path = await ask(proposed);
    if (!path || !folders || !isWithinReach(path) || (await keepsPlace(page, title, folders))) return path;
    proposed = folders.restoredOutputDir;
  }
}
