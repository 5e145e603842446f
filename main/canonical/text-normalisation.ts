// The one text normalisation of the contracts. It collapses white space and records where every character
// that stays came from, so that each offset leads back to the text as the file gave it.
import type { OffsetMap, OffsetSegment } from '../../src/shared/pdf/source-page.ts';

export interface NormalizedText {
  text: string;
  segments: OffsetSegment[];
}

type CodeRange = [first: number, last: number];

const CJK_RANGES: CodeRange[] = [
  [0x4e00, 0x9fff],
  [0x3400, 0x4dbf],
  [0x3040, 0x30ff],
  [0xac00, 0xd7af],
  // The ideographic space U+3000 is white space, not a character of the script.
  [0x3001, 0x303f],
];
const ZERO_WIDTH = new Set([0x200b, 0x200c, 0x200d, 0xfeff]);
const HORIZONTAL_SPACES = new Set([' ', '\t', '\u3000']);
const LINE_BREAKS = new Set(['\n', '\r']);

export function isCjk(character: string): boolean {
  const code = character.codePointAt(0);
  return code !== undefined && CJK_RANGES.some(([first, last]) => code >= first && code <= last);
}

export function isZeroWidth(character: string): boolean {
  const code = character.codePointAt(0);
  return code !== undefined && ZERO_WIDTH.has(code);
}

export function normalizeText(text: string): NormalizedText {
  const output: string[] = [];
  const segments: OffsetSegment[] = [];
  let length = 0;
  let last = '';
  // Raw offset where an open run of white space begins, or -1.
  let spaces = -1;
  let lineBreak = -1;

  const write = (character: string, rawStart: number): void => {
    const tail = segments.at(-1);
    if (tail?.rawEnd === rawStart) {
      tail.normalizedEnd += character.length;
      tail.rawEnd += character.length;
    } else {
      segments.push({
        normalizedStart: length,
        normalizedEnd: length + character.length,
        rawStart,
        rawEnd: rawStart + character.length,
      });
    }
    output.push(character);
    length += character.length;
    last = character;
  };
  const flushSpaces = (next: string): void => {
    if (spaces >= 0 && last && next && !isCjk(last) && !isCjk(next)) write(' ', spaces);
    spaces = -1;
  };
  const flushLineBreak = (): void => {
    if (lineBreak >= 0 && last) write('\n', lineBreak);
    lineBreak = -1;
  };

  let offset = 0;
  for (const character of text) {
    if (LINE_BREAKS.has(character)) {
      flushSpaces('');
      if (lineBreak < 0) lineBreak = offset;
    } else if (HORIZONTAL_SPACES.has(character)) {
      flushLineBreak();
      if (spaces < 0) spaces = offset;
    } else if (!isZeroWidth(character)) {
      flushSpaces(character);
      flushLineBreak();
      write(character, offset);
    }
    offset += character.length;
  }
  return { text: output.join(''), segments };
}

export function offsetMapFromSegments(normalized: string, segments: OffsetSegment[]): OffsetMap {
  const [only] = segments;
  const whole =
    segments.length === 1 &&
    only.normalizedStart === 0 &&
    only.rawStart === 0 &&
    only.normalizedEnd === normalized.length &&
    only.rawEnd === normalized.length;
  return normalized === '' || whole ? { identity: true } : { identity: false, segments };
}

/** The map through `outer` first and `inner` after it: canonical text to raw text. */
export function composeOffsetMaps(outer: OffsetMap, inner: OffsetMap): OffsetMap {
  if (outer.identity) return inner;
  if (inner.identity) return outer;
  const through = [...inner.segments].sort((a, b) => a.normalizedStart - b.normalizedStart);
  const segments: OffsetSegment[] = [];
  for (const { normalizedStart, rawStart, rawEnd } of outer.segments) {
    for (let index = firstReaching(through, rawStart); index < through.length; index++) {
      const target = through[index];
      if (target.normalizedStart >= rawEnd) break;
      const from = Math.max(rawStart, target.normalizedStart);
      const to = Math.min(rawEnd, target.normalizedEnd);
      if (from >= to) continue;
      segments.push({
        normalizedStart: normalizedStart + (from - rawStart),
        normalizedEnd: normalizedStart + (to - rawStart),
        rawStart: proportionalOffset(target, from),
        rawEnd: proportionalOffset(target, to),
      });
    }
  }
  segments.sort((a, b) => a.normalizedStart - b.normalizedStart);
  return { identity: false, segments };
}

/** Index of the first segment that ends after the offset, in segments that are in order. */
function firstReaching(segments: OffsetSegment[], offset: number): number {
  let low = 0;
  let high = segments.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (segments[middle].normalizedEnd > offset) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Where a normalised offset inside a segment lies in the raw text. */
function proportionalOffset(segment: OffsetSegment, offset: number): number {
  const share = (offset - segment.normalizedStart) / (segment.normalizedEnd - segment.normalizedStart);
  return segment.rawStart + Math.round(share * (segment.rawEnd - segment.rawStart));
}
