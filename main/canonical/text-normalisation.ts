// The one text normalisation of the contracts. It collapses white space and records where every character
// that stays came from, so that each offset leads back to the text as the file gave it.
import { isGenderAt } from '#main/entities/people/gender.ts';
import type { OffsetMap, OffsetSegment } from '#shared/pdf/source-page.ts';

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

const TAB = 0x09;
const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;
const SPACE = 0x20;
const IDEOGRAPHIC_SPACE = 0x3000;

type CharacterKind = 'text' | 'zero-width' | 'space' | 'line-break';

function kindOf(code: number): CharacterKind {
  if (code === SPACE || code === TAB || code === IDEOGRAPHIC_SPACE) return 'space';
  if (code === LINE_FEED || code === CARRIAGE_RETURN) return 'line-break';
  return (code >= 0x200b && code <= 0x200d) || code === 0xfeff ? 'zero-width' : 'text';
}

function isCjkCode(code: number): boolean {
  return CJK_RANGES.some(([first, last]) => code >= first && code <= last);
}

export function isCjk(character: string): boolean {
  return character !== '' && isCjkCode(character.charCodeAt(0));
}

export function isZeroWidth(character: string): boolean {
  return character !== '' && kindOf(character.charCodeAt(0)) === 'zero-width';
}

/** In half widths, as is the width of every other blank. */
const WORD_GAP = 4;
const WIDTHS: Record<number, number> = { [SPACE]: 1, [IDEOGRAPHIC_SPACE]: 2, [TAB]: WORD_GAP };
/** 北京市　　朝阳区, 岚峰矿业　　有限公司: the rules know an address or an organisation only in one piece. */
const PLACE = /[省市区县镇乡村路街道巷]/;
const LEGAL_FORM = /^(?:有限|股份|集团|公司)/;
/** What may stand behind a single blank within the name of an organisation: 中国银行　海淀支行 */
export const REST_OF_ORGANISATION =
  /[\u4e00-\u9fff]{0,20}(?:公司|集团|企业|事务所|银行|[支分]行|中心|委员会|大学|学校|[院局厂])/;

/**
 * 姚　远　　连　战: narrow blanks spread a name and wide ones stand between two. 张　　三 is one all the same, since
 * neither of its halves is a word.
 */
export function isBetweenWords(text: string, start: number, end: number): boolean {
  let width = 0;
  for (let at = start; at < end; at++) width += WIDTHS[text.charCodeAt(at)] ?? 0;
  if (isGenderAt(text, end, () => isWord(text, start - 1, -1, width))) return true;
  return (
    width >= WORD_GAP &&
    isWord(text, start - 1, -1, width) &&
    isWord(text, end, 1, width) &&
    !PLACE.test(text[start - 1]) &&
    !LEGAL_FORM.test(text.slice(end, end + 2))
  );
}

/** Whether two characters follow in this direction before a blank as wide as this. */
function isWord(text: string, from: number, step: 1 | -1, width: number): boolean {
  let characters = 0;
  let blank = 0;
  for (let at = from; characters < 2; at += step) {
    const code = text.charCodeAt(at);
    if (isCjkCode(code)) {
      characters++;
      blank = 0;
    } else {
      blank += WIDTHS[code] ?? width;
      if (blank >= width) return false;
    }
  }
  return true;
}

export function normalizeText(text: string): NormalizedText {
  const pieces: string[] = [];
  const segments: OffsetSegment[] = [];
  let length = 0;
  // The last character written, or NaN.
  let last = Number.NaN;
  // Raw offset where an open run of white space begins, or -1.
  let spaces = -1;
  let lineBreak = -1;

  const write = (piece: string, rawStart: number): void => {
    const tail = segments.at(-1);
    if (tail?.rawEnd === rawStart) {
      tail.normalizedEnd += piece.length;
      tail.rawEnd += piece.length;
    } else {
      segments.push({
        normalizedStart: length,
        normalizedEnd: length + piece.length,
        rawStart,
        rawEnd: rawStart + piece.length,
      });
    }
    pieces.push(piece);
    length += piece.length;
    last = piece.charCodeAt(piece.length - 1);
  };
  const flushLineBreak = (): void => {
    if (lineBreak >= 0 && length > 0) write('\n', lineBreak);
    lineBreak = -1;
  };

  for (let offset = 0; offset < text.length; ) {
    const code = text.charCodeAt(offset);
    const kind = kindOf(code);
    const start = offset++;
    if (kind === 'line-break') {
      // Spaces before a line break go.
      spaces = -1;
      if (lineBreak < 0) lineBreak = start;
    } else if (kind === 'space') {
      flushLineBreak();
      if (spaces < 0) spaces = start;
    } else if (kind === 'text') {
      while (offset < text.length && kindOf(text.charCodeAt(offset)) === 'text') offset++;
      const isBlankKept = () => (!isCjkCode(last) && !isCjkCode(code)) || isBetweenWords(text, spaces, start);
      if (spaces >= 0 && length > 0 && isBlankKept()) write(' ', spaces);
      spaces = -1;
      flushLineBreak();
      write(text.slice(start, offset), start);
    }
  }
  return { text: pieces.length === 1 ? pieces[0] : pieces.join(''), segments };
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

/** Passport⏎No. and 04 Apr⏎2026, but not wangxiaoming⏎1988 */
const TWO_WORDS = /(?:^|\s)[A-Za-z]*[a-z][.,]?\n(?!\S*[@_\d])[A-Za-z(]|\s[A-Za-z]+\n\d/;
const LONGEST_WORD = 40;

/** Whether a blank stood between two lines of a cell before it wrapped. */
export const areTwoWords = (upper: string, lower: string): boolean =>
  TWO_WORDS.test(`${upper.slice(-LONGEST_WORD)}\n${lower}`);
