// Ranges of the blocks of a page, and the searches that find them. All offsets count UTF-16 units.
import { vectorCellKey } from '#main/canonical/pdf/line-assembly.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { mergeAdjacentSubBoxes, sliceBlockByCharWidth } from './sub-boxes.ts';

const SAME_HEIGHT = 2;

export interface BlockSegment {
  block: PdfTextBlock;
  from: number;
  to: number;
}

/** A block with where its text starts in the page text. */
export interface PlacedBlock {
  block: PdfTextBlock;
  start: number;
}

/** The blocks' texts one after another, in a form that can be searched. */
export interface BlockStream {
  text: string;
  /** For each unit of the text: its block, its index there, and the count of all units of the blocks before it. */
  units: { block: PdfTextBlock; index: number; flowOffset: number }[];
}

export const withoutSpace = (text: string): string => text.replace(/\s/g, '');

/** Overlapping ones included. */
export function occurrencesOf(wanted: string, text: string): number[] {
  const starts: number[] = [];
  if (!wanted) return starts;
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) starts.push(at);
  return starts;
}

/** The first of several that are equally near. */
export function nearest<T>(items: readonly T[], placeOf: (item: T) => number, wanted: number): T | undefined {
  const distance = (item: T) => Math.abs(placeOf(item) - wanted);
  return items.reduce<T | undefined>(
    (best, item) => (best === undefined || distance(item) < distance(best) ? item : best),
    undefined,
  );
}

/** As if their texts were joined without separators. */
export function placeInSequence(blocks: readonly PdfTextBlock[]): PlacedBlock[] {
  let end = 0;
  return blocks.map((block) => {
    end += block.text.length;
    return { block, start: end - block.text.length };
  });
}

export function placeInPageText(blocks: readonly PdfTextBlock[]): PlacedBlock[] {
  return placeInSequence(blocks).map(({ block, start }) => ({ block, start: block.textStart ?? start }));
}

export function segmentsInRange(blocks: readonly PlacedBlock[], from: number, to: number): BlockSegment[] {
  return blocks
    .map(({ block, start }) => ({
      block,
      from: Math.max(0, from - start),
      to: Math.min(block.text.length, to - start),
    }))
    .filter((segment) => segment.to > segment.from);
}

/** Every place where one block holds the whole text: a line may name the same person twice. */
export function wholeOccurrences(text: string, blocks: readonly PdfTextBlock[]) {
  return placeInPageText(blocks).flatMap(({ block, start }) =>
    occurrencesOf(text, block.text).map((from) => ({
      block,
      from,
      to: from + text.length,
      start: start + from,
    })),
  );
}

export function streamOf(blocks: readonly PdfTextBlock[], formOf: (unit: string) => string): BlockStream {
  const stream: BlockStream = { text: '', units: [] };
  for (const { block, start } of placeInSequence(blocks)) {
    for (let index = 0; index < block.text.length; index++) {
      const form = formOf(block.text[index]);
      stream.text += form;
      while (stream.units.length < stream.text.length)
        stream.units.push({ block, index, flowOffset: start + index });
    }
  }
  return stream;
}

/** The blocks from top to bottom, without their white space. */
export function spacelessStream(blocks: readonly PdfTextBlock[]): BlockStream {
  const sorted = blocks.toSorted((a, b) => (Math.abs(a.y - b.y) <= SAME_HEIGHT ? a.x - b.x : a.y - b.y));
  return streamOf(sorted, withoutSpace);
}

/** One segment for each run of units that follow one another in a block. */
export function segmentsOfStream({ units }: BlockStream, start: number, length: number): BlockSegment[] {
  const segments: BlockSegment[] = [];
  for (const { block, index } of units.slice(start, start + length)) {
    const last = segments.at(-1);
    if (last?.block === block && last.to === index) last.to++;
    else segments.push({ block, from: index, to: index + 1 });
  }
  return segments;
}

export function boxOfSegment({ block, from, to }: BlockSegment): Rect {
  const { offset, width } = sliceBlockByCharWidth(block.text, from, to, block.width);
  return { x: block.x + offset, y: block.y, width: Math.max(1, width), height: block.height };
}

export function boxesOfLine(
  line: readonly BlockSegment[],
  gapFactor: number,
  obstacles: readonly Rect[],
): Rect[] {
  const boxes = line.map((segment) => ({ ...boxOfSegment(segment), cellKey: vectorCellKey(segment.block) }));
  return mergeAdjacentSubBoxes(boxes, gapFactor, obstacles);
}

/** The blocks with text that hold none of the segments. */
export function otherBlocks(
  blocks: readonly PdfTextBlock[],
  segments: readonly BlockSegment[],
): PdfTextBlock[] {
  const own = new Set(segments.map(({ block }) => block));
  return blocks.filter((block) => !own.has(block) && block.text.trim());
}
