import { expect, test } from 'vitest';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { askPdf } from '../library/pdf-document.ts';
import { loadPdfLibrary } from '../library/pdf-library.ts';
import { extractVectorTableHints, pickVectorTableCell } from './table-hints.ts';
import { looksLikeVectorTablePage } from './table-page.ts';

type Line = [x: number, y: number, width: number, height: number];

// Three rows of three cells; the first two cells of the top row are one.
const GRID: Line[] = [
  ...[0, 20, 40, 60].map((y): Line => [0, y, 150, 0]),
  ...[0, 100, 150].map((x): Line => [x, 0, 0, 60]),
  [50, 0, 0, 40],
];
const stroked = GRID.map(([x, y, width, height]) => `${x} ${y} m ${x + width} ${y + height} l S`).join(' ');
const filled = GRID.map(
  ([x, y, width, height]) => `${x - 0.5} ${y - 0.5} ${width + 1} ${height + 1} re f`,
).join(' ');

/** The drawing stands in a form, which moves it to (100, 500). */
async function hintsOf(drawing: string) {
  const pdf = await makePdf(({ document: { context }, page }) => {
    const form = context.stream(drawing, {
      Subtype: 'Form',
      BBox: [-99, -499, 500, 300],
      Matrix: [1, 0, 0, 1, 100, 0],
    });
    const name = page.node.newXObject('Table', context.register(form));
    page.node.addContentStream(context.register(context.stream(`1 0 0 1 0 500 cm ${name} Do`)));
  });
  return askPdf(pdf, async (document) =>
    extractVectorTableHints(await document.getPage(1), await loadPdfLibrary()),
  );
}

// A double border, of which the outer one reaches beyond what counts as a cell, and a heading of its own.
const framed = `-90 -490 580 780 re S -50 -400 500 650 re S -50 100 m 450 100 l S ${stroked}`;

test.each([
  ['strokes', stroked],
  ['thin bars', filled],
  ['strokes within frames', framed],
])('a grid of %s gives its cells', async (_name, drawing) => {
  const hints = await hintsOf(drawing);
  expect(hints).toHaveLength(8);
  const bbox = { x: 100, y: 240, width: 100, height: 20 };
  expect(hints[0]).toMatchObject({ rowIndex: 0, colIndex: 0, colSpan: 2, rowCount: 3, colCount: 3, bbox });
  const text = { x: 155, y: 285, width: 40, height: 10 };
  expect(pickVectorTableCell(text, hints)).toMatchObject({ rowIndex: 2, colIndex: 1 });
  expect(pickVectorTableCell({ ...text, y: 297 }, hints)).toBeUndefined();
});

test.each([
  ['with a text above it', 80],
  ['at the top of the cell', 60],
])('a table in a cell of another one has cells of its own, %s', async (_name, top) => {
  const rules = [-20, top, top + 20].map((y) => `-20 ${y} m 180 ${y} l S`);
  const sides = [-20, 180].map((x) => `${x} -20 m ${x} ${top + 20} l S`);
  const head = [40, 120].map((x) => `${x} ${top} m ${x} ${top + 20} l S`);
  const hints = await hintsOf([...rules, ...sides, ...head, stroked].join(' '));
  const text = { x: 155, y: 285, width: 40, height: 10 };
  expect(pickVectorTableCell(text, hints)).toMatchObject({
    tableId: 1,
    rowIndex: 2,
    colIndex: 1,
    rowCount: 3,
  });
  expect(pickVectorTableCell({ ...text, x: 85, width: 10 }, hints)).toMatchObject({
    tableId: 0,
    rowIndex: 1,
  });
});

test('two cells and curved lines are no table', async () => {
  expect(await hintsOf('0 0 50 20 re 50 0 50 20 re S')).toEqual([]);
  expect(await hintsOf(stroked.replaceAll(' l S', ' l 1 2 3 4 5 6 c S'))).toEqual([]);
});

test('only a page with columns or a heading of a table is scanned', () => {
  const cells = (columns: number) =>
    Array.from({ length: 9 }, (_, at) => ({
      x: 60 * (at % columns),
      y: 20 * Math.floor(at / columns),
      width: 30,
      height: 10,
    }));
  expect(looksLikeVectorTablePage('', 9, cells(3))).toBe(true);
  expect(looksLikeVectorTablePage('', 9, cells(2))).toBe(false);
  expect(looksLikeVectorTablePage('序号', 9, cells(2))).toBe(true);
  expect(looksLikeVectorTablePage('序号', 7, cells(3).slice(2))).toBe(false);
});
