/*
 * Builds the workspace services on the workspace folder, opens the recovery session and registers
 * the workspace channels. The caller gets a few functions from these parts, not the services
 * themselves: opening and saving for review files, and what the window asks for when it closes.
 */
import { getWorkspacePath } from '#main/base/paths.ts';
import type { SourceServices } from '#main/service/sources/source-channels.ts';
import type { ReviewFiles } from '#main/service/tables/table-review-files.ts';
import { registerWorkspaceIpc } from '#main/service/workspace/workspace-channels.ts';
import { createWorkspaces } from '#main/service/workspace/workspaces.ts';
import type { KeyHierarchy } from '#main/storage/keys/key-hierarchy.ts';
import { app } from '#platform/app.ts';
import type { MainWindowServices } from './window/main-window.ts';

/** Begins the session of the recovery store, and answers what the window needs for a close or a reload. */
export async function startReviewFiles(
  keys: KeyHierarchy,
  sources: SourceServices,
): Promise<
  Pick<MainWindowServices, 'markSessionClean' | 'runningWorkspaceWrites'> & { reviewFiles: ReviewFiles }
> {
  const { service, recovery, transfer } = createWorkspaces({
    folder: getWorkspacePath(),
    keys,
    sources,
    appVersion: app.version,
  });
  // Awaited before the channels are registered, so no request from a page arrives ahead of the
  // session.
  await recovery.beginSession();
  const { runningWorkspaceWrites, save } = registerWorkspaceIpc(service, recovery, transfer);
  return {
    reviewFiles: { open: (filePath) => service.open(filePath), save },
    runningWorkspaceWrites,
    // Called through recovery, so the method keeps its this.
    markSessionClean: () => recovery.markSessionClean(),
  };
}
