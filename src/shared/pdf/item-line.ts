import { boundsOfPoints } from '../geometry/box-math.ts';
import type { Point, Rect } from '../geometry/boxes.ts';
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
  /** By how much slanted print leans towards its end, for each unit of its height. */
  slant: number;
  isVertical: boolean;
}

export function lineOfItem(
  { transform, width, height, growth = 1, isVertical = false }: LyingText,
  toPage: Readonly<PdfMatrix>,
): TextLine {
  const [a, b, c, d, x, y] = multiplyPdfMatrices(toPage, transform);
  const [along, down] = isVertical ? [-c, -d] : [a, b];
  const scale = Math.max(1e-8, Math.hypot(along, down));
  const rise = Math.abs(a * d - b * c) / scale;
  return {
    direction: [along / scale, down / scale],
    origin: [x, y],
    length: (isVertical ? height : width) * Math.hypot(toPage[0], toPage[1]),
    fontHeight: Math.max(1, growth * (isVertical ? Math.hypot(a, b) : Math.hypot(c, d))),
    slant: isVertical || rise === 0 ? 0 : (a * c + b * d) / scale / rise,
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

/** A line as a strip that may lie at any angle. */
export interface Strip {
  /** Unit vector in which it is read. */
  direction: Point;
  /** Where its first character has its top left corner. */
  corner: Point;
  length: number;
  thickness: number;
}

/** Below this, what a box says of the strip in it is lost in its rounding: both are as long across as down. */
const LEAST_LEAN = 0.1;

/** Leads back from the box of a line. `proportion`: how many times as long as high it is by its text. */
export function stripInBox({ x, y, width, height }: Rect, direction: Point, proportion: number): Strip {
  const [dx, dy] = direction;
  const [across, down] = [Math.abs(dx), Math.abs(dy)];
  const sum = (width + height) / (across + down);
  const lean = across - down;
  const difference =
    Math.abs(lean) > LEAST_LEAN ? (width - height) / lean : (sum * (proportion - 1)) / (proportion + 1);
  const [length, thickness] = [(sum + difference) / 2, (sum - difference) / 2];
  const corner: Point = [
    x + Math.max(0, -dx * length) + Math.max(0, dy * thickness),
    y + Math.max(0, -dy * length) + Math.max(0, -dx * thickness),
  ];
  return { direction, corner, length, thickness };
}

/** Of the strip, by how far along it and how far down in it. */
export function pointIn({ direction: [dx, dy], corner: [x, y] }: Strip, along: number, down: number): Point {
  return [x + along * dx - down * dy, y + along * dy + down * dx];
}

/** The corners of a stretch of the strip, clockwise from where it begins. */
export function stretchOf(
  strip: Strip,
  from: number,
  to: number,
  top = 0,
  bottom = strip.thickness,
): Point[] {
  return [
    pointIn(strip, from, top),
    pointIn(strip, to, top),
    pointIn(strip, to, bottom),
    pointIn(strip, from, bottom),
  ];
}
