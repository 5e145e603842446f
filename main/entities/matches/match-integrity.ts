/*
 * Turns the raw findings of a document into the final list and reports what is odd about them.
 * Each match first gets uniform provenance fields, then unsupported organisations are dropped,
 * overlapping findings compete, and table cells displaced by a merged name come back. The order
 * matters: the organisation check reads the meta that the first step builds, and the restoring
 * needs the sorted survivors together with the suppressed ones. While they compete, findings
 * travel as entries whose isKept flag is shared by the result list and the bucket index. The
 * report only counts and samples, it changes no match.
 */
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import {
  isRuleSetForceDetectMatch,
  isWantedByUser,
  isWorkspaceCorrectionForceDetectMatch,
} from '#shared/user-rules/forced-finding.ts';
import { normalizeForMatch } from '../normalize-for-match.ts';
import { isValidOrgName } from '../organisations/org-name-validation.ts';
import { contains } from './match-list.ts';
import { matchesShareLocation, matchSpan } from './match-location.ts';
import { normalizedBox, withNormalizedProvenance } from './match-provenance.ts';
import {
  allowsUnvalidatedOrgName,
  compareMatchStrength,
  looksLikeOrgName,
  matchConfidence,
} from './match-strength.ts';
import { isForcedFinding, isSureFinding } from './sure-finding.ts';

/**
 * DOCX findings are checked by their offsets, those of a PDF or an image by page and box; 'other'
 * gets only the checks of source and box validity.
 */
export type MatchDocumentKind = 'docx' | 'pdf' | 'image' | 'other';

export interface MatchIntegrityOptions {
  documentKind: MatchDocumentKind;
  /** The text to which the offsets of DOCX matches refer. */
  originalText?: string;
}

type IssueCode =
  | 'missing-source'
  | 'unknown-source'
  | 'invalid-offset'
  | 'position-drift'
  | 'missing-page'
  | 'missing-bbox'
  | 'invalid-bbox'
  | 'overlap-suppressed';

interface MatchIntegrityIssue {
  code: IssueCode;
  /** Place in the returned list, -1 for a suppressed match. */
  index: number;
  type: string;
  text: string;
  source: string | null;
  operationSource: string | null;
  /**
   * Set for position-drift alone, like actual: both without white space and cut to DRIFT_TEXT
   * characters.
   */
  expected?: string;
  actual?: string;
  /**
   * Set for suppressed matches only, null when the match had no position.
   */
  position?: TextSpan | null;
}

export interface MatchIntegrityReport {
  documentKind: MatchDocumentKind;
  totalMatches: number;
  overlapSuppressed: number;
  issueCounts: Partial<Record<IssueCode, number>>;
  /**
   * At most 24 from the returned matches and 12 from the suppressed ones; issueCounts goes on
   * counting beyond that.
   */
  sampleIssues: MatchIntegrityIssue[];
  /**
   * False as soon as anything was counted, so one resolved overlap is enough.
   */
  clean: boolean;
}

const BUCKET_SIZE = 4096;
const MAX_MATCH_SAMPLES = 24;
const MAX_SUPPRESSED_SAMPLES = 12;
const SAMPLE_TEXT = 32;
const DRIFT_TEXT = 24;

/** A finding with what the comparisons ask of it again and again. */
interface Entry {
  /**
   * Replaced by a copy when it takes over the type of a forced loser, so the match that was passed
   * in isn't changed.
   */
  match: PIIMatch;
  /**
   * Undefined without usable offsets; such an entry is never compared and stays in the result.
   */
  span: TextSpan | undefined;
  text: string;
  /**
   * An entry can lose after it was put into the list and the buckets. It isn't taken out of them,
   * so whoever reads them must test this flag.
   */
  isKept: boolean;
}

function toEntry(match: PIIMatch): Entry {
  const text = normalizeForMatch(match.original ?? match.text ?? '') ?? '';
  return { match, span: matchSpan(match), text, isKept: true };
}

export function isAcceptedOrganisation(match: PIIMatch): boolean {
  if (match.type !== 'org_name' || isSureFinding(match)) return true;
  if (isWorkspaceCorrectionForceDetectMatch(match) || isRuleSetForceDetectMatch(match)) return true;
  const text = (match.original ?? '').trim();
  if (!text) return false;
  // Read without a check for undefined: a match that gets this far must have a meta, which
  // withNormalizedProvenance provides.
  const { meta } = match;
  const source = meta.detectionSource?.trim() || meta.source || match.source || 'unknown';
  const confidence = matchConfidence(match);
  return isValidOrgName(text, confidence) || allowsUnvalidatedOrgName(meta, source, text);
}

/** 太子奶 that one detector shows to be a company is one wherever another found it. */
function withAcceptedOrganisations(matches: readonly PIIMatch[]): PIIMatch[] {
  const isAccepted = matches.map(isAcceptedOrganisation);
  const names = new Set(
    matches
      .filter(({ type }, index) => type === 'org_name' && isAccepted[index])
      .map(({ original }) => original),
  );
  // A rejected finding is rescued by its exact original, so a copy with other spacing isn't.
  return matches.filter(({ original }, index) => isAccepted[index] || names.has(original));
}

/** By start, the longer one first; what has no place comes last. */
function byPlace(a: Entry, b: Entry): number {
  // Number(!span) is 1 without a place, so 1 - 0 puts a behind b. Two without a place give 0 and
  // keep their order, as the sort is stable.
  if (!a.span || !b.span) return Number(!a.span) - Number(!b.span);
  return a.span.start - b.span.start || b.span.end - a.span.end;
}

/**
 * Which of two overlapping findings gives way, if one does. None does to a longer text that the user wants masked: it
 * counts again when the user takes that one back.
 */
function loserOf(added: Entry, kept: Entry): Entry | undefined {
  const isSameText = added.text === kept.text;
  const isUnrelated = !added.text.includes(kept.text) && !kept.text.includes(added.text);
  // Two findings of one type whose texts have nothing in common both stay, even if their offsets
  // cross.
  if (added.match.type === kept.match.type && isUnrelated) return undefined;
  // A tie goes to the finding that is already kept, so among equals the earlier one in the input
  // wins.
  const [winner, loser] = compareMatchStrength(added.match, kept.match) > 0 ? [added, kept] : [kept, added];
  if (isSameText) return loser;
  // A different text gives way only when it lies wholly inside the winner. A winner at 10–20
  // removes a loser at 12–18, but one at 15–25 stays, since dropping it would leave 20–25
  // uncovered.
  return contains(winner.span!, loser.span!) && !isWantedByUser(winner.match) ? loser : undefined;
}

/** Keeps the kept spans in stretches of the text, so that only neighbours are compared. */
function spanIndex() {
  const buckets = new Map<number, Entry[]>();
  const bucketsOf = ({ start, end }: TextSpan) => {
    const first = Math.floor(start / BUCKET_SIZE);
    // The end is exclusive: 4000–4096 lies in bucket 0 alone, 4000–5000 in buckets 0 and 1.
    // Math.max keeps last from falling below first.
    const last = Math.floor(Math.max(start, end - 1) / BUCKET_SIZE);
    return Array.from({ length: last - first + 1 }, (_, offset) => first + offset);
  };
  return {
    add(entry: Entry): void {
      for (const bucket of bucketsOf(entry.span!)) {
        const entries = buckets.get(bucket);
        if (entries) entries.push(entry);
        else buckets.set(bucket, [entry]);
      }
    },
    near(span: TextSpan): Iterable<Entry> {
      const near = bucketsOf(span).map((bucket) => buckets.get(bucket) ?? []);
      // An entry that reaches into several buckets would come up more than once, hence the set.
      // With one bucket the live array is handed out, so nothing may be added while the caller
      // iterates.
      return near.length === 1 ? near[0] : new Set(near.flat());
    },
  };
}

/** Of findings at the same place the strongest stays. */
function suppressOverlaps(matches: readonly PIIMatch[]): { kept: Entry[]; suppressed: Entry[] } {
  const kept: Entry[] = [];
  const suppressed: Entry[] = [];
  const index = spanIndex();
  for (const entry of matches.map(toEntry)) {
    const { span } = entry;
    if (!span) {
      kept.push(entry);
      continue;
    }
    for (const other of index.near(span)) {
      // Ends are exclusive, so 0–4 and 4–8 are neighbours and don't compete.
      const overlaps = other.isKept && other.span!.start < span.end && span.start < other.span!.end;
      if (!overlaps || !matchesShareLocation(entry.match, other.match)) continue;
      const loser = loserOf(entry, other);
      if (!loser) continue;
      // It stays masked where the user doesn't look for the type of the stronger one.
      if (isForcedFinding(loser.match) && entry.text === other.text) {
        const winner = loser === entry ? other : entry;
        // The stronger finding carries the type of the forced one along. Only the meta of a copy
        // is changed, the place and the text stay.
        winner.match = { ...winner.match, meta: { ...winner.match.meta, alsoType: loser.match.type } };
      }
      loser.isKept = false;
      suppressed.push(loser);
      // Once the new entry has lost it can't displace others. If the other one lost, the loop goes
      // on, because one long finding may replace several short ones.
      if (loser === entry) break;
    }
    if (!entry.isKept) continue;
    kept.push(entry);
    // Indexed only after its own comparisons, so an entry never meets itself.
    index.add(entry);
  }
  // Entries that lost after they were pushed are filtered out here. restoreTableCells relies on
  // the sorting.
  return { kept: kept.filter(({ isKept }) => isKept).sort(byPlace), suppressed };
}

/**
 * Two organisations in neighbouring table cells read like one long name, which then suppresses both. Where the
 * long name is made of suppressed ones, they come back in its place.
 */
function restoreTableCells(kept: Entry[], suppressed: Entry[]): { kept: Entry[]; suppressed: Entry[] } {
  // An empty text would count as the beginning of every name.
  const organisations = suppressed.filter(({ match, text }) => match.type === 'org_name' && text !== '');
  if (organisations.length === 0) return { kept, suppressed };
  const cellTexts = new Set(organisations.map(({ text }) => text));
  const cells = organisations
    .filter(({ match, span }) => span && match.meta.region === 'table')
    .sort(byPlace);

  const restored = new Set<Entry>();
  const merged = new Set<Entry>();
  let next = 0;
  for (const long of kept) {
    if (long.match.type !== 'org_name' || !long.span || !long.text) continue;
    // Kept entries come by ascending start, so a cell that starts before this name can't lie
    // inside a later one either. The inner loop leaves next alone, because the following name may
    // cover the same cells.
    while (next < cells.length && cells[next].span!.start < long.span.start) next += 1;
    for (let i = next; i < cells.length && cells[i].span!.start < long.span.end; i += 1) {
      const cell = cells[i];
      if (restored.has(cell) || cell.text === long.text || !contains(long.span, cell.span!)) continue;
      const isFirst = long.text.startsWith(cell.text);
      if (!isFirst && !long.text.endsWith(cell.text)) continue;
      // With 甲乙公司 at 0–4, 丙丁银行 at 4–8 and the long name 甲乙公司丙丁银行 at 0–8, the first cell leaves
      // 丙丁银行 as the rest. That is the text of another suppressed organisation, so the cell is
      // restored; the second cell passes the same way from the end.
      const rest = isFirst ? long.text.slice(cell.text.length) : long.text.slice(0, -cell.text.length);
      const touchesEdge = isFirst ? cell.span!.start === long.span.start : cell.span!.end === long.span.end;
      // The cell must sit at the very edge of the long span, otherwise its text matches there only
      // by chance. The rest must be a suppressed organisation as well, so a name that merely
      // begins with another one is left whole.
      if (!touchesEdge || !cellTexts.has(rest) || !looksLikeOrgName(rest)) continue;
      // A merged name ends up in neither list: its cells replace it among the kept ones.
      merged.add(long);
      restored.add(cell);
    }
  }
  if (restored.size === 0) return { kept, suppressed };
  return {
    kept: [...kept.filter((entry) => !merged.has(entry)), ...restored].sort(byPlace),
    suppressed: suppressed.filter((entry) => !restored.has(entry)),
  };
}

type Finding = Pick<MatchIntegrityIssue, 'code' | 'expected' | 'actual'>;

function driftOf({ position, original }: PIIMatch, documentText: string): Finding[] {
  // White space is ignored on both sides, so 北京 银行 and 北京银行 don't count as drift.
  const expected = (original ?? '').replace(/\s/g, '');
  const actual = documentText.slice(position.start, position.end).replace(/\s/g, '');
  // An empty side proves nothing, so it isn't reported.
  if (!expected || !actual || expected === actual) return [];
  return [
    { code: 'position-drift', expected: expected.slice(0, DRIFT_TEXT), actual: actual.slice(0, DRIFT_TEXT) },
  ];
}

function findIssues(match: PIIMatch, { documentKind, originalText }: MatchIntegrityOptions): Finding[] {
  const { meta, position, pageNumber } = match;
  const source = meta.detectionSource?.trim() || meta.source;
  const issues: Finding[] = [];
  // A match made by hand may have no detector; its operationSource is enough.
  if (!source && !meta.operationSource) issues.push({ code: 'missing-source' });
  if (source === 'unknown') issues.push({ code: 'unknown-source' });

  if (documentKind === 'docx') {
    const { start, end } = position ?? {};
    // A missing position fails here too, since its offsets are undefined. An empty span passes,
    // but has no text to compare.
    if (!Number.isFinite(start) || !Number.isFinite(end) || end < start)
      issues.push({ code: 'invalid-offset' });
    else if (originalText && end > start) issues.push(...driftOf(match, originalText));
  }
  // Unusable boxes stay in the list as undefined, because the check for invalid boxes below looks
  // for these gaps.
  const boxes = Array.isArray(meta.bboxes) ? meta.bboxes.map(normalizedBox) : [];
  const bbox = normalizedBox(meta.bbox);
  if (documentKind === 'pdf' || documentKind === 'image') {
    if (!Number.isFinite(pageNumber)) issues.push({ code: 'missing-page' });
    // One usable box is enough here. A list with a good and a bad box gives invalid-bbox but not
    // missing-bbox.
    if (!bbox && !boxes.some(Boolean)) issues.push({ code: 'missing-bbox' });
  }
  if ((meta.bbox && !bbox) || boxes.some((box) => !box)) issues.push({ code: 'invalid-bbox' });
  return issues;
}

function sampleOf(match: PIIMatch, index: number, finding: Finding): MatchIntegrityIssue {
  const { meta } = match;
  return {
    ...finding,
    index,
    type: match.type,
    text: (match.original ?? '').slice(0, SAMPLE_TEXT),
    source: meta.detectionSource?.trim() || meta.source?.trim() || null,
    operationSource: meta.operationSource?.trim() || null,
  };
}

function report(
  matches: readonly PIIMatch[],
  suppressed: readonly PIIMatch[],
  options: MatchIntegrityOptions,
): MatchIntegrityReport {
  const issueCounts: MatchIntegrityReport['issueCounts'] = {};
  const sampleIssues: MatchIntegrityIssue[] = [];
  matches.forEach((match, index) => {
    for (const finding of findIssues(match, options)) {
      issueCounts[finding.code] = (issueCounts[finding.code] ?? 0) + 1;
      // The cap holds for the samples alone; the count above has already gone up.
      if (sampleIssues.length < MAX_MATCH_SAMPLES) sampleIssues.push(sampleOf(match, index, finding));
    }
  });
  if (suppressed.length > 0) issueCounts['overlap-suppressed'] = suppressed.length;
  for (const match of suppressed.slice(0, MAX_SUPPRESSED_SAMPLES)) {
    // Copied field by field, so the report shares no object with the match. The position is kept
    // because index -1 leads to no entry in the returned list.
    const position = match.position ? { start: match.position.start, end: match.position.end } : null;
    sampleIssues.push({ ...sampleOf(match, -1, { code: 'overlap-suppressed' }), position });
  }
  return {
    documentKind: options.documentKind,
    totalMatches: matches.length,
    overlapSuppressed: suppressed.length,
    issueCounts,
    sampleIssues,
    clean: Object.keys(issueCounts).length === 0,
  };
}

/** The last step of every detection result: one way to say where a finding comes from, and one finding a place. */
export function checkMatchIntegrity(
  matches: readonly PIIMatch[] | null | undefined,
  options: MatchIntegrityOptions,
): { matches: PIIMatch[]; integrityReport: MatchIntegrityReport } {
  // Null or undefined counts as no matches and yields an empty list with a clean report.
  const accepted = withAcceptedOrganisations((matches ?? []).map(withNormalizedProvenance));
  const overlaps = suppressOverlaps(accepted);
  const { kept, suppressed } = restoreTableCells(overlaps.kept, overlaps.suppressed);
  const matchOf = ({ match }: Entry) => match;
  // The report gets this same list, which is why the index of a sample points into the returned
  // matches.
  const checked = kept.map(matchOf);
  return { matches: checked, integrityReport: report(checked, suppressed.map(matchOf), options) };
}
