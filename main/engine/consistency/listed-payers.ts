// Nora Veldon - $12⏎Ida Solva Merano - $7, 小石榴：6元 below 捐赠名单 and 小石榴：-500-300: a list of who gives or owes something has one to a line.
// The name model knows some of them only, and menus look alike: the others it knows, the heading or a second such list tells.

import { listedSum } from '#main/engine/amounts/contract-amounts.ts';
import { isDictionaryWord, wordsOf } from '#main/entities/dictionary.ts';
import { isNoValue } from '#main/entities/fields/field-values.ts';
import { type Field, fieldNamed } from '#main/entities/fields/field-vocabulary.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { asIntroduced, nameMatch } from '../named-by-text/named-people.ts';
import { SpanIndex, spanContains } from '../text/span-index.ts';

const WITH_CURRENCY =
  /^[ \t>*+•-]{0,8}(?<name>[\p{L}\d][\p{L}\d _.'’、&-]{0,47}?) ?(?:[-–—] |[：:] ?)(?<sum>[$€£¥￥] ?\d{1,7}(?:\.\d{1,2})?|\d{1,7}(?:\.\d{1,2})? ?元)[ \t]*$/dgmu;
/** 小石榴：-500-300, 小石榴+500, 小石榴 500: who notes for himself what he lent or got leaves the currency away. */
const NOTE =
  /^[ \t]*(?<name>\p{Script=Han}{1,6}|[A-Za-z][\w-]{1,19})(?:[：:]? ?)(?<sum>(?!\d{4}-\d{4})[+＋－-]?\d{2,7}(?:[+＋－-]\d{2,7})*)[ \t]*$/dgmu;
const OF_DEBTS =
  /(?:欠(?![缺课勤考交作货料件])|借(?:出|给|了|条)|还[款钱]|礼[金钱]|随礼|份子|压岁|凑[钱份]|红包|[工薪]资|奖金|提成|补[贴助])\D*$/;
/** What may stand before a sum, as in 老板 500, but not 人数 12 and 工号 1002 */
const MAY_PAY: ReadonlySet<Field | undefined> = new Set([
  undefined,
  '金额',
  '姓名',
  '当事人',
  '机构名称',
  '产品名称',
]);
/** 林晓舟 +150 */
const OF_POINTS = /[积得加扣评]分|成绩|名次/;
const SIGNED = /^[+＋－-]\d{3}|^[+＋－-]?\d+[+＋]\d/;
/** Ida Solva Merano, Emil T Harwick */
const FOREIGN_NAME = /^\p{Lu}[\p{L}'’-]+(?: (?:\p{Lu}\.?|\p{Lu}[\p{L}'’-]+)){1,3}$/u;
/** 小石榴, 岑, moondeer */
const NICKNAME = /^(?:\p{Script=Han}{1,6}|[a-z][\w-]{2,19})$/u;
/** 晴、半夏, UX柠檬 and Tim5boy, where the text says that people give something; but neither 1月 nor Gold Level 2 */
const ANY_NICKNAME =
  /^(?!\d)(?=.*(?:\p{Script=Han}|[A-Za-z]\d[A-Za-z]))[\p{Script=Han}A-Za-z\d、 _-]{1,24}$/u;
/** Grand Total, total and 共 below a list, but not 余秋 */
const TOTAL =
  /\b(?:total|subtotal|sum|tax|fees?|shipping|discount)\b|^(?:[共总合]?计|[共总余剩]|总[共数额]|合共|剩[余下]|余[额款下])$|^共[收捐筹付花支欠有]/i;
const OF_GIFTS = /捐[赠款助]|赞助|打赏|投喂|donat|sponsor/i;
/** 注：…请捐助者告知, below the list; an article may end with 打赏作者. */
const OF_GIVERS = /捐[赠款助]者|感谢[^。\n]{0,12}(?:捐[赠款助]|赞助|打赏)/;
const HEADING_REACH = 40;
const LONGEST_GAP = 8;
const FEWEST_LINES = 3;
const FEWEST_PEOPLE = 2;
const CONFIDENCE = 0.9;

interface Payer {
  /** Between them: two lists may follow one another. */
  mark: string;
  name: TextSpan;
  sum: TextSpan;
  /** Without a currency */
  isNote: boolean;
  end: number;
}

function listsIn(text: string): Payer[][] {
  const lists: Payer[][] = [];
  const lines = [...text.matchAll(WITH_CURRENCY), ...text.matchAll(NOTE)].sort((a, b) => a.index - b.index);
  for (const { 0: line, index, indices } of lines) {
    const [name, sum] = [indices!.groups!.name!, indices!.groups!.sum!];
    const payer = {
      mark: text.slice(name[1], sum[0]),
      name: { start: name[0], end: name[1] },
      sum: { start: sum[0], end: sum[1] },
      isNote: /^[+＋－\d-]+$/.test(text.slice(...sum)),
      end: index + line.length,
    };
    const last = lists.at(-1)?.at(-1);
    // 人数：12 above 小石榴：9元 is no part of the list, but 沈岚：5 is.
    const isHead =
      last?.isNote && !payer.isNote && !MAY_PAY.has(fieldNamed(text.slice(last.name.start, last.name.end)));
    if (last?.mark === payer.mark && !isHead && text.slice(last.end, index).trim() === '')
      lists.at(-1)!.push(payer);
    else lists.push([payer]);
  }
  return lists.filter(({ length }) => length >= FEWEST_LINES);
}

/** Without a single 元 */
const areNotes = (list: readonly Payer[]): boolean => list.every(({ isNote }) => isNote);

const isNickname = (name: string): boolean => NICKNAME.test(name) || ANY_NICKNAME.test(name);

/** 可乐, 房租, N95口罩: what was paid for */
function isThing(name: string): boolean {
  const chinese = name.replace(/^[A-Z\d]+/, '');
  return (
    fieldNamed(name) !== undefined ||
    (/^\p{Script=Han}+$/u.test(chinese) && wordsOf(chinese).every(({ word }) => word.length > 1))
  );
}

export function withPayers(text: string, matches: PIIMatch[]): PIIMatch[] {
  const lists = listsIn(text);
  if (lists.length === 0) return matches;
  const found = new SpanIndex<PIIMatch>();
  for (const match of matches) found.add(match.position, match);
  const isPerson = ({ name }: Payer) => found.firstOverlapping(name, ({ type }) => type === 'name_cn');
  const isBelow = (heading: RegExp, [{ name }]: readonly Payer[]) =>
    heading.test(text.slice(Math.max(0, name.start - HEADING_REACH), name.start));
  // 林晓舟 95 has a mark, unless the list says otherwise.
  const isOfAccounts = (list: readonly Payer[]) =>
    !areNotes(list) ||
    isBelow(OF_DEBTS, list) ||
    2 * list.filter(({ sum }) => SIGNED.test(text.slice(sum.start, sum.end))).length >= list.length;
  const points = new Set(
    lists.filter((list) => areNotes(list) && isBelow(OF_POINTS, list) && !isBelow(OF_DEBTS, list)).flat(),
  );
  const ofPeople = new Set(
    lists.filter((list) => {
      const people = list.filter(isPerson).length;
      return people >= FEWEST_PEOPLE && 3 * people >= list.length && isOfAccounts(list);
    }),
  );
  /** 沈岚、林晓舟：500元, each of whom is found whole */
  const areSeveral = ({ name }: Payer) => {
    const parts = [...text.slice(name.start, name.end).matchAll(/[^、 ]+/g)].map(({ index, 0: part }) => {
      const span = { start: name.start + index, end: name.start + index + part.length };
      const isWhole = ({ type, position }: PIIMatch) => type === 'name_cn' && spanContains(position, span);
      return found.firstOverlapping(span, isWhole);
    });
    return new Set(parts).size > 1 && !parts.includes(undefined);
  };
  const nameOf = ({ name }: Payer) => text.slice(name.start, name.end);
  const ofGivers = lists.filter((list, at) => {
    const { start } = list[0].name;
    const end = list.at(-1)!.end;
    // Right beside it, since a menu may stand in the same document; so it can only be the next one or the one before.
    const isBesidePeople =
      !areNotes(list) &&
      [lists[at - 1], lists[at + 1]].some((other) => {
        if (!other || !ofPeople.has(other)) return false;
        const [from, to] =
          other[0].name.start < start ? [other.at(-1)!.end, start] : [end, other[0].name.start];
        return to - from <= LONGEST_GAP && text.slice(from, to).trim() === '';
      });
    const isTold =
      isBelow(OF_GIFTS, list) ||
      (list.some(({ isNote }) => isNote) && list.some(isPerson) && isBelow(OF_DEBTS, list)) ||
      OF_GIVERS.test(text.slice(end, end + HEADING_REACH));
    const others = list.filter((payer) => isThing(nameOf(payer)) || !isNickname(nameOf(payer)));
    return (
      (isTold || (isBesidePeople && list.every((payer) => NICKNAME.test(nameOf(payer))))) &&
      2 * others.length < list.length
    );
  });
  const givers = new Set(ofGivers.flat());
  const dropped = new Set<PIIMatch>();
  const added: PIIMatch[] = [];
  for (const payer of new Set([...ofPeople, ...ofGivers].flat())) {
    const { name, sum } = payer;
    const called = nameOf(payer);
    // 蓝鲸 gives something, but 房租 beside 沈岚 was paid for.
    const isSomebody =
      fieldNamed(called) === undefined &&
      (givers.has(payer)
        ? isNickname(called)
        : NICKNAME.test(called) && !(isThing(called) || (called.length > 1 && isDictionaryWord(called))));
    const mayBeName = !TOTAL.test(called) && !isNoValue(called) && (FOREIGN_NAME.test(called) || isSomebody);
    // Longer ones, and those of firms, stay as they are.
    const isOther = (match: PIIMatch) =>
      match.type !== 'name_cn' || isForcedFinding(match) || spanContains(match.position, name);
    if (mayBeName && !areSeveral(payer) && !found.firstOverlapping(name, isOther)) {
      for (
        let part = isPerson(payer);
        part;
        part = found.firstOverlapping(name, (match) => !dropped.has(match))
      )
        dropped.add(part);
      // A single character is looked for nowhere, and so takes the colon with it.
      const end = name.end - name.start > 1 ? name.end : name.end + 1;
      added.push(asIntroduced(nameMatch(text, { start: name.start, end }, CONFIDENCE, 'nickname')));
    }
    // But 李卫生 500 is one.
    const isCount = payer.isNote && !MAY_PAY.has(fieldNamed(called)) && !isPerson(payer);
    if (isCount || points.has(payer) || found.overlaps(sum)) continue;
    const written = text.slice(sum.start, sum.end);
    const sums = payer.isNote ? [...written.matchAll(/\d+/g)] : [{ 0: written, index: 0 }];
    for (const { 0: one, index } of sums) {
      const start = sum.start + index;
      added.push(listedSum(text, { start, end: start + one.length }, CONFIDENCE));
    }
  }
  return [...matches.filter((match) => !dropped.has(match)), ...added];
}
