// 云禾人力 may be read as 云木人力 at another place of the picture, which no rule knows as a name. Standing alone there, it can be
// nothing else; and 王晓朋 beside 王晓明 is at least his brother.

import { propagatedOrg } from '#main/engine/names/known/org-consistency.ts';
import { nameMatch } from '#main/engine/names/matches.ts';
import { isMadeOfWords } from '#main/engine/names/plausible-names.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

const FEWEST_CHARACTERS: Partial<Record<string, number>> = { name_cn: 3, org_name: 4 };
const STANDS_ALONE = /(?<![\p{L}\d])\p{Script=Han}{3,}(?![\p{L}\d])/gu;
const CONFIDENCE = 0.86;

/** The name without one of its characters. A person keeps the surname: few are misread, and 找客服 is like 钟客服. */
function withGaps(name: string, from: number): string[] {
  return Array.from({ length: name.length - from }, (_, at) => {
    const gap = from + at;
    return `${name.slice(0, gap)}?${name.slice(gap + 1)}`;
  });
}

export function withMisreadNames(matches: PIIMatch[], text: string): PIIMatch[] {
  const seeds = new Map<string, PIIMatch>();
  const taken = new SpanIndex();
  for (const match of matches) {
    const { type, original, position } = match;
    taken.add(position, position);
    if (original.length < (FEWEST_CHARACTERS[type] ?? Number.POSITIVE_INFINITY)) continue;
    for (const key of withGaps(original, type === 'name_cn' ? 1 : 0)) seeds.set(key, match);
  }
  if (seeds.size === 0) return matches;
  const added = [...text.matchAll(STANDS_ALONE)].flatMap(({ 0: word, index: start }) => {
    const seed = withGaps(word, 0).flatMap((key) => seeds.get(key) ?? [])[0];
    const span = { start, end: start + word.length };
    if (!seed || taken.overlaps(span) || isMadeOfWords(word)) return [];
    return seed.type === 'name_cn'
      ? nameMatch(text, span, CONFIDENCE, 'name_consistency_propagation')
      : propagatedOrg(text, word, span, CONFIDENCE, { source: 'org_consistency_propagation' });
  });
  return [...matches, ...added];
}
