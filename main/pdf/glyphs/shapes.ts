// What a character looks like, in a few numbers: which way its edges run in each part of it. Typefaces differ little in
// that, and characters much.
import type { SKRSContext2D } from '@napi-rs/canvas';
import { addChineseFallbackFonts } from '#main/base/fallback-fonts.ts';
import { createCanvas } from '#main/base/pictures/native-canvas.ts';
import type { InkHeight } from '#shared/pdf/ink-reach.ts';

/** Draws it at the origin, with this height for its font. */
export type CharacterDrawer = (context: SKRSContext2D) => void;
export const FONT_SIZE = 32;

export interface Shape {
  /** Of length one. */
  edges: Float32Array;
  /** The share of its pixels that are edges: lower for a bullet than for a character of many strokes. */
  density: number;
  /** The shorter side, of the size of the font. */
  size: number;
  height: InkHeight;
}

/** In pixels, with room around a character of the font's size. */
const CELL = 48;
const ORIGIN = { x: 8, y: 36 };
const CELLS_IN_ROW = 16;
/** Of 255. */
const MIN_INK = 80;
const SIZE = 32;
const BORDER = 2;
const DIRECTIONS = 8;
const PARTS = 8;
const MIN_SLOPE = 40;

/** In their order; nothing for a character without ink. */
export function shapesOf(characters: readonly CharacterDrawer[]): (Shape | undefined)[] {
  if (characters.length === 0) return [];
  const width = CELL * CELLS_IN_ROW;
  const height = CELL * Math.ceil(characters.length / CELLS_IN_ROW);
  const context = addChineseFallbackFonts(createCanvas(width, height).getContext('2d'));
  const cells = characters.map((draw, index) => {
    const [x, y] = [CELL * (index % CELLS_IN_ROW), CELL * Math.floor(index / CELLS_IN_ROW)];
    context.save();
    context.beginPath();
    context.rect(x, y, CELL, CELL);
    context.clip();
    context.translate(x + ORIGIN.x, y + ORIGIN.y);
    draw(context);
    context.restore();
    return { x, y };
  });
  const { data } = context.getImageData(0, 0, width, height);
  return cells.map(({ x, y }) => {
    const ink = new Float32Array(CELL * CELL);
    for (let row = 0; row < CELL; row++) {
      const from = (y + row) * width + x;
      for (let column = 0; column < CELL; column++) ink[row * CELL + column] = data[4 * (from + column) + 3];
    }
    const found = inkedPart(ink);
    if (!found) return undefined;
    const size = (Math.min(found.right - found.left, found.bottom - found.top) + 1) / FONT_SIZE;
    const height = {
      above: (ORIGIN.y - found.top) / FONT_SIZE,
      below: (found.bottom + 1 - ORIGIN.y) / FONT_SIZE,
    };
    return { ...describe(scaledTo(found, ink)), size, height };
  });
}

interface Part {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

function inkedPart(ink: Float32Array): Part | undefined {
  let [left, top, right, bottom] = [CELL, CELL, -1, -1];
  for (let y = 0; y < CELL; y++) {
    for (let x = 0; x < CELL; x++) {
      if (ink[y * CELL + x] < MIN_INK) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
      top = Math.min(top, y);
      bottom = y;
    }
  }
  return right < 0 ? undefined : { left, top, right, bottom };
}

/** Fonts differ in how much of their size a character fills. A long one stays longer than others. */
function scaledTo({ left, top, right, bottom }: Part, ink: Float32Array): Float32Array {
  const [width, height] = [right - left + 1, bottom - top + 1];
  const longer = Math.max(width, height);
  const stepX = Math.sqrt(width * longer) / (SIZE - 2 * BORDER);
  const stepY = Math.sqrt(height * longer) / (SIZE - 2 * BORDER);
  const scaled = new Float32Array(SIZE * SIZE);
  for (let row = 0; row < SIZE; row++) {
    const y = (top + bottom) / 2 + (row + 0.5 - SIZE / 2) * stepY;
    for (let column = 0; column < SIZE; column++) {
      const x = (left + right) / 2 + (column + 0.5 - SIZE / 2) * stepX;
      scaled[row * SIZE + column] = inkAt(ink, x, y);
    }
  }
  return scaled;
}

function inkAt(ink: Float32Array, x: number, y: number): number {
  const [left, top] = [Math.floor(x), Math.floor(y)];
  if (left < 0 || top < 0 || left >= CELL - 1 || top >= CELL - 1) return 0;
  const [across, down] = [x - left, y - top];
  const at = top * CELL + left;
  return (
    (ink[at] * (1 - across) + ink[at + 1] * across) * (1 - down) +
    (ink[at + CELL] * (1 - across) + ink[at + CELL + 1] * across) * down
  );
}

function describe(ink: Float32Array): Pick<Shape, 'edges' | 'density'> {
  const edges = new Float32Array(PARTS * PARTS * DIRECTIONS);
  let count = 0;
  for (let y = 1; y < SIZE - 1; y++) {
    for (let x = 1; x < SIZE - 1; x++) {
      const at = y * SIZE + x;
      const [above, below] = [at - SIZE, at + SIZE];
      const falling = ink[below + 1] - ink[above - 1];
      const rising = ink[above + 1] - ink[below - 1];
      const slopeX = falling + rising + 2 * (ink[at + 1] - ink[at - 1]);
      const slopeY = falling - rising + 2 * (ink[below] - ink[above]);
      const [across, down] = [Math.abs(slopeX), Math.abs(slopeY)];
      if (across + down < MIN_SLOPE) continue;
      count++;
      // A slope is a part along the nearest axis and a part along the nearest diagonal.
      const axis = across > down ? (slopeX > 0 ? 0 : 4) : slopeY > 0 ? 2 : 6;
      const diagonal = slopeX > 0 ? (slopeY > 0 ? 1 : 7) : slopeY > 0 ? 3 : 5;
      addToParts(edges, x, y, axis, Math.abs(across - down));
      addToParts(edges, x, y, diagonal, Math.SQRT2 * Math.min(across, down));
    }
  }
  // A bold font has stronger edges, not other ones.
  return { edges: ofLengthOne(edges.map(Math.sqrt)), density: count / ink.length };
}

/** Shared among the nearest parts, since no two fonts have a stroke at the very same place. */
function addToParts(edges: Float32Array, x: number, y: number, direction: number, weight: number): void {
  const [partX, partY] = [x, y].map((place) => ((place + 0.5) * PARTS) / SIZE - 0.5);
  const [left, top] = [Math.floor(partX), Math.floor(partY)];
  for (let row = Math.max(0, top); row <= Math.min(PARTS - 1, top + 1); row++) {
    for (let column = Math.max(0, left); column <= Math.min(PARTS - 1, left + 1); column++) {
      const share = (1 - Math.abs(partX - column)) * (1 - Math.abs(partY - row));
      edges[(row * PARTS + column) * DIRECTIONS + direction] += share * weight;
    }
  }
}

function ofLengthOne(values: Float32Array): Float32Array {
  const length = Math.hypot(...values) || 1;
  return values.map((value) => value / length);
}

export function meanOf(all: readonly Float32Array[]): Float32Array {
  const mean = new Float32Array(PARTS * PARTS * DIRECTIONS);
  for (const values of all) for (let at = 0; at < mean.length; at++) mean[at] += values[at] / all.length;
  return mean;
}

/** What sets a character apart from the usual one. */
export const apartFrom = (mean: Float32Array, edges: Float32Array): Float32Array =>
  ofLengthOne(edges.map((value, at) => value - mean[at]));

/** 1 for the same character in the same font, about 0 for any two characters. */
export function likeness(a: Float32Array, b: Float32Array): number {
  let sum = 0;
  for (let at = 0; at < a.length; at++) sum += a[at] * b[at];
  return sum;
}
