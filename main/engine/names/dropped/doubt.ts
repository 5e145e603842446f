// What nothing may drop but the user: what the text itself calls a name, and what the name model is sure of.

import { isForcedFinding, isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withoutSpace } from '#shared/without-space.ts';

/** （以下简称“恒川市政”）, 被告：付清, and what the name model is sure of */
function isCalledSo(match: PIIMatch): boolean {
  const isDefined = match.meta?.glossaryEvidence?.confirmedByDefinition === true;
  return isDefined || match.meta?.ner?.introduced === true || isSureFinding(match);
}

/** Tells whether a finding may be dropped at all: what one place shows to be a name is one at the others. */
export function openToDoubt(matches: readonly PIIMatch[]): (match: PIIMatch) => boolean {
  const called = new Set(matches.filter(isCalledSo).map(({ original }) => withoutSpace(original)));
  return (match) => !isForcedFinding(match) && !called.has(withoutSpace(match.original));
}
