// A page as a net of cells, each with the last number that was laid over it. However many shapes lie upon one another, asking
// for a place costs the same.
import type { Point, Rect, Size } from '../geometry/boxes.ts';

/** Up to A2 each is a square point. */
const MAX_CELLS = 2_100_000;

interface Crossing {
  x: number;
  turn: 1 | -1;
}

/** Where the outline crosses the middle of each row of cells from the top one on, in cells. */
function crossingsOf(
  outline: readonly Point[][],
  cellSize: number,
  top: number,
  bottom: number,
): Crossing[][] {
  const rows: Crossing[][] = [];
  for (const points of outline) {
    let [x, y] = points.at(-1) ?? [0, 0];
    for (const [nextX, nextY] of points) {
      const turn = y <= nextY ? 1 : -1;
      const first = Math.max(top, Math.ceil(Math.min(y, nextY) / cellSize - 0.5));
      const end = Math.min(bottom, Math.ceil(Math.max(y, nextY) / cellSize - 0.5));
      const slope = (nextX - x) / (nextY - y);
      for (let row = first; row < end; row++) {
        const crossing: Crossing = { x: (x + ((row + 0.5) * cellSize - y) * slope) / cellSize, turn };
        rows[row - top] ??= [];
        rows[row - top].push(crossing);
      }
      [x, y] = [nextX, nextY];
    }
  }
  return rows;
}

export class PageCells {
  readonly #cellSize: number;
  readonly #columns: number;
  readonly #rows: number;
  #cells: Int32Array | undefined;

  constructor({ width, height }: Size) {
    this.#cellSize = Math.max(1, Math.sqrt((width * height) / MAX_CELLS));
    this.#columns = Math.ceil(width / this.#cellSize) || 0;
    this.#rows = Math.ceil(height / this.#cellSize) || 0;
  }

  /** 0 where nothing was laid. */
  at([x, y]: Point): number {
    const [column, row] = [Math.floor(x / this.#cellSize), Math.floor(y / this.#cellSize)];
    const isOnPage = column >= 0 && column < this.#columns && row >= 0 && row < this.#rows;
    return isOnPage && this.#cells ? this.#cells[row * this.#columns + column] : 0;
  }

  markBox(box: Rect | undefined, value: number): void {
    if (!box) return;
    const { left, top, right, bottom } = this.#within(box);
    for (let row = top; row < bottom; row++) this.#mark(row, left, right, value);
  }

  /** @param outline Closed polygons; with the even-odd rule, or else all that they go round. */
  markShape(outline: readonly Point[][], isEvenOdd: boolean, clip: Rect, value: number): void {
    const { left, top, right, bottom } = this.#within(clip);
    crossingsOf(outline, this.#cellSize, top, bottom).forEach((crossings, row) => {
      crossings.sort((a, b) => a.x - b.x);
      let winding = 0;
      let from = 0;
      for (const { x, turn } of crossings) {
        const to = Math.ceil(x - 0.5);
        if (winding !== 0) this.#mark(top + row, Math.max(left, from), Math.min(right, to), value);
        winding = isEvenOdd ? 1 - winding : winding + turn;
        from = to;
      }
    });
  }

  #mark(row: number, from: number, to: number, value: number): void {
    if (from >= to) return;
    this.#cells ??= new Int32Array(this.#columns * this.#rows);
    this.#cells.fill(value, row * this.#columns + from, row * this.#columns + to);
  }

  /** The cells whose middle lies in the box. */
  #within({ x, y, width, height }: Rect): { left: number; top: number; right: number; bottom: number } {
    const cellOf = (place: number, end: number) =>
      Math.min(end, Math.max(0, Math.ceil(place / this.#cellSize - 0.5)));
    return {
      left: cellOf(x, this.#columns),
      top: cellOf(y, this.#rows),
      right: cellOf(x + width, this.#columns),
      bottom: cellOf(y + height, this.#rows),
    };
  }
}
