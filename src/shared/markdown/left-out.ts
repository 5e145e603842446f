import { firstPassing } from '../first-passing.ts';
import type { MarkdownRegion, MarkdownSourceSidecar } from './source-sidecar.ts';

/** What the reading of today has of a source, and an earlier one lacked: comments, words behind a fence and the like. */
export function regionsLeftOut(
  { regions, blockers }: Pick<MarkdownSourceSidecar, 'regions' | 'blockers'>,
  today: Pick<MarkdownSourceSidecar, 'regions'>,
): MarkdownRegion[] {
  const known = [...regions, ...blockers].sort((a, b) => a.sourceStart - b.sourceStart);
  let end = 0;
  const ends = known.map(({ sourceEnd }) => {
    end = Math.max(end, sourceEnd);
    return end;
  });
  return today.regions.filter(({ sourceStart }) => {
    const before = firstPassing(known.length, (index) => known[index].sourceStart > sourceStart) - 1;
    return !(ends[before] > sourceStart);
  });
}
