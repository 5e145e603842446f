// 《青禾学刊》杂志社: whoever publishes a journal is called after it, so that each 《青禾学刊》 of the text names him.

import { findPatternMatches } from '#main/entities/literal-finder.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { withWholeFindings } from './whole-findings.ts';

const HOUSE = '(?:杂志社|期刊社|报社|杂志编辑部|编辑部)(?:编辑部)?';
const NAMED_HOUSE = new RegExp(`《[^《》\\n]{2,20}》(?=${HOUSE})`, 'g');
const HOUSE_BEHIND = new RegExp(`^${HOUSE}`);
const REACH = 8;
const CONFIDENCE = 0.9;

export function withJournals(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const titles = new Set([...text.matchAll(NAMED_HOUSE)].map(({ 0: title }) => title));
  if (titles.size === 0) return [...matches];
  const named = [...findPatternMatches(text, [...titles])].flatMap(([title, places]) =>
    places.map(({ start, end }) => {
      const house = HOUSE_BEHIND.exec(text.slice(end, end + REACH))?.[0].length ?? 0;
      return orgMatch(text, { start, end: end + house }, CONFIDENCE, shortFormOf(title));
    }),
  );
  return withWholeFindings(matches, named);
}
