// Two-valued images, and the few operations of the vision library that the seal search uses on them.
import { createRequire } from 'node:module';
import { lazily } from '#main/base/lazily.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';

type Cv = typeof import('@techstark/opencv-js');
type Mat = InstanceType<Cv['Mat']>;

/** A byte a pixel, 0 or 255. */
export interface Mask extends Size {
  data: Uint8Array;
}

export interface Circle {
  x: number;
  y: number;
  radius: number;
}

export interface CircleSearch {
  minRadius: number;
  maxRadius: number;
  votes: number;
}

/** How many pixels of a box inside the mask are set. */
export function countIn({ data, width }: Mask, box: Rect): number {
  let count = 0;
  for (let y = box.y; y < box.y + box.height; y++) {
    for (let at = y * width + box.x, end = at + box.width; at < end; at++) if (data[at]) count++;
  }
  return count;
}

export function cropOf({ data, width }: Mask, box: Rect): Mask {
  const crop = new Uint8Array(box.width * box.height);
  for (let row = 0; row < box.height; row++) {
    const start = (box.y + row) * width + box.x;
    crop.set(data.subarray(start, start + box.width), row * box.width);
  }
  return { data: crop, width: box.width, height: box.height };
}

/** The bounds of the set pixels in a box, if there are any. */
export function boundsIn({ data, width }: Mask, box: Rect): Rect | undefined {
  let [left, right, top, bottom] = [width, -1, -1, -1];
  for (let y = box.y; y < box.y + box.height; y++) {
    for (let x = box.x; x < box.x + box.width; x++) {
      if (!data[y * width + x]) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
      if (top < 0) top = y;
      bottom = y;
    }
  }
  return top < 0 ? undefined : { x: left, y: top, width: right - left + 1, height: bottom - top + 1 };
}

export class MaskOperations {
  readonly #cv: Cv;

  constructor(cv: Cv) {
    this.#cv = cv;
  }

  /** The library's images live outside the heap and must be freed by hand. */
  #with<T>(mask: Mask, work: (source: Mat, own: (mat?: Mat) => Mat) => T): T {
    const cv = this.#cv;
    const owned: Mat[] = [];
    const own = (mat = new cv.Mat()) => {
      owned.push(mat);
      return mat;
    };
    try {
      const source = own(new cv.Mat(mask.height, mask.width, cv.CV_8UC1));
      source.data.set(mask.data);
      return work(source, own);
    } finally {
      for (const mat of owned) mat.delete();
    }
  }

  /** With an elliptical kernel of the given size. */
  morph(mask: Mask, operation: 'MORPH_CLOSE' | 'MORPH_DILATE', size: number): Mask {
    const cv = this.#cv;
    return this.#with(mask, (source, own) => {
      const result = own();
      const kernel = own(cv.getStructuringElement(cv.MORPH_ELLIPSE, new cv.Size(size, size)));
      cv.morphologyEx(source, result, cv[operation], kernel);
      return { ...mask, data: result.data.slice() };
    });
  }

  /** Eight-connected; `area` counts the pixels of each. */
  components(mask: Mask): (Rect & { area: number })[] {
    return this.#with(mask, (source, own) => {
      const stats = own();
      const count = this.#cv.connectedComponentsWithStats(source, own(), stats, own(), 8, this.#cv.CV_32S);
      // The first is the background.
      return Array.from({ length: count - 1 }, (_, index) => {
        const [x, y, width, height, area] = stats.data32S.subarray((index + 1) * 5, (index + 2) * 5);
        return { x, y, width, height, area };
      });
    });
  }

  /** In the mask scaled to `size` without smoothing, so that thin rings survive. */
  circles(mask: Mask, size: Size, { minRadius, maxRadius, votes }: CircleSearch): Circle[] {
    const cv = this.#cv;
    return this.#with(mask, (source, own) => {
      const [voting, found] = [own(), own()];
      cv.resize(source, voting, new cv.Size(size.width, size.height), 0, 0, cv.INTER_NEAREST);
      cv.bitwise_not(voting, voting);
      cv.GaussianBlur(voting, voting, new cv.Size(5, 5), 1.2);
      cv.HoughCircles(voting, found, cv.HOUGH_GRADIENT, 1, 2 * minRadius, 50, votes, minRadius, maxRadius);
      return Array.from({ length: found.cols }, (_, index) => {
        const [x, y, radius] = found.data32F.subarray(index * 3, index * 3 + 3);
        return { x, y, radius };
      });
    });
  }
}

export const loadMaskOperations = lazily(
  () =>
    new Promise<MaskOperations>((resolve) => {
      // The module has a `then` that hands out the module again, so awaiting it would never end.
      const cv = createRequire(import.meta.url)('@techstark/opencv-js') as Cv & {
        then(ready: () => void): void;
      };
      cv.then(() => resolve(new MaskOperations(cv)));
    }),
);
