import type { TextSpan } from '#shared/entities/pii-match.ts';
import { firstPassing } from '#shared/first-passing.ts';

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
