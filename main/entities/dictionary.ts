// Chinese writes no blanks between words. The JavaScript engine carries a dictionary that tells where they begin; it is
// slow on long texts, so only short stretches are given to it.

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

export interface Word {
  word: string;
  index: number;
}

export function wordsOf(text: string): Word[] {
  return [...WORDS.segment(text)].map(({ segment, index }) => ({ word: segment, index }));
}

/** Where words begin in a text, its end included. */
export function wordStarts(text: string): Set<number> {
  return new Set([...wordsOf(text).map(({ index }) => index), text.length]);
}

/** Whether the text is a word of the language. Most names are none. */
export function isDictionaryWord(text: string): boolean {
  return wordStarts(text).size === 2;
}
