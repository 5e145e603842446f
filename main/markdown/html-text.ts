import { readReference } from './character-references.ts';
import { type LocatedText, type ValueSegment, wholeText } from './value-location.ts';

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
    const { characters, length } = piece ?? { characters: 1, length: 1 };
    if (!run || piece) {
      run = { start: index, end: index, sourceStart: start, sourceEnd: start, exact: !piece };
      segments.push(run);
    }
    index += characters;
    at += length;
    run.end = index;
    run.sourceEnd = start + length;
    if (piece) run = undefined;
  }
  return segments;
}

function readChangedPiece(source: string, at: number, value: string, index: number) {
  if (value[index] === '\n' && source.startsWith('\r\n', at)) return { characters: 1, length: 2 };
  return source[at] === '&' ? readReference(source, at, value, index) : undefined;
}
