import type { TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '../literal-finder.ts';

const FIRST_CJK = 0x2e80;

/** Case is folded only where the length stays, so that offsets stay comparable. */
function foldCase(char: string): string {
  if (char.charCodeAt(0) >= FIRST_CJK) return char;
  const folded = char.toUpperCase().toLowerCase();
  return folded.length === char.length ? folded : char;
}

/** The text with its case folded and each run of white space as one blank, and where each character stood. */
function foldText(text: string): { folded: string; offsets: number[] } {
  const chars: string[] = [];
  const offsets: number[] = [];
  for (let at = 0; at < text.length; at += 1) {
    const char = text.charAt(at);
    const isSpace = /\s/.test(char);
    if (isSpace && chars.at(-1) === ' ') continue;
    chars.push(isSpace ? ' ' : foldCase(char));
    offsets.push(at);
  }
  return { folded: chars.join(''), offsets };
}

/**
 * Finds the occurrences of all rule texts in one pass. Case doesn't count, and a blank in a rule text stands for
 * any run of white space.
 */
export function findRuleTexts(text: string, patterns: readonly string[]): Map<string, TextSpan[]> {
  const foldedPatterns = new Map(patterns.map((pattern) => [pattern, foldText(pattern.trim()).folded]));
  const { folded, offsets } = foldText(text);
  const found = findPatternMatches(folded, [...foldedPatterns.values()]);
  return new Map(
    [...foldedPatterns].map(([pattern, foldedPattern]) => [
      pattern,
      (found.get(foldedPattern) ?? []).map(({ start, end }) => ({
        start: offsets[start],
        end: offsets[end - 1] + 1,
      })),
    ]),
  );
}
