// The parser hands out values without escapes, character references and line-end forms. Here each value is found again
// in its source.
import { readReference } from './character-references.ts';

/** Part of a value and the stretch of source that it was read from. */
export interface ValueSegment {
  start: number;
  end: number;
  sourceStart: number;
  sourceEnd: number;
  /** Both hold the same characters one for one. */
  exact: boolean;
}

export interface LocatedText {
  value: string;
  sourceStart: number;
  sourceEnd: number;
  exact: boolean;
  segments: ValueSegment[];
}

export interface SourceRange {
  start: number;
  end: number;
}

/** Text made of one repeated character fits nearly everywhere; past this effort per character it has no clear place. */
const MOST_READS_PER_CHARACTER = 64;
const ASCII_PUNCTUATION = /[!-/:-@[-`{-~]/;
const BLANKS = /[ \t]*/y;
const LINE_START = /[ \t>]*/y;

/** A text that stands for its stretch of source as a whole. */
export function wholeText(value: string, { start, end }: SourceRange, exact: boolean): LocatedText {
  const segments = value ? [{ start: 0, end: value.length, sourceStart: start, sourceEnd: end, exact }] : [];
  return { value, sourceStart: start, sourceEnd: end, exact, segments };
}

/** Part of a text that ends within no segment but exact ones. */
export function cutText({ value, segments }: LocatedText, start: number, end: number): LocatedText {
  const own = segments
    .filter((segment) => segment.start < end && segment.end > start)
    .map((segment) => {
      const [from, to] = [Math.max(start, segment.start), Math.min(end, segment.end)];
      return {
        ...segment,
        start: from - start,
        end: to - start,
        sourceStart: segment.sourceStart + from - segment.start,
        sourceEnd: segment.sourceEnd + to - segment.end,
      };
    });
  return textOfSegments(value.slice(start, end), own);
}

function textOfSegments(value: string, segments: ValueSegment[]): LocatedText {
  const [{ sourceStart } = { sourceStart: 0 }] = segments;
  const sourceEnd = segments.at(-1)?.sourceEnd ?? sourceStart;
  return { value, sourceStart, sourceEnd, exact: segments.every(({ exact }) => exact), segments };
}

export function locateSourceValue(source: string, value: string, range: SourceRange): LocatedText {
  if (!value) return wholeText('', { start: range.start, end: range.start }, true);
  const stretch = source.slice(range.start, range.end);
  const first = stretch.indexOf(value);
  if (first >= 0 && stretch.indexOf(value, first + 1) < 0) {
    const start = range.start + first;
    return wholeText(value, { start, end: start + value.length }, true);
  }
  const segments = readDecodedValue(source, value, range) ?? findEscapedValue(source, value, range);
  return segments ? textOfSegments(value, segments) : wholeText(value, range, false);
}

/** A text with character references fills its range. In code, "&amp;" is what it reads as, and doesn't fit. */
function readDecodedValue(source: string, value: string, range: SourceRange): ValueSegment[] | undefined {
  if (!source.slice(range.start, range.end).includes('&')) return undefined;
  const segments = readEscapedValue(source, value, range, { left: Number.POSITIVE_INFINITY }, true);
  return segments?.at(-1)?.sourceEnd === range.end ? segments : undefined;
}

/** Nothing when the value has no place or more than one. */
function findEscapedValue(source: string, value: string, range: SourceRange): ValueSegment[] | undefined {
  const starts = source.slice(range.start, Math.max(range.start, range.end - value.length) + 1);
  const effort = { left: MOST_READS_PER_CHARACTER * (range.end - range.start) };
  let found: ValueSegment[] | undefined;
  for (let at = starts.indexOf(value[0]); at >= 0; at = starts.indexOf(value[0], at + 1)) {
    const start = range.start + at;
    const segments = readEscapedValue(source, value, { start, end: range.end }, effort);
    if (effort.left < 0) return undefined;
    // Read from an escaped backslash or from the one before it, it is the same place.
    if (!segments || segments[0].sourceStart === found?.[0].sourceStart) continue;
    if (found) return undefined;
    found = segments;
  }
  return found;
}

function readEscapedValue(
  source: string,
  value: string,
  range: SourceRange,
  effort: { left: number },
  decodes = false,
): ValueSegment[] | undefined {
  // Most places are given up at their first character, so nothing is made before one fits.
  let segments: ValueSegment[] | undefined;
  let run: ValueSegment | undefined;
  let at = range.start;
  for (let index = 0; index < value.length; index++, at++) {
    effort.left--;
    const character = value[index];
    // Asked first: the "&" that "&amp;" stands for equals the one that it begins with.
    const reference = decodes && source[at] === '&' ? readReference(source, at, value, index) : undefined;
    if (reference) {
      const { characters, length } = reference;
      segments ??= [];
      segments.push({
        start: index,
        end: index + characters,
        sourceStart: at,
        sourceEnd: at + length,
        exact: false,
      });
      run = undefined;
      index += characters - 1;
      at += length - 1;
      continue;
    }
    const margin = droppedMargin(source, at, value, index);
    if (margin > 0) {
      at += margin;
      effort.left -= margin;
      run = undefined;
    }
    if (source[at + 1] === character && isLeftOut(source[at], character)) {
      at++;
      run = undefined;
    }
    if (at >= range.end || source[at] !== character || effort.left < 0) return undefined;
    if (!run) {
      run = { start: index, end: index, sourceStart: at, sourceEnd: at, exact: true };
      segments ??= [];
      segments.push(run);
    }
    run.end++;
    run.sourceEnd++;
  }
  return segments;
}

/** The blanks at the end of a line, and the marks of a quote or a list item at the start of the next. */
function droppedMargin(source: string, at: number, value: string, index: number): number {
  if (value[index - 1] === '\n') return droppedLineStart(source, at, value, index);
  return index > 0 && '\r\n'.includes(value[index]) ? matchAt(BLANKS, source, at).length : 0;
}

/** The lines of quotes, lists and indented code begin with marks that the text lacks. */
export function droppedLineStart(source: string, at: number, text: string, index: number): number {
  const written = matchAt(LINE_START, source, at);
  const kept = matchAt(LINE_START, text, index);
  return written.endsWith(kept) ? written.length - kept.length : 0;
}

export function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0] ?? '';
}

function isLeftOut(character: string, next: string): boolean {
  return character === '\\' ? ASCII_PUNCTUATION.test(next) : character === '\r' && next === '\n';
}
