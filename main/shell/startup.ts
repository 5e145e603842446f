// Builds the long-lived services of the back end in their order and opens the main window.
import { basename, join } from 'node:path';
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { getDebugLogger } from '#main/base/debug-logger.ts';
import { getFeedbackPath, getUserDataPath } from '#main/base/paths.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { disposeNerService, getSharedNerService } from '#main/engine/ner/ner-service.ts';
import { CapabilityRegistry, setCapabilityRegistry } from '#main/engine/user-rules/capability-registry.ts';
import { getFeedbackStore } from '#main/engine/user-rules/feedback-store.ts';
import { RuleSetStore, setRuleSetStore } from '#main/engine/user-rules/rule-set-store.ts';
import { registerDesensitizationIpc } from '#main/service/channel-registry.ts';
import { cancelBackgroundTasks } from '#main/service/tasks/task-cancellation.ts';
import { app } from '#platform/app.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import { allWindows } from '#platform/windows.ts';
import {
  registerAppChannels,
  registerClipboardChannel,
  registerDiagnosticChannels,
} from './channels/app-channels.ts';
import { registerImageAnnotationChannels } from './channels/image-annotation-channels.ts';
import { type OcrServices, registerOcrChannels } from './channels/ocr-channels.ts';
import { registerOpenPathChannel } from './channels/open-path.ts';
import { registerTaskPower } from './channels/power-channels.ts';
import { plugInDocumentServices } from './document-services.ts';
import { runStartupAssetSelfCheck } from './health/asset-check.ts';
import { type OcrReport, reportEnvironment } from './health/environment-report.ts';
import { type HousekeepingServices, runHousekeeping } from './health/housekeeping.ts';
import { sweepPackagedProcesses } from './health/process-sweep.ts';
import { registerProfileChannels } from './profiles/profile-channels.ts';
import { ProfileStore } from './profiles/profile-store.ts';
import { registerRuleSetIpc } from './rule-sets/rule-set-channels.ts';
import { registerShutdown, type ShutdownServices } from './shutdown.ts';
import { runSteps, StartupError, type StartupStep } from './startup-sequence.ts';
import { registerSoftwareUpdateIpc, UpdateRestart } from './updater/software-update-channels.ts';
import { SoftwareUpdater } from './updater/software-updater.ts';
import { registerCloseChannel } from './window/close-confirmation.ts';
import { createMainWindow, type MainWindowServices } from './window/main-window.ts';
import { installRequestGuard, registerNetworkChannels } from './window/request-guard.ts';
import { registerWindowChannels } from './window/window-channels.ts';

/** The components that the environment report tries out would take the processor from the page that is drawn. */
const PAGE_FIRST_MS = 500;

/** What the steps hand to one another, to the main window and to the end of the application. */
export interface AppServices extends MainWindowServices, ShutdownServices, HousekeepingServices {
  ocrReport?: OcrReport;
  ocr: OcrServices;
  updater: SoftwareUpdater;
  updates: UpdateRestart;
}

export function createAppServices(): AppServices {
  const updater = new SoftwareUpdater();
  const updates = new UpdateRestart(updater);
  return {
    ocr: { defaultComponentRoot: '' },
    updater,
    updates,
    sweepPackagedProcesses: () => sweepInstallation(updates.isInstalling() || updater.installsAtQuit()),
    disposeNerClient: disposeNerService,
    recordStartupSweep: (staleDirsRemoved) => taskMetrics.recordT47StartupScan({ staleDirsRemoved }),
    cancelBackgroundTasks,
  };
}

function sweepInstallation(updateQuit: boolean): void {
  const { resourcesPath } = app;
  if (!resourcesPath || process.platform !== 'win32') return;
  sweepPackagedProcesses({
    // Not the folder of Node.js itself: the user's other programs run from there, too.
    installDir: resourcesPath,
    mainExeName: basename(process.execPath),
    adapterEntryPath: join(resourcesPath, 'morvek-mcp'),
    updateQuit,
  });
}

async function openRuleSets(): Promise<void> {
  const store = new RuleSetStore(join(getUserDataPath(), 'rulesets'), getFeedbackStore());
  await store.initialize();
  setRuleSetStore(store);
  registerRuleSetIpc(store);
}

async function openProfiles(): Promise<void> {
  const store = new ProfileStore(join(getUserDataPath(), 'profiles'));
  await store.initialize();
  registerProfileChannels(store);
}

/** Detection works without packs, so a registry that can't be read is left out. */
async function openCapabilities(): Promise<void> {
  const registry = new CapabilityRegistry(join(getUserDataPath(), 'capability'));
  await registry.initialize();
  setCapabilityRegistry(registry);
}

function startUpdater({ updater, updates }: AppServices): void {
  registerSoftwareUpdateIpc(updater, updates);
  // At the very end: the installer replaces the files that everything before it still needs.
  app.once('will-quit', () => process.once('exit', () => updater.installAtQuit()));
  updater.initialize();
}

function registerFirstChannels(services: AppServices): void {
  registerNetworkChannels();
  registerWindowChannels();
  registerCloseChannel(services);
  registerAppChannels();
}

async function openMainWindow(services: AppServices): Promise<void> {
  const firstLoad = createMainWindow(services);
  app.on('activate', (hasWindows) => {
    if (!hasWindows && allWindows().length === 0) void createMainWindow(services);
  });
  await firstLoad;
}

const STEPS: readonly StartupStep<AppServices>[] = [
  { name: 'window channels', run: registerFirstChannels },
  { name: 'clipboard', run: registerClipboardChannel },
  { name: 'packaged assets', mode: 'background', run: runStartupAssetSelfCheck },
  {
    name: 'debug log',
    run: () => {
      const { isPackaged } = app;
      getDebugLogger().log('应用启动', { isPackaged, platform: process.platform });
    },
  },
  {
    name: 'request guard',
    run: ({ updater }) => installRequestGuard((address) => updater.allowsNetworkRequest(address)),
  },
  { name: 'document services', run: plugInDocumentServices },
  { name: 'learned corrections', run: () => getFeedbackStore({ storage_path: getFeedbackPath() }) },
  { name: 'task power', run: registerTaskPower },
  { name: 'shut-down', run: registerShutdown },
  { name: 'rule sets', run: openRuleSets },
  { name: 'profiles', run: openProfiles },
  { name: 'capabilities', mode: 'optional', run: openCapabilities },
  { name: 'software updates', mode: 'optional', run: startUpdater },
  { name: 'document channels', run: () => registerDesensitizationIpc() },
  { name: 'image annotations', run: registerImageAnnotationChannels },
  { name: 'housekeeping', mode: 'background', run: runHousekeeping },
  { name: 'diagnostics', run: registerDiagnosticChannels },
  { name: 'open path', run: registerOpenPathChannel },
  { name: 'text recognition settings', run: ({ ocr }) => registerOcrChannels(ocr) },
  { name: 'main window', run: openMainWindow },
];

export async function runStartupSequence(services: AppServices): Promise<void> {
  const failure = await runSteps(STEPS, services).catch((error: unknown) => error);
  const report = () => void reportEnvironment({ ocrReport: services.ocrReport, getSharedNerService });
  if (!failure) {
    setTimeout(report, PAGE_FIRST_MS);
    return;
  }
  report();
  await reportFailedStart(failure);
}

async function reportFailedStart(error: unknown): Promise<void> {
  const { step, cause } = error instanceof StartupError ? error : { step: 'unknown', cause: error };
  appendCrashLog(`startup step failed step=${step.replace(/ /g, '-')} code=${crashLogCode(cause)}`);
  const hasWindow = allWindows().some((window) => window.isVisible);
  await showMessageBox({
    type: 'error',
    title: 'Tavrin - 启动失败',
    message: hasWindow ? '页面未能完整加载。' : '程序未能完成启动。',
    detail: '请重启软件；如仍出现此提示，请重新安装，或联系支持人员并说明发生时间。',
    buttons: ['确定'],
  }).catch(() => undefined);
  if (!hasWindow) app.quit();
}
