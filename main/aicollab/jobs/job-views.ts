// What of a job leaves this record: for the assistant as little as it needs, for the page more.
import { basename } from 'node:path';
import { AI_COLLAB_FAILURE_MESSAGES } from '#shared/aicollab/failure-messages.ts';
import { AI_COLLAB_STATE_MESSAGES, type AiCollabJobState } from '#shared/aicollab/job-states.ts';
import type {
  AiArtifactFormat,
  AiArtifactView,
  AiCollabJobView,
  AiJobStatistics,
  AiResultFormat,
  AiWorkflow,
} from '#shared/aicollab/job-view.ts';
import { AI_ENTITY_TYPES, type AiCollabRedactionOptions } from '#shared/aicollab/redaction-options.ts';
import { isOneOf } from '#shared/unknown-values.ts';
import type { AiCollabArtifact, AiCollabAuthorization, AiCollabJob, AiCollabRound } from './job.ts';

export const AI_COLLAB_MIME_TYPES: Record<AiArtifactFormat, string> = {
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  csv: 'text/csv',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  md: 'text/markdown',
  pdf: 'application/pdf',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
};

export const AI_COLLAB_VISUAL_EXTENSIONS = ['.pdf', '.png', '.jpg', '.jpeg'] as const;

const RESTORE_STATES: readonly AiCollabJobState[] = [
  'waiting_for_restore_approval',
  'restoring',
  'restore_failed',
];

export interface ViewOptions {
  /** The page's fuller view. */
  renderer?: boolean;
}

/** Records of the first version don't name their workflow. */
export function jobWorkflow(job: AiCollabJob): AiWorkflow {
  if (job.workflow) return job.workflow;
  const isRestore =
    job.purpose === 'general_analysis' &&
    !job.artifact &&
    job.rounds.length === 0 &&
    job.state === 'waiting_for_restore_approval';
  return isRestore ? 'standalone_restore' : 'secure_review';
}

export function isVisualArtifact(artifact: AiCollabArtifact | undefined): boolean {
  if (!artifact) return false;
  return isOneOf(`.${artifact.format}`, AI_COLLAB_VISUAL_EXTENSIONS) || Boolean(artifact.attachments?.length);
}

/** The format in which the assistant returns its result unless it asks for another. */
export function resultFormatFor(artifact: AiCollabArtifact | undefined): AiResultFormat {
  if (!artifact || isVisualArtifact(artifact)) return 'docx';
  return isOneOf(artifact.format, ['md', 'xlsx', 'csv'] as const) ? artifact.format : 'docx';
}

/** Whether a document holds anything that a pseudonym table could bring back. */
export function hasReversibleEntities(statistics: AiJobStatistics | undefined): boolean {
  if (!statistics) return true;
  const { entityCount, irreversibleCount, irreversibleAmountCount } = statistics;
  return entityCount !== 0 && entityCount !== (irreversibleCount ?? irreversibleAmountCount);
}

/** @param withExchangePath Only for the answers that hand the file over. */
export function projectArtifact(artifact: AiCollabArtifact, withExchangePath = false): AiArtifactView {
  const { fallbackReason, exchangePath, attachments } = artifact;
  return {
    artifactId: artifact.artifactId,
    safeDisplayName: artifact.safeDisplayName,
    format: artifact.format,
    mimeType: artifact.mimeType,
    sha256: artifact.sha256,
    sizeBytes: artifact.sizeBytes,
    restorable: artifact.restorable,
    ...(fallbackReason && { fallbackReason }),
    ...(withExchangePath && { exchangePath }),
    ...(attachments?.length && {
      attachments: attachments.map((item) => projectArtifact(item, withExchangePath)),
    }),
  };
}

function messageFor(job: AiCollabJob, round: AiCollabRound | undefined): string {
  if (job.state === 'round_completed' && round?.replacementCount === 0) {
    return '已生成文件，本次未找到可替换的内容';
  }
  if (round?.restoreCompletionPending) return '文件已生成，完成确认尚未保存；可重试确认，不会重新回填';
  if (job.state === 'failed' && job.failureCode) return AI_COLLAB_FAILURE_MESSAGES[job.failureCode];
  if (job.state === 'waiting_for_human_review' && job.redactionOptions?.executionMode === 'automatic') {
    return 'Tavrin正在自动识别和生成假名化文档';
  }
  return AI_COLLAB_STATE_MESSAGES[job.state].replaceAll('{caller}', () => job.caller.displayName);
}

function grantedFlags(authorization: AiCollabAuthorization): AiCollabJobView['authorization'] {
  const { authorizedAt: _, ...flags } = authorization;
  return {
    ...flags,
    allowSanitizedOutputOverride: flags.allowSanitizedOutputOverride ?? false,
    allowRestoredOutputOverride: flags.allowRestoredOutputOverride ?? false,
  };
}

function optionsFor(options: AiCollabRedactionOptions, renderer: boolean): AiCollabRedactionOptions {
  const { sanitizedOutputDir, restoredOutputDir, ...shared } = options;
  return {
    ...shared,
    outputFormats: [...options.outputFormats],
    ...(renderer && { sanitizedOutputDir, restoredOutputDir }),
  };
}

/** The documents that the assistant named, if it did. Once one was handed over, its own path is all that is left. */
export function requestedPathsOf(job: AiCollabJob): string[] {
  const path = job.requestedSourcePath ?? job.originalPath;
  return job.requestedSourcePaths ?? (path ? [path] : []);
}

function sourceRequestOf(job: AiCollabJob): AiCollabJobView['sourceRequest'] {
  const paths = requestedPathsOf(job);
  if (paths.length === 0) return undefined;
  const autoEnterReview = job.authorization?.autoEnterReview === true;
  return { kind: 'file', count: paths.length, paths, autoEnterReview };
}

/** The copy of an accepted result in the user's folder. */
export function sanitizedResultOf(round: AiCollabRound | undefined): AiCollabJobView['sanitizedResult'] {
  if (!round?.validation?.valid || !round.sanitizedOutputPath) return undefined;
  const fileName = round.sanitizedOutputPath.split(/[\\/]/).at(-1) || round.suggestedName;
  return { fileName, outputPath: round.sanitizedOutputPath };
}

function pendingRestoreOf(
  job: AiCollabJob,
  round: AiCollabRound | undefined,
  renderer: boolean,
): AiCollabJobView['pendingRestore'] {
  if (!RESTORE_STATES.includes(job.state) || !round?.validation) return undefined;
  const { roundId, suggestedName, validation } = round;
  const shared = { roundId, suggestedName, validation: { ...validation } };
  if (!renderer) return shared;
  const inputPath = round.restoreInputPath ?? round.slotPath;
  const isReport = round.resultKind === 'derived_report';
  const [sourcePath, ...others] = isReport ? [] : requestedPathsOf(job);
  return {
    ...shared,
    confirmationOnly: round.restoreCompletionPending === true,
    inputPath,
    inputPaths: [inputPath],
    mappingPath: job.mappingPath,
    restoredOutputDir: restoredFolderOf(job),
    ...(isReport && { isReport }),
    ...(sourcePath && others.length === 0 && { documentName: basename(sourcePath) }),
  };
}

function restoredFolderOf(job: AiCollabJob): string | undefined {
  return job.restoredOutputDir ?? job.redactionOptions?.restoredOutputDir;
}

function completionOf(job: AiCollabJob, round: AiCollabRound | undefined): AiCollabJobView['completion'] {
  if (job.state !== 'round_completed' || round?.replacementCount === undefined) return undefined;
  return {
    roundId: round.roundId,
    replacementCount: round.replacementCount,
    residualTokenCount: round.residualTokenCount ?? 0,
    ...(round.isUnchecked && { isUnchecked: true }),
    outputFormat: round.outputFormat ?? (job.artifact?.format === 'md' ? 'md' : 'docx'),
  };
}

/** What all documents of the job are searched for; nothing when that is everything. */
function searchedTypesOf({
  redactionOptions,
  fileSettings = [],
}: AiCollabJob): AiCollabJobView['searchedTypes'] {
  const asked = [redactionOptions, ...fileSettings].flatMap((options) =>
    options?.advanced?.entityTypes ? [options.advanced.entityTypes] : [],
  );
  return asked.length > 0
    ? AI_ENTITY_TYPES.filter((type) => asked.every((types) => types.includes(type)))
    : undefined;
}

function askedMasksOf({ redactionOptions, fileSettings = [] }: AiCollabJob): AiCollabJobView['askedMasks'] {
  const all = [redactionOptions, ...fileSettings];
  return [...new Set(all.flatMap((options) => options?.advanced?.exportMode ?? options?.maskingMode ?? []))];
}

/** The user's own profiles and lists that the assistant named, for any of the documents. */
function namedSettingsOf({
  redactionOptions,
  fileSettings = [],
}: AiCollabJob): AiCollabJobView['namedSettings'] {
  const all = [redactionOptions, ...fileSettings];
  const profiles = new Set(all.flatMap((options) => options?.advanced?.profile ?? []));
  const ruleSets = new Set(all.flatMap((options) => options?.ruleSet ?? []));
  return { profiles: [...profiles], ruleSets: [...ruleSets] };
}

function pageFields(job: AiCollabJob, round: AiCollabRound | undefined): Partial<AiCollabJobView> {
  const entities = job.state === 'waiting_for_human_review' ? job.entities : undefined;
  const resumeRequested = Boolean(job.resumeSourceJobId && !job.resumedJobId);
  return {
    resumeRequested,
    ...(resumeRequested && { documentNames: job.documentNames }),
    restoreConfirmationPending: round?.restoreCompletionPending === true,
    sourceRequest: sourceRequestOf(job),
    searchedTypes: searchedTypesOf(job),
    askedMasks: askedMasksOf(job),
    namedSettings: namedSettingsOf(job),
    requestedOutputDirectories: job.requestedOutputDirectories,
    restoredOutputDir: restoredFolderOf(job),
    reviewPrint: job.reviewPrint,
    ...(entities && { review: { entityCount: entities.length, entities } }),
  };
}

function withoutAbsent<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}

export function projectJob(job: AiCollabJob, { renderer = false }: ViewOptions = {}): AiCollabJobView {
  const round = job.rounds.at(-1);
  const page = renderer ? pageFields(job, round) : {};
  // A new conversation learns what an earlier one had asked for, lists named after clients too, only with the user's yes.
  const options = renderer || !job.resumeSourceJobId ? job.redactionOptions : undefined;
  return withoutAbsent<AiCollabJobView>({
    schemaVersion: 1,
    jobId: job.jobId,
    resumedJobId: job.resumedJobId,
    resumeRequested: page.resumeRequested,
    documentNames: page.documentNames,
    parentJobId: job.parentJobId,
    artifactVersion: job.artifactVersion,
    purpose: job.purpose,
    workflow: jobWorkflow(job),
    scope: job.scope,
    status: job.state,
    callerDisplayName: job.caller.displayName,
    origin: job.origin,
    createdAt: job.createdAt,
    updatedAt: job.updatedAt,
    message: messageFor(job, round),
    restoreConfirmationPending: page.restoreConfirmationPending,
    failureCode: job.state === 'failed' ? job.failureCode : undefined,
    authorizationRequired: job.state === 'waiting_for_session_authorization' ? true : undefined,
    authorization: job.authorization && grantedFlags(job.authorization),
    sourceRequest: page.sourceRequest,
    searchedTypes: page.searchedTypes,
    askedMasks: page.askedMasks,
    namedSettings: page.namedSettings,
    redactionOptions: options && optionsFor(options, renderer),
    requestedOutputDirectories: page.requestedOutputDirectories,
    // After a correction that failed they still show what was corrected.
    sanitizedExports: job.state === 'failed' ? undefined : job.sanitizedExports,
    reviewPrint: page.reviewPrint,
    sanitizedResult: sanitizedResultOf(round),
    statistics: job.statistics,
    recognitionHold: job.recognitionHold,
    restoredOutputDir: page.restoredOutputDir,
    reviewIntent: job.reviewIntent,
    review: page.review,
    sanitizedArtifact: job.artifact && projectArtifact(job.artifact),
    validation: round?.validation && { ...round.validation, roundId: round.roundId },
    pendingRestore: pendingRestoreOf(job, round, renderer),
    completion: completionOf(job, round),
  });
}
