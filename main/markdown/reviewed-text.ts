// The text that the export must show: the scanned text as reviewed, without what the export removes.
import type { MarkdownRegion } from '#shared/markdown/source-sidecar.ts';
import { planReviewedTextEdits, type ReviewedEdit } from '#shared/reviewed-edits.ts';
import type { FlattenedLink } from './link-labels.ts';
import type { Replacement, ReviewedDocument, TextPatch } from './reviewed-document.ts';
import { findOverlappingSpans, isInside, type ScanSpan } from './source-mapping.ts';

/**
 * The text of these regions is dropped whole, whatever replacements lie in it.
 */
const REMOVED_KINDS: ReadonlySet<string> = new Set(['link_destination', 'image_alt']);

/** In offsets of the scanned text. */
export function planReviewedText(
  { scanText, sidecar, replacements }: ReviewedDocument,
  inlineLinks: ReadonlyMap<MarkdownRegion, FlattenedLink>,
): TextPatch[] {
  const removed = sidecar.regions.filter(({ kind }) => REMOVED_KINDS.has(kind));
  const addressEdits = [...inlineLinks.values()].flatMap((link) => link.addressEdits);
  const edits: ReviewedEdit[] = [];
  const addReplacement = ({ ids, scanStart, scanEnd, text, type }: Replacement) =>
    edits.push({ id: ids.join(), start: scanStart, end: scanEnd, replacement: text, type });
  for (const replacement of replacements) {
    // Each list is searched apart, because findOverlappingSpans bisects and so needs spans in scan
    // order. A replacement wholly inside a removed region or an address edit is left out, since
    // that edit already covers its text; one that only reaches into such a span stays, and
    // planReviewedTextEdits receives both.
    const around = [removed, addressEdits].flatMap((spans: ScanSpan[]) =>
      findOverlappingSpans(spans, replacement),
    );
    if (!around.some((span) => isInside(replacement, span))) addReplacement(replacement);
  }
  // Address edits are shaped like replacements and go in unfiltered, even where they lie in a
  // removed region.
  addressEdits.forEach(addReplacement);
  for (const { id, scanStart, scanEnd } of removed) {
    edits.push({ id: `remove:${id}`, start: scanStart, end: scanEnd, replacement: '', type: '__removed__' });
  }
  return planReviewedTextEdits(scanText, edits).map(({ start, end, replacement }) => ({
    start,
    end,
    text: replacement,
  }));
}
