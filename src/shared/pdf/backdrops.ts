// Large pictures under the text of a page, as a letter paper or a watermark is.
import { clipRect } from '../geometry/box-math.ts';
import type { Rect } from '../geometry/boxes.ts';
import {
  type PdfOperatorCodes,
  type PdfOperatorList,
  type PdfPageViewport,
  placedOperators,
} from './operator-list.ts';
import { type PdfMatrix, readTransform6, transformedExtent } from './page-geometry.ts';

export interface Backdrop extends Rect {
  /** The library's name for the picture, another one on each page. */
  name: string;
  /** The same for the same pixels in the same place. Some writers put a copy of the picture into the file for each page. */
  key?: string;
  /** Its place in the operator list. */
  operator: number;
  /** Of the whole picture: the page may show only a part of it, and the next page another one. */
  matrix: Readonly<PdfMatrix>;
}

/** Of the page. What is smaller takes no time. */
const LEAST_SHARE = 0.15;
const TEXT = ['showText', 'showSpacedText', 'nextLineShowText', 'nextLineSetSpacingShowText'];
const PICTURES = [
  ...['paintImageXObject', 'paintInlineImageXObject', 'paintImageMaskXObject', 'paintSolidColorImageMask'],
  ...['paintImageXObjectRepeat', 'paintImageMaskXObjectRepeat'],
  ...['paintInlineImageXObjectGroup', 'paintImageMaskXObjectGroup'],
];

export function backdropsOf(
  operatorList: PdfOperatorList,
  ops: PdfOperatorCodes,
  { width, height, transform }: PdfPageViewport,
): Backdrop[] {
  const toViewport = readTransform6(transform);
  if (!toViewport) return [];
  const backdrops: Backdrop[] = [];
  const wanted = ['paintImageXObject', ...TEXT];
  for (const { index, name, args, matrix } of placedOperators(operatorList, ops, wanted, toViewport)) {
    if (name !== 'paintImageXObject') return backdrops;
    const box = clipRect(transformedExtent(matrix, 1, 1), width, height);
    const isLarge = box.width * box.height >= LEAST_SHARE * width * height;
    if (isLarge) backdrops.push({ name: String(args[0]), operator: index, matrix, ...box });
  }
  // A scan, on which nothing is written.
  return [];
}

/** The places in the operator list of all that is painted besides one operator. */
export function operatorsBeside(
  wanted: number,
  { fnArray, argsArray }: PdfOperatorList,
  ops: PdfOperatorCodes,
): number[] {
  const painting = new Set([...TEXT, ...PICTURES, 'shadingFill', 'constructPath'].map((name) => ops[name]));
  return Array.from(fnArray, (code, index) => {
    const [first] = Array.from((argsArray[index] ?? []) as ArrayLike<unknown>);
    const onlyClips = code === ops.constructPath && first === ops.endPath;
    return painting.has(code) && !onlyClips && index !== wanted ? index : -1;
  }).filter((index) => index >= 0);
}
