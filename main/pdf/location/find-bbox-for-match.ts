// The boxes of a match that `PdfProcessor` has found on a page. For callers outside the application: its own documents
// have blocks that know where they come from, or `find-bbox-in-page.ts`.
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import {
  type BlockSegment,
  boxesOfLine,
  boxOfSegment,
  nearest,
  occurrencesOf,
  otherBlocks,
  placeInPageText,
  segmentsInRange,
  segmentsOfStream,
  spacelessStream,
  wholeOccurrences,
  withoutSpace,
} from './block-segments.ts';
import { subBoxGapFactor } from './sub-boxes.ts';

const SAME_LINE = 5;

type Match = Pick<PIIMatch, 'type' | 'original' | 'position'>;
type Blocks = readonly PdfTextBlock[];

export function findBboxForMatch(match: Match, blocks: Blocks, pageText: string): Rect[] | undefined {
  const { start, end } = match.position;
  const whole = nearest(wholeOccurrences(match.original, blocks), (found) => found.start, start);
  if (whole) return [boxOfSegment(whole)];
  const spaced = findBboxForMatchNormalized(match, blocks);
  if (spaced?.length) return spaced;
  if (start < 0 || end > pageText.length) return undefined;
  const segments = segmentsInRange(placeInPageText(blocks), start, end);
  if (segments.length === 0) return undefined;
  return buildBboxesFromBlockSegments(segments, match.type, match.original, blocks);
}

/** Finds the text whatever white space and block borders lie in it. */
export function findBboxForMatchNormalized(
  { type, original, position }: Match,
  blocks: Blocks,
): Rect[] | undefined {
  const target = withoutSpace(original);
  const stream = spacelessStream(blocks);
  const middleOf = (at: number) =>
    (stream.units[at].flowOffset + stream.units[at + target.length - 1].flowOffset + 1) / 2;
  const hit = nearest(occurrencesOf(target, stream.text), middleOf, (position.start + position.end) / 2);
  if (hit === undefined) return undefined;
  return buildBboxesFromBlockSegments(segmentsOfStream(stream, hit, target.length), type, original, blocks);
}

/** For a match whose position can't be trusted: the first place of its text. */
export function findBboxForMatchFuzzy(match: Match, blocks: Blocks, pageText: string): Rect[] | undefined {
  let start = pageText.indexOf(match.original);
  if (start < 0) {
    const hit = withoutSpace(pageText).indexOf(withoutSpace(match.original));
    start = [...pageText.matchAll(/\S/g)][hit]?.index ?? -1;
  }
  if (start < 0) return undefined;
  return findBboxForMatch(
    { ...match, position: { start, end: start + match.original.length } },
    blocks,
    pageText,
  );
}

export function buildBboxesFromBlockSegments(
  segments: readonly BlockSegment[],
  type: string,
  text: string,
  blocks: Blocks,
): Rect[] {
  const sorted = segments.toSorted(({ block: a }, { block: b }) =>
    Math.abs(a.y - b.y) < SAME_LINE ? a.x - b.x : a.y - b.y,
  );
  const lines: BlockSegment[][] = [];
  sorted.forEach((segment, index) => {
    if (index > 0 && Math.abs(segment.block.y - sorted[index - 1].block.y) < SAME_LINE)
      lines.at(-1)!.push(segment);
    else lines.push([segment]);
  });
  const obstacles = otherBlocks(blocks, segments);
  return lines.flatMap((line) => boxesOfLine(line, subBoxGapFactor(type, text), obstacles));
}
