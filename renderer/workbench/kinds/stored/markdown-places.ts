// Where a stored Markdown finding lies in the scanned text, and in which kind of region.

import { countBefore } from '#shared/count-before.ts';
import type { MarkdownSourceSegment, MarkdownSourceSidecar } from '#shared/markdown/source-sidecar.ts';

interface StoredPlace {
  text: string;
  startOffset: number;
  endOffset: number;
  sourceStart: number;
  sourceEnd: number;
  sourceExact?: boolean;
}

const REGION_KINDS = new Set([
  'text',
  'table',
  'code',
  'frontmatter',
  'link_label',
  'link_destination',
  'image_alt',
  'footnote',
]);
/** What may stand in the source between two pieces of one finding: 张**三** */
const ONLY_MARKS = /^[ \t\\`*_{}[\]()#+\-.!>|~:]*$/;

export function markdownRegionOf(
  entity: { region?: string; meta: { region?: string }; scanStart: number; scanEnd: number },
  { regions }: MarkdownSourceSidecar,
): string {
  const named = entity.region ?? entity.meta.region ?? '';
  if (REGION_KINDS.has(named)) return named;
  const region = regions[countBefore(regions, entity.scanStart + 1, ({ scanEnd }) => scanEnd)];
  return region && region.scanStart < entity.scanEnd ? region.kind : 'text';
}

function segmentsOver(
  segments: MarkdownSourceSegment[],
  space: 'scan' | 'source',
  start: number,
  end: number,
) {
  return segments.slice(
    countBefore(segments, start + 1, (segment) => segment[`${space}End`]),
    countBefore(segments, end, (segment) => segment[`${space}Start`]),
  );
}

/** The source range, when it maps character for character. */
function exactScanRange({ sourceStart, sourceEnd }: StoredPlace, { sourceMap }: MarkdownSourceSidecar) {
  const segments = segmentsOver(sourceMap, 'source', sourceStart, sourceEnd);
  let covered = sourceStart;
  for (const segment of segments) {
    const isOneForOne = segment.scanEnd - segment.scanStart === segment.sourceEnd - segment.sourceStart;
    if (!segment.exact || !isOneForOne || segment.sourceStart > covered) return null;
    covered = segment.sourceEnd;
  }
  const last = segments.at(-1);
  if (!last || covered < sourceEnd) return null;
  return {
    scanStart: segments[0].scanStart + sourceStart - segments[0].sourceStart,
    scanEnd: last.scanEnd - (last.sourceEnd - sourceEnd),
  };
}

function isBrokenOnlyByMarks(
  { startOffset, endOffset }: StoredPlace,
  { sourceMap }: MarkdownSourceSidecar,
  source: string,
) {
  let covered = startOffset;
  let previous: MarkdownSourceSegment | undefined;
  for (const segment of segmentsOver(sourceMap, 'scan', startOffset, endOffset)) {
    if ((!segment.exact && segment.text === undefined) || segment.scanStart > covered) return false;
    if (previous && segment.sourceStart < previous.sourceEnd) return false;
    if (previous && !ONLY_MARKS.test(source.slice(previous.sourceEnd, segment.sourceStart))) return false;
    covered = segment.scanEnd;
    previous = segment;
  }
  return previous !== undefined && covered >= endOffset;
}

export function mapMarkdownEntityToScan(
  entity: StoredPlace,
  scanText: string,
  sidecar: MarkdownSourceSidecar,
  source: string,
) {
  const holdsText = (start: number, end: number) =>
    entity.sourceExact !== false && scanText.slice(start, end) === entity.text;
  const exact = exactScanRange(entity, sidecar);
  if (exact && holdsText(exact.scanStart, exact.scanEnd)) return { ...exact, sourceExact: true };
  const { startOffset: scanStart, endOffset: scanEnd } = entity;
  return {
    scanStart,
    scanEnd,
    sourceExact: holdsText(scanStart, scanEnd) && isBrokenOnlyByMarks(entity, sidecar, source),
  };
}
