// Images are read upright, but a picture inside a document is masked as it is stored.
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import type { Point } from '#shared/geometry/boxes.ts';

interface BoxedLine {
  bbox: readonly Point[];
  charBoxes?: readonly { bbox: readonly Point[] }[];
}

/** Undoes the EXIF turn of `image` in the boxes of the lines that were read in it. */
export async function inStoredPixels<Line extends BoxedLine>(
  lines: readonly Line[],
  image: Uint8Array,
): Promise<readonly Line[]> {
  // What the library can't open, a BMP, has no EXIF.
  const {
    orientation = 1,
    width = 0,
    height = 0,
  } = (await imageLibrary(image)
    .metadata()
    .catch(() => null)) ?? {};
  if (orientation === 1) return lines;
  const stored = ([x, y]: Point): Point => {
    const [across, down] = orientation >= 5 ? [y, x] : [x, y];
    return [
      [2, 3, 7, 8].includes(orientation) ? width - across : across,
      [3, 4, 6, 7].includes(orientation) ? height - down : down,
    ];
  };
  return lines.map((line) => ({
    ...line,
    bbox: line.bbox.map(stored),
    ...(line.charBoxes && {
      charBoxes: line.charBoxes.map((box) => ({ ...box, bbox: box.bbox.map(stored) })),
    }),
  }));
}
