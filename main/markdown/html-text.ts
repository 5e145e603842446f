/*
 * Ties each stretch of an HTML node's decoded text to the source it came from. Text equal to its
 * source is mapped at once; otherwise source and value are walked side by side and cut into
 * segments. If the two disagree anywhere, the whole value is mapped as one inexact range.
 */
import { readReference } from './character-references.ts';
import { type LocatedText, matchAt, type ValueSegment, wholeText } from './value-location.ts';

/** At the start of a line; the value has a blank there. */
const QUOTE_MARK = />[ \t]?/y;

/** Maps the decoded text of an HTML text node onto its source. */
export function locateHtmlText(source: string, value: string, sourceStart: number): LocatedText {
  const range = { start: sourceStart, end: sourceStart + source.length };
  if (source === value) return wholeText(value, range, true);
  const read = readHtmlText(source, value, sourceStart);
  if (!read) return wholeText(value, range, false);
  const { text, segments } = read;
  return {
    ...wholeText(
      text,
      range,
      segments.every(({ exact }) => exact),
    ),
    segments,
  };
}

/**
 * With the source "a&amp;b" at 0 and the value "a&b", "a" is exact at 0 to 1, "&" inexact at 1 to
 * 6, and "b" exact at 6 to 7.
 */
function readHtmlText(
  source: string,
  value: string,
  sourceStart: number,
): { text: string; segments: ValueSegment[] } | undefined {
  const segments: ValueSegment[] = [];
  let run: ValueSegment | undefined;
  let text = '';
  let at = 0;
  let index = 0;
  while (index < value.length) {
    const mark = value[index] === ' ' ? matchAt(QUOTE_MARK, source, at) : '';
    if (mark) {
      index += mark.length;
      at += mark.length;
      // The mark is left out of the text, so what stands before and after it can't share a
      // segment.
      run = undefined;
      continue;
    }
    const start = sourceStart + at;
    // Asked first: the "&" that "&amp;" stands for equals the one that it begins with.
    const piece = readChangedPiece(source, at, value, index);
    if (!piece && source[at] !== value[index]) return undefined;
    const { characters, length } = piece ?? { characters: 1, length: 1 };
    if (!run || piece) {
      run = { start: text.length, end: text.length, sourceStart: start, sourceEnd: start, exact: !piece };
      segments.push(run);
    }
    text += value.slice(index, index + characters);
    index += characters;
    at += length;
    run.end = text.length;
    run.sourceEnd = start + length;
    // A changed piece keeps a segment to itself, as offsets inside it don't match the source one
    // to one.
    if (piece) run = undefined;
  }
  return { text, segments };
}

function readChangedPiece(source: string, at: number, value: string, index: number) {
  // The HTML parser makes one line feed of the pair.
  if (value[index] === '\n' && source.startsWith('\r\n', at)) return { characters: 1, length: 2 };
  return source[at] === '&' ? readReference(source, at, value, index) : undefined;
}
