// Pictures of text whose every character has a known place.
import { createCanvas } from '@napi-rs/canvas';
import type { Rect, Size } from '#shared/geometry/boxes.ts';

export interface DrawnLine {
  text: string;
  x: number;
  /** Of the baseline. */
  y: number;
  size?: number;
}

interface DrawnCharacter extends Rect {
  char: string;
}

/** Black on white as a PNG, with the box of the ink of each visible character, line by line. */
export function drawTextPicture({ width, height }: Size, lines: readonly DrawnLine[]) {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.fillStyle = 'black';
  const characters = lines.map(({ text, x, y, size = 32 }) => {
    context.font = `${size}px "Noto Serif CJK SC", "Noto Sans CJK SC", SimSun, "PingFang SC"`;
    const drawn: DrawnCharacter[] = [];
    for (const char of text) {
      const ink = context.measureText(char);
      context.fillText(char, x, y);
      if (char.trim()) {
        drawn.push({
          char,
          x: x - ink.actualBoundingBoxLeft,
          y: y - ink.actualBoundingBoxAscent,
          width: ink.actualBoundingBoxLeft + ink.actualBoundingBoxRight,
          height: ink.actualBoundingBoxAscent + ink.actualBoundingBoxDescent,
        });
      }
      x += ink.width;
    }
    return drawn;
  });
  return { png: canvas.toBuffer('image/png'), characters };
}
