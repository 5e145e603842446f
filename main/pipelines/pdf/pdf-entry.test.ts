import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  type PdfRoads,
  type PdfTask,
  processPdf,
  processPdfWithForcedOcr,
  readPdfRouteText,
  rememberOcrAvailability,
} from './pdf-entry.ts';

const bytes = new Uint8Array([1]);
const processTextPdf = vi.fn();
const processScannedPdf = vi.fn();
const classify = vi.fn();
const checkAvailability = vi.fn();
let roads: PdfRoads;

const send = (fileName: string, onProgress: PdfTask['onProgress'], options: PdfTask['options']) =>
  processPdf(roads, { bytes, useOcr: true, fileName, onProgress, options });

beforeEach(() => {
  vi.resetAllMocks();
  const checkOcrAvailability = rememberOcrAvailability(checkAvailability);
  roads = { pdfClassifier: { classify }, processTextPdf, processScannedPdf, checkOcrAvailability };
});
afterEach(() => vi.unstubAllEnvs());

describe('a PDF', () => {
  test('takes the text pipeline, whatever it holds', async () => {
    await send('a.pdf', undefined, { hint: 'x' });
    const options = { hint: 'x', pdfClassificationType: 'hybrid' };
    expect(processTextPdf).toHaveBeenCalledWith(bytes, 'a.pdf', undefined, options);
    expect(classify).not.toHaveBeenCalled();
    expect(checkAvailability).not.toHaveBeenCalled();
  });

  test('is not begun when the task is cancelled', async () => {
    const options = { cancelSignal: AbortSignal.abort() };
    await expect(send('a.pdf', undefined, options)).rejects.toMatchObject({ code: 'TASK_CANCELLED' });
    expect(processTextPdf).not.toHaveBeenCalled();
  });

  test.each([
    ['text', 360, 'text'],
    ['hybrid', 0, 'text'],
    ['text', 90, 'scanned'],
    ['hybrid', 90, 'hybrid'],
    ['scanned', 0, 'scanned'],
  ])('of class %s rotated by %i goes the old way to the %s pipeline', async (type, rotation, pipeline) => {
    vi.stubEnv('MORVEK_PDF_PIPELINE', 'legacy');
    classify.mockResolvedValue({ type, details: { totalPages: 3 } });
    checkAvailability.mockResolvedValue(true);
    const onProgress = vi.fn(() => {
      throw new Error('page is gone');
    });
    const options = { manualPageRotations: { 2: rotation } };
    await send('/x/a.pdf', onProgress, options);
    const event = { fileName: 'a.pdf', message: 'PDF共 3 页，正在分析…', pdfType: type, totalPages: 3 };
    expect(onProgress).toHaveBeenCalledWith(expect.objectContaining(event));
    const [used, unused] =
      pipeline === 'text' ? [processTextPdf, processScannedPdf] : [processScannedPdf, processTextPdf];
    expect(unused).not.toHaveBeenCalled();
    expect(used.mock.lastCall).toContainEqual(expect.objectContaining({ pdfDocumentTotalPages: 3 }));
    if (pipeline !== 'text') expect(used.mock.lastCall?.at(-1)).toBe(pipeline);
  });

  test('that needs OCR says so when there is none, and asks again the next time', async () => {
    vi.stubEnv('MORVEK_PDF_PIPELINE', 'legacy');
    classify.mockResolvedValue({ type: 'hybrid', details: { totalPages: 3 } });
    checkAvailability.mockRejectedValueOnce(new Error('no runner')).mockResolvedValue(true);
    const process = () => send('/x/合同.pdf', undefined, { manualPageRotations: { 1: 90 } });
    await expect(process()).rejects.toThrow(/^"合同\.pdf"是混合型文档，需要 OCR/);
    await process();
    await process();
    expect(checkAvailability).toHaveBeenCalledTimes(2);
  });

  test('is routed by its first page only where it has a text', async () => {
    const extractTextOnly = vi.fn(async () => ({ fullText: '判决书' }));
    const read = () => readPdfRouteText({ ...roads, extractTextOnly }, bytes, 10);
    classify.mockResolvedValueOnce({ type: 'scanned' }).mockResolvedValue({ type: 'text' });
    expect([await read(), await read()]).toEqual(['', '判决书']);
    expect(extractTextOnly.mock.calls).toEqual([[bytes, { maxPages: 1, maxChars: 10 }]]);
  });

  test('can have chosen pages recognised', async () => {
    const onPage = vi.fn();
    await processPdfWithForcedOcr(roads, bytes, 'a.pdf', onPage, [2]);
    const options = { mode: 'detect-only', pageNumbers: [2], skipBlankPageHeuristic: true };
    expect(processScannedPdf.mock.lastCall).toMatchObject([
      bytes,
      true,
      'a.pdf',
      undefined,
      options,
      'scanned',
    ]);
  });
});
