/** The first index below `count` that passes, where all after it pass too; `count` when none does. */
export function firstPassing(count: number, passes: (index: number) => boolean): number {
  let low = 0;
  let high = count;
  while (low < high) {
    // A shift would turn the count that a damaged file names into a negative one.
    const middle = Math.floor((low + high) / 2);
    if (passes(middle)) high = middle;
    else low = middle + 1;
  }
  return low;
}
