/*
 * Runs the whole extraction on small PDFs made in the test, with real page analysis but a fake
 * render client and a mocked recogniser. The helper extract takes one drawing function for each
 * page, analyses the resulting file and answers the client's requests from that. Tests steer it
 * through the mocks, the options and overrides of the page picture, then look at texts, places,
 * outcome and the order in which pages were handed out. The line cache is shared by the module and
 * must be emptied before each test.
 */
import {
  beginText,
  endText,
  PDFDict,
  PDFHexString,
  PDFName,
  PDFNumber,
  setFontAndSize,
  setTextMatrix,
  showText,
} from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { beforeEach, expect, test, vi } from 'vitest';
import { fromPdfTextExtraction } from '#main/canonical/sidecar/from-pdf-text.ts';
import { canonicalLocator } from '#main/entities/user-rules/canonical-rule-locations.ts';
import type { PdfRenderer } from '#main/pdf/render/pdf-render-client.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import { codedError } from '#shared/errors.ts';
import { boundsOfPoints, cornersOf } from '#shared/geometry/box-math.ts';
import type { Rect, Size } from '#shared/geometry/boxes.ts';
import { locatePdfSourceSpan } from '#shared/pdf/span-location.ts';
import {
  analysePages,
  drawChinese,
  drawHiddenText,
  makePdf,
  type PdfTools,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import { photographForm } from '#tests/helpers/documents/ruled-form.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import type { RegionRecognizer } from './page-pictures.ts';
import { extractStructuredPdf } from './structured-extraction.ts';
import { TextLineCache, textLineCache } from './text-line-cache.ts';

/**
 * Twice the 600 by 800 points of a page, so pixels are halved to get points.
 */
const IMAGE = { width: 1200, height: 1600 };
const { png } = drawTextPicture(IMAGE, []);
const LINE = { text: '张三', bbox: { x: 100, y: 200, width: 80, height: 40 } };

const text = (tools: PdfTools) => drawChinese(tools, '本院认为', { x: 50, y: 700 });
const scan = ({ page, picture }: PdfTools) => page.drawImage(picture, { width: 600, height: 800 });
/**
 * A scan with an invisible layer that says something else than the mocked engine, so the text of
 * the page tells which of the two answered.
 */
const scanWithLayer = (tools: PdfTools) => {
  scan(tools);
  drawHiddenText(tools, 'Zhang San', { x: 50, y: 700 });
};

/** One line in one font size, as many programs write it: the text matrix scales the characters. */
function drawScaled({ page, chinese }: PdfTools, ...pieces: [text: string, width: number, height: number][]) {
  // The font size stays 1, which leaves the text matrix alone to set width and height of the
  // characters.
  page.pushOperators(beginText(), setFontAndSize(page.node.newFontDictionary('Song', chinese), 1));
  let x = 50;
  for (const [text, width, height] of pieces) {
    // Node writes UTF-16 only with the low byte first; the swap gives the two-byte codes the high
    // byte first.
    const code = Buffer.from(text, 'utf16le').swap16().toString('hex');
    page.pushOperators(setTextMatrix(width, 0, 0, height, x, 700), showText(PDFHexString.of(code)));
    // Counts each character as one full width: two characters at width 10 move the next piece from
    // 50 to 70.
    x += text.length * width;
  }
  page.pushOperators(endText());
}

/**
 * The line fills the whole sample, whatever its size.
 */
const sampleLine = (text: string, size: Size) => ({ text, bbox: { x: 0, y: 0, ...size } });

const recognize = vi.fn<RegionRecognizer['recognize']>();
const recognizeSample = vi.fn<RegionRecognizer['recognizeSample']>();
const dispose = vi.fn();
const handedOut: number[] = [];

beforeEach(() => {
  // Nearly all tests use the same pixels, so lines kept from an earlier test would answer in place
  // of the mock.
  textLineCache.clear();
  recognize.mockReset().mockResolvedValue({ lines: [LINE], isFallback: false });
  // Agrees with the layer of scanWithLayer, which therefore answers unless a test says otherwise.
  recognizeSample.mockReset().mockImplementation(async (_png, size) => [sampleLine('Zhang San', size)]);
  dispose.mockClear();
  handedOut.length = 0;
});

/** Every page is drawn as the same picture. */
async function extract(
  pages: ((tools: PdfTools) => void)[],
  options: PdfOptions = {},
  image = {},
  search = async (_pageNumber: number) => {},
  ruledTables: Rect[][] = [],
) {
  const bytes = await makePdf(...pages);
  const structures = await analysePages(bytes);
  // Stands in for the renderer: the page count on opening, no doubtful glyphs, the real analysis
  // with the given tables, and for other methods the picture. Fields of image come last and so
  // replace its buffer or add a fault.
  const request = async ({ method, pageNumber }: { method: string; pageNumber: number }) => {
    if (method === 'open') return pages.length;
    if (method === 'checkGlyphs') return { inDoubt: [] };
    return method === 'analyze'
      ? { ...structures[pageNumber - 1], ruledTables }
      : { pageNumber, buffer: png, ...IMAGE, ...image };
  };
  return extractStructuredPdf(
    { bytes, options, report() {}, createRenderClient: () => ({ request, dispose }) as PdfRenderer },
    {
      recognizer: { recognize, recognizeSample, cacheNamespace: async () => 'engine' },
      onPageExtracted: async ({ pageNumber }) => {
        // Noted before the search is awaited, so a page counts as handed out even while its search
        // is still running.
        handedOut.push(pageNumber);
        await search(pageNumber);
      },
    },
  );
}

test('the same pixels are recognised once, also across documents, and placed in points', async () => {
  const { pageTexts, stats, outcome } = await extract([text, scan, scan]);
  expect(pageTexts.map((page) => page.text)).toEqual(['本院认为', '张三', '张三']);
  // The line at 100, 200 with 80 by 40 pixels comes to 50, 100 with 40 by 20 points.
  expect(pageTexts[2].textBlocks).toMatchObject([{ x: 50, y: 100, width: 40, height: 20, pageNumber: 3 }]);
  // Two pages have pictures, but the second takes its lines from the first: one call and one
  // reuse.
  expect(stats).toMatchObject({ ocrPages: 2, ocrCalls: 1, reusedRegions: 1 });
  expect(outcome.completedPageNumbers).toEqual([2, 3]);
  // Lines taken from the cache still name the engine as their source.
  expect((await extract([scan])).pageRecognitionSource.get(1)).toBe('engine');
  expect(recognize).toHaveBeenCalledTimes(1);
});

test('a page with a picture that was read poorly is a failure, and is kept as such', async () => {
  const blurred = { ...LINE, text: '姓名张三身份证号码看不清楚', confidence: 0.4 };
  recognize.mockResolvedValue({ lines: [blurred], isFallback: false });
  // The extraction resolves all the same; the poor reading shows only in the outcome.
  const { outcome } = await extract([text, scan]);
  expect(outcome).toMatchObject({
    completedPageNumbers: [],
    failures: [{ pageNumber: 2, reason: 'recognition' }],
  });
});

test('the next page is read while one is searched', async () => {
  const search = async (pageNumber: number) => {
    // Page 1 has no picture, so the one call can only come from page 2. Without reading ahead,
    // this would wait until the poll gives up.
    if (pageNumber === 1) await expect.poll(() => recognize.mock.calls.length).toBe(1);
  };
  await extract([text, scan], {}, {}, search);
  expect(handedOut).toEqual([1, 2]);
});

test('a page that repeats the letterhead of another one and has nothing else but text is known', async () => {
  const withLogo =
    (...more: ((tools: PdfTools) => void)[]) =>
    (tools: PdfTools) => {
      for (const draw of [text, ...more]) draw(tools);
      // From 750 to 780 points above the bottom of an 800 point page, the logo ends 50 points
      // below the top, well within the 120 points of a letterhead.
      tools.page.drawImage(tools.picture, { x: 400, y: 750, width: 60, height: 30 });
    };
  const signed = ({ page }: PdfTools) => page.drawSvgPath('M0 0C20 40 40 -40 60 9', { x: 300, y: 100 });
  // This picture ends about 710 points below the top, so it may be a signature, and the two pages
  // that share it aren't matched.
  const below = ({ page, picture }: PdfTools) =>
    page.drawImage(picture, { x: 90, y: 90, width: 60, height: 30 });
  const pages = [withLogo(), text, withLogo(signed), withLogo(), withLogo(below), withLogo(below)];
  // Page 4 repeats page 1. Page 2 lacks the logo, page 3 has a drawn stroke, and pages 5 and 6
  // have a picture further down.
  expect([...(await extract(pages)).repeatingPages]).toEqual([[4, 1]]);
});

test('numbers that recognition has run together are read apart', async () => {
  const text = '45010319880506123718977102836';
  const charBoxes = [...text].map((char, at) => {
    // The boxes touch, except for a gap of 4 pixels after the 18th character. That gap is all that
    // separates the two numbers.
    const x = 100 + 10 * at + (at < 18 ? 0 : 4);
    return { char, bbox: cornersOf({ x, y: 200, width: 10, height: 20 }) };
  });
  // 29 characters of 10 pixels and the gap of 4 make 294.
  const bbox = { x: 100, y: 200, width: 294, height: 20 };
  recognize.mockResolvedValue({ lines: [{ text, bbox, charBoxes }], isFallback: false });
  expect((await extract([scan])).pageTexts[0].text).toBe('450103198805061237 18977102836');
});

test('a page with a drawn table has its pictures read cell by cell, too', async () => {
  const form = await photographForm();
  const lines = form.texts.map(({ text, bbox, charBoxes }) => ({
    ...{ text, bbox: boundsOfPoints(bbox), charBoxes },
  }));
  recognize.mockResolvedValue({ lines, isFallback: false });
  // The form is laid over the blank page at its top left corner, so the places of its lines hold
  // for the page picture as well.
  const buffer = await sharp(png)
    .composite([{ input: form.png, left: 0, top: 0 }])
    .png()
    .toBuffer();
  // Two rows of two cells, from 600 to 640 points down the page: at % 2 gives the column and at >>
  // 1 the row.
  const drawn = [0, 1, 2, 3].map((at) => ({
    x: 50 + 90 * (at % 2),
    y: 600 + 20 * (at >> 1),
    width: 90,
    height: 20,
  }));
  const { pageTexts } = await extract([scan], {}, { buffer }, undefined, [drawn]);
  // The numbers stand together in the order of the form's cells, which shows that its ruled lines
  // were found in the picture although the page has a drawn table, too.
  expect(pageTexts[0].text).toContain('13862745698 13973856709 13584967810');
  const tableIds = pageTexts[0].textBlocks.map(({ vectorTableCell }) => vectorTableCell?.tableId);
  // The drawn one has the first number.
  expect([...new Set(tableIds)]).toEqual([1]);
});

test('neither an invisible layer nor a fallback engine answers for another page', async () => {
  // With isFallback set, the lines are good for their own page but are not kept for others.
  recognize.mockResolvedValue({ lines: [LINE], isFallback: true });
  const { pageTexts, pageRecognitionSource } = await extract([scanWithLayer, scan]);
  expect(pageTexts.map((page) => page.text)).toEqual(['Zhang San', '张三']);
  expect([...pageRecognitionSource.values()]).toEqual(['text-layer', 'engine']);
  await extract([scan]);
  // One call for the second page and one for the new document. The first page needed none, because
  // its layer answered.
  expect(recognize).toHaveBeenCalledTimes(2);
});

// The hidden words have their baseline 100 points below the top, at pixel 200. Ink from 180 to 200
// lies where they stand; ink from 900 on lies far below, so the layer can't be a reading of it.
test.each([
  ['under its line', 180, 'Zhang San'],
  ['elsewhere', 900, '张三'],
])('an invisible layer answers only for a page whose ink it covers: ink %s', async (_, top, expected) => {
  const ink = { create: { width: 80, height: 20, channels: 3 as const, background: 'black' } };
  const buffer = await sharp(png)
    .composite([{ input: ink, left: 104, top }])
    .png()
    .toBuffer();
  expect((await extract([scanWithLayer], {}, { buffer })).pageTexts[0].text).toBe(expected);
});

// Blanks and punctuation don't count as a difference, but other letters do, and so does finding
// nothing. Undefined means that no second reading took place, which is no evidence against the
// layer.
test.each([
  ['reads the same', 'Zhang  San.', 'Zhang San'],
  ['reads something else', 'Zheng Sen', '张三'],
  ['finds nothing there', '', '张三'],
  ['cannot run', undefined, 'Zhang San'],
])(
  'an invisible layer is held against a second reading of some words, which %s',
  async (_, read, expected) => {
    recognizeSample.mockImplementation(async (_png, size) =>
      read === undefined ? undefined : [sampleLine(read, size)],
    );
    expect((await extract([scanWithLayer])).pageTexts[0].text).toBe(expected);
  },
);

// Each fault is merged into the renderer's answer for the page picture. The scan comes first, to
// show that the page after it is still handed out.
test.each([{ lacksPicture: true }, { isOversize: true, cropBoxWidthPts: 14_400, cropBoxHeightPts: 14_400 }])(
  'a page whose picture could not be decoded, or only drawn small, is a failure (%o)',
  async (fault) => {
    const { outcome } = await extract([scan, text], {}, fault);
    expect(outcome).toMatchObject({
      completedPageNumbers: [],
      failures: [{ pageNumber: 1, reason: 'render' }],
    });
    expect(handedOut).toEqual([1, 2]);
  },
);

test('where this machine reads no pictures, a page of text goes on and a scan says why not', async () => {
  // The code in brackets belongs to the error message, but must not turn up in what the user
  // reads, as the last expectation shows.
  recognize.mockRejectedValue(
    codedError('OCR_RESOURCE_GATE', '[OCR_RESOURCE_GATE:OCR_INSUFFICIENT_DISK] 可用磁盘不足'),
  );
  const withLogo = (tools: PdfTools) => {
    text(tools);
    tools.page.drawImage(tools.picture, { x: 400, y: 750, width: 60, height: 30 });
  };
  // The logo is the only picture on this page, so it keeps its own text and is listed as a
  // failure. The scan has no text to go on with and ends the extraction.
  const { pageTexts, outcome } = await extract([withLogo]);
  expect(pageTexts[0].text).toBe('本院认为');
  expect(outcome.failures).toEqual([{ pageNumber: 1, reason: 'unavailable' }]);
  await expect(extract([scan])).rejects.toThrow(
    '第 1 页图片识别未完成：可用磁盘不足。已保留此前处理结果，请重试该页',
  );
});

test('a span of native text lies where its glyphs are drawn', async () => {
  const { pageTexts } = await extract([
    // The digits of this font are as wide as its Chinese characters.
    (tools) => drawChinese(tools, '电话12345张三到庭', { x: 50, y: 700, size: 10 }),
    (tools) => {
      drawChinese(tools, '原告', { x: 50, y: 700, size: 10 });
      drawChinese(tools, '张三到庭', { x: 95, y: 700, size: 10 });
    },
    ({ page, latin }) => page.drawText('will fill it WM', { x: 50, y: 700, size: 10, font: latin }),
    // A word processor sets digits off by thin gaps, which are read as blanks and then cleaned from the text.
    (tools) => {
      // Three characters of 10 points fill 30 of the 33 points between two starts, which leaves
      // gaps of 3. The name begins with the fourth piece, at 50 + 3 * 33 = 149.
      for (const [at, piece] of ['于12', '34年', '5月由', '张三到'].entries())
        drawChinese(tools, piece, { x: 50 + 33 * at, y: 700, size: 10 });
    },
  ]);
  // In the first text seven characters of 10 points stand before the name, which puts it at 50 +
  // 70 = 120. In the second it begins its own piece at 95. Each name is two characters long, hence
  // start + 2.
  const edges = ['张三', '张三', 'WM', '张三'].map((name, index) => {
    const start = pageTexts[index].text.indexOf(name);
    const [{ x, width }] = locatePdfSourceSpan(pageTexts[index], start, start + 2)!.rects;
    return [Math.round(x), Math.round(x + width)];
  });
  expect(edges).toEqual([
    [120, 140],
    [95, 115],
    [87, 104],
    [149, 169],
  ]);

  // A text that a correction asks for is placed by the canonical document alone.
  const placed = ['张三', '张三', 'WM', '张三'].map((name, index) => {
    const { text: fullText } = pageTexts[index];
    // The document is built from one page, so that offsets in the page's text are offsets in the
    // full text, too.
    const document = fromPdfTextExtraction({ fileName: '甲.pdf', fullText, pageTexts: [pageTexts[index]] });
    const start = fullText.indexOf(name);
    const [{ bbox }] = canonicalLocator(document, fullText)({ start, end: start + 2 });
    const { x, width } = bbox!;
    return [Math.round(x), Math.round(x + width)];
  });
  expect(placed).toEqual(edges);
});

// The baseline is 100 points below the top, and about 0.88 of a character's size lies above it.
// Characters of size 30 therefore begin at 100 - 26.4, rounded to 74, and those of size 10 at 91.
// Two characters of 10 points precede the name, which puts its left edge at 70.
test.each<[string, (tools: PdfTools) => void, Rect]>([
  [
    'on a page that is shown twice as large',
    (tools) => {
      // All measures double: the name starts at 2 * (50 + 20) = 140, and its top at 2 * 91.2,
      // rounded to 182.
      tools.page.node.set(PDFName.of('UserUnit'), PDFNumber.of(2));
      drawChinese(tools, '原告张三到庭', { x: 50, y: 700, size: 10 });
    },
    { x: 140, y: 182, width: 40, height: 20 },
  ],
  [
    'where the characters grow within the line',
    (tools) => drawScaled(tools, ['原告', 10, 10], ['张三', 30, 30], ['到庭', 10, 10]),
    { x: 70, y: 74, width: 60, height: 30 },
  ],
  [
    'where they are squeezed',
    (tools) => drawScaled(tools, ['原告', 10, 10], ['张三', 5, 10], ['到庭', 10, 10]),
    { x: 70, y: 91, width: 10, height: 10 },
  ],
  [
    'in a vertical font, for which the page is turned',
    (tools) => {
      const { context } = tools.document;
      // A copy, so that the font the other drawing helpers use keeps its horizontal encoding.
      const vertical = context.lookup(tools.chinese, PDFDict).clone(context);
      vertical.set(PDFName.of('Encoding'), PDFName.of('UniGB-UTF16-V'));
      // The page is turned a quarter counterclockwise, so the distance from the top becomes x: 100
      // + 20 = 120. The column is centred on 50 and reaches from 45 to 55, which gives 600 - 55 =
      // 545 for y.
      drawChinese({ ...tools, chinese: context.register(vertical) }, '原告张三到庭', {
        x: 50,
        y: 700,
        size: 10,
      });
    },
    { x: 120, y: 600 - 45 - 10, width: 20, height: 10 },
  ],
  [
    'where each character was put below the one before it',
    (tools) => {
      // Here the font is horizontal and the glyphs begin at 50, not around it, so the column
      // reaches from 50 to 60 and y is 540. The third character has its baseline at 120 and its
      // top at 111.
      for (const [at, character] of [...'原告张三到庭'].entries())
        drawChinese(tools, character, { x: 50, y: 700 - 10 * at, size: 10 });
    },
    { x: 111, y: 600 - 50 - 10, width: 20, height: 10 },
  ],
])('a name is covered wholly %s', async (_, draw, expected) => {
  const [page] = (await extract([draw])).pageTexts;
  const start = page.text.indexOf('张三');
  const [rect] = locatePdfSourceSpan(page, start, start + 2)!.rects;
  const rounded = Object.entries(rect).map(([side, value]) => [side, Math.round(value)]);
  expect(Object.fromEntries(rounded)).toEqual(expected);
});

test('a page that is wanted alone is read among all others, which cost it neither time nor its findings', async () => {
  recognize.mockRejectedValue(new Error('killed'));
  const line = { text: '张三', bbox: { x: 50, y: 100, width: 40, height: 20 } };
  // These lines are already in points, and they spare page 2 the engine, which fails in this test.
  const earlierPages = [{ pageNumber: 2, pageWidth: 600, pageHeight: 800, lines: [line] }];
  const { pageTexts, outcome } = await extract([text, scan, scan], { pageNumbers: [1, 99], earlierPages });
  // Page 99 doesn't exist and is ignored. Page 3 isn't wanted, so its failure leaves it empty and
  // doesn't end the extraction.
  expect(pageTexts.map((page) => page.text)).toEqual(['本院认为', '张三', '']);
  expect(pageTexts[1].textBlocks).toMatchObject([line.bbox]);
  expect(outcome.failures).toMatchObject([{ pageNumber: 3 }]);
  // With no page left to read, the extraction refuses to start.
  await expect(extract([text], { pageNumbers: [0, 99] })).rejects.toThrow('未找到可处理的 PDF 页面');
  await expect(extract([text], { manualPageRotations: { 1: 45 } })).rejects.toThrow('PDF 页面旋转角度无效');
});

test.each([
  ['the engine fails', () => Promise.reject(new Error('killed')), 0],
  [
    'a line has no box',
    async () => ({ lines: [{ ...LINE, bbox: { ...LINE.bbox, width: 0 } }], isFallback: false }),
    0,
  ],
  ['a turned page loses its text', async () => ({ lines: [], isFallback: false }), -90],
])('a page does not pass for empty when %s', async (_, answer, rotation) => {
  recognize.mockImplementation(answer);
  // In the last case page 2 has text of its own, but being turned by hand it is read as a picture,
  // and the engine finds nothing there.
  const extraction = extract([text, rotation ? text : scan, text], { manualPageRotations: { 2: rotation } });
  await expect(extraction).rejects.toMatchObject({ code: 'PDF_SOURCE_OCR_INCOMPLETE', pageNumber: 2 });
  // Page 1 was complete before the failure and still reaches the caller; page 3 is never handed
  // out.
  expect(handedOut).toEqual([1]);
  expect(dispose).toHaveBeenCalled();
});

test('a cancellation during recognition is no failure of the page', async () => {
  const task = new AbortController();
  recognize.mockImplementation(async () => {
    // The engine fails with an ordinary error after the abort, so the signal and not the error has
    // to decide what is reported.
    task.abort();
    throw new Error('killed');
  });
  await expect(extract([scan], { cancelSignal: task.signal })).rejects.toMatchObject({
    code: 'TASK_CANCELLED',
  });
});

test('the line cache drops what was used least recently', () => {
  const cache = new TextLineCache();
  // Two entries of this size fit into the cache, a third one doesn't.
  const large = [{ ...LINE, text: 'x'.repeat(12 * 1024 * 1024) }];
  cache.set('a', large);
  cache.set('b', large);
  // Reading an entry makes it the most recent one, so b is the oldest when c needs room.
  cache.get('a');
  cache.set('c', large);
  expect(['a', 'b', 'c'].filter((key) => cache.get(key))).toEqual(['a', 'c']);
});
