export type Rotation = 0 | 90 | 180 | 270;

/** Turns any value to the nearest quarter turn; what is not a finite number counts as upright. */
export function normalizeRotation(value: unknown): Rotation {
  const degrees = Number(value);
  if (!Number.isFinite(degrees)) return 0;
  const quarters = Math.round(degrees / 90) % 4;
  return (((quarters + 4) % 4) * 90) as Rotation;
}

export function addRotations(first: unknown, second: unknown): Rotation {
  return normalizeRotation(normalizeRotation(first) + normalizeRotation(second));
}

/** Width and height are those of the unrotated page. */
export function transformPointFromRotatedToOriginal(
  x: number,
  y: number,
  rotation: number,
  width: number,
  height: number,
): [number, number] {
  if (rotation === 90) return [y, height - x];
  if (rotation === 180) return [width - x, height - y];
  if (rotation === 270) return [width - y, x];
  return [x, y];
}
