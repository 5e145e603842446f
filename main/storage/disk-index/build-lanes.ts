import { abortedError, checkAbort } from './index-error.ts';

/** Each build holds megabytes of records, so the whole back end runs one at a time in each lane. */
const laneEnds = { default: Promise.resolve(), 'interactive-review': Promise.resolve() };

export function runExclusiveIndexBuild<Result>(
  lane: keyof typeof laneEnds,
  signal: AbortSignal | undefined,
  build: () => Promise<Result>,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    checkAbort(signal);
    const giveUp = () => reject(abortedError());
    signal?.addEventListener('abort', giveUp, { once: true });
    laneEnds[lane] = laneEnds[lane]
      .then(() => {
        // From here on the build answers for itself, after it has cleared up.
        signal?.removeEventListener('abort', giveUp);
        checkAbort(signal);
        return build();
      })
      .then(resolve, reject);
  });
}
