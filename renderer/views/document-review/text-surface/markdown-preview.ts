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
  /** The pieces of its text. The definition of a reference has none and goes altogether. */
  label: readonly MarkdownRegion[];
}

type ScanSpan = Pick<MarkdownRegion, 'scanStart' | 'scanEnd'>;

export const sourceSpanOf = (item: { sourceStart: number; sourceEnd: number }): TextSpan => ({
  start: item.sourceStart,
  end: item.sourceEnd,
});

export const scanSpanOf = ({ meta }: ReviewEntity): TextSpan | undefined =>
  spanOf(meta.markdownScanStart, meta.markdownScanEnd);

const containerOf = (region: MarkdownRegion) =>
  spanOf(region.containerSourceStart, region.containerSourceEnd);

export function markdownLinks({ regions }: MarkdownSourceSidecar): MarkdownLink[] {
  const texts = regions.filter(({ kind }) => kind !== 'link_destination' && kind !== 'image_alt');
  const textIndex = new SpanIndex(texts.map((text) => ({ ...sourceSpanOf(text), text })));
  const labelsOfReference = groupBy(texts, (label) => label.referenceIdentifier);
  const known = new Set<string>();
  const links: MarkdownLink[] = [];
  const addLink = (span: TextSpan, target: MarkdownRegion) => {
    const key = `${span.start}:${span.end}`;
    if (known.has(key)) return;
    known.add(key);
    const own = [...textIndex.overlapping(span)].filter((item) => spanContains(span, item));
    links.push({ ...span, target, label: own.map(({ text }) => text) });
  };
  for (const target of regions) {
    const container = target.kind === 'link_destination' && containerOf(target);
    if (!container) continue;
    const reference = target.referenceIdentifier;
    if (!reference) {
      addLink(container, target);
      continue;
    }
    links.push({ ...container, target, label: [] });
    for (const label of labelsOfReference.get(reference) ?? [])
      addLink(containerOf(label) ?? container, target);
    labelsOfReference.delete(reference);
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
  const findingsIn = ({ scanStart: start, scanEnd: end }: ScanSpan) =>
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
  findingsIn: (span: ScanSpan) => ReviewEntity[],
): string {
  const [first] = label;
  if (!first) return '';
  const { scanStart } = first;
  const { scanEnd } = label[label.length - 1];
  const scanned = label
    .flatMap(({ sourceMap }) => sourceMap)
    .reduce(
      (all, piece) =>
        all.padEnd(piece.scanStart - scanStart) +
        (piece.text ?? source.slice(piece.sourceStart, piece.sourceEnd)),
      '',
    );
  const isPlaced = scanned.length === scanEnd - scanStart;
  const text = isPlaced ? scanned : first.fallbackText || target.fallbackText || scanned;
  const places = new Map<ReviewEntity, TextSpan | undefined>();
  for (const entity of findingsIn({ scanStart, scanEnd })) {
    const { start, end } = scanSpanOf(entity)!;
    places.set(entity, placeIn(text, start - scanStart, end - scanStart));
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
