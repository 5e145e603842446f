import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import { isValidRect } from '#shared/geometry/box-math.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import { CORRECTION_OPERATION, CORRECTION_SOURCE } from '#shared/user-rules/forced-finding.ts';
import {
  type CanonicalRuleDocument,
  canonicalLocator,
  type RuleTextLocation,
} from './canonical-rule-locations.ts';
import { findRuleTexts } from './rule-text-search.ts';

/** Behind this mark the DOCX pipeline appends what it read in images; it isn't part of the body text. */
const IMAGE_TEXT_MARK = '\n[图片OCR]';

const PAGED_KINDS = new Set(['pdf', 'mixed', 'scanned_pdf']);

function pageOfMatch(match: PIIMatch): number | undefined {
  return match.pageNumber ?? match.meta?.pageNumber;
}

function boxOfMatch(match: PIIMatch): PageBox | undefined {
  const box = match.meta?.bbox ?? match.bbox ?? match.meta?.bboxes?.[0] ?? match.bboxes?.[0];
  return isValidRect(box) ? box : undefined;
}

function distance(a: PageBox, b: PageBox): number {
  return Math.abs(a.x + a.width / 2 - b.x - b.width / 2) + Math.abs(a.y + a.height / 2 - b.y - b.height / 2);
}

/** The findings of one text that wait for a location; each is handed out once. */
export function candidatePool(matches: readonly PIIMatch[], indices: readonly number[]) {
  const free = new Set(indices);
  const byPage = new Map<number | undefined, Set<number>>();
  const byOffsets = new Map<string, number[]>();
  for (const index of indices) {
    const match = matches[index];
    const page = pageOfMatch(match);
    byPage.set(page, (byPage.get(page) ?? new Set()).add(index));
    const { start, end } = match.position ?? {};
    if (!Number.isFinite(start) || !Number.isFinite(end) || end <= start) continue;
    const offsets = `${start}:${end}`;
    byOffsets.set(offsets, [...(byOffsets.get(offsets) ?? []), index]);
  }

  const nearest = (group: Set<number>, box: PageBox): number | undefined => {
    let best: number | undefined;
    let shortest = Infinity;
    for (const index of group) {
      const candidate = boxOfMatch(matches[index]);
      if (!candidate || distance(candidate, box) >= shortest) continue;
      best = index;
      shortest = distance(candidate, box);
    }
    return best;
  };

  const atOffsets = ({ start, end, pageNumber }: RuleTextLocation) =>
    byOffsets.get(`${start}:${end}`)?.find((index) => {
      const page = pageOfMatch(matches[index]);
      return free.has(index) && (page === undefined || pageNumber === undefined || page === pageNumber);
    });
  const groupOf = ({ pageNumber }: RuleTextLocation) =>
    pageNumber === undefined ? free : (byPage.get(pageNumber) ?? new Set<number>());

  const choose = (location: RuleTextLocation): number | undefined => {
    const { pageNumber, bbox } = location;
    const exact = atOffsets(location);
    if (exact !== undefined) return exact;
    const group = groupOf(location);
    if (group.size > 1 && bbox) return nearest(group, bbox) ?? first(group);
    return first(group) ?? (pageNumber === undefined ? undefined : first(byPage.get(undefined)));
  };
  const first = (group: Set<number> | undefined): number | undefined => group?.values().next().value;

  const gapOf = (location: RuleTextLocation): number => {
    const { bbox } = location;
    if (!bbox || atOffsets(location) !== undefined) return -1;
    const index = nearest(groupOf(location), bbox);
    return index === undefined ? Number.MAX_VALUE : distance(boxOfMatch(matches[index])!, bbox);
  };

  return {
    /** A finding keeps its box, so the place where it stands must get it before another does and stays uncovered. */
    assign(locations: readonly RuleTextLocation[]): Map<RuleTextLocation, number> {
      const assigned = new Map<RuleTextLocation, number>();
      const ranked = locations.map((location) => ({ location, gap: gapOf(location) }));
      for (const { location } of ranked.sort((a, b) => a.gap - b.gap)) {
        const index = choose(location);
        if (index === undefined) continue;
        free.delete(index);
        byPage.get(pageOfMatch(matches[index]))?.delete(index);
        assigned.set(location, index);
      }
      return assigned;
    },
  };
}

export function forceByCorrection(
  match: PIIMatch,
  correctionId: string,
  location?: RuleTextLocation,
): PIIMatch {
  const pageNumber = location?.pageNumber ?? match.pageNumber;
  const own = boxOfMatch(match);
  const bbox = own ?? location?.bbox;
  // The list outranks the single box, and the location's is only an estimate.
  const bboxes = own ? [match.meta?.bboxes, match.bboxes].find((boxes) => boxes?.length) : location?.bboxes;
  const place = {
    ...(pageNumber !== undefined && { pageNumber }),
    ...(bbox && { bbox }),
    ...(bboxes && { bboxes }),
  };
  return {
    ...match,
    ...(location && {
      original: location.original || match.original,
      position: { start: location.start, end: location.end },
    }),
    ...place,
    confidence: 1,
    meta: {
      ...match.meta,
      source: CORRECTION_SOURCE,
      detectionSource: CORRECTION_SOURCE,
      operationSource: CORRECTION_OPERATION,
      workspaceCorrectionId: correctionId,
      ...place,
    },
  };
}

/** Stands for a text that must be masked and that has no place; the review lists it under its key. */
export function unanchoredPlaceholder(type: string, patternKey: string): PIIMatch {
  const meta: PIIMatchMeta = {
    anchorStatus: 'missing',
    anchorReason: 'forced_rule_unanchored',
    operationSource: CORRECTION_OPERATION,
    forceDetectUnanchored: true,
    forceDetectPatternKey: patternKey,
  };
  return { type, meta } as PIIMatch;
}

export interface CorrectionPlaces {
  /** Images and pages have places that only the canonical document knows. */
  needsAnchor: boolean;
  locate(pattern: string): RuleTextLocation[];
  occurs(pattern: string): boolean;
}

export function correctionPlaces(
  patterns: readonly string[],
  text: string,
  document: CanonicalRuleDocument | null | undefined,
): CorrectionPlaces {
  const isPaged = PAGED_KINDS.has(document?.fileType ?? '');
  if (document && (isPaged || document.fileType === 'image')) {
    const occurrences = findRuleTexts(document.text, patterns);
    const locate = canonicalLocator(document, text);
    return {
      needsAnchor: true,
      locate: (pattern) =>
        (occurrences.get(pattern) ?? [])
          .flatMap(locate)
          .filter(({ pageNumber, bbox }) => (isPaged ? pageNumber !== undefined : bbox !== undefined)),
      occurs: (pattern) => (occurrences.get(pattern) ?? []).length > 0,
    };
  }
  const bodyEnd = text.indexOf(IMAGE_TEXT_MARK);
  const occurrences = findRuleTexts(bodyEnd < 0 ? text : text.slice(0, bodyEnd), patterns);
  return {
    needsAnchor: false,
    locate: (pattern) =>
      (occurrences.get(pattern) ?? []).map((span) => ({
        ...span,
        original: text.slice(span.start, span.end),
      })),
    occurs: () => false,
  };
}
