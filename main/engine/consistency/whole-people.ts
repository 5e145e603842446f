// 搭载⟦赵文⟧均由东门驶入: the last character of some names is a word of the language as well, and the name model leaves it to the
// sentence at one place and not at another. What the whole document writes behind the shorter name tells which of the two is right.

import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { matchSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { SpanIndex } from '../text/span-index.ts';
import { beginsNextLine, hiddenNameEnd } from '../validators/name-span.ts';
import { maskNameAfterFirst } from '../validators/person-name.ts';

/** At most one line end between two characters of a name */
const NEXT = /^[ \t\u3000]{0,4}(?:\r?\n[ \t\u3000]{0,4})?([\u4e00-\u9fa5])/;
/** 赵文称，, 赵文女，: a comma stands behind these words too. */
const MAY_FOLLOW_NAME = /[称说诉辩述问答等男女代签章印]$/;
/** Not the end of a line alone, behind which the sentence may go on */
const MARK = /^(?!\r?\n\S)[^\u4e00-\u9fa5]|^$/;
const REACH = 12;
/** 赵文均责测试工作, where 负 has been left out; but not 赵文全责 */
const IN_CHARGE =
  /^(?![负职追问指归权免全专尽主次无同有担受谴罚自斥重])[\u4e00-\u9fa5]责(?![任备令怪骂问罚])/;

/** 赵文应支付货款，赵文应承担运费: they say how or with whom somebody acts, and hardly end a name. */
const OF_SENTENCE = '应仍已将须需未不也又还与及曾向和系是';

/** 钱康与赵文均到庭: it may speak of both. */
const OF_SEVERAL = /^[与和及、].*[均皆都]$/;

/** 赵文均 in a cell of its own, and in 138赵文均100元139钱康, where nothing but the name stands between two numbers */
const CELLS = [
  { before: /(?:^|\n)[ \t\u3000]*$/, behind: /^[ \t\u3000]*(?:\r?\n|$)/ },
  { before: /\d$/, behind: /^\d/ },
];
/** 赵文收, 3赵文付500元 */
const DONE_BY_HIM = /[收付交捐欠还借给得补退共各领买]$/;

interface CutName {
  match: PIIMatch;
  name: string;
  whole: string;
  end: number;
}

/** 赵文均, 欧阳文均 */
const mayBeWhole = (name: string): boolean => name.length === (matchSurname(name, 'full')?.length ?? 0) + 2;

function fillsCell(text: string, name: string, { start, end }: TextSpan): boolean {
  if (!mayBeWhole(name) || MAY_FOLLOW_NAME.test(name) || DONE_BY_HIM.test(name)) return false;
  const before = text.slice(Math.max(0, start - REACH), start);
  const behind = text.slice(end, end + REACH);
  const isAlone = CELLS.some((cell) => cell.before.test(before) && cell.behind.test(behind));
  return isAlone && !isDictionaryWord(name);
}

const isPerson = (match: PIIMatch): boolean => match.type === 'name_cn' && !isForcedFinding(match);

/** Names of people that were cut before their last character, whole. */
export function withWholePeople(
  text: string,
  matches: readonly PIIMatch[],
  canJoin: (start: number, end: number) => boolean = () => true,
): PIIMatch[] {
  const known = wholeNames(text, matches);
  const cut = matches.flatMap((match): CutName[] => {
    const { original, position, meta } = match;
    // Its box in a picture would stay as it is.
    if (!isPerson(match) || meta?.visualTable || !text.startsWith(original, position.start)) return [];
    const behind = text.slice(position.end, position.end + REACH);
    const next = NEXT.exec(behind);
    if (!next) return [];
    const name = withoutSpace(original);
    const whole = name + next[1];
    const end = position.end + next[0].length;
    // 李四附：, 沈某便离开
    if (beginsNextLine(text, end - 1) || hiddenNameEnd(text, position.start, end)) return [];
    const isKnown = known.has(whole) || (IN_CHARGE.test(behind) && mayBeWhole(whole));
    const isCell = next[0].length === 1 && fillsCell(text, whole, { start: position.start, end });
    if (isCell) known.set(whole, true);
    return (isKnown || isCell) && canJoin(position.start, end) ? [{ match, name, whole, end }] : [];
  });
  if (cut.length === 0) return [...matches];

  const followed = alwaysFollowed(text, cut);
  const taken = new SpanIndex<PIIMatch>();
  for (const match of matches) taken.add(match.position, match);
  const widened = new Map<PIIMatch, PIIMatch>();
  for (const { match, whole, end } of cut) {
    if (!known.get(whole) && !followed.has(whole)) continue;
    const rest = { start: match.position.end, end };
    // Another finding may have the whole name at this place already.
    const isOther = (other: PIIMatch) => other !== match && other.original !== whole;
    if (!taken.firstOverlapping(rest, isOther)) widened.set(match, withEnd(text, match, end));
  }
  return matches.map((match) => widened.get(match) ?? match);
}

/**
 * What the model has called a person anywhere, also where a later rule has taken a character off again, and whether a
 * mark behind it shows that the name goes so far: 赵文均，男
 */
function wholeNames(text: string, matches: readonly PIIMatch[]): Map<string, boolean> {
  const found = new Map<string, boolean>();
  for (const { type, original, position, meta } of matches) {
    if (type !== 'name_cn') continue;
    for (const written of [original, meta?.boundaryNormalizedFrom ?? '']) {
      const name = withoutSpace(written);
      if (!mayBeWhole(name)) continue;
      const isBounded =
        written === original &&
        !MAY_FOLLOW_NAME.test(name) &&
        MARK.test(text.slice(position.end, position.end + 3));
      found.set(name, isBounded || (found.get(name) ?? false));
    }
  }
  return found;
}

/**
 * The names of which each place is followed by the same character, and never by a word that begins with it: 赵文均由,
 * 赵文均受伤, 赵文均无责任, but not 赵文应于, 赵文应当
 */
function alwaysFollowed(text: string, cut: readonly CutName[]): ReadonlySet<string> {
  const compact = withoutSpace(text);
  const places = findPatternMatches(compact, [...new Set(cut.map(({ name }) => name))]);
  const speaksOfSeveral = ({ start, end }: TextSpan) =>
    OF_SEVERAL.test(compact.slice(Math.max(0, start - 1), end + 1));
  const isFollowed = ({ name, whole }: CutName) => {
    if (OF_SENTENCE.includes(whole.slice(-1))) return false;
    const found = places.get(name) ?? [];
    return (
      found.every(
        ({ start, end }) =>
          compact.startsWith(whole, start) && !isDictionaryWord(compact.slice(end, end + 2)),
      ) && !found.every(speaksOfSeveral)
    );
  };
  const each = new Map(cut.map((one) => [one.whole, one]));
  return new Set([...each.values()].filter(isFollowed).map(({ whole }) => whole));
}

function withEnd(text: string, match: PIIMatch, end: number): PIIMatch {
  const position: TextSpan = { start: match.position.start, end };
  const original = text.slice(position.start, end);
  const meta = { ...match.meta, boundaryNormalizedFrom: match.original };
  return { ...match, original, masked: maskNameAfterFirst(original), position, meta };
}
