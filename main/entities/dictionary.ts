// Chinese writes no blanks between words. The JavaScript engine carries a dictionary that tells where they begin; it is
// slow on long texts, so only short stretches are given to it.

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

export interface Word {
  word: string;
  index: number;
}

/** One rule after the other asks about the same names, of which a ledger has tens of thousands. */
const known = new Map<string, readonly Word[]>();
const MOST_KNOWN = 50_000;
/** A longer piece of a text would keep the whole text in memory. */
const LONGEST_KNOWN = 12;

export function wordsOf(text: string): readonly Word[] {
  if (text.length > LONGEST_KNOWN) return readWords(text);
  let words = known.get(text);
  if (!words) {
    if (known.size === MOST_KNOWN) known.clear();
    known.set(text, (words = readWords(text)));
  }
  return words;
}

function readWords(text: string): readonly Word[] {
  return [...WORDS.segment(text)].map(({ segment, index }) => ({ word: segment, index }));
}

/** Where words begin in a text, its end included. */
export function wordStarts(text: string): Set<number> {
  return new Set([...wordsOf(text).map(({ index }) => index), text.length]);
}

/** Whether the text is a word of the language. Most names are none. */
export function isDictionaryWord(text: string): boolean {
  return wordsOf(text).length === 1;
}
