// What only looks like a name.

import { wordsOf } from '#main/entities/dictionary.ts';

/** Surnames that begin many more sentences than names. */
export const SENTENCE_SURNAMES =
  '向于经应和全时成能从有相关同须别常单都空连通支管解公充随依降初原达补占种起但望居终暨尚养';

/** 申报金额: the heading of the next column. */
export function isMadeOfWords(text: string): boolean {
  return wordsOf(text).every(({ word }) => word.length > 1);
}
