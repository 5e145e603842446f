// The straight lines in the picture of a page, for the tables of a scan.
import { centreXOf, centreYOf } from '#shared/geometry/box-math.ts';
import type { Point, Rect, Size } from '#shared/geometry/boxes.ts';
import { median } from '#shared/numbers.ts';
import type { RuleLine } from './rule-lines.ts';

/** Darker than the paper by so much; a thin line is grey. */
const INK = 30;
// In points. Only the strokes of large letters are as long as the shortest line.
const MIN_RUN = 15;
const MAX_THICKNESS = 3;
const MIN_LENGTH_FOR_TILT = 80;
/** No row or column is as narrow. */
const THICK_LINE = 3;
/** Lines may miss the corner of their cell. */
const SLACK = 4;
/** In pixels. */
const GAP = 3;
/** Of a line's length. The dots of a halftone picture leave more of it white. */
const MIN_INK = 0.8;

/** What is dark without a break along one row of pixels, or along one column. */
interface Run {
  start: number;
  end: number;
}

/** Runs that lie against each other; on a scan that lies askew, a line is made of many. */
export interface Line extends Run {
  runs: number;
  ink: number;
  acrossSum: number;
  /** At which row it starts and ends. */
  acrossStart: number;
  acrossEnd: number;
  last: Run & { across: number };
  /** The ends of its runs, each with their length: of a line that lies straight, the middle of its only one would say nothing. */
  path: { along: number; across: number; length: number }[];
}

export interface PictureLines {
  /** As they would lie if the page were level. */
  lines: RuleLine[];
  tilt: Tilt;
}

/** How far a page lies askew: the fall of its lines, and the point around which it is turned back. */
export interface Tilt {
  slope: number;
  centre: Point;
}

/** Where a box would lie if the page were level. */
export function levelled<Box extends Rect>(box: Box, { slope, centre: [x, y] }: Tilt): Box {
  const [across, down] = [centreXOf(box) - x, centreYOf(box) - y];
  return { ...box, x: box.x + slope * down, y: box.y - slope * across };
}

export interface FoundLines {
  level: Line[];
  upright: Line[];
}

/** All but the strokes of common letters. @param scale Pixels for a point. */
export function findPictureLines(greys: Uint8Array, { width, height }: Size, scale: number): FoundLines {
  const some = Array.from({ length: Math.ceil(greys.length / 97) }, (_, at) => greys[97 * at]);
  const inkBelow = median(some) - INK;
  const [rows, columns] = [
    { count: height, step: width },
    { count: width, step: 1 },
  ];
  const find = (across: Axis, along: Axis) =>
    linesAlong({ greys, inkBelow, minRun: MIN_RUN * scale }, across, along).filter(
      ({ ink, start, end }) => ink / (end - start) <= MAX_THICKNESS * scale,
    );
  return { level: find(rows, columns), upright: find(columns, rows) };
}

export const isLong = ({ start, end }: Run, scale: number): boolean =>
  end - start >= MIN_LENGTH_FOR_TILT * scale;

export function slopeOf(level: readonly Line[], scale: number): number {
  const slopes = level
    .filter((line) => isLong(line, scale))
    .map(({ start, end, acrossStart, acrossEnd }) => (acrossEnd - acrossStart) / (end - start));
  return slopes.length > 0 ? median(slopes) : 0;
}

export function levelLines(
  { level, upright }: FoundLines,
  { width, height }: Size,
  scale: number,
): PictureLines {
  const tilt: Tilt = {
    slope: slopeOf(level, scale),
    centre: [width / scale / 2, height / scale / 2],
  };
  const toRule = ({ start, end, acrossSum, runs }: Line, horizontal: boolean): RuleLine => {
    const across = (acrossSum / runs + 0.5) / scale;
    const [from, length] = [start / scale, (end - start) / scale];
    const box = levelled(
      horizontal
        ? { x: from, y: across, width: length, height: 0 }
        : { x: across, y: from, width: 0, height: length },
      tilt,
    );
    const [fixed, first] = horizontal ? [box.y, box.x] : [box.x, box.y];
    return { horizontal, fixed, start: first - SLACK, end: first + length + SLACK };
  };
  return {
    lines: [
      ...inOnePlace(level.map((line) => toRule(line, true))),
      ...inOnePlace(upright.map((line) => toRule(line, false))),
    ],
    tilt,
  };
}

/** A thick line is found in several pieces, one a little above the other: each would begin a row of its own. */
function inOnePlace(rules: readonly RuleLine[]): RuleLine[] {
  const places = new Map<number, number>();
  return rules
    .toSorted((a, b) => b.end - b.start - (a.end - a.start))
    .map((rule) => {
      const at = Math.floor(rule.fixed / THICK_LINE);
      const near = [at - 1, at, at + 1].flatMap((index) => places.get(index) ?? []);
      const place = near.find((fixed) => Math.abs(fixed - rule.fixed) <= THICK_LINE) ?? rule.fixed;
      places.set(Math.floor(place / THICK_LINE), place);
      return { ...rule, fixed: place };
    });
}

interface Picture {
  greys: Uint8Array;
  inkBelow: number;
  minRun: number;
}

interface Axis {
  count: number;
  step: number;
}

function linesAlong(picture: Picture, across: Axis, along: Axis): Line[] {
  const lines: Line[] = [];
  let open: Line[] = [];
  for (let row = 0; row < across.count; row++) {
    open = open.filter(({ last }) => row - last.across <= GAP);
    for (const run of runsIn(picture, row * across.step, along)) {
      const { start, end } = run;
      const line = open.find(({ last }) => start <= last.end + GAP && end >= last.start - GAP);
      const last = { ...run, across: row };
      const ends = [start, end].map((along) => ({ along, across: row, length: end - start }));
      if (line) {
        if (start < line.start) Object.assign(line, { start, acrossStart: row });
        if (end > line.end) Object.assign(line, { end, acrossEnd: row });
        line.runs++;
        line.ink += end - start;
        line.acrossSum += row;
        line.last = last;
        line.path.push(...ends);
      } else {
        const begun = {
          ...run,
          runs: 1,
          ink: end - start,
          acrossSum: row,
          acrossStart: row,
          acrossEnd: row,
          last,
          path: ends,
        };
        lines.push(begun);
        open.push(begun);
      }
    }
  }
  return lines;
}

function runsIn({ greys, inkBelow, minRun }: Picture, first: number, { count, step }: Axis): Run[] {
  const runs: Run[] = [];
  let start = -1;
  let end = -1;
  let ink = 0;
  for (let at = 0; at <= count; at++) {
    const isDark = at < count && greys[first + at * step] < inkBelow;
    if (isDark) {
      if (start < 0) [start, ink] = [at, 0];
      end = at + 1;
      ink++;
    } else if (start >= 0 && (at === count || at - end >= GAP)) {
      if (end - start >= minRun && ink >= MIN_INK * (end - start)) runs.push({ start, end });
      start = -1;
    }
  }
  return runs;
}
