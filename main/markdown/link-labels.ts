// The export keeps no link: each becomes the text of its label, with the reviewed replacements in it.

import { createSpanCover } from '#main/entities/matches/span-cover.ts';
import { findPatternMatches } from '#shared/literal-finder.ts';
import type { MarkdownRegion } from '#shared/markdown/source-sidecar.ts';
import { planReviewedMasks, type ReviewedEdit } from '#shared/reviewed-edits.ts';
import { codeSpan, escapeForRegion, escapeMarkup, holdsAddress } from './markdown-escapes.ts';
import {
  applyPatches,
  type Replacement,
  type ReviewedDocument,
  replacementsInside,
  type TextPatch,
} from './reviewed-document.ts';
import { findOverlappingSpans, type ScanSpan } from './source-mapping.ts';
import type { SourceRange } from './value-location.ts';

/** A link or one use of a link definition. */
export interface FlattenedLink {
  container: SourceRange;
  /** The scanned text between its brackets. */
  label: ScanSpan;
  /** Its label is nothing but pictures or tags, and goes with them. */
  isVoid: boolean;
  /** What was reviewed in the address only, but shows in the label too. */
  addressEdits: Replacement[];
}

/** "][1]", "][]" or "]", behind the end of a code span or not */
const REFERENCE_END = /[ `]{0,100}\](?!\()(?:\[([^[\]]{0,999})\])?/y;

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
  const { regions, blockers } = document.sidecar;
  const links = new Map<MarkdownRegion, FlattenedLink>();
  let nextBlocker = 0;
  regions.forEach((region, index) => {
    const container = containerOf(region);
    if (region.kind !== 'link_destination' || region.referenceIdentifier || !container) return;
    // The label stands right before the address.
    let first = index;
    while (first > 0 && regions[first - 1].sourceStart >= container.start) first--;
    const label = regions.slice(first, index);
    while (blockers[nextBlocker]?.sourceStart < container.start) nextBlocker++;
    const isBare = region.sourceStart === container.start && region.sourceEnd === container.end;
    links.set(region, {
      container,
      label: spanOfLabels(label),
      isVoid: blockers[nextBlocker]?.sourceStart < container.end,
      addressEdits: isBare ? label.flatMap((part) => editAddress(document, region, part)) : [],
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
  const marks = replacementsInside(document, label).map((mark, at): ReviewedEdit => {
    const { scanStart, scanEnd, text: replacement, type } = mark;
    const [start, end] = [scanStart - label.scanStart, scanEnd - label.scanStart];
    return { id: `label ${at}`, start, end, replacement, type };
  });
  const taken = createSpanCover(text.length);
  const edits: ReviewedEdit[] = [];
  const longestFirst = [...reviewed].sort(([a], [b]) => b.length - a.length);
  for (const [original, { text: replacement, type }] of longestFirst) {
    for (const place of places.get(original) ?? []) {
      const isMarked = marks.some(({ start, end }) => start <= place.start && place.end <= end);
      if (isMarked || taken.touches(place)) continue;
      taken.add(place);
      edits.push({ id: `address ${place.start}`, ...place, replacement, type });
    }
  }
  // A name that was marked within the address goes with it.
  return planReviewedMasks(text, [...marks, ...edits]).flatMap(({ ids, start, end, replacement }) => {
    const edit = edits.find(({ id }) => ids.includes(id));
    const span = { scanStart: label.scanStart + start, scanEnd: label.scanStart + end };
    const original = text.slice(start, end);
    return edit ? { ids: [], ...span, original, text: replacement, region: label.kind, type: edit.type } : [];
  });
}

/** The uses of each link definition, by its identifier. */
export function collectReferences({ source, sidecar }: ReviewedDocument): Map<string, FlattenedLink[]> {
  const { regions, blockers } = sidecar;
  const references = new Map<string, FlattenedLink[]>();
  for (const { kind, referenceIdentifier } of regions) {
    if (kind === 'link_destination' && referenceIdentifier) references.set(referenceIdentifier, []);
  }
  if (references.size === 0) return references;

  const uses = new Map<number, ReferenceUse>();
  const addUse = (use: ReferenceUse | undefined) => {
    if (use && references.has(use.identifier)) uses.set(use.container.start, use);
  };
  for (const range of blockers) addUse(findReference(source, range, true));
  for (const region of regions) {
    const { kind, nodeType, referenceIdentifier } = region;
    if (nodeType === 'inlineCode') addUse(findReference(source, region, false));
    else if (kind === 'link_label' && referenceIdentifier) {
      addUse({ identifier: referenceIdentifier, container: containerOf(region)!, isVoid: false });
    }
  }
  let next = 0;
  for (const use of [...uses.values()].sort((a, b) => a.container.start - b.container.start)) {
    const { identifier, container, isVoid } = use;
    while (regions[next]?.sourceStart < container.start) next++;
    const first = next;
    while (regions[next]?.sourceEnd <= container.end) next++;
    const label = spanOfLabels(regions.slice(first, next));
    references.get(identifier)!.push({ container, label, isVoid, addressEdits: [] });
  }
  return references;
}

interface ReferenceUse extends Pick<FlattenedLink, 'container' | 'isVoid'> {
  identifier: string;
}

/** The reference around a picture or a piece of code that is all of its label: "[`张三`][1]", "[![](a.png)][1]" */
function findReference(
  source: string,
  { sourceStart, sourceEnd }: { sourceStart: number; sourceEnd: number },
  isVoid: boolean,
): ReferenceUse | undefined {
  let start = sourceStart - 1;
  while (source[start] === '`' || source[start] === ' ') start--;
  if (source[start] !== '[') return undefined;
  REFERENCE_END.lastIndex = sourceEnd;
  const found = REFERENCE_END.exec(source);
  if (!found) return undefined;
  const end = sourceEnd + found[0].length;
  const label = found[1] || source.slice(start + 1, sourceEnd + found[0].indexOf(']'));
  const identifier = label.trim().replace(/\s+/g, ' ').toLowerCase();
  return { identifier, container: { start, end }, isVoid };
}

/** With `guarded`, nothing in it is read as markup. */
export function labelText(document: ReviewedDocument, link: FlattenedLink, guarded: boolean): string {
  const { label, isVoid, addressEdits } = link;
  const text = document.scanText.slice(label.scanStart, label.scanEnd);
  const edits = [...replacementsInside(document, label), ...addressEdits];
  const pictures = findOverlappingSpans(document.sidecar.regions, label).filter(
    ({ kind }) => kind === 'image_alt',
  );
  const write = (region: string | undefined, escapes: TextPatch[] = []) => {
    const patches = [
      ...pictures.map((picture) => ({ ...picture, text: '' })),
      ...edits.map((edit) => ({ ...edit, text: region ? escapeForRegion(edit.text, region) : edit.text })),
    ].map(({ scanStart, scanEnd, text: written }) => ({
      start: scanStart - label.scanStart,
      end: scanEnd - label.scanStart,
      text: written,
    }));
    return applyPatches(
      text,
      [...patches, ...escapes].sort((a, b) => a.start - b.start || b.end - a.end),
    );
  };
  const plain = write(undefined);
  if (!plain) return isVoid ? '' : EMPTY_LABEL;
  // In a code span the escapes would show.
  if (holdsAddress(plain)) return codeSpan(plain);
  return write('link_label', guarded ? escapeMarkup(text) : []);
}
