/** How many items of an ascending list stand before a place. */
export function countBefore<T>(items: ArrayLike<T>, place: number, placeOf: (item: T) => number): number {
  let low = 0;
  let high = items.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (placeOf(items[middle]) < place) low = middle + 1;
    else high = middle;
  }
  return low;
}
