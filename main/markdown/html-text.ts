import { decodeHTML } from 'entities/decode';
import { type LocatedText, type ValueSegment, wholeText } from './value-location.ts';

/** "&nbsp;", "&#20013;", "&#x4E2D", within the 64 characters that a reference may take. */
const CHARACTER_REFERENCE = /&(?:#x[0-9a-f]{1,60}|#[0-9]{1,61}|[a-z][a-z0-9]{1,61});?/iy;

/** Maps the decoded text of an HTML text node onto its source. */
export function locateHtmlText(source: string, value: string, sourceStart: number): LocatedText {
  const range = { start: sourceStart, end: sourceStart + source.length };
  if (source === value) return wholeText(value, range, true);
  const segments = readHtmlText(source, value, sourceStart);
  if (!segments) return wholeText(value, range, false);
  return {
    ...wholeText(
      value,
      range,
      segments.every(({ exact }) => exact),
    ),
    segments,
  };
}

function readHtmlText(source: string, value: string, sourceStart: number): ValueSegment[] | undefined {
  const segments: ValueSegment[] = [];
  let run: ValueSegment | undefined;
  let at = 0;
  let index = 0;
  while (index < value.length) {
    const start = sourceStart + at;
    // Asked first: the "&" that "&amp;" stands for equals the one that it begins with.
    const piece = readChangedPiece(source, at, value, index);
    if (!piece && source[at] !== value[index]) return undefined;
    const { sourceLength, valueLength } = piece ?? { sourceLength: 1, valueLength: 1 };
    if (!run || piece) {
      run = { start: index, end: index, sourceStart: start, sourceEnd: start, exact: !piece };
      segments.push(run);
    }
    index += valueLength;
    at += sourceLength;
    run.end = index;
    run.sourceEnd = start + sourceLength;
    if (piece) run = undefined;
  }
  return segments;
}

function readChangedPiece(
  source: string,
  at: number,
  value: string,
  index: number,
): { sourceLength: number; valueLength: number } | undefined {
  if (value[index] === '\n' && source.startsWith('\r\n', at)) return { sourceLength: 2, valueLength: 1 };
  if (source[at] !== '&') return undefined;
  CHARACTER_REFERENCE.lastIndex = at;
  const reference = CHARACTER_REFERENCE.exec(source)?.[0];
  if (!reference) return undefined;
  const decoded = decodeHTML(reference);
  if (decoded === reference || !value.startsWith(decoded, index)) return undefined;
  return { sourceLength: reference.length, valueLength: decoded.length };
}
