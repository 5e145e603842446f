/**
 * Tells whether a page begins strictly inside a span. The page starts are sorted once, so that a document
 * of many pages costs no walk over all of them for each value found.
 */
export function pageStartTest(
  pageStarts: readonly number[] | undefined,
): (start: number, end: number) => boolean {
  if (!pageStarts?.length) return () => false;
  const sorted = [...pageStarts].sort((a, b) => a - b);
  return (start, end) => {
    let low = 0;
    let high = sorted.length;
    while (low < high) {
      const middle = (low + high) >>> 1;
      if (sorted[middle] > start) high = middle;
      else low = middle + 1;
    }
    return low < sorted.length && sorted[low] < end;
  };
}
