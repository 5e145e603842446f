import type { TextSpan } from './entities/pii-match.ts';

/** What is left of a span beside the characters that are taken. */
export function freeParts(taken: Uint8Array, { start, end }: TextSpan): TextSpan[] {
  const own = taken.subarray(start, end);
  const parts: TextSpan[] = [];
  for (let from = own.indexOf(0); from >= 0; ) {
    const next = own.indexOf(1, from);
    const to = next < 0 ? own.length : next;
    parts.push({ start: start + from, end: start + to });
    from = own.indexOf(0, to);
  }
  return parts;
}
