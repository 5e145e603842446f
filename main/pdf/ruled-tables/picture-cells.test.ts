import { expect, test } from 'vitest';
import { boundsOfPoints } from '#shared/geometry/box-math.ts';
import { pictureCellFinder } from './picture-cells.ts';

const [WIDTH, HEIGHT, LEFT, TOP] = [700, 500, 60, 60];
const ROW_HEIGHT = 24;
const EDGES = [0, 60, 180, 300, 420, 550];
const [COLUMNS, ROWS] = [EDGES.length - 1, 15];

test.each<[string, (x: number, y: number) => [number, number]]>([
  ['lies flat', (x, y) => [x, y]],
  ['lies askew', (x, y) => [x - 0.04 * (y - 250), y + 0.04 * (x - 350)]],
  ['bows', (x, y) => [x, y + 14 * Math.sin((Math.PI * x) / WIDTH)]],
  [
    'was photographed from the side',
    (x, y) => [x + 0.0001 * (x - 350) * (y - 250), y + 0.0001 * (x - 350) * (y - 250)],
  ],
])('each cell of a table that %s has its row and its column', (_, place) => {
  const greys = new Uint8Array(WIDTH * HEIGHT).fill(230);
  const dot = (across: number, down: number) => {
    const [x, y] = place(LEFT + across, TOP + down).map(Math.round);
    for (const at of [0, 1, WIDTH, WIDTH + 1]) greys[y * WIDTH + x + at] = 40;
  };
  for (let row = 0; row <= ROWS; row++) {
    for (let across = 0; across <= EDGES[COLUMNS]; across += 0.5) dot(across, row * ROW_HEIGHT);
  }
  for (let column = 0; column <= COLUMNS; column++) {
    for (let down = 0; down <= ROWS * ROW_HEIGHT; down += 0.5) dot(EDGES[column], down);
  }
  const textIn = (row: number, from: number, to: number) =>
    boundsOfPoints(
      [from, (from + to) / 2, to].flatMap((x) =>
        [0.2, 0.8].map((y) => place(LEFT + x, TOP + (row + y) * ROW_HEIGHT)),
      ),
    );
  // The strokes of a word that fills its cell run together.
  for (const [column, row] of [5, 9].entries()) {
    const [from, to] = [EDGES[column], EDGES[column + 1]];
    for (let across = from + 8; across <= to - 8; across += 0.5) dot(across, (row + 0.5) * ROW_HEIGHT);
  }
  const texts = [textIn(5, 0, EDGES[1]), textIn(9, EDGES[1], EDGES[2]), textIn(12, 0, EDGES[COLUMNS])];
  const cellOf = pictureCellFinder(greys, { width: WIDTH, height: HEIGHT }, 1, texts, []);
  const found = Array.from({ length: ROWS * COLUMNS }, (__, at) => {
    const [row, column] = [Math.floor(at / COLUMNS), at % COLUMNS];
    const [x, y] = place(LEFT + (EDGES[column] + EDGES[column + 1]) / 2, TOP + (row + 0.5) * ROW_HEIGHT);
    const cell = cellOf({ x: x - 20, y: y - 6, width: 40, height: 12 });
    return [cell?.rowIndex, cell?.colIndex];
  });
  expect(found).toEqual(found.map((__, at) => [Math.floor(at / COLUMNS), at % COLUMNS]));
});

test('the stroke of a character that fills a low row is no border', () => {
  const [width, height, row] = [320, 120, 20];
  const [edges, stroke] = [[10, 150, 300], 71];
  const greys = Uint8Array.from({ length: width * height }, (_, at) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    const isIn = x >= 10 && x <= 300 && y >= 10 && y <= 10 + 5 * row;
    const isStroke = x === stroke && y >= 10 + 2 * row && y <= 10 + 3 * row;
    return isIn && ((y - 10) % row === 0 || edges.includes(x) || isStroke) ? 0 : 255;
  });
  const characters = [40, 60, 80].map((x) => ({ x, y: 12 + 2 * row, width: 20, height: 16 }));
  // Read in one line with those before the border, a character gets a box that begins there.
  const overBorder = [0, 1, 3, 4].map((at) => ({ x: 144, y: 12 + at * row, width: 24, height: 16 }));
  const cellOf = pictureCellFinder(greys, { width, height }, 1, [], [...characters, ...overBorder]);
  const columns = [...characters, { ...characters[0], x: 200 }].map((box) => cellOf(box)?.colIndex);
  expect(columns).toEqual([0, 0, 0, 1]);
});

test('a border stays where the texts beside it were read across it, row after row', () => {
  const [width, height, row] = [320, 240, 20];
  const edges = [10, 150, 300];
  const greys = Uint8Array.from({ length: width * height }, (_, at) => {
    const [x, y] = [at % width, Math.floor(at / width)];
    const isIn = x >= 10 && x <= 300 && y >= 10 && y <= 10 + 10 * row;
    return isIn && ((y - 10) % row === 0 || edges.includes(x)) ? 0 : 255;
  });
  const misplaced = Array.from({ length: 10 }, (_, at) => ({
    x: 144,
    y: 12 + at * row,
    width: 16,
    height: 16,
  }));
  const cellOf = pictureCellFinder(greys, { width, height }, 1, [], misplaced);
  const columns = [60, 200].map((x) => cellOf({ x, y: 12, width: 20, height: 16 })?.colIndex);
  expect(columns).toEqual([0, 1]);
});
