// Masks a text in which the reviewed places may have moved a little, and in which words may be torn apart by blanks.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { compactRestoreText, restoreCandidates } from '#shared/entities/pseudonym-text.ts';

const INVISIBLE = /[\s\u200b-\u200d\ufeff]+/g;
const GAP = '[\\s\\u200b-\\u200d\\ufeff]*';
const DASHES = '‐‑‒–—―−﹘﹣－-';

interface Replacement {
  start: number;
  end: number;
  text: string;
}

/** First at the place of each match; what isn't there any more is masked wherever it stands. */
export function maskPlainText(text: string, matches: readonly PIIMatch[]): string {
  if (!text) return text;
  const placed = replacementsInPlace(text, matches);
  let masked = withReplacements(text, [...placed.values()]);
  const replaced = new Set<string>();
  for (const match of matches) {
    if (placed.has(match)) continue;
    const replacement = (match.masked ?? '').trim();
    for (const candidate of restoreCandidates(match)) {
      const key = `${candidate}\0${replacement}`;
      if (replaced.has(key)) continue;
      replaced.add(key);
      masked = replaceLoosely(masked, candidate, replacement);
    }
  }
  return masked;
}

function replacementsInPlace(text: string, matches: readonly PIIMatch[]): Map<PIIMatch, Replacement> {
  const positioned = matches
    .filter(({ position }) => position && position.start >= 0 && position.end > position.start)
    .sort((a, b) => b.position.start - a.position.start);
  const placed = new Map<PIIMatch, Replacement>();
  let free = text.length;
  for (const match of positioned) {
    const { start, end } = match.position;
    // What overlaps a place that is masked already is looked for in the second step.
    if (end > free) continue;
    const found = compactRestoreText(text.slice(start, end));
    if (!restoreCandidates(match).some((candidate) => compactRestoreText(candidate) === found)) continue;
    placed.set(match, { start, end, text: match.masked || '*'.repeat((match.original ?? '').length) });
    free = start;
  }
  return placed;
}

function withReplacements(text: string, fromTheEnd: readonly Replacement[]): string {
  const pieces: string[] = [];
  let done = 0;
  for (const { start, end, text: replacement } of [...fromTheEnd].reverse()) {
    pieces.push(text.slice(done, start), replacement);
    done = end;
  }
  pieces.push(text.slice(done));
  return pieces.join('');
}

/** Replaces a text however its blanks, brackets and dashes are written. */
export function replaceLoosely(text: string, target: string, replacement: string): string {
  const wanted = target.trim();
  if (!wanted || !replacement) return text;
  const exact = text.replaceAll(wanted, () => replacement);
  const characters = [...wanted.replace(INVISIBLE, '')];
  if (characters.length < 2) return exact;
  const pattern = new RegExp(characters.map(loosely).join(GAP), 'gu');
  return exact.replace(pattern, () => replacement);
}

function loosely(character: string): string {
  if (character === '(' || character === '（') return '[(（]';
  if (character === ')' || character === '）') return '[)）]';
  if (DASHES.includes(character)) return `[${DASHES}]`;
  return character.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&');
}
