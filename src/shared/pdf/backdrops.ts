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
  /** How much of it the page lets through, and where: one page may hide what the next one shows. */
  shownAs: string;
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
  const shownAt = clipsAndOpacities(operatorList, ops);
  for (const { index, name, args, matrix } of placedOperators(operatorList, ops, wanted, toViewport)) {
    if (name !== 'paintImageXObject') return backdrops;
    const box = clipRect(transformedExtent(matrix, 1, 1), width, height);
    const isLarge = box.width * box.height >= LEAST_SHARE * width * height;
    if (!isLarge) continue;
    backdrops.push({ name: String(args[0]), operator: index, matrix, shownAs: shownAt(index), ...box });
  }
  // A scan, on which nothing is written.
  return [];
}

const OF_PICTURES = new Set<unknown>(['ca', 'BM', 'SMask']);

/** Answers the clip and the opacity at operators. They are asked about in their order, so the list is walked once. */
function clipsAndOpacities(
  { fnArray, argsArray }: PdfOperatorList,
  ops: PdfOperatorCodes,
): (end: number) => string {
  let current: string[] = [];
  const saved: string[][] = [];
  const step = (index: number) => {
    const code = fnArray[index];
    const args = Array.from((argsArray[index] ?? []) as ArrayLike<unknown>);
    if (code === ops.save || code === ops.paintFormXObjectBegin) saved.push(current);
    if (code === ops.restore || code === ops.paintFormXObjectEnd) current = saved.pop() ?? current;
    else if (code === ops.setGState) {
      const entries = (args[0] as [key: string, value: unknown][]).filter(([key]) => OF_PICTURES.has(key));
      // The last word on each counts.
      const isOutdated = (state: string) => entries.some(([key]) => state.startsWith(`${key} `));
      current = [
        ...current.filter((state) => !isOutdated(state)),
        ...entries.map((entry) => entry.join(' ')),
      ];
    } else if (
      code === ops.paintFormXObjectBegin ||
      (code === ops.constructPath && args[0] === ops.endPath)
    ) {
      const corners = Array.from((args[code === ops.constructPath ? 2 : 1] ?? []) as ArrayLike<number>);
      current = [...current, corners.map(Math.round).join(' ')];
    }
  };
  let next = 0;
  return (end) => {
    while (next < end) step(next++);
    return current.join();
  };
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
