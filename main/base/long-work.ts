import { setImmediate as nextTurn } from 'node:timers/promises';

/**
 * Work that takes long on a large document, and stops now and then. The window and its cancel button are served by the
 * same thread: whoever runs the work lets them in at these places.
 */
export type LongWork<Result> = Generator<undefined, Result, void>;

const TURN_MS = 20;

export function doAtOnce<Result>(work: LongWork<Result>): Result {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}

/** `throwIfCancelled` is asked whenever other work has had its turn, and at the end. */
export async function doInTurns<Result>(
  work: LongWork<Result>,
  throwIfCancelled: () => void,
): Promise<Result> {
  const letOthersIn = turnTaker();
  for (;;) {
    const step = work.next();
    if (step.done) {
      throwIfCancelled();
      return step.value;
    }
    const pause = letOthersIn();
    if (!pause) continue;
    await pause;
    throwIfCancelled();
  }
}

/** To be called in a long loop: it waits only when the others have had no turn for a while. */
export function turnTaker(): () => Promise<void> | undefined {
  // Nobody knows how long the caller has worked already.
  let turnEnds = 0;
  return () => {
    if (performance.now() < turnEnds) return undefined;
    return nextTurn().then(() => {
      turnEnds = performance.now() + TURN_MS;
    });
  };
}
