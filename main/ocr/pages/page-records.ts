// Page records from recognised items, and pages that the user turned before they were read.
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import { scaleRect } from '#shared/geometry/box-math.ts';
import type { Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { type Rotation, transformPointFromRotatedToOriginal } from '#shared/geometry/rotation.ts';
import type { OcrPage, OcrPageLine } from '#shared/ocr-page.ts';
import { type OcrItem, toOcrRect, transformBoxFromRotatedToOriginal } from './ocr-items.ts';

export interface OcrPageImage extends Size {
  pageNumber: number;
  /** PNG */
  buffer: Uint8Array;
}

/** Unlike `normalizeRotation` it doesn't round: an angle that is no quarter turn is none. */
export function normalizeManualRotation(value: unknown): Rotation {
  const degrees = ((Math.round(Number(value)) % 360) + 360) % 360;
  return degrees === 90 || degrees === 180 || degrees === 270 ? degrees : 0;
}

/** Turns clockwise. */
export async function buildOcrPageForManualRotation<Page extends OcrPageImage>(
  page: Page,
  rotation: number,
): Promise<Page> {
  if (!rotation) return page;
  const { data, info } = await imageLibrary(page.buffer)
    .rotate(rotation)
    .png({ compressionLevel: 6 })
    .toBuffer({ resolveWithObject: true });
  return { ...page, buffer: data, width: info.width, height: info.height };
}

export function buildOcrCachePage(
  { pageNumber, width, height }: Omit<OcrPageImage, 'buffer'>,
  items: readonly OcrItem[],
  ocrText: string,
): OcrPage {
  return {
    pageNumber,
    ocrText,
    pageWidth: width,
    pageHeight: height,
    // A line without a box stays: the next run builds its text from the lines, and must not lose a name.
    lines: items.map(toPageLine),
    words: items.flatMap(({ words = [] }) => words.map(toPageLine)).filter(({ bbox }) => bbox),
  };
}

function toPageLine({ text, confidence, bbox: box, charBoxes }: OcrItem): OcrPageLine {
  const bbox = toOcrRect(box);
  return { text, confidence, ...(bbox && { bbox }), ...(charBoxes?.length && { charBoxes }) };
}

/** Width and height are those of the unrotated page. */
export function transformOcrCachePageFromRotatedToOriginal(
  page: OcrPage,
  rotation: number,
  width: number,
  height: number,
): OcrPage {
  if (!rotation) return page;
  const turnBack = (line: OcrPageLine) =>
    moveLine(
      line,
      (box) => transformBoxFromRotatedToOriginal(box, rotation, width, height),
      ([x, y]) => transformPointFromRotatedToOriginal(x, y, rotation, width, height),
    );
  return {
    ...page,
    pageWidth: width,
    pageHeight: height,
    lines: page.lines.map(turnBack),
    ...(page.words && { words: page.words.map(turnBack) }),
  };
}

/**
 * A record's lines in the pixels of another rendering of its page. Nothing when it can't be told where they would
 * stand there: the page is then read again.
 */
export function linesInPicture(
  { pageWidth = 0, pageHeight = 0, lines }: OcrPage,
  picture: Size,
): OcrPageLine[] | undefined {
  const scaleX = picture.width / pageWidth;
  const scaleY = picture.height / pageHeight;
  if (!(Math.abs(scaleX / scaleY - 1) <= 0.02)) return undefined;
  return lines.map((line) =>
    moveLine(
      line,
      (box) => scaleRect(box, scaleX, scaleY),
      ([x, y]) => [x * scaleX, y * scaleY],
    ),
  );
}

function moveLine(
  line: OcrPageLine,
  moveBox: (box: Rect) => Rect,
  movePoint: (point: Point) => Point,
): OcrPageLine {
  return {
    ...line,
    ...(line.bbox && { bbox: moveBox(line.bbox) }),
    ...(line.charBoxes && {
      charBoxes: line.charBoxes.map(({ char, bbox }) => ({ char, bbox: bbox.map(movePoint) })),
    }),
  };
}
