// The masked preview of a Markdown source: findings replaced, links reduced to their text, embedded content gone.
import {
  applyReviewedTextGroups,
  spanContains,
  spanOf,
} from '#renderer/review/model/entities/text/text-ranges.ts';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { groupBy } from '#shared/group-by.ts';
import type { MarkdownRegion, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';
import type { ReviewedEditGroup } from '#shared/reviewed-edits.ts';
import { withoutSpace } from '#shared/without-space.ts';
import { placeIn, previewGroups } from '../marks/entity-marks.ts';
import { SpanIndex } from '../marks/span-index.ts';
import type { MaskedPreview } from '../surface-contract.ts';

/** The stretch of source that the link's text replaces. */
export interface MarkdownLink extends TextSpan {
  target: MarkdownRegion;
  /** None for the definition of a reference, which goes altogether. */
  label?: MarkdownRegion;
}

export const sourceSpanOf = (item: { sourceStart: number; sourceEnd: number }): TextSpan => ({
  start: item.sourceStart,
  end: item.sourceEnd,
});

export const scanSpanOf = ({ meta }: ReviewEntity): TextSpan | undefined =>
  spanOf(meta.markdownScanStart, meta.markdownScanEnd);

const containerOf = (region: MarkdownRegion) =>
  spanOf(region.containerSourceStart, region.containerSourceEnd);

export function markdownLinks({ regions }: MarkdownSourceSidecar): MarkdownLink[] {
  const labels = regions.filter(({ kind }) => kind === 'link_label');
  const labelIndex = new SpanIndex(labels.map((label) => ({ ...sourceSpanOf(label), label })));
  const labelsOfReference = groupBy(labels, (label) => label.referenceIdentifier);
  const labelled = new Set<string>();
  const links: MarkdownLink[] = [];
  for (const target of regions) {
    const container = target.kind === 'link_destination' && containerOf(target);
    if (!container) continue;
    const reference = target.referenceIdentifier;
    if (reference) links.push({ ...container, target });
    const own = reference
      ? (labelsOfReference.get(reference) ?? [])
      : [...labelIndex.overlapping(container)]
          .filter((item) => spanContains(container, item))
          .map(({ label }) => label);
    if (reference) labelsOfReference.delete(reference);
    for (const label of own) {
      const span = containerOf(label) ?? container;
      const key = `${span.start}:${span.end}`;
      if (!labelled.has(key)) links.push({ ...span, target, label });
      labelled.add(key);
    }
  }
  return links;
}

/** In order and without overlaps: `applyReviewedTextGroups` makes the text of the preview from them. */
export function markdownPreviewGroups(
  documentText: string,
  sidecar: MarkdownSourceSidecar,
  entities: readonly ReviewEntity[],
  preview: MaskedPreview,
): ReviewedEditGroup[] {
  const blockers = new SpanIndex(sidecar.blockers.map(sourceSpanOf));
  const emphases = new SpanIndex(
    sidecar.syntaxContainers.map((span) => ({ ...span, start: span.scanStart, end: span.scanEnd })),
  );
  const scanSpans = new Map(entities.map((entity) => [entity.id, scanSpanOf(entity)]));
  /** As in the export, the marks of an emphasis go when its whole text does. */
  const withEmphasis = (group: ReviewedEditGroup): ReviewedEditGroup => {
    const emptied = group.ids
      .flatMap((id) => scanSpans.get(id) ?? [])
      .flatMap((scan) => [...emphases.overlapping(scan)].filter((span) => spanContains(scan, span)));
    return {
      ...group,
      start: Math.min(group.start, ...emptied.map(({ sourceStart }) => sourceStart)),
      end: Math.max(group.end, ...emptied.map(({ sourceEnd }) => sourceEnd)),
    };
  };
  const findings = previewGroups(documentText, entities, preview, (entity) => {
    const place = placeIn(documentText, entity.startOffset, entity.endOffset);
    const isBlocked =
      place && [...blockers.overlapping(place)].some((blocker) => spanContains(blocker, place));
    return isBlocked || (place && isWider(documentText, entity, place)) ? undefined : place;
  }).map(withEmphasis);
  const scanned = new SpanIndex(
    entities.flatMap((entity) => {
      const span = scanSpanOf(entity);
      return span ? [{ ...span, entity }] : [];
    }),
  );
  const findingsIn = ({ scanStart: start, scanEnd: end }: MarkdownRegion) =>
    [...scanned.overlapping({ start, end })]
      .filter((item) => spanContains({ start, end }, item))
      .map(({ entity }) => entity);
  const markup = [
    // Before the tags that end a line, which go without one.
    ...sidecar.regions
      .filter(({ nodeType, kind }) => nodeType === 'htmlBreak' && kind !== 'table')
      .map((region) => ({ ...sourceSpanOf(region), replacement: '\n' })),
    ...(sidecar.labels ?? []).map((label) => ({ ...sourceSpanOf(label), replacement: label.text })),
    ...blockers.items.map((blocker) => ({ ...blocker, replacement: '' })),
    ...markdownLinks(sidecar).map((link) => ({
      start: link.start,
      end: link.end,
      replacement: linkText(link, documentText, preview, findingsIn),
    })),
  ].map((edit): ReviewedEditGroup => ({ ...edit, ids: [], effectiveIds: [] }));

  // Markup swallows what lies inside it, and gives way to a finding that reaches out of it.
  const findingIndex = new SpanIndex(findings);
  const fitting = markup.filter((edit) =>
    [...findingIndex.overlapping(edit)].every((group) => spanContains(edit, group)),
  );
  const groups: ReviewedEditGroup[] = [];
  for (const group of [...fitting, ...findings].sort((a, b) => a.start - b.start || b.end - a.end)) {
    if (group.start >= (groups.at(-1)?.end ?? 0)) groups.push(group);
  }
  return groups;
}

/** A finding without an exact place knows only the text around it. The export replaces no more than the finding. */
function isWider(source: string, { meta, text }: ReviewEntity, { start, end }: TextSpan): boolean {
  return (
    meta.markdownSourceExact === false && withoutSpace(source.slice(start, end)).length > 2 * text.length
  );
}

function linkText(
  { target, label }: MarkdownLink,
  source: string,
  preview: MaskedPreview,
  findingsIn: (region: MarkdownRegion) => ReviewEntity[],
): string {
  if (!label) return '';
  const text = label.fallbackText || target.fallbackText || source.slice(label.sourceStart, label.sourceEnd);
  const places = new Map<ReviewEntity, TextSpan | undefined>();
  for (const entity of findingsIn(label)) {
    const { start, end } = scanSpanOf(entity)!;
    places.set(entity, placeIn(text, start - label.scanStart, end - label.scanStart));
  }
  // A bare address is its own label, and its findings are those of the destination.
  if (spanContains(sourceSpanOf(target), containerOf(target)!)) {
    const covered = [...places.values()];
    for (const entity of findingsIn(target)) {
      const start = text.indexOf(entity.text);
      const place =
        start === text.lastIndexOf(entity.text) && placeIn(text, start, start + entity.text.length);
      if (place && !covered.some((other) => other && spanContains(other, place))) places.set(entity, place);
    }
  }
  const groups = previewGroups(text, [...places.keys()], preview, (entity) => places.get(entity));
  return applyReviewedTextGroups(text, groups);
}
