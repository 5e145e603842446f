/*
 * Runs `analyzeEntityConflicts` on small lists of findings and checks which keys it suppresses and
 * which conflicts it reports. The findings are mostly placed by boxes alone, so that geometry,
 * type, origin and table cell decide the outcome. One test body serves the whole table of cases.
 */
import { expect, test } from 'vitest';
import type { ReviewEntity, ReviewEntityMeta } from '#renderer/review/model/review-entity.ts';
import { entityAt } from '#tests/helpers/review-entities.ts';
import { analyzeEntityConflicts } from './page-conflicts.ts';

/**
 * The negative offset gives no place in the text. A character is 10 wide, so 张三 at 0 reaches to
 * 20. `meta` is spread last and can replace the box.
 */
function boxed(
  id: string,
  text: string,
  x: number,
  meta: ReviewEntityMeta = {},
  type = 'name_cn',
): ReviewEntity {
  return entityAt(id, text, -9, {
    type,
    meta: { bbox: { x, y: 0, width: 10 * text.length, height: 10 }, ...meta },
  });
}
/**
 * Table and column are fixed, so two rows are enough for two different cells.
 */
const cell = (rowIndex: number) => ({
  visualTable: true,
  tableCellBBox: { x: 0, y: 0, width: 9, height: 9 },
  tableId: 1,
  rowIndex,
  colIndex: 0,
});

// Each row holds a title, the findings, the suppressed keys and the conflict keys, which read
// long::short::relation::page. In the overlap case 张三 spans 0–20 and 三丰子 10–40: they share 100 of
// the smaller area of 200, well above the 0.18 needed.
test.each<[string, ReviewEntity[], string[], string[]]>([
  [
    'OCR outranks the text layer',
    [boxed('a', '张三', 0), boxed('b', '张三', 1, { source: 'text_pdf_image_ocr' })],
    ['a'],
    [],
  ],
  ['twins that only partly meet', [boxed('a', '张三', 0), boxed('b', '张三', 12)], [], []],
  ['twins on two pages', [boxed('a', '张三', 0), boxed('b', '张三', 0, { pageNumber: 2 })], [], []],
  ['twins in two cells', [boxed('a', '张三', 0, cell(0)), boxed('b', '张三', 0, cell(1))], [], []],
  ['a nested name', [boxed('a', '张三', 0), boxed('b', '张三丰', 0)], ['a'], []],
  ['a cell that holds only a part', [boxed('a', '张三', 0, cell(0)), boxed('b', '张三丰', 0)], [], []],
  [
    'a cell in which detection found the longer name',
    [
      boxed('a', '张三', 0, { ...cell(0), supersededBy: { start: 0, end: 3, original: '张三丰' } }),
      boxed('b', '张三丰', 0),
    ],
    ['a'],
    [],
  ],
  ['a name without any place', [entityAt('a', '张三', -9), boxed('b', '张三丰', 0)], [], []],
  ['another type inside', [boxed('a', '华远', 0), boxed('b', '华远公司', 0, {}, 'org_name')], ['a'], []],
  [
    'another type that the user marked inside',
    [boxed('a', '华远', 0, { operationSource: 'user' }), boxed('b', '华远公司', 0, {}, 'org_name')],
    [],
    ['b::a::contain::1'],
  ],
  ['an overlap', [boxed('a', '张三', 0), boxed('b', '三丰子', 10)], [], ['b::a::overlap::1']],
  [
    'neighbouring lines of a tilted page',
    [
      { ...boxed('a', '张三', 0), startOffset: 0, endOffset: 2 },
      { ...boxed('b', '张三公司', 10, {}, 'org_name'), startOffset: 9, endOffset: 13 },
    ],
    [],
    [],
  ],
  ['a text that was drawn over another', [boxed('a', '张三', 0), boxed('b', '李四', 5)], [], []],
  [
    'a region without a text',
    [boxed('a', '张三', 0), boxed('b', '张三的区域', 10, { manualRegionOnly: true }, 'other')],
    [],
    [],
  ],
  ['a seal', [boxed('a', '华远', 0), boxed('b', '华远公司', 0, {}, 'signature_seal')], [], []],
])('%s', (_name, entities, suppressed, conflicts) => {
  // Sets keep their insertion order, so the lists below also fix the order of the results.
  const result = analyzeEntityConflicts(entities);
  expect([...result.suppressedKeys]).toEqual(suppressed);
  expect(result.conflicts.map(({ key }) => key)).toEqual(conflicts);
});
