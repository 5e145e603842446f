import { expect, it } from 'vitest';
import { excelRange } from '#shared/tables/cell-address.ts';
import { emptySheet, type SheetCell } from '#shared/tables/workbook.ts';
import { areasIn, drawnCells } from './drawn-cells.ts';
import {
  axisOf,
  bandsOf,
  COLUMN_SIZES,
  lineOffsets,
  lineOnScreen,
  ROW_SIZES,
  screenPositionOf,
  scrolledToShow,
} from './geometry.ts';
import { type GridPosition, NO_SELECTION, rangeText, updateSheetSelection } from './selection.ts';

const rowAxis = (count: number, frozen: number) =>
  axisOf(lineOffsets(count, { 1: 5, 2: 900 }, ROW_SIZES, 1), 26, 600, frozen);

it('reaches the last of a million rows, with the frozen one in place', () => {
  const axis = rowAxis(1_048_576, 1);
  const end = Math.round((axis.canvas - axis.viewport) * axis.factor);
  expect(axis.canvas).toBe(8_000_000);
  expect(bandsOf(axis, end)).toMatchObject([{ last: 1_048_575 }, { first: 0, last: 0 }]);
  expect(screenPositionOf(axis, end, 1_048_575)).toBe(600 - 36);
  expect([30, 599].map((y) => lineOnScreen(axis, end, y))).toEqual([0, 1_048_575]);
  expect(scrolledToShow(axis, 0, 1_048_575, 0)).toBe(end);
  expect(screenPositionOf(axis, scrolledToShow(axis, end, 500, 0), 500)).toBe(26 + 36);
});

it('gives up frozen rows that would hide the others', () => {
  expect([2, 30].map((frozen) => rowAxis(100, frozen).frozen)).toEqual([2, 0]);
});

it('has room for the end of an identity number in a row that was saved for one line', () => {
  const line = { first: 0, last: 0, origin: 0 };
  const cell = { ref: 'A1', text: '11010519491231002X', css: { fontSize: '11pt' } } as SheetCell;
  const [{ style }] = drawnCells(
    {
      ...{ sheet: emptySheet('1', 'S', ''), cells: new Map([['A1', cell]]), marks: new Map(), covers: [] },
      ...{ linked: new Set(), found: new Set(), currentHit: undefined, isPreview: false },
    },
    {
      ...{ rows: line, cols: line, scale: 1 },
      rowOffsets: lineOffsets(1, { 0: 18 }, ROW_SIZES, 1),
      colOffsets: lineOffsets(1, {}, COLUMN_SIZES, 1),
    },
  );
  expect(style[1]).toMatchObject({ '--lines': 2 });
});

it('draws a merged area once, also when it begins outside the window', () => {
  expect(areasIn(excelRange('B2:C3'), [excelRange('A1:B3'), excelRange('F1:G1')]).map(rangeText)).toEqual([
    'A1:B3',
    'C2:C2',
    'C3:C3',
  ]);
});

it('selects, extends, adds and cuts out', () => {
  const sheet = { rows: 9, cols: 5, merges: [excelRange('D8:E9')] };
  let selection = NO_SELECTION;
  const click = (row: number, col: number, how = {}, kind: GridPosition['kind'] = 'cell') => {
    selection = updateSheetSelection(selection, { row, col, kind }, sheet, how);
    return selection.ranges.map(rangeText).join(' ');
  };
  expect(click(0, 0)).toBe('A1:A1');
  expect(click(2, 2, { extend: true })).toBe('A1:C3');
  expect(click(1, 1, { additive: true })).toBe('A1:C1 A3:C3 A2:A2 C2:C2');
  expect(click(0, 3, { extend: true }, 'col')).toBe('D1:D9');
  expect(click(8, 4)).toBe('D8:E9');
  expect(click(7, 3, { additive: true })).toBe('');
});
