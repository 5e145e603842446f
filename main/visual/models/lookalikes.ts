// What the model takes for a seal or a signature though it isn't sure: emblems in the background, frames around a word,
// cells of a form, ornaments and portraits. Their masks would hide the text that people are meant to read.
import type { Rect } from '#shared/geometry/boxes.ts';
import { isEdgeBox, type ScoredBox } from '../box-overlap.ts';
import type { RgbImage } from '../pixels.ts';
import { isCornerOrnament, isFlourish } from './mirrored-marks.ts';

/** Seals and signatures that are plain to see come with more. */
const SURE = 0.9;
/** Of 255. How far the colour of ink is from that of its paper, apart from being darker. */
const TINT = { faint: 8, ink: 20 };
/** Of 255. Print in the background is hardly darker than its paper. */
const FAINT = { least: 8, most: 60 };
/** Of 255, in any channel. */
const UNLIKE_PAPER = { stroke: 30, rule: 60 };
/** Of 255, darker than its paper. */
const PALE_GREY = 90;
/** Of the ink. */
const PALE_SHARE = 0.85;
/** Of the box. */
const MOST_LETTER = 0.25;
/** Of the box, on each side: where a frame lies. */
const FRAME = 0.2;
/** Along each side of a box. */
const MOST_SAMPLES = 250;
const NARROW = 0.4;
/** How far from the end of a cell its rule may lie, in its length. */
const RULE_REACH = 0.1;

type Colour = readonly [red: number, green: number, blue: number];

export const isDoubtful = ({ confidence }: ScoredBox): boolean => confidence < SURE;

export function isLikeSeal(image: RgbImage, box: ScoredBox): boolean {
  if (!isDoubtful(box)) return true;
  const { faint, ink, innerInk } = inkIn(image, box);
  const isBackground = ink < 0.005 && faint >= 0.05;
  const isEmptyFrame = ink >= 0.02 && innerInk < 0.002;
  return !isBackground && !isEmptyFrame && !isCell(image, box) && !isCornerOrnament(image, box);
}

/** Strokes leave most of the paper free. */
export function isLikeSignature(image: RgbImage, box: ScoredBox): boolean {
  if (!isDoubtful(box)) return true;
  return inkIn(image, box).paper >= 0.5 && !isCornerOrnament(image, box) && !isFlourish(image, box);
}

/** The letters of a watermark are grey all through, where a pen leaves dark strokes. Some print may lie over them. */
export function isPaleGrey(image: RgbImage, box: Rect): boolean {
  const paper = paperIn(image, box);
  let [all, ink, pale] = [0, 0, 0];
  for (const [colour] of pixelsOf(image, box)) {
    const darker = colour.map((value, channel) => paper[channel] - value);
    const [least, most] = [Math.min(...darker), Math.max(...darker)];
    all += 1;
    if (most < UNLIKE_PAPER.stroke) continue;
    ink += 1;
    if (most <= PALE_GREY && most - least <= 2 * TINT.ink) pale += 1;
  }
  return ink <= MOST_LETTER * all && pale >= PALE_SHARE * ink;
}

/** As shares of the box. */
function inkIn(image: RgbImage, box: Rect) {
  const paper = paperIn(image, box);
  const counts = { all: 0, faint: 0, ink: 0, innerInk: 0, paper: 0 };
  for (const [colour, x, y] of pixelsOf(image, box)) {
    const differences = colour.map((value, channel) => value - paper[channel]);
    const lighter = differences.reduce((sum, difference) => sum + difference) / 3;
    const tint = Math.max(...differences.map((difference) => Math.abs(difference - lighter)));
    counts.all += 1;
    if (Math.max(...differences.map(Math.abs)) < UNLIKE_PAPER.stroke) counts.paper += 1;
    if (tint >= TINT.faint && -lighter > FAINT.least && -lighter < FAINT.most) counts.faint += 1;
    if (tint <= TINT.ink) continue;
    counts.ink += 1;
    const edge = Math.min(
      (x - box.x) / box.width,
      (box.x + box.width - x) / box.width,
      (y - box.y) / box.height,
      (box.y + box.height - y) / box.height,
    );
    if (edge >= FRAME) counts.innerInk += 1;
  }
  const shareOf = (count: number) => count / Math.max(1, counts.all);
  return {
    faint: shareOf(counts.faint),
    ink: shareOf(counts.ink),
    innerInk: shareOf(counts.innerInk),
    paper: shareOf(counts.paper),
  };
}

/** Evenly spread, and in a large photo not all. */
function* pixelsOf({ data, width, height }: RgbImage, box: Rect): Generator<[Colour, x: number, y: number]> {
  const step = Math.ceil(Math.max(box.width, box.height) / MOST_SAMPLES);
  for (let y = Math.max(0, box.y); y < Math.min(height, box.y + box.height); y += step) {
    for (let x = Math.max(0, box.x); x < Math.min(width, box.x + box.width); x += step) {
      const at = 3 * (y * width + x);
      yield [[data[at], data[at + 1], data[at + 2]], x, y];
    }
  }
}

/** The median of each channel. */
function paperIn(image: RgbImage, box: Rect): Colour {
  const counts = [0, 1, 2].map(() => new Uint32Array(256));
  let all = 0;
  for (const [colour] of pixelsOf(image, box)) {
    all += 1;
    for (const [channel, value] of colour.entries()) counts[channel][value] += 1;
  }
  const [red, green, blue] = counts.map((ofChannel) => {
    let below = 0;
    return ofChannel.findIndex((count) => (below += count) >= all / 2);
  });
  return [red, green, blue];
}

/** A narrow one whose rules run on at both ends. At the edge of a page it may be the slice of a seal. */
function isCell(image: RgbImage, box: Rect): boolean {
  const [short, long] = [Math.min(box.width, box.height), Math.max(box.width, box.height)];
  if (short >= NARROW * long || isEdgeBox(box, image.width)) return false;
  const paper = paperIn(image, box);
  const isUpright = box.height === long;
  const [from, start] = isUpright ? [box.y, box.x] : [box.x, box.y];
  const isRule = (along: number) => {
    for (let across = start - short; across < start + 2 * short; across++) {
      const [x, y] = isUpright ? [across, along] : [along, across];
      if (x < 0 || y < 0 || x >= image.width || y >= image.height) return false;
      const at = 3 * (y * image.width + x);
      if (paper.every((value, channel) => Math.abs(image.data[at + channel] - value) < UNLIKE_PAPER.rule))
        return false;
    }
    return true;
  };
  const reach = Math.ceil(RULE_REACH * long);
  const hasRuleNear = (end: number) =>
    Array.from({ length: 2 * reach + 1 }, (_, index) => end - reach + index).some(isRule);
  return hasRuleNear(from) && hasRuleNear(from + long);
}
