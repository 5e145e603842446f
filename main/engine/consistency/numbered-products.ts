// 石岭远航二号、⟦岚禾一号⟧: of the funds in a list the name model passes over some. Their numbers tell that they are of one kind.

import { findPatternMatches } from '#main/entities/literal-finder.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { orgMatch } from '../named-by-text/named-organisations.ts';
import { shortFormOf } from '../named-by-text/org-short-forms.ts';
import { placesOf } from '../text/span-index.ts';

/** A line may end inside it. */
const NUMBERED = '[\\u4e00-\\u9fa5][\\u4e00-\\u9fa5\\n]{1,10}[一二三四五六七八九十\\d]{1,3}\\n?号';
const IS_NUMBERED = new RegExp(`^${NUMBERED}$`);
/** What stands in front of the first one may belong to the sentence: 涉及岚禾一号、 */
const LIST = new RegExp(
  `(?<=[（(“"：:、，])${NUMBERED}(?:、\\n?${NUMBERED})+(?![\\u4e00-\\u9fa5]?[楼栋线门院])`,
  'g',
);
const CONFIDENCE = 0.88;

export function findNumberedProducts(text: string, matches: readonly PIIMatch[]): PIIMatch[] {
  const known = new Set(
    matches.flatMap(({ type, original }) =>
      type === 'org_name' && IS_NUMBERED.test(original) ? withoutSpace(original) : [],
    ),
  );
  if (known.size === 0) return [];
  const names = [...text.matchAll(LIST)].flatMap(({ 0: list }) => {
    const members = list.split(/、\n?/);
    return members.some((member) => known.has(withoutSpace(member))) ? members : [];
  });
  if (names.length === 0) return [];
  const taken = placesOf(matches);
  return [...findPatternMatches(text, [...new Set([...names, ...names.map(withoutSpace)])]).values()]
    .flat()
    .flatMap((place) =>
      taken.overlaps(place) ? [] : orgMatch(text, place, CONFIDENCE, shortFormOf(place.pattern)),
    );
}
