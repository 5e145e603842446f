import { describe, expect, test, vi } from 'vitest';
import { buildPdfPageMappingIndex } from '#main/canonical/pdf/page-offsets.ts';
import type { PIIMatch, PIIMatchMeta } from '#shared/entities/pii-match.ts';
import type { PageBox } from '#shared/geometry/boxes.ts';
import type { PdfSourcePage, PdfTextBlock } from '#shared/pdf/source-page.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { isPdfSpanWithinSameCell, mapMatchesToPdfPages } from './pdf-match-places.ts';

/** What the search on a page without source places finds. */
let found: PageBox[] = [];

vi.mock('#main/pdf/location/find-bbox-in-page.ts', () => ({ findBboxForMatchInPage: () => found }));

function page(pageNumber: number, texts: string[], fields: Partial<PdfSourcePage> = {}): PdfSourcePage {
  let offset = 0;
  const textBlocks = texts.map((text, index): PdfTextBlock => {
    const textStart = offset;
    offset += text.length;
    const box = { x: 10, y: 20 * index, width: 10 * text.length, height: 12 };
    return { text, pageNumber, ...box, textStart, textEnd: offset, sourceId: `s${index}` };
  });
  const text = texts.join('');
  const origin = { sourceSegments: [], sourceVersion: '', sourceWarnings: [] };
  return {
    pageNumber,
    text,
    rawText: text,
    textBlocks,
    pageWidth: 200,
    pageHeight: 300,
    ...origin,
    ...fields,
  };
}

const match = (start: number, original: string, meta?: PIIMatchMeta) =>
  matchAt('org_name', original, start, meta);

const box = (x: number, y: number, width: number, height: number): PageBox => ({ x, y, width, height });

function place(found_: PageBox[], original = '甲乙', pageFields: Partial<PdfSourcePage> = {}): PIIMatch {
  found = found_;
  const pages = [page(1, ['第一页']), page(7, ['甲乙丙'], pageFields)];
  return mapMatchesToPdfPages([match(4, original)], '第一页\n甲乙丙', pages)[0];
}

describe('a match of the text', () => {
  test('stands where the source blocks say', () => {
    const pages = [page(1, ['第一页']), page(7, ['甲乙', '丙丁'], { sourceVersion: 'pdf-sources-v1' })];
    const [one, several] = mapMatchesToPdfPages(
      [match(4, '甲'), match(5, '乙丙')],
      '第一页\n甲乙丙丁',
      pages,
    );
    expect(one).toMatchObject({
      bbox: box(10, 0, 10, 12),
      pageNumber: 7,
      meta: {
        anchorReason: 'PDF 来源定位已按实体偏移裁切',
        pdfSourceOccurrenceId: 's0:0:1',
        pdfSourceRole: 'body',
        region: 'image_ocr',
        ocrImageWidth: 200,
        ocrTextStart: 0,
      },
    });
    expect(several!.bbox).toBeUndefined();
    expect(several!.meta.bboxes).toEqual([box(20, 0, 10, 12), box(10, 20, 10, 12)]);
    expect(several!.meta.anchorReason).toBe('PDF 来源定位已按实体偏移拆分为多个框');
  });

  test.each<[string, PageBox[], PageBox[]]>([
    ['as it is', [box(10, 20, 30, 10)], [box(10, 20, 30, 10)]],
    ['cut at the edge of the page', [box(-10, 295, 30, 10)], [box(0, 295, 20, 5)]],
    ['without the impossible ones', [box(1, 1, 0, 5), box(250, 1, 5, 5), box(1, 2, 3, 4)], [box(1, 2, 3, 4)]],
    // Half the page; the default place takes its turn.
    ['not over half the page', [box(0, 0, 200, 150)], [box(30, 0, 20, 12)]],
    ['nor with broken numbers', [box(Number.NaN, 0, 5, 5)], [box(30, 0, 20, 12)]],
  ])('gets the box that was found, %s', (_name, candidates, expected) => {
    const { bbox, bboxes, pageNumber } = place(candidates);
    expect(bboxes ?? [bbox]).toEqual(expected);
    expect(pageNumber).toBe(7);
  });

  test('of a letterhead stands higher', () => {
    const original = '某县人民检察院';
    expect(place([box(10, 50, 90, 30)], original).bbox).toEqual(box(10, 42, 90, 38));
    expect(place([box(10, 50, 90, 23)], original).bbox).toEqual(box(10, 50, 90, 23));
  });
});

test('a match of a table in a picture keeps its cell', () => {
  const cells = [box(1, 2, 3, 4), box(1, 6, 3, 4)];
  const meta = { visualTableBBox: cells[0], visualTableBboxes: cells, pageNumber: 1 };
  const pages = [page(1, ['甲乙'], { sourceVersion: 'pdf-sources-v1' })];
  const [onText, offText] = mapMatchesToPdfPages([match(0, '甲', meta), match(9, '甲', meta)], '甲乙', pages);
  const common = { anchorStatus: 'ok', bbox: cells[0], bboxes: cells, pdfSourceRole: 'body' };
  expect(onText!.meta).toMatchObject({ ...common, pdfSourceOccurrenceId: 's0:0:1', region: 'image_ocr' });
  expect(offText!.meta).toMatchObject(common);
  expect(offText!.meta.pdfSourceOccurrenceId).toMatch(/^p1:table:[0-9a-f]{24}$/);
  expect(offText!.meta.region).toBeUndefined();
});

test('a mask covers what its text draws outside the places of its characters, in a table too', () => {
  const sum = 'j2,34f';
  const pages = [page(1, [sum], { sourceVersion: 'pdf-sources-v1' })];
  Object.assign(pages[0].textBlocks[0], { fontHeight: 10, descent: 1 });
  const inTable = match(0, sum, { visualTableBBox: box(10, 0, 60, 12), pageNumber: 1 });
  const placed = mapMatchesToPdfPages([match(0, sum), inTable, match(3, '34')], sum, pages);
  const whole = { x: 8.9, y: 0, width: expect.closeTo(61.9), height: expect.closeTo(13.8) };
  expect(placed.map(({ bbox }) => bbox)).toEqual([whole, whole, box(40, 0, 20, 12)]);
  // Slanted print leans over whatever stands behind it.
  Object.assign(pages[0].textBlocks[0], { slant: 0.3 });
  const [{ bbox }] = mapMatchesToPdfPages([match(3, '34')], sum, pages);
  expect(bbox).toEqual({ x: expect.closeTo(39.7), y: 0, width: expect.closeTo(23), height: 12 });
});

test('a span stays in its cell, its role and its page', () => {
  const pages = [page(1, ['甲乙', '丙丁', '戊己', '庚辛']), page(2, ['壬癸'])];
  const cell = (colIndex: number) => ({ vectorTableCell: { tableId: 0, rowIndex: 0, colIndex } });
  Object.assign(pages[0].textBlocks[2], cell(0));
  Object.assign(pages[0].textBlocks[3], cell(1));
  const within = (start: number, end: number) =>
    isPdfSpanWithinSameCell(start, end, pages, buildPdfPageMappingIndex(pages));
  expect([within(0, 4), within(3, 5), within(4, 6), within(5, 7), within(7, 10)]).toEqual([
    true,
    false,
    true,
    false,
    false,
  ]);
});
