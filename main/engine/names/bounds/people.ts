// Whom the text introduces, beside what the name model found of the same people: where the text shows the whole name, that counts.

import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { SpanIndex, spanContains } from '#main/engine/text/span-index.ts';
import { isFunctionWord } from '#main/engine/validators/name-span.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import { openToDoubt } from '../dropped/doubt.ts';
import { asIntroduced } from '../matches.ts';

const NAMES: ReadonlySet<string> = new Set(['name_cn', 'org_name']);

/** With the people that the text states; a longer name takes the place of the pieces that were found of it. */
export function settlePeople(found: readonly PIIMatch[], stated: readonly PIIMatch[]): PIIMatch[] {
  const overlapping = overlapFinder(found, ({ position }) => position);
  const taken = new SpanIndex();
  const pieces = new Set<PIIMatch>();
  const added: PIIMatch[] = [];
  // The surest of several at one place, then the longest
  for (const person of stated.toSorted(
    (a, b) => b.confidence - a.confidence || b.original.length - a.original.length,
  )) {
    const { position } = person;
    const others = overlapping(position);
    const isPiece = (match: PIIMatch) =>
      NAMES.has(match.type) && !isForcedFinding(match) && spanContains(position, match.position);
    if (taken.overlaps(position) || !others.every(isPiece)) continue;
    for (const piece of others) pieces.add(piece);
    taken.add(position, position);
    // The model's own verdict tells more than the place alone.
    const same = others.find(({ type, original }) => type === 'name_cn' && original === person.original);
    const isStated = person.meta.ner?.introduced === true;
    added.push(same ? (isStated ? asIntroduced(same) : same) : person);
  }
  const settled = [...found.filter((match) => !pieces.has(match)), ...added];
  return settled.sort((a, b) => a.position.start - b.position.start);
}

const FEWEST_PLACES = 3;

/**
 * 李树打 of 李树打电话, where the text speaks of 李树: at none of its places does such a name end before a mark, and the shorter one
 * stands at many more.
 */
export function withoutWordsBehind(text: string, matches: PIIMatch[]): PIIMatch[] {
  const places = groupBy(
    matches.filter(({ type }) => type === 'name_cn'),
    ({ original }) => original,
  );
  // Where somebody is called 王小 and somebody else 王小川, the model is sure of both.
  const isDoubtful = openToDoubt(matches);
  const goesOn = ({ position: { end } }: PIIMatch) =>
    /[\u4e00-\u9fa5]/.test(text.charAt(end)) && !isFunctionWord(text, end);
  const isRunOn = (name: string, found: readonly PIIMatch[]) =>
    /^[\u4e00-\u9fa5]{3}$/.test(name) &&
    (places.get(name.slice(0, 2))?.length ?? 0) >= FEWEST_PLACES * found.length &&
    found.every((match) => goesOn(match) && isDoubtful(match));
  const runOns = new Set([...places].flatMap(([name, found]) => (isRunOn(name, found) ? name : [])));
  if (runOns.size === 0) return matches;
  return matches.map((match) => {
    if (match.type !== 'name_cn' || !runOns.has(match.original)) return match;
    const original = match.original.slice(0, 2);
    const position = { ...match.position, end: match.position.start + 2 };
    return { ...match, original, position };
  });
}
