import { centreYOf, rightOf, unionRect, verticalOverlapRatio } from './box-math.ts';
import type { PageBox } from './boxes.ts';

const SAME_LINE_OVERLAP = 0.7;
const SAME_LINE_DISTANCE = 0.35;
const MIN_JOIN_GAP = 1.5;
/** In heights: the digits of a number may have a box each, and stand apart. */
const JOIN_GAP = 3;

/**
 * The boxes of one finding: those that follow each other on a line become one. Gaps in its mask would tell how the text
 * below is made up, and would cut its pseudonym.
 */
export function joinBoxesByLine<Box extends PageBox>(boxes: readonly Box[]): Box[] {
  const lines: Box[][] = [];
  for (const box of boxes.toSorted((a, b) => a.y - b.y || a.x - b.x)) {
    const line = lines.find(([first]) => standOnOneLine(first!, box));
    if (line) line.push(box);
    else lines.push([box]);
  }
  return lines.flatMap((line) => {
    const joined: Box[] = [];
    for (const box of line.sort((a, b) => a.x - b.x)) {
      const previous = joined.at(-1);
      const limit = previous && Math.max(MIN_JOIN_GAP, JOIN_GAP * Math.min(previous.height, box.height));
      // An ellipse around two masks would leave their corners open.
      const isRound = [previous, box].some((part) => part?.shape === 'circle');
      if (previous && !isRound && box.x - rightOf(previous) <= limit!)
        joined.splice(-1, 1, { ...previous, ...unionRect(previous, box) });
      else joined.push(box);
    }
    return joined;
  });
}

function standOnOneLine(first: PageBox, second: PageBox): boolean {
  const distance = Math.abs(centreYOf(first) - centreYOf(second));
  return (
    verticalOverlapRatio(first, second) >= SAME_LINE_OVERLAP &&
    distance <= SAME_LINE_DISTANCE * Math.min(first.height, second.height)
  );
}
