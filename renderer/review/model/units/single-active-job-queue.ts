/** One job at a time has the user's attention; the others wait in the order of their first arrival. */
export class SingleActiveJobQueue<Job extends { jobId: string }> {
  readonly #keyOf: (job: Job) => string;
  readonly #waiting = new Map<string, Job>();
  #activeId: string | null = null;

  constructor(keyOf: (job: Job) => string = (job) => job.jobId) {
    this.#keyOf = keyOf;
  }

  get activeId(): string | null {
    return this.#activeId;
  }

  /** true when the job is, or now becomes, the active one. */
  offer(job: Job): boolean {
    const key = this.#keyOf(job);
    this.#activeId ??= key;
    if (key === this.#activeId) return true;
    this.#waiting.set(key, job);
    return false;
  }

  /** Answers with the job that is active from now on. */
  finish(key: string): Job | null {
    if (key !== this.#activeId) return null;
    const [nextKey, next] = this.#waiting.entries().next().value ?? [null, null];
    this.#activeId = nextKey;
    if (nextKey !== null) this.#waiting.delete(nextKey);
    return next;
  }

  discard(key: string): void {
    this.#waiting.delete(key);
  }
}
