// What a review masked when its copy left: of each text a hash, and how often. The page takes it, and both sides ask
// whether more is masked by now. What the user leaves readable for somebody else makes no copy wrong.

import { fnv1aBase36 } from '../fnv-hash.ts';

export function printOfMasked(masked: readonly string[]): string {
  const counts = new Map<string, number>();
  // Counted by hash: of a long list two texts may share one, and would else pass for more than they were.
  for (const hash of masked.map(fnv1aBase36)) counts.set(hash, (counts.get(hash) ?? 0) + 1);
  return [...counts].map((entry) => entry.join(':')).join(' ');
}

const countsOf = (print: string) =>
  print.split(' ').map((entry) => {
    const [hash = '', count] = entry.split(':');
    return [hash, Number(count)] as const;
  });

/** Without a print from before nobody knows, so that it may be more. */
export function masksMore(print: string, before = ''): boolean {
  const known = new Map(countsOf(before));
  return countsOf(print).some(([hash, count]) => count > (known.get(hash) ?? 0));
}
