// The machinery of AI jobs over a real index in a folder that ends with the test.
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { AiJobIndexStore } from '#main/aicollab/jobs/job-index-store.ts';
import { JobDesk, type JobServiceDependencies } from '#main/aicollab/service/job-desk.ts';
import { OutputReceipts } from '#main/service/export/output/output-receipts.ts';
import { ProtectedObjectStore } from '#main/storage/protected-object-store.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiAuthorizationFlags, AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { createTestKeys } from './keys.ts';

/**
 * The assistant in whose name the helpers start jobs, ask for slots and submit results.
 */
export const CALLER: AiCollabCaller = {
  adapterId: 'workbuddy',
  displayName: 'WorkBuddy',
  sessionId: '1'.repeat(32),
};

/**
 * Every permission is on, so a test about a refusal switches off only the flag that it is about.
 */
export const GRANTED: AiAuthorizationFlags = {
  allowRedactionPath: true,
  allowRestorePath: true,
  allowSanitizedDelivery: true,
  autoEnterReview: true,
  createExchangeFolder: true,
  autoRestoreAfterValidation: true,
};

/**
 * Builds a desk on a real store with fresh keys, so jobs are written to disk as in the app. The
 * given dependencies are spread last and replace the defaults one by one.
 */
export async function createTestDesk(dependencies: Partial<JobServiceDependencies> = {}) {
  const { keys, folder } = await createTestKeys();
  const root = join(folder, 'ai-collab');
  const announced: AiCollabJobView[] = [];
  const receipts = new OutputReceipts();
  const desk = new JobDesk({
    store: new AiJobIndexStore(join(root, 'jobs-v1.zid'), new ProtectedObjectStore(keys)),
    root,
    // Keeps each view in the order in which it was announced, for tests that follow the course of
    // a job.
    onJobChanged: (view) => announced.push(view),
    dependencies: {
      readApprovedTokens: async () => [],
      readOriginals: async () => ({}),
      getAutomationSettings: async () => ({
        sanitizedOutputDir: join(folder, '脱敏文件'),
        restoredOutputDir: join(folder, '还原文件'),
      }),
      captureSourceSnapshot: async () => undefined,
      // The desk asks the same receipts object that is returned below, so a test can vouch for an
      // exported file by recording it there.
      verifyExportReceipt: (path, source, bytes) => receipts.verify(path, source, bytes),
      ...dependencies,
    },
  });
  return {
    desk,
    folder,
    announced,
    receipts,
    // Names may contain folders, which are created on the way. The result is the full path.
    async write(name: string, content: string | Uint8Array): Promise<string> {
      const path = join(folder, name);
      await mkdir(dirname(path), { recursive: true });
      await writeFile(path, content);
      return path;
    },
  };
}
