// A font tells by a table of its own which characters its glyphs stand for. Where that table is missing or wrong, the
// file says something else than the page shows, and no rule finds a name in it.
import type { TextRun } from './text-runs.ts';

/** The first bytes of the commonest characters, first in simplified, then in traditional Chinese. */
const COMMON_ROWS = [
  { encoding: 'gb18030', from: 0xb0, to: 0xd7 },
  { encoding: 'big5', from: 0xa4, to: 0xc6 },
];
const IDEOGRAPH = /\p{Script=Han}/u;
/** Control characters and places that no script has taken. */
const NO_CHARACTER = /[\p{Cc}\p{Cn}\p{Cs}\ufffd]/u;
const PRIVATE = /\p{Co}/u;
const USUAL =
  /[\p{Script=Common}\p{Script=Inherited}\p{Script=Han}\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}]/u;

const MIN_IDEOGRAPHS = 8;
const MIN_COMMON = 0.6;
/** On either side. A name has hardly more rare characters in a row, a font that lies has nothing else. */
const NEIGHBOURS = 2;
/** A font for bullets and boxes has fewer. */
const MIN_PRIVATE = 6;
/** Wider than any script. */
const SCRIPT_BITS = 11;

let commonIdeographs: ReadonlySet<string> | undefined;

function findCommonIdeographs(): Set<string> {
  const texts = COMMON_ROWS.map(({ encoding, from, to }) => {
    // Lower cells of the first encoding hold the rare ones.
    const firstCell = encoding === 'gb18030' ? 0xa1 : 0x40;
    const bytes: number[] = [];
    for (let row = from; row <= to; row++) {
      for (let cell = firstCell; cell <= 0xfe; cell++) bytes.push(row, cell);
    }
    return new TextDecoder(encoding).decode(Uint8Array.from(bytes));
  });
  return new Set([...texts.join('')].filter((character) => IDEOGRAPH.test(character)));
}

/** @param text All that a font draws on a page. */
function holdsNoText(text: string): boolean {
  const characters = [...text];
  const differentOnes = (kind: RegExp) => new Set(characters.filter((character) => kind.test(character)));
  if (differentOnes(NO_CHARACTER).size >= 2 || differentOnes(PRIVATE).size >= MIN_PRIVATE) return true;
  // Nobody writes in several rare scripts at once.
  const rareScripts = characters.filter((character) => !USUAL.test(character) && !PRIVATE.test(character));
  return new Set(rareScripts.map((character) => character.codePointAt(0)! >> SCRIPT_BITS)).size >= 2;
}

function areRare(ideographs: readonly string[]): boolean {
  if (ideographs.length < MIN_IDEOGRAPHS) return false;
  commonIdeographs ??= findCommonIdeographs();
  const common = ideographs.filter((character) => commonIdeographs!.has(character));
  return common.length < MIN_COMMON * ideographs.length;
}

interface DrawnIdeograph {
  character: string;
  fontId: string;
}

/** What a font writes, with the characters that the others write right beside it. */
function amongNeighbours(fontId: string, drawn: readonly DrawnIdeograph[]): string[] {
  const isNear = new Uint8Array(drawn.length);
  for (const [index, ideograph] of drawn.entries()) {
    if (ideograph.fontId === fontId) isNear.fill(1, Math.max(0, index - NEIGHBOURS), index + NEIGHBOURS + 1);
  }
  return drawn.flatMap(({ character }, index) => (isNear[index] ? [character] : []));
}

/**
 * The fonts whose text on this page can't be what it shows. Some writers split a large font into parts, and what is rare
 * comes into one of its own: 瀚 and 綦 stand amid the common characters of the other parts.
 * @param familyOf What the parts of one font have in common.
 */
export function findGarbledFonts(
  runs: readonly TextRun[],
  familyOf = (fontId: string): string => fontId,
): Set<string> {
  const textOf = new Map<string, string>();
  const families = new Map<string, DrawnIdeograph[]>();
  for (const { fontId, text } of runs) {
    textOf.set(fontId, (textOf.get(fontId) ?? '') + text);
    const family = familyOf(fontId);
    const drawn = families.get(family) ?? [];
    if (drawn.length === 0) families.set(family, drawn);
    for (const character of text) if (IDEOGRAPH.test(character)) drawn.push({ character, fontId });
  }
  const isGarbled = (fontId: string, text: string) =>
    holdsNoText(text) ||
    (areRare([...text].filter((character) => IDEOGRAPH.test(character))) &&
      areRare(amongNeighbours(fontId, families.get(familyOf(fontId))!)));
  return new Set([...textOf].flatMap(([fontId, text]) => (isGarbled(fontId, text) ? [fontId] : [])));
}
