// 前LUMO会长, where 青禾大学LUMO协会 is found: a club is called by the letters in its name.

import { findPatternMatches } from '#main/entities/literal-finder.ts';
import { cutsLatinWord } from '#main/entities/word-matching.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';
import { isProgram, TECHNICAL_TERMS } from '../validators/org-noise.ts';

const CLUB =
  /^[\u4e00-\u9fa5]{2,}(?<letters>[A-Z][A-Za-z]{2,11})(?:协会|学会|社团?|俱乐部|联盟|团队|工作室|用户组)$/;
/** What a club is about, and not how it is called */
export const SUBJECT =
  /^(?:ACM|ICPC|MBA|EMBA|MPA|CEO|CFO|CTO|CPA|CFA|PMP|IPO|STEM|STEAM|COS|ACG|RPG|ESG|MUN|IEEE|SAP|EDA|AIGC|NGO|DIY|KTV|VIP|Robot|English|Cosplay|Rap|Hiphop|Lego)$/i;
/** LUMO会长, LUMO群组: only what has members is a club. */
const HAS_MEMBERS = /^ ?(?:会长|社长|队长|主席|理事|秘书长|干事|成员|会员|社员|群组?|协会|社团)/;
const CONFIDENCE = 0.88;

export function findLatinParts(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const clubOf = new Map<string, string>();
  for (const { type, original } of matches) {
    const letters = type === 'org_name' && CLUB.exec(original)?.groups?.letters;
    if (letters && !SUBJECT.test(letters) && !TECHNICAL_TERMS.has(letters) && !isProgram(letters))
      clubOf.set(letters, original);
  }
  if (clubOf.size === 0) return [];
  const taken = placesOf(matches);
  return [...findPatternMatches(text, [...clubOf.keys()])].flatMap(([letters, places]) => {
    const free = places.filter((place) => !taken.overlaps(place) && !cutsLatinWord(text, place));
    if (!free.some(({ end }) => HAS_MEMBERS.test(text.slice(end, end + 4)))) return [];
    return free.map((place) => orgMatch(text, place, CONFIDENCE, shortFormOf(clubOf.get(letters)!)));
  });
}
