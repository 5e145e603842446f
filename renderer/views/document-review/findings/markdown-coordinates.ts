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

function isUsable(segment: MarkdownSourceSegment): boolean {
  const { exact, scanStart, scanEnd, sourceStart, sourceEnd } = segment;
  return isPiece(segment) || (exact && scanEnd - scanStart === sourceEnd - sourceStart);
}

/** "&amp;" goes as a whole or not at all. */
const isPiece = ({ exact, text }: MarkdownSourceSegment) => !exact && text !== undefined;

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
    start: first[`${space}Start`] + (isPiece(first) ? 0 : span.start - first[`${from}Start`]),
    end: last[`${space}End`] - (isPiece(last) ? 0 : last[`${from}End`] - span.end),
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

/** Whether the export keeps a place, but can only replace all of the text that it stands in. */
export function cannotBeParted({ sourceMap, regions }: SourceMap, span: TextSpan): boolean {
  return reaching(sourceMap, 'source', span).some((segment) => {
    const [region] = reaching(regions, 'scan', { start: segment.scanStart, end: segment.scanEnd });
    return !isUsable(segment) && region?.kind !== 'link_destination' && region?.kind !== 'image_alt';
  });
}

/** Comments, the titles of links and the names of footnotes: detection doesn't read them, and no export holds them. */
export function isLeftOut({ sourceMap }: SourceMap, span: TextSpan): boolean {
  return reaching(sourceMap, 'source', span).length === 0;
}

/** What the reader of a text sees otherwise: the second pair of marks in "张**三**说", "A&amp;B". */
export function markupInText({ sourceMap }: SourceMap) {
  const segments = sourceMap.filter(isUsable);
  const pieces: (TextSpan & { replacement: string })[] = [];
  let reached = 0;
  const add = (start: number, end: number, replacement: string) => {
    if (start < reached || start >= end) return;
    pieces.push({ start, end, replacement });
    reached = end;
  };
  segments.forEach((segment, at) => {
    const { scanStart, sourceStart, sourceEnd, text = '' } = segment;
    const before = segments[at - 1];
    if (before?.scanEnd === scanStart) add(before.sourceEnd, sourceStart, '');
    if (isPiece(segment)) add(sourceStart, sourceEnd, text);
  });
  return pieces;
}

/** The text of a mapped place as it reads: "张三" for "张**三". */
export function scannedTextAt(source: string, { sourceMap }: SourceMap, { scan }: MarkdownPlace): string {
  return reaching(sourceMap, 'scan', scan)
    .map(
      ({ scanStart, scanEnd, sourceStart, sourceEnd, text }) =>
        text ??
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
