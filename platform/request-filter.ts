import type { WebRequest } from './types.ts';

type RequestFilter = (request: WebRequest) => boolean;

let filter: RequestFilter | null = null;
const counts = { seen: 0, refused: 0 };

/**
 * The one filter on every request of every window that leaves this machine: true lets it through. What it
 * throws refuses. The page's content security policy refuses remote sources in any case; the filter is then
 * asked as well, so that its counts are complete.
 */
export function setRequestFilter(next: RequestFilter | null): void {
  filter = next;
}

export function mayRequest(request: WebRequest): boolean {
  counts.seen += 1;
  let isAllowed = true;
  try {
    isAllowed = filter?.(request) ?? true;
  } catch {
    isAllowed = false;
  }
  if (!isAllowed) counts.refused += 1;
  return isAllowed;
}

/** Requests that the filter saw and refused since the start. */
export function requestCounts(): { seen: number; refused: number } {
  return { ...counts };
}
