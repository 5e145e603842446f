import type { WebRequest } from './types.ts';

type RequestFilter = (request: WebRequest) => boolean;

let filter: RequestFilter | null = null;

/**
 * Hears of every request to the web that a window attempts, and answers whether it would let it through. The
 * windows' own policy refuses them all: a page has nothing to fetch there.
 */
export function setRequestFilter(next: RequestFilter | null): void {
  filter = next;
}

/** A window has tried to reach the web, and was refused. */
export function reportRequest(request: WebRequest): void {
  try {
    filter?.(request);
  } catch {
    // The request has been refused already.
  }
}
