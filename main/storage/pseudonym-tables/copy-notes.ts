// What a table notes of the documents that left with its pseudonyms. 【姓名001】 stands in most tables, so only the
// words around the pseudonyms tell to which of them a returned document belongs, whatever its name is by then.
import { sha256 } from '#main/base/sha256.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { contextOf } from '#main/office/pseudonyms/place-context.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import { textOf } from '#shared/unknown-values.ts';
import type { CopyNote, FormPlace } from './table.ts';

/** Characters of text that make one print. */
const WINDOW = 12;
/** Of these so many are no part of a pseudonym: a list of nothing but pseudonyms is like any other. */
const LEAST_OWN = 5;
const MOST_PRINTS = 2048;
const LEAST_PRINTS = 4;
const ALIKE = 0.5;
/** Enough to know a document by, and read in a moment. */
const MOST_CHARACTERS = 1_000_000;
const FACTOR = 0x01000193;
const FACTOR_OF_LAST = Array.from({ length: WINDOW }, () => FACTOR).reduce(Math.imul, 1);
const MOST_PRINT = 0xffff_ffff;
const ENDS_OR_WORDS = /[。；！？]|【[^【】\n]{1,40}】|[\p{L}\p{N}]+/gu;
const END = /^[。；！？]/;
const TOKEN = /【[^【】\n]{1,40}】/g;
/** 2024年3月5日, 38,000.00 */
const DATE_OR_NUMBER = /\d{4}[年./-]\d{1,2}(?:[月./-]\d{1,2})?|\d[\d,]*(?:\.\d+)?/g;
const FIGURE_DIGITS = 4;
const LEAST_FIGURES = 3;

/** Ascending and distinct. */
export type Prints = Uint32Array;

/** None reaches over the end of a sentence: the clauses of a template follow each other in many documents. */
export function printsOf(text: string): Prints {
  const prints = new Uint32Array(Math.min(text.length, MOST_CHARACTERS));
  const codes = new Uint16Array(prints.length);
  const isOwn = new Uint8Array(prints.length);
  let count = 0;
  let length = 0;
  const endSentence = () => {
    let print = 0;
    let own = 0;
    for (let at = 0; at < length; at++) {
      // What leaves the window leaves its number too.
      const left = at - WINDOW;
      print =
        (Math.imul(print, FACTOR) + codes[at] - (left < 0 ? 0 : Math.imul(codes[left], FACTOR_OF_LAST))) | 0;
      own += isOwn[at] - (left < 0 ? 0 : isOwn[left]);
      // A short sentence has one print.
      if ((left >= -1 || at === length - 1) && own >= LEAST_OWN) prints[count++] = scattered(print);
    }
    length = 0;
  };
  for (const [piece] of text.slice(0, MOST_CHARACTERS).matchAll(ENDS_OR_WORDS)) {
    if (END.test(piece)) {
      endSentence();
      continue;
    }
    const isToken = piece.startsWith('【');
    for (let at = isToken ? 1 : 0; at < piece.length - (isToken ? 1 : 0); at++) {
      isOwn[length] = isToken ? 0 : 1;
      codes[length++] = piece.charCodeAt(at);
    }
  }
  endSentence();
  const sorted = prints.subarray(0, count).sort();
  return sorted.filter((one, index) => index === 0 || one !== sorted[index - 1]);
}

/** Only the smallest are noted, so they have to be a fair sample. */
function scattered(print: number): number {
  let mixed = Math.imul(print ^ (print >>> 16), 0x85ebca6b);
  mixed = Math.imul(mixed ^ (mixed >>> 13), 0xc2b2ae35);
  return (mixed ^ (mixed >>> 16)) >>> 0;
}

/**
 * The dates, sums and numbers that stayed readable. Two matters may share a template, and with it nearly every word;
 * these they don't share.
 */
function figuresIn(text: string): string[] {
  const written = text.slice(0, MOST_CHARACTERS).replace(TOKEN, ' ').match(DATE_OR_NUMBER) ?? [];
  const figures = new Set(written.map((one) => one.replace(/\D/g, '')));
  return [...figures].filter(({ length }) => length >= FIGURE_DIGITS).sort();
}

/** As one hash. */
export function figuresOf(text: string): string | undefined {
  const figures = figuresIn(text);
  return figures.length < LEAST_FIGURES ? undefined : sha256(figures.join());
}

/** Whether somebody may have made this text out of that copy. Of a very short copy nobody can tell. */
export function mayComeFrom(copy: string, text: string): boolean {
  const prints = printsOf(copy);
  if (prints.length < LEAST_PRINTS) return true;
  if (sharedPrints(prints, printsOf(text)).length < LEAST_PRINTS) return false;
  const figures = new Set(figuresIn(copy));
  const own = figuresIn(text);
  // Some rows of a table are enough.
  const fewer = Math.min(figures.size, own.length);
  return fewer < LEAST_FIGURES || own.filter((figure) => figures.has(figure)).length > fewer / 2;
}

const noteOf = (sourceFile: string, text: string): CopyNote => ({
  sourceFile,
  prints: Buffer.from(printsOf(text).slice(0, MOST_PRINTS).buffer).toString('base64'),
  figures: figuresOf(text),
});

function notedPrints({ prints }: CopyNote): Prints {
  const bytes = Uint8Array.from(Buffer.from(textOf(prints), 'base64'));
  return new Uint32Array(bytes.buffer, 0, bytes.length >> 2);
}

/** Up to this one, a text that is like the noted one has the same prints. */
function lastCompared(noted: Prints): number {
  return noted.length < MOST_PRINTS ? MOST_PRINT : noted[noted.length - 1];
}

function printsUpTo(prints: Prints, last: number): Prints {
  return prints.subarray(
    0,
    firstPassing(prints.length, (index) => prints[index] > last),
  );
}

function sharedPrints(a: Prints, b: Prints): Prints {
  let at = 0;
  return a.filter((print) => {
    while (b[at] < print) at++;
    return b[at] === print;
  });
}

/** How much of a returned text stood in this copy, and which prints say so. */
export function likeness(copy: CopyNote, returned: Prints) {
  const noted = notedPrints(copy);
  const last = lastCompared(noted);
  const comparable = printsUpTo(returned, last);
  const shared = sharedPrints(comparable, noted);
  return {
    noted,
    lastCompared: last,
    shared,
    ofReturned: shared.length / Math.max(comparable.length, 1),
    ofNoted: shared.length / Math.max(noted.length, 1),
  };
}

/** So much of one stands in the other. */
export function isAlike({ shared, ofReturned, ofNoted }: ReturnType<typeof likeness>): boolean {
  return shared.length >= LEAST_PRINTS && Math.max(ofReturned, ofNoted) >= ALIKE;
}

/** None when two are equally like it. */
export function mostAlike(copies: readonly CopyNote[], returned: Prints): string | undefined {
  const [first, second] = copies
    .map((copy) => ({ copy, ...likeness(copy, returned) }))
    .filter(isAlike)
    .sort((a, b) => b.ofReturned - a.ofReturned);
  return first && first.ofReturned !== second?.ofReturned ? first.copy.sourceFile : undefined;
}

interface Sighting {
  match: PIIMatch;
  occurrence: { token: string; original: string };
}

/** `text`: the document as it was reviewed. */
export function noteCopy(
  sourceFile: string,
  text: string,
  matches: readonly PIIMatch[],
  sightings: readonly Sighting[],
): { copy: CopyNote; forms: FormPlace[] } {
  const replacements = new Map<string, string>();
  for (const match of matches) {
    for (const written of writtenTextsOf(match)) if (match.masked) replacements.set(written, match.masked);
  }
  const occurrences = new Map(
    sightings.flatMap(({ match, occurrence }) =>
      writtenTextsOf(match).map((written) => [written, occurrence] as const),
    ),
  );
  const hits = [...findPatternMatches(text, [...replacements.keys()]).values()].flat();
  let masked = '';
  let copied = 0;
  const places: { start: number; end: number; written: string }[] = [];
  for (const { pattern, start, end } of hits.sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (start < copied) continue;
    masked += text.slice(copied, start);
    places.push({
      start: masked.length,
      end: masked.length + replacements.get(pattern)!.length,
      written: pattern,
    });
    masked += replacements.get(pattern);
    copied = end;
  }
  masked += text.slice(copied);

  const formsOf = new Map<string, Set<string>>();
  for (const { token, original } of occurrences.values())
    formsOf.set(token, (formsOf.get(token) ?? new Set()).add(original));
  const forms = places.flatMap(({ start, end, written }): FormPlace[] => {
    const { token = '', original = '' } = occurrences.get(written) ?? {};
    if ((formsOf.get(token)?.size ?? 0) < 2) return [];
    return [{ token, original, sourceFile, ...contextOf(masked, start, end) }];
  });
  return { copy: noteOf(sourceFile, masked), forms };
}

function writtenTextsOf({ original, text, meta }: PIIMatch): string[] {
  return [...new Set([original || text || '', textOf(meta?.restoreOriginal)])].filter(Boolean);
}
