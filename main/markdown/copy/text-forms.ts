// The forms in which a Markdown copy's texts are compared, with the way back from a form to its input.
import type { TextSpan } from '#shared/entities/pii-match.ts';

/** A folded text, and for each of its characters the stretch of the input that it came from. */
export interface CharIndex {
  text: string;
  starts: number[];
  ends: number[];
}

const DASH = /[\u2010-\u2015\u2212\uFE58\uFE63\uFF0D]/;
const DASHES = new RegExp(DASH, 'g');
const SPACE = /\s/;
const ZERO_WIDTH = /[\u200B-\u200D\uFEFF]/;
const ZERO_WIDTHS = /[\u200B-\u200D\uFEFF]+/g;
const BLANKS = /[\s\u200B-\u200D\uFEFF]+/g;
/** What a backslash protects in Markdown. */
const ESCAPED = /[\\`*_{}[\]()#+\-.!>|]/g;
/** A backslash with the sign that it protects. */
const ESCAPES = /\\([\\`*_{}[\]()#+\-.!>|])/g;
const EMPHASIS_SIGNS = /[*_~`]/g;

/** Plain letters and ideographs, which folding leaves as they are. */
const isPlain = (code: number) =>
  (code >= 0x4e00 && code <= 0x9fff) || (code >= 0x30 && code <= 0x39) || (code >= 0x41 && code <= 0x7a);

function foldCharacter(character: string): string {
  if (isPlain(character.charCodeAt(0))) return character;
  const folded = character.normalize('NFKC');
  if (DASH.test(folded)) return '-';
  if (folded === '（') return '(';
  return folded === '）' ? ')' : folded;
}

/** Folds what `skips` lets through, one code unit at a time. */
function foldedIndex(text: string, skips: (character: string, at: number) => boolean): CharIndex {
  const parts: string[] = [];
  const starts: number[] = [];
  const ends: number[] = [];
  for (let at = 0; at < text.length; at++) {
    const character = text[at];
    if (skips(character, at)) continue;
    const folded = foldCharacter(character);
    parts.push(folded);
    for (let count = folded.length; count > 0; count--) {
      starts.push(at);
      ends.push(at + 1);
    }
  }
  return { text: parts.join(''), starts, ends };
}

const isBlank = (character: string) => SPACE.test(character) || ZERO_WIDTH.test(character);

export const compactCharIndex = (text: string): CharIndex => foldedIndex(text, isBlank);

export const compactCompareText = (text: string): string => compactCharIndex(text).text;

export interface MarkdownIndexOptions {
  /** Passes over the backslash before a sign that it protects. */
  isEscaped?: boolean;
  /** Passes over the bars of table rows. */
  skipsTableBars?: boolean;
}

export function markdownCompactCharIndex(text: string, options: MarkdownIndexOptions = {}): CharIndex {
  const skipped = new Set<number>();
  if (options.isEscaped) {
    for (const { index } of text.matchAll(ESCAPES)) skipped.add(index);
  }
  if (options.skipsTableBars) {
    for (const { start, end } of tableRows(text)) {
      for (let at = text.indexOf('|', start); at >= 0 && at < end; at = text.indexOf('|', at + 1)) {
        skipped.add(at);
      }
    }
  }
  return foldedIndex(text, (character, at) => isBlank(character) || skipped.has(at));
}

function tableRows(text: string): TextSpan[] {
  const rows: TextSpan[] = [];
  let start = 0;
  for (const line of text.split('\n')) {
    const trimmed = line.trim();
    if (trimmed.startsWith('|') && trimmed.endsWith('|')) rows.push({ start, end: start + line.length });
    start += line.length + 1;
  }
  return rows;
}

export const markdownCompactText = (text: string): string =>
  markdownCompactCharIndex(text, { isEscaped: true }).text;

export const markdownContextText = (text: string): string =>
  markdownCompactText(text).replace(EMPHASIS_SIGNS, '');

/** Like `normalizeAnchoredSensitiveText`, with the way back. */
export function collapsedCharIndex(text: string): CharIndex {
  const parts: string[] = [];
  const starts: number[] = [];
  const ends: number[] = [];
  let isAfterBlank = false;
  for (let at = 0; at < text.length; at++) {
    if (ZERO_WIDTH.test(text[at])) continue;
    for (const character of foldCharacter(text[at])) {
      if (ZERO_WIDTH.test(character)) continue;
      const isSpace = SPACE.test(character);
      if (isSpace && isAfterBlank) {
        ends[ends.length - 1] = at + 1;
        continue;
      }
      isAfterBlank = isSpace;
      parts.push(isSpace ? ' ' : character);
      for (let count = character.length; count > 0; count--) {
        starts.push(at);
        ends.push(at + 1);
      }
    }
  }
  return { text: parts.join(''), starts, ends };
}

export function normalizeAnchoredSensitiveText(text: string, { isEscaped = false } = {}): string {
  return (isEscaped ? text.replace(ESCAPES, '$1') : text)
    .normalize('NFKC')
    .replace(ZERO_WIDTHS, '')
    .replace(/\s+/g, ' ')
    .replaceAll('（', '(')
    .replaceAll('）', ')')
    .replace(DASHES, '-');
}

export const compactMatchText = (text: string): string =>
  text.normalize('NFKC').replace(DASHES, '-').replace(BLANKS, '');

export const backslashEscapeMarkdown = (text: string): string => text.replace(ESCAPED, '\\$&');

/** The places of a folded text, as stretches of the input; none overlaps the next. */
export function findIndexedOccurrences({ text, starts, ends }: CharIndex, needle: string): TextSpan[] {
  const places: TextSpan[] = [];
  if (!needle) return places;
  for (let at = text.indexOf(needle); at >= 0; at = text.indexOf(needle, at + needle.length)) {
    places.push({ start: starts[at], end: ends[at + needle.length - 1] });
  }
  return places;
}
