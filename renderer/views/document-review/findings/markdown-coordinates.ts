// The review of a Markdown file counts in its source; detection and export count in the text that was scanned.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';
import type { MarkdownSourceSegment, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';

export type SourceMap = Pick<MarkdownSourceSidecar, 'sourceMap' | 'regions'>;

/** One stretch in both ways of counting. */
export interface MarkdownPlace {
  source: TextSpan;
  scan: TextSpan;
  region: string;
}

type Space = 'scan' | 'source';
type Placed = Pick<MarkdownSourceSegment, `${Space}Start` | `${Space}End`>;

function reaching<Item extends Placed>(
  items: readonly Item[],
  space: Space,
  { start, end }: TextSpan,
): Item[] {
  const found: Item[] = [];
  let index = firstPassing(items.length, (at) => items[at][`${space}End`] > start);
  for (; index < items.length && items[index][`${space}Start`] < end; index++) {
    if (items[index][`${space}End`] > start) found.push(items[index]);
  }
  return found;
}

function isUsable({ exact, scanStart, scanEnd, sourceStart, sourceEnd }: MarkdownSourceSegment): boolean {
  return exact && scanEnd - scanStart === sourceEnd - sourceStart;
}

function mapSpan({ sourceMap, regions }: SourceMap, from: Space, span: TextSpan): MarkdownPlace | undefined {
  if (span.end <= span.start) return undefined;
  const segments = reaching(sourceMap, from, span)
    .filter(isUsable)
    // A bare address is scanned twice, as the label of its link and as the target.
    .filter((segment, at, all) => at === 0 || segment[`${from}Start`] >= all[at - 1][`${from}End`]);
  const [first, last] = [segments[0], segments.at(-1)];
  if (!last || first[`${from}Start`] > span.start || last[`${from}End`] < span.end) return undefined;
  // Markup may stand between two pieces, but the export replaces only what was scanned as one stretch.
  if (segments.some((segment, at) => at > 0 && segment.scanStart !== segments[at - 1].scanEnd))
    return undefined;
  const inSpace = (space: Space): TextSpan => ({
    start: first[`${space}Start`] + span.start - first[`${from}Start`],
    end: last[`${space}End`] - (last[`${from}End`] - span.end),
  });
  const scan = inSpace('scan');
  return { source: inSpace('source'), scan, region: reaching(regions, 'scan', scan)[0]?.kind ?? 'text' };
}

export function mapMarkdownSourceToScan(map: SourceMap, span: TextSpan): MarkdownPlace | undefined {
  return mapSpan(map, 'source', span);
}

export function mapMarkdownScanToSource(map: SourceMap, span: TextSpan): MarkdownPlace | undefined {
  return mapSpan(map, 'scan', span);
}

/** The marks that stand within a stretch of text, none of which its reader sees: the second pair in "张**三**说". */
export function markupInText({ sourceMap }: SourceMap) {
  const segments = sourceMap.filter(isUsable);
  const pieces: (TextSpan & { replacement: string })[] = [];
  let reached = 0;
  segments.forEach(({ scanStart, sourceStart: end }, at) => {
    const before = segments[at - 1];
    if (before?.scanEnd !== scanStart || before.sourceEnd >= end || before.sourceEnd < reached) return;
    pieces.push({ start: before.sourceEnd, end, replacement: '' });
    reached = end;
  });
  return pieces;
}

/** The text of a mapped place without the markup in it: "张三" for "张**三". */
export function scannedTextAt(source: string, { sourceMap }: SourceMap, { scan }: MarkdownPlace): string {
  return reaching(sourceMap, 'scan', scan)
    .map(({ scanStart, scanEnd, sourceStart, sourceEnd }) =>
      source.slice(
        sourceStart + Math.max(0, scan.start - scanStart),
        sourceEnd - Math.max(0, scanEnd - scan.end),
      ),
    )
    .join('');
}

export function markdownPlaceMeta({ source, scan, region }: MarkdownPlace, exact = true) {
  return {
    coordinateSpace: 'markdown_source',
    region,
    markdownSourceStart: source.start,
    markdownSourceEnd: source.end,
    markdownScanStart: scan.start,
    markdownScanEnd: scan.end,
    markdownSourceExact: exact,
  };
}
