// An assistant that can't write into its slot names a file of its own workspace. It may be kept to some folders, and it
// can read what it has handed in: so this must not fetch the user's documents for it.

import { lstat } from 'node:fs/promises';
import { dirname, extname, resolve } from 'node:path';
import type { AiCollabJob, AiCollabRound } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { countTokensIn, sumOf } from '#main/aicollab/jobs/token-counts.ts';
import { isInsideFolder } from '#main/base/inside-folder.ts';
import type { AiResultFormat } from '#shared/aicollab/job-view.ts';
import { isFiniteNumber } from '#shared/unknown-values.ts';
import type { JobDesk } from '../job-desk.ts';
import { assertNotLinked } from '../release/exchange-area.ts';
import { readResult } from '../restore/restore-input.ts';
import { checkSubmittedMatter } from './own-matter.ts';

/** Memory sticks keep times in steps of two seconds. */
const CLOCK_STEP_MS = 2000;
/** 审查稿_已回填.docx, and what becomes of it when the user copies it: 审查稿_已回填 - 副本.docx */
const RESTORED_NAME = /_已回填[^\\/]*$/;

export interface WorkspaceFile {
  resultPath: string;
  /** When the assistant got the document that this answers. */
  receivedAt: unknown;
}

/** The same for a missing file: the assistant isn't to learn which of the user's documents exist. */
const noResult = () =>
  new AiCollabError(
    'RESULT_NOT_AVAILABLE',
    '在 result_path 没有可接收的成果：只接受领取假名稿之后由你生成、并含有本任务假名的文件，不接受本机的其他文档；不含假名的成果请直接写入 slotPath，再调用 submit_reviewed_document',
  );

/** Newer than the document that it answers, and about it: it names one of the job's own pseudonyms. */
export async function readWorkspaceResult(
  desk: JobDesk,
  job: AiCollabJob,
  { slotPath }: AiCollabRound,
  { resultPath: named, receivedAt }: WorkspaceFile,
  tokens: readonly string[],
): Promise<Buffer> {
  const resultPath = resolve(named);
  const format = extname(slotPath).slice(1) as AiResultFormat;
  if (extname(resultPath).toLowerCase() !== `.${format}`) {
    throw new AiCollabError('UNSUPPORTED_FORMAT', `返回稿格式必须与本轮结果槽一致（.${format}）`);
  }
  const isInJobFolder = isInsideFolder(resultPath, desk.exchangeFolder(job.jobId));
  // A linked folder there would lead to any document of the user's.
  if (isInJobFolder) await assertNotLinked(desk, dirname(resultPath));
  const status = await lstat(resultPath).catch(() => undefined);
  const changedAt = status && Math.max(status.mtimeMs, status.ctimeMs, status.birthtimeMs);
  const isNewer = changedAt && isFiniteNumber(receivedAt) && changedAt >= receivedAt - CLOCK_STEP_MS;
  if (!isNewer || RESTORED_NAME.test(resultPath)) throw noResult();
  const reading = readResult(resultPath, format, '成果文件');
  if (isInJobFolder) return reading;
  const bytes = await reading.catch(() => undefined);
  const counts = bytes && (await countTokensIn(format, bytes, tokens).catch(() => ({})));
  if (!counts || sumOf(counts) === 0) throw noResult();
  await checkSubmittedMatter(desk, job, resultPath);
  return bytes;
}
