import type { TextSpan } from '#shared/entities/pii-match.ts';

/** The first index below `count` that passes, where all after it pass too; `count` when none does. */
export function firstPassing(count: number, passes: (index: number) => boolean): number {
  let low = 0;
  let high = count;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (passes(middle)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Stretches that may overlap, found by the stretch that they reach into. */
export class SpanIndex<Item extends TextSpan> {
  readonly items: readonly Item[];
  readonly #furthestEnds: number[];

  constructor(items: readonly Item[]) {
    this.items = items.toSorted((a, b) => a.start - b.start);
    let furthest = -1;
    this.#furthestEnds = this.items.map(({ end }) => {
      furthest = Math.max(furthest, end);
      return furthest;
    });
  }

  *overlapping({ start, end }: TextSpan): Generator<Item> {
    const first = firstPassing(this.items.length, (index) => this.#furthestEnds[index] > start);
    for (let index = first; index < this.items.length && this.items[index].start < end; index++) {
      if (this.items[index].end > start) yield this.items[index];
    }
  }
}
