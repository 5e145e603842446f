import { isJudgmentLike } from '#main/engine/routing/judgment-text.ts';
import { findEveryOccurrence } from '#main/engine/text/literal-occurrences.ts';
import { SpanIndex } from '#main/engine/text/span-index.ts';
import { textAround } from '#main/engine/text/text-windows.ts';
import {
  collectOrgSurfaceTiers,
  isPureCjkOrgSurface,
  orgPropagationContext,
} from '#main/entities/organisations/org-surface-tiers.ts';
import type { PIIMatch, TextSpan } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { isUserSource } from '#shared/workspace/finding-origin.ts';

export interface OrgPropagationOptions {
  /** Judgments name organisations in passing; a caller has to ask for them. */
  allowJudgment?: boolean;
  /** Where pages begin in the text: a name never runs over such a place. */
  pageStarts?: readonly number[];
  canPropagateSpan?: (start: number, end: number) => boolean;
}

interface SurfaceInfo {
  confidence: number;
  source: string;
}

const MAX_CONFIDENCE = 0.95;
const MIN_SHORT_FORM_HITS = 2;
/** Shorter names turn up by chance once the blanks of a text are gone. */
const MIN_BROKEN_SURFACE = 4;

/** Adds every further occurrence of the organisation names that the detectors confirmed. */
export function propagateOrgConsistency(
  found: PIIMatch[],
  text: string,
  documentType: string,
  options: OrgPropagationOptions = {},
): PIIMatch[] {
  if (!text || found.length === 0) return found;
  if (!options.allowJudgment && isJudgmentLike(text, documentType)) return found;
  const matches = [...found];

  const isMeantHere = orgPropagationContext(text);
  const seeds = matches.filter(
    ({ type, position }) => type === 'org_name' && isMeantHere(position.start, position.end),
  );
  const surfaces = collectSurfaces(seeds);
  if (surfaces.size === 0) return matches;
  guardSeeds(matches, new Set(seeds), surfaces);

  const taken = indexOrgSpans(matches);
  const add = (surface: string, info: SurfaceInfo, span: TextSpan) => {
    taken.add(span, span);
    matches.push(
      propagatedOrg(text, surface, span, Math.min(info.confidence, MAX_CONFIDENCE), {
        source: 'org_consistency_propagation',
        seedSource: info.source,
        orgPropagationContextGuard: true,
      }),
    );
  };
  const isFree = ({ start, end }: TextSpan) => !taken.overlaps({ start, end }) && isMeantHere(start, end);

  const occurrences = findPatternMatches(text, [...surfaces.keys()]);
  for (const [surface, info] of surfaces) {
    const hits = occurrences.get(surface) ?? [];
    if (hits.length < 2) continue;
    for (const { start, end } of hits) if (isFree({ start, end })) add(surface, info, { start, end });
  }
  for (const { surface, span } of findBrokenOccurrences(text, surfaces, options.pageStarts ?? [])) {
    if (!isFree(span) || options.canPropagateSpan?.(span.start, span.end) === false) continue;
    add(surface, surfaces.get(surface)!, span);
  }
  return matches;
}

export function indexOrgSpans(matches: readonly PIIMatch[]): SpanIndex {
  const index = new SpanIndex();
  for (const { type, position } of matches) if (type === 'org_name') index.add(position, position);
  return index;
}

/** Called by the name as it is known: the place may have a line end within it. */
export function propagatedOrg(
  text: string,
  name: string,
  span: TextSpan,
  confidence: number,
  meta: PIIMatch['meta'],
): PIIMatch {
  return {
    type: 'org_name',
    original: name,
    position: { start: span.start, end: span.end },
    confidence,
    context: textAround(text, span.start, span.end, 24),
    meta,
  };
}

function collectSurfaces(seeds: PIIMatch[]): Map<string, SurfaceInfo> {
  const { full, directShort, derivedShort } = collectOrgSurfaceTiers(seeds);
  const surfaces = new Map<string, SurfaceInfo>(full);
  for (const [surface, info] of directShort) {
    if (info.hitCount >= MIN_SHORT_FORM_HITS) surfaces.set(surface, info);
  }
  for (const [surface, info] of derivedShort) if (!surfaces.has(surface)) surfaces.set(surface, info);
  return surfaces;
}

/** The export replaces a flagged organisation only where the context test passes; the user's own stay free. */
function guardSeeds(
  matches: PIIMatch[],
  seeds: ReadonlySet<PIIMatch>,
  surfaces: ReadonlyMap<string, SurfaceInfo>,
): void {
  matches.forEach((match, index) => {
    if (!seeds.has(match) || !surfaces.has(match.original.trim())) return;
    if (isUserSource(match.meta?.operationSource || match.meta?.source)) return;
    matches[index] = { ...match, meta: { ...match.meta, orgPropagationContextGuard: true } };
  });
}

interface BrokenOccurrence {
  surface: string;
  span: TextSpan;
}

// 北京甲乙科技\n有限公司: a name that runs over a line end, or was typed with blanks
function findBrokenOccurrences(
  text: string,
  surfaces: ReadonlyMap<string, SurfaceInfo>,
  pageStarts: readonly number[],
): BrokenOccurrence[] {
  const names = [...surfaces.keys()].filter(
    (surface) => surface.length >= MIN_BROKEN_SURFACE && isPureCjkOrgSurface(surface),
  );
  if (names.length === 0 || !/\s/.test(text)) return [];
  const { compact, offsets } = withoutWhitespace(text);
  const occurrences = findEveryOccurrence(compact, names);
  return names.flatMap((surface) =>
    (occurrences.get(surface) ?? [])
      .map((hit) => ({ start: offsets[hit.start], end: offsets[hit.end - 1] + 1 }))
      .filter((span) => span.end - span.start !== surface.length)
      .filter((span) => !pageStarts.some((start) => start > span.start && start < span.end))
      .map((span) => ({ surface, span })),
  );
}

function withoutWhitespace(text: string): { compact: string; offsets: Uint32Array } {
  const pieces: string[] = [];
  const offsets = new Uint32Array(text.length);
  let length = 0;
  for (const piece of text.matchAll(/\S+/g)) {
    pieces.push(piece[0]);
    for (let index = 0; index < piece[0].length; index++) offsets[length++] = piece.index + index;
  }
  return { compact: pieces.join(''), offsets };
}
