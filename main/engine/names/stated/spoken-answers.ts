// 证人李四：明白。, 旁听人员：等一下: in the record of a hearing the words that somebody says stand behind his label, where a form
// holds a name.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { isMadeOfWords } from '../plausible-names.ts';

/** 申请人代理律师李四：清楚。 */
const SPEAKER_LINE =
  /^[ \t\u3000]{0,8}[^：:，。；？！?!\n]{1,24}[：:][ \t\u3000]{0,4}(?<said>[^\s][^\n]*)/dgm;
const IS_QUESTION = /[？?][”"）)]?\s*$/;
const IS_SENTENCE = /[。！？!?…][”"）)]?\s*$/;
/** 交给何人？, 你的丈夫？ */
const ASKS_FOR_NAME =
  /姓名|名字|叫(?:什么|啥)|谁|[何哪]人|什么人|哪[几一]?[位个]|称呼|贵姓|(?:(?<![本有])人|丈夫|妻子)[呢是]?[？?]/;
/** A form may ask once. */
const LEAST_QUESTIONS = 2;

/** Whether somebody says the word at a place instead of being called so. */
export function spokenWordTest(text: string): (span: TextSpan) => boolean {
  const said = new Set<number>();
  let questions = 0;
  let last = { end: -1, isQuestion: false, asksForName: false };
  for (const { 0: line, index, groups, indices } of text.matchAll(SPEAKER_LINE)) {
    const isAnswer = last.isQuestion && /^\s*$/.test(text.slice(last.end, index));
    const isSpeech = isAnswer || (questions > 0 && IS_SENTENCE.test(line));
    if (isSpeech && !(isAnswer && last.asksForName)) said.add(indices!.groups!.said![0]);
    const isQuestion = IS_QUESTION.test(groups!.said!);
    if (isQuestion) questions += 1;
    last = { end: index + line.length, isQuestion, asksForName: ASKS_FOR_NAME.test(line) };
  }
  if (questions < LEAST_QUESTIONS) return () => false;
  return ({ start, end }) => said.has(start) && isEverydayWord(text.slice(start, end));
}

const isEverydayWord = (word: string): boolean =>
  /^[\u4e00-\u9fa5]+$/.test(word) &&
  (isDictionaryWord(word) || matchSurname(word) === undefined || isMadeOfWords(word));
