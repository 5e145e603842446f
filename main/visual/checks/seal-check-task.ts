import type { SealProgress } from '#bridge/contract/detection.ts';

/** How far the seal check of one detection has come. A pause is final: a new detection takes up the rest. */
export class SealCheckTask {
  paused = false;
  readonly completedPages = new Set<number>();
  /** Whatever was found on them, they are never completed. */
  readonly oversizePages = new Set<number>();
  targetPages: number[] = [];

  setTargets(pageNumbers: Iterable<number>): void {
    this.targetPages = [...pageNumbers];
  }

  pause(): void {
    this.paused = true;
  }

  snapshot(sealDetectionEnabled: boolean): SealProgress {
    const { targetPages, completedPages, oversizePages } = this;
    const isCovered = targetPages.length > 0 && targetPages.every((page) => completedPages.has(page));
    return {
      status: sealDetectionEnabled && !this.paused && isCovered ? 'complete' : 'deferred',
      completedPageNumbers: [...completedPages].sort((a, b) => a - b),
      ...(oversizePages.size > 0 && { oversizePageNumbers: [...oversizePages].sort((a, b) => a - b) }),
    };
  }

  /** @param keepGoing For pages that another check needs too. */
  async *whileActive<Page>(
    source: AsyncIterable<Page>,
    keepGoing = false,
  ): AsyncGenerator<Page, void, undefined> {
    const pages = source[Symbol.asyncIterator]();
    const isStopped = () => this.paused && !keepGoing;
    try {
      while (!isStopped()) {
        const next = await pages.next();
        if (next.done || isStopped()) return;
        yield next.value;
      }
    } finally {
      await pages.return?.().catch(() => undefined);
    }
  }
}
