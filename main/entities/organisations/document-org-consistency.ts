import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import { createSpanCover } from '../matches/span-cover.ts';
import {
  collectOrgSurfaceTiers,
  legalFormStem,
  locationKey,
  type OrgSurfaceInfo,
  orgPropagationContext,
  orgSeeds,
  stemsInUse,
} from './org-surface-tiers.ts';

const MAX_CONFIDENCE = 0.95;
const CONTEXT_REACH = 24;
const SHORT_FORM = 'org_short_form';

export interface ScannedOrgEntry extends OrgSurfaceInfo {
  /** Page of the most confident sighting. */
  pageNumber: number;
  /** Fixed when the surface is first seen. */
  tier: 'full' | 'short';
  hitKeys: Set<string>;
}

/** What the pages read so far say about organisations. The caller keeps it for one document. */
export type ScannedOrgRegistry = Map<string, ScannedOrgEntry>;

function registerSighting(
  registry: ScannedOrgRegistry,
  surface: string,
  sighting: Omit<ScannedOrgEntry, 'hitKeys'>,
  key?: string,
): void {
  let entry = registry.get(surface);
  if (!entry) {
    entry = { ...sighting, hitKeys: new Set() };
    registry.set(surface, entry);
  }
  if (key) entry.hitKeys.add(key);
  if (sighting.confidence > entry.confidence) {
    const { confidence, source, pageNumber } = sighting;
    Object.assign(entry, { confidence, source, pageNumber });
  }
}

function learnFromPage(registry: ScannedOrgRegistry, seeds: readonly PIIMatch[], pageNumber: number): void {
  const { full, directShort } = collectOrgSurfaceTiers(seeds, pageNumber);
  for (const seed of seeds) {
    const surface = seed.original.trim();
    const info = full.get(surface);
    if (info)
      registerSighting(
        registry,
        surface,
        { ...info, pageNumber, tier: 'full' },
        locationKey(seed, pageNumber),
      );
  }
  for (const [surface, { confidence, source, hitKeys }] of directShort) {
    for (const key of hitKeys) {
      registerSighting(registry, surface, { confidence, source, pageNumber, tier: 'short' }, key);
    }
  }

  // A full name of an earlier page may be called by its stem on this one.
  const stemOfFull = new Map<string, string>();
  for (const [surface, { tier }] of registry) {
    const stem = tier === 'full' ? legalFormStem(surface) : undefined;
    const known = stem && registry.get(stem);
    if (!stem || (known && (known.tier === 'full' || known.source === SHORT_FORM || known.hitKeys.size >= 2)))
      continue;
    stemOfFull.set(surface, stem);
  }
  for (const surface of stemsInUse(stemOfFull, orgSeeds(seeds), (text) => full.has(text))) {
    const stem = stemOfFull.get(surface)!;
    const { confidence } = registry.get(surface)!;
    const known = registry.get(stem);
    if (known) {
      known.source = SHORT_FORM;
      known.confidence = Math.max(known.confidence, confidence);
    } else {
      const sighting = { confidence: Math.min(MAX_CONFIDENCE, confidence), source: SHORT_FORM, pageNumber };
      registerSighting(registry, stem, { ...sighting, tier: 'short' });
    }
  }
}

/**
 * Adds the mentions of known organisations that the detectors missed on this page, and remembers for the pages
 * to come what this page says. Returns the matches followed by the added ones.
 */
export function supplementScannedOrgConsistency(
  pageText: string,
  matches: PIIMatch[],
  registry: ScannedOrgRegistry,
  pageNumber: number,
): PIIMatch[] {
  if (!pageText || !Array.isArray(matches)) return matches;
  const contextPasses = orgPropagationContext(pageText);
  const seeds = orgSeeds(matches.filter(({ type }) => type === 'org_name'))
    .map(({ match }) => match)
    .filter(({ position }) => contextPasses(position.start, position.end));
  learnFromPage(registry, seeds, pageNumber);
  if (registry.size === 0) return matches;

  const spreading = [...registry].filter(
    ([surface, { tier, source, hitKeys }]) =>
      surface.length >= 2 && (tier === 'full' || source === SHORT_FORM || hitKeys.size >= 2),
  );
  const occurrencesOf = findPatternMatches(
    pageText,
    spreading.map(([surface]) => surface),
  );
  const organisations = createSpanCover(pageText.length);
  for (const { type, position } of matches) if (type === 'org_name' && position) organisations.add(position);
  const added: PIIMatch[] = [];
  for (const [surface, entry] of spreading) {
    for (const { start, end } of occurrencesOf.get(surface) ?? []) {
      if (organisations.touches({ start, end }) || !contextPasses(start, end)) continue;
      organisations.add({ start, end });
      added.push({
        type: 'org_name',
        original: surface,
        position: { start, end },
        confidence: Math.min(MAX_CONFIDENCE, entry.confidence),
        pageNumber,
        context: pageText.slice(Math.max(0, start - CONTEXT_REACH), end + CONTEXT_REACH),
        meta: {
          source: 'document_org_consistency',
          seedSource: entry.source,
          seedPageNumber: entry.pageNumber,
          seedTier: entry.tier,
        },
      });
    }
  }
  return [...matches, ...added];
}
