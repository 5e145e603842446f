import { expect, test } from 'vitest';
import type { ReviewEntity } from '#renderer/review/model/review-entity.ts';
import { cornersOf, unionRect } from '#shared/geometry/box-math.ts';
import type { OcrPage } from '#shared/ocr-page.ts';
import { DocumentText } from './document-text.ts';
import { hasBodyText, isHeaderFooterPiece } from './header-footer.ts';
import { placesOnPage } from './locate-text.ts';
import { nativePageText, ocrPageText, textInBox } from './page-text.ts';
import { withPrintPlaces } from './print-places.ts';
import { refineEntityBoxFromTextLayer } from './refine-boxes.ts';

const PAGE = { width: 600, height: 800, transform: [1, 0, 0, -1, 0, 800] };
type Item = [text: string, x: number, top: number];

/** In a font of size 10 whose Latin letters are half as wide. */
function pageOf(items: Item[], pageNumber = 1) {
  const content = items.map(([str, x, top]) => ({
    str,
    transform: [10, 0, 0, 10, x, 800 - top - 9],
    fontName: 'silent',
    width: [...str].reduce((sum, character) => sum + (character < '\x80' ? 5 : 10), 0),
  }));
  return nativePageText(
    pageNumber,
    PAGE,
    { items: content, styles: { silent: { ascent: 0, descent: 0 } } },
    () => 0.6,
  );
}
const near = (x: number, y: number, width: number) => ({
  x: expect.closeTo(x),
  y: expect.closeTo(y),
  width: expect.closeTo(width),
});

test('a hit stands on its characters among digits, and has a box for each line', () => {
  const page = pageOf([
    ['于2024年（京）张', 100, 100],
    ['三', 200, 100],
    ['丰到庭', 100, 120],
  ]);
  expect(placesOnPage(page, '(京)')[0].boxes).toMatchObject([near(140, 100, 30)]);
  expect(placesOnPage(page, '张三 丰')[0].boxes).toMatchObject([near(170, 100, 40), near(100, 120, 10)]);
});

test('an invisible text stands where it is printed, and text that is seen where the file has it', () => {
  const printed = (text: string, x: number, top: number, isPrint: boolean) => ({
    ...{ text, isPrint },
    charBoxes: [...text].map((char, at) => ({
      char,
      bbox: cornersOf({ x: 2 * (x + 8 * at), y: 2 * top, width: 16, height: 28 }),
    })),
  });
  const lines = [printed('张三与张三到庭', 100, 97, true), printed('李四', 100, 117, false)];
  const own = pageOf([
    ['张三 与张三到庭', 100, 100],
    ['李四', 100, 120],
  ]);
  let read: OcrPage[] = [];
  const page = withPrintPlaces(own, () => read);
  const boxesOf = (text: string) => placesOnPage(page, text).flatMap(({ boxes }) => boxes);
  expect(boxesOf('张三')).toMatchObject([near(100, 100, 20), near(135, 100, 20)]);
  // It may be shown before it is recognised.
  read = [{ pageNumber: 1, pageWidth: 2 * PAGE.width, pageHeight: 2 * PAGE.height, lines }];
  const high = { height: expect.closeTo(14) };
  expect(boxesOf('张三')).toMatchObject([
    { ...near(100, 97, 16), ...high },
    { ...near(124, 97, 16), ...high },
  ]);
  expect(boxesOf('李四')).toMatchObject([near(100, 120, 20)]);
});

test('a mask reaches below the tails of what it covers', () => {
  const page = pageOf([['共计12,345元', 100, 100]]);
  const heightOf = (text: string) => placesOnPage(page, text)[0].boxes[0].height;
  expect([heightOf('共计'), heightOf('12,345')]).toEqual([expect.closeTo(10), expect.closeTo(11.8)]);
});

test('a box around a word reads that word, whatever stands before it', () => {
  const page = pageOf([
    ['第三条　自2023年1月起，覃玉梅到庭', 100, 100],
    ['覃玉梅', 100, 120],
  ]);
  const [{ boxes }] = placesOnPage(page, '覃玉梅');
  expect(textInBox(page, boxes[0])).toBe('覃玉梅');
  expect(textInBox(page, { x: 100, y: 300, width: 50, height: 20 })).toBeNull();
});

test('what stands behind digits narrower than usual is still covered whole', () => {
  const content = { str: '于2024年4月2日张三到庭', transform: [10, 0, 0, 10, 100, 700], width: 104 };
  const page = nativePageText(1, PAGE, { items: [content], styles: {} }, () => 0.6);
  // Eight characters are a size wide, which leaves 0.4 of one to each digit.
  expect(placesOnPage(page, '张三')[0].boxes).toMatchObject([near(164, 91, 20)]);
});

test('what stands beside a dot of unknown width is covered where the page draws it', () => {
  const str = '约翰·史密斯与张三于2024年到庭';
  const advances = [...str].map((character) => ({ '·': 3 })[character] ?? (character < '\x80' ? 5 : 10));
  const width = advances.reduce((sum, advance) => sum + advance, 0);
  const content = { str, transform: [10, 0, 0, 10, 100, 700], width, advances };
  const page = nativePageText(1, PAGE, { items: [content], styles: {} }, () => 0.6);
  expect(placesOnPage(page, '张三')[0].boxes).toMatchObject([near(163, 91, 20)]);
});

test('a number at the foot is a page number unless a word stands beside it', () => {
  const isPassedOver = (...items: Item[]) => {
    const page = pageOf(items);
    return isHeaderFooterPiece(page.pieces[0], page);
  };
  expect(isPassedOver(['12', 290, 715], ['页', 305, 715])).toBe(true);
  expect(isPassedOver(['12', 290, 715], ['条', 305, 715])).toBe(false);
  expect(isPassedOver(['- 3 -', 290, 600])).toBe(false);
});

test('a page number alone is nothing that a drag could select', () => {
  const number: Item = ['- 3 -', 290, 770];
  expect(
    [[number], [number, ['证据三', 100, 100]]].map((items) => hasBodyText(pageOf(items as Item[]))),
  ).toEqual([false, true]);
});

test('a wide box is narrowed to its own occurrence, but not when it covers two', () => {
  const entity = {
    id: 'a',
    type: 'name_cn',
    text: '张三',
    pageNumber: 1,
    meta: { bbox: { x: 100, y: 112, width: 300, height: 10 } },
  } as ReviewEntity;
  const lines: Item[] = [
    ['张三', 150, 100],
    ['原告', 100, 112],
    ['张三', 120, 112],
  ];
  expect(refineEntityBoxFromTextLayer(entity, pageOf(lines), PAGE)?.meta.bboxes).toMatchObject([
    near(120, 112, 20),
  ]);
  expect(refineEntityBoxFromTextLayer(entity, pageOf([...lines, ['张三', 300, 112]]), PAGE)).toBeUndefined();
});

test('the document is searched past garbled and unreadable pages, and a text is located near its hint', async () => {
  const garbled: number[] = [];
  const pages: Item[][] = [
    [
      ['张三', 100, 100],
      ['张三', 100, 500],
      ['上海远洋运输公司', 100, 600],
    ],
    [[`张三${'§a'.repeat(20)}`, 0, 0]],
  ];
  const text = new DocumentText({
    read: async (page) => pageOf(pages[page - 1], page),
    versionOf: () => '',
    onGarbled: (page) => garbled.push(page),
  });
  expect(await text.search('张三', [1, 2, 3])).toMatchObject({
    places: { length: 2 },
    searchedPages: 2,
    failedPages: 1,
  });
  expect(garbled).toEqual([2]);
  expect((await text.locate('张三', [1, 2], 450, 1))?.union).toMatchObject(near(100, 500, 20));
  expect((await text.locate('上海远详运输公司', [1, 2], null, 1))?.union).toMatchObject(near(100, 600, 80));
  expect(await text.locate('李四', [1, 2], null, 1)).toBeNull();
});

test.each([
  ['down', 0, 10],
  ['up', 0, -10],
  ['back', -10, 0],
])('recognised text whose line runs %s stands on its characters', (_way, dx, dy) => {
  const cell = (at: number) => ({ x: 100 + at * dx, y: 100 + at * dy, width: 10, height: 10 });
  const charBoxes = [...'张三到庭'].map((char, at) => ({ char, bbox: cornersOf(cell(at)) }));
  const bbox = unionRect(cell(0), cell(3));
  const read = {
    pageNumber: 1,
    pageWidth: 600,
    pageHeight: 800,
    lines: [{ text: '张三到庭', bbox, charBoxes }],
  };
  const [{ boxes }] = placesOnPage(
    ocrPageText(read, PAGE, () => 0.6),
    '张三',
  );
  expect(boxes).toMatchObject([unionRect(cell(0), cell(1))]);
});
