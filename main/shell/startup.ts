// Builds the long-lived services of the back end in their order and opens the main window.

import { basename, join } from 'node:path';
import { type AiCollabEntry, registerAiCollab } from '#main/aicollab/control/register-ai-collab.ts';
import { asDataFolderError, DataFolderError } from '#main/base/data-folder.ts';
import { getDebugLogger } from '#main/base/debug-logger.ts';
import { getFeedbackPath, getUserDataPath } from '#main/base/paths.ts';
import { removeUnfinishedFiles } from '#main/base/unfinished-files.ts';
import { disposeNerService, getSharedNerService } from '#main/engine/ner/ner-service.ts';
import { CapabilityRegistry } from '#main/engine/user-rules/capability-registry.ts';
import { type FeedbackStore, getFeedbackStore } from '#main/engine/user-rules/feedback-store.ts';
import { RuleSetStore } from '#main/engine/user-rules/rule-set-store.ts';
import { MarkdownExportWorkerClient } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import { getOcrPerfSetup } from '#main/ocr/engines/resource-tiers.ts';
import { createOcrServices, type OcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { LegacyOfficeService } from '#main/office/legacy/legacy-office-service.ts';
import { disposeAllPdfRenderClients } from '#main/pdf/render/pdf-render-client.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { registerDesensitizationIpc } from '#main/service/channel-registry.ts';
import { registerRestoreChannels } from '#main/service/restore/restore-channels.ts';
import { registerReviewChannels } from '#main/service/review/review-channels.ts';
import { registerVisualCheckChannels } from '#main/service/review/visual-check-channels.ts';
import { createSourceOcrServices } from '#main/service/sources/source-ocr-pages.ts';
import { SourceRegistry } from '#main/service/sources/source-registry.ts';
import { registerExcelIpc } from '#main/service/tables/table-channels.ts';
import { cancelRequests, type RequestRegistry } from '#main/service/tasks/long-tasks.ts';
import { backgroundTaskCancellers, cancelBackgroundTasks } from '#main/service/tasks/task-cancellation.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import { app } from '#platform/app.ts';
import { showMessageBox } from '#platform/dialogs.ts';
import { allWindows } from '#platform/windows.ts';
import {
  registerAppChannels,
  registerClipboardChannel,
  registerDiagnosticChannels,
} from './channels/app-channels.ts';
import { registerImageAnnotationChannels } from './channels/image-annotation-channels.ts';
import { registerOcrChannels } from './channels/ocr-channels.ts';
import { registerOpenPathChannel } from './channels/open-path.ts';
import { registerTaskPower } from './channels/power-channels.ts';
import { runStartupAssetSelfCheck } from './health/asset-check.ts';
import { type EnvironmentServices, reportEnvironment } from './health/environment-report.ts';
import { runHousekeeping } from './health/housekeeping.ts';
import { startLastCleaning } from './health/last-cleaning.ts';
import { sweepPackagedProcesses } from './health/process-sweep.ts';
import { startPasswords } from './passwords.ts';
import { registerProfileChannels } from './profiles/profile-channels.ts';
import { ProfileStore } from './profiles/profile-store.ts';
import { startReviewFiles } from './review-files.ts';
import { registerRuleSetIpc } from './rule-sets/rule-set-channels.ts';
import { registerShutdown } from './shutdown.ts';
import { logFailedStep, optionalStep, StartupError, step } from './startup-sequence.ts';
import { registerSoftwareUpdateIpc, UpdateRestart } from './updater/software-update-channels.ts';
import { SoftwareUpdater } from './updater/software-updater.ts';
import { registerCloseChannel } from './window/close-confirmation.ts';
import { createMainWindow, type MainWindowServices } from './window/main-window.ts';
import { installRequestGuard, registerNetworkChannels } from './window/request-guard.ts';
import { registerWindowChannels } from './window/window-channels.ts';

/** The components that the environment report tries out would take the processor from the page that is drawn. */
const PAGE_FIRST_MS = 500;

/**
 * Does nothing off Windows or where app has no resourcesPath. It runs as the last of the stop
 * helpers, and updateQuit is worked out at that moment.
 */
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

/**
 * A failed load is logged and swallowed here, so the step "rule sets" still succeeds and the
 * channels are registered either way. The returned store may therefore have nothing loaded.
 */
async function openRuleSets(feedback: FeedbackStore): Promise<RuleSetStore> {
  const store = new RuleSetStore(join(getUserDataPath(), 'rulesets'), feedback);
  // The page asks again, and tells the user what can't be read.
  await store.initialize().catch((error: unknown) => getDebugLogger().error('黑白名单未载入', error));
  // Registered after the load was tried, so that a page can't ask a store whose first load is
  // still running.
  registerRuleSetIpc(store);
  return store;
}

/**
 * Unlike openRuleSets, this lets a failed load through: step() wraps it in a StartupError, which
 * ends the start before the channels of the profiles exist.
 */
async function openProfiles(): Promise<ProfileStore> {
  const store = new ProfileStore(join(getUserDataPath(), 'profiles'));
  await store.initialize();
  registerProfileChannels(store);
  return store;
}

/**
 * Runs inside an optionalStep, so a throw is logged and the start goes on. The updater itself was
 * built earlier, and the request guard and the stop helpers go on asking it.
 */
function startUpdater(updater: SoftwareUpdater, updates: UpdateRestart): void {
  registerSoftwareUpdateIpc(updater, updates);
  // At the very end: the installer replaces the files that everything before it still needs.
  app.once('will-quit', () => process.once('exit', () => updater.installAtQuit()));
  // The channels and the quit hook above are in place by now, so a failure in here doesn't take
  // them away. What runs in that exit hook has to be synchronous, as Node.js does no further
  // asynchronous work after 'exit'.
  updater.initialize();
}

function registerFirstChannels(services: MainWindowServices): void {
  registerNetworkChannels();
  registerWindowChannels();
  // Gets the object itself and not a copy. startServices fills in the real members later, on the
  // same object.
  registerCloseChannel(services);
  registerAppChannels();
}

/**
 * Waits for the first load, so that a page that fails to load fails the step "main window".
 * Windows opened later through 'activate' are not waited for.
 */
async function openMainWindow(services: MainWindowServices): Promise<void> {
  const firstLoad = createMainWindow(services);
  app.on('activate', (hasWindows) => {
    // Both the event and the list of windows must say that there is none, otherwise a second main
    // window could open beside the first.
    if (!hasWindows && allWindows().length === 0) void createMainWindow(services);
  });
  await firstLoad;
}

/** Each service is built before those that need it, and handed to them. */
async function startServices(ocr: OcrServices): Promise<void> {
  // Built here but initialized much later, in the step "software updates". The window services,
  // the request guard and the stop helpers need the two objects before that.
  const updater = new SoftwareUpdater();
  const updates = new UpdateRestart(updater);
  const sources = new SourceRegistry();
  const legacyOffice = new LegacyOfficeService();
  const requests: RequestRegistry = new Map();
  // The same map goes to the document channels below. This canceller therefore finds the requests
  // that are entered there after it was added.
  backgroundTaskCancellers.add((page, reason) => cancelRequests(requests, page, reason));
  // Stays undefined until the step "outside assistants" has run, and also when that step fails.
  // The closures that use it read the variable when they are called, hence the optional calls.
  let assistants: AiCollabEntry | undefined;
  // The step for review files brings the session to mark and the writes to wait for.
  const windowServices: MainWindowServices = {
    cancelBackgroundTasks,
    updates,
    markSessionClean: null,
    runningWorkspaceWrites: () => 0,
    bindToAssistants: (window) => assistants?.bindWindow(window),
  };

  // The close channel receives windowServices while it still holds the placeholders for the
  // session and the writes.
  await step('window channels', () => registerFirstChannels(windowServices));
  await step('clipboard', registerClipboardChannel);
  void optionalStep('packaged assets', runStartupAssetSelfCheck);
  // A required step like the others: if the logger can't be obtained, the start ends here.
  await step('debug log', () =>
    getDebugLogger().log('应用启动', { isPackaged: app.isPackaged, platform: process.platform }),
  );
  // The updater is asked again for each address, because its answer changes while it checks or
  // downloads. The guard has to be in place before the main window loads a page.
  await step('request guard', () => installRequestGuard((address) => updater.allowsNetworkRequest(address)));
  const feedback = await step('learned corrections', () =>
    getFeedbackStore({ storage_path: getFeedbackPath() }),
  );
  // Several later steps take their part of this: the document channels use the tables, the review
  // files the keys, and the assistants the keys, the sessions and the tables.
  const passwords = await step('passwords', startPasswords);
  await step('task power', registerTaskPower);
  const visual = await step('visual detectors', createVisualServices);
  // These are functions, so that state is read when they are called. The last one is the reason:
  // whether an installer is about to run is known at the quit and not now. It is true if a restart
  // for an update is under way or the updater means to install at the quit.
  const stopHelpers = [
    () => void ocr.stop(),
    disposeNerService,
    disposeAllPdfRenderClients,
    () => legacyOffice.cancelAll(),
    () => sweepInstallation(updates.isInstalling() || updater.installsAtQuit()),
  ];
  // Also registered before there are assistants; without them it resolves at once.
  const stopAssistants = async () => assistants?.stop();
  // Comes before the steps that may still fail, so that it is in place when reportFailedStart
  // quits the application.
  await step('shut-down', () =>
    registerShutdown({ cancelBackgroundTasks, sources, stopHelpers, stopAssistants }),
  );

  const ruleSets = await step('rule sets', () => openRuleSets(feedback));
  const profiles = await step('profiles', openProfiles);
  // Detection works without packs, and says so when one is missing that should be in force.
  const capabilities = new CapabilityRegistry(join(getUserDataPath(), 'capability'));
  // Faults arrive in two ways: those that initialize() returns are logged one by one, and a throw
  // is logged by optionalStep. In both cases the registry is still handed to the document
  // channels.
  await optionalStep('capabilities', async () => {
    for (const fault of await capabilities.initialize()) logFailedStep('capabilities', fault);
  });
  await optionalStep('software updates', () => startUpdater(updater, updates));

  // One instance for both the document channels and the review channels.
  const sourceOcr = createSourceOcrServices(ocr.engine);
  // Its result is needed by the review channels, the review files and the spreadsheets, which must
  // therefore come later.
  const documents = await step('document channels', () =>
    registerDesensitizationIpc(
      {
        registry: sources,
        requests,
        ruleSets,
        capabilities,
        legacyOffice,
        markdownExport: new MarkdownExportWorkerClient(),
        engines: new EngineFactory({ ocr, visual }),
        ocr: sourceOcr,
      },
      passwords.tables,
    ),
  );
  await step('visual checks', () => registerVisualCheckChannels(visual));
  await step('review channels', () => registerReviewChannels(documents, sourceOcr, ocr.runner));
  await step('restore', () => registerRestoreChannels(passwords, legacyOffice));
  // reviewFiles goes to the spreadsheets; what remains belongs to the window services.
  const { reviewFiles, ...forWindow } = await step('review files', () =>
    startReviewFiles(passwords.keys, documents),
  );
  // Changes the existing object in place. A new object would leave the close channel, which got
  // this one in the first step, with the placeholders.
  Object.assign(windowServices, forWindow);
  await step('spreadsheets', () => registerExcelIpc(documents, passwords, reviewFiles));
  await step('image annotations', () => registerImageAnnotationChannels(sources));
  // Awaited, unlike the other optional steps that nobody needs a result from. A failure leaves
  // assistants undefined, and the window then opens without them.
  assistants = await optionalStep('outside assistants', () =>
    registerAiCollab({
      keys: passwords.keys,
      sessions: passwords.sessions,
      readApprovedTokens: (path) => passwords.tables.readApprovedTokensByPathForProtectedOperation(path),
      readOriginals: (path) => passwords.tables.readOriginalsByPathForProtectedOperation(path),
      // By path, so that the page's review goes on with this copy and releases it.
      captureSourceSnapshot: (path) => sources.register({ filePath: path }),
      // Reads both stores at each call, so that profiles and rule sets changed after the start are
      // included.
      getConfigurationCatalog: async () => ({
        profiles: (await profiles.list()).items,
        ruleSets: (await ruleSets.list()).items,
      }),
      // Asked at each call as well: the daemon is started further down, after the window.
      ocrStatus: () => ocr.runner.getDaemonStatus(),
    }),
  );
  void optionalStep('housekeeping', () => runHousekeeping(legacyOffice));
  // Apart from the others, since it may have to wait for a network drive.
  void optionalStep('unfinished files', () => removeUnfinishedFiles());
  await step('diagnostics', registerDiagnosticChannels);
  await step('open path', registerOpenPathChannel);
  await step('text recognition settings', () => registerOcrChannels(ocr));
  // Follows the registration of the channels, so that the page finds its handlers from the first
  // call on. It resolves when the page has loaded, which holds back the two steps below.
  await step('main window', () => openMainWindow(windowServices));
  void optionalStep('last cleaning', startLastCleaning);
  // Last, since loading its models would take the processor from the window that opens.
  void optionalStep('text recognition daemon', () => ocr.runner.startDaemon());
  setTimeout(() => void assistants?.publish(), PAGE_FIRST_MS);
}

/**
 * A failed step doesn't reject this promise; it ends in a message to the user. The environment
 * report is made in both cases, delayed after a good start and at once after a failed one.
 */
export async function runStartupSequence(): Promise<void> {
  const environment: EnvironmentServices = { getSharedNerService };
  const start = async () => {
    const ocr = await step('text recognition', () =>
      createOcrServices({ userDataPath: getUserDataPath(), setup: resolveOcrSetup(app.isPackaged) }),
    );
    // Set before the other services start, so that the report after a later failure can still
    // include text recognition. If this first step itself fails, the field stays unset.
    environment.ocrReport = {
      scriptPath: ocr.runner.getRuntimeInfo().scriptPath,
      getOcrPerfSetup,
      getStatus: () => ocr.resources.getStatus(),
    };
    await startServices(ocr);
  };
  // Turns the rejection into a value. A good start gives undefined, and step() wraps whatever is
  // thrown in a StartupError, so even a thrown null counts as a failure.
  const failure = await start().catch((error: unknown) => error);
  const report = () => void reportEnvironment(environment);
  if (!failure) {
    setTimeout(report, PAGE_FIRST_MS);
    return;
  }
  // Goes first, because the message box waits for the user and the application may quit after it.
  report();
  await reportFailedStart(failure);
}

/**
 * Takes the wrapper off, so that the log carries the code of the real cause. A failure in
 * startReviewFiles is logged with step=review-files; an error from outside a step gets
 * step=unknown.
 */
async function reportFailedStart(error: unknown): Promise<void> {
  const { step: name, cause } = error instanceof StartupError ? error : { step: 'unknown', cause: error };
  logFailedStep(name, cause);
  // Looked up before the message is shown. It decides on the text and on whether the application
  // may stay.
  const hasWindow = allWindows().some((window) => window.isVisible);
  // A fault of the data folder brings its own message for the user; other causes get the general
  // advice.
  const dataFault = asDataFolderError(cause);
  await showMessageBox({
    type: 'error',
    title: 'Tavrin - 启动失败',
    message: hasWindow ? '页面未能完整加载。' : '程序未能完成启动。',
    detail:
      dataFault instanceof DataFolderError
        ? dataFault.message
        : '请重启软件；如仍出现此提示，请重新安装，或联系支持人员并说明发生时间。',
    buttons: ['确定'],
  }).catch(() => undefined);
  // Reached even if the message box fails, since its rejection is swallowed above. Without a
  // visible window the process would otherwise run on unseen.
  if (!hasWindow) app.quit();
}
