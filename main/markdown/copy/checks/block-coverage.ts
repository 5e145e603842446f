// Looks for each unit only in the block that was written from it.
import type { MarkdownRenderCandidate, RenderedBlock } from '../records/render-candidate.ts';
import { type ExpectedUnit, inReadingOrder, structureForm } from './expected-units.ts';
import { readMarkdown } from './verification-text.ts';

type Placement = (units: readonly ExpectedUnit[], blockText: string) => ExpectedUnit[];

/** Each gives the units that it found a place for. */
const PLACEMENTS: readonly Placement[] = [
  placeInOrder,
  (units, blockText) => placeInOrder([...units].sort(inReadingOrder), blockText),
  placeLongestFirst,
];

/** The units that no block shows; nothing when the blocks say nothing certain. */
export function blockCoverageMissing(
  candidate: MarkdownRenderCandidate,
  units: readonly ExpectedUnit[],
): ExpectedUnit[] | undefined {
  const { blocks = [] } = candidate;
  const unitOf = new Map(units.map((unit) => [unit.unitId, unit]));
  if (blocks.length === 0 || unitOf.size < units.length || !standInOrder(blocks, candidate)) return undefined;
  const { textBetween } = readMarkdown(candidate);
  const covered = new Set<ExpectedUnit>();
  for (const { pageNumber, unitIds, start, end } of blocks) {
    const open = [...new Set(unitIds)]
      .flatMap((unitId) => unitOf.get(unitId) ?? [])
      .filter((unit) => unit.pageNumber === pageNumber && !covered.has(unit));
    for (const unit of bestPlacement(open, structureForm(textBetween(start, end)))) covered.add(unit);
  }
  return units.filter((unit) => !covered.has(unit));
}

function standInOrder(blocks: readonly RenderedBlock[], { pageSpans }: MarkdownRenderCandidate): boolean {
  const spans = new Map(pageSpans.map((span) => [span.pageNumber, span]));
  return blocks.every(({ pageNumber, start, end }, index) => {
    const span = spans.get(pageNumber);
    const previousEnd = blocks[index - 1]?.end ?? 0;
    return span && start >= Math.max(previousEnd, span.start) && end <= span.end && end > start;
  });
}

function bestPlacement(units: readonly ExpectedUnit[], blockText: string): readonly ExpectedUnit[] {
  let best: readonly ExpectedUnit[] = [];
  for (const place of PLACEMENTS) {
    const placed = place(units, blockText);
    if (placed.length > best.length) best = placed;
    if (best.length === units.length) break;
  }
  return best;
}

function placeInOrder(units: readonly ExpectedUnit[], blockText: string): ExpectedUnit[] {
  let cursor = 0;
  return units.filter(({ text }) => {
    const at = blockText.indexOf(text, cursor);
    if (at >= 0) cursor = at + text.length;
    return at >= 0;
  });
}

function placeLongestFirst(units: readonly ExpectedUnit[], blockText: string): ExpectedUnit[] {
  const taken = new Uint8Array(blockText.length);
  const cursors = new Map<string, number>();
  const byLength = [...units].sort((a, b) => b.text.length - a.text.length || a.index - b.index);
  return byLength.filter(({ text }) => {
    let at = blockText.indexOf(text, cursors.get(text));
    // What was taken before is at least as long: it can't lie between the two ends.
    while (at >= 0 && (taken[at] || taken[at + text.length - 1])) at = blockText.indexOf(text, at + 1);
    cursors.set(text, at < 0 ? blockText.length : at + text.length);
    if (at >= 0) taken.fill(1, at, at + text.length);
    return at >= 0;
  });
}
