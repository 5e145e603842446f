import { expect, it, vi } from 'vitest';
import { failedOcrResult } from '#main/ocr/ocr-result.ts';
import type { OcrServices } from '#main/ocr/ocr-services.ts';
import { speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { makePdf } from '#tests/helpers/documents/pdf-fixtures.ts';
import { recognizePdfPages } from './page-recognition.ts';

it('reads the chosen pages, blank ones too, up to one that fails', async () => {
  const read = { ...failedOcrResult('', ''), success: true, texts: [speltLine('附件清单', 100, 100)] };
  const recognizeImage = vi
    .fn()
    .mockResolvedValue(failedOcrResult('', '引擎退出'))
    .mockResolvedValueOnce(read);
  const engine = { resolveActiveQualityPlan: async () => ({ dpi: 72 }) };
  const blank = () => {};
  const onPage = vi.fn();
  await recognizePdfPages(
    { runner: { recognizeImage }, engine } as unknown as OcrServices,
    await makePdf(blank, blank, blank, blank),
    [2, 3, 4],
    onPage,
  );
  expect(onPage.mock.calls).toMatchObject([
    [{ pageNumber: 2, ocrCachePage: { pageWidth: 600, ocrText: '附件清单', lines: [{ text: '附件清单' }] } }],
  ]);
});
