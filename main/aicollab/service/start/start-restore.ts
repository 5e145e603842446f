// An assistant asks for a document to be restored on this machine. The restored file never goes back to it.
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';
import { normalizeOutputDirectory, realFile } from '../named-paths.ts';
import { reuseSecureReviewRestore } from '../restore/restore-request.ts';
import { addRequest, directoriesBeside, repeatedRequest } from './requests.ts';
import { validateRestoreArgs } from './start-arguments.ts';

export function startLocalRestore(
  desk: JobDesk,
  caller: AiCollabCaller,
  args: unknown,
): Promise<AiCollabJobView> {
  return desk.singleStart('standalone_restore', caller, args, () => start(desk, caller, args));
}

async function start(desk: JobDesk, caller: AiCollabCaller, args: unknown): Promise<AiCollabJobView> {
  if (!validateRestoreArgs(args)) throw new AiCollabError('INVALID_ARGUMENTS', '启动参数无效');
  const path = args.sourcePath === undefined ? undefined : await realFile(args.sourcePath);
  const folder = normalizeOutputDirectory(args.restoredOutputDir, '还原文件保存位置');
  const reused = await reuseSecureReviewRestore(desk, caller, args, path, folder);
  if (reused) return reused;

  const defaults = await desk.defaultOutputDirectories();
  const requested = await directoriesBeside(defaults, { restoredOutputDir: folder });
  const repeated = await repeatedRequest(
    desk,
    caller,
    ['waiting_for_session_authorization', 'waiting_for_restore_approval'],
    (job) =>
      job.purpose === 'general_analysis' &&
      job.workflow === 'standalone_restore' &&
      job.rounds.length === 0 &&
      job.requestedSourcePath === path &&
      job.requestedOutputDirectories?.restoredOutputDir === requested.restoredOutputDir,
  );
  if (repeated) return repeated;
  return addRequest(desk, caller, {
    purpose: 'general_analysis',
    workflow: 'standalone_restore',
    ...(path && { requestedSourcePath: path }),
    restoredOutputDir: defaults.restoredOutputDir,
    requestedOutputDirectories: requested,
  });
}
