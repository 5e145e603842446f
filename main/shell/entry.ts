// The back end's process starts here. What must hold before any window exists is set up first; the services follow
// once the desktop layer is ready.
import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { app } from '../../platform/app.ts';
import { allWindows } from '../../platform/windows.ts';
import { registerAppChannels } from './app-channels.ts';
import { appendCrashLog, crashLogCode } from './base/crash-log.ts';
import { getResourcesPath, getUserDataPath, setUserDataPath } from './base/paths.ts';
import { registerCloseChannel } from './close-confirmation.ts';
import { beginGuardedStart } from './gpu-guard.ts';
import { createMainWindow } from './main-window.ts';
import { listenForSecondStarts } from './open-path.ts';
import { installProcessGuards } from './process-guards.ts';
import { registerNetworkChannels } from './request-guard.ts';
import { createAppServices, runStartupSequence } from './startup.ts';
import { registerWindowChannels } from './window-channels.ts';

function chooseUserDataFolder(): void {
  const override = app.isPackaged ? '' : process.env.MORVEK_DEV_USER_DATA_PATH?.trim();
  if (override) {
    const folder = resolve(override);
    mkdirSync(folder, { recursive: true });
    app.setUserDataPath(folder);
  }
  setUserDataPath(app.getPath('userData'));
}

function addBrowserSwitches(): void {
  app.addBrowserSwitch('force-color-profile', 'srgb');
  app.addBrowserSwitch('disable-background-networking');
  app.addBrowserSwitch('disable-component-update');
  app.addBrowserSwitch('disable-features', 'NetworkServiceSandbox,OverscrollHistoryNavigation');
}

async function start(): Promise<void> {
  chooseUserDataFolder();
  installProcessGuards();
  addBrowserSwitches();
  process.env.TESSDATA_PREFIX = join(getResourcesPath() ?? process.cwd(), 'tessdata');

  const services = createAppServices();
  registerNetworkChannels();
  registerWindowChannels();
  registerCloseChannel(services);
  registerAppChannels();

  if (!(await app.requestSingleInstanceLock())) {
    app.quit();
    return;
  }
  // Only now: a second start that ends at once would look like one that crashed before its window stood.
  if (beginGuardedStart(getUserDataPath())) app.disableHardwareAcceleration();
  listenForSecondStarts();
  app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') app.quit();
  });
  await app.whenReady();
  await runStartupSequence(services);
  app.on('activate', (hasWindows) => {
    if (!hasWindows && allWindows().length === 0) void createMainWindow(services);
  });
}

start().catch((error: unknown) => {
  appendCrashLog(`start failed code=${crashLogCode(error)}`);
  console.error(error instanceof Error ? error.message : error);
  app.exit(1);
});
