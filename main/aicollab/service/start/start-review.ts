// An assistant asks for masked copies of local documents. This only makes a job that waits for the user: no file is
// read before the user has agreed.
import { isAbsolute } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { AiCollabJob, AiFileSetting } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { sourceIdentityOf } from '#main/service/export/output/output-receipts.ts';
import type { AiCollabCaller } from '#shared/aicollab/adapters.ts';
import type { AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';
import type { JobDesk } from '../job-desk.ts';
import { realFile } from '../named-paths.ts';
import {
  optionsForSource,
  preferUnified,
  prefixesOf,
  redactionOptions,
  validateRedactionOptions,
} from './redaction-options.ts';
import { addRequest, directoriesBeside, repeatedRequest } from './requests.ts';
import { validateStartArgs } from './start-arguments.ts';

const MERGED_STATES: readonly AiCollabJobState[] = [
  'waiting_for_session_authorization',
  'waiting_for_user_file_selection',
  'waiting_for_human_review',
  'building_sanitized_artifact',
  'waiting_for_task_selection',
  'sanitized_artifact_ready',
];

export function startSecureReview(
  desk: JobDesk,
  caller: AiCollabCaller,
  args: unknown,
): Promise<AiCollabJobView> {
  return desk.singleStart('secure_review', caller, args, () => start(desk, caller, args));
}

async function start(desk: JobDesk, caller: AiCollabCaller, args: unknown): Promise<AiCollabJobView> {
  if (!validateStartArgs(args)) {
    throw new AiCollabError('INVALID_ARGUMENTS', '启动参数无效；不得传入文件内容');
  }
  const named = args.sourcePaths ?? (args.sourcePath ? [args.sourcePath] : []);
  const paths = await Promise.all(named.map(realFile));
  const options = redactionOptions(args);
  preferUnified(options, args.unifiedPseudonyms);
  validateRedactionOptions(options);
  const fileSettings = await checkedFileSettings(args.fileSettings ?? [], options);
  const defaults = await desk.defaultOutputDirectories();
  const requestedOutputDirectories = await directoriesBeside(defaults, options);
  const request = {
    purpose: args.purpose,
    ...(paths.length > 0 && { requestedSourcePaths: paths }),
    // The folders asked for wait for the user's consent.
    redactionOptions: { ...options, ...defaults },
    fileSettings,
    requestedOutputDirectories,
  };
  const wanted = plain(request);
  const repeated = await repeatedRequest(desk, caller, MERGED_STATES, (job) =>
    isDeepStrictEqual(requestOf(job), wanted),
  );
  if (repeated) return repeated;
  return addRequest(desk, caller, {
    ...request,
    workflow: 'secure_review',
    ...(paths.length === 1 && { requestedSourcePath: paths[0]! }),
    unifiedPseudonymsExplicit: args.unifiedPseudonyms !== undefined,
  });
}

/** What was asked for, as the index gives it back. */
function requestOf(job: AiCollabJob): unknown {
  return plain({
    purpose: job.purpose,
    requestedSourcePaths: job.requestedSourcePaths,
    redactionOptions: job.redactionOptions,
    fileSettings: job.fileSettings ?? [],
    requestedOutputDirectories: job.requestedOutputDirectories ?? {},
  });
}

function plain(value: unknown): unknown {
  return JSON.parse(JSON.stringify(value));
}

async function checkedFileSettings(
  settings: readonly AiFileSetting[],
  options: AiCollabJob['redactionOptions'],
): Promise<AiFileSetting[]> {
  if (!settings.every(({ sourcePath }) => isAbsolute(sourcePath))) {
    throw new AiCollabError('INVALID_ARGUMENTS', '逐文件设置必须使用本机绝对路径');
  }
  const resolved = await Promise.all(
    settings.map(async (setting) => ({ ...setting, sourcePath: await realFile(setting.sourcePath) })),
  );
  const identities = new Set(resolved.map(({ sourcePath }) => sourceIdentityOf(sourcePath)));
  if (identities.size < resolved.length) {
    throw new AiCollabError('INVALID_ARGUMENTS', '每份文件只能有一份覆盖设置');
  }
  const common = prefixesOf(options?.advanced?.pseudonymRules);
  for (const { sourcePath } of resolved) {
    const own = optionsForSource({ redactionOptions: options, fileSettings: resolved }, sourcePath);
    if (options?.unifiedPseudonyms && prefixesOf(own.advanced?.pseudonymRules) !== common) {
      throw new AiCollabError(
        'UNIFIED_RULE_CONFLICT',
        '统一假名模式的类别前缀须一致；请统一前缀或使用独立假名',
      );
    }
  }
  return resolved;
}
