// Pixels in memory, and the two things done to them: cutting a line out, and turning them into a model's input.
import { isRed, type TwoViews } from '#main/ocr/runner/red-glass.ts';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { Point, Size } from '#shared/geometry/boxes.ts';
import { clamp } from '#shared/numbers.ts';

/** Three bytes a pixel, row by row. */
export type Raster = TwoViews;

/** Per channel in the models' order: blue, green, red. */
export interface Normalisation {
  mean: readonly number[];
  std: readonly number[];
}

/** Of the way from black to white. The soft edges of print reach into the greys of a watermark. */
const PRINT_ENDS = 0.45;
const PALE_FROM = 0.65;

function distance(a: Point, b: Point): number {
  return Math.hypot(a[0] - b[0], a[1] - b[1]);
}

export function rowsOf({ data, width, isGrey }: Raster, top: number, bottom: number): Raster {
  return { data: data.subarray(top * width * 3, bottom * width * 3), width, height: bottom - top, isGrey };
}

/** With a border in the colour of the paper. */
export function withMargin(image: Raster, margin: number): Raster {
  const width = image.width + 2 * margin;
  const height = image.height + 2 * margin;
  const data = new Uint8Array(3 * width * height).fill(greyLevels(greysOf(image))(0.5));
  for (let row = 0; row < image.height; row++) {
    data.set(rowsOf(image, row, row + 1).data, 3 * ((row + margin) * width + margin));
  }
  return { data, width, height };
}

/** Turned clockwise by a quarter. */
export function turnedRaster({ data, width, height, isGrey }: Raster): Raster {
  const out = new Uint8Array(data.length);
  for (let y = 0, from = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const to = (x * height + height - 1 - y) * 3;
      for (let channel = 0; channel < 3; channel++) out[to + channel] = data[from++];
    }
  }
  return { data: out, width: height, height: width, isGrey };
}

/** A page that lies askew by an angle in radians, as if it lay straight, and the way back for a point. */
export function straightened(
  page: Raster,
  angle: number,
): { image: Raster; inPage: (point: Point) => Point } {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const width = page.width * cos + page.height * Math.abs(sin);
  const height = page.height * cos + page.width * Math.abs(sin);
  const inPage = ([x, y]: Point): Point => {
    const [across, down] = [x - width / 2, y - height / 2];
    return [page.width / 2 + across * cos - down * sin, page.height / 2 + across * sin + down * cos];
  };
  return { image: cropQuad(page, cornersOf({ x: 0, y: 0, width, height }).map(inPage)), inPage };
}

export function greysOf({ data, width, height }: Raster): Uint8Array {
  const greys = new Uint8Array(width * height);
  for (let at = 0; at < greys.length; at++)
    greys[at] = 0.299 * data[3 * at] + 0.587 * data[3 * at + 1] + 0.114 * data[3 * at + 2];
  return greys;
}

export function inGreys(image: Raster): Raster {
  return image.isGrey ? image : ofChannel(image, 1);
}

export function withoutRed(image: Raster): Raster {
  return ofChannel(image, 0);
}

/** Of its pixels. */
export function redShare(image: Raster): number {
  if (image.isGrey) return 0;
  let red = 0;
  for (let from = 0; from < image.data.length; from += 3) if (isRed(image, from)) red++;
  return (3 * red) / image.data.length;
}

function ofChannel({ data, width, height }: Raster, channel: number): Raster {
  const out = new Uint8Array(data.length);
  for (let at = 0; at < out.length; at += 3) out[at] = out[at + 1] = out[at + 2] = data[at + channel];
  return { data: out, width, height, isGrey: true };
}

/** Answers the grey that a share of the pixels is darker than. */
export function greyLevels(greys: Uint8Array): (share: number) => number {
  const counts = new Uint32Array(256);
  for (const grey of greys) counts[grey]++;
  return (share) => {
    let rest = share * greys.length;
    return counts.findIndex((count) => {
      rest -= count;
      return rest < 0;
    });
  };
}

/** In greys, with white in place of what is much paler than print, such as a watermark. */
export function darkInk(image: Raster): Raster {
  const { data, width, height } = image;
  const greys = greysOf(image);
  const [black, white] = [0.005, 0.5].map(greyLevels(greys));
  const fading = new Uint8Array(256).map((_, grey) => {
    const paleness = (grey - black) / Math.max(1, white - black);
    const share = clamp((paleness - PRINT_ENDS) / (PALE_FROM - PRINT_ENDS), 0, 1);
    return grey + (Math.max(grey, white) - grey) * share;
  });
  const out = new Uint8Array(data.length);
  for (let at = 0; at < greys.length; at++) out.fill(fading[greys[at]], 3 * at, 3 * at + 3);
  return { data: out, width, height };
}

export function sizeOfQuad([a, b, c, d]: readonly Point[]): Size {
  // A whole number of pixels at a slant may come out a trace smaller.
  return {
    width: Math.trunc(Math.max(distance(a, b), distance(d, c)) + 1e-6),
    height: Math.trunc(Math.max(distance(a, d), distance(b, c)) + 1e-6),
  };
}

/** The content of a quadrilateral as an upright image whose top left corner is the first point. */
export function cropQuad(
  { data, width: sourceWidth, height: sourceHeight, isGrey }: Raster,
  quad: readonly Point[],
  scale = 1,
): Raster {
  const { width, height } = sizeOfQuad(quad.map(([x, y]): Point => [x * scale, y * scale]));
  const [a, b, c, d] = quad;
  const out = new Uint8Array(width * height * 3);
  let at = 0;
  for (let row = 0; row < height; row++) {
    const down = (row + 0.5) / height;
    const startX = a[0] + (d[0] - a[0]) * down;
    const startY = a[1] + (d[1] - a[1]) * down;
    const stepX = (b[0] + (c[0] - b[0]) * down - startX) / width;
    const stepY = (b[1] + (c[1] - b[1]) * down - startY) / width;
    for (let column = 0.5; column < width; column++) {
      const x = Math.min(sourceWidth - 1, Math.max(0, startX + stepX * column - 0.5));
      const y = Math.min(sourceHeight - 1, Math.max(0, startY + stepY * column - 0.5));
      const fx = x - (x | 0);
      const fy = y - (y | 0);
      const first = ((y | 0) * sourceWidth + (x | 0)) * 3;
      const right = fx > 0 ? 3 : 0;
      const below = fy > 0 ? sourceWidth * 3 : 0;
      for (let from = first; from < first + 3; from++) {
        const upper = data[from] + (data[from + right] - data[from]) * fx;
        const lower = data[from + below] + (data[from + below + right] - data[from + below]) * fx;
        out[at++] = upper + (lower - upper) * fy + 0.5;
      }
    }
  }
  return { data: out, width, height, isGrey };
}

/** Each column begins at a height of its own, and what lies beyond the image is its edge once more. */
export function cropColumns(
  { data, width: sourceWidth, height: sourceHeight, isGrey }: Raster,
  left: number,
  { width, height }: Size,
  topOf: (column: number) => number,
): Raster {
  const out = new Uint8Array(3 * width * height);
  for (let column = 0; column < width; column++) {
    const x = clamp(left + column, 0, sourceWidth - 1);
    const top = topOf(column);
    for (let row = 0; row < height; row++) {
      const y = clamp(top + row, 0, sourceHeight - 1);
      const share = y - Math.floor(y);
      const upper = 3 * (Math.floor(y) * sourceWidth + x);
      const lower = 3 * (Math.ceil(y) * sourceWidth + x);
      const to = 3 * (row * width + column);
      for (let channel = 0; channel < 3; channel++)
        out[to + channel] = data[upper + channel] * (1 - share) + data[lower + channel] * share + 0.5;
    }
  }
  return { data: out, width, height, isGrey };
}

/** Resized, normalised and channel first; the columns from `size.width` to `paddedWidth` stay zero. */
export function toModelInput(
  { data, width: sourceWidth, height: sourceHeight }: Raster,
  { width, height }: Size,
  { mean, std }: Normalisation,
  paddedWidth = width,
): Float32Array {
  const out = new Float32Array(3 * height * paddedWidth);
  const xs = samplePositions(sourceWidth, width);
  const ys = samplePositions(sourceHeight, height);
  for (let channel = 0; channel < 3; channel++) {
    const gain = 1 / (255 * std[channel]);
    const offset = mean[channel] / std[channel];
    for (let row = 0; row < height; row++) {
      const fy = ys[row] - (ys[row] | 0);
      const rowStart = (ys[row] | 0) * sourceWidth * 3 + 2 - channel;
      const below = fy > 0 ? sourceWidth * 3 : 0;
      const target = (channel * height + row) * paddedWidth;
      for (let column = 0; column < width; column++) {
        const x = xs[column];
        const fx = x - (x | 0);
        const from = rowStart + (x | 0) * 3;
        const next = fx > 0 ? from + 3 : from;
        const upper = data[from] + (data[next] - data[from]) * fx;
        const lower = data[from + below] + (data[next + below] - data[from + below]) * fx;
        out[target + column] = (upper + (lower - upper) * fy) * gain - offset;
      }
    }
  }
  return out;
}

function samplePositions(sourceLength: number, length: number): Float64Array {
  return new Float64Array(length).map((_, index) =>
    Math.min(sourceLength - 1, Math.max(0, ((index + 0.5) * sourceLength) / length - 0.5)),
  );
}
