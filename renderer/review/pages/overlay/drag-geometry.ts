// Where a dragged box stands. All in pixels from the top left of the page as it is on the screen.
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import type { Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';

export const HANDLES = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'] as const;
export type Handle = (typeof HANDLES)[number];
const LEAST_SIDE = 6;
/** A smaller shape was not meant to be one. */
export const LEAST_DRAWN = 8;

/** Between the corners of a short word, further handles would hide it. */
const ROOM_FOR_MIDDLE = 48;

export function handlesWithRoom({ width, height }: Rect): readonly Handle[] {
  return HANDLES.filter((handle) => {
    if (handle === 'n' || handle === 's') return width >= ROOM_FOR_MIDDLE;
    return handle.length === 2 || height >= ROOM_FOR_MIDDLE;
  });
}

export function handlePoint({ x, y, width, height }: Rect, handle: Handle): Point {
  const along = (low: string, high: string) => (handle.includes(low) ? 0 : handle.includes(high) ? 1 : 0.5);
  return [x + along('w', 'e') * width, y + along('n', 's') * height];
}

export function movedRect(start: Rect, [dx, dy]: Point, page: Size): Rect {
  const width = Math.min(start.width, page.width);
  const height = Math.min(start.height, page.height);
  const x = clamp(start.x + dx, 0, page.width - width);
  return { x, y: clamp(start.y + dy, 0, page.height - height), width, height };
}

/** The sides that the handle doesn't name stay where they are. */
export function resizedRect(start: Rect, handle: Handle, [dx, dy]: Point, page: Size): Rect {
  let [left, top, right, bottom] = [start.x, start.y, start.x + start.width, start.y + start.height];
  if (handle.includes('w')) left = clamp(left + dx, 0, right - LEAST_SIDE);
  if (handle.includes('e')) right = clamp(right + dx, left + LEAST_SIDE, page.width);
  if (handle.includes('n')) top = clamp(top + dy, 0, bottom - LEAST_SIDE);
  if (handle.includes('s')) bottom = clamp(bottom + dy, top + LEAST_SIDE, page.height);
  return { x: left, y: top, width: right - left, height: bottom - top };
}

export function drawnRect(from: Point, to: Point, page: Size): Rect {
  return boundsOfPoints([from, to].map(([x, y]) => [clamp(x, 0, page.width), clamp(y, 0, page.height)]));
}

export function outlinePath({ x, y, width, height }: Rect, shape?: string): string {
  if (shape !== 'circle') return `M${x} ${y}h${width}v${height}h${-width}z`;
  const arc = `a${width / 2} ${height / 2} 0 1 0`;
  return `M${x} ${y + height / 2}${arc} ${width} 0${arc} ${-width} 0z`;
}
