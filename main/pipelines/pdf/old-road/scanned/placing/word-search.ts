// Looks for a key among the word boxes that some engines give.
import { areaOf, bottomOf, boundingBoxOfBoxes, centreYOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { BoxedText } from './text-widths.ts';

const BAND = 0.6;

export interface WordEntry extends BoxedText {
  searchText: string;
}

export function wordsInBand(words: readonly WordEntry[], line: Rect): WordEntry[] {
  const margin = BAND * line.height;
  return words.filter(
    ({ rect }) => centreYOf(rect) >= line.y - margin && centreYOf(rect) <= bottomOf(line) + margin,
  );
}

/** A word that is only a part of the key would leave the rest readable, and is not taken. */
export function bestWordFor(key: string, words: readonly WordEntry[]): WordEntry | undefined {
  return words
    .filter(({ searchText }) => searchText.includes(key) && searchText.length <= key.length + 2)
    .sort((a, b) => a.searchText.length - b.searchText.length)[0];
}

export function findKeyAcrossWordRows(key: string, words: readonly WordEntry[]): Rect | undefined {
  const rows: WordEntry[][] = [];
  for (const word of words.toSorted((a, b) => a.rect.y - b.rect.y || a.rect.x - b.rect.x)) {
    const row = rows.find(
      ([{ rect }]) => Math.abs(centreYOf(rect) - centreYOf(word.rect)) < (rect.height + word.rect.height) / 2,
    );
    if (row) row.push(word);
    else rows.push([word]);
  }
  return rows.flatMap((row) => keyInRow(key, row) ?? []).sort((a, b) => areaOf(a) - areaOf(b))[0];
}

function keyInRow(key: string, row: WordEntry[]): Rect | undefined {
  row.sort((a, b) => a.rect.x - b.rect.x);
  const joined = row.map(({ searchText }) => searchText).join('');
  const at = joined.indexOf(key);
  if (at < 0) return undefined;
  const rectOfCharacter = row.flatMap(({ searchText, rect }) => Array<Rect>(searchText.length).fill(rect));
  return boundingBoxOfBoxes(rectOfCharacter.slice(at, at + key.length));
}
