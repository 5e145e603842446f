import { grayscale } from '@cantoo/pdf-lib';
import { describe, expect, test } from 'vitest';
import { drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { PdfTypeClassifier } from './pdf-type-classifier.ts';
import { extractTextOnly } from './text-layer.ts';

const classifier = new PdfTypeClassifier();
const lines =
  (...texts: string[]) =>
  (tools: PdfTools) =>
    texts.forEach((text, row) => void drawChinese(tools, text, { x: 50, y: 700 - 20 * row }));

describe('the text layer', () => {
  test('comes page by page, closed up, until there is enough', async () => {
    const pdf = await makePdf(lines('审 判 长'), lines('车牌京 A 12345', '- 2 -'), lines('不再读取'));
    const offsets: number[] = [];
    const { fullText } = await extractTextOnly(pdf, {
      maxChars: 10,
      onPageExtracted: (_page, _total, offset) => void offsets.push(offset),
    });
    expect(fullText).toBe('审判长\n车牌京A12345');
    expect(offsets).toEqual([0, 4]);
  });

  test('loses a page number, but not a number beside other text', async () => {
    const number = ({ page, latin }: PdfTools) =>
      page.drawText('12', { x: 300, y: 30, size: 9, font: latin });
    const pdf = await makePdf(number, (tools) => {
      number(tools);
      drawChinese(tools, '号', { x: 312, y: 30, size: 9 });
    });
    expect((await extractTextOnly(pdf)).pageTexts.map(({ text }) => text)).toEqual(['', '12号']);
  });

  test('keeps the cells of a ruled table apart', async () => {
    const pdf = await makePdf((tools) => {
      for (let cell = 0; cell < 9; cell++) {
        const [x, y] = [100 + 45 * (cell % 3), 600 - 20 * Math.floor(cell / 3)];
        tools.page.drawRectangle({
          x,
          y,
          width: 45,
          height: 20,
          borderWidth: 0.5,
          borderColor: grayscale(0),
        });
        drawChinese(tools, cell === 0 ? '序号' : '张三', { x: x + 3, y: y + 5 });
      }
    });
    const { textBlocks } = await extractTextOnly(pdf);
    expect(textBlocks.map(({ vectorTableCell: cell }) => `${cell?.rowIndex}${cell?.colIndex}`).join()).toBe(
      '00,01,02,10,11,12,20,21,22',
    );
  });

  test('is read in spite of a broken cross-reference table', async () => {
    const text = Buffer.from(await makePdf(lines('原告张三'))).toString('latin1');
    const broken = Buffer.from(text.replace(/startxref\s+\d+/, 'startxref\n7'), 'latin1');
    expect((await extractTextOnly(broken)).fullText).toBe('原告张三');
  });
});

test('a file that does not open is explained', async () => {
  const locked = await makePdf(({ document }) => document.encrypt({ userPassword: 'secret' }));
  for (const read of [(bytes: Uint8Array) => extractTextOnly(bytes), classifier.classify]) {
    await expect(read(locked)).rejects.toThrow('该PDF文件已加密');
    await expect(read(Buffer.from('%PDF-1.7 and no more'))).rejects.toThrow(
      /^PDF文件结构损坏.*技术详情：\w/s,
    );
  }
  await expect(classifier.classify(new Uint8Array())).rejects.toThrow('文件不是有效的PDF格式');
});

test.each([
  [10, [1, 7], 'text', 0.79],
  [10, [2, 3, 4], 'hybrid', 0.61],
  [1, [], 'scanned', 1],
])('%i pages with text on %j are %s', async (length, withText, type, confidence) => {
  const pages = Array.from({ length }, (_, index) =>
    lines('字'.repeat((withText as number[]).includes(index + 1) ? 10 : 9)),
  );
  expect(await classifier.classify(await makePdf(...pages))).toMatchObject({
    type,
    confidence: expect.closeTo(confidence),
    details: { totalPages: length },
  });
});
