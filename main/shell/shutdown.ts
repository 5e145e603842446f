// What has to end before the process may. The order matters: tasks are told to stop before the helpers that they
// use go away.
import { appendCrashLog } from '#main/base/crash-log.ts';
import { disposeAll } from '#main/base/disposables.ts';
import { removeOwnWorkFolders } from '#main/base/work-folders.ts';
import type { SourceRegistry } from '#main/service/sources/source-registry.ts';
import { app } from '#platform/app.ts';
import type { AppPage } from '#platform/types.ts';

export interface ShutdownServices {
  cancelBackgroundTasks(page: AppPage | undefined, reason: string): number;
  sources: SourceRegistry;
  /** End the helpers that tasks use, in this order. */
  stopHelpers: readonly (() => void)[];
  /** Closes the door to the outside assistants. The quit waits for it. */
  stopAssistants(): Promise<void>;
}

function beforeQuitCleanup(services: ShutdownServices): void {
  services.cancelBackgroundTasks(undefined, '应用正在退出，已取消后台处理');
  const parts = [...services.stopHelpers, () => appendCrashLog('APP BEFORE-QUIT (正常退出)')];
  for (const part of parts) {
    try {
      part();
    } catch {
      // A part that fails must not keep the application from quitting.
    }
  }
}

export function registerShutdown(services: ShutdownServices): void {
  // Whatever still writes there has been ended by then.
  process.once('exit', () => removeOwnWorkFolders());
  let isEnding = false;
  // A quit that was held begins anew, but everything has been stopped by then.
  app.on('before-quit', () => isEnding || beforeQuitCleanup(services));
  app.once('will-quit', (event) => {
    isEnding = true;
    disposeAll();
    services.sources.disposeSync();
    event.preventDefault();
    const quit = () => app.quit();
    services.stopAssistants().then(quit, quit);
  });
}
