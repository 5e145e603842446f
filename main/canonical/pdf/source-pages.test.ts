/*
 * Draws small PDF pages, fuses them with hand-written OCR lines, and checks the text, segments,
 * blocks and warnings that come out. The fusion cases go from makePdf through analysePages to
 * mergeOcrLinesIntoPdfPage, and some hand the result to assemblePdfPageLayoutAware to see that its
 * text survives canonical assembly. Where an exact string matters, a field of the analysed
 * structure is set by hand before fusing. The tests after the describe block call the helpers for
 * placing, comparing and turning directly with plain numbers.
 */
import { describe, expect, it } from 'vitest';
import { cornersOf } from '#shared/geometry/box-math.ts';
import type { PdfPageStructure } from '#shared/pdf/page-structure.ts';
import type { PdfTextBlock } from '#shared/pdf/source-page.ts';
import { locatePdfSourceSpan } from '#shared/pdf/span-location.ts';
import {
  addAnnotation,
  analysePages,
  drawChinese,
  drawWatermark,
  makePdf,
  type PdfTools,
  pdfText,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import { runNormalizationDualRunShadow } from '../normalization-dual-run.ts';
import { assemblePdfPageLayoutAware } from './page-assembly.ts';
import {
  isOcrTextEquivalent,
  mergeOcrLinesIntoPdfPage,
  type PdfOcrLine,
  pdfTextItemToBlock,
  rotateOcrLinesToPage,
} from './source-pages.ts';

async function structureOf(draw: (tools: PdfTools) => void): Promise<PdfPageStructure> {
  const [structure] = await analysePages(await makePdf(draw));
  return structure;
}

/** An OCR line over text that was drawn at x, y from the bottom left in 12 points. */
const ocrLine = (text: string, x: number, y: number, width: number): PdfOcrLine => ({
  text,
  bbox: { x, y: 800 - y - 11, width, height: 12 },
});

const twoLines = ({ page, latin }: PdfTools): void => {
  page.drawText('ACCOUNT 6222', { x: 50, y: 700, size: 12, font: latin });
  page.drawText('second line', { x: 50, y: 650, size: 12, font: latin });
};

describe('a PDF page fused with OCR', () => {
  it('takes what OCR adds, drops what it repeats and keeps apart what it contradicts', async () => {
    const structure = await structureOf((tools) => {
      twoLines(tools);
      drawWatermark(tools, 'SECRET', { x: 100, y: 100 });
      drawWatermark(tools, 'SECRET', { x: 100, y: 200 });
      drawWatermark(tools, 'SECRET', { x: 100, y: 300 });
      addAnnotation(tools, { Subtype: 'FreeText', Rect: [400, 400, 420, 420], Contents: pdfText('a note') });
    });
    // A watermark that is left out of the drawn page is no text of it; one that can't be left out is.
    expect(mergeOcrLinesIntoPdfPage(structure, []).text).not.toContain('SECRET');
    // Without watermarkOperators the watermark can't be left out of the drawing, so each SECRET
    // becomes a segment. Of the OCR lines, ACC0UNT folds to the same as ACCOUNT and goes, sign
    // against line is a conflict, the second stamp text repeats the one a unit to its left, and
    // the blank one isn't usable.
    const page = mergeOcrLinesIntoPdfPage({ ...structure, watermarkOperators: [] }, [
      ocrLine('ACC0UNT 6222', 50, 700, 80),
      ocrLine('second sign', 50, 650, 60),
      ocrLine('stamp text', 300, 500, 80),
      ocrLine('stamp text', 301, 500, 80),
      ocrLine('  ', 300, 450, 80),
    ]);
    expect(page.sourceSegments.map(({ role, text }) => [role, text])).toEqual([
      ['body', 'ACCOUNT 6222\nsecond line\nstamp text'],
      ['watermark', 'SECRET'],
      ['watermark', 'SECRET'],
      ['watermark', 'SECRET'],
      ['uncertain_ocr', 'second sign'],
      ['annotation', 'a note'],
    ]);
    expect(page.sourceWarnings).toEqual(['native_visual_text_conflict']);
    // Offsets count in the text of the whole page, also for blocks that were appended after the
    // body.
    for (const block of page.textBlocks) {
      expect(page.text.slice(block.textStart, block.textEnd)).toBe(block.text);
    }
    const stamp = page.textBlocks.find((block) => block.text === 'stamp text');
    expect(stamp?.sourceId).toMatch(/^p1:ocr:[0-9a-f]{24}$/);
  });

  it('joins a name again that was torn at the end of native text, and no two names', async () => {
    const structure = await structureOf((tools) => drawChinese(tools, '委托人：', { x: 50, y: 700 }));
    // Each character gets a box, as pieces are joined only where both have character boxes.
    const read = (text: string, x: number): PdfOcrLine => {
      const line = ocrLine(text, x, 700, 12 * text.length);
      const charBoxes = [...text].map((char, at) => ({
        char,
        bbox: cornersOf({ ...line.bbox, x: x + 12 * at, width: 12 }),
      }));
      return { ...line, charBoxes };
    };
    const textOf = (...lines: PdfOcrLine[]) => mergeOcrLinesIntoPdfPage(structure, lines).text;
    // The first piece lies over native text and ends at 110, the second lies beside it from 125.
    // That is a gap of 1.25 heights with 张 alone before the tear, so both become one conflict.
    expect(textOf(read('委托人：张', 50), read('建国', 125))).toBe('委托人：\n\n委托人：张建国');
    // The gap of 1.5 heights would do, but two characters stand on each side of it, so these count
    // as two names.
    expect(textOf(read('委托人：张三', 50), read('李四', 140))).not.toContain('张三李四');
  });

  it('says 马 and 人 where a browser has printed the radicals that look the same', async () => {
    const structure = await structureOf(twoLines);
    structure.items[0].str = '原告⻢⼈⻰开⼾';
    expect(mergeOcrLinesIntoPdfPage(structure, []).text).toBe('原告马人龙开户\nsecond line');
  });

  it('keeps its text through canonical assembly, and finds a span again on the page', async () => {
    const structure = await structureOf((tools) => {
      twoLines(tools);
      tools.page.drawText('wide space', { x: 50, y: 600, size: 12, font: tools.latin });
    });
    // Two blanks make this text 11 long. Assembly collapses them to one, so the offset map of the
    // block can't be the identity.
    structure.items[2].str = 'wide  space';
    const fused = mergeOcrLinesIntoPdfPage(structure, []);
    const { page, conformancePassed } = assemblePdfPageLayoutAware(fused);
    expect(conformancePassed).toBe(true);
    expect(page.text).toBe('ACCOUNT 6222\nsecond line\nwide space');
    expect(page.textBlocks[2].sourceOffsetMap).toMatchObject({ identity: false });
    expect(page.canonicalMeta?.assembly).toEqual({ policy: 'pdf-layout-aware-v1', version: '1.0.0' });

    const start = page.text.indexOf('6222');
    // Six characters from 8 on are 6222, the line break and the s of the next line, so the span
    // names two blocks: 8 to 12 in one, 0 to 1 in the other.
    const span = locatePdfSourceSpan(page, start, start + 6);
    const [number, line] = page.textBlocks;
    expect(span).toMatchObject({
      sourceId: `${number.sourceId}:8:12|${line.sourceId}:0:1`,
      role: 'body',
      rects: [{ y: number.y }, { x: 50, y: line.y }],
    });

    const report = runNormalizationDualRunShadow([fused], [page]);
    expect(report).toMatchObject({
      conformancePassed: true,
      changedUnits: [{ categories: ['r2-collapse'], oldLength: 11, newLength: 10 }],
      totals: { units: 3, unitsChanged: 1, assemblyDeltaPages: 0, canonicalDeltaPages: 1 },
    });
  });

  it('has a blank between cells that touch, however the page is put together', async () => {
    const rows = [
      ['2026-03-02', '16:56'],
      ['2026-03-03', '12:44'],
      ['2026-03-04', '13:17'],
    ];
    const draw = ({ page, latin: font }: PdfTools) => {
      for (const [row, [day, time]] of rows.entries()) {
        const place = { y: 700 - 15 * row, size: 10, font };
        // The day ends at 198 and the time begins at 200, so a gap of 2 must still give a blank.
        page.drawText(day, { ...place, x: 198 - font.widthOfTextAtSize(day, 10) });
        page.drawText(time, { ...place, x: 200 });
      }
    };
    const [structure] = await analysePages(await makePdf(draw));
    const fused = mergeOcrLinesIntoPdfPage(structure, []);
    const text = rows.map((row) => row.join(' ')).join('\n');
    expect([fused.text, assemblePdfPageLayoutAware(fused).page.text]).toEqual([text, text]);
  });

  it('fails the check, and is not replaced, when a box is not finite', async () => {
    const fused = mergeOcrLinesIntoPdfPage(await structureOf(twoLines), []);
    fused.textBlocks[0].x = Number.NaN;
    expect(assemblePdfPageLayoutAware(fused).conformancePassed).toBe(false);
  });

  it('tells repeated blocks apart and puts blocks without a role last', () => {
    const block: PdfTextBlock = { text: '甲', x: 0, y: 0, width: 9, height: 9, pageNumber: 1, sourceId: 'a' };
    const textBlocks = [{ ...block, text: '乙' }, { ...block, text: '' }, block, block].map(
      (item, index) => ({
        ...item,
        x: index * 10,
        ...(index > 0 && { sourceRole: 'body' as const }),
      }),
    );
    const { page } = assemblePdfPageLayoutAware({
      pageNumber: 1,
      text: '',
      rawText: '',
      textBlocks,
      pageWidth: 600,
      pageHeight: 800,
      sourceSegments: [],
      sourceVersion: 'pdf-sources-v1',
      sourceWarnings: [],
    });
    expect(page.text).toBe('甲甲\n\n乙');
    // Ids are told apart in the order of the input: 乙 came first and keeps a, the two 甲 get #2 and
    // #3, and the empty block takes no number.
    expect(page.textBlocks.map((item) => item.sourceId)).toEqual(['a#2', 'a#3', 'a']);
  });
});

it('places a text item by its font, whichever way it runs', () => {
  // The transform flips y on a height of 842, so a baseline at 700 lies 142 from the top.
  const structure = {
    viewportTransform: [1, 0, 0, -1, 0, 842],
    styles: { high: { ascent: 1.2 } },
    pageNumber: 1,
  };
  const item = {
    str: 'text',
    transform: [12, 0, 0, 12, 100, 700],
    width: 48,
    height: 12,
    fontName: '',
    sourceId: 'p1:item0',
    textGroup: 0,
    role: 'body',
    angle: 0,
  } as PdfPageStructure['items'][number];
  const flat = pdfTextItemToBlock(item, structure);
  expect(flat).toMatchObject({ x: 100, width: 48, height: 12, fontHeight: 12, sourceDirection: [1, 0] });
  // The baseline at 142 less an ascent of 0.9 × 12 = 10.8.
  expect(flat.y).toBeCloseTo(131.2);
  // An ascent of 1.2 in the style is held down to 0.98.
  expect(pdfTextItemToBlock({ ...item, fontName: 'high' }, structure).y).toBeCloseTo(142 - 12 * 0.98);
  const tailed = pdfTextItemToBlock({ ...item, str: 'gypsy' }, structure);
  expect(tailed.y + tailed.height).toBeGreaterThan(142 + 12 * 0.22);
  // However far the tails reach, the bottom less the descent is the baseline.
  for (const { y, height, descent } of [flat, tailed]) expect(y + height - descent!).toBeCloseTo(142);
  const upwards = pdfTextItemToBlock({ ...item, transform: [0, 12, -12, 0, 100, 700] }, structure);
  // The text runs up from 142, so its top is 142 - 48 = 94. Its ascent points left, which puts x
  // at 100 - 10.8 = 89.2.
  expect(upwards).toMatchObject({ y: 94, width: 12, height: 48, sourceDirection: [0, -1] });
  expect(upwards.x).toBeCloseTo(89.2);
});

// One character more is forgiven from a length of 8 on; a changed one is forgiven only if folding
// makes both equal.
it.each([
  ['ACCOUNT 100', 'ACC0UNT IOO', true],
  ['12345678', '123456789', true],
  ['1234567', '12345678', false],
  ['12345678', '12345679', false],
])('compares %s and %s as OCR may read them', (first, second, equivalent) => {
  expect(isOcrTextEquivalent(first, second)).toBe(equivalent);
});

it.each([
  [90, { x: 20, y: 160, width: 40, height: 30 }],
  [180, { x: 60, y: 140, width: 30, height: 40 }],
  [270, { x: 40, y: 10, width: 40, height: 30 }],
])('turns lines back that were read at %i degrees', (rotation, bbox) => {
  const line = { text: '甲', bbox: { x: 10, y: 20, width: 30, height: 40 } };
  // On a page of 100 by 200, 90 degrees takes x, y to y, 200 - x, so x from 10 to 40 becomes y
  // from 160 to 190.
  expect(rotateOcrLinesToPage([line], rotation, 100, 200)).toEqual([{ text: '甲', bbox }]);
});
