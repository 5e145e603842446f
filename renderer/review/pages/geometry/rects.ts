// Comparisons that also hold for rectangles given as shares of a page, whose areas lie below 1.
import {
  areaOf,
  bottomOf,
  intersectionArea,
  intersectionOf,
  isValidRect,
  rightOf,
} from '#shared/geometry/box-math.ts';
import type { PageBox, Rect, Size } from '#shared/geometry/boxes.ts';

export function overlapsSmallerArea(a: PageBox, b: PageBox): boolean {
  const common = intersectionArea(a, b);
  return a.pageNumber === b.pageNumber && common > 0 && common / Math.min(areaOf(a), areaOf(b)) >= 0.35;
}

/** The share of `rect` under the others; where they overlap, it counts once. */
export function rectCoverageRatio(rect: Rect, covers: readonly Rect[]): number {
  if (!isValidRect(rect)) return 0;
  const clips = covers.flatMap((cover) => intersectionOf(rect, cover) ?? []).sort((a, b) => a.y - b.y);
  const cuts = [...new Set(clips.flatMap((clip) => [clip.x, rightOf(clip)]))].sort((a, b) => a - b);
  let area = 0;
  for (let at = 1; at < cuts.length; at++) {
    const middle = (cuts[at - 1] + cuts[at]) / 2;
    let reach = rect.y;
    for (const clip of clips) {
      if (clip.x > middle || rightOf(clip) < middle || bottomOf(clip) <= reach) continue;
      area += (cuts[at] - cuts[at - 1]) * (bottomOf(clip) - Math.max(reach, clip.y));
      reach = bottomOf(clip);
    }
  }
  return Math.min(1, area / areaOf(rect));
}

type TurnedSize = Size & { rotation?: number };

export function isSameAspectPage(a: TurnedSize, b: TurnedSize): boolean {
  if ((a.rotation ?? 0) !== (b.rotation ?? 0)) return false;
  if (Math.min(a.width, a.height, b.width, b.height) <= 0) return false;
  return Math.abs(b.width / b.height / (a.width / a.height) - 1) <= 0.025;
}

export function grownRect({ x, y, width, height }: Rect, margin: number): Rect {
  return { x: x - margin, y: y - margin, width: width + 2 * margin, height: height + 2 * margin };
}
