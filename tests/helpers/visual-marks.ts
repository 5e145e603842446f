// Seals, signatures, faces and QR codes, drawn on a page for the detectors to find.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { createCanvas, loadImage, type SKRSContext2D } from '@napi-rs/canvas';
import { prepareZXingModule, writeBarcode } from 'zxing-wasm/writer';
import type { Rect, Size } from '#shared/geometry/boxes.ts';

/**
 * A mark may finish later than its call, as a barcode does; drawSheet therefore awaits each one
 * before it starts the next.
 */
export type Draw = (context: SKRSContext2D) => void | Promise<void>;

const FONTS = '"Noto Serif CJK SC", "Noto Sans CJK SC", SimSun, serif';

/** A4 at 150 dots per inch. */
const SHEET = { width: 1240, height: 1754 };

/** As PNG, on white. */
export async function drawSheet(marks: readonly Draw[], { width, height }: Size = SHEET): Promise<Buffer> {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  context.fillStyle = '#fff';
  context.fillRect(0, 0, width, height);
  // Marks are drawn in the order of the array, so a later one covers an earlier one where they
  // overlap.
  for (const draw of marks) {
    // Each mark leaves its shift, scale, clip and colours behind. Without the saved state the next
    // mark would be placed relative to this one. The restore has to wait for the draw, or a
    // barcode would still be encoding when its state is taken away.
    context.save();
    await draw(context);
    context.restore();
  }
  return canvas.encode('png');
}

/** Draws in a square from -50 to 50 that is laid over `box`. */
function inBox({ x, y, width, height }: Rect, draw: Draw): Draw {
  // The origin moves to the middle of the box, then 100 units are stretched to its width and
  // height. With a box at 100, 200 of 200 by 100, the corner -50, -50 lands on 200 - 100, 250 -
  // 50, which is 100, 200 again. A box that is not square distorts the mark, line widths included.
  return (context) => {
    context.translate(x + width / 2, y + height / 2);
    context.scale(width / 100, height / 100);
    return draw(context);
  };
}

function oval(context: SKRSContext2D, colour: string, ...[x, y, across, down]: number[]): void {
  context.fillStyle = colour;
  context.beginPath();
  context.ellipse(x, y, across, down, 0, 0, 2 * Math.PI);
  context.fill();
}

export function seal(box: Rect, colour = '#d8262c'): Draw {
  return inBox(box, (context) => {
    Object.assign(context, { strokeStyle: colour, fillStyle: colour, lineWidth: 3, textAlign: 'center' });
    context.beginPath();
    // Radius 48.5 with a line of 3 reaches from 47 to 50, so the ring just touches the edge of the
    // box.
    context.arc(0, 0, 48.5, 0, 2 * Math.PI);
    context.stroke();
    context.beginPath();
    // Each step turns by 0.8 π, or 144 degrees, two fifths of the circle. The line thus skips a
    // tip each time and crosses itself into a star; steps of 72 degrees would give a pentagon. The
    // first lineTo on the empty path only sets the start.
    for (let tip = 0; tip < 5; tip++) {
      context.lineTo(16 * Math.sin(tip * 0.8 * Math.PI), -16 * Math.cos(tip * 0.8 * Math.PI));
    }
    context.fill();
    context.font = `14px ${FONTS}`;
    // The turns add up: the first of the ten characters stands at -2.3 + 0.42 = -1.88 and the last
    // at -2.3 + 4.2 = 1.9, so the name arches almost evenly over the star.
    context.rotate(-2.3);
    for (const character of '杭州明远贸易有限公司') {
      context.rotate(0.42);
      context.fillText(character, 0, -31);
    }
  });
}

/** The strokes of a name in a running hand, each as the points through which the pen swings. */
const PEN_STROKES = [
  [-47, -28, -36, -36, -39, -10, -47, -4, -35, -4, -36, 34, -44, 30],
  [-28, -44, -29, 0, -30, 40, -22, 22],
  [-18, -36, -27, -12, -35, 0, -18, -10, -27, 2, -19, 26, -11, 30],
  [-8, -18, 2, -26, 14, -30, 4, -40, 2, -48, 2, 0, -8, 10, 14, 2, 2, 8, 2, 30, -10, 36, 16, 26],
  [22, -26, 21, 14, 29, -34, 30, 10, 22, -4, 38, -38, 37, 10, 31, 36, 40, -30, 48, -36, 47, 46, 41, 30],
];

/** Behind its label and below some print: the model is unsure of strokes on an empty sheet. */
export function signature(box: Rect): Draw {
  const write = handwriting(box);
  return (context) => {
    Object.assign(context, { fillStyle: '#000', font: `26px ${FONTS}` });
    // Six lines with baselines from 150 to 400 above the box, in pixels of the sheet and not of
    // the box. A box nearer than that to the top edge loses some of them.
    for (let line = 3; line < 9; line++) {
      context.fillText('双方经协商一致，就货物买卖事宜订立本合同，共同遵守。', box.x - 90, box.y - 50 * line);
    }
    context.fillText('签字：', box.x - 90, box.y + 0.7 * box.height);
    return write(context);
  };
}

function handwriting(box: Rect): Draw {
  return inBox(box, (context) => {
    Object.assign(context, { strokeStyle: '#1a1a22', lineWidth: 1.8, lineCap: 'round' });
    context.beginPath();
    for (const stroke of PEN_STROKES) {
      context.moveTo(stroke[0], stroke[1]);
      for (let at = 2; at < stroke.length; at += 2) {
        // Each point only pulls the curve, which ends halfway to the next point, so neighbouring
        // pieces join without a corner. The first stroke starts at -47, -28, is pulled by -36, -36
        // and ends its first piece at -37.5, -23. The last point has no successor; the defaults
        // make the curve end on it.
        const [x, y, nextX = x, nextY = y] = stroke.slice(at, at + 4);
        context.quadraticCurveTo(x, y, (x + nextX) / 2, (y + nextY) / 2);
      }
    }
    context.stroke();
  });
}

/** A passport photo, of which the face takes the middle. */
export function portrait(box: Rect): Draw {
  return inBox(box, (context) => {
    context.beginPath();
    context.rect(-50, -50, 100, 100);
    // The backdrop and the shoulders reach beyond the square; the clip cuts them off at the edge
    // of the photo.
    context.clip();
    oval(context, '#9db8d6', 0, 0, 80, 80);
    oval(context, '#30384a', 0, 58, 46, 24);
    oval(context, '#c99878', 0, 28, 11, 14);
    // Order matters from here: the face covers most of this darker oval and leaves its rim as
    // hair, and the features go on top of the face.
    oval(context, '#241a14', 0, -14, 28, 28);
    oval(context, '#e2b394', 0, -1, 23, 29);
    for (const side of [-1, 1]) {
      oval(context, '#cf9f82', 10 * side, -6, 7, 4.5);
      oval(context, '#3a2a20', 10 * side, -12, 6.5, 1.3);
      oval(context, '#f2ece6', 10 * side, -6, 4.6, 2.1);
      oval(context, '#2a1c14', 10 * side, -6, 2.3, 2.3);
      oval(context, '#96644c', 3 * side, 7, 2, 1.2);
    }
    oval(context, '#b4605a', 0, 15.5, 8, 2.6);
    oval(context, '#6e3230', 0, 15.3, 8, 0.6);
  });
}

export function qrCode(box: Rect, text = 'https://example.com/pay/13812345678'): Draw {
  return barcode(box, 'QRCode', text);
}

/**
 * The default text is all digits, which suits each of these formats; its twelve digits are what
 * EAN13 carries besides its check digit. No quiet zone is added, so the code fills the box to its
 * edge and needs a light surrounding from the sheet.
 */
export function barcode(
  { x, y, width, height }: Rect,
  format: 'QRCode' | 'Code39' | 'Code128' | 'EAN13' | 'PDF417' | 'DataMatrix' | 'Aztec',
  text = '690123456789',
): Draw {
  return async (context) => {
    const code = readFileSync(createRequire(import.meta.url).resolve('zxing-wasm/writer/zxing_writer.wasm'));
    // The module comes from the installed package, so nothing is fetched. The copy gives a buffer
    // that holds exactly the bytes of the file.
    prepareZXingModule({ overrides: { wasmBinary: new Uint8Array(code).buffer } });
    const { image } = await writeBarcode(text, { format, addQuietZones: false });
    // Smoothing would blur the edges of bars and modules when the image is stretched to the box.
    context.imageSmoothingEnabled = false;
    context.drawImage(await loadImage(Buffer.from(await image!.arrayBuffer())), x, y, width, height);
  };
}
