import type { TextSpan } from '#shared/entities/pii-match.ts';

export interface SpanCover {
  add(span: TextSpan): void;
  /** Whether the span shares a character with one that was added. */
  touches(span: TextSpan): boolean;
}

/** Remembers which characters of a text are taken; asking costs no more than the length of the span asked for. */
export function createSpanCover(textLength: number): SpanCover {
  const covered = new Uint8Array(textLength);
  return {
    add: ({ start, end }) => {
      covered.fill(1, Math.max(0, start), Math.max(0, end));
    },
    touches: ({ start, end }) => covered.subarray(Math.max(0, start), Math.max(0, end)).includes(1),
  };
}
