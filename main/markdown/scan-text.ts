/*
 * Builds the scanned text out of the collected texts and records where each of them landed.
 * assembleScanText takes the items in order, adds a line end where a separated one needs it, and
 * lets placeRegion turn offsets within the item into offsets of the joined text. placeContainers
 * needs the finished regions, because it reads the container ids that placeRegion copied into
 * their segments.
 */
import type {
  MarkdownRegion,
  MarkdownSourceSegment,
  MarkdownSyntaxContainer,
} from '#shared/markdown/source-sidecar.ts';
import type { CollectedContainer, CollectedRegion } from './region-collector.ts';
import type { LocatedText } from './value-location.ts';

/** No character reference stands for more. */
const LONGEST_PIECE = 2;

export interface ScanText {
  scanText: string;
  regions: MarkdownRegion[];
  regionOf: Map<LocatedText, MarkdownRegion>;
}

/** Joins the collected texts; each block starts on a line of its own. */
export function assembleScanText(collected: readonly CollectedRegion[]): ScanText {
  const regionOf = new Map<LocatedText, MarkdownRegion>();
  const parts: string[] = [];
  let length = 0;
  const regions = collected.map((item, index) => {
    // The added line end belongs to no region but counts towards the length, or all later offsets
    // would be one short. "甲" followed by a separated "乙" gives "甲\n乙" with the regions 0–1 and
    // 2–3.
    if (item.separated && length > 0 && !parts.at(-1)?.endsWith('\n')) {
      parts.push('\n');
      length++;
    }
    const region = placeRegion(item, `md-region-${index + 1}`, length);
    parts.push(item.text.value);
    length = region.scanEnd;
    regionOf.set(item.text, region);
    return region;
  });
  return { scanText: parts.join(''), regions, regionOf };
}

function placeRegion(item: CollectedRegion, id: string, scanStart: number): MarkdownRegion {
  const { text, kind, nodeType, containerIds, container, fallbackText, referenceIdentifier } = item;
  // Segments count from the start of their own text: 5–7 in a region placed at 10 becomes 15–17.
  // Source offsets stay as they are.
  const sourceMap = text.segments.map(
    ({ start, end, sourceStart, sourceEnd, exact }): MarkdownSourceSegment => ({
      scanStart: scanStart + start,
      scanEnd: scanStart + end,
      sourceStart,
      sourceEnd,
      exact,
      ...(!exact && end - start <= LONGEST_PIECE && { text: text.value.slice(start, end) }),
      ...(containerIds.length > 0 && { containerIds: [...containerIds] }),
    }),
  );
  return {
    id,
    kind,
    nodeType,
    scanStart,
    scanEnd: scanStart + text.value.length,
    sourceStart: text.sourceStart,
    sourceEnd: text.sourceEnd,
    sourceMap,
    ...(container && { containerSourceStart: container.start, containerSourceEnd: container.end }),
    ...(fallbackText !== undefined && { fallbackText }),
    ...(referenceIdentifier && { referenceIdentifier }),
  };
}

/** Gives each emphasis, strong or strikethrough span the range of the texts inside it; one without text is left out. */
export function placeContainers(
  containers: readonly CollectedContainer[],
  regions: readonly MarkdownRegion[],
): MarkdownSyntaxContainer[] {
  const ranges = new Map<string, { scanStart: number; scanEnd: number }>();
  for (const { scanStart, scanEnd, sourceMap } of regions) {
    // Only the first segment is asked, so a region must have at least one.
    for (const id of sourceMap[0].containerIds ?? []) {
      const range = ranges.get(id);
      // Later regions move only the end, which is right only while regions come in scan order: 0–2
      // and 2–5 with one id give 0–5.
      if (range) range.scanEnd = scanEnd;
      else ranges.set(id, { scanStart, scanEnd });
    }
  }
  return containers.flatMap((container) => {
    const range = ranges.get(container.id);
    return range ? [{ ...container, ...range }] : [];
  });
}
