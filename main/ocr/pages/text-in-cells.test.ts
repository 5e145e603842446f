import { expect, it } from 'vitest';
import type { CellFinder } from '#main/canonical/pdf/table-cells.ts';
import { speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { withoutFalseTables } from './text-in-cells.ts';

/** A table with a border at each of these places. */
const tableWith = (...borders: number[]): CellFinder => {
  const cells = borders.map((_, colIndex) => ({ tableId: 0, rowIndex: 0, colIndex }));
  return ({ x, width }) => cells[borders.findLastIndex((border) => border <= x + width / 2)];
};

it.each([
  ['running text', ['批发服装，零售鞋帽，', '制作广告、组织会议。'], [0, 80, 180], false],
  ['the cells of a table', ['服装，鞋帽三百件', '广告、会议三百次'], [0, 122], true],
])('tells whether the rules of a table part %s', (_, texts, borders, isTable) => {
  const lines = texts.map((text, row) => speltLine(text, 0, 40 * row));
  const cellOf = withoutFalseTables(lines, tableWith(...borders));
  expect(cellOf({ x: 10, y: 0, width: 10, height: 10 }) !== undefined).toBe(isTable);
});
