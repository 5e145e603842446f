// The forms in which a Markdown copy's texts are compared, with the way back from a form to its input.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { changeInPieces } from '#shared/in-pieces.ts';
import { withoutRadicals } from '#shared/pdf/radicals.ts';
import { UNSEEN } from '#shared/unseen.ts';

/** A folded text, and for each of its characters the stretch of the input that it came from. */
export interface CharIndex {
  text: string;
  starts: Uint32Array;
  /** Where the stretches end that are longer than one character. */
  farEnds: ReadonlyMap<number, number>;
}

export const endAt = ({ starts, farEnds }: CharIndex, at: number): number =>
  farEnds.get(at) ?? starts[at] + 1;

const DASH = /[\u2010-\u2015\u2212\uFE58\uFE63\uFF0D]/;
const DASHES = new RegExp(DASH, 'g');
const SPACE = /\s/;
const ZERO_WIDTH = new RegExp(`[${UNSEEN}]`);
const ZERO_WIDTHS = new RegExp(`[${UNSEEN}]+`, 'g');
const BLANKS = new RegExp(`[\\s${UNSEEN}]+`, 'g');
/** A backslash with the sign that it protects: any of ASCII's that is neither letter nor digit. */
const ESCAPES = /\\([!-/:-@[-`{-~])/g;
const EMPHASIS_SIGNS = /[*_~`]/g;

const NOT_PLAIN = /[^\u4E00-\u9FFF0-9A-Za-z]/g;

/** Plain letters and ideographs, which folding leaves as they are. */
const isPlain = (code: number) =>
  (code >= 0x4e00 && code <= 0x9fff) || (code >= 0x30 && code <= 0x39) || (code >= 0x41 && code <= 0x7a);

function foldCharacter(character: string): string {
  if (isPlain(character.charCodeAt(0))) return character;
  const folded = withoutRadicals(character).normalize('NFKC');
  return DASH.test(folded) ? '-' : folded;
}

/** Pieces that are held for long cost the garbage collector more than to join them. */
const MAX_PARTS = 1000;

/** Takes over in stretches what stays as it is: to make a string of a single ideograph is slow. */
function indexBuilder(text: string) {
  const parts: string[] = [];
  let joined = '';
  let starts = new Uint32Array(text.length);
  const farEnds = new Map<number, number>();
  let count = 0;
  let next = 0;
  return {
    keep(at: number): void {
      starts[count++] = at;
    },
    replace(at: number, folded: string): void {
      parts.push(text.slice(next, at), folded);
      if (parts.length >= MAX_PARTS) joined += parts.splice(0).join('');
      next = at + 1;
      // One sign may become several: ㈱ is (株).
      if (count + folded.length + text.length - next > starts.length) starts = widened(starts, folded.length);
      for (let left = folded.length; left > 0; left--) this.keep(at);
    },
    /** The last character came from here too. */
    extendTo(at: number): void {
      farEnds.set(count - 1, at + 1);
    },
    finish: (): CharIndex => ({
      text: joined + parts.join('') + text.slice(next),
      starts: starts.subarray(0, count),
      farEnds,
    }),
  };
}

function widened(offsets: Uint32Array<ArrayBuffer>, more: number): Uint32Array<ArrayBuffer> {
  const wide = new Uint32Array(2 * offsets.length + more);
  wide.set(offsets);
  return wide;
}

function foldedIndex(text: string, skipped?: ReadonlySet<number>): CharIndex {
  const index = indexBuilder(text);
  for (let at = 0; at < text.length; at++) {
    if (skipped?.has(at)) index.replace(at, '');
    else if (isPlain(text.charCodeAt(at))) index.keep(at);
    else index.replace(at, isBlank(text[at]) ? '' : foldCharacter(text[at]));
  }
  return index.finish();
}

const isBlank = (character: string) => SPACE.test(character) || ZERO_WIDTH.test(character);

export const compactCharIndex = (text: string): CharIndex => foldedIndex(text);

/** The text of `compactCharIndex`. */
export const compactCompareText = (text: string): string =>
  changeInPieces(text, (piece) => piece.replace(BLANKS, '').replace(NOT_PLAIN, foldCharacter));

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
  return foldedIndex(text, skipped);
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
  const index = indexBuilder(text);
  let isAfterBlank = false;
  for (let at = 0; at < text.length; at++) {
    if (isPlain(text.charCodeAt(at))) {
      isAfterBlank = false;
      index.keep(at);
      continue;
    }
    let folded = '';
    for (const character of ZERO_WIDTH.test(text[at]) ? '' : foldCharacter(text[at])) {
      if (ZERO_WIDTH.test(character)) continue;
      const isSpace = SPACE.test(character);
      if (!isSpace || !isAfterBlank) folded += isSpace ? ' ' : character;
      else if (folded === '') index.extendTo(at);
      isAfterBlank = isSpace;
    }
    index.replace(at, folded);
  }
  return index.finish();
}

export function normalizeAnchoredSensitiveText(text: string, { isEscaped = false } = {}): string {
  return changeInPieces(text, (piece) =>
    withoutRadicals(isEscaped ? piece.replace(ESCAPES, '$1') : piece)
      .normalize('NFKC')
      .replace(ZERO_WIDTHS, '')
      .replace(/\s+/g, ' ')
      .replace(DASHES, '-'),
  );
}

export const compactMatchText = (text: string): string =>
  withoutRadicals(text).normalize('NFKC').replace(DASHES, '-').replace(BLANKS, '');

/** The stretch of the input that a stretch of the folded text came from. */
export const inputSpanOf = (index: CharIndex, { start, end }: TextSpan): TextSpan => ({
  start: index.starts[start],
  end: endAt(index, end - 1),
});
