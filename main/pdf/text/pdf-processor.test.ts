import { afterEach, expect, test, vi } from 'vitest';
import { drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { PdfProcessor } from './pdf-processor.ts';

afterEach(() => vi.unstubAllEnvs());

const lines =
  (...texts: string[]) =>
  (tools: PdfTools) =>
    texts.forEach((text, row) => void drawChinese(tools, text, { x: 50, y: 700 - 20 * row }));

test.each(['true', 'false'])('matches get their page and box (whole text: %s)', async (mode) => {
  vi.stubEnv('PDF_FULL_TEXT_MODE', mode);
  const number = ({ page, latin }: PdfTools) => page.drawText('12', { x: 300, y: 30, size: 9, font: latin });
  const pdf = await makePdf(lines('民事起诉状'), lines('联系电话：13812345678'), number);
  const [, page, empty] = await new PdfProcessor().processPdf(pdf);
  const phone = page.matches.find(({ original }) => original === '13812345678');
  expect(phone).toMatchObject({ pageNumber: 2, masked: '138****5678', position: { start: 5, end: 16 } });
  const { x, width } = phone!.meta.bbox!;
  expect(x + width).toBeCloseTo(50 + 16 * 12);
  expect(empty).toMatchObject({ fullText: '', rawFullText: '12', matches: [] });
});
