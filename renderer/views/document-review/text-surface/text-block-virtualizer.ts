// Cuts a long text into blocks and keeps their heights, so that only those near the view need to be drawn.
import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';

const BLOCK_LENGTH = 4096;
const ROW_HEIGHT = 24;
const LEAST_OVERSCAN = 480;
/** Above the first block and below the last. */
export const PAPER_PADDING = 28;

export class TextBlockVirtualizer {
  readonly blocks: TextSpan[];
  readonly heights: number[];
  /** One more than there are blocks. */
  tops: number[] = [];

  constructor(
    text: string,
    contentWidth: number,
    protectedRanges: readonly TextSpan[] = [],
    measureLine = (line: string) => line.length * 8,
  ) {
    this.blocks = cutBlocks(text, protectedRanges);
    const rowsOf = (line: string) => Math.max(1, Math.ceil(measureLine(line) / Math.max(1, contentWidth)));
    this.heights = this.blocks.map(({ start, end }) => {
      const lines = text.slice(start, text[end - 1] === '\n' ? end - 1 : end).split('\n');
      return lines.reduce((rows, line) => rows + rowsOf(line), 0) * ROW_HEIGHT;
    });
    this.rebuildTops();
  }

  rebuildTops(): void {
    this.tops = [0];
    for (const height of this.heights) this.tops.push(this.height + height);
  }

  get height(): number {
    return this.tops[this.tops.length - 1];
  }

  top(index: number): number {
    return this.tops[index] ?? 0;
  }

  /** Answers whether a height changed. */
  measure(measured: readonly { index: number; height: number }[]): boolean {
    let hasChanged = false;
    for (const { index, height } of measured) {
      if (!(index in this.heights) || !Number.isFinite(height) || height < 0) continue;
      const kept = Math.max(ROW_HEIGHT, height);
      if (Math.abs(kept - this.heights[index]) < 1) continue;
      this.heights[index] = kept;
      hasChanged = true;
    }
    if (hasChanged) this.rebuildTops();
    return hasChanged;
  }

  blockAtOffset(offset: number): number {
    return this.#firstBlock((index) => this.blocks[index].end > offset);
  }

  blockAtTop(position: number): number {
    return this.#firstBlock((index) => this.tops[index + 1] > position);
  }

  /** `last` is exclusive. */
  window(scrollTop: number, viewportHeight: number): { first: number; last: number } {
    const overscan = Math.max(LEAST_OVERSCAN, viewportHeight);
    return {
      first: this.blockAtTop(Math.max(0, scrollTop - PAPER_PADDING - overscan)),
      last: Math.min(this.blocks.length, this.blockAtTop(scrollTop + viewportHeight + overscan) + 1),
    };
  }

  #firstBlock(passes: (index: number) => boolean): number {
    return firstPassing(Math.max(0, this.blocks.length - 1), passes);
  }
}

function cutBlocks(text: string, protectedRanges: readonly TextSpan[]): TextSpan[] {
  const ranges = protectedRanges.filter(({ start, end }) => end > start).sort((a, b) => a.start - b.start);
  const blocks: TextSpan[] = [];
  let next = 0;
  for (let start = 0; start < text.length; ) {
    let end = Math.min(text.length, start + BLOCK_LENGTH);
    const lineBreak = text.slice(start, end).lastIndexOf('\n');
    if (lineBreak >= BLOCK_LENGTH / 2) end = start + lineBreak + 1;
    if (text[end - 1] === '\r' && text[end] === '\n') end++;
    if (end < text.length && /[\ud800-\udbff]/.test(text[end - 1])) end++;
    for (; next < ranges.length && ranges[next].start < end; next++) {
      end = Math.min(text.length, Math.max(end, ranges[next].end));
    }
    blocks.push({ start, end });
    start = end;
  }
  return blocks;
}
