/*
 * Units come out in the order of the cells, so in this grid of two columns units[3] is row 1,
 * column 1.
 */
import { expect, test } from 'vitest';
import { tableOf } from '#tests/helpers/documents/tables.ts';
import { buildTableCellUnits } from './cell-units.ts';

test('a cell becomes a unit that knows its headers', () => {
  const cells = tableOf([
    ['姓名', '联系电话'],
    ['张三', '13800138000'],
    ['地址', '某路1号'],
  ]);
  const units = buildTableCellUnits(cells);
  expect(units).toHaveLength(6);
  expect(units[3]).toEqual({
    unitId: 'table-0-1-1',
    sourceRegion: 'table',
    kind: 'table_cell',
    text: '13800138000',
    anchorStatus: 'ok',
    structure: { tableIndex: 0, rowIndex: 1, colIndex: 1, rowSpan: 1, colSpan: 1 },
    context: { colHeaderText: '联系电话', nearbyLabels: ['联系电话'] },
    anchor: { tableIndex: 0, rowIndex: 1, colIndex: 1 },
  });
  expect(units[5].context).toEqual({
    rowHeaderText: '地址',
    colHeaderText: '联系电话',
    nearbyLabels: ['地址', '联系电话'],
  });
  // A corner cell has no header to its left or above; its own text is skipped, and labels of its
  // row come before those of its column.
  expect(units[0].context).toEqual({ nearbyLabels: ['联系电话', '地址'] });
});
