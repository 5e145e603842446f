// A close of the window is never final until the page has had the chance to save the review work. The page
// answers a request by its id, so that a late or repeated answer can't close a window that works again.
import type { CloseResolution } from '#bridge/contract/window.ts';

export type CloseAttempt =
  | { action: 'allow-close' }
  | { action: 'focus-existing-request'; requestId: string }
  | { action: 'request-renderer'; requestId: string };

export type CloseOutcome =
  | { action: 'ignore'; reason: 'stale-or-duplicate' }
  | { action: 'retry-close' }
  | { action: 'remain-open'; reason: 'failed'; error?: CloseResolution['error'] }
  | { action: 'remain-open'; reason: 'cancel' };

export type CloseState = 'idle' | 'waiting-renderer' | 'allow-once';

export class CloseRequestCoordinator {
  #state: CloseState = 'idle';
  #activeRequestId: string | undefined;

  getState(): CloseState {
    return this.#state;
  }

  getActiveRequestId(): string | undefined {
    return this.#activeRequestId;
  }

  onCloseAttempt(makeRequestId: () => string): CloseAttempt {
    if (this.#state === 'allow-once') {
      this.#enter('idle');
      return { action: 'allow-close' };
    }
    if (this.#activeRequestId) {
      return { action: 'focus-existing-request', requestId: this.#activeRequestId };
    }
    const requestId = makeRequestId();
    if (!requestId) throw new Error('Close requestId cannot be empty');
    this.#enter('waiting-renderer', requestId);
    return { action: 'request-renderer', requestId };
  }

  resolve(resolution: CloseResolution): CloseOutcome {
    if (this.#state !== 'waiting-renderer' || resolution.requestId !== this.#activeRequestId) {
      return { action: 'ignore', reason: 'stale-or-duplicate' };
    }
    if (resolution.decision === 'allow') {
      this.#enter('allow-once');
      return { action: 'retry-close' };
    }
    this.#enter('idle');
    return resolution.decision === 'failed'
      ? { action: 'remain-open', reason: 'failed', error: resolution.error }
      : { action: 'remain-open', reason: 'cancel' };
  }

  /** The page that was asked has gone; its successor doesn't know the request. */
  forgetRequest(): void {
    if (this.#state === 'waiting-renderer') this.#enter('idle');
  }

  /** The user decided without the page. */
  allowWithoutPage(): void {
    this.#enter('allow-once');
  }

  #enter(state: CloseState, requestId?: string): void {
    this.#state = state;
    this.#activeRequestId = requestId;
  }
}
