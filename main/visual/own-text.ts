// A page that isn't scanned tells where its own text stands. Coloured labels, as on invoices, look like small seals to the model;
// but any seal and any signature leaves ink beside the text.
import { bottomOf, holdsCentre, rightOf } from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import type { RgbImage } from './pixels.ts';

/** Of 255. Such pages are drawn on pure white. */
const PAPER = 243;
/** In pixels: how far a character may stand out of the box of its text. */
const OVERHANG = 2;
/** Of the box. */
const STRAY_INK = 0.003;
/** Of the box. On a shaded ground anything may lie. */
const MOST_RULES = 0.15;
/** In heights or widths of the box: how far a rule of the form runs on outside. The frame of a name seal ends in it. */
const RUNS_ON = 0.5;

/** Whether a box holds text and rules alone. All is in pixels of the image. */
export function holdsOnlyText(image: RgbImage, box: Rect, texts: readonly Rect[]): boolean {
  const around = texts.map(({ x, y, width, height }) => ({
    x: x - OVERHANG,
    y: y - OVERHANG,
    width: width + 2 * OVERHANG,
    height: height + 2 * OVERHANG,
  }));
  const isInk = (x: number, y: number) => {
    if (x < 0 || y < 0 || x >= image.width || y >= image.height) return false;
    const at = 3 * (y * image.width + x);
    return Math.min(image.data[at], image.data[at + 1], image.data[at + 2]) < PAPER;
  };
  /** Whether a line of ink leads from there out of the box and further on. */
  const runsOut = (x: number, y: number, dx: number, dy: number) => {
    const reach = RUNS_ON * (dx === 0 ? box.height : box.width);
    let outside = 0;
    for (let [atX, atY] = [x, y]; isInk(atX, atY); atX += dx, atY += dy) {
      const isOut = atX < box.x || atY < box.y || atX >= rightOf(box) || atY >= bottomOf(box);
      if (isOut && ++outside >= reach) return true;
    }
    return false;
  };
  const runsOutAlong = (x: number, y: number, isUpright: boolean) =>
    isUpright ? runsOut(x, y, 0, 1) || runsOut(x, y, 0, -1) : runsOut(x, y, 1, 0) || runsOut(x, y, -1, 0);
  /** The sides of a cell end at rules that run on. */
  const endsAtRule = (x: number, y: number, isUpright: boolean) =>
    [1, -1].some((step) => {
      const [dx, dy] = isUpright ? [0, step] : [step, 0];
      let [endX, endY] = [x, y];
      while (isInk(endX + dx, endY + dy)) [endX, endY] = [endX + dx, endY + dy];
      return runsOutAlong(endX, endY, !isUpright);
    });
  const isRule = (x: number, y: number) =>
    [true, false].some((isUpright) => runsOutAlong(x, y, isUpright) || endsAtRule(x, y, isUpright));
  const area = box.width * box.height;
  let [rules, stray] = [0, 0];
  for (let y = box.y; y < bottomOf(box); y++) {
    for (let x = box.x; x < rightOf(box); x++) {
      const pixel = { x, y, width: 1, height: 1 };
      if (!isInk(x, y) || around.some((text) => holdsCentre(text, pixel))) continue;
      if (isRule(x, y)) rules += 1;
      else stray += 1;
      if (stray > STRAY_INK * area || rules > MOST_RULES * area) return false;
    }
  }
  return true;
}
