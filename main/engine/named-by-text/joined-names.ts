// 全体队员为任远文辉高晓楠: a form without blanks, and a scan that has lost them, run the names of a list together. The name model
// then misses some and cuts others in the wrong place; the surnames show where each begins.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import { NON_PERSON_NAME_WORDS } from '#main/entities/people/non-person-name-words.ts';
import { isPlausibleShortName, matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { isFunctionWord } from '../validators/name-span.ts';
import { isPersonNameNoise } from '../validators/person-name.ts';
import { nameMatch } from './named-people.ts';

const HAN_RUN = /[\u4e00-\u9fa5]{5,300}/g;
const CONFIDENCE = 0.87;
/** What speaks against a name: a rare surname begins many a given name, and most people have three characters. */
const COST = { rare: 2, short: 1, word: 3 };
/** The model has read the name so. */
const SEEN = -3;
const ROLE = /[员长师工人者方部]$/;

function costOf(name: string): number | undefined {
  if (!isPlausibleShortName(name) || ROLE.test(name)) return undefined;
  if (NON_PERSON_NAME_WORDS.has(name) || isPersonNameNoise(name)) return undefined;
  return (
    (matchSurname(name) === undefined ? COST.rare : 0) +
    (name.length === 2 ? COST.short : 0) +
    (isDictionaryWord(name) ? COST.word : 0)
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

/** With the people of such lists each by his own name. */
export function withJoinedNames(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const inOrder = matches.toSorted((a, b) => a.position.start - b.position.start);
  const dropped = new Set<PIIMatch>();
  const added: PIIMatch[] = [];
  let next = 0;
  for (const { index, 0: run } of text.matchAll(HAN_RUN)) {
    const runEnd = index + run.length;
    while (inOrder[next]?.position.end <= index) next += 1;
    const inRun: PIIMatch[] = [];
    for (let at = next; inOrder[at]?.position.start < runEnd; at++) inRun.push(inOrder[at]);
    const areAllPeople = inRun.every(({ type, position: { start, end } }) => {
      return type === 'name_cn' && start >= index && end <= runEnd;
    });
    if (inRun.length < 2 || !areAllPeople || inRun.some(isForcedFinding)) continue;
    const from = inRun[0].position.start;
    const gaps = inRun.map(({ position: { end } }, at) => ({
      start: end,
      end: inRun[at + 1]?.position.start ?? runEnd,
    }));
    const missed = gaps.filter(({ start, end }) => end > start);
    // 任远和文辉, 任远欠文辉货款
    if (missed.length === 0 || missed.some(({ start }) => isLink(text, start))) continue;
    const seen = inRun.map((match) => ({
      start: match.position.start - from,
      end: match.position.end - from,
      isSure: isSureFinding(match),
    }));
    const names = namesOf(text.slice(from, runEnd), seen);
    if (!names) continue;
    const isAmong = (spans: readonly TextSpan[]) => (span: TextSpan) =>
      spans.some(({ start, end }) => start === span.start && end === span.end);
    for (const [at, match] of inRun.entries()) if (!isAmong(names)(seen[at])) dropped.add(match);
    for (const { start, end } of names) {
      if (isAmong(seen)({ start, end })) continue;
      added.push(nameMatch(text, { start: from + start, end: from + end }, CONFIDENCE, 'nickname'));
    }
  }
  return added.length === 0 ? [...matches] : [...matches.filter((match) => !dropped.has(match)), ...added];
}
