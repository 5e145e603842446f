// The one way in which a file gets to an assistant: copied into the job's folder of the exchange area, under a name
// that tells nothing, with the hash by which every later reader knows it.
import { extname, join } from 'node:path';
import {
  AI_COLLAB_SOURCE_MAX_BYTES,
  type AiCollabArtifact,
  type AiCollabJob,
} from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { AI_COLLAB_MIME_TYPES, projectJob } from '#main/aicollab/jobs/job-views.ts';
import { newArtifactId } from '#main/aicollab/jobs/new-ids.ts';
import { sanitizeDisplayName } from '#main/aicollab/jobs/result-names.ts';
import type { TokenCounts } from '#main/aicollab/jobs/token-counts.ts';
import { writeNewFile } from '#main/base/atomic-file.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiArtifactFormat, AiCollabJobView } from '#shared/aicollab/job-view.ts';
import { masksMore } from '#shared/aicollab/review-print.ts';
import type { JobDesk } from '../job-desk.ts';
import { readRegularFile } from '../named-paths.ts';
import { makeExchangeFolder } from './exchange-area.ts';
import { findFormerResults, removeFormerCopies } from './former-copies.ts';

/** What belongs to one released file. */
export type ReleaseBinding = Pick<
  AiCollabJob,
  'mappingPath' | 'sanitizedExports' | 'copyHashes' | 'reviewPrint' | 'reportSources'
>;

export type ArtifactExtras = Pick<AiCollabArtifact, 'fallbackReason' | 'attachments'>;

export function artifactFormatOf(name: string): AiArtifactFormat {
  const format = extname(name).slice(1).toLowerCase();
  if (Object.hasOwn(AI_COLLAB_MIME_TYPES, format)) return format as AiArtifactFormat;
  throw new AiCollabError('UNSUPPORTED_FORMAT', '不支持的假名交换格式');
}

/** Sets the job's artifact and what is known of its tokens; the caller saves the job. */
export async function writeArtifact(
  desk: JobDesk,
  job: AiCollabJob,
  file: { safeDisplayName: string; format: AiArtifactFormat; bytes: Uint8Array; tokenCounts: TokenCounts },
  extras: ArtifactExtras = {},
): Promise<void> {
  const { safeDisplayName, format, bytes, tokenCounts } = file;
  const artifactId = newArtifactId();
  const exchangePath = join(await makeExchangeFolder(desk, job.jobId), `${artifactId}.${format}`);
  await writeNewFile(exchangePath, bytes);
  job.approvedTokens = Object.keys(tokenCounts);
  job.approvedTokenCounts = tokenCounts;
  job.artifact = {
    artifactId,
    safeDisplayName,
    format,
    mimeType: AI_COLLAB_MIME_TYPES[format],
    sha256: sha256(bytes),
    sizeBytes: bytes.length,
    exchangePath,
    restorable: Boolean(job.mappingPath),
    ...extras,
  };
}

/**
 * Hands a masked file over. Whoever calls has made sure that it is one. `binding` is what belongs to this file alone:
 * the index must never hold the table of one release beside the file of another, since equal pseudonyms may then
 * stand for other people.
 */
export async function releaseBuffer(
  desk: JobDesk,
  job: AiCollabJob,
  name: string,
  bytes: Uint8Array,
  tokenCounts: TokenCounts,
  extras?: ArtifactExtras,
  binding: ReleaseBinding = {},
): Promise<AiCollabJobView> {
  const format = artifactFormatOf(name);
  const { sanitizedExports, copyHashes, reviewPrint } = job;
  job.state = 'building_sanitized_artifact';
  delete job.artifact;
  await desk.save(job);
  await desk.clearExchange(job);
  Object.assign(job, binding);
  const safeDisplayName = sanitizeDisplayName(name);
  await writeArtifact(desk, job, { safeDisplayName, format, bytes, tokenCounts }, extras);
  job.artifactVersion = (job.artifactVersion ?? 0) + 1;
  // Only the page learns more of its source, so that the user can still correct the copy after another start.
  delete job.originalName;
  delete job.requestedSourcePath;
  delete job.requestedSourcePaths;
  delete job.entities;
  job.state = job.redactionOptions?.taskMode === 'redact_only' ? 'completed' : 'sanitized_artifact_ready';
  const view = projectJob(await desk.save(job), { renderer: true });
  // The user wanted the copies in his own folder, and no assistant waits.
  if (job.state === 'completed') await desk.clearExchange(job);
  const formerCopies = await removeFormerCopies({ sanitizedExports, copyHashes }, job);
  if (job.reviewPrint === undefined || masksMore(job.reviewPrint, reviewPrint))
    formerCopies.push(...(await findFormerResults(desk, job)));
  return { ...view, ...(formerCopies.length > 0 && { formerCopies }) };
}

/** The bytes of a released file, if neither it nor an attachment has changed since. */
export async function verifyArtifact(artifact: AiCollabArtifact): Promise<Buffer> {
  const { bytes } = await readRegularFile(artifact.exchangePath, {
    extension: `.${artifact.format}`,
    maxBytes: AI_COLLAB_SOURCE_MAX_BYTES,
    label: '已批准假名交换件',
  });
  if (sha256(bytes) !== artifact.sha256) {
    throw new AiCollabError('HASH_MISMATCH', '假名交换件已变化，请重新交付');
  }
  for (const attachment of artifact.attachments ?? []) await verifyArtifact(attachment);
  return bytes;
}
