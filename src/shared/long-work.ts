/**
 * Work that takes long on a large document, and stops now and then. The same thread serves the window: whoever runs the
 * work lets others in at these places.
 */
export type LongWork<Result> = Generator<undefined, Result, void>;

/** Of very short steps so many go together: to stop after each would take longer than the steps. */
export const SHORT_STEPS = 100;

export function doAtOnce<Result>(work: LongWork<Result>): Result {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}
