import { strToU8, zipSync } from 'fflate';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import type { PdfPageImage } from '#main/pdf/render/render-protocol.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { runDocxAdapterShadow } from '../word/adapter-shadow.ts';
import { detectDocxFaces, detectDocxQrCodes } from '../word/picture-marks.ts';
import { cleanImageOcrEntityText, cleanImageOcrSpaces } from './image-ocr-text.ts';
import {
  dedupTextMatchesInsideSignature,
  detectSealMatchesViaModel,
  isLikeEmblem,
  restoreCompletedSealPages,
  suppressSealMatchesInsideQrCodes,
  withoutEmblemCodes,
} from './visual-marks.ts';

type Box = [x: number, y: number, width: number, height: number];

function mark(type: string, [x, y, width, height]: Box, original = ''): PIIMatch {
  const bbox = { x, y, width, height };
  return { type, original, masked: '', position: { start: 0, end: 0 }, confidence: 1, meta: { bbox } };
}

const page = { pageNumber: 1, buffer: new Uint8Array([1]), width: 100, height: 100 } as PdfPageImage;
const detectDetailed = vi.fn();
const detectHoughSeals = vi.fn();
const detectQrCodes = vi.fn();
const detectFaces = vi.fn();
let canReadQrCodes: boolean;

beforeEach(() => {
  vi.resetAllMocks();
  canReadQrCodes = true;
});

const detectors = {
  sealDetector: { detectHoughSeals },
  signatureDetector: {
    detectDetailed,
    sealBoxesToMatches: (boxes: readonly Rect[], _page: number, _dpi: number, options = {}) =>
      boxes.map(({ x, y, width, height }) => ({ ...mark('seal', [x, y, width, height]), ...options })),
  },
  faceDetector: { detect: detectFaces },
  qrCodeDetector: { isAvailable: () => canReadQrCodes, detect: detectQrCodes },
  readImageHeaderSize: ([side]: Uint8Array) => (side ? { width: side, height: side } : null),
};

describe('seals', () => {
  const seal = { x: 5, y: 5, width: 10, height: 10, confidence: 1 };

  test('come from the model with those to review, and from the circle search when it fails', async () => {
    detectDetailed.mockResolvedValueOnce({ seals: [seal], sealsReview: [seal] });
    detectQrCodes.mockRejectedValue(new Error('reader failed'));
    const [first, second] = await detectSealMatchesViaModel(detectors, page, 150);
    expect([first, second]).toMatchObject([{ type: 'seal' }, { type: 'seal', review: true }]);
    detectDetailed.mockResolvedValueOnce({ seals: [seal], modelDegraded: true });
    detectHoughSeals.mockResolvedValue([]);
    expect(await detectSealMatchesViaModel(detectors, page, 150)).toEqual([]);
    expect(detectHoughSeals).toHaveBeenCalledWith(page, 150);
  });

  test('whose middle lies in a QR code are none, unless they are far wider', async () => {
    // At 144 dots per inch a point has two pixels: the middle (10, 10) lies on the edge of the first code.
    detectQrCodes.mockResolvedValue([{ x: 20, y: 0, width: 30, height: 30 }]);
    const [inside, ...others] = [
      mark('seal', [5, 5, 10, 10]),
      mark('seal', [4, 5, 10, 10]),
      mark('seal', [3, 0, 24, 24]),
    ];
    const kept = await suppressSealMatchesInsideQrCodes(detectors, [inside, ...others], page, 144);
    expect(kept).toEqual(others);
  });

  test('are known for the pages that an earlier run finished', () => {
    const completedPages = new Set<number>();
    restoreCompletedSealPages(completedPages, [0, 2, 2.5, -1, 4]);
    expect([...completedPages]).toEqual([2, 4]);
  });

  test.each<[string, Box, Box]>([
    ['营 业 执 照', [450, 150, 100, 100], [350, 280, 300, 70]],
    ['营业执照', [5, 5, 990, 700], [350, 280, 300, 70]],
    ['业热照', [450, 150, 100, 100], [425, 280, 225, 70]],
    ['食品经营许可证', [450, 150, 100, 100], [350, 280, 300, 70]],
    ['居民身份证', [60, 60, 120, 120], [220, 110, 500, 60]],
  ])('are sure on a certificate (%s) too, unlike its ornaments', (text, place, [x, y, width, height]) => {
    const lines = [{ text, box: { x, y, width, height } }];
    const isLike = ([left, top, across, down]: Box, confidence: number) =>
      isLikeEmblem({ x: left, y: top, width: across, height: down, confidence }, lines);
    expect([isLike(place, 0.86), isLike(place, 0.99), isLike([620, 400, 200, 200], 0.86)]).toEqual([
      true,
      false,
      false,
    ]);
  });
});

test('the emblem above a licence is no bar code, unless it can be read', () => {
  const lines = [{ text: '食品经营许可证', box: { x: 350, y: 280, width: 300, height: 70 } }];
  const codeAt = (y: number, format: string) => ({ x: 450, y, width: 100, height: 100, format });
  const codes = [codeAt(150, 'QRCode'), codeAt(600, 'Barcode'), { ...codeAt(150, 'Barcode'), isRead: true }];
  expect(withoutEmblemCodes([codeAt(150, 'Barcode'), ...codes], lines)).toEqual(codes);
});

test('a name inside a signature goes with it', () => {
  const signature = mark('signature', [0, 0, 60, 100]);
  const inside = mark('name_cn', [0, 0, 100, 10]);
  const partly = mark('name_cn', [1, 0, 100, 10]);
  const other = mark('name_sequence', [0, 0, 10, 10]);
  expect(dedupTextMatchesInsideSignature([inside, signature, partly, other])).toEqual([
    signature,
    partly,
    other,
  ]);
});

describe('pictures of a Word file', () => {
  const picture = (size: number, side = 9) => new Uint8Array(size).fill(side, 0, 1);
  const docx = zipSync({
    'word/document.xml': strToU8('x'.repeat(6000)),
    'word/media/A.PNG': picture(5000),
    'word/media/b.gif': picture(4999),
    'word/media/c.jpeg': picture(5000, 0),
    'word/media/d.png': picture(499),
    'word/media/photo.jpg': picture(499, 70),
    'word/media/small-code.png': picture(499, 70),
  });
  const box = { x: 1, y: 1, width: 2, height: 2, confidence: 1 };

  test('are searched for faces and QR codes by their size', async () => {
    detectFaces.mockResolvedValue([box]);
    detectQrCodes.mockResolvedValueOnce([]).mockResolvedValue([box]);
    const size = { width: 9, height: 9 };
    expect(await detectDocxFaces(detectors, docx)).toEqual([
      { path: 'word/media/A.PNG', ...size, faces: [box] },
      { path: 'word/media/photo.jpg', width: 70, height: 70, faces: [box] },
    ]);
    expect(await detectDocxQrCodes(detectors, docx)).toEqual([
      { path: 'word/media/b.gif', ...size, qrCodes: [box] },
      { path: 'word/media/photo.jpg', width: 70, height: 70, qrCodes: [box] },
      { path: 'word/media/small-code.png', width: 70, height: 70, qrCodes: [box] },
    ]);
  });

  test('that cannot be searched end the task', async () => {
    detectFaces.mockRejectedValueOnce(new Error('x'));
    await expect(detectDocxFaces(detectors, docx)).rejects.toThrow(
      'Word/WPS 文档中的图片人脸检测失败（word/media/A.PNG）：x',
    );
    const cancelSignal = AbortSignal.abort();
    await expect(detectDocxFaces(detectors, docx, { cancelSignal })).rejects.toMatchObject({
      code: 'TASK_CANCELLED',
    });
    canReadQrCodes = false;
    await expect(detectDocxQrCodes(detectors, docx)).rejects.toThrow('二维码检测不可用');
  });
});

test('text read from pictures loses the blanks that its characters never had', () => {
  expect(cleanImageOcrSpaces('北　京 市 1 号')).toBe('北京市1号');
  expect(cleanImageOcrSpaces('Li Lei 先生\n12 号')).toBe('Li Lei 先生12号');
  const match = (type: string, original: string) => ({
    ...mark(type, [0, 0, 1, 1], original),
    masked: '张 *',
  });
  const matches = [match('org_name', '甲\n公司'), match('name_cn', '张 三'), match('name_cn', ' \n')];
  expect(cleanImageOcrEntityText(matches)).toMatchObject([
    { original: '甲公司' },
    { original: '张三', masked: '张 *' },
  ]);
});

test('the trial conversion of a Word file reports its result and never fails', async () => {
  const unit = {
    unitId: 'u',
    sourceRegion: 'body',
    kind: 'paragraph',
    text: '甲乙',
    anchorStatus: 'ok',
    anchor: {},
  };
  const sidecar = { units: [unit], unsupportedRegions: [] } as unknown as Parameters<
    typeof runDocxAdapterShadow
  >[0];
  const record = vi.spyOn(taskMetrics, 'recordNormalizationDualRun').mockReturnValue();
  const run = (text: string) => runDocxAdapterShadow(sidecar, 'a.docx', new Uint8Array(), text);
  record.mockImplementationOnce(() => {
    throw new Error('x');
  });
  expect(await run('甲乙')).toEqual({});
  record.mockClear();
  const docxAdapterShadow = { conformance: true, units: 1, textDelta: 0 };
  expect(await run('甲乙')).toMatchObject({ docxAdapterShadow });
  expect(await run('甲乙丙')).toMatchObject({ docxAdapterShadow: { ...docxAdapterShadow, textDelta: 1 } });
  expect(record.mock.calls).toMatchObject([
    [{ format: 'docx', units: 1, conformancePassed: true }],
    [{ categories: { docx_shadow_text_delta: 1 } }],
  ]);
});
