// The rectangles that rule lines enclose on all four sides.
import type { Rect } from '#shared/geometry/boxes.ts';
import type { RuleLine } from './rule-lines.ts';

const TOLERANCE = 1.25;
const MIN_CELL_WIDTH = 8;
const MIN_CELL_HEIGHT = 7;
/** More lines than this make a drawing. */
const MAX_CROSSINGS = 300_000;

/** Values that lie this close count as one; ascending. */
export function clusterCoordinates(values: readonly number[], tolerance = TOLERANCE): number[] {
  const clusters: number[] = [];
  for (const value of values.toSorted((a, b) => a - b)) {
    const last = clusters.length - 1;
    if (last >= 0 && value - clusters[last] <= tolerance) clusters[last] = (clusters[last] + value) / 2;
    else clusters.push(value);
  }
  return clusters;
}

export function nearestIndex(values: readonly number[], wanted: number): number {
  let nearest = 0;
  values.forEach((value, index) => {
    if (Math.abs(value - wanted) < Math.abs(values[nearest] - wanted)) nearest = index;
  });
  return nearest;
}

/** The rules of one orientation, by their position. */
class RuleSet {
  readonly positions: number[];
  readonly #rules: RuleLine[][];

  constructor(rules: RuleLine[]) {
    this.positions = clusterCoordinates(rules.map(({ fixed }) => fixed));
    this.#rules = this.positions.map(() => []);
    for (const rule of rules.toSorted((a, b) => a.start - b.start)) {
      this.#rules[nearestIndex(this.positions, rule.fixed)].push(rule);
    }
  }

  covers(index: number, from: number, to: number): boolean {
    let reach = from;
    for (const { start, end } of this.#rules[index]) {
      if (start > reach + TOLERANCE) return false;
      reach = Math.max(reach, end);
      if (reach >= to - TOLERANCE) return true;
    }
    return false;
  }

  coversBetween(first: number, last: number, from: number, to: number): boolean {
    for (let index = first + 1; index < last; index++) if (this.covers(index, from, to)) return true;
    return false;
  }
}

export function findGridCells(rules: readonly RuleLine[]): Rect[] {
  const rows = new RuleSet(rules.filter(({ horizontal }) => horizontal));
  const columns = new RuleSet(rules.filter(({ horizontal }) => !horizontal));
  const [ys, xs] = [rows.positions, columns.positions];
  if (ys.length * xs.length > MAX_CROSSINGS) return [];
  const taken = new Uint8Array(ys.length * xs.length);
  const cells: Rect[] = [];
  for (let top = 0; top < ys.length - 1; top++) {
    for (let left = 0; left < xs.length - 1; left++) {
      const corner = taken[top * xs.length + left] ? undefined : findFarCorner(rows, columns, top, left);
      if (!corner) continue;
      const [bottom, right] = corner;
      for (let row = top; row < bottom; row++) taken.fill(1, row * xs.length + left, row * xs.length + right);
      cells.push({ x: xs[left], y: ys[top], width: xs[right] - xs[left], height: ys[bottom] - ys[top] });
    }
  }
  return cells;
}

function findFarCorner(
  rows: RuleSet,
  columns: RuleSet,
  top: number,
  left: number,
): [number, number] | undefined {
  const [ys, xs] = [rows.positions, columns.positions];
  const [x, y] = [xs[left], ys[top]];
  for (let bottom = top + 1; bottom < ys.length && columns.covers(left, y, ys[bottom]); bottom++) {
    if (ys[bottom] - y < MIN_CELL_HEIGHT) continue;
    for (let right = left + 1; right < xs.length && rows.covers(top, x, xs[right]); right++) {
      if (!columns.covers(right, y, ys[bottom])) continue;
      const isCell =
        xs[right] - x >= MIN_CELL_WIDTH &&
        rows.covers(bottom, x, xs[right]) &&
        !rows.coversBetween(top, bottom, x, xs[right]);
      if (isCell) return [bottom, right];
      // Any wider rectangle would have this rule running through it.
      break;
    }
  }
  return undefined;
}
