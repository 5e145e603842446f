import { boundsOfPoints } from '../geometry/box-math.ts';
import type { Rect } from '../geometry/boxes.ts';
import { applyTransform, multiplyPdfMatrices, type PdfMatrix } from './page-geometry.ts';

interface LyingText {
  transform: PdfMatrix;
  /** Both in units of the file, which a page may show larger. */
  width: number;
  height: number;
  /** How much taller the tallest character is than the first. */
  growth?: number;
  /** Each character stands below the one before it, with its middle on the line. */
  isVertical?: boolean;
}

/** The line on which a piece of text stands, in points of the page. */
export interface TextLine {
  /** Unit vector in which it is read. */
  direction: [across: number, down: number];
  origin: [x: number, y: number];
  length: number;
  fontHeight: number;
  isVertical: boolean;
}

export function lineOfItem(
  { transform, width, height, growth = 1, isVertical = false }: LyingText,
  toPage: Readonly<PdfMatrix>,
): TextLine {
  const [a, b, c, d, x, y] = multiplyPdfMatrices(toPage, transform);
  const [along, down] = isVertical ? [-c, -d] : [a, b];
  const scale = Math.max(1e-8, Math.hypot(along, down));
  return {
    direction: [along / scale, down / scale],
    origin: [x, y],
    length: (isVertical ? height : width) * Math.hypot(toPage[0], toPage[1]),
    fontHeight: Math.max(1, growth * (isVertical ? Math.hypot(a, b) : Math.hypot(c, d))),
    isVertical,
  };
}

/** `ascent` and `descent` are in font heights. */
export function boxOfLine(
  { direction: [dx, dy], origin: [x, y], length, fontHeight, isVertical }: TextLine,
  ascent: number,
  descent: number,
): Rect {
  const [above, below] = isVertical ? [0.5, 0.5] : [ascent, descent];
  // Along the line, and down from it.
  const axes: PdfMatrix = [dx, dy, -dy, dx, x, y];
  const box = boundsOfPoints([
    applyTransform(axes, 0, -above * fontHeight),
    applyTransform(axes, length, -above * fontHeight),
    applyTransform(axes, 0, below * fontHeight),
    applyTransform(axes, length, below * fontHeight),
  ]);
  return { ...box, width: Math.max(1, box.width), height: Math.max(1, box.height) };
}
