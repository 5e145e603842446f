// Joins what the text of a page and its tables say about the same entities.

import { pageNumberOfMatch } from '#main/canonical/match-place.ts';
import { overlapFinder } from '#main/engine/text/overlap-finder.ts';
import { spansOverlap } from '#main/engine/text/span-index.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { intersectionArea } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { outranks } from '../evidence-precedence.ts';
import { PageIndex } from '../layout/page-index.ts';
import { collectValidMatchBoxes, coverageOf } from './match-boxes.ts';
import { withoutRunOnValues } from './run-on-values.ts';
import type { VisualTableResult } from './visual-table-entities.ts';

/**
 * The least share of a match's box that another box must cover. Exactly half is enough, since the
 * comparison is >=.
 */
const COVERED = 0.5;

export interface MergedMatches {
  matches: PIIMatch[];
  /** How many text matches the tables proved wrong. */
  suppressedCount: number;
}

/** Places come from the tables, what a match was found by comes from the text. */
export function mergeVisualTableMatches(
  textMatches: readonly PIIMatch[],
  visualResult: Pick<VisualTableResult, 'matches' | 'amountExclusions'>,
): MergedMatches {
  // This comes before the suppression is built: a bare 35.6 from a table differs from the text's
  // 35.6 万元 and holds its digits, so isReadBetter would otherwise drop the fuller text match for
  // it.
  const inTables = withoutBareSums(visualResult.matches, textMatches);
  const isSuppressed = suppressionBy({ ...visualResult, matches: inTables });
  const kept = textMatches.filter((match) => !isSuppressed(match));
  const matches: PIIMatch[] = [];
  const places = new PageIndex<number>();
  // Kept text matches go first, so a table match that meets one arrives as the incoming side, and
  // mergeMatches keeps the text's position and wording.
  for (const match of [...kept, ...withoutRunOnValues(inTables, kept)]) {
    const key = entityKey(match);
    const known = places.find(key, match.pageNumber, (index) => isSameEntity(matches[index], match));
    // The index holds a place in the array rather than the match itself, because a merge puts a
    // new object at that place and later matches must meet the merged one.
    if (known === undefined) places.add(key, match.pageNumber, matches.push(match) - 1);
    else matches[known] = mergeMatches(matches[known], match);
  }
  return { matches, suppressedCount: textMatches.length - kept.length };
}

/** The text may have 35.6 万元 in one piece, and 35.6 alone would leave the unit readable. */
function withoutBareSums(inTables: readonly PIIMatch[], inText: readonly PIIMatch[]): PIIMatch[] {
  const sumsAt = overlapFinder(
    inText.filter(({ type }) => type === 'contract_amount'),
    ({ position }) => position,
  );
  // The text's sum has to enclose the table's amount and read differently. An equal amount stays,
  // to be merged with its twin later.
  const isPart = ({ position: { start, end }, original }: PIIMatch) =>
    sumsAt({ start, end }).some(
      ({ position, original: sum }) =>
        position.start <= start && end <= position.end && amountKey(sum) !== amountKey(original),
    );
  return inTables.filter((match) => !(match.meta.hasUnitBeside && isPart(match)));
}

/** (1,000) and -1000 are one amount. */
function amountKey(text: string): string {
  // Closing brackets vanish and opening ones become a minus: (1,000) turns into (1000 and then
  // -1000. Names pass through here too, so the result serves comparison alone, not display.
  return text
    .replace(/[\s,，)）]/g, '')
    .replace(/[(（]/g, '-')
    .toLowerCase();
}

const entityKey = ({ type, original }: PIIMatch): string => `${type}:${amountKey(original)}`;

/** For two matches with the same key. */
function isSameEntity(first: PIIMatch, second: PIIMatch): boolean {
  if (!mayShareAPage(first, second)) return false;
  // With two boxes the area decides, so equal amounts in neighbouring rows stay apart even if
  // their boxes touch. Spans in the text are asked only when at least one side has no box, neither
  // its own nor one in its meta.
  if (first.bbox && second.bbox) return intersectionArea(first.bbox, second.bbox) > 0;
  const hasBox = ({ bbox, meta }: PIIMatch) => Boolean(bbox ?? meta.bbox);
  return !(hasBox(first) && hasBox(second)) && spansOverlap(first.position, second.position);
}

function mayShareAPage({ pageNumber: first }: PIIMatch, { pageNumber: second }: PIIMatch): boolean {
  return first === undefined || second === undefined || first === second;
}

/** What the structure of a table proves, rather than the words in its cells. */
function isAuthoritative({ type, meta }: PIIMatch): boolean {
  return (
    type === 'patent_no' ||
    type === 'cert_no' ||
    meta.matchMode === 'explicit_address_field' ||
    (type === 'org_name' && meta.glossaryEvidence?.confirmedByDefinition === true)
  );
}

function suppressionBy({
  matches,
  amountExclusions,
}: Pick<VisualTableResult, 'matches' | 'amountExclusions'>): (match: PIIMatch) => boolean {
  // Proven matches share one empty key because they may replace a match of another type.
  // Exclusions are filed by type and text, since they speak only about that very value.
  const proven = new PageIndex<ReadMatch>();
  for (const match of matches.filter(isAuthoritative)) proven.add('', match.pageNumber, readMatch(match));
  const excluded = new PageIndex<PIIMatch>();
  for (const record of amountExclusions) excluded.add(entityKey(record), record.pageNumber, record);
  const amountsAt = overlapFinder(
    matches.filter(({ type }) => type === 'contract_amount'),
    ({ position }) => position,
  );
  return (match) => {
    const { pageNumber, type, position } = match;
    const read = readMatch(match);
    return (
      proven.find('', pageNumber, (other) => isReplacedBy(read, other)) !== undefined ||
      excluded.find(entityKey(match), pageNumber, (record) => isExcludedBy(match, record)) !== undefined ||
      (type === 'contract_amount' && isReadBetter(read, amountsAt(position)))
    );
  };
}

/** Whether the amounts of the table are others, and leave none of its digits readable. */
function isReadBetter({ match, text }: ReadMatch, amounts: readonly PIIMatch[]): boolean {
  const { original, position } = match;
  // Spans are half-open. For the text match "1,000 2,000" at 10 to 21, table amounts at 10 to 15
  // and 16 to 21 hold every digit, so it gives way. With the first amount alone, the 2 at 16 would
  // become readable, so the match stays.
  const isHeld = (at: number) => amounts.some(({ position: { start, end } }) => start <= at && at < end);
  return (
    amounts.some((other) => amountKey(other.original) !== text) &&
    [...original.matchAll(/[\d０-９]/g)].every(({ index }) => isHeld(position.start + index))
  );
}

/** A match with what every comparison reads of it. */
interface ReadMatch {
  match: PIIMatch;
  type: string;
  text: string;
  boxes: PageBox[];
}

function readMatch(match: PIIMatch): ReadMatch {
  return { match, type: match.type, text: amountKey(match.original), boxes: collectValidMatchBoxes(match) };
}

function isReplacedBy(read: ReadMatch, proven: ReadMatch): boolean {
  const isSameText = read.type === proven.type && read.text === proven.text;
  // Equal type and text is agreement, not conflict: such a pair is left for merging, however
  // strong the proof.
  if (isSameText || !outranks(proven, read)) return false;
  if (read.boxes.length === 0 || proven.boxes.length === 0) {
    return spansOverlap(read.match.position, proven.match.position);
  }
  return (
    pageNumberOfMatch(read.match) === pageNumberOfMatch(proven.match) &&
    proven.boxes.some((provenBox) => isCovered(read.boxes, provenBox))
  );
}

/**
 * A record without a cell box covers nothing.
 */
function isCovered(boxes: readonly PageBox[], by: PageBox | undefined): boolean {
  return by !== undefined && boxes.some((box) => coverageOf(box, [by]) >= COVERED);
}

/** The exclusion has the type and the text of the match. */
function isExcludedBy(match: PIIMatch, record: PIIMatch): boolean {
  const { reason, tableCellBBox } = record.meta;
  // Beyond the same place, two reasons let the whole table cell speak: a match lying at least half
  // inside it is excluded. An area measurement tolerates an unknown page here, a registration
  // column compares the pages.
  if (isSameEntity(match, record)) return true;
  const sharesPage =
    reason === 'registration_column'
      ? pageNumberOfMatch(match) === pageNumberOfMatch(record)
      : reason === 'area_measurement' && mayShareAPage(match, record);
  return sharesPage && isCovered(collectValidMatchBoxes(match), tableCellBBox);
}

function mergeMatches(existing: PIIMatch, incoming: PIIMatch): PIIMatch {
  // If both sides come from tables, the incoming one supplies box and page, and there is no text
  // side to supply the provenance.
  const tableSide = [incoming, existing].find(({ meta }) => meta.visualTable);
  const textSide = [existing, incoming].find(({ meta }) => !meta.visualTable);
  // Later spreads win: the table's meta goes over the existing one, and the provenance of the text
  // over both. Type, original and position remain those of the existing match.
  const merged: PIIMatch = {
    ...existing,
    ...(tableSide?.bbox && { bbox: tableSide.bbox }),
    ...(tableSide?.bboxes && { bboxes: tableSide.bboxes }),
    pageNumber: tableSide?.pageNumber ?? existing.pageNumber,
    confidence: Math.max(existing.confidence, incoming.confidence),
    meta: {
      ...existing.meta,
      ...tableSide?.meta,
      ...provenanceOf(textSide, tableSide),
      ...(tableSide && { geometrySource: tableSide.meta.source }),
      duplicateSources: [...new Set([existing.meta.source, incoming.meta.source])].filter(
        (source) => source !== undefined,
      ),
    },
  };
  if (tableSide === incoming && !existing.meta.visualTable) {
    // The text's own place stays, so what is known about it stays too.
    merged.meta.textAnchorStatus = existing.meta.textAnchorStatus;
    // The assignment above would otherwise leave a key holding undefined.
    if (merged.meta.textAnchorStatus === undefined) delete merged.meta.textAnchorStatus;
  }
  // Several boxes left over from the text would contradict the single box taken from the table.
  if (tableSide && !(tableSide.bboxes && tableSide.bboxes.length > 1)) {
    delete merged.bboxes;
    delete merged.meta.bboxes;
  }
  return merged;
}

function provenanceOf(textSide: PIIMatch | undefined, tableSide: PIIMatch | undefined): PIIMatchMeta {
  if (!textSide) return {};
  const { detectionSource, source, ner, glossaryEvidence, structuralEvidence } = textSide.meta;
  // An earlier recorded detection source goes before the plain source, so the first origin
  // survives repeated merging.
  const origin = detectionSource ?? source;
  return {
    ...(origin && { source: origin, detectionSource: origin }),
    // That its heading introduces a name still counts.
    ...(ner && { ner: { ...tableSide?.meta.ner, ...ner } }),
    ...(glossaryEvidence && { glossaryEvidence }),
    ...(structuralEvidence !== undefined && { structuralEvidence }),
  };
}
