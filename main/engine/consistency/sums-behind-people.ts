// 王小明50李燕30张文100: who lists what everybody has given soon leaves 元 away. Marks are listed so, too, and therefore the list itself, or
// the rest of the document, has to put sums behind its people.

import { listedSum } from '#main/engine/amounts/contract-amounts.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';

/** 50, 17.45, and 100 before the running number 22 of the next one, but neither 35岁 nor 2031年 */
const NUMBER =
  /[）)]?[：: \t]{0,2}(?<sum>\d{1,3}(?:,\d{3})+(?:\.\d{2})?|\d{1,6}(?:\.\d{1,2})?)(?![\d.,]|[A-Za-z%％]|\s?[年月日岁号人名天个分票次件只台小斤米楼室班级组])/dy;
/** What may stand between a sum and the next name: 、, 22, ）22. */
const LONGEST_GAP = 6;
const FEWEST_IN_LIST = 3;
const FEWEST_IN_DOCUMENT = 5;
const SHARE_ROUND = 0.8;
const CONFIDENCE = 0.85;
/** 姓名 得赞成票 above the list, and the running number before its first name, but not 学号 姓名 补助 */
const COUNTS_OTHER =
  /(?:(?:[得选投]|赞成|反对|弃权|同意)票|票数|[得积评总]分|分数|成绩|名次|排[名序]|[学工座]号|年龄)(?:(?![元款金费钱￥¥额姓补贴助奖薪资酬红])[^\d\n]){0,12}\s{0,3}(?:\d{1,3}[\s.、]{0,3})?$/;
const HEADING_REACH = 40;
/** 捐款名单 below a short list of votes, or the reverse */
const HEADING = /\n[^\n]*[\u4e00-\u9fa5]{2}[^\n]*\n/;

interface Item {
  /** Of the name */
  start: number;
  end: number;
  /** None where a finding stands there already. */
  bare?: TextSpan;
}

export function findSumsBehindPeople(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const sums = new Map(
    matches.flatMap(({ type, position }) =>
      type === 'contract_amount' ? [[position.start, position.end] as const] : [],
    ),
  );
  const people = matches
    .filter(({ type }) => type === 'name_cn')
    .map(({ position }) => position)
    .sort((a, b) => a.start - b.start);
  const starts = new Set(matches.map(({ position }) => position.start));

  const itemOf = ({ start, end }: TextSpan): Item | undefined => {
    const sum = sums.get(end) ?? sums.get(end + 1);
    if (sum) return { start, end: sum };
    NUMBER.lastIndex = end;
    const place = NUMBER.exec(text)?.indices?.groups?.sum;
    if (!place || starts.has(place[0])) return undefined;
    return { start, end: place[1], bare: { start: place[0], end: place[1] } };
  };

  const countsOther = ([{ start }]: readonly Item[]) => {
    const heading = text.slice(Math.max(0, start - HEADING_REACH), start);
    return COUNTS_OTHER.test(heading);
  };
  const lists: Item[][] = [];
  let last = -Infinity;
  for (const person of people) {
    const item = itemOf(person);
    if (!item) continue;
    const isNear = item.start - last <= LONGEST_GAP;
    const heading = isNear && HEADING.exec(text.slice(last, item.start))?.[0];
    const isOther = heading && (COUNTS_OTHER.test(heading) || countsOther(lists.at(-1)!));
    if (isNear && !isOther) lists.at(-1)!.push(item);
    else lists.push([item]);
    last = item.end;
  }
  const isPaid = ({ bare }: Item) => !bare;
  // 林晓舟12、沈方13 may be seats, but people give 20 or 50.
  const isRound = ({ bare }: Item) => !bare || bare.end - bare.start > 2 || /[05]/.test(text[bare.end - 1]);
  const areRound = (list: readonly Item[]) => list.filter(isRound).length >= SHARE_ROUND * list.length;
  const paid = lists.flat().filter(isPaid).length;
  return lists
    .filter(
      (list) =>
        list.length >= FEWEST_IN_LIST &&
        !countsOther(list) &&
        (list.some(isPaid) || (paid >= FEWEST_IN_DOCUMENT && areRound(list))),
    )
    .flatMap((list) => list.flatMap(({ bare }) => bare ?? []))
    .map((position) => listedSum(text, position, CONFIDENCE));
}
