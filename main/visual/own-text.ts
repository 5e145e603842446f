// A page that isn't scanned tells where its own text stands. Coloured labels, as on invoices, look like small seals to the model;
// but any seal and any signature leaves ink beside the text.
import { bottomOf, holdsCentre, intersectionArea, rightOf } from '#shared/geometry/box-math.ts';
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

/** Pixels of ink in a row or column of the image, the last one included. */
interface Run {
  from: number;
  to: number;
  isRule?: boolean;
}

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
  const runsOfLines = { upright: new Map<number, Run>(), flat: new Map<number, Run>() };
  /** The ink on either side of a pixel. A dark picture has long runs, so each is followed once and not from all its pixels. */
  const runAt = (x: number, y: number, isUpright: boolean): Run => {
    const [runs, line, at] = isUpright ? [runsOfLines.upright, x, y] : [runsOfLines.flat, y, x];
    const known = runs.get(line);
    if (known && at >= known.from && at <= known.to) return known;
    const isInkAt = (place: number) => (isUpright ? isInk(x, place) : isInk(place, y));
    const run: Run = { from: at, to: at };
    while (isInkAt(run.from - 1)) run.from--;
    while (isInkAt(run.to + 1)) run.to++;
    runs.set(line, run);
    return run;
  };
  /** Whether a line of ink leads from there out of the box and further on. */
  const runsOut = (x: number, y: number, isUpright: boolean) => {
    const { from, to } = runAt(x, y, isUpright);
    const [at, start, length] = isUpright ? [y, box.y, box.height] : [x, box.x, box.width];
    const crossesBox = isUpright ? x >= box.x && x < rightOf(box) : y >= box.y && y < bottomOf(box);
    const [before, behind] = crossesBox ? [start - 1, start + length] : [at, at];
    return Math.max(before - from, to - behind) + 1 >= RUNS_ON * length;
  };
  const isRule = (x: number, y: number) =>
    [true, false].some((isUpright) => {
      const run = runAt(x, y, isUpright);
      // The sides of a cell end at rules that run on.
      const endsAtRule = () =>
        [run.from, run.to].some((end) =>
          isUpright ? runsOut(x, end, !isUpright) : runsOut(end, y, !isUpright),
        );
      run.isRule ??= runsOut(x, y, isUpright) || endsAtRule();
      return run.isRule;
    });
  const area = box.width * box.height;
  let [rules, stray] = [0, 0];
  for (let y = box.y; y < bottomOf(box); y++) {
    const inRow = around.filter((text) => intersectionArea(text, { ...box, y, height: 1 }) > 0);
    for (let x = box.x; x < rightOf(box); x++) {
      const pixel = { x, y, width: 1, height: 1 };
      if (!isInk(x, y) || inRow.some((text) => holdsCentre(text, pixel))) continue;
      if (isRule(x, y)) rules += 1;
      else stray += 1;
      if (stray > STRAY_INK * area || rules > MOST_RULES * area) return false;
    }
  }
  return true;
}
