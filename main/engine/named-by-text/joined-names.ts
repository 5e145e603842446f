// 全体队员为任远文辉高晓楠: a form without blanks, and a scan that has lost them, run the names of a list together. The name model
// then misses some and cuts others in the wrong place; the surnames show where each begins.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import { isPersonNameNoise } from '../validators/person-name.ts';
import { nameMatch } from './named-people.ts';

const HAN_RUN = /[\u4e00-\u9fa5]{5,300}/g;
const CONFIDENCE = 0.87;
/** What speaks against a name: a rare surname begins many a given name, and most people have three characters. */
const COST = { rare: 2, short: 1, word: 3, cut: 4 };
/** The model has read the name so. */
const SEEN = -3;
const ROLE = /[员长师工人者方部]$/;

function costOf(name: string): number | undefined {
  if (!isPlausibleShortName(name) || ROLE.test(name)) return undefined;
  if (NON_PERSON_NAME_WORDS.has(name) || isPersonNameNoise(name)) return undefined;
  return (
    (matchSurname(name) === undefined ? COST.rare : 0) +
    (name.length === 2 ? COST.short : 0) +
    (isDictionaryWord(name) ? COST.word : 0) +
    // 沈从 of 沈从文
    (isFunctionWord(name, name.length - 1) ? COST.cut : 0)
  );
}

interface SeenName extends TextSpan {
  isSure: boolean;
}

/** The likeliest names that together make up the whole text, without cutting any that is sure. */
function namesOf(text: string, seen: readonly SeenName[]): TextSpan[] | undefined {
  const best: ({ cost: number; names: TextSpan[] } | undefined)[] = [{ cost: 0, names: [] }];
  for (let end = 2; end <= text.length; end++) {
    for (const start of [end - 2, end - 3]) {
      const before = best[start];
      if (!before) continue;
      const isSeen = seen.some((name) => start === name.start && end === name.end);
      if (!isSeen && seen.some((name) => name.isSure && start < name.end && name.start < end)) continue;
      const own = isSeen ? SEEN : costOf(text.slice(start, end));
      if (own === undefined) continue;
      const cost = before.cost + own;
      if (cost < (best[end]?.cost ?? Infinity))
        best[end] = { cost, names: [...before.names, { start, end }] };
    }
  }
  return best[text.length]?.names;
}

const isLink = (text: string, at: number) => '和跟同或'.includes(text[at]) || isFunctionWord(text, at);

const isWithinLength = (name: string) => name.length < 4 || matchSurname(name, 'full')?.length !== 1;

/** A function word inside a name needs so many people around it. */
const LONG_LIST = 4;

/** 任远和文辉, 任远欠文辉货款; but 从 of 沈从文 stands inside a name. */
const isLinked = (text: string, names: readonly TextSpan[], gaps: readonly TextSpan[]) =>
  gaps.some(({ start }) => {
    const isInside = names.some((name) => name.start < start && start < name.end - 1);
    return isLink(text, start) && !(isInside && names.length >= LONG_LIST);
  });

/** The people before the first one that was found, as in 第二组：褚时年卫东蒋文丽; but not 任务分工 or 成员 */
function isLead(names: readonly string[]): boolean {
  return (
    names.every((name) => matchSurname(name) !== undefined) && names.some((name) => !isDictionaryWord(name))
  );
}

function peopleFrom(
  text: string,
  { start, end }: TextSpan,
  found: readonly PIIMatch[],
  keepsSure = true,
): TextSpan[] | undefined {
  const seen = found.map((match) => ({
    start: match.position.start - start,
    end: match.position.end - start,
    // 蒋文丽沈: no name, however sure the model is of it
    isSure: keepsSure && isSureFinding(match) && isWithinLength(match.original),
  }));
  const names = namesOf(text.slice(start, end), seen);
  return names?.map((name) => ({ start: name.start + start, end: name.end + start }));
}

/** The people of a run, if it is made of nothing but names, at least from the first on that was found. */
function namesInRun(
  text: string,
  run: TextSpan,
  found: readonly PIIMatch[],
  missed: readonly TextSpan[],
): TextSpan[] | undefined {
  const first = found[0].position.start;
  const fromFirst = { start: first, end: run.end };
  if (first > run.start) {
    const all = peopleFrom(text, run, found);
    const lead = all?.filter(({ end }) => end <= first) ?? [];
    const isWhole = lead.length > 0 && isLead(lead.map(({ start, end }) => text.slice(start, end)));
    if (all && isWhole && !isLinked(text, all, missed)) return all;
  }
  if (missed.length === 0) return undefined;
  const names = peopleFrom(text, fromFirst, found);
  if (names && !isLinked(text, names, missed)) return names;
  // 沈从文韩雪, where the model is sure of 文韩雪: a long list tells more.
  const whole = peopleFrom(text, run, found, false);
  const isList =
    whole !== undefined &&
    whole.length > LONG_LIST &&
    whole.every(({ start, end }) => matchSurname(text.slice(start, end)) !== undefined);
  return isList && !isLinked(text, whole, missed) ? whole : undefined;
}

const BLANKS = /^[ \t\u3000]{1,8}$/;
const SPACED_NAME =
  /[\u4e00-\u9fa5](?:[ \u3000][\u4e00-\u9fa5]{1,2}|[\u4e00-\u9fa5]{1,2})(?![\u4e00-\u9fa5])/g;
/** Of what may stand between two people: three of them at most */
const LONGEST_ROOM = 16;
/** 沈 默 韩 before 文丽 */
const WITH_NEXT_SURNAME = /^[\u4e00-\u9fa5][ \u3000][\u4e00-\u9fa5][ \u3000](?=[\u4e00-\u9fa5]$)/;

const isSurelyPerson = (name: string): boolean =>
  matchSurname(name) !== undefined && !isDictionaryWord(name) && costOf(name) !== undefined;

/** 任远 文 辉 沈 默 韩文丽 高晓楠: who stands among people in a row with blanks is one of them. */
function withPeopleBetween(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const people = matches.toSorted((a, b) => a.position.start - b.position.start);
  const areNeighbours = (one: PIIMatch, other: PIIMatch) =>
    one.type === 'name_cn' &&
    other.type === 'name_cn' &&
    BLANKS.test(text.slice(one.position.end, other.position.start));
  const added: PIIMatch[] = [];
  for (let at = 2; at < people.length - 1; at++) {
    const [before, behind] = [people[at - 1], people[at]];
    const { end } = before.position;
    const room = behind.position.start - end;
    if (room < 3 || room > LONGEST_ROOM || !areNeighbours(people[at - 2], before)) continue;
    if (!areNeighbours(behind, people[at + 1]) || isForcedFinding(before)) continue;
    const own = /\s/.test(text[end]) ? '' : WITH_NEXT_SURNAME.exec(before.original)?.[0];
    if (own === undefined) continue;
    const from = own ? end - 1 : end;
    const between = text.slice(from, behind.position.start);
    const names = [...between.matchAll(SPACED_NAME)];
    if (!names.every(([name]) => isSurelyPerson(withoutSpace(name)))) continue;
    if (between.replace(SPACED_NAME, '').trim() !== '') continue;
    for (const { 0: name, index } of names) {
      const span = { start: from + index, end: from + index + name.length };
      added.push(nameMatch(text, span, CONFIDENCE, 'nickname'));
    }
    if (!own) continue;
    const { start: first } = before.position;
    const cut = { start: first, end: first + own.length - 1 };
    people[at - 1] = nameMatch(text, cut, CONFIDENCE, 'nickname');
  }
  return added.length === 0 ? [...matches] : [...people, ...added];
}

/** With the people of such lists each by his own name. */
export function withJoinedNames(text: string, known: readonly PIIMatch[]): PIIMatch[] {
  const matches = withPeopleBetween(text, known);
  const inOrder = matches.toSorted((a, b) => a.position.start - b.position.start);
  const dropped = new Set<PIIMatch>();
  const added: PIIMatch[] = [];
  let next = 0;
  for (const { index, 0: run } of text.matchAll(HAN_RUN)) {
    const end = index + run.length;
    while (inOrder[next]?.position.end <= index) next += 1;
    const found: PIIMatch[] = [];
    for (let at = next; inOrder[at]?.position.start < end; at++) found.push(inOrder[at]);
    // 沈从⏎文: the list goes on in the next line, and behind a name from the line before.
    const ofLineBefore = found.filter(({ position }) => position.start < index);
    const ofNextLine = found.filter(({ position }) => position.end > end);
    const inRun = found.slice(ofLineBefore.length, found.length - ofNextLine.length);
    const runStart = ofLineBefore.at(-1)?.position.end ?? index;
    const runEnd = ofNextLine[0]?.position.start ?? end;
    const areAllPeople = found.every(({ type }) => type === 'name_cn');
    if (inRun.length < 2 || !areAllPeople || found.some(isForcedFinding)) continue;
    const gaps = inRun.map(({ position: { end } }, at) => ({
      start: end,
      end: inRun[at + 1]?.position.start ?? runEnd,
    }));
    const missed = gaps.filter(({ start, end }) => end > start);
    const names = namesInRun(text, { start: runStart, end: runEnd }, inRun, missed);
    if (!names) continue;
    const seen = inRun.map(({ position }) => position);
    const isAmong = (spans: readonly TextSpan[]) => (span: TextSpan) =>
      spans.some(({ start, end }) => start === span.start && end === span.end);
    for (const [at, match] of inRun.entries()) if (!isAmong(names)(seen[at])) dropped.add(match);
    for (const { start, end } of names) {
      if (isAmong(seen)({ start, end })) continue;
      added.push(nameMatch(text, { start, end }, CONFIDENCE, 'nickname'));
    }
  }
  return added.length === 0 ? matches : [...matches.filter((match) => !dropped.has(match)), ...added];
}
