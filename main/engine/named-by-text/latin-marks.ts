// 明德检测⏎MINGDE TESTING: the mark of a firm is its Chinese name in Latin letters, with a trade behind it. Recognition reads the wide
// letters of a mark with gaps, M INGDE TEST ING, so that only the sound of the characters tells whose it is.

import { initialsOfSyllables } from '#main/entities/people/pinyin.ts';
import { initialsOf, initialsOfName } from '#main/entities/people/pinyin-initials.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { SpanIndex } from '../text/span-index.ts';
import { orgMatch } from './named-organisations.ts';
import { asIntroduced, nameMatch } from './named-people.ts';
import { BEGINS_WITH_REGION } from './org-name-start.ts';

const CONFIDENCE = 0.88;
/** A mark stands beside the name. */
const REACH = 60;
const LATIN_LINE = /^[ \t]*(?<mark>[A-Z][A-Za-z .,&'’-]{4,78}[A-Za-z.])[ \t]*$/gm;
const PUBLIC = /(?:大学|学院|学校|[中小]学|[局厅委部会院]|政府|银行|支行)$/;
/** These have the form of two syllables. */
const WORD =
  /^(?:Name|Date|Page|Sale|Male|Note|Home|Time|Code|Type|Size|Rate|Made|Mode|Title|Table|Here|More|Some|None|Done|Take|Make|Like|Life|Line|File|Site|Wine|Cafe|Nature|Game|Tele|Mobile|Total|Digital|China|Chinese|Media|Data|Beijing|Shanghai)\b/i;
const LONGEST_SHORT_NAME = 6;
const SHORTEST = 4;
const LONGEST = 18;

/** md and mdj of 明德健康, also behind a town of two characters */
function soundsOf(name: string): string[] {
  const own = name.replace(BEGINS_WITH_REGION, '').replace(/^[省市区县]/, '');
  const heads = own.length > LONGEST_SHORT_NAME ? [own, own.slice(2)] : [own];
  return heads
    .map((head) => /^[\u4e00-\u9fa5]{2,3}/.exec(head)?.[0] ?? '')
    .filter(({ length }) => length > 1)
    .flatMap((characters) => [initialsOf(characters.slice(0, 2)), initialsOf(characters)]);
}

/** The sounds that the first letters may spell up to a blank: md of MINGDE HEA LTH */
function soundsBefore(mark: string): string[] {
  const sounds: string[] = [];
  let letters = '';
  for (const word of mark.toLowerCase().split(/[^a-z]+/)) {
    letters += word;
    if (letters.length > LONGEST) break;
    if (letters.length >= SHORTEST)
      sounds.push(...initialsOfSyllables(letters).filter(({ length }) => length > 1));
  }
  return sounds;
}

export function findLatinMarks(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const marks = [...text.matchAll(LATIN_LINE)].flatMap(({ 0: line, index, groups }) => {
    const mark = groups!.mark!;
    const sounds = WORD.test(mark) ? [] : soundsBefore(mark);
    const start = index + line.indexOf(mark);
    return sounds.length > 0 ? { sounds, start, end: start + mark.length } : [];
  });
  if (marks.length === 0) return [];
  const taken = new SpanIndex<PIIMatch>();
  const firms = new SpanIndex<PIIMatch>();
  for (const match of matches) {
    taken.add(match.position, match);
    if (match.type === 'org_name' && !PUBLIC.test(match.original)) firms.add(match.position, match);
  }
  return marks.flatMap(({ sounds, start, end }) => {
    const around = { start: Math.max(0, start - REACH), end: end + REACH };
    const isMeant = ({ original }: PIIMatch) =>
      soundsOf(withoutSpace(original)).some((sound) => sounds.includes(sound));
    if (taken.overlaps({ start, end }) || !firms.firstOverlapping(around, isMeant)) return [];
    return orgMatch(text, { start, end }, CONFIDENCE, { source: 'org_short_form' });
  });
}

const CHINESE_NAME = /^[\u4e00-\u9fa5]{2,4}(?=$|\s*[A-Za-z])/;
const SPACED_LETTERS = /^\s{0,3}(?<letters>(?:[A-Za-z]\s){3,15}[A-Za-z])(?![A-Za-z])/d;

/** 林青 Q i n g L i n on a certificate, where the letters stand apart and the model takes only the first one along */
export function withSpacedPinyin(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  return matches.flatMap((match) => {
    const { type, original, position, confidence } = match;
    const name = type === 'name_cn' && CHINESE_NAME.exec(original)?.[0];
    if (!name || !text.startsWith(name, position.start)) return match;
    const end = position.start + name.length;
    const found = SPACED_LETTERS.exec(text.slice(end, end + 40));
    if (!found) return match;
    const sounds = initialsOfSyllables(withoutSpace(found.groups!.letters!).toLowerCase());
    const initials = initialsOfName(name);
    if (!sounds.includes(initials) && !sounds.includes(initials.slice(1) + initials[0])) return match;
    const [from, to] = found.indices!.groups!.letters!;
    const spelled = nameMatch(text, { start: end + from, end: end + to }, confidence, 'nickname');
    const alone = nameMatch(text, { start: position.start, end }, confidence, 'nickname');
    return [name === original ? match : { ...alone, meta: match.meta }, asIntroduced(spelled)];
  });
}
