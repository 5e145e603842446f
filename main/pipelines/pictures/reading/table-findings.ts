// What looks like a table in a picture is searched beside its text, and what was found there has not been through the steps that
// settle the findings of a text: 华中赛区-青禾大学, Date of Issue and 阴性 would come back by this road.

import { findBareSums } from '#main/engine/consistency/bare-sums.ts';
import { applyFinalEntityFpGate } from '#main/engine/finishing/match-filters.ts';
import { orgMatch } from '#main/engine/named-by-text/named-organisations.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { withoutNeighbours } from '#main/engine/validators/org-neighbours.ts';
import { fieldOfLabel } from '#main/entities/fields/labelled-fields.ts';
import { isForcedFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** The name alone, whose box then comes from its place in the text */
function withoutSurroundings(text: string, match: PIIMatch): PIIMatch {
  const { type, original, position, confidence, meta } = match;
  if (type !== 'org_name' || !meta.visualTable || isForcedFinding(match)) return match;
  if (withoutSpace(text.slice(position.start, position.end)) !== withoutSpace(original)) return match;
  const alone = withoutNeighbours(text, position);
  if (alone.start === position.start && alone.end === position.end) return match;
  return orgMatch(text, alone, confidence, { source: meta.source, ner: meta.ner });
}

const spelt = (text: string): string => withoutSpace(text.normalize('NFKC'));

/** An address that wraps beside its label was found in the text with 住所 in its middle, so that the table's has no place there. */
function isSpeltIn(match: PIIMatch, inText: readonly PIIMatch[]): boolean {
  const { type, original, position } = match;
  if (type !== 'address' || !match.meta.visualTable || position.end > position.start) return false;
  const value = spelt(original);
  return inText.some((other) => other.type === type && hasLabelWithin(spelt(other.original), value));
}

/** 柳林路2号 is another address than 柳林路12号, though each of its characters stands there. */
function hasLabelWithin(text: string, value: string): boolean {
  const length = text.length - value.length;
  if (length < 1) return false;
  for (let at = 1; at < value.length && text[at - 1] === value[at - 1]; at++) {
    if (text.endsWith(value.slice(at)) && fieldOfLabel(text.slice(at, at + length))) return true;
  }
  return false;
}

/** `found` are those of the text together with those of its tables. */
export function withSettledTables(text: string, found: readonly PIIMatch[]): PIIMatch[] {
  const placed = found.filter(({ position }) => position.end > position.start);
  const matches = found.filter((match) => !isSpeltIn(match, placed));
  const cut = matches.map((match) => withoutSurroundings(text, match));
  const sound = new Set(applyFinalEntityFpGate(cut, text));
  const inText = new SpanIndex<PIIMatch>();
  for (const match of matches) if (!match.meta.visualTable) inText.add(match.position, match);
  const isKnown = ({ type, position }: PIIMatch) =>
    inText.firstContaining(position, (other) => other.type === type) !== undefined;
  const settled = cut.filter((match, at) => {
    if (!matches[at].meta.visualTable || match.type !== 'org_name') return true;
    return sound.has(match) && (match === matches[at] || !isKnown(match));
  });
  // A column may give only some of its sums.
  return [...settled, ...findBareSums(text, settled)];
}
