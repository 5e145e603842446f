// Blanks and dashes that a reader doesn't tell apart, and the forms of a text that ignore them.
import { NARROW_MARK_OF } from '#shared/narrow-marks.ts';
import { withoutRadicals } from '#shared/pdf/radicals.ts';
import { UNSEEN } from '#shared/unseen.ts';

/** One blank-like character, as part of a pattern. */
export const BLANK_CLASS = `[\\s${UNSEEN}]`;
const BLANK = new RegExp(BLANK_CLASS);
const BLANKS = new RegExp(`${BLANK_CLASS}+`, 'g');

const COMPACT_DASH_CODES: ReadonlySet<number> = new Set([
  0x2010, 0x2011, 0x2012, 0x2013, 0x2014, 0x2015, 0x2212, 0xfe58, 0xfe63, 0xff0d,
]);
const DASHES = /[\u2010-\u2015\u2212\ufe58\ufe63\uff0d]/g;
const HYPHEN_CODE = 45;

const WIDE_MARKS = /[（），。：；]/g;

/** Few enough to be the arguments of one call. */
const CHUNK_UNITS = 32768;

export interface CompactTextIndex {
  normalized: string;
  /** For each code unit of `normalized`, its offset in the source text. */
  normalizedToSource: Uint32Array;
}

export function withoutBlanks(text: string): string {
  return text.replace(BLANKS, '');
}

/** Characters that look the same count as one too. As long as the text that came in. */
export function foldPunctuation(text: string): string {
  return withoutRadicals(text).replace(WIDE_MARKS, (mark) => NARROW_MARK_OF[mark]);
}

export function compactText(text: string): string {
  return withoutBlanks(text).replace(DASHES, '-');
}

/** The form in which a finding is looked for in the drawn document. */
export function foldAnchorText(text: string): string {
  return foldPunctuation(compactText(text));
}

function isCompactBlankCode(code: number): boolean {
  if (code < 128) return code === 32 || (code >= 9 && code <= 13);
  // Nearly all of a Chinese text lies in this gap.
  if (code > 0x3000 && code < 0xfe00 && code !== 0x3164) return false;
  return BLANK.test(String.fromCharCode(code));
}

function foldDashCode(code: number): number {
  return COMPACT_DASH_CODES.has(code) ? HYPHEN_CODE : code;
}

function finishCompactText(
  chunks: readonly string[],
  pending: readonly number[],
  offsets: Uint32Array,
  kept: number,
): CompactTextIndex {
  return {
    normalized: chunks.join('') + String.fromCharCode(...pending),
    normalizedToSource: offsets.subarray(0, kept),
  };
}

export function buildCompactTextIndex(text: string): CompactTextIndex {
  const offsets = new Uint32Array(text.length);
  const chunks: string[] = [];
  let pending: number[] = [];
  let kept = 0;
  for (let offset = 0; offset < text.length; offset++) {
    const code = text.charCodeAt(offset);
    if (isCompactBlankCode(code)) continue;
    offsets[kept++] = offset;
    if (pending.push(foldDashCode(code)) < CHUNK_UNITS) continue;
    chunks.push(String.fromCharCode(...pending));
    pending = [];
  }
  return finishCompactText(chunks, pending, offsets, kept);
}

/** A text without its blank edges, and how long these were. */
export function splitBlankEdges(text: string): { core: string; leading: number; trailing: number } {
  let start = 0;
  let end = text.length;
  while (start < end && isCompactBlankCode(text.charCodeAt(start))) start++;
  while (end > start && isCompactBlankCode(text.charCodeAt(end - 1))) end--;
  return { core: text.slice(start, end), leading: start, trailing: text.length - end };
}
