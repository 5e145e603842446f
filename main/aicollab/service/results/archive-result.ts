import { randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { AiCollabJob, AiCollabRound } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { resultFormatFor } from '#main/aicollab/jobs/job-views.ts';
import { safeResultName, withoutResultExtension } from '#main/aicollab/jobs/result-names.ts';
import { writeNewFile } from '#main/base/atomic-file.ts';
import { sha256 } from '#main/base/sha256.ts';
import { withoutLiveContent } from '#main/service/restore/live-content.ts';
import { codeOf } from '#shared/errors.ts';
import { fittingName } from '#shared/fitting-name.ts';
import type { JobDesk } from '../job-desk.ts';
import { readResult } from '../restore/restore-input.ts';

const TRIES = 10;

/**
 * A copy for the user, in the folder of his masked files, that loads nothing when he opens it. Submitted again, the same
 * result is found there.
 */
export async function archiveSanitizedResult(
  desk: JobDesk,
  job: AiCollabJob,
  round: AiCollabRound,
  submitted: Uint8Array,
): Promise<Pick<AiCollabRound, 'sanitizedOutputPath' | 'sanitizedOutputSha256'>> {
  const { sanitizedOutputDir } = await desk.outputDirectoriesOf(job);
  await mkdir(sanitizedOutputDir, { recursive: true });
  const format = round.outputFormat ?? resultFormatFor(job.artifact);
  const bytes = await withoutLiveContent(submitted, format).catch((cause) => {
    throw new AiCollabError('UNSUPPORTED_FORMAT', '返回稿无法读取，请重新生成后提交', { cause });
  });
  const title = withoutResultExtension(safeResultName(round.suggestedName));
  const ending = `_假名稿_${job.jobId.slice(-8)}_${round.roundId}`;
  for (let attempt = 0; attempt < TRIES; attempt++) {
    const suffix = attempt === 0 ? '' : `_${randomBytes(4).toString('hex')}`;
    const path = join(sanitizedOutputDir, fittingName(title, `${ending}${suffix}.${format}`));
    const written = { sanitizedOutputPath: path, sanitizedOutputSha256: sha256(bytes) };
    try {
      await writeNewFile(path, bytes);
      return written;
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error;
    }
    const existing = await readResult(path, format, '假名结果归档').catch(() => undefined);
    if (existing?.equals(bytes)) return written;
  }
  throw new AiCollabError('SANITIZED_ARCHIVE_FAILED', '无法创建唯一的假名结果文件，请检查脱敏保存目录');
}
