// A form is read cell by cell: read across its columns, an address that wraps in a narrow cell would lie in pieces.
import type { OcrTextItem } from '#main/canonical/ocr-canonical-text.ts';
import { type CellFinder, cellsElsewhere, placeInCells } from '#main/canonical/pdf/table-cells.ts';
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import { withoutFalseTables } from '#main/ocr/pages/text-in-cells.ts';
import { areUpright, ideographsOf, pictureCellFinder } from '#main/pdf/ruled-tables/picture-cells.ts';
import { boundsOfPoints, cornersOf, isValidRect, scaleRect } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { greysOfPicture } from './picture-greys.ts';

/** In points: a recognised line of common type. A picture doesn't say how large its paper was. */
const LINE_HEIGHT = 14;
/** Pixels for a point, as the pages of a PDF are read. */
const MAX_SCALE = 150 / 72;

/** Read as a text of its own, it would part the cells above and below it. */
const BORDER = /^\s*[|丨]\s*$/;

/**
 * Gives each line its cell, and parts those that run across a border.
 * @param picture Its size, like the places of the lines, is that after its bytes are turned clockwise by `rotation`.
 */
export async function placeLinesInCells(
  lines: readonly OcrLine[],
  picture: Size & { bytes: Uint8Array },
  rotation: number,
): Promise<OcrTextItem[]> {
  const blocks = lines.map((line): PdfTextBlock & { line: OcrLine } => ({
    ...boundsOfPoints(line.bbox),
    text: line.text,
    pageNumber: 1,
    sourceCharBoxes: line.charBoxes,
    line,
  }));
  const boxed = blocks.filter((block) => isValidRect(block));
  if (boxed.length === 0 || !areUpright(boxed.map((bbox) => ({ bbox, charBoxes: bbox.sourceCharBoxes })))) {
    return [...lines];
  }
  const scale = median(boxed.map(({ height }) => height)) / LINE_HEIGHT;
  const cellOf = withoutFalseTables(
    lines,
    await findCells(picture, rotation, scale, boxed, ideographsOf(lines)),
  );
  const placed = placeInCells(boxed, cellOf).filter(
    ({ text, vectorTableCell }) => !vectorTableCell || !BORDER.test(text),
  );
  return [
    ...placed.map(({ line, text, sourceCharBoxes, vectorTableCell, ...box }) => ({
      ...line,
      ...(text !== line.text && { text, bbox: cornersOf(box), charBoxes: sourceCharBoxes }),
      ...(vectorTableCell && { cell: vectorTableCell }),
    })),
    ...blocks.filter((block) => !isValidRect(block)).map(({ line }) => line),
  ];
}

async function findCells(
  { bytes, ...size }: Size & { bytes: Uint8Array },
  rotation: number,
  scale: number,
  texts: readonly Rect[],
  characters: readonly Rect[],
): Promise<CellFinder> {
  const shrunk = Math.min(1, MAX_SCALE / scale);
  const { greys, ...read } = await greysOfPicture(bytes, size, rotation, shrunk);
  const inPoints = (box: Rect) => scaleRect(box, 1 / scale, 1 / scale);
  const cellOf = pictureCellFinder(
    greys,
    read,
    scale * shrunk,
    texts.map(inPoints),
    characters.map(inPoints),
  );
  return cellsElsewhere(cellOf, inPoints, (box) => scaleRect(box, scale, scale));
}
