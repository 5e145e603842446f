// Lines, columns and tables are told by their direction, so a page or picture on its side is searched upright.
// Everybody else knows it as it stands in the file, so what is found there is turned back.
import { transformBoxFromRotatedToOriginal } from '#main/ocr/pages/ocr-items.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { transformPointFromRotatedToOriginal } from '#shared/geometry/rotation.ts';

/** Clockwise, with the size of the page as it stands in the file. */
export interface Turn extends Size {
  rotation: number;
}

const BOX_FIELDS = ['bbox', 'tableBBox', 'tableCellBBox', 'visualTableBBox'];
const BOX_LIST_FIELDS = ['bboxes', 'visualTableBboxes', 'assembledMembers'];

export function turnSize({ width, height }: Size, rotation: number): Size {
  return rotation % 180 === 0 ? { width, height } : { width: height, height: width };
}

export function turnPointBack([x, y]: Point, { rotation, width, height }: Turn): Point {
  return transformPointFromRotatedToOriginal(x, y, rotation, width, height);
}

export function turnBoxBack<Box extends Rect>(box: Box, { rotation, width, height }: Turn): Box {
  return { ...box, ...transformBoxFromRotatedToOriginal(box, rotation, width, height) };
}

export function turnFieldsBack<T extends object>(record: T, turn: Turn): T {
  const fields = Object.entries(record).map(([name, value]) => {
    if (value && BOX_FIELDS.includes(name)) return [name, turnBoxBack(value, turn)];
    if (value && BOX_LIST_FIELDS.includes(name))
      return [name, value.map((box: Rect) => turnBoxBack(box, turn))];
    return [name, value];
  });
  return Object.fromEntries(fields);
}

export function turnMatchBack(match: PIIMatch, turn: Turn): PIIMatch {
  const meta = match.meta && turnFieldsBack(match.meta, turn);
  const size = meta?.ocrImageWidth ? { ocrImageWidth: turn.width, ocrImageHeight: turn.height } : {};
  return { ...turnFieldsBack(match, turn), meta: { ...meta, ...size } };
}
