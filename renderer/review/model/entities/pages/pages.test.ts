import { expect, test } from 'vitest';
import type { ReviewEntityMeta } from '#renderer/review/model/review-entity.ts';
import { entityAt, idsOf } from '#tests/helpers/review-entities.ts';
import { displayRectToPage, pageRectToDisplay } from './mask-boxes.ts';
import { normalizeRepeatedImageGroups } from './repeated-images.ts';
import { listPdfUnlocatedEntities, summarizeUnlocatedEntities } from './unlocated.ts';

const bbox = { x: 10, y: 20, width: 100, height: 50 };
const onPage = (id: string, text: string, start: number, meta: ReviewEntityMeta = {}, pageNumber = 1) =>
  entityAt(id, text, start, { meta, pageNumber, position: { start, end: start + text.length } });

test('boxes go to the screen and back', () => {
  const view = { width: 600, height: 800, sx: 1, sy: 1, rotation: 90, offsetX: 0, offsetY: 0 };
  expect(pageRectToDisplay(bbox, view)).toEqual({ x: 730, y: 10, width: 50, height: 100 });
  for (const rotation of [0, 90, 180, -90]) {
    const zoomed = { ...view, sx: 2, sy: 4, offsetX: 7, offsetY: 9, rotation };
    expect(displayRectToPage(pageRectToDisplay(bbox, zoomed), zoomed)).toEqual(bbox);
  }
});

test('each live mask of the user settles one unlocated finding', () => {
  const missing = { anchorStatus: 'missing' };
  const drawn = { manual: true, bbox };
  const entities = [
    onPage('0', '张三', 0, missing, 3),
    onPage('1', '张三', 0, { ...missing, anchorReason: '表格内容' }, 3),
    onPage('2', 'ACME', 0, { ...missing, anchorReason: 'forced_rule_unanchored' }, 5),
    onPage('3', '李四', 0, { ...missing, operationSource: 'user' }),
    onPage('4', '王五', 0, { ...missing, bbox }),
    onPage('5', '张三', 0, drawn, 3),
    onPage('6', 'acme', 0, drawn, 2),
    { ...onPage('7', '李四', 0, drawn), deleted: true },
  ];
  const open = listPdfUnlocatedEntities(entities);
  expect(idsOf(open)).toEqual(['pdf-unlocated-1', 'pdf-unlocated-3']);
  expect(summarizeUnlocatedEntities([{ entities: open }]).groups).toEqual([
    { label: '未定位（大段/表格文字）', count: 1, pages: [3] },
    { label: '未定位', count: 1, pages: [1] },
  ]);
  const both = summarizeUnlocatedEntities([{}, { entities: open }, { entities: open }]);
  expect([both.fileCount, both.total, both.files[0].fileName, both.groups[0].pages]).toEqual([
    2,
    4,
    '文件2',
    [],
  ]);
});

test('a repeated picture needs two pages of the document and a box on the page', () => {
  const good = {
    id: 'g',
    pageNumbers: [2, 1, 9],
    representativePageNumber: 1,
    pageWidth: 110,
    pageHeight: 70,
    bbox,
  };
  const faults = [
    { pageNumbers: [1, 1, 9] },
    { representativePageNumber: 3 },
    { pageWidth: 109 },
    { bbox: null },
  ];
  const list = [null, ...faults.map((fault) => ({ ...good, id: 'bad', ...fault })), good, good];
  expect(normalizeRepeatedImageGroups(list, 5)).toEqual([{ ...good, pageNumbers: [1, 2] }]);
});
