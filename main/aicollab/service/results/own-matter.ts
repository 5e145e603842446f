// 【姓名001】 stands in the documents of other matters too. A result that holds it gets the names of this job's table, so
// that it has to be about the document that was handed out.
import type { AiCollabJob } from '#main/aicollab/jobs/job.ts';
import { AiCollabError } from '#main/aicollab/jobs/job-error.ts';
import { isVisualArtifact } from '#main/aicollab/jobs/job-views.ts';
import { readDocumentText } from '#main/service/restore/document-text.ts';
import { mayBeAbout, mayComeFrom } from '#main/storage/pseudonym-tables/copy-notes.ts';

/** Of a document that the assistant was to revise, which still has most of its words. */
export async function assertRevised(job: AiCollabJob, resultPath: string): Promise<void> {
  if (await isLikeCopy(job, resultPath, mayComeFrom)) return;
  throw new AiCollabError(
    'RESULT_NOT_AVAILABLE',
    '成果文件与本任务领取的假名稿内容不符，可能属于其他任务；请核对 job_id 和 result_path。另行撰写的报告请传入 replace_slot_id，以 derived_report 重新领取结果槽',
  );
}

/** Of a report, or of any result that an assistant may have written as a whole. */
export async function assertAboutCopy(job: AiCollabJob, resultPath: string): Promise<void> {
  if (await isLikeCopy(job, resultPath, mayBeAbout)) return;
  throw new AiCollabError(
    'RESULT_NOT_AVAILABLE',
    '成果文件与本任务领取的假名稿没有相同的日期、金额或语句，可能属于其他任务；请核对 job_id。确属本任务时，请在成果中引用原稿的一处日期、金额或一句原文，再重新提交',
  );
}

/** What can't be read is judged where the result is taken, and no text can be compared with a picture. */
async function isLikeCopy(
  { artifact }: AiCollabJob,
  resultPath: string,
  isLike: (copy: string, result: string) => boolean,
): Promise<boolean> {
  if (!artifact || isVisualArtifact(artifact)) return true;
  const [copy, result] = await Promise.all(
    [artifact.exchangePath, resultPath].map((path) => readDocumentText(path).catch(() => undefined)),
  );
  return copy === undefined || result === undefined || isLike(copy, result);
}
