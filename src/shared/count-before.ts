import { firstPassing } from './first-passing.ts';

/** How many items of an ascending list stand before a place. */
export function countBefore<T>(items: ArrayLike<T>, place: number, placeOf: (item: T) => number): number {
  return firstPassing(items.length, (index) => placeOf(items[index]) >= place);
}
