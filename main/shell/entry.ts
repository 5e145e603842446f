// The back end's process starts here. The browser takes longest to come up, so only what it needs is loaded before
// it; the services load meanwhile.
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { getResourcesPath, getUserDataPath, setUserDataPath } from '#main/base/paths.ts';
import { app } from '#platform/app.ts';
import { environment } from '#platform/environment.ts';
import { settleRunMode } from '#platform/run-mode.ts';
import { listenForSecondStarts } from './channels/open-path.ts';
import { beginGuardedStart } from './health/gpu-guard.ts';
import { installProcessGuards } from './health/process-guards.ts';

function chooseUserDataFolder(): void {
  const override = environment.MORVEK_DEV_USER_DATA_PATH?.trim();
  if (override) {
    const folder = resolve(override);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    app.setUserDataPath(folder);
  }
  setUserDataPath(app.getPath('userData'));
}

/** Without such a locale the browser and other programs on Linux lose every file whose name isn't ASCII. */
function settleLocale(): void {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  const isUtf8 = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  if (process.platform === 'linux' && !isUtf8) environment.LC_ALL = 'C.UTF-8';
}

function addBrowserSwitches(): void {
  app.addBrowserSwitch('force-color-profile', 'srgb');
  app.addBrowserSwitch('disable-background-networking');
  app.addBrowserSwitch('disable-component-update');
  app.addBrowserSwitch('disable-features', 'NetworkServiceSandbox,OverscrollHistoryNavigation');
  // Else a Linux desktop puts our windows under the icon and name of the user's own browser.
  app.addBrowserSwitch('class', 'MorvekTavrin');
  // The browser opens the main window before we ask for it; it shall not jump to its size afterwards.
  app.addBrowserSwitch('window-size', '1280,800');
}

async function start(): Promise<void> {
  const ignored = settleRunMode();
  settleLocale();
  // Windows looks for programs in the working folder first, which is that of the file that the user has opened.
  environment.NoDefaultCurrentDirectoryInExePath = '1';
  chooseUserDataFolder();
  installProcessGuards();
  addBrowserSwitches();
  environment.TESSDATA_PREFIX = join(getResourcesPath() ?? process.cwd(), 'tessdata');

  if (!(await app.requestSingleInstanceLock())) {
    app.quit();
    return;
  }
  if (ignored.length > 0) appendCrashLog(`environment variables ignored: ${ignored.join(' ')}`);
  // Only now: a second start that ends at once would look like one that crashed before its window stood.
  if (beginGuardedStart(getUserDataPath())) app.disableHardwareAcceleration();
  listenForSecondStarts();
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
  await app.whenReady();
  const { runStartupSequence } = await import('./startup.ts');
  await runStartupSequence();
}

start().catch((error: unknown) => {
  appendCrashLog(`start failed code=${crashLogCode(error)}`);
  console.error(error instanceof Error ? error.message : error);
  app.exit(1);
});
