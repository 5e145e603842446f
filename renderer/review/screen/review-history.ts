// What the user has done to the documents of the session, newest last. One list, so that what it may hold on to is
// bounded however many documents there are; Ctrl+Z takes back the last step of the document on screen.
import { defineStore } from 'pinia';

const MOST_STEPS = 500;
const MOST_RECORDS = 400_000;

export interface ReviewStep {
  /** Of every document that it changed. */
  documentIds: readonly string[];
  /** How many records it holds on to. */
  size: number;
  /** Given where the step is not the view's own: takes it back in all its documents, and answers what to tell the user. */
  takeBack?(): string | Promise<string>;
  /** Beside `takeBack`: what is no longer masked then. */
  unmasks?: readonly { id: string }[];
}

export const useReviewHistory = defineStore('review-history', () => {
  let steps: ReviewStep[] = [];

  function record(step: ReviewStep): void {
    if (step.size === 0) return;
    steps.push(step);
    let held = steps.reduce((sum, { size }) => sum + size, 0);
    // The last one can be taken back, however large it is.
    while (steps.length > 1 && (held > MOST_RECORDS || steps.length > MOST_STEPS))
      held -= steps.shift()?.size ?? 0;
  }

  function takeLast(documentId: string): ReviewStep | undefined {
    const at = steps.findLastIndex(({ documentIds }) => documentIds.includes(documentId));
    return at < 0 ? undefined : steps.splice(at, 1)[0];
  }

  /** For documents that have left. A file that is picked again has the same id, but none of these steps. */
  function forget(left: readonly string[]): void {
    steps = steps
      .map((step) => ({ ...step, documentIds: step.documentIds.filter((id) => !left.includes(id)) }))
      .filter(({ documentIds }) => documentIds.length > 0);
  }

  return { record, takeLast, forget };
});
