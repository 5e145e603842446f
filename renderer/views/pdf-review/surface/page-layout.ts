// Where the pages stand in their column, in pixels. Worked out, never read from the screen.
import type { PageView } from '#renderer/review/model/entities/pages/mask-boxes.ts';
import { displaySizeOf, pageViewOf } from '#renderer/review/pages/overlay/overlay-boxes.ts';
import type { MetricsByPage } from '#renderer/review/pages/surface-contract.ts';
import type { Size } from '#shared/geometry/boxes.ts';

/** Above each page, with its number in it. */
export const PAGE_GAP = 32;
export const SIDE_MARGIN = 24;
const A4: Size = { width: 595, height: 842 };

export interface PageFrame extends Size {
  pageNumber: number;
  top: number;
  view: PageView;
}

export interface PageLayout extends Size {
  frames: PageFrame[];
}

/** A page that hasn't been measured is taken to be like the one before it. */
export function layoutPages(
  pageNumbers: readonly number[],
  metrics: MetricsByPage,
  zoom: number,
  rotations: Readonly<Record<number, number>> = {},
): PageLayout {
  let size: Size = Object.values(metrics)[0] ?? A4;
  let bottom = 0;
  let widest = 0;
  const frames = pageNumbers.map((pageNumber) => {
    size = metrics[pageNumber] ?? size;
    const view = pageViewOf(size, zoom, rotations[pageNumber]);
    const frame = { pageNumber, view, top: Math.ceil(bottom + PAGE_GAP), ...displaySizeOf(view) };
    bottom = frame.top + frame.height;
    widest = Math.max(widest, frame.width);
    return frame;
  });
  return { frames, width: Math.ceil(widest) + 2 * SIDE_MARGIN, height: Math.ceil(bottom) + SIDE_MARGIN };
}

/** The page at this height of the column; a gap belongs to the page below it. */
export function frameAt({ frames }: PageLayout, y: number): PageFrame | undefined {
  return frames.find(({ top, height }) => top + height > y) ?? frames.at(-1);
}

/** The height in the new layout of what stood at `y` in the old one. */
export function samePlaceIn(layout: PageLayout, earlier: PageLayout, y: number): number {
  const old = frameAt(earlier, y);
  const frame =
    old && (layout.frames.find(({ pageNumber }) => pageNumber >= old.pageNumber) ?? layout.frames.at(-1));
  if (!old || !frame) return y;
  if (frame.pageNumber !== old.pageNumber) return frame.top - PAGE_GAP;
  return frame.top + (y < old.top ? y - old.top : ((y - old.top) * frame.height) / old.height);
}
