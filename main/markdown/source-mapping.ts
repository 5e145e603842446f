// Leads from places in the scanned text back to the source.
import { countPatternOccurrences } from '#shared/literal-finder.ts';
import type { MarkdownSourceSegment } from '#shared/markdown/source-sidecar.ts';
import { readReference } from './character-references.ts';
import { droppedLineStart, matchAt, type SourceRange } from './value-location.ts';

export interface ScanSpan {
  scanStart: number;
  scanEnd: number;
}

/** For each character of a text, the stretch of source that it was written as. */
export interface TextAlignment {
  starts: Int32Array;
  ends: Int32Array;
}

const MARKUP_ONLY = /^[\s\\`*_{}[\]()#+\-.!>|~:=]*$/;
/** A line end with the blanks before it and the backslash of a hard break, or a "<br>". */
const LINE_END = /[ \t]*\\?\r?\n|<br\s{0,100}\/?>/iy;
/** "```json" above a code block or "`" before a code span, and what stands behind them. */
const FENCE = /(?:`{3,}|~{3,})[^\n`]*\n|`+/y;
const CLOSING_FENCE = /[ \t]*(?:\r?\n[ \t>]*)?(?:`+|~{3,})[ \t]*$/y;

/** Whether nothing is lost when the text between two pieces of a finding goes with them. */
export function isMarkupOnly(source: string): boolean {
  return MARKUP_ONLY.test(source);
}

export const countLiteralOccurrences = countPatternOccurrences;

/**
 * The spans that overlap a range, from a list in scan order. Where spans nest, one that starts before the range
 * may be missing.
 */
export function findOverlappingSpans<T extends ScanSpan>(
  spans: readonly T[],
  { scanStart, scanEnd }: ScanSpan,
): T[] {
  let low = 0;
  let high = spans.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (spans[middle].scanEnd > scanStart) high = middle;
    else low = middle + 1;
  }
  const found: T[] = [];
  for (let index = low; index < spans.length && spans[index].scanStart < scanEnd; index++) {
    if (spans[index].scanEnd > scanStart) found.push(spans[index]);
  }
  return found;
}

export function isInside(inner: ScanSpan, outer: ScanSpan): boolean {
  return inner.scanStart >= outer.scanStart && inner.scanEnd <= outer.scanEnd;
}

/** The source of the part of a range that lies in an exact segment. */
export function clipExactSegment(
  segment: MarkdownSourceSegment,
  { scanStart, scanEnd }: ScanSpan,
): SourceRange | undefined {
  const start = Math.max(scanStart, segment.scanStart);
  const end = Math.min(scanEnd, segment.scanEnd);
  const sameLength = segment.scanEnd - segment.scanStart === segment.sourceEnd - segment.sourceStart;
  if (start >= end || !segment.exact || !sameLength) return undefined;
  const shift = segment.sourceStart - segment.scanStart;
  return { start: start + shift, end: end + shift };
}

/** Reads a stretch of Markdown beside the text that it stands for; nothing when they part ways. */
export function alignEscapedText(source: string, text: string, isCode = false): TextAlignment | undefined {
  const starts = new Int32Array(text.length);
  const ends = new Int32Array(text.length);
  let at = isCode ? matchAt(FENCE, source, 0).length : 0;
  at += droppedLineStart(source, at, text, 0);
  let index = 0;
  while (index < text.length) {
    const step = readStep(source, at, text, index, isCode);
    if (!step) return undefined;
    starts.fill(at, index, index + step.characters);
    at += step.length;
    ends.fill(at, index, index + step.characters);
    index += step.characters;
  }
  const isWhole = at === source.length || (isCode && matchAt(CLOSING_FENCE, source, at) !== '');
  return isWhole ? { starts, ends } : undefined;
}

/** How many characters of the text a step gives, and how many of the source it reads. */
interface ReadingStep {
  characters: number;
  length: number;
}

function readStep(
  source: string,
  at: number,
  text: string,
  index: number,
  isCode: boolean,
): ReadingStep | undefined {
  if (text[index] === '\n') return readLineEnd(source, at, text, index);
  if (!isCode) return readCharacter(source, at, text, index);
  if (source[at] === text[index]) return { characters: 1, length: 1 };
  // A line end inside a code span is read as a blank.
  return text[index] === ' ' ? readLineEnd(source, at, text, index) : undefined;
}

function readCharacter(source: string, at: number, text: string, index: number): ReadingStep | undefined {
  if (source[at] === '\\' && source[at + 1] === text[index]) return { characters: 1, length: 2 };
  const reference = source[at] === '&' ? readReference(source, at, text, index) : undefined;
  if (reference) return reference;
  return source[at] === text[index] ? { characters: 1, length: 1 } : undefined;
}

function readLineEnd(source: string, at: number, text: string, index: number): ReadingStep | undefined {
  const lineEnd = matchAt(LINE_END, source, at);
  if (!lineEnd) return undefined;
  const length = lineEnd.length;
  return { characters: 1, length: length + droppedLineStart(source, at + length, text, index + 1) };
}

/** The source that a range of an aligned text comes from, in offsets of the aligned stretch. */
export function mapEscapedScanRange(
  { starts, ends }: TextAlignment,
  start: number,
  end: number,
): SourceRange | undefined {
  if (start < 0 || start >= end || end > starts.length) return undefined;
  return { start: starts[start], end: ends[end - 1] };
}
