import { setImmediate as nextTurn } from 'node:timers/promises';
import type { LongWork } from '#shared/long-work.ts';

const TURN_MS = 20;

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
