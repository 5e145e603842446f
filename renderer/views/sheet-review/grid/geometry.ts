// Where rows and columns lie, and which of them a viewport shows. Lengths are pixels on the screen.
import { clamp } from '#shared/numbers.ts';

/** Many files store the height of a single line for each row, which would cut off the end of an identity number. */
export const ROW_SIZES = { usual: 36, least: 36, most: 300 };
export const COLUMN_SIZES = { usual: 130, least: 70, most: 600 };
/** Browsers lay out nothing much higher. Beyond it one pixel of the scroll bar stands for several of the sheet. */
const MAX_CANVAS = 8_000_000;
const DRAWN_BEYOND = 120;
/** Frozen panes that take more of the viewport would leave no room to see the rest. */
const MAX_FROZEN_SHARE = 0.6;
/** Positions count from a near multiple of this: far out, the browser's lengths lose whole pixels. */
const ORIGIN_STEP = 100_000;

/** Where each line begins, and at the end where the last one ends. */
export type Offsets = Float64Array;

export function lineOffsets(
  count: number,
  stored: Readonly<Record<number, number>>,
  { usual, least, most }: typeof ROW_SIZES,
  scale: number,
): Offsets {
  const offsets = new Float64Array(count + 1);
  for (let line = 0; line < count; line++) {
    offsets[line + 1] = offsets[line] + Math.round(clamp(stored[line] ?? usual, least, most) * scale);
  }
  return offsets;
}

function lineAt(offsets: Offsets, position: number): number {
  let [low, high] = [0, offsets.length - 2];
  while (low < high) {
    const middle = (low + high + 1) >> 1;
    if (offsets[middle] <= position) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** One direction of a sheet in a viewport. */
export interface Axis {
  offsets: Offsets;
  /** The band of the heads. */
  head: number;
  viewport: number;
  frozen: number;
  canvas: number;
  factor: number;
}

export function axisOf(offsets: Offsets, head: number, viewport: number, wantedFrozen: number): Axis {
  const count = offsets.length - 1;
  const whole = head + offsets[count];
  const canvas = Math.min(whole, MAX_CANVAS);
  const fits = wantedFrozen < count && offsets[wantedFrozen] <= MAX_FROZEN_SHARE * (viewport - head);
  const factor = Math.max(1, (whole - viewport) / Math.max(1, canvas - viewport));
  return { offsets, head, viewport, frozen: fits ? wantedFrozen : 0, canvas, factor };
}

/** The lines from `first` to `last`. The position of each is its offset less `origin`. */
export interface LineRun {
  first: number;
  last: number;
  origin: number;
}

/** The frozen or the scrolling lines, clipped to `size` from `start` and moved by `shift`. */
export interface Band extends LineRun {
  start: number;
  size: number;
  shift: number;
}

/** `scrolled` counts in the sheet, not on the scroll bar. The scrolling band comes first. */
export function bandsOf({ offsets, head, viewport, frozen }: Axis, scrolled: number): Band[] {
  const held = offsets[frozen];
  const from = held + scrolled;
  const size = Math.max(0, viewport - head - held);
  const origin = from - (from % ORIGIN_STEP);
  const first = Math.max(frozen, lineAt(offsets, from - DRAWN_BEYOND));
  const last = lineAt(offsets, from + size + DRAWN_BEYOND);
  const scrolling = { first, last, origin, start: head + held, size, shift: origin - from };
  if (frozen === 0) return [scrolling];
  return [scrolling, { first: 0, last: frozen - 1, origin: 0, start: head, size: held, shift: 0 }];
}

export function screenPositionOf({ offsets, head, frozen }: Axis, scrolled: number, line: number): number {
  return head + offsets[line] - (line < frozen ? 0 : scrolled);
}

export function lineOnScreen({ offsets, head, frozen }: Axis, scrolled: number, position: number): number {
  const inSheet = position - head;
  return lineAt(offsets, frozen > 0 && inSheet < offsets[frozen] ? inSheet : inSheet + scrolled);
}

/** How far to scroll so that a line shows whole, with `margin` around it if it has to be moved. */
export function scrolledToShow(axis: Axis, scrolled: number, line: number, margin: number): number {
  const { offsets, head, viewport, frozen } = axis;
  if (line < frozen) return scrolled;
  const most = offsets[line] - offsets[frozen];
  const least = offsets[line + 1] - (viewport - head);
  if (least <= scrolled && scrolled <= most) return scrolled;
  return Math.max(0, margin > 0 || scrolled > most ? most - margin : Math.min(least, most));
}
