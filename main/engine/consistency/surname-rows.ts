// 郑 陆 钱 秦: who shares a bill notes its guests by their surnames. The name model makes people of two neighbours each, and leaves
// the others. Elsewhere the document names them in full.

import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import { isLoneSurname } from '#main/entities/people/surnames.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { asIntroduced, nameMatch } from '../named-by-text/named-people.ts';
import { surnameOf } from '../named-by-text/titled-names.ts';
import { SpanIndex, spanContains } from '../text/span-index.ts';

/** A whole line or cell, but 通 知 书 as well */
const ROW =
  /(?<=^[ \t]{0,16}|[|｜][ \t]{0,16})[\u4e00-\u9fa5](?:[ \u3000][\u4e00-\u9fa5]){2,20}(?=[ \t]{0,16}(?:$|[|｜]))/gm;
const SHARE_KNOWN = 2 / 3;
const CONFIDENCE = 0.9;

export function withSurnameRows(text: string, matches: PIIMatch[]): PIIMatch[] {
  const rows = [...text.matchAll(ROW)].filter(({ 0: row }) => row.split(/\s/).every(isLoneSurname));
  if (rows.length === 0) return matches;
  const known = new Set(matches.flatMap((match) => surnameOf(match) ?? []));
  const isKnown = (surname: string) => known.has(surname);
  const found = new SpanIndex<PIIMatch>();
  for (const match of matches) found.add(match.position, match);
  const people = new SpanIndex();
  const added = rows.flatMap(({ 0: row, index }) => {
    const surnames = row.split(/\s/);
    if (surnames.filter(isKnown).length < SHARE_KNOWN * surnames.length) return [];
    const span = { start: index, end: index + row.length };
    // What the user wants to be found stays, with all that was found beside it.
    const stays = (match: PIIMatch) => isForcedFinding(match) || !spanContains(span, match.position);
    if (found.firstOverlapping(span, stays)) return [];
    people.add(span, span);
    return asIntroduced(nameMatch(text, span, CONFIDENCE, 'nickname'));
  });
  return [...matches.filter(({ position }) => !people.firstContaining(position)), ...added];
}
