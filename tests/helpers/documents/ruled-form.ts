// A photo of a form with narrow ruled cells, in which phone numbers wrap.
import sharp from 'sharp';
import type { OcrLine } from '#main/ocr/ocr-result.ts';
import { boundsOfPoints, cornersOf } from '#shared/geometry/box-math.ts';
import type { Point, Rect } from '#shared/geometry/boxes.ts';
import { transformPointFromRotatedToOriginal } from '#shared/geometry/rotation.ts';

const SIZE = 960;
const COLUMN = 170;
const CHARACTER = { width: 22, height: 20 };

export interface PhotographedForm {
  png: Buffer;
  /** As recognition reads the photo: line by line, from its own left to its right. */
  texts: OcrLine[];
  /** Where a box of the upright form lies in the photo. */
  turned(box: Rect): Rect;
}

/** @param rotation How far the photo is turned clockwise. */
export async function photographForm(rotation = 0): Promise<PhotographedForm> {
  const cells = [0, 1, 2].flatMap((column) =>
    [0, 1].map((row) => `<rect x="${100 + COLUMN * column}" y="${100 + 80 * row}" width="170" height="80"/>`),
  );
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${SIZE}" height="${SIZE}"><rect width="100%" height="100%" fill="white"/>
    <g fill="none" stroke="black" stroke-width="2">${cells.join('')}</g></svg>`;
  const turn = ([x, y]: Point): Point =>
    transformPointFromRotatedToOriginal(x, y, (360 - rotation) % 360, SIZE, SIZE);
  const turned = (box: Rect) => boundsOfPoints(cornersOf(box).map(turn));
  const written = (text: string, column: number, y: number): OcrLine => {
    const x = 106 + COLUMN * column;
    const charBoxes = [...text].map((char, at) => ({
      char,
      bbox: cornersOf({ x: x + CHARACTER.width * at, y, ...CHARACTER }).map(turn),
    }));
    const box = { x, y, width: CHARACTER.width * text.length, height: CHARACTER.height };
    return { text, confidence: 1, bbox: cornersOf(turned(box)), charBoxes };
  };
  const rows: [number, string[]][] = [
    [120, ['本人电话', '家属电话', '单位电话']],
    [190, ['1386274', '1397385', '1358496']],
    [220, ['5698', '6709', '7810']],
  ];
  return {
    png: await sharp(Buffer.from(svg)).rotate(rotation).png().toBuffer(),
    texts: rows.flatMap(([y, texts]) => texts.map((text, column) => written(text, column, y))),
    turned,
  };
}
