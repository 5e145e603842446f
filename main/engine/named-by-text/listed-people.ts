// 我、眼镜、阿珍、蒲波: who stands in a list between people is one of them, whatever else the word may mean.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import {
  DEPARTMENTS,
  NON_PERSON_NAME_WORDS,
  WORDS_FOR_PEOPLE,
} from '#main/entities/people/non-person-name-words.ts';
import { actsAt } from '#main/entities/people/person-places.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import { BlacklistManager } from '#main/entities/word-lists.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { REGION_NAMES } from '#shared/entities/region-names.ts';
import type { LongWork } from '#shared/long-work.ts';
import { SpanIndex } from '../text/span-index.ts';
import { isPersonNameNoise } from '../validators/person-name.ts';
import { isFamiliarName } from './given-names.ts';
import { isModelMatch } from './model-match.ts';
import { asIntroduced, INSTITUTION, nameMatch } from './named-people.ts';
import { KIN, ROLES, TITLES } from './person-roles.ts';

const ITEM = '[^，,。；;：:！？!?、\\s]{1,24}';
const LISTS = [
  new RegExp(`${ITEM}(?:、${ITEM}){2,60}`, 'g'),
  // 江海    江河    鱼跃（代）, at the foot of a resolution
  new RegExp(
    `(?<=^[ \\t\\u3000]{0,40})${ITEM}(?:[ \\u3000]{2,40}${ITEM}){2,60}(?=[ \\t\\u3000]{0,40}$)`,
    'gm',
  ),
  // 莫文澜，江河，辛桐
  /(?<![^：:\n])[\u4e00-\u9fa5]{2,4}(?:[，,][\u4e00-\u9fa5]{2,4}){2,60}(?=[。；;\s]|$)/g,
];
const NOTE = /[（(][^（）()]{1,16}[）)]$/;
const MYSELF = /^(?:我|本人|[你他她])$/;
/** 家属, 街坊, 两位老人: who is there without being named */
const GROUP = /[们人员者属坊友客众民亲戚孩童方]$|^[一二两三四五六七八九十几各等某其]/;
/** 任远、眼镜、来美娟三人 */
const ALL_PEOPLE = /[二两三四五六七八九十\d等]个?人/;
const FEWEST_PEOPLE = 2;
const CONFIDENCE = 0.87;
/** Too little to hide the word wherever else the text holds it, as with 任远、录音、来美娟. */
const WORD_CONFIDENCE = 0.84;

/** 保安招牌, 三叔存款, 由泰山, 同来的小段: what stands before the first name, or says who somebody is */
const LEAD = new RegExp(
  `^.*(?:(?<role>${ROLES.join('|')}|${KIN})|[由让叫请给找有是的：:])(?=[\\u4e00-\\u9fa5]{2}$)`,
);

interface Item extends TextSpan {
  /** A role before it or an act behind it says that it is somebody. */
  isPerson?: boolean;
  acts?: boolean;
}

/** 陈晓东、周丽华、车辆、设备均已到场 */
const ARRIVES = /^(?:[也都均全已]|已经){0,3}(?:[到在]场|到[位达货])/;
const ACT_LENGTH = 6;

/** The name in an item of a list: 保安招牌, 路灯都签了名, 鱼跃（代） */
function nameIn(text: string, item: string, start: number, isLast: boolean): Item {
  const name = item.replace(NOTE, '');
  if (isLast && name.length > 3) {
    const end = [2, 3].map((length) => start + length).find((at) => actsAt(text, { start, end: at }));
    if (end) return { start, end, isPerson: true, acts: true };
  }
  const lead = LEAD.exec(name);
  const isPerson = lead?.groups?.role !== undefined;
  return { start: start + (lead?.[0].length ?? 0), end: start + name.length, isPerson };
}

export function* findListedPeople(text: string, matches: readonly PIIMatch[]): LongWork<PIIMatch[]> {
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const isPerson = (span: TextSpan) =>
    taken.firstOverlapping(span, ({ type }) => type === 'name_cn') !== undefined;
  const found: PIIMatch[] = [];
  for (const { index, 0: list } of LISTS.flatMap((pattern) => [...text.matchAll(pattern)])) {
    yield;
    const hasCommas = /[，,]/.test(list);
    const parts = [...list.matchAll(hasCommas ? /[^，,]+/g : /[^、\s]+/g)];
    const items = parts.map(({ index: at, 0: item }, place) =>
      nameIn(text, item, index + at, place === parts.length - 1),
    );
    const people = items.map(isPerson);
    if (people.filter(Boolean).length < FEWEST_PEOPLE) continue;
    const isSomebody = ({ start, end }: TextSpan, at: number) =>
      people[at] || MYSELF.test(text.slice(start, end));
    const isAmongPeople =
      ALL_PEOPLE.test(list) ||
      items.some(({ start, end }) => {
        const item = text.slice(start, end);
        return MYSELF.test(item) || isFamiliarName(item);
      });
    // 平安、荣誉、路灯都签了名: all of them did, but not 质检、测量参加: where a department comes, the others are departments, too.
    const last = items.at(-1)!;
    const known = people.filter(Boolean).length;
    const areThings =
      !people.at(-1) &&
      known < people.length - 1 &&
      ARRIVES.test(text.slice(last.end, last.end + ACT_LENGTH));
    const areShown =
      last.acts === true &&
      known * 2 >= people.length &&
      !areThings &&
      !items.some(({ start, end }) => DEPARTMENTS.has(text.slice(start, end)));
    for (const [at, span] of items.entries()) {
      const beside = [at - 1, at + 1].filter((other) => items[other]);
      const isShown = areShown || beside.every((other) => isSomebody(items[other], other));
      if (taken.overlaps(span) || !isShown) continue;
      // Words of the sentence may stand before the first and behind the last, and other columns between names in a row.
      const isBetween = (beside.length > 1 || areShown) && /[、，,]/.test(list);
      const name = text.slice(span.start, span.end);
      // 莫文澜，自愿，辛桐
      if (hasCommas && matchSurname(name, 'full') === undefined) continue;
      if (isBetween && (areShown || span.isPerson) && !WORDS_FOR_PEOPLE.has(name) && isWord(name)) {
        found.push(asIntroduced(nameMatch(text, span, CONFIDENCE, 'nickname')));
        continue;
      }
      if (!mayBeCalled(name, isBetween)) continue;
      const isSure = isAmongPeople || !isDictionaryWord(name) || matchSurname(name, 'full') !== undefined;
      found.push(nameMatch(text, span, isSure ? CONFIDENCE : WORD_CONFIDENCE, 'nickname'));
    }
  }
  return found;
}

/** 江河, or 江河 莫远山, of which an unsure model makes a company among people */
export const isGuessedFirm = (match: PIIMatch): boolean =>
  match.type === 'org_name' &&
  /^[\u4e00-\u9fa5]{2,3}(?:\s{1,4}[\u4e00-\u9fa5]{2,3})*$/.test(match.original) &&
  isModelMatch(match) &&
  !isSureFinding(match);

/** Where people were found, and where something else was. */
export function placesOf(matches: readonly PIIMatch[]) {
  const people = new SpanIndex();
  const taken = new SpanIndex();
  for (const match of matches) {
    if (match.type === 'name_cn') people.add(match.position, match.position);
    else if (!isGuessedFirm(match)) taken.add(match.position, match.position);
  }
  return { people, taken };
}

const NAME_ROW =
  /(?<![\u4e00-\u9fa5])[\u4e00-\u9fa5]{2,3}(?:[ \u3000]{1,8}[\u4e00-\u9fa5]{2,3}){2,60}(?![\u4e00-\u9fa5])/g;

/** So many names in a row need none that is found. */
const LONG_ROW = 4;
const FEWEST_IN_ROW = 5;

/** 莫远山 汪青禾 李知秋: where one of them is found and all are names, the others are people, too. */
export function findPeopleInRows(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const { people, taken } = placesOf(matches);
  return [...text.matchAll(NAME_ROW)].flatMap(({ index, 0: row }) => {
    const spans = [...row.matchAll(/[\u4e00-\u9fa5]+/g)].map(({ index: at, 0: name }) => ({
      start: index + at,
      end: index + at + name.length,
    }));
    const others = spans.filter((span) => !people.overlaps(span));
    // 灼明程 between 莫文澜 and 辛桐: among so many people no surname is needed.
    const haveSurnames = others.every(({ start, end }) => matchSurname(text.slice(start, end), 'full'));
    if (spans.length >= FEWEST_IN_ROW && others.length * (haveSurnames ? 2 : 3) <= spans.length) {
      return others
        .filter((span) => !taken.overlaps(span) && mayStandInRow(text.slice(span.start, span.end)))
        .map((span) => asIntroduced(nameMatch(text, span, CONFIDENCE, 'nickname')));
    }
    const areNames = others.every(({ start, end }) => {
      const name = text.slice(start, end);
      return matchSurname(name) !== undefined && mayBeCalled(name, false) && !isDictionaryWord(name);
    });
    const isShown =
      others.length < spans.length ||
      (spans.length >= LONG_ROW && spans.every(({ start, end }) => end - start === 3));
    if (!isShown || !areNames || others.some((span) => taken.overlaps(span))) return [];
    return others.map((span) => nameMatch(text, span, CONFIDENCE, 'nickname'));
  });
}

/** 招牌, 辣椒: no list of names holds them. */
function isWord(text: string): boolean {
  return (
    /^[\u4e00-\u9fa5]{2}$/.test(text) && !ROLES.includes(text) && !TITLES.includes(text) && !isGroup(text)
  );
}

const isGroup = (text: string): boolean => GROUP.test(text) || INSTITUTION.test(text);

/** 江河 between 莫文澜 and 辛桐, but no word without a surname */
export const mayStandInRow = (text: string): boolean =>
  mayBeCalled(text, true) && (!isDictionaryWord(text) || matchSurname(text, 'full') !== undefined);

function mayBeCalled(text: string, isBetween: boolean): boolean {
  if (!/^[\u4e00-\u9fa5]{2,3}$/.test(text) || ROLES.includes(text) || TITLES.includes(text)) return false;
  if (NON_PERSON_NAME_WORDS.has(text) || isPersonNameNoise(text)) return false;
  if (BlacklistManager.getInstance().isNameBlacklisted(text) || REGION_NAMES.includes(text)) return false;
  const isMadeUp = matchSurname(text, 'full') !== undefined && !isDictionaryWord(text);
  return isMadeUp || (isBetween && !isGroup(text));
}
