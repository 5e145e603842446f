import { describe, expect, it } from 'vitest';
import { lastMatch, pageContext, plainLine, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { failedOcrResult } from '../ocr-result.ts';
import { ocrLinesToLayoutTokens } from './layout-tokens.ts';
import { checkAddressBoxCapacity, mapScannedPositionMatch, matchesToMaskRegions } from './match-location.ts';
import { OcrDataCache } from './ocr-data-cache.ts';
import { isBlankPage, recognizePdfRegionForTools } from './page-recognition.ts';
import { buildOcrCachePage, transformOcrCachePageFromRotatedToOriginal } from './page-records.ts';
import { buildScannedPdfOcrPageText } from './page-text.ts';

const row = (y: number, ...cells: string[]) => cells.map((cell, at) => plainLine(cell, 200 * at, y));

it.each([
  ['张三丰', [plainLine('张三', 0, 0), plainLine('', 0, 0), plainLine('丰', 0, 40)]],
  ['Li Wei\nLtd', [...row(0, 'Li', 'Wei'), plainLine('Ltd', 0, 40)]],
  ['租金 1,200.50\n合计', [...row(0, '租金', '1,200', '.50'), plainLine('合计', 0, 40)]],
  [
    '本金15,200.00 1,800.00',
    [...row(0, '本金'), plainLine('15,200.00', 200, 0, 190), plainLine('1,800.00', 400, 0)],
  ],
  [
    '张三 13812345678 110101199003074514',
    [plainLine('张三', 0, 0), plainLine('13812345678', 200, 0, 120), plainLine('110101199003074514', 400, 0)],
  ],
  [
    '1 张三 13812345678 110101199003074514',
    [...row(0, '1', '张三'), plainLine('13812345678', 400, 0, 196), plainLine('110101199003074514', 600, 0)],
  ],
])('joins items to the page text %j', (expected, items) => {
  const { text, ranges } = buildScannedPdfOcrPageText(items);
  expect(text).toBe(expected);
  for (const { itemIndex, start, end } of ranges) expect(text.slice(start, end)).toBe(items[itemIndex].text);
});

it('cuts a line into tokens at a wide gap', () => {
  const charBoxes = [speltLine('姓名', 0, 0), speltLine('张三', 140, 0)].flatMap((line) => line.charBoxes!);
  const line = { ...plainLine('姓名张三', 0, 0, 180), charBoxes };
  expect(ocrLinesToLayoutTokens([line], 3, 'pdf-ocr', [{ itemIndex: 0, start: 10, end: 14 }])).toMatchObject([
    { id: 'pdf-ocr-3-0-0', text: '姓名' },
    { text: '张三', bbox: { x: 140, width: 40 }, globalTextStart: 12, globalTextEnd: 14 },
  ]);
});

describe('location by offsets', () => {
  it('covers a wrapped name with and without character boxes', () => {
    const context = pageContext(speltLine('原告欧阳', 100, 100), plainLine('明华诉称', 100, 140));
    const placed = mapScannedPositionMatch(lastMatch(context.text, '欧阳明华'), context);
    expect(matchesToMaskRegions([placed], { width: 160, height: 1400 }).regions).toMatchObject([
      { left: 137, top: 100, width: 23, height: 20 },
      { left: 97, top: 140, width: 46, height: 20 },
    ]);
  });

  it.each([
    ['unsupported_line_geometry', '张三', [plainLine('张三한', 0, 0)]],
    ['ambiguous_line_geometry', '张三', [plainLine('张三丰', 0, 0, 300)]],
    ['layout_boundary', 'Li\nWei', [speltLine('Li', 0, 0), speltLine('Wei', 0, 40)]],
    ['text_position_mismatch', '李四', [speltLine('张三', 0, 0)]],
    ['box_outside_page', '张三', [speltLine('张三', 990, 0)]],
  ])('draws nothing for %s', (reason, name, items) => {
    const context = pageContext(...items);
    const { meta } = mapScannedPositionMatch(lastMatch(context.text, name), context);
    expect([meta.ocrSpanCoverage, meta.bbox]).toMatchObject([{ complete: false, reason }, undefined]);
  });

  it('tells a box that is too narrow for its address', () => {
    const fits = (width: number) =>
      checkAddressBoxCapacity(`住址：${'路'.repeat(20)}`, [{ x: 0, y: 0, width, height: 20 }]).valid;
    expect([fits(200), fits(100)]).toEqual([true, false]);
  });
});

it('takes the record of a turned page back', () => {
  const turned = buildOcrCachePage(
    { pageNumber: 1, width: 1000, height: 800 },
    [speltLine('张三', 100, 50)],
    '',
  );
  const [line] = transformOcrCachePageFromRotatedToOriginal(turned, 90, 800, 1000).lines;
  expect(line.bbox).toEqual({ x: 50, y: 860, width: 20, height: 40 });
  expect(line.charBoxes![0].bbox[0]).toEqual([50, 900]);
});

it('keeps pages in order, and drops the document that was written first', () => {
  const cache = new OcrDataCache();
  for (const pageNumber of [3, 1, 2, 2]) cache.put('first', { pageNumber });
  for (let key = 0; key < 49; key++) cache.set(`${key}`, []);
  expect(cache.get('first')).toEqual([{ pageNumber: 1 }, { pageNumber: 2 }, { pageNumber: 3 }]);
  cache.set('last', []);
  expect([cache.get('first'), cache.stats().estimatedBytes]).toEqual([undefined, 50 * 1024]);
});

it('lets go of what was read in pictures before it drops a page', () => {
  const cache = new OcrDataCache();
  const line = { text: 'x'.repeat(40 * 1024 * 1024), bbox: { x: 0, y: 0, width: 1, height: 1 } };
  const page = { pageNumber: 1, pictures: [{ key: 'a', lines: [line] }] };
  for (const key of ['first', 'last']) cache.set(key, [page]);
  expect([cache.get('first'), cache.get('last')]).toEqual([[{ pageNumber: 1 }], [page]]);
});

describe('pictures', () => {
  it('are not blank with one small name at the foot', async () => {
    const blank = (text: string) =>
      isBlankPage(drawTextPicture({ width: 1240, height: 1754 }, [{ text, x: 900, y: 1700, size: 16 }]).png);
    expect([await blank(''), await blank('张三')]).toEqual([true, false]);
  });

  it('of regions are tried twice, and their boxes scaled back', async () => {
    const failed = failedOcrResult('', 'no');
    const answers = [failed, { ...failed, success: true, texts: [plainLine('12', 40, 20)] }];
    const runner = { recognizeImage: async () => answers.shift()! };
    const { png } = drawTextPicture({ width: 200, height: 100 }, []);
    expect(await recognizePdfRegionForTools(runner, png, 200, 100)).toMatchObject([
      { bbox: { x: 20, width: 20 } },
    ]);
  });
});
