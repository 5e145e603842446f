/*
 * Builds the three objects through which page code reaches the back end and publishes them as
 * frozen, fixed globals. Each method in them is bound to one channel of the contract or hands its
 * call straight to the `BridgeClient`, so that client is the only thing the objects share.
 * Requests come back as promises, one-way messages return nothing, and subscriptions return the
 * function that ends them. Types are looked up in the contract by channel name and exist only at
 * compile time: payloads and answers pass through here without a run-time check. Publishing builds
 * the objects first, then freezes and defines them one by one, and an error on the way is sent to
 * the back end as a message.
 */
import { messageOf } from '#shared/errors.ts';
import { isObject } from '#shared/unknown-values.ts';
import type { BridgeErrorReport } from './contract/app.ts';
import type {
  EventChannel,
  EventPayload,
  MessageArgs,
  MessageChannel,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from './contract.ts';

/** The line to the back end that the bridge object stands on. */
export interface BridgeClient {
  /**
   * The channel is typed but the values are `unknown`: the functions built on this method cast the
   * answer to the type that the contract gives for the channel. An answer of another shape
   * therefore goes unnoticed here and only shows where the page uses it.
   */
  invoke(channel: RequestChannel, ...args: unknown[]): Promise<unknown>;
  /**
   * Nothing comes back, so a caller can't learn whether the message arrived. An error can only
   * surface as an exception thrown during the call itself, which is what `reportBridgeError`
   * guards against.
   */
  send(channel: MessageChannel, ...args: unknown[]): void;
  /**
   * The returned function is the only handle on a subscription. The bridge passes in a wrapper of
   * its own, so the page's listener is not the function that the client knows and could not be
   * used to unsubscribe.
   */
  on(channel: EventChannel, listener: (payload: unknown) => void): () => void;
  /**
   * A browser's `File` doesn't reveal its full path to the page, hence the detour through the
   * client. The answer may be `null`, and callers have to allow for that.
   */
  pathForFile(file: File): Promise<string | null>;
  /**
   * Synchronous, unlike the requests: an implementation must have the answer at hand when it is
   * asked and can't fetch it from the back end first.
   */
  windowFrame(): 'system' | 'page';
}

/**
 * First argument of the listeners that `subscribeWithRecord` serves. It carries nothing but the
 * channel name, which lets one listener serve several channels and still tell them apart.
 */
interface ChannelEventRecord {
  channel: EventChannel;
}

type Unsubscribe = () => void;

/** Any request of the contract may be named: one without a handler rejects the promise. */
export type GenericInvoke = <Channel extends RequestChannel>(
  channel: Channel,
  ...args: RequestArgs<Channel>
) => Promise<RequestAnswer<Channel>>;

/**
 * Derived from what `createPelno` returns, so a method added to or removed from the table there
 * changes this type without a second declaration to keep in step. Annotating that function with
 * `Pelno` would make the type refer to itself.
 */
export type Pelno = ReturnType<typeof createPelno>;
type HostBridge = ReturnType<typeof createHostBridge>;

/**
 * The keys are more than field names: `publishBridge` walks the entries and uses each key as the
 * name of a global. Renaming `hostBridge` here and in `createBridgeObjects` renames what the page
 * finds in its global scope.
 */
export interface BridgeObjects {
  pelno: Pelno;
  ipc: { invoke: GenericInvoke };
  hostBridge: HostBridge;
}

/**
 * Only builds: no request is sent and no event subscribed until a method is called. The result is
 * still changeable, since freezing is left to `publishBridge`; a caller that uses this function
 * directly gets ordinary objects.
 */
export function createBridgeObjects(client: BridgeClient): BridgeObjects {
  const invoke = genericInvoke(client);
  return { pelno: createPelno(client), ipc: { invoke }, hostBridge: createHostBridge(client) };
}

/**
 * Puts the three objects into the page's global scope, where the page can neither replace nor change them.
 * A failure is reported to the back end and leaves the page without a bridge.
 */
export function publishBridge(client: BridgeClient, scope: object = globalThis): void {
  // Building the objects lies inside the `try` as well, so an exception there is reported in the
  // same way as one from defining a property, and neither reaches the caller.
  try {
    for (const [name, value] of Object.entries(createBridgeObjects(client))) {
      // `writable` and `configurable` are left out and default to false, which is what keeps the
      // page from assigning, deleting or redefining the global. `enumerable` defaults to false too
      // and so has to be given. A second call for the same scope builds new objects, and defining
      // them over the fixed properties throws a TypeError that ends in the `catch` below.
      Object.defineProperty(scope, name, { value: freezeMembers(value), enumerable: true });
    }
  } catch (error) {
    // The console gets the original error before anything is sent, so a trace remains on the page
    // even when the report can't get through.
    console.error(error);
    reportBridgeError(client, 'bridge-publication-failed', error);
  }
}

/**
 * Takes `unknown` because JavaScript can throw any value, not just an `Error`. `type` is a label
 * that the caller chooses, such as 'bridge-publication-failed' above. A failure to send is
 * swallowed, so that reporting one error doesn't raise another in the caller's `catch` block.
 */
export function reportBridgeError(client: BridgeClient, type: string, error: unknown): void {
  const report: BridgeErrorReport = {
    type,
    message: messageOf(error, String(error)),
  };
  // The field stays absent when there is no stack, rather than being sent empty. A thrown string,
  // for example, gives a report with `type` and `message` only.
  if (error instanceof Error && error.stack) report.stack = error.stack;
  try {
    // A message rather than a request: there is no promise that could be rejected later, so the
    // `try` around this call covers what the call can throw.
    client.send('log:renderer-error', report);
  } catch {
    // Without a line to the back end there is nobody left to tell.
  }
}

/**
 * The helpers work in two steps. The outer call runs once, while the table is built, and fixes the
 * channel and with it the types; the inner function runs whenever the page calls the method.
 * `ask('excel:search')`, for instance, yields a function that sends its first argument on
 * 'excel:search' and drops any further ones. The return type is left to inference because `Pelno`
 * is taken from it.
 */
function createPelno(client: BridgeClient) {
  const invoke = genericInvoke(client);

  /** A request that hands its one argument on. */
  const ask =
    <Channel extends RequestChannel>(channel: Channel) =>
    (request: RequestArgs<Channel>[0]): Promise<RequestAnswer<Channel>> =>
      client.invoke(channel, request) as Promise<RequestAnswer<Channel>>;

  /** A request without payload: what a caller passes by accident, a click event say, stays on the page. */
  const askPlain =
    <Channel extends RequestChannel>(channel: Channel) =>
    (): Promise<RequestAnswer<Channel>> =>
      client.invoke(channel) as Promise<RequestAnswer<Channel>>;

  // The one-way counterpart of `ask`: exactly one value goes out, and the caller gets neither an
  // answer nor a promise to wait for.
  const tell =
    <Channel extends MessageChannel>(channel: Channel) =>
    (value: MessageArgs<Channel>[0]): void =>
      client.send(channel, value);

  // Each subscription hands the client a function of its own, so that one listener may be subscribed twice.
  const subscribe =
    <Channel extends EventChannel>(channel: Channel) =>
    (listener: (payload: EventPayload<Channel>) => void): Unsubscribe =>
      client.on(channel, (payload) => listener(payload as EventPayload<Channel>));

  // Puts the record before the payload, so these listeners take two arguments where those of
  // `subscribe` take one. An event on 'desensitization:progress' calls `listener({ channel:
  // 'desensitization:progress' }, payload)`. The record is made anew for each call, so a listener
  // that changes it affects no other. Swapping this helper for `subscribe` would hand the payload
  // to listeners in the place of the record.
  const subscribeWithRecord =
    <Channel extends EventChannel>(channel: Channel) =>
    (listener: (event: ChannelEventRecord, payload: EventPayload<Channel>) => void): Unsubscribe =>
      client.on(channel, (payload) => listener({ channel }, payload as EventPayload<Channel>));

  // The channel string decides where a call goes, and it doesn't always follow the property path:
  // `profiles.setDefault` uses 'preference:set-default-profile', and
  // `desensitization.visualCheckRetry` uses 'visual-check:retry'. The compiler checks that a
  // channel exists and is of the right kind, but not the choice of helper: `askPlain` also accepts
  // a channel whose request takes a payload, and would then send none. Check the contract's
  // parameters before choosing between `ask` and `askPlain`.
  return {
    getEnv: askPlain('app:get-env'),
    openExternal: tell('app:open-external'),
    readLegalDoc: ask('app:read-legal-doc'),
    excel: {
      cancelOperation: ask('excel:cancel-operation'),
      operationStatus: ask('excel:operation-status'),
      onOperationProgress: subscribe('excel:operation-progress'),
      recover: ask('excel:recover'),
      readCells: ask('excel:read-cells'),
      search: ask('excel:search'),
      audit: ask('excel:audit'),
      findReadable: ask('excel:find-readable'),
      import: ask('excel:import'),
      release: ask('excel:release'),
      detect: ask('excel:detect'),
      onRecognitionProgress: subscribe('excel:recognition-progress'),
      reportRecognitionTiming: ask('excel:recognition-ui-timing'),
      cancelDetection: ask('excel:cancel-detection'),
      formulaPlan: ask('excel:formula-plan'),
      export: ask('excel:export'),
      saveWorkspace: ask('excel:save-workspace'),
      openWorkspace: ask('excel:open-workspace'),
    },
    taskPower: {
      getState: askPlain('task-power:get-state'),
      onState: subscribe('task-power:state'),
    },
    clipboard: {
      writeText: ask('app:write-clipboard-text'),
    },
    appRuntime: {
      consumeOpenPath: askPlain('app:consume-open-path'),
      onOpenPath: subscribe('app:open-path'),
    },
    aiCollab: {
      openTask: ask('ai-collab:open-task'),
      restoreSavedTask: ask('ai-collab:restore-saved-task'),
      restartPreparation: ask('ai-collab:restart-preparation'),
      retryConfirmation: ask('ai-collab:retry-confirmation'),
      changeRestoreDirectory: ask('ai-collab:change-restore-directory'),
      repairTaskStorage: askPlain('ai-collab:repair-task-storage'),
      listPending: askPlain('ai-collab:list-pending'),
      listUnfinishedRestores: askPlain('ai-collab:list-unfinished-restores'),
      resumeLocalRestore: ask('ai-collab:resume-local-restore'),
      consumeOpenJob: askPlain('ai-collab:consume-open-job'),
      onOpenJob: subscribe('ai-collab:open-job'),
      onPasswordNeeded: subscribe('ai-collab:password-needed'),
      authorize: ask('ai-collab:authorize'),
      retryAuthorization: ask('ai-collab:retry-authorization'),
      cancel: ask('ai-collab:cancel'),
      attachSource: ask('ai-collab:attach-source'),
      attachSources: ask('ai-collab:attach-sources'),
      reportStatistics: ask('ai-collab:report-statistics'),
      finishBatchExport: ask('ai-collab:finish-batch-export'),
      recordDiagnostic: ask('ai-collab:diagnostic-event'),
      fail: ask('ai-collab:fail'),
      holdRecognition: ask('ai-collab:hold-recognition'),
      clearRecognitionHold: ask('ai-collab:clear-recognition-hold'),
      prepareExport: ask('ai-collab:prepare-export'),
      releaseExport: ask('ai-collab:release-export'),
      withdrawCopies: ask('ai-collab:withdraw-copies'),
      setReviewIntent: ask('ai-collab:set-review-intent'),
      restoreCompleted: ask('ai-collab:restore-completed'),
      restoreFailed: ask('ai-collab:restore-failed'),
      retryRestore: ask('ai-collab:retry-restore'),
      standaloneRestoreCompleted: ask('ai-collab:standalone-restore-completed'),
    },
    mcpConnectors: {
      retry: askPlain('mcp-connectors:retry'),
      getStatus: askPlain('mcp-connectors:get-status'),
      updateAutomation: ask('mcp-connectors:update-automation'),
      // The page passes a bare string while the channel takes an object, so this method and the
      // two after it wrap the value: `chooseFolder('x')` sends `{ kind: 'x' }`. Going through
      // `invoke` lets the compiler compare that object with the contract.
      chooseFolder: (kind: string) => invoke('mcp-connectors:choose-folder', { kind }),
      copySetup: (id: string) => invoke('mcp-connectors:copy-setup', { id }),
      open: (id: string) => invoke('mcp-connectors:open', { id }),
    },
    workspace: {
      listRecent: askPlain('workspace:list-recent'),
      listRecoveries: askPlain('workspace:list-recoveries'),
      listRecoveryPrompts: askPlain('workspace:list-recovery-prompts'),
      readReviewProfile: ask('workspace:read-review-profile'),
      selectReviewProfile: askPlain('workspace:select-review-profile'),
      openDialog: askPlain('workspace:open-dialog'),
      open: ask('workspace:open'),
      openRecovery: ask('workspace:open-recovery'),
      selectSavePath: ask('workspace:select-save-path'),
      save: ask('workspace:save'),
      getSaveResult: ask('workspace:save-result'),
      sendRecoveryParts: ask('workspace:send-recovery-parts'),
      saveRecovery: ask('workspace:save-recovery'),
      saveAs: ask('workspace:save-as'),
      discardRecovery: ask('workspace:discard-recovery'),
      forgetRecent: ask('workspace:forget-recent'),
      reveal: ask('workspace:reveal'),
      migrateV1ToV2: ask('workspace:migrate-v1-to-v2'),
      createTransfer: ask('workspace:create-transfer'),
      receiveTransfer: ask('workspace:receive-transfer'),
    },
    rulesets: {
      list: askPlain('ruleset:list'),
      get: ask('ruleset:get'),
      create: ask('ruleset:create'),
      update: ask('ruleset:update'),
      delete: ask('ruleset:delete'),
      setActive: ask('ruleset:set-active'),
      importExcel: ask('ruleset:import-excel'),
      exportExcel: ask('ruleset:export-excel'),
      downloadExcelTemplate: askPlain('ruleset:download-excel-template'),
      previewPromotion: ask('ruleset:preview-workspace-promotion'),
    },
    profiles: {
      list: askPlain('profile:list'),
      get: ask('profile:get'),
      create: ask('profile:create'),
      update: ask('profile:update'),
      duplicate: ask('profile:duplicate'),
      delete: ask('profile:delete'),
      setDefault: ask('preference:set-default-profile'),
      recordSuccessfulExport: ask('preference:record-successful-export'),
    },
    windowLifecycle: {
      onBeforeClose: subscribe('window:before-close'),
      resolveClose: ask('window:resolve-close'),
    },
    softwareUpdate: {
      getState: askPlain('software-update:get-state'),
      setPreferences: ask('software-update:set-preferences'),
      check: askPlain('software-update:check'),
      download: askPlain('software-update:download'),
      restartAndInstall: askPlain('software-update:restart-and-install'),
      acknowledgeWhatsNew: askPlain('software-update:acknowledge-whats-new'),
      onState: subscribe('software-update:state'),
    },
    net: {
      setOffline: ask('net:set-offline'),
      getStats: askPlain('net:get-stats'),
      resetStats: askPlain('net:reset-stats'),
    },
    desensitization: {
      selectFiles: ask('desensitization:select-files'),
      selectFolder: askPlain('desensitization:select-folder'),
      scanDroppedFolder: ask('desensitization:scan-dropped-folder'),
      createFolderOutput: ask('desensitization:create-folder-output'),
      validateFolderSource: ask('desensitization:validate-folder-source'),
      resolveFolderOutputPath: ask('desensitization:resolve-folder-output-path'),
      writeFolderManifest: ask('desensitization:write-folder-manifest'),
      selectOutputDir: askPlain('desensitization:select-output-dir'),
      selectSavePath: ask('desensitization:select-save-path'),
      registerSource: ask('desensitization:register-source'),
      unlockSource: ask('desensitization:unlock-source'),
      releaseSources: ask('desensitization:release-sources'),
      readSource: ask('desensitization:read-source'),
      changedFiles: ask('desensitization:changed-files'),
      getResourceDiagnostics: askPlain('desensitization:get-resource-diagnostics'),
      getMarkdownExportStats: askPlain('desensitization:get-markdown-export-stats'),
      readFile: ask('desensitization:read-file'),
      processFiles: ask('desensitization:process-files'),
      saveFile: ask('desensitization:save-file'),
      getMarkdownDraftResult: ask('desensitization:get-markdown-draft-result'),
      saveMarkdownDraft: ask('desensitization:save-markdown-draft'),
      saveReport: ask('desensitization:save-report'),
      openOutputDir: ask('desensitization:open-output-dir'),
      getDefaultOutputDir: askPlain('desensitization:get-default-output-dir'),
      processFileMain: ask('desensitization:process-file-main'),
      detectOnly: ask('desensitization:detect-only'),
      pauseSeals: ask('desensitization:pause-seals'),
      recognizeDocxImages: ask('desensitization:recognize-docx-images'),
      cancel: ask('desensitization:cancel'),
      updateRuntimeRules: ask('desensitization:update-runtime-rules'),
      cleanupPaths: ask('desensitization:cleanup-paths'),
      detectRouteOnly: ask('desensitization:detect-route-only'),
      findKnownNames: ask('desensitization:find-known-names'),
      findNamesInFileNames: ask('desensitization:find-names-in-file-names'),
      apply: ask('desensitization:apply'),
      getApplyResult: ask('desensitization:get-apply-result'),
      visualCheckMatrixGet: ask('visual-check:matrix:get'),
      visualCheckCancelType: ask('visual-check:cancel-type'),
      visualCheckRetry: ask('visual-check:retry'),
      generateReports: ask('desensitization:generate-reports'),
      onProgress: subscribeWithRecord('desensitization:progress'),
      onPageProcessed: subscribeWithRecord('desensitization:page-processed'),
    },
    feedback: {
      addBatch: ask('feedback:add-batch'),
    },
    docxSafeMode: {
      get: askPlain('app:get-docx-safe-mode'),
      reset: askPlain('app:reset-docx-safe-mode'),
      set: ask('app:set-docx-safe-mode'),
      exportCrashLog: askPlain('app:export-crash-log'),
    },
    imageAnnotation: {
      save: ask('image:save-annotations'),
      exportLabels: ask('image:export-labels'),
    },
    pseudonym: {
      restoreExcel: ask('pseudonym:restore-excel'),
      restoreExcelBatch: ask('pseudonym:restore-excel'),
      listMappings: askPlain('pseudonym:list-mappings'),
      findRestoreTables: ask('pseudonym:find-restore-tables'),
      selectRestoreDir: ask('pseudonym:select-restore-dir'),
      selectInputFiles: askPlain('pseudonym:select-input-files'),
      selectInputDocx: askPlain('pseudonym:select-input-docx'),
      selectInputDocxBatch: askPlain('pseudonym:select-input-docx-batch'),
      selectInputMarkdown: askPlain('pseudonym:select-input-markdown'),
      selectInputMarkdownBatch: askPlain('pseudonym:select-input-markdown-batch'),
      saveMapping: ask('pseudonym:save-mapping'),
      withdrawMapping: ask('pseudonym:withdraw-mapping'),
      inspectRestoreMapping: ask('pseudonym:inspect-restore-mapping'),
      restoreDocx: ask('pseudonym:restore-docx'),
      restoreDocxBatch: ask('pseudonym:restore-docx-batch'),
      restoreMarkdown: ask('pseudonym:restore-markdown'),
      restoreMarkdownBatch: ask('pseudonym:restore-markdown-batch'),
      onRestoreProgress: subscribeWithRecord('pseudonym:restore-progress'),
      openOutputFolder: ask('pseudonym:open-output-folder'),
    },
    auth: {
      setPassword: ask('auth:set-password'),
      hasPassword: askPlain('auth:has-password'),
      verifyPassword: ask('auth:verify-password'),
      restoreSessionToken: askPlain('auth:restore-session-token'),
      checkPassword: ask('auth:check-password'),
      migrateLegacyPassword: ask('auth:migrate-legacy-password'),
      changePassword: ask('auth:change-password'),
      lock: askPlain('auth:lock'),
      createRecoveryRequest: askPlain('auth:create-recovery-request'),
      saveRecoveryRequest: askPlain('auth:save-recovery-request'),
      importRecoveryFile: askPlain('auth:import-recovery-file'),
      cancelRecovery: askPlain('auth:cancel-recovery'),
      completeRecovery: ask('auth:complete-recovery'),
    },
    ocr: {
      healthCheck: askPlain('ocr:health-check'),
      collectDiagnostic: ask('ocr:collect-diagnostic'),
      daemonStatus: askPlain('ocr:daemon-status'),
      warmupDaemon: askPlain('ocr:daemon-warmup'),
      engineGet: askPlain('ocr:engine:get'),
      engineSet: ask('ocr:engine:set'),
      engineDetect: ask('ocr:engine:detect'),
      qualityGet: askPlain('ocr:quality:get'),
      qualitySet: ask('ocr:quality:set'),
      engineOverrideGet: askPlain('ocr:engine-override:get'),
      engineOverrideSet: ask('ocr:engine-override:set'),
      componentList: askPlain('ocr:component:list'),
      componentDownload: ask('ocr:component:download'),
      componentCancel: ask('ocr:component:cancel'),
      componentImportOffline: ask('ocr:component:import-offline'),
      componentUninstall: ask('ocr:component:uninstall'),
      componentRootGet: askPlain('ocr:component:root:get'),
      componentRootChoose: askPlain('ocr:component:root:choose'),
      componentRootReset: askPlain('ocr:component:root:reset'),
      onComponentProgress: subscribe('ocr:component:progress'),
    },
  };
}

/**
 * `ipc.invoke` here is a separate function from the one in `BridgeObjects.ipc`, but both forward
 * to the same client and behave alike. The client's own methods are called from inside arrow
 * functions, so they keep their `this`, and the page is handed the wrappers rather than the
 * client. The parameters of `savePdfToDesensitized` are taken from the contract and follow it when
 * it changes.
 */
function createHostBridge(client: BridgeClient) {
  const invoke = genericInvoke(client);
  return {
    savePdfToDesensitized: (
      ...args: RequestArgs<'host:save-pdf-to-desensitized'>
    ): Promise<RequestAnswer<'host:save-pdf-to-desensitized'>> =>
      invoke('host:save-pdf-to-desensitized', ...args),
    /** Where a file that the user dropped or chose lies on this machine. */
    pathForFile: (file: File): Promise<string | null> => client.pathForFile(file),
    /** Who draws the title bar and the window's buttons. */
    windowFrame: () => client.windowFrame(),
    ipc: { invoke },
  };
}

/**
 * The cast adds the contract's types to a plain forwarder. At run time any channel string from
 * untyped code is passed on, and it is up to the other end to turn it down. Spreading keeps the
 * number of arguments: `invoke('ruleset:list')` calls the client with the channel alone, not with
 * an extra `undefined`.
 */
function genericInvoke(client: BridgeClient): GenericInvoke {
  return ((channel: RequestChannel, ...args: unknown[]) => client.invoke(channel, ...args)) as GenericInvoke;
}

/**
 * Freezes in place and returns the same reference, so the caller can use the result directly.
 * Values that `isObject` turns down come back as they are. There is no guard against cycles: an
 * object that contained itself would recurse until the stack overflows, so the bridge objects have
 * to stay a tree.
 */
function freezeMembers<Value>(value: Value): Value {
  if (!isObject(value)) return value;
  // `Object.freeze` covers only the object's own properties. Without this walk `pelno` itself
  // would be fixed, but the page could still replace `pelno.excel.search`.
  for (const member of Object.values(value)) freezeMembers(member);
  return Object.freeze(value);
}
