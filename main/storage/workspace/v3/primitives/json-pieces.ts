// The JSON text of a value that may be longer than a string can be.

import { isObject } from '#shared/unknown-values.ts';
import { demand } from './segment-error.ts';

/**
 * Counted in UTF-16 code units, not bytes, so a full piece can take up to three times as many
 * bytes in UTF-8, and more once escaped.
 */
const PIECE_UNITS = 16_384;

/** No piece ends between the halves of a character. */
export function* textPieces(text: string): Generator<string> {
  for (let start = 0; start < text.length; ) {
    let end = start + PIECE_UNITS;
    // A value above 0xffff means that a pair starts on the last unit, so the cut moves back by
    // one. Past the end of the text there is no code point, and 0 leaves the end alone.
    if ((text.codePointAt(end - 1) ?? 0) > 0xffff) end -= 1;
    yield text.slice(start, end);
    start = end;
  }
}

export function* encodeJsonPieces(value: unknown): Generator<Buffer> {
  demand(!isAbsent(value), 'QAV_V3_JSON_INVALID', '载荷不能是 undefined、函数或 Symbol');
  // Holds the objects still open on the way down, not all that were met, so one object may stand
  // in two places without counting as a circle.
  const ancestors = new Set<object>();
  let pending = '';

  function take(): Buffer {
    const piece = Buffer.from(pending);
    pending = '';
    return piece;
  }

  /** Nearly all values are short, and a generator for each would cost more than writing it. */
  function writeIfShort(part: unknown): boolean {
    if (isObject(part) || (typeof part === 'string' && part.length > PIECE_UNITS)) return false;
    demand(typeof part !== 'bigint', 'QAV_V3_JSON_INVALID', '载荷不能包含 BigInt');
    // In a list, undefined, a function or a symbol becomes null, as in standard JSON.
    pending += JSON.stringify(part) ?? 'null';
    return true;
  }

  function* writeLong(part: unknown): Generator<Buffer> {
    if (!isObject(part)) {
      pending += '"';
      for (const piece of textPieces(String(part))) {
        // Each piece is escaped alone and loses its own quotes. This joins up because no pair is
        // split: a lone half would be written as an escape.
        pending += JSON.stringify(piece).slice(1, -1);
        yield take();
      }
      pending += '"';
      return;
    }
    demand(!ancestors.has(part), 'QAV_V3_JSON_INVALID', '载荷包含循环引用');
    ancestors.add(part);
    const isList = Array.isArray(part);
    let separator = '';
    pending += isList ? '[' : '{';
    for (const key of isList ? part.keys() : Object.keys(part)) {
      const member = part[key];
      if (!isList && isAbsent(member)) continue;
      pending += isList ? separator : `${separator}${JSON.stringify(key)}:`;
      separator = ',';
      if (!writeIfShort(member)) yield* writeLong(member);
      if (pending.length >= PIECE_UNITS) yield take();
    }
    pending += isList ? ']' : '}';
    ancestors.delete(part);
  }

  if (!writeIfShort(value)) yield* writeLong(value);
  yield take();
}

function isAbsent(value: unknown): boolean {
  return value === undefined || typeof value === 'function' || typeof value === 'symbol';
}
