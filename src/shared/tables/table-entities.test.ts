/*
 * Checks how marks turn one cell into masked text, and which marks validation refuses, all on the
 * same small cell.
 */
import { expect, test } from 'vitest';
import { excelRedactedCellText, type TableEntity } from './table-entities.ts';
import { validateTableEntities } from './validate-entities.ts';
import { emptySheet, type SheetCell, type TableImage } from './workbook.ts';

/**
 * Text and display differ, so a result shows whether the text was masked or the display was
 * returned untouched.
 */
const cell = { ref: 'A1', text: 'ABC-7 ABC', display: 'shown', literals: [] } as unknown as SheetCell;
const mark = (start: number, end: number, more?: Partial<TableEntity>): TableEntity => ({
  id: '1',
  type: 'other',
  sheetId: '1',
  cellRef: 'A1',
  text: cell.text.slice(start, end),
  start,
  end,
  target: 'value',
  replacement: 'X',
  action: 'pseudonym',
  selected: true,
  deleted: false,
  manual: false,
  ...more,
});

// Spans that only touch are accepted. In the last case the value mark at 1 to 2 blocks the first
// ABC for the formula literal, so only the ABC at 6 becomes F.
test.each([
  [[mark(0, 3), mark(3, 5)], 'XX ABC'],
  [[mark(0, 99, { deleted: true })], 'shown'],
  [[mark(0, 3, { target: 'formula', replacement: 'F' }), mark(1, 2)], 'AXC-7 F'],
])('masks a cell, case %#', (entities, text) => {
  expect(excelRedactedCellText(cell, entities)).toBe(text);
});

test('refuses spans that overlap', () => {
  expect(() => excelRedactedCellText(cell, [mark(0, 3), mark(2, 5)])).toThrow('重叠标记');
});

const range = { r1: 0, c1: 0, r2: 1, c2: 1 };
// Both pictures cover the same range, so masking a alone leaves b underneath. With r2 at 0 the
// range no longer reaches the pictures' last row.
test.each<[Partial<TableEntity>, string]>([
  [{ text: 'ABD' }, '不一致'],
  [{ cellRef: 'B9' }, '不一致'],
  [{ replacement: ' ' }, '替代内容无效'],
  [{ target: 'formula' }, '公式字符串'],
  [{ target: 'image', range, imageIds: ['a'] }, '与其他图片重叠'],
  [{ target: 'image', range: { ...range, r2: 0 }, imageIds: ['a', 'b'] }, '定位不完整'],
])('refuses %j and names its cell', (fault, text) => {
  const images = ['a', 'b'].map((id) => ({ id, range, supported: true }) as TableImage);
  const book = {
    sourceFingerprint: '',
    warnings: [],
    cellCount: 1,
    sheets: [{ ...emptySheet('1', 'S', ''), cells: [cell], images }],
  };
  expect(() => validateTableEntities(book, [mark(0, 3, fault)])).toThrow(
    expect.objectContaining({
      message: expect.stringContaining(text),
      issue: { sheetId: '1', cellRef: fault.cellRef ?? 'A1' },
    }),
  );
});
