// The door to the outside assistants as the rest of the application sees it.
import { appendCrashLog, crashLogCode } from '#main/base/crash-log.ts';
import { getAppRoot, getUserDataPath } from '#main/base/paths.ts';
import type { AuthSessions } from '#main/service/auth/auth-sessions.ts';
import { app } from '#platform/app.ts';
import type { DesktopWindow } from '#platform/types.ts';
import { McpConnectorRegistry } from '../connectors/connector-registry.ts';
import type { AiCollabService } from '../service/ai-collab-service.ts';
import { checkComponents } from './component-check.ts';
import { registerConnectorChannels } from './connector-channels.ts';
import type { AiCollabSources, GatewayRuntime } from './gateway-runtime.ts';
import { registerJobChannels } from './job-channels.ts';
import { MainWindows } from './main-windows.ts';
import { AiCollabServiceController } from './service-controller.ts';

export interface AiCollabEntry {
  /** Lets this window's page deal with the jobs. */
  bindWindow(window: DesktopWindow): void;
  /** For when the main window stands: until then nothing of the service is even loaded. */
  publish(): Promise<void>;
  stop(): Promise<void>;
}

/**
 * Controller and registry refer to each other, so each reaches the other only inside a callback.
 * The callbacks run later, when both constants exist.
 */
export function registerAiCollab(sources: AiCollabSources & { sessions: AuthSessions }): AiCollabEntry {
  const userDataPath = getUserDataPath();
  const resourcesPath = app.resourcesPath ?? getAppRoot();
  const isInstalled = app.isPackaged;
  const appVersion = app.version;
  const windows = new MainWindows(sources.sessions);
  let onJobsOpened: (service: AiCollabService) => void = () => {};
  // The executor runs at once, so `onJobsOpened` is already the real resolver when a gateway gets
  // it. A promise settles once: if a gateway created on a later retry calls it again, the job
  // channels keep the service they got first.
  const jobsOpened = new Promise<AiCollabService>((resolve) => {
    onJobsOpened = resolve;
  });
  const controller = new AiCollabServiceController({
    check: () => checkComponents({ isInstalled, resourcesPath, appVersion }),
    // Runs only after `publish` has called `start` and the check has passed. By then `registry`,
    // declared further down, is initialised; calling this during registration would throw.
    create: async (onFailure): Promise<GatewayRuntime> => {
      const { createGatewayRuntime } = await import('./gateway-runtime.ts');
      // Bound because the gateway calls them as bare functions, without `windows` in front.
      const onJobChanged = windows.announce.bind(windows);
      const askPassword = windows.askPassword.bind(windows);
      return createGatewayRuntime(
        {
          ...sources,
          userDataPath,
          appVersion,
          isInstalled,
          registry,
          onJobChanged,
          askPassword,
          onJobsOpened,
        },
        onFailure,
      );
    },
    report: (error) => appendCrashLog(`outside assistants not served code=${crashLogCode(error)}`),
  });
  const registry: McpConnectorRegistry = new McpConnectorRegistry({
    userDataPath,
    // Asked for at each call, not fixed at registration.
    documentsPath: () => app.getPath('documents'),
    appPath: process.execPath,
    resourcesPath,
    isInstalled,
    serviceState: () => controller.getSnapshot(),
  });
  registerConnectorChannels({ windows, controller, registry });
  registerJobChannels(windows, controller, jobsOpened);
  return {
    bindWindow: (window) => windows.bind(window),
    // Resolves also when the check refuses or the gateway can't be created; the outcome is in the
    // controller's snapshot.
    publish: () => controller.start(),
    // Final: a `publish` after it resolves without starting anything.
    stop: () => controller.stop(),
  };
}
