import type { TextSpan } from './pii-match.ts';

/** Whether the spans leave no character of the place open between them. */
export function holdTogether(spans: readonly TextSpan[], { start, end }: TextSpan): boolean {
  let open = start;
  for (const span of spans.toSorted((a, b) => a.start - b.start)) {
    if (span.start > open) break;
    open = Math.max(open, span.end);
  }
  return open >= end;
}
