// The export keeps no link: each becomes the text of its label, with the reviewed replacements in it.
import type { MarkdownRegion } from '../../src/shared/markdown/source-sidecar.ts';
import { findPatternMatches } from '../entities/literal-finder.ts';
import { createSpanCover } from '../entities/span-cover.ts';
import { codeSpan, escapeForRegion, holdsAddress } from './markdown-escapes.ts';
import {
  applyPatches,
  type Replacement,
  type ReviewedDocument,
  replacementsInside,
} from './reviewed-document.ts';
import { findOverlappingSpans, type ScanSpan } from './source-mapping.ts';
import type { SourceRange } from './value-location.ts';

/** A link or one use of a link definition. */
export interface FlattenedLink {
  container: SourceRange;
  /** The scanned text of its label. */
  label: ScanSpan;
  fallbackText: string;
  /** What was reviewed in the address only, but shows in the label too. */
  addressEdits: Replacement[];
}

const EMPTY_LABEL = '[链接已移除]';

export function containerOf(region: MarkdownRegion): SourceRange | undefined {
  const { containerSourceStart: start, containerSourceEnd: end } = region;
  return start === undefined || end === undefined ? undefined : { start, end };
}

function spanOfLabels(labels: readonly MarkdownRegion[]): ScanSpan {
  return { scanStart: labels[0]?.scanStart ?? 0, scanEnd: labels.at(-1)?.scanEnd ?? 0 };
}

/** The links that name their own address, by the region of the address. */
export function collectInlineLinks(document: ReviewedDocument): Map<MarkdownRegion, FlattenedLink> {
  const { regions } = document.sidecar;
  const links = new Map<MarkdownRegion, FlattenedLink>();
  regions.forEach((region, index) => {
    const container = containerOf(region);
    if (region.kind !== 'link_destination' || region.referenceIdentifier || !container) return;
    // The label stands right before the address.
    let first = index;
    while (first > 0 && regions[first - 1].sourceStart >= container.start) first--;
    const labels = regions.slice(first, index).filter(({ kind }) => kind === 'link_label');
    const isBare = region.sourceStart === container.start && region.sourceEnd === container.end;
    links.set(region, {
      container,
      label: spanOfLabels(labels),
      fallbackText: region.fallbackText ?? '',
      addressEdits: isBare ? labels.flatMap((label) => editAddress(document, region, label)) : [],
    });
  });
  return links;
}

/** A bare address is its own label: what was reviewed in it goes wherever it stands in that label. */
function editAddress(
  document: ReviewedDocument,
  address: MarkdownRegion,
  label: MarkdownRegion,
): Replacement[] {
  const reviewed = new Map<string, Replacement>();
  for (const replacement of replacementsInside(document, address)) {
    if (!reviewed.has(replacement.original)) reviewed.set(replacement.original, replacement);
  }
  const text = document.scanText.slice(label.scanStart, label.scanEnd);
  const places = findPatternMatches(text, [...reviewed.keys()]);
  const taken = createSpanCover(text.length);
  for (const { scanStart, scanEnd } of findOverlappingSpans(document.replacements, label)) {
    taken.add({ start: scanStart - label.scanStart, end: scanEnd - label.scanStart });
  }
  const edits: Replacement[] = [];
  const longestFirst = [...reviewed].sort(([a], [b]) => b.length - a.length);
  for (const [original, replacement] of longestFirst) {
    for (const place of places.get(original) ?? []) {
      if (taken.touches(place)) continue;
      taken.add(place);
      edits.push({
        ...replacement,
        ids: [],
        region: label.kind,
        scanStart: label.scanStart + place.start,
        scanEnd: label.scanStart + place.end,
      });
    }
  }
  return edits;
}

/** The uses of each link definition, by its identifier. */
export function collectReferences({ sidecar, scanText }: ReviewedDocument): Map<string, FlattenedLink[]> {
  const uses = new Map<string, Map<number, MarkdownRegion[]>>();
  for (const region of sidecar.regions) {
    const { kind, referenceIdentifier, containerSourceStart } = region;
    if (kind !== 'link_label' || !referenceIdentifier || containerSourceStart === undefined) continue;
    const ofDefinition = uses.get(referenceIdentifier) ?? new Map<number, MarkdownRegion[]>();
    uses.set(referenceIdentifier, ofDefinition);
    const labels = ofDefinition.get(containerSourceStart);
    if (labels) labels.push(region);
    else ofDefinition.set(containerSourceStart, [region]);
  }
  const references = new Map<string, FlattenedLink[]>();
  for (const [identifier, ofDefinition] of uses) {
    const links = [...ofDefinition.values()].map((labels): FlattenedLink => {
      const [first] = labels;
      return {
        container: containerOf(first)!,
        label: spanOfLabels(labels),
        fallbackText: first.fallbackText || scanText.slice(first.scanStart, first.scanEnd),
        addressEdits: [],
      };
    });
    references.set(identifier, links);
  }
  return references;
}

export function labelText(document: ReviewedDocument, link: FlattenedLink): string {
  const { label, fallbackText, addressEdits } = link;
  const edits = [...replacementsInside(document, label), ...addressEdits]
    .map(({ scanStart, scanEnd, original, text }) => ({
      start: scanStart - label.scanStart,
      end: scanEnd - label.scanStart,
      original,
      text,
    }))
    .filter(({ start, end, original }) => fallbackText.slice(start, end) === original)
    .sort((a, b) => a.start - b.start);
  const plain = applyPatches(fallbackText, edits);
  if (!plain) return EMPTY_LABEL;
  // In a code span the escapes would show.
  if (holdsAddress(plain)) return codeSpan(plain);
  return applyPatches(
    fallbackText,
    edits.map((edit) => ({ ...edit, text: escapeForRegion(edit.text, 'link_label') })),
  );
}
