import { expect, test } from 'vitest';
import { buildExcelAuditState, findCellTextOccurrences } from './cell-audit.ts';
import { collectExcelSearchMatches, isHitMarked } from './cell-search.ts';
import type { TableEntity } from './table-entities.ts';
import type { SheetCell } from './workbook.ts';

const cells = ['张三(Abc)', '张 三', '张三'].map(
  (text, row) =>
    ({ ref: `A${row + 1}`, row, col: 0, text, display: text, literals: [] }) as unknown as SheetCell,
);
const book = { sheets: [{ id: '1', name: '名单', cells }] };
const mark = {
  sheetId: '1',
  target: 'value',
  text: '张三',
  start: 0,
  end: 2,
  replacement: '甲',
  selected: true,
};
const entities = [
  { ...mark, id: 'a', cellRef: 'A1', type: 'name_cn' },
  { ...mark, id: 'b', cellRef: 'A3', type: 'org_name' },
] as TableEntity[];

test.each([
  ['张三', false, ['A1 true', 'A3 true']],
  ['三(aBC', false, ['A1 false']],
  ['张三', true, []],
  ['甲(', true, ['A1 false']],
])('searching %s, in the preview: %s', (query, preview, expected) => {
  const hits = collectExcelSearchMatches(book, entities, query, preview);
  expect(hits.map(({ cellRef, insideHighlight }) => `${cellRef} ${insideHighlight}`)).toEqual(expected);
});

test('whether a hit is marked can be told after a search without the marks', () => {
  const parts = [
    { ...mark, cellRef: 'A1', text: '张', end: 1 },
    { ...mark, cellRef: 'A1', text: '三(', start: 1, end: 3 },
    { ...mark, cellRef: 'A2', text: '张', end: 1 },
    { ...mark, cellRef: 'A3', deleted: true },
  ] as TableEntity[];
  const told = collectExcelSearchMatches(book, [], '张').map((hit) =>
    isHitMarked(
      hit,
      parts.filter(({ cellRef }) => cellRef === hit.cellRef),
    ),
  );
  const known = collectExcelSearchMatches(book, parts, '张').map(({ insideHighlight }) => insideHighlight);
  expect(told).toEqual(known);
  expect(isHitMarked(collectExcelSearchMatches(book, [], '张三(a')[0], parts)).toBe(false);

  // A number shown as 8,613: a mark of some of its digits says nothing of the places on the screen.
  const number = { ...cells[0], text: '8613', display: '8,613' };
  const [hit] = collectExcelSearchMatches({ sheets: [{ id: '1', name: '', cells: [number] }] }, [], '8,');
  const marked = (end: number) => isHitMarked(hit, [{ ...mark, text: '8613', end } as TableEntity]);
  expect([marked(3), marked(4)]).toEqual([false, true]);
});

test('only marks that together hold the whole place cover it', () => {
  const part = (cellRef: string, text: string, start: number) =>
    ({
      ...mark,
      id: `${cellRef}${start}`,
      cellRef,
      text,
      start,
      end: start + text.length,
      type: 'other',
    }) as TableEntity;
  const marks = [part('A1', '张', 0), part('A3', '张', 0), part('A3', '三', 1)];
  const { uncoveredMatches, otherTypeMatches } = buildExcelAuditState(
    book,
    { entities: marks },
    '张三',
    'name_cn',
  );
  expect(uncoveredMatches.map(({ cellRef }) => cellRef)).toEqual(['A1', 'A2']);
  expect(otherTypeMatches.map(({ cellRef }) => cellRef)).toEqual(['A3']);
});

test('an audit sees through blanks and full-width forms, and tells how each place is marked', () => {
  expect(buildExcelAuditState(book, { entities }, '张三', 'name_cn')).toMatchObject({
    sameTypeCount: 1,
    otherTypeMatches: [{ entityId: 'b' }],
    uncoveredMatches: [{ location: '名单!A2', text: '张 三', normalized: true }],
  });
  const ranges = [{ r1: 1, r2: 1, c1: 0, c2: 0 }];
  expect(buildExcelAuditState(book, { entities }, '张三', 'name_cn', { ranges }).totalCount).toBe(1);
  expect(findCellTextOccurrences('ＡＡＡ', 'AA').map(({ start }) => start)).toEqual([0, 1]);
});
