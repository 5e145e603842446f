// Copies that were delivered before the user corrected their documents. The back end takes away what assistants read, and
// of the copies in the user's own folder those that nobody has touched since.

import { defineStore } from 'pinia';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { withinTime } from '#renderer/workbench/documents/within-time.ts';
import { hasReturned } from '#renderer/workbench/job/ai-job.ts';
import { requestedItemId, requestedPathsOf } from '#renderer/workbench/job/requested-file.ts';
import type { AiCollabJobView, AiFormerCopy } from '#shared/aicollab/job-view.ts';
import { folderOf } from '../write/output-names.ts';
import { isCorrected } from './review-print.ts';

/** An export for the user ends without the service for assistants too. */
const ANSWER_LIMIT_MS = 1000;

const isWithAssistant = ({ sanitizedArtifact, redactionOptions }: AiCollabJobView) =>
  sanitizedArtifact !== undefined && redactionOptions?.taskMode !== 'redact_only';

export const useFormerCopies = defineStore('workbench-former-copies', () => {
  let noted: AiFormerCopy[] = [];
  const withdrawn = new Set<string>();

  function note({ formerCopies = [] }: AiCollabJobView): void {
    noted.push(...formerCopies);
  }

  /** No better copy takes its place. */
  async function withdraw({ jobId }: Pick<AiCollabJobView, 'jobId'>): Promise<void> {
    const answer = await pelno()
      .aiCollab.withdrawCopies({ jobId })
      .catch(() => null);
    if (!answer?.success) return;
    withdrawn.add(jobId);
    note(answer.job);
  }

  /** Of a job's documents, those that no longer are what was delivered. */
  const correctedIn = (job: AiCollabJobView, items: readonly BatchItem[]): AiCollabJobView[] =>
    (job.documents?.length ? job.documents : [job]).filter((document) => {
      const ids = requestedPathsOf(document).map(requestedItemId);
      const item = items.find(({ id }) => ids.includes(id));
      return item !== undefined && isCorrected(item, document);
    });

  async function withdrawAll(corrected: readonly AiCollabJobView[]): Promise<void> {
    for (const document of corrected) if (isWithAssistant(document)) await withdraw(document);
  }

  /** What was made of the whole batch holds each of them. */
  const outdatedIn = (job: AiCollabJobView, corrected: readonly AiCollabJobView[]): AiCollabJobView[] => {
    const outdated = new Set([job, ...corrected].map(({ jobId }) => jobId));
    return [job, ...(job.documents ?? [])].filter(({ jobId }) => outdated.has(jobId));
  };

  /** While an assistant works on these documents, its copies stay as they were when the user exports for himself. */
  async function noteDelivered(items: readonly BatchItem[]): Promise<void> {
    const { listPending, openTask } = pelno().aiCollab;
    const ids = new Set(items.map(({ id }) => id));
    const holdsAny = (job: AiCollabJobView) =>
      requestedPathsOf(job).some((path) => ids.has(requestedItemId(path)));
    const jobs = await withinTime(listPending(), ANSWER_LIMIT_MS).catch(() => []);
    for (const job of jobs?.filter((each) => !each.parentJobId && holdsAny(each)) ?? []) {
      const corrected = correctedIn(job, items);
      if (corrected.length === 0) continue;
      if (hasReturned(job)) await withdrawAll(corrected);
      const answer = await openTask({ jobId: job.jobId }).catch(() => null);
      if (!answer?.success) continue;
      outdatedIn(answer.job, corrected).forEach(note);
    }
  }

  const areSomeRemoved = () => noted.some(({ fate }) => fate === 'removed');

  /** For the end of a delivery, whatever came of it. */
  async function tellOfTheRest(): Promise<void> {
    const notice =
      withdrawn.size > 0 ? `已撤回 ${withdrawn.size} 份更正前交给 AI 的脱敏稿，AI 不能再据此继续审查。` : '';
    withdrawn.clear();
    const left = [...new Map(noted.map((copy) => [copy.path, copy])).values()].filter(
      ({ fate }) => fate !== 'removed',
    );
    noted = [];
    if (left.length === 0) {
      if (notice) showToast(notice, 'info');
      return;
    }
    const details = left.map(({ path, fate }) => ({
      label: fate === 'missing' ? '已移走或改名' : '旧稿',
      value: path,
    }));
    const answer = await useConfirmStore().open({
      title: '更正前的脱敏稿请自行处理',
      description: `${notice}以下文件是更正前交付的，其中可能仍有应脱敏的内容。它们已被改动、移走、占用，或尚无新稿替代，因此软件没有删除。请核对后自行删除，不要外发。`,
      details,
      confirmText: '打开所在文件夹',
      cancelText: '我知道了',
      variant: 'warning',
      icon: 'warning',
    });
    if (answer !== true) return;
    const opened = await pelno()
      .desensitization.openOutputDir(folderOf(left[0].path))
      .catch(() => null);
    if (!opened?.success) showToast('未能打开目录，请在文件管理器中查看', 'warning');
  }

  /** `job` as it is since. A document that was answered before keeps its copy, unless it holds what was corrected. */
  async function tellOfCalledOff(job: AiCollabJobView, corrected: readonly AiCollabJobView[]): Promise<void> {
    if (corrected.length === 0) return;
    const isCalledOff = ({ status }: AiCollabJobView) => status === 'cancelled_by_user';
    const outdated = outdatedIn(job, corrected);
    outdated.filter(isCalledOff).forEach(note);
    await withdrawAll(outdated.filter((document) => !isCalledOff(document)));
    await tellOfTheRest();
  }

  return {
    note,
    withdraw,
    withdrawAll,
    correctedIn,
    tellOfCalledOff,
    noteDelivered,
    areSomeRemoved,
    tellOfTheRest,
  };
});
