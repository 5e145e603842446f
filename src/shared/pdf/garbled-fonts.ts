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
/** A font for bullets and boxes has fewer. */
const MIN_PRIVATE = 6;
/** Wider than any script. */
const SCRIPT_BITS = 11;

let commonIdeographs: ReadonlySet<string> | undefined;

function findCommonIdeographs(): Set<string> {
  const found = new Set<string>();
  for (const { encoding, from, to } of COMMON_ROWS) {
    const decoder = new TextDecoder(encoding);
    for (let row = from; row <= to; row++) {
      for (let cell = 0x40; cell <= 0xfe; cell++) {
        // Lower cells of the first encoding hold the rare ones.
        if (encoding === 'gb18030' && cell < 0xa1) continue;
        const character = decoder.decode(Uint8Array.of(row, cell));
        if (IDEOGRAPH.test(character)) found.add(character);
      }
    }
  }
  return found;
}

/** @param text All that a font draws on a page. */
function isGarbled(text: string): boolean {
  const characters = [...text];
  const differentOnes = (kind: RegExp) => new Set(characters.filter((character) => kind.test(character)));
  if (differentOnes(NO_CHARACTER).size >= 2 || differentOnes(PRIVATE).size >= MIN_PRIVATE) return true;
  // Nobody writes in several rare scripts at once.
  const rareScripts = characters.filter((character) => !USUAL.test(character) && !PRIVATE.test(character));
  if (new Set(rareScripts.map((character) => character.codePointAt(0)! >> SCRIPT_BITS)).size >= 2)
    return true;
  const ideographs = characters.filter((character) => IDEOGRAPH.test(character));
  if (ideographs.length < MIN_IDEOGRAPHS) return false;
  commonIdeographs ??= findCommonIdeographs();
  const common = ideographs.filter((character) => commonIdeographs!.has(character));
  return common.length < MIN_COMMON * ideographs.length;
}

/** The fonts whose text on this page can't be what it shows. */
export function findGarbledFonts(runs: readonly TextRun[]): Set<string> {
  const textOf = new Map<string, string>();
  for (const { fontId, text } of runs) textOf.set(fontId, (textOf.get(fontId) ?? '') + text);
  return new Set([...textOf].flatMap(([fontId, text]) => (isGarbled(text) ? [fontId] : [])));
}
