// Where the name of an organisation begins and ends, when the name model saw a part of what the text shows whole.

import { SpanIndex, spanContains } from '#main/engine/text/span-index.ts';
import { isSureFinding } from '#main/entities/matches/sure-finding.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isModelMatch, orgMatch } from '../matches.ts';
import { BEGINS_WITH_REGION } from './org-name-start.ts';

const isDefined = ({ meta }: PIIMatch): boolean => meta.glossaryEvidence?.confirmedByDefinition === true;

/** A name that the text shows whole takes the place of the parts that the model found of it. */
export function settleOrganisations(
  text: string,
  matches: readonly PIIMatch[],
  candidates: readonly PIIMatch[],
): PIIMatch[] {
  const sure = new SpanIndex<PIIMatch>();
  for (const match of matches.filter(isSureFinding)) sure.add(match.position, match);
  const organisations = candidates.flatMap((match) => besideSureFindings(text, match, sure) ?? []);
  const shown = new SpanIndex<PIIMatch>();
  for (const match of organisations) shown.add(match.position, match);
  const lengthOf = ({ position }: PIIMatch) => position.end - position.start;
  const isPart = (match: PIIMatch) =>
    isModelMatch(match) &&
    shown.firstContaining(
      match.position,
      (other) => lengthOf(other) > lengthOf(match) || (isDefined(other) && !isSureFinding(match)),
    ) !== undefined;
  const kept = matches.filter((match) => !isPart(match));
  const taken = new SpanIndex();
  for (const { type, position } of kept) {
    // 办理杭州鹿鸣山居酒店: an address rule reads the beginning of many a company as a place.
    if (type !== 'address' || shown.firstContaining(position) || !shown.firstOverlapping(position))
      taken.add(position, position);
  }
  return [...kept, ...organisations.filter(({ position }) => !taken.overlaps(position))];
}

/**
 * A legal form shows where a name ends, but where it begins the model knows better: 原件交四川岚衡会计师事务所. The wider
 * name keeps the model's verdict, so that no later test of its shape takes both away.
 */
function besideSureFindings(text: string, shown: PIIMatch, sure: SpanIndex<PIIMatch>): PIIMatch | undefined {
  const { position } = shown;
  // What is defined behind a name tells where it begins.
  if (isDefined(shown)) return shown;
  const isOutside = (match: PIIMatch) => match.type !== 'org_name' || !spanContains(position, match.position);
  if (sure.firstOverlapping(position, isOutside)) return undefined;
  const inner = sure.firstOverlapping(position);
  if (!inner) return shown;
  const { start, end } = inner.position;
  // 湘江早晨尚欠炎陵黄桃合作社: two names with words between them
  if (sure.firstOverlapping(position, (other) => other.position.start > end)) return undefined;
  const isPlace = BEGINS_WITH_REGION.test(shown.original) && !BEGINS_WITH_REGION.test(inner.original);
  // Trading Co., Ltd., behind Lanfeng (Hangzhou), Research Co., Ltd. behind Orchid Testing &
  const isRest = /[）)&]\s?$/.test(text.slice(position.start, start));
  const span = { start: isPlace || isRest ? position.start : start, end: position.end };
  return orgMatch(text, span, inner.confidence, { ...shown.meta, ner: inner.meta.ner });
}
