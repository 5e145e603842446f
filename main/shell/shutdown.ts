// What has to end before the process may. The order matters: tasks are told to stop before the helpers that they
// use go away.
import { rmSync } from 'node:fs';
import { appendCrashLog } from '#main/base/crash-log.ts';
import { disposeAll } from '#main/base/disposables.ts';
import { disposeSourceRegistry } from '#main/service/sources/source-registry.ts';
import { app } from '#platform/app.ts';
import type { AppPage } from '#platform/types.ts';

export interface ShutdownServices {
  cancelBackgroundTasks(page: AppPage | undefined, reason: string): number;
  stopOcrDaemon?(): void;
  disposeNerClient?(): void;
  /** Work files that the image pipeline failed to delete. */
  undeletedTempFiles?: Set<string>;
  /** Installed copies only: ends processes that the application left behind. */
  sweepPackagedProcesses?(): void;
}

function deleteLeftTempFiles(files: Set<string> | undefined): void {
  for (const file of files ?? []) {
    try {
      rmSync(file, { force: true });
      files?.delete(file);
    } catch {
      // Still held; the next start sweeps it.
    }
  }
}

export function beforeQuitCleanup(services: ShutdownServices): void {
  services.cancelBackgroundTasks(undefined, '应用正在退出，已取消后台处理');
  const parts = [
    () => services.stopOcrDaemon?.(),
    () => services.disposeNerClient?.(),
    () => deleteLeftTempFiles(services.undeletedTempFiles),
    () => services.sweepPackagedProcesses?.(),
    () => appendCrashLog('APP BEFORE-QUIT (正常退出)'),
  ];
  for (const part of parts) {
    try {
      part();
    } catch {
      // A part that fails must not keep the application from quitting.
    }
  }
}

export function registerShutdown(services: ShutdownServices): void {
  app.on('before-quit', () => beforeQuitCleanup(services));
  app.once('will-quit', () => {
    disposeAll();
    disposeSourceRegistry();
  });
}
