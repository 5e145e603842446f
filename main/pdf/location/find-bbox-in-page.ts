// Estimates the boxes of a match on a page whose blocks don't say where they come from.
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import {
  type BlockSegment,
  boxesOfLine,
  boxOfSegment,
  nearest,
  occurrencesOf,
  otherBlocks,
  placeInSequence,
  segmentsInRange,
  segmentsOfStream,
  spacelessStream,
  wholeOccurrences,
  withoutSpace,
} from './block-segments.ts';
import { subBoxGapFactor } from './sub-boxes.ts';

const SAME_LINE = 5;
const MIN_REACH = 40;
const FALLBACK_HEIGHT = 20;
/** Headings stand higher than their text box says. */
const HEADING_HEIGHT = 24;
const HEADING_RISE = 5;

type Blocks = readonly PdfTextBlock[];

/** @param start,end In the page text. */
export function findBboxForMatchInPage(
  start: number,
  end: number,
  text: string,
  blocks: Blocks,
  pageText: string,
  type = '',
): Rect[] | undefined {
  const written = pageText.slice(Math.max(0, start), Math.max(0, end));
  const isSplit = /\s/.test(written) && withoutSpace(written) === withoutSpace(text);
  const whole = isSplit ? undefined : findInOneBlock(start, text, blocks);
  if (whole) return [whole];

  const gapFactor = subBoxGapFactor(type, text);
  const spaced = boxesByLine(findIgnoringSpace(start, end, text, blocks, pageText), gapFactor, blocks);
  if (spaced.length > 0) return spaced;

  const hit = nearest(occurrencesOf(text, blocks.map((block) => block.text).join('')), (at) => at, start);
  if (hit === undefined) return undefined;
  const segments = segmentsInRange(placeInSequence(blocks), hit, hit + text.length);
  return boxesByLine(segments, gapFactor, blocks).map((box) =>
    box.height >= HEADING_HEIGHT
      ? { ...box, y: box.y - HEADING_RISE, height: box.height + HEADING_RISE }
      : box,
  );
}

function findInOneBlock(start: number, text: string, blocks: Blocks): Rect | undefined {
  const candidates = wholeOccurrences(text, blocks);
  const found = nearest(candidates, (candidate) => candidate.start, start);
  if (!found) return undefined;
  // The only block that has the text may have another mention, while this one runs over several blocks.
  const isOnlyBlock = candidates.every(({ block }) => block === found.block);
  if (isOnlyBlock && Math.abs(found.start - start) > Math.max(MIN_REACH, 3 * text.length)) return undefined;
  const box = boxOfSegment(found);
  return box.height > 0 ? box : { ...box, height: FALLBACK_HEIGHT };
}

function findIgnoringSpace(
  start: number,
  end: number,
  text: string,
  blocks: Blocks,
  pageText: string,
): BlockSegment[] {
  const target = withoutSpace(text);
  const stream = spacelessStream(blocks);
  const lengthBefore = (offset: number) => withoutSpace(pageText.slice(0, Math.max(0, offset))).length;
  const middle = (lengthBefore(start) + lengthBefore(end)) / 2;
  const hit = nearest(occurrencesOf(target, stream.text), (at) => at + target.length / 2, middle);
  return hit === undefined ? [] : segmentsOfStream(stream, hit, target.length);
}

function boxesByLine(segments: readonly BlockSegment[], gapFactor: number, blocks: Blocks): Rect[] {
  const lines: BlockSegment[][] = [];
  for (const segment of segments) {
    const line = lines.find(([first]) => Math.abs(first.block.y - segment.block.y) < SAME_LINE);
    if (line) line.push(segment);
    else lines.push([segment]);
  }
  return lines.flatMap((line) => boxesOfLine(line, gapFactor, otherBlocks(blocks, line)));
}
