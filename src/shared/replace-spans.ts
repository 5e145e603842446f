import type { TextSpan } from './entities/pii-match.ts';

export interface Replacement extends TextSpan {
  replacement: string;
}

/** They come in their order in the text. One that begins within the one before goes with it, so that no end of it stays. */
export function replaceSpans(text: string, spans: readonly Replacement[]): string {
  let written = '';
  let done = 0;
  for (const { start, end, replacement } of spans) {
    if (start >= done) written += text.slice(done, start) + replacement;
    done = Math.max(done, end);
  }
  return written + text.slice(done);
}
