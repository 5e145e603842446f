import type { LongWork } from '#shared/long-work.ts';

/** Lets waiting input and drawing through. Not a timer or a frame: a covered window runs those once a second, or never. */
export function yieldToPage(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  return new Promise((resolve) => {
    port1.onmessage = () => resolve(port1.close());
    port2.postMessage(null);
  });
}

const LONGEST_FRAME_MS = 100;

/** Before long work that can't yield: what the user has just done shows first. A covered window isn't waited for. */
export function nextPaint(): Promise<void> {
  if (document.hidden) return yieldToPage();
  return new Promise<void>((resolve) => {
    requestAnimationFrame(() => resolve());
    setTimeout(resolve, LONGEST_FRAME_MS);
  }).then(yieldToPage);
}

const SLICE_MS = 10;

/** For long work in small steps: to be awaited after each. */
export function createSlices(): () => Promise<void> {
  let begun = performance.now();
  return async () => {
    if (performance.now() - begun < SLICE_MS) return;
    await yieldToPage();
    begun = performance.now();
  };
}

export async function doInSlices<Result>(work: LongWork<Result>, sliceMs = SLICE_MS): Promise<Result> {
  for (let sliceEnds = performance.now() + sliceMs; ; ) {
    const step = work.next();
    if (step.done) return step.value;
    if (performance.now() < sliceEnds) continue;
    await yieldToPage();
    sliceEnds = performance.now() + sliceMs;
  }
}
