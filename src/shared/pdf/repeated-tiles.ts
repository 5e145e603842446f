// A small picture that is repeated all over a page, as websites put it behind their text. It is read once, and not again on
// every page.

import type { Rect, Size } from '../geometry/boxes.ts';
import { isObject } from '../unknown-values.ts';
import type { PdfOperatorCodes, PdfOperatorList } from './operator-list.ts';
import { multiplyPdfMatrices, type PdfMatrix, readTransform6 } from './page-geometry.ts';

/** In points, from one tile to the next. */
export interface RepeatedTile extends Size {
  /** The same for the same picture, within a document. */
  key: string;
  /** Where the page shows it. */
  area: Rect;
}

/** Fewer may be the pictures of a document. */
const MIN_TILES = 6;

/** What a tile that is a picture may do besides showing it. */
const AROUND_PICTURE = [
  ...['save', 'restore', 'transform', 'dependency', 'setGState'],
  ...['setFillRGBColor', 'setStrokeRGBColor'],
];

/** @param pattern The arguments that set it. */
export function tileKeyOf(pattern: unknown, ops: PdfOperatorCodes): string | undefined {
  const [kind, , content] = Array.from((pattern ?? []) as ArrayLike<unknown>);
  if (kind !== 'TilingPattern' || !isOperatorList(content)) return undefined;
  const known = new Set(AROUND_PICTURE.map((name) => ops[name]));
  const pictures: string[] = [];
  for (let index = 0; index < content.fnArray.length; index++) {
    const code = content.fnArray[index];
    const [name] = Array.from((content.argsArray[index] ?? []) as ArrayLike<unknown>);
    if (code === ops.paintImageXObject && typeof name === 'string') pictures.push(name);
    else if (!known.has(code)) return undefined;
  }
  return pictures.length > 0 ? pictures.join() : undefined;
}

const isOperatorList = (value: unknown): value is PdfOperatorList =>
  isObject(value) && 'fnArray' in value && 'argsArray' in value;

/** Nothing unless whole tiles of one picture fill the area side by side. */
export function repeatedTileOf(
  pattern: ArrayLike<unknown>,
  ops: PdfOperatorCodes,
  toViewport: Readonly<PdfMatrix>,
  area: Rect,
): RepeatedTile | undefined {
  const key = tileKeyOf(pattern, ops);
  const [matrix, , acrossStep, downStep] = Array.from(pattern).slice(3);
  const own = readTransform6(matrix);
  if (!key || !own) return undefined;
  const [a, b, c, d] = multiplyPdfMatrices(toViewport, own);
  const isUpright = b === 0 && c === 0;
  const [width, height] = [Math.abs(a * Number(acrossStep)), Math.abs(d * Number(downStep))];
  if (!isUpright || !(width >= 1 && height >= 1)) return undefined;
  const count = Math.floor(area.width / width) * Math.floor(area.height / height);
  return count >= MIN_TILES ? { key, area, width, height } : undefined;
}
