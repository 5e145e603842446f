// Removes at once what the application leaves of documents when it is killed: its next start may be days away. This
// program is nobody's child, so that whoever ends the application with all that it has started spares it.
//
//   last-cleaning PROCESS USER_DATA
import { spawn } from 'node:child_process';
import { argv, execPath, stdin } from 'node:process';
import { finished } from 'node:stream/promises';
import { setUserDataPath } from '#main/base/paths.ts';
import { removeUnfinishedFiles } from '#main/base/unfinished-files.ts';
import { isRunning, removeWorkOf } from '#main/base/work-folders.ts';
import { sleep } from '#shared/sleep.ts';

/** Where `startLastCleaning` puts the line that ends with the application. */
const LINE = 3;
const ORPHAN = 'orphan';
const END_TRIES = 600;
const END_WAIT_MS = 100;

const [, program, application, userData, role] = argv;
const pid = Number(application);

if (role === ORPHAN) {
  await finished(stdin.resume()).catch(() => undefined);
  // What is touched later may belong to the next run, which can begin while we wait.
  const endedAt = Date.now();
  if (await hasEnded()) {
    setUserDataPath(userData);
    await Promise.all([removeWorkOf(pid, endPrograms), removeUnfinishedFiles(endedAt)]);
  }
} else {
  spawn(execPath, [program, application, userData, ORPHAN], {
    stdio: [LINE, 'ignore', 'ignore'],
    detached: true,
    windowsHide: true,
  }).unref();
}

/** The line ends a moment earlier. Should it ever break by itself, the folders are still in use. */
async function hasEnded(): Promise<boolean> {
  for (let tries = 0; isRunning(pid); tries++) {
    if (tries === END_TRIES) return false;
    await sleep(END_WAIT_MS);
  }
  return true;
}

/** Loaded only now, since mostly the application ends in good order and leaves nothing. */
async function endPrograms(folder: string): Promise<void> {
  const { LegacyOfficeService } = await import('#main/office/legacy/legacy-office-service.ts');
  await new LegacyOfficeService().endPrograms(folder);
}
