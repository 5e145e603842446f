import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { VisualCheckMatrix, VisualType } from '#bridge/contract/visual-check.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  cancelVisualTypes,
  getVisualMatrix,
  type PageSearch,
  retryVisualCheck,
  retryVisualTypes,
  type VisualCheckServices,
  visualCheckId,
  visualTypesOf,
} from './visual-check-channels.ts';

const pdf = new Uint8Array([1, 2, 3]);
const docId = visualCheckId(pdf);

let matrix: VisualCheckMatrix;
let stopped: Set<VisualType>;
const recorded: string[] = [];

/** No request here gets as far as a page. */
const search = {} as PageSearch;

const checks: VisualCheckServices = {
  getVisualCheckMatrix: (id) => (id === docId ? matrix : undefined),
  liveVisualCheckMatrix: (id) => (id === docId ? matrix : undefined),
  isVisualCheckActive: () => true,
  visualCheckTypeSignal: (_id, type) => (stopped.has(type) ? AbortSignal.abort() : undefined),
  resetVisualCheckType: (_id, type) => void stopped.delete(type),
  cancelVisualCheckTypes: (id, types) =>
    id === docId
      ? { success: true, aborted: types }
      : { success: false as const, aborted: [], notFound: true as const },
  recordVisualPageStatus: (_matrix, type, page, { status, hits }) =>
    void recorded.push(`${type} ${page} ${status} ${hits}`),
  replaceVisualMatchesOnPages: (previous, fresh) => [...previous, ...fresh],
  toMatches: () => [],
};

beforeEach(() => {
  matrix = { docId, types: {} };
  stopped = new Set();
  recorded.length = 0;
});

it('knows four types, each once', () => {
  expect(visualTypesOf(['qr', 'seal', 'qr', 'text', 3])).toEqual(['qr', 'seal']);
  expect(visualTypesOf('qr')).toEqual([]);
});

describe('searching pages again', () => {
  const finding = { type: 'x', meta: {} } as PIIMatch;
  const render = async function* (pages: number[]) {
    for (const pageNumber of pages) yield { pageNumber, width: 10, height: 20 } as never;
  };
  const detectors = { seal: vi.fn(), face: vi.fn(), qr: vi.fn(), signature: vi.fn() };
  const retry = { docId, types: ['seal', 'face'] as VisualType[], pages: [1, 3], detectors, render };

  beforeEach(() => {
    for (const detector of Object.values(detectors)) detector.mockReset().mockResolvedValue([finding]);
  });

  it('goes on with the other types when one is stopped, though it was stopped before', async () => {
    stopped.add('seal');
    detectors.seal.mockImplementationOnce(async () => {
      stopped.add('seal');
      return [];
    });
    expect(await retryVisualCheck(checks, retry)).toMatchObject({
      newCandidateCount: 2,
      detectorCalls: 3,
      renderedPages: [1, 3],
      mergedMatches: [{ meta: { ocrImageWidth: 10, ocrImageHeight: 20 } }, {}],
    });
    expect(recorded).toEqual(['seal 1 ok 0', 'face 1 ok 1', 'seal 3 skipped 0', 'face 3 ok 1']);
  });

  it('ends with the first detector that fails', async () => {
    detectors.face.mockRejectedValue(new Error('人脸检测不可用'));
    await expect(retryVisualCheck(checks, retry)).rejects.toThrow('人脸检测不可用');
    expect(recorded).toEqual(['seal 1 ok 1', 'face 1 failed 0']);
  });
});

it.each([
  [{ pages: [0, -2] }, 'INVALID_REQUEST'],
  [{ types: ['logo'] }, 'INVALID_REQUEST'],
  [{ pdfBuffer: new Uint8Array() }, 'PDF_BUFFER_REQUIRED'],
  [{ pdfBuffer: new Uint8Array([9]) }, 'VISUAL_CHECK_DOC_MISMATCH'],
])('refuses a retry with %j', async (fields, errorCode) => {
  const request = { docId, types: ['seal'], pages: [1], pdfBuffer: pdf, ...fields };
  expect(await retryVisualTypes(checks, search, request as never)).toMatchObject({
    success: false,
    errorCode,
  });
});

it('says so when the document was never searched', async () => {
  const text = expect.stringContaining('需先完成一次检测');
  expect(
    await retryVisualTypes({ ...checks, getVisualCheckMatrix: () => undefined }, search, {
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
  expect(cancelVisualTypes(checks, { docId: ' ' })).toMatchObject({ error: '缺少 docId' });
  expect(getVisualMatrix(checks, { docId: 'vc_other' })).toMatchObject({ success: true, found: false });
  expect(getVisualMatrix(checks, { docId })).toMatchObject({ found: true, active: true, matrix });
});
