/*
 * Checks how visual checks are repeated, cancelled and looked up, all against one shared store of
 * tasks. The retry tests replace the drawing and the detectors by fakes, so that stops and
 * failures fall at an exact point, and then read the recorded matrix. One test runs the real path,
 * from a drawn sheet through a PDF to boxes in points. The rest covers requests that are refused
 * and documents without a task.
 */
import { PDFDocument } from '@cantoo/pdf-lib';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { VisualType } from '#bridge/contract/visual-check.ts';
import { visualCheckId } from '#main/visual/checks/visual-check-matrix.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { holdsCentre } from '#shared/geometry/box-math.ts';
import { convertedBox } from '#shared/geometry/pdf-mask-geometry.ts';
import { drawSheet, portrait, qrCode, seal, signature } from '#tests/helpers/visual-marks.ts';
import {
  cancelVisualTypes,
  getVisualMatrix,
  retryVisualCheck,
  retryVisualTypes,
  visualTypesOf,
} from './visual-check-channels.ts';

/**
 * Not a readable PDF; the tests that use it need only bytes whose id matches docId.
 */
const pdf = new Uint8Array([1, 2, 3]);
const docId = visualCheckId(pdf);

const visual = createVisualServices();
const { checks } = visual;

// The store outlives each test, so the task is started anew; the lists expected from recorded
// contain the pages of their own test alone.
beforeEach(() => {
  checks.startVisualCheckTask({ docId });
});

/**
 * Flattens the matrix into lines of type, page, status and hits, such as 'seal 1 ok 0'. A type
 * without recorded pages adds no line.
 */
function recorded(): string[] {
  return Object.entries(checks.getVisualCheckMatrix(docId)!.types).flatMap(([type, { pages }]) =>
    Object.entries(pages).map(([page, { status, hits }]) => `${type} ${page} ${status} ${hits}`),
  );
}

it('knows four types, each once', () => {
  expect(visualTypesOf(['qr', 'seal', 'qr', 'text', 3])).toEqual(['qr', 'seal']);
  expect(visualTypesOf('qr')).toEqual([]);
});

describe('searching pages again', () => {
  const finding = { type: 'x', meta: {} } as PIIMatch;
  // Yields one page at a time, like a renderer at work. The size of 10 by 20 comes back in the
  // meta of the merged matches.
  const render = async function* (pages: number[]) {
    for (const pageNumber of pages) yield { pageNumber, width: 10, height: 20 } as never;
  };
  const detectors = { seal: vi.fn(), face: vi.fn(), qr: vi.fn(), signature: vi.fn() };
  // Page 2 is left out on purpose, so that a test can tell pages not asked for from pages not
  // reached.
  const retry = { docId, types: ['seal', 'face'] as VisualType[], pages: [1, 3], detectors, render };

  beforeEach(() => {
    for (const detector of Object.values(detectors)) {
      // Each call reports one finding on the page it was given, so hits can be counted by page.
      detector.mockReset().mockImplementation(async ({ pageNumber }) => [{ ...finding, pageNumber }]);
    }
  });

  it('goes on with the other types when one is stopped, though it was stopped before', async () => {
    // A stop from before the retry must not carry over into it: seal still gets its call for page
    // 1.
    checks.cancelVisualCheckTypes(docId, ['seal']);
    detectors.seal.mockImplementationOnce(async () => {
      // This stop falls inside the call for page 1. That page still ends as ok with 0 hits, page 3
      // is skipped for seal, and face runs on both: three calls in all.
      checks.cancelVisualCheckTypes(docId, ['seal']);
      return [];
    });
    expect(await retryVisualCheck(checks, retry)).toMatchObject({
      newMatches: [{}, {}],
      detectorCalls: 3,
      renderedPages: [1, 3],
      mergedMatches: [{ meta: { ocrImageWidth: 10, ocrImageHeight: 20 } }, {}],
    });
    expect(recorded()).toEqual(['seal 1 ok 0', 'seal 3 skipped 0', 'face 1 ok 1', 'face 3 ok 1']);
  });

  it('replaces earlier findings only on pages that were searched to the end', async () => {
    const stopped = new AbortController();
    const candidate = (type: string, pageNumber: number, original: string) =>
      ({ type, pageNumber, original, meta: { bbox: { x: 1, y: 1, width: 5, height: 5 } } }) as PIIMatch;
    // Only 'searched' has both the type and a finished page of this retry, so it alone gives way
    // to 'new'.
    const candidates = [
      candidate('qr_code', 1, 'another type'),
      candidate('seal', 1, 'searched'),
      candidate('seal', 2, 'another page'),
      candidate('seal', 3, 'not reached'),
    ];
    // Aborts while page 1 is being searched but still answers, so the page counts as finished and
    // its finding is kept.
    detectors.seal.mockImplementation(async () => {
      stopped.abort();
      return [candidate('seal', 1, 'new')];
    });
    const types: VisualType[] = ['seal'];
    const answer = await retryVisualCheck(checks, { ...retry, types, candidates, signal: stopped.signal });
    expect(answer).toMatchObject({ newMatches: [{ original: 'new' }], detectorCalls: 1 });
    expect(answer.mergedMatches.map(({ original }) => original)).toEqual([
      'another type',
      'another page',
      'not reached',
      'new',
    ]);
    expect(recorded()).toEqual(['seal 1 ok 1', 'seal 3 skipped 0']);
  });

  it('ends with the first detector that fails, and leaves open the pages whose findings it loses', async () => {
    detectors.face.mockRejectedValue(new Error('人脸检测不可用'));
    await expect(retryVisualCheck(checks, retry)).rejects.toThrow('人脸检测不可用');
    // Seal is recorded as failed with 0 hits, though its fake reports a finding, because the
    // rejected retry returns no matches. Page 3 has no entry at all and so stays open.
    expect(recorded()).toEqual(['seal 1 failed 0', 'face 1 failed 0']);
  });
});

it('draws a page again and finds all four kinds on it', async () => {
  const sheet = await drawSheet([
    seal({ x: 800, y: 1300, width: 250, height: 250 }),
    signature({ x: 200, y: 1400, width: 220, height: 80 }),
    portrait({ x: 400, y: 60, width: 260, height: 280 }),
    qrCode({ x: 60, y: 100, width: 200, height: 200 }),
  ]);
  const document = await PDFDocument.create();
  const page = document.addPage();
  // Stretches the sheet over the whole page, so pixels of the sheet map to points by one scale on
  // each axis.
  page.drawImage(await document.embedPng(sheet), page.getSize());
  const pdfBuffer = await document.save();
  // These bytes have an id of their own, so the task started before each test does not cover them.
  const task = checks.startVisualCheckTask({ docId: visualCheckId(pdfBuffer) });
  const types: VisualType[] = ['seal', 'signature', 'face', 'qr'];
  const answer = await retryVisualTypes(visual, { docId: task.docId, types, pages: [1], pdfBuffer });
  expect(answer).toMatchObject({
    success: true,
    mergedMatches: ['印章', '签名001', '人脸', '二维码'].map((original) => ({ original })),
    matrix: { types: { qr: { pages: { 1: { status: 'ok', hits: 1 } } } } },
  });
  // Where an export paints them, in points.
  const [sealBox, , , codeBox] = (answer.success ? answer.mergedMatches : []).map(
    ({ meta }) => convertedBox(meta.bbox!, meta, page.getSize())!,
  );
  // The drawn boxes times 0.48: the seal's 800, 1300 and 250 become 384, 624 and 120, and the
  // code's 60, 100 and 200 become about 29, 48 and 96.
  expect(holdsCentre(sealBox, { x: 384, y: 624, width: 120, height: 120 })).toBe(true);
  expect(holdsCentre(codeBox, { x: 29, y: 48, width: 96, height: 96 })).toBe(true);
});

// In turn: no page number that can exist, no known type, no bytes, and bytes whose id differs from
// docId.
it.each([
  [{ pages: [0, -2] }, 'INVALID_REQUEST'],
  [{ types: ['logo'] }, 'INVALID_REQUEST'],
  [{ pdfBuffer: new Uint8Array() }, 'PDF_BUFFER_REQUIRED'],
  [{ pdfBuffer: new Uint8Array([9]) }, 'VISUAL_CHECK_DOC_MISMATCH'],
])('refuses a retry with %j', async (fields, errorCode) => {
  const request = { docId, types: ['seal'], pages: [1], pdfBuffer: pdf, ...fields };
  expect(await retryVisualTypes(visual, request as never)).toMatchObject({
    success: false,
    errorCode,
  });
});

// The fresh services hold no task, while docId does fit the bytes, so the request gets past the
// mismatch check and fails on the missing task.
it('says so when the document was never searched', async () => {
  const text = expect.stringContaining('需先完成一次检测');
  expect(
    await retryVisualTypes(createVisualServices(), {
      docId,
      types: ['seal'],
      pages: [1],
      pdfBuffer: pdf,
    }),
  ).toEqual({
    success: false,
    errorCode: 'VISUAL_CHECK_TASK_NOT_FOUND',
    error: text,
  });
  const notFound = { success: false, aborted: [], notFound: true, error: text };
  expect(cancelVisualTypes(checks, { docId: 'vc_other', types: ['seal'] })).toEqual(notFound);
  // A docId of blanks counts as missing, not as an unknown document.
  expect(cancelVisualTypes(checks, { docId: ' ' })).toMatchObject({ error: '缺少 docId' });
  // Asking for the matrix of an unknown document succeeds with found set to false, whereas
  // cancelling and retrying report a failure.
  expect(getVisualMatrix(checks, { docId: 'vc_other' })).toMatchObject({ success: true, found: false });
  expect(getVisualMatrix(checks, { docId })).toMatchObject({ found: true, active: true, matrix: { docId } });
});
