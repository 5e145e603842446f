/**
 * Reduces lists of numbers or boxes to plain results, and turns loosely typed input into finite
 * numbers first where needed. `median` sorts a copy, so the caller's order stays, and averages the
 * two middle values of an even count: 4, 1, 3, 2 gives 2.5, and an empty list gives 0.
 */
export function median(values: readonly number[]): number {
  if (values.length === 0) return 0;
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}

/** The finite numbers of a list, of a typed array, or of the one that an object carries as `value`. */
export function toNumberArray(value: unknown): number[] {
  // `Number` makes 0 of null and of an empty text, so those stay; undefined becomes NaN and drops
  // out, which shifts later positions.
  if (Array.isArray(value)) return value.map(Number).filter(Number.isFinite);
  if (ArrayBuffer.isView(value) && !(value instanceof DataView)) {
    return Array.from(value as unknown as ArrayLike<number | bigint>, Number).filter(Number.isFinite);
  }
  if (typeof value === 'object' && value !== null && 'value' in value) return toNumberArray(value.value);
  return [];
}

export interface PlainBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

export function boundingBoxOfBoxes(boxes: readonly PlainBox[]): PlainBox {
  // The first box replaces these infinities; without a box they would reach the result, so callers
  // need at least one.
  let left = Number.POSITIVE_INFINITY;
  let top = Number.POSITIVE_INFINITY;
  let right = Number.NEGATIVE_INFINITY;
  let bottom = Number.NEGATIVE_INFINITY;
  for (const box of boxes) {
    left = Math.min(left, box.x);
    top = Math.min(top, box.y);
    right = Math.max(right, box.x + box.width);
    bottom = Math.max(bottom, box.y + box.height);
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}
