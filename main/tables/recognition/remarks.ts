// 工资于每月15日发放 and 注：以上人员已签到 below the last name of a roster: a sentence in a row of its own is nobody's name, and whom it
// speaks of is found by himself.
import { wordsOf } from '#main/entities/dictionary.ts';
import { fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { hasOrgSuffix } from '#shared/entities/org-suffix.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { type RecognitionChunk, rowOf, spanAround } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';

const LINKS = '于由在将按已均应须需请';
const LINKED = new RegExp(`(?<=..)[${LINKS}]`);
/** 注：以上人员已签到, 现金77320元在冯倩处 */
const LABEL_OR_NUMBER = /^(?:注|备注|说明)\s*[：:]|\d{3}/;
/** Also 请于周五前交表: nobody calls himself by a day until which something is due. */
const ABOUT_LIST = /^(?:注|备注|说明|以[上下]|上述|本[表页单]|请\p{Script=Han}{0,4}于.{1,10}前)/u;
const FEWEST_WORDS = { plain: 3, explained: 2 };

function isSentence(text: string): boolean {
  if (!LINKED.test(text) || hasOrgSuffix(text)) return false;
  const words = wordsOf(text).filter(({ word }) => word.length > 1).length;
  return words >= FEWEST_WORDS[LABEL_OR_NUMBER.test(text) ? 'explained' : 'plain'];
}

const isAboutList = (text: string): boolean =>
  ABOUT_LIST.test(text) || fieldNamed(wordsOf(text)[0].word) === '金额';

const NAMES = ['name_cn', 'org_name'];
/** Behind it stands who has the money: 由高峰代领, 在高峰处 */
const WHO = /[由归]|[在给交](?=[^，。；]{2,6}[处手])/;

const ONE_CHARACTER = /^\p{Script=Han}$/u;

/** 郝 and 青 of 奖金由郝青利代领, which the dictionary takes apart */
function mayNameSomebody(text: string): boolean {
  const words = wordsOf(text).map(({ word }) => word);
  return words.some(
    (word, index) =>
      ONE_CHARACTER.test(word) &&
      ONE_CHARACTER.test(words[index + 1]) &&
      !`${LINKS}元`.includes(word) &&
      matchSurname(word, 'full') === word,
  );
}

/** People call themselves by whole sentences, too, but then something stands beside them, or it speaks of other things. */
export function remarkTest({ spans }: RecognitionChunk, findings: readonly PIIMatch[]) {
  let cellsOfRow: Map<string, number> | undefined;
  return (span: RecognitionSpan): boolean => {
    const text = span.value.trim();
    if (!isSentence(text)) return false;
    if (!cellsOfRow) {
      cellsOfRow = new Map();
      for (const { cellRef } of spans)
        cellsOfRow.set(rowOf(cellRef), (cellsOfRow.get(rowOf(cellRef)) ?? 0) + 1);
    }
    if (cellsOfRow.get(rowOf(span.cellRef)) !== 1 || !isAboutList(text)) return false;
    // Whom nobody has found there stays hidden with the rest.
    const who = WHO.exec(span.value);
    const at = span.start + (who?.index ?? 0) + 1;
    if (
      who &&
      !findings.some(
        ({ type, position }) => NAMES.includes(type) && position.start <= at && at < position.end,
      )
    )
      return false;
    return (
      !mayNameSomebody(text) ||
      findings.some(({ type, position }) => type === 'name_cn' && spanAround(spans, position) === span)
    );
  };
}
