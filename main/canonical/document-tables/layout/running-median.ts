import { countBefore } from '#shared/count-before.ts';
import { median } from '#shared/numbers.ts';

/** Keeps its numbers in order, so that a new one costs no sorting. */
export class RunningMedian {
  value = 0;
  readonly #sorted: number[] = [];

  add(value: number): void {
    this.#sorted.splice(
      countBefore(this.#sorted, value, (item) => item),
      0,
      value,
    );
    const middle = this.#sorted.length / 2;
    this.value = median(this.#sorted.slice(Math.ceil(middle) - 1, Math.floor(middle) + 1));
  }

  addAll(other: RunningMedian): void {
    for (const value of other.#sorted) this.add(value);
  }
}
