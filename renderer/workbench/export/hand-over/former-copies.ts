// Copies in the user's own folder that were delivered before he corrected their documents. The back end takes away what
// nobody has touched since.

import { defineStore } from 'pinia';
import { pelno } from '#renderer/shell/back-end.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';
import { showToast } from '#renderer/workbench/documents/notices.ts';
import { withinTime } from '#renderer/workbench/documents/within-time.ts';
import { requestedItemId, requestedPathsOf } from '#renderer/workbench/job/requested-file.ts';
import type { AiCollabJobView, AiFormerCopy } from '#shared/aicollab/job-view.ts';
import { folderOf } from '../write/output-names.ts';

const MOST_NAMED = 8;
/** An export for the user ends without the service for assistants too. */
const ANSWER_LIMIT_MS = 1000;

export const useFormerCopies = defineStore('workbench-former-copies', () => {
  let noted: AiFormerCopy[] = [];

  function note({ formerCopies = [] }: AiCollabJobView): void {
    noted.push(...formerCopies);
  }

  /** What assistants had of these documents stays as it was when the user exports them for himself. */
  async function noteDelivered(items: readonly BatchItem[]): Promise<void> {
    const { listPending, openTask } = pelno().aiCollab;
    const ids = new Set(items.map(({ id }) => id));
    const holdsAny = (job: AiCollabJobView) =>
      requestedPathsOf(job).some((path) => ids.has(requestedItemId(path)));
    const jobs = await withinTime(listPending(), ANSWER_LIMIT_MS).catch(() => []);
    for (const { jobId } of jobs?.filter((job) => !job.parentJobId && holdsAny(job)) ?? []) {
      const answer = await openTask({ jobId }).catch(() => null);
      if (answer?.success) [answer.job, ...(answer.job.documents ?? [])].filter(holdsAny).forEach(note);
    }
  }

  const areSomeRemoved = () => noted.some(({ fate }) => fate === 'removed');

  /** For the end of a delivery, whatever came of it. */
  async function tellOfTheRest(): Promise<void> {
    const left = noted.filter(({ fate }) => fate !== 'removed');
    noted = [];
    if (left.length === 0) return;
    const details = left
      .slice(0, MOST_NAMED)
      .map(({ path, fate }) => ({ label: fate === 'missing' ? '已移走或改名' : '旧稿', value: path }));
    if (left.length > MOST_NAMED) details.push({ label: '合计', value: `${left.length} 份` });
    const answer = await useConfirmStore().open({
      title: '更正前的脱敏稿请自行处理',
      description:
        '以下文件是更正前交付的，其中可能仍有应脱敏的内容。它们已被改动、移走、占用，或尚无新稿替代，因此软件没有删除。请核对后自行删除，不要外发。',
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

  return { note, noteDelivered, areSomeRemoved, tellOfTheRest };
});
