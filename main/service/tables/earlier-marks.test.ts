/*
 * Checks that a mark is rewritten to the plain form of a number only where the cell is really read
 * that way now.
 */
import { expect, test } from 'vitest';
import { openTablePackage } from '#main/tables/table-package.ts';
import { marksOnPlainNumbers } from '#shared/tables/earlier-marks.ts';
import type { ExcelReviewEntity } from '#shared/workspace/drafts.ts';
import { workbookOf } from '#tests/helpers/documents/xlsx-fixtures.ts';
import { handleInMemory } from './table-handle.ts';

test('the marks of an earlier review fit the numbers as they are read now, and texts keep theirs', async () => {
  // Both cells hold the same characters, but `t="str"` makes the second a text, whose final zero
  // counts.
  const rows = '<row><c><v>1200.0</v></c><c t="str"><v>1200.0</v></c></row>';
  const table = handleInMemory(await openTablePackage('a.xlsx', workbookOf({ rows })));
  const marks = ['A1', 'B1'].map(
    (cellRef) =>
      ({
        sheetId: table.book.sheets[0].id,
        cellRef,
        target: 'value',
        text: '1200.0',
        start: 0,
        end: 6,
      }) as ExcelReviewEntity,
  );
  // Both marks are candidates for 1200; the text read from each cell decides. The end moves with
  // the text, from 6 to 4.
  expect(await marksOnPlainNumbers(marks, table.book, (refs) => table.read({ refs }))).toMatchObject([
    { text: '1200', end: 4 },
    { text: '1200.0', end: 6 },
  ]);
});
