// The text of a picture in reading order. A photo may lie on its side, and nothing in its file says so: it is read
// upright, since the rows of its tables would be taken for columns.
import { partJoinedNumbers } from '#main/canonical/joined-numbers.ts';
import { OcrTextDocument, type OcrTextItem, type OcrTextLine } from '#main/canonical/ocr-canonical-text.ts';
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import {
  type Turn,
  turnBoxBack,
  turnFieldsBack,
  turnPointBack,
  turnSize,
} from '#main/pipelines/turned-back.ts';
import type { Point, Size } from '#shared/geometry/boxes.ts';
import { readingDirectionOf, uprightTurnOf } from '#shared/ocr-page.ts';
import { withoutOrnaments } from './ornaments.ts';
import { placeLinesInCells } from './ruled-cells.ts';

export interface PictureText {
  /** Its boxes are those of the picture held upright. */
  upright: OcrTextDocument;
  turn: Turn;
}

export async function readPictureText(
  lines: readonly OcrLine[],
  picture: Size & { bytes: Uint8Array },
  fileId: string,
): Promise<PictureText> {
  const { bytes, width, height } = picture;
  const directed = lines.map((line) => ({ text: line.text, direction: readingDirectionOf(line) }));
  const turn = { rotation: uprightTurnOf(directed), width, height };
  const size = turnSize(picture, turn.rotation);
  const printed = withoutOrnaments(turnLines(lines, turn), size.width);
  const placed = await placeLinesInCells(printed, { bytes, ...size }, turn.rotation);
  return { upright: ocrTextOf(placed, fileId, size), turn };
}

export function ocrTextOf(texts: OcrTextItem[], fileId: string, { width, height }: Size): OcrTextDocument {
  const text = OcrTextDocument.fromOCR([{ success: true, texts: texts.map(partJoinedNumbers) }], fileId);
  text.pages[0].bbox = { width, height, scaleX: 1, scaleY: 1 };
  return text;
}

/** The same text with the boxes of the picture as it lies. */
export function asItLies({ upright, turn }: PictureText): OcrTextDocument {
  if (turn.rotation === 0) return upright;
  const { width, height } = turn;
  const pages = upright.pages.map((page) => ({
    ...page,
    lines: page.lines.map((line) => turnLineBack(line, turn)),
    bbox: { ...page.bbox, width, height },
  }));
  return { ...upright, pages };
}

function turnLines(lines: readonly OcrLine[], { rotation, ...size }: Turn): readonly OcrLine[] {
  if (rotation === 0) return lines;
  // The way there is the way back from a turn by the rest of the circle.
  const toUpright = { rotation: 360 - rotation, ...turnSize(size, rotation) };
  return lines.map((line) => turnCorners(line, toUpright));
}

function turnLineBack(line: OcrTextLine, turn: Turn): OcrTextLine {
  const { polygon } = line.bbox;
  const turned = turnCorners({ bbox: polygon ?? [], charBoxes: line.charBoxes }, turn);
  return {
    ...line,
    bbox: { ...turnBoxBack(line.bbox, turn), ...(polygon && { polygon: turned.bbox }) },
    ...(line.charBoxes && { charBoxes: turned.charBoxes }),
    ...(line.vectorTableCell && { vectorTableCell: turnFieldsBack(line.vectorTableCell, turn) }),
  };
}

/** The corners of a line begin at its top left in the picture, those of a character where it does itself. */
function turnCorners<Line extends Pick<OcrLine, 'bbox' | 'charBoxes'>>(line: Line, turn: Turn): Line {
  const move = (points: readonly Point[]) => points.map((point) => turnPointBack(point, turn));
  const corners = move(line.bbox);
  const first = corners.length === 4 ? turn.rotation / 90 : 0;
  return {
    ...line,
    bbox: [...corners.slice(first), ...corners.slice(0, first)],
    ...(line.charBoxes && { charBoxes: line.charBoxes.map((box) => ({ ...box, bbox: move(box.bbox) })) }),
  };
}
