import { shallowReactive } from 'vue';
import type { AiCollabJobView } from '#shared/aicollab/job-view.ts';

const NOTHING_TO_DO = new Set(['completed', 'round_completed', 'cancelled_by_user']);

/** Jobs that were announced while the workbench was busy with another one; of each only the newest view. */
export class AiJobDeferralQueue {
  readonly #waiting = shallowReactive(new Map<string, AiCollabJobView>());

  get jobs(): AiCollabJobView[] {
    return [...this.#waiting.values()];
  }

  /** false: the job can be handled now. */
  defer(job: AiCollabJobView, activeJobId: string | null, isBusy: boolean): boolean {
    if (!isBusy || activeJobId === null || activeJobId === job.jobId) return false;
    if (NOTHING_TO_DO.has(job.status)) this.#waiting.delete(job.jobId);
    else this.#waiting.set(job.jobId, job);
    return true;
  }

  take(): AiCollabJobView | null {
    const [job = null] = this.#waiting.values();
    if (job) this.#waiting.delete(job.jobId);
    return job;
  }
}
