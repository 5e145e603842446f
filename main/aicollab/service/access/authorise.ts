// The user's yes in the application, without which nothing of a request touches a document.

import type { AiCollabAuthorization, AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { jobWorkflow, projectJob, requestedPathsOf } from '#main/aicollab/jobs/job-views.ts';
import { sourceIdentityOf } from '#main/service/export/output/output-receipts.ts';
import type { AiAuthorizationFlags, AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { isRecord } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { resolveRequestedDocxInputs } from '../start/requested-inputs.ts';
import { assertOutOfReach } from './restore-folder.ts';
import { approveSessionResume } from './resume.ts';

const REQUIRED_FLAGS = [
  'allowRedactionPath',
  'allowRestorePath',
  'allowSanitizedDelivery',
  'autoEnterReview',
  'createExchangeFolder',
  'autoRestoreAfterValidation',
] as const;
const OPTIONAL_FLAGS = ['allowSanitizedOutputOverride', 'allowRestoredOutputOverride'] as const;
const ALL_FLAGS: readonly string[] = [...REQUIRED_FLAGS, ...OPTIONAL_FLAGS];

function areFlags(value: unknown): value is AiAuthorizationFlags {
  return (
    isRecord(value) &&
    REQUIRED_FLAGS.every((flag) => typeof value[flag] === 'boolean') &&
    OPTIONAL_FLAGS.every((flag) => value[flag] === undefined || typeof value[flag] === 'boolean') &&
    Object.keys(value).every((key) => ALL_FLAGS.includes(key)) &&
    value.allowSanitizedDelivery === true
  );
}

function authorizationNow(flags: AiAuthorizationFlags): AiCollabAuthorization {
  return {
    ...flags,
    allowSanitizedOutputOverride: flags.allowSanitizedOutputOverride === true,
    allowRestoredOutputOverride: flags.allowRestoredOutputOverride === true,
    authorizedAt: new Date().toISOString(),
  };
}

export async function requestedPathsForLocalAuthorization(desk: JobDesk, jobId: string): Promise<string[]> {
  const job = await desk.store.get(jobId);
  if (job?.state !== 'waiting_for_session_authorization') {
    throw new AiCollabError('INVALID_STATE', '该任务不在本机授权阶段');
  }
  return requestedPathsOf(job);
}

export function assertSettingsInScope(job: AiCollabJob, paths: readonly string[], message: string): void {
  const identities = new Set(paths.map((path) => sourceIdentityOf(path)));
  const isForeign = job.fileSettings?.some(({ sourcePath }) => !identities.has(sourceIdentityOf(sourcePath)));
  if (isForeign) throw new AiCollabError('FILE_SETTINGS_OUT_OF_SCOPE', message);
}

export async function authorizeOnce(
  desk: JobDesk,
  jobId: string,
  flags: unknown,
  hasPaths: boolean,
): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (job?.state !== 'waiting_for_session_authorization') {
    throw new AiCollabError('INVALID_STATE', '该任务不在本地授权阶段');
  }
  if (!areFlags(flags)) throw new AiCollabError('INVALID_ARGUMENTS', '授权选项无效');
  if (job.resumeSourceJobId) return approveSessionResume(desk, job, authorizationNow(flags));

  const isRestore = jobWorkflow(job) === 'standalone_restore';
  const paths = requestedPathsOf(job);
  if (paths.length > 0) await resolveInputs(desk, job, paths, isRestore, flags);
  await grantFolders(desk, job, flags);
  job.authorization = authorizationNow(flags);
  job.state = isRestore ? 'waiting_for_restore_approval' : 'waiting_for_user_file_selection';
  // The attachment that follows tells the page.
  const isAttachedNext = hasPaths && paths.length > 0 && !isRestore;
  await desk.save(job, { announce: !isAttachedNext });
  return projectJob(job, { renderer: true });
}

async function resolveInputs(
  desk: JobDesk,
  job: AiCollabJob,
  paths: readonly string[],
  isRestore: boolean,
  flags: AiAuthorizationFlags,
): Promise<void> {
  if (!(isRestore ? flags.allowRestorePath : flags.allowRedactionPath)) {
    throw new AiCollabError('PATH_PERMISSION_REQUIRED', '未授权Tavrin接收该文档路径');
  }
  const extra = Object.values(job.requestedOutputDirectories ?? {}).filter(Boolean);
  const resolved = await resolveRequestedDocxInputs(paths, { desk, extra });
  if (isRestore && resolved.paths.length !== 1) {
    throw new AiCollabError('SINGLE_RESTORE_ONLY', '独立还原每次仅支持一份 DOCX');
  }
  job.scope = resolved.scope;
  preferUnifiedForBatch(job);
  assertSettingsInScope(job, resolved.paths, '逐文件设置包含本批未导入的文档，请核对输入范围');
  job.requestedSourcePaths = resolved.paths;
}

/** Over several documents one party should keep one pseudonym, unless the caller chose otherwise. */
export function preferUnifiedForBatch(job: AiCollabJob): void {
  if (job.scope === 'batch' && !job.unifiedPseudonymsExplicit && job.redactionOptions) {
    job.redactionOptions.unifiedPseudonyms = true;
  }
}

async function grantFolders(desk: JobDesk, job: AiCollabJob, flags: AiAuthorizationFlags): Promise<void> {
  const defaults = await desk.defaultOutputDirectories();
  const requested = job.requestedOutputDirectories ?? {};
  const folderFor = (isGranted: boolean | undefined, asked: string | undefined, usual: string): string => {
    if (!isGranted) return usual;
    if (!asked) throw new AiCollabError('INVALID_ARGUMENTS', '没有可批准的临时保存位置');
    return asked;
  };
  const granted = {
    sanitizedOutputDir: folderFor(
      flags.allowSanitizedOutputOverride,
      requested.sanitizedOutputDir,
      defaults.sanitizedOutputDir,
    ),
    restoredOutputDir: folderFor(
      flags.allowRestoredOutputOverride,
      requested.restoredOutputDir,
      defaults.restoredOutputDir,
    ),
  };
  // The other folder of the two may be the usual one, and lie in the one that was asked for.
  if (flags.allowRestoredOutputOverride || flags.allowSanitizedOutputOverride) {
    await assertOutOfReach(desk, granted.restoredOutputDir, granted.sanitizedOutputDir);
  }
  job.authorizedOutputDirectories = granted;
  job.restoredOutputDir = granted.restoredOutputDir;
  if (job.redactionOptions) Object.assign(job.redactionOptions, granted);
}

/** The files couldn't be taken in: the user may agree once more. */
export async function rollbackAuthorizationOnce(desk: JobDesk, jobId: string): Promise<AiCollabJobView> {
  const job = await desk.store.get(jobId);
  if (job?.state !== 'waiting_for_user_file_selection') {
    throw new AiCollabError('INVALID_STATE', '当前任务不在等待导入阶段');
  }
  job.state = 'waiting_for_session_authorization';
  delete job.authorization;
  delete job.authorizedOutputDirectories;
  await desk.save(job);
  return projectJob(job, { renderer: true });
}
