// A restore reads a frozen copy of the accepted result, which nobody can exchange between the check and the restore.
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  AI_COLLAB_EXCHANGE_MAX_BYTES,
  type AiCollabJob,
  type AiCollabRound,
} from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { resultFormatFor } from '#main/aicollab/jobs/job-views.ts';
import { writeNewFile } from '#main/base/atomic-file.ts';
import { sha256 } from '#main/base/sha256.ts';
import type { AiArtifactFormat } from '#shared/aicollab/job-view.ts';
import { codeOf } from '#shared/errors.ts';
import type { JobDesk } from '../job-desk.ts';
import { readRegularFile } from '../named-paths.ts';

/** The latest round, if its result was accepted: only that one can be restored. */
export function acceptedRound({ rounds }: AiCollabJob): AiCollabRound | undefined {
  const round = rounds.at(-1);
  return round?.validation?.valid ? round : undefined;
}

export function formatOfRound({ artifact }: AiCollabJob, { outputFormat }: AiCollabRound): AiArtifactFormat {
  return outputFormat ?? artifact?.format ?? 'docx';
}

export async function readResult(path: string, format: string, label: string): Promise<Buffer> {
  const { bytes } = await readRegularFile(path, {
    extension: `.${format}`,
    maxBytes: AI_COLLAB_EXCHANGE_MAX_BYTES,
    label,
  });
  return bytes;
}

/** Writes the copy and names it in the round; the caller saves the job. */
export async function freezeRestoreInput(
  desk: JobDesk,
  job: AiCollabJob,
  round: AiCollabRound,
  bytes: Uint8Array,
): Promise<void> {
  const hash = sha256(bytes);
  if (hash !== round.submittedSha256) {
    throw new AiCollabError('HASH_MISMATCH', '已校验审查稿发生变化，不能还原');
  }
  const format = round.outputFormat ?? resultFormatFor(job.artifact);
  const folder = desk.restoreFolder(job.jobId);
  const path = join(folder, `${round.roundId}_${hash}.${format}`);
  try {
    await mkdir(folder, { recursive: true });
    await writeNewFile(path, bytes).catch(async (error) => {
      const isSame = async () => sha256(await readResult(path, format, '已校验还原输入')) === hash;
      if (codeOf(error) !== 'EEXIST' || !(await isSame())) throw error;
    });
  } catch (cause) {
    throw new AiCollabError('RESTORE_INPUT_NOT_SAVED', '已校验还原输入未能安全保存，本轮不能开始还原', {
      cause,
    });
  }
  round.restoreInputPath = path;
}

/** The frozen copy, if it still is what was accepted. */
export async function readRestoreInput(
  job: AiCollabJob,
  round: AiCollabRound,
  refusal: string,
): Promise<Buffer> {
  const path = round.restoreInputPath ?? round.slotPath;
  const bytes = await readResult(path, formatOfRound(job, round), '已校验还原输入');
  if (sha256(bytes) !== round.submittedSha256) throw new AiCollabError('HASH_MISMATCH', refusal);
  return bytes;
}
