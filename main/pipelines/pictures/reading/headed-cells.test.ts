/*
 * Small tables are laid out as tokens in boxes of 100 by 30, joined into cells by
 * `reconstructVisualTables` and handed to `withHeadedCells`. The expected lists also fix the
 * order: known matches that were kept, then what the columns add, row by row.
 */
import { expect, test } from 'vitest';
import type { LayoutToken } from '#main/canonical/document-tables/layout/layout-tokens.ts';
import { reconstructVisualTables } from '#main/canonical/document-tables/visual/visual-tables.ts';
import { matchIn } from '#tests/helpers/placed-match.ts';
import { withHeadedCells } from './headed-cells.ts';

function read(rows: readonly string[][]) {
  const text = rows.map((row) => row.join(' ')).join('\n');
  let end = 0;
  const tokens = rows.flatMap((row, rowIndex) =>
    row.flatMap((cell, colIndex): LayoutToken[] => {
      const start = end;
      // The 1 is for the blank or line break after a cell: 姓名 spans 0 to 2 and the next cell
      // starts at 3. Empty cells move on by 1 too, though they give no token, so that offsets
      // still fit `text`.
      end += cell.length + 1;
      const bbox = { x: 100 * colIndex, y: 30 * rowIndex, width: 100, height: 30 };
      const vectorTableCell = { tableId: 0, rowIndex, colIndex, bbox };
      const place = { pageNumber: 1, bbox, vectorTableCell, globalTextStart: start, globalTextEnd: end - 1 };
      return cell ? [{ id: `${start}`, source: 'image', text: cell, confidence: 1, ...place }] : [];
    }),
  );
  return { text, tokens, cells: reconstructVisualTables(tokens).flatMap((table) => table.cells) };
}

test('in a picture, the heading of a column tells what its misread cells are', () => {
  const { text, tokens, cells } = read([
    ['姓名', '地区', '金额', '账号'],
    ['沅朴', '4107', '+62. 0', '3 70192834 5'],
    ['', '4107', '23', '70192'],
    ['无', '青禾', '0.00', ''],
  ]);
  // 4107 goes because 地区 heads codes. The card number stays, and the wider reading around it is
  // added, since a known match must contain a value to keep it out.
  const known = [matchIn(text, '4107', {}, 'contract_amount'), matchIn(text, '70192834', {}, 'bank_card')];
  expect(withHeadedCells(known, cells, tokens).map(({ type, original }) => [type, original])).toEqual([
    ['bank_card', '70192834'],
    ['name_cn', '沅朴'],
    ['contract_amount', '+62. 0'],
    ['bank_card', '3 70192834 5'],
    ['contract_amount', '23'],
  ]);
});

test('a total below 币种 and 金额 is no code, and 请假 nobody who has signed', () => {
  const { text, tokens, cells } = read([
    ['姓名', '币种', '金额', '签名'],
    ['林晓舟', '1', '12000', '请假'],
    ['合计', '16480', '', ''],
  ]);
  const total = cells.find((cell) => cell.text === '16480')!;
  // Now it reaches below 金额 as well, so not every heading above it announces codes.
  total.colSpan = 2;
  const known = [matchIn(text, '16480', {}, 'contract_amount')];
  const found = withHeadedCells(known, cells, tokens).map(({ original }) => original);
  expect(found).toEqual(['16480', '林晓舟', '12000']);
});

// At most two of the four cells in the first row are labels, and a heading row needs more than
// half.
test('the labels of a form head nothing', () => {
  const { tokens, cells } = read([
    ['姓名', '林晓舟', '性别', '女'],
    ['住址', '青禾路8号', '金额', '23'],
    ['备注', '', '编号', '4107'],
  ]);
  expect(withHeadedCells([], cells, tokens)).toEqual([]);
});
