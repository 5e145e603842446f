// id | name over kobolin | kobo, qlin208 | 星星: a list of those who work on a program gives each by his log-in and by what he calls
// himself. Only some of the names look like any; those show what the two columns hold.
import { isNoValue } from '#main/entities/fields/field-values.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isLogIn } from './log-ins.ts';
import { columnOf, type RecognitionChunk, rowOf } from './recognition-chunks.ts';
import type { RecognitionSpan } from './recognition-text.ts';
import { tableMatch } from './table-match.ts';

const OF_LOG_INS = /^(?:id|log_?in|user|user_?name|github(?:_?id)?|账号|用户名)$/i;
const OF_NAMES = /^(?:name|nick_?name|display_?name|昵称|姓名)$/i;
const HAS_WORD = /[a-z]{4}/i;
const LONGEST = 24;
const SAMPLE = 500;
const FEWEST_PEOPLE = 4;
const SHARE_OF_PEOPLE = 0.25;
const SHARE_OF_LOG_INS = 0.6;

interface List {
  logIns: string;
  names: string;
  /** What stands in the two columns, with whether it was found to be somebody. */
  values: Map<string, { text: string; isLogIn: boolean; isPerson: boolean }>;
}

export class LogInLists {
  /** By their sheets. The run comes by twice, so that all rows have been seen the second time. */
  readonly #lists = new Map<string, List>();

  missedIn({ sheetId, spans }: RecognitionChunk, findings: readonly PIIMatch[]): PIIMatch[] {
    for (const [index, { value, cellRef }] of spans.entries()) {
      if (rowOf(cellRef) !== '1') break;
      const next = spans[index + 1];
      if (!next || this.#lists.has(sheetId) || rowOf(next.cellRef) !== '1') continue;
      if (OF_LOG_INS.test(value.trim()) && OF_NAMES.test(next.value.trim()))
        this.#lists.set(sheetId, {
          logIns: columnOf(cellRef),
          names: columnOf(next.cellRef),
          values: new Map(),
        });
    }
    const list = this.#lists.get(sheetId);
    if (!list) return [];
    const cells = spans.filter(
      ({ cellRef, target }) =>
        target === 'value' && rowOf(cellRef) !== '1' && [list.logIns, list.names].includes(columnOf(cellRef)),
    );
    const people = new Set(
      findings.flatMap(({ type, position }) =>
        type === 'name_cn' ? `${position.start}:${position.end}` : [],
      ),
    );
    for (const { cellRef, value, start, end } of cells)
      if (list.values.size < SAMPLE)
        list.values.set(cellRef, {
          text: value.trim(),
          isLogIn: columnOf(cellRef) === list.logIns,
          isPerson: people.has(`${start}:${end}`),
        });
    if (!isOfPeople(list)) return [];
    const isMissed = ({ value, start, end }: RecognitionSpan) =>
      value.length <= LONGEST && !isNoValue(value.trim()) && !people.has(`${start}:${end}`);
    return cells
      .filter(isMissed)
      .map(({ value, start, end }) => tableMatch('name_cn', value, { start, end }));
  }
}

function isOfPeople({ values }: List): boolean {
  const logIns = [...values.values()].filter((value) => value.isLogIn);
  const names = [...values.values()].filter((value) => !value.isLogIn);
  const people = names.filter(({ isPerson }) => isPerson).length;
  return (
    people >= FEWEST_PEOPLE &&
    people >= SHARE_OF_PEOPLE * names.length &&
    logIns.filter(({ text }) => isLogIn(text) && HAS_WORD.test(text)).length >=
      SHARE_OF_LOG_INS * logIns.length
  );
}
