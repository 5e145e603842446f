import { PDFDocument } from '@cantoo/pdf-lib';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { imageLibrary } from '#main/base/pictures/image-library.ts';
import type { EngineServices } from '#main/pipelines/engine-services.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import { holdsCentre } from '#shared/geometry/box-math.ts';
import { drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import { DesensitizationEngine } from '../desensitization-engine.ts';

const visual = createVisualServices();
/** In points of a page of 595 by 842. */
const middle = { x: 444, y: 684, width: 0, height: 0 };
let sheet: Uint8Array;
let pdf: Uint8Array;

beforeAll(async () => {
  sheet = await drawSheet([seal({ x: 800, y: 1300, width: 250, height: 250 })]);
  pdf = await pdfOf(await drawSheet([]), sheet);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

async function pdfOf(...sheets: Uint8Array[]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  for (const png of sheets) {
    document.addPage([595, 842]).drawImage(await document.embedPng(png), { width: 595, height: 842 });
  }
  return document.save();
}

function recheck(bytes = pdf, completedPages: number[] = []) {
  const engine = new DesensitizationEngine({ ocr: {}, visual } as EngineServices);
  return engine.detectPdfSealsOnly({ bytes: bytes.slice(), completedPages, excludedPages: [] });
}

it.each(['0', '1'])('searches the open pages only (rules %s)', async (rules) => {
  vi.stubEnv('MORVEK_SEAL_RULES', rules);
  const found = await recheck();
  expect(found.sealProgress).toEqual({ status: 'complete', completedPageNumbers: [1, 2] });
  expect(found.matches.map(({ pageNumber, meta }) => [pageNumber, holdsCentre(meta.bbox!, middle)])).toEqual([
    [2, true],
  ]);
  expect(await recheck(pdf, [1, 2])).toMatchObject({ matches: [] });
});

it('finds the seal of a photocopy', async () => {
  const { matches } = await recheck(await pdfOf(await imageLibrary(sheet).greyscale().png().toBuffer()));
  expect(matches.map(({ meta }) => holdsCentre(meta.bbox!, middle))).toEqual([true]);
});

it('leaves a page open that the rules could not search to the end', async () => {
  vi.stubEnv('MORVEK_SEAL_RULES', '1');
  vi.spyOn(visual.sealDetector, 'detectSealsBatch').mockImplementation(async (_pages, _dpi, options) => {
    options?.onPageComplete?.(2, [], false);
    return [];
  });
  expect(await recheck()).toMatchObject({
    sealProgress: { status: 'deferred', completedPageNumbers: [1] },
    sealWarning: expect.stringContaining('印章补检未完成'),
  });
});

it('leaves a page open whose search fails', async () => {
  vi.spyOn(visual.signatureDetector, 'detectDetailed')
    .mockResolvedValueOnce({ signatures: [], seals: [] })
    .mockRejectedValue(new Error('out of memory'));
  expect(await recheck()).toMatchObject({
    sealProgress: { status: 'deferred', completedPageNumbers: [1] },
    sealWarning: expect.stringContaining('印章补检未完成'),
  });
});

it('names the pages on which no search can find every seal', async () => {
  const document = await PDFDocument.create();
  for (const side of [600, 6000]) document.addPage([side, side]);
  const { sealProgress, sealWarning } = await recheck(await document.save());
  expect(sealProgress).toEqual({
    status: 'deferred',
    completedPageNumbers: [1],
    oversizePageNumbers: [2],
  });
  // Another attempt would end in the same way.
  expect(sealWarning).toBeUndefined();
});
