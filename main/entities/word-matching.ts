import type { TextSpan } from '#shared/entities/pii-match.ts';

/** Word tables are written as one text with blanks between the words: they stay readable at hundreds of rows. */
export function words(table: string): string[] {
  return table.split(/\s+/).filter((word) => word !== '');
}

export function startsWithAny(text: string, beginnings: readonly string[]): boolean {
  return beginnings.some((beginning) => text.startsWith(beginning));
}

export function endsWithAny(text: string, endings: readonly string[]): boolean {
  return endings.some((ending) => text.endsWith(ending));
}

export function includesAny(text: string, parts: readonly string[]): boolean {
  return parts.some((part) => text.includes(part));
}

/** The first entry, in list order, that the text ends with. */
export function firstEnding(text: string, endings: readonly string[]): string | undefined {
  return endings.find((ending) => text.endsWith(ending));
}

/** Escapes a text so that a regular expression takes it literally. */
export function literalPattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}

/** byRobert Hastings: recognition often loses the blank behind a small word. */
const GLUED = /(?<![A-Za-z\d])(?:by|to|of|and|from|with)[A-Z]$/;
const LONGEST_GLUED = 6;

/** Ann in Annex */
export function cutsLatinWord(text: string, { start, end }: TextSpan): boolean {
  const isLatin = (index: number) => /[A-Za-z0-9]/.test(text.charAt(index));
  const beginsInside =
    isLatin(start) &&
    isLatin(start - 1) &&
    !GLUED.test(text.slice(Math.max(0, start - LONGEST_GLUED), start + 1));
  return beginsInside || (isLatin(end - 1) && isLatin(end));
}
