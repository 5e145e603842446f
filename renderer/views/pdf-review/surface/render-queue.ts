/** Draws one page at a time, the one nearest to the reader first. */
export function createRenderQueue(currentPage: () => number) {
  const waiting: { pageNumber: number; run(): Promise<void> }[] = [];
  let isRunning = false;

  async function work(): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    // Pages that come into view together have all asked by then.
    await Promise.resolve();
    while (waiting.length > 0) {
      const distanceOf = ({ pageNumber }: { pageNumber: number }) =>
        Math.abs(pageNumber - currentPage() - 0.25);
      await waiting
        .sort((a, b) => distanceOf(a) - distanceOf(b))
        .shift()!
        .run();
    }
    isRunning = false;
  }

  return <T>(pageNumber: number, task: () => Promise<T>): Promise<T> =>
    new Promise((resolve, reject) => {
      waiting.push({ pageNumber, run: () => task().then(resolve, reject) });
      void work();
    });
}

export type RenderQueue = ReturnType<typeof createRenderQueue>;
