// Geometry of PDF pages, shared by the back end, the render process and the review page. Coordinates are
// points of the page viewport at scale 1, y growing downwards, unless a name says otherwise.

import { boundsOfPoints } from '../geometry/box-math.ts';
import type { Point, Rect } from '../geometry/boxes.ts';

/** Version of the page records that the text-PDF pipeline writes; stored documents carry it. */
export const PDF_SOURCE_PIPELINE_VERSION = 'pdf-sources-v1';

/** PDF's six numbers: a point (x, y) maps to (a·x + c·y + e, b·x + d·y + f). */
export type PdfMatrix = [a: number, b: number, c: number, d: number, e: number, f: number];

export const IDENTITY_TRANSFORM: Readonly<PdfMatrix> = [1, 0, 0, 1, 0, 0];

/** The first six numbers of a list or typed array, or null when they are not a usable matrix. */
export function readTransform6(value: unknown): PdfMatrix | null {
  if (!isNumberList(value) || value.length < 6) return null;
  const matrix = Array.from(value).slice(0, 6);
  return matrix.every((entry) => Number.isFinite(entry)) ? (matrix as PdfMatrix) : null;
}

export function isNumberList(value: unknown): value is ArrayLike<number> {
  return Array.isArray(value) || (ArrayBuffer.isView(value) && !(value instanceof DataView));
}

/** The matrix that maps a point through `second` first and through `first` after it. */
export function multiplyPdfMatrices(first: Readonly<PdfMatrix>, second: Readonly<PdfMatrix>): PdfMatrix {
  const [a1, b1, c1, d1, e1, f1] = first;
  const [a2, b2, c2, d2, e2, f2] = second;
  return [
    a1 * a2 + c1 * b2,
    b1 * a2 + d1 * b2,
    a1 * c2 + c1 * d2,
    b1 * c2 + d1 * d2,
    a1 * e2 + c1 * f2 + e1,
    b1 * e2 + d1 * f2 + f1,
  ];
}

export function applyTransform(matrix: Readonly<PdfMatrix>, x: number, y: number): Point {
  const [a, b, c, d, e, f] = matrix;
  return [a * x + c * y + e, b * x + d * y + f];
}

/** Bounding box of the rectangle [0, width] × [0, height] after the matrix. */
export function transformedExtent(matrix: Readonly<PdfMatrix>, width: number, height: number): Rect {
  return boundsOfPoints([
    applyTransform(matrix, 0, 0),
    applyTransform(matrix, width, 0),
    applyTransform(matrix, 0, height),
    applyTransform(matrix, width, height),
  ]);
}
