import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { failedOcrResult, type OcrLine } from '#main/ocr/ocr-result.ts';
import { createOcrServices } from '#main/ocr/ocr-services.ts';
import { DetectionResultCache } from '#main/ocr/pages/detection-result-cache.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { PipelinePageEvent } from '#main/pipelines/pipeline-events.ts';
import { visualCheckId } from '#main/visual/checks/visual-check-matrix.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import {
  boundsOfPoints,
  cornersOf,
  holdsCentre,
  intersectionArea,
  shareWithin,
} from '#shared/geometry/box-math.ts';
import type { Rect } from '#shared/geometry/boxes.ts';
import { plainLine, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { drawSheet, portrait, qrCode, signature } from '#tests/helpers/visual-marks.ts';
import { ScannedPdfPipeline } from './scanned-pdf-pipeline.ts';

const SIDE = 1000;
const PAGE_POINTS = (SIDE * 72) / 150;
/** Fewer than 200 characters, and a name wraps. */
const LINES = [
  '原告：王建国，男，汉族，联系电话：13812345678。',
  '住址：北京市朝阳区建国路88号院3号楼502室。',
  '被告：上海星河贸易有限公司，法定代表人为欧阳',
  '明华，身份证号码：110101199003074514。',
  '本院依法受理后公开开庭进行了审理。',
];
const SECRETS = [
  '王建国',
  '13812345678',
  '建国路88号院3号楼502室',
  '上海星河贸易',
  '欧阳明华',
  '110101199003074514',
];
const NEIGHBOURS = ['汉族', '联系电话', '法定代表人', '身份证号码', '公开开庭'];

const folder = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
const ocr = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
const visual = createVisualServices();

beforeAll(() => ocr.runner.startDaemon());
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  DetectionResultCache.shared().clear();
});
afterAll(async () => {
  await ocr.stop();
  disposeNerService();
  rmSync(folder, { recursive: true });
});

/** With where the ink of each character lies after the sheet was turned clockwise. */
async function drawScan(lines: readonly string[], degrees = 0, withSeal = false) {
  const placed = lines.map((text, row) => ({ text, x: 100, y: 200 + 52 * row, size: 28 }));
  const { png, characters } = drawTextPicture({ width: SIDE, height: SIDE }, placed);
  const canvas = createCanvas(SIDE, SIDE);
  const pen = canvas.getContext('2d');
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, SIDE, SIDE);
  pen.translate(SIDE / 2, SIDE / 2);
  pen.rotate((degrees * Math.PI) / 180);
  pen.translate(-SIDE / 2, -SIDE / 2);
  pen.drawImage(await loadImage(png), 0, 0);
  const { a, b, c, d, e, f } = pen.getTransform();
  const ink = characters
    .flat()
    .map((box) => boundsOfPoints(cornersOf(box).map(([x, y]) => [a * x + c * y + e, b * x + d * y + f])));
  if (withSeal) {
    Object.assign(pen, { strokeStyle: '#d81e1e', fillStyle: '#d81e1e', lineWidth: 7, textAlign: 'center' });
    pen.translate(700, 700);
    pen.arc(0, 0, 115, 0, 2 * Math.PI);
    pen.stroke();
    pen.font = '70px "Noto Serif CJK SC"';
    pen.fillText('★', 0, 25);
    pen.font = '30px "Noto Serif CJK SC"';
    pen.rotate(-1.8);
    for (const character of '星河贸易有限公司专用') {
      pen.fillText(character, 0, -78);
      pen.rotate(0.4);
    }
  }
  const inkOf = (word: string) => ink.slice(lines.join('').indexOf(word)).slice(0, word.length);
  return { png: canvas.toBuffer('image/png'), inkOf };
}

async function pdfOf(...scans: { png: Uint8Array }[]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  for (const { png } of scans) {
    const size = { width: PAGE_POINTS, height: PAGE_POINTS };
    document.addPage([PAGE_POINTS, PAGE_POINTS]).drawImage(await document.embedPng(png), size);
  }
  return document.save();
}

function pipelineFor(withMarks = false) {
  const engine = new DesensitizationEngine({ ocr, visual });
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, withMarks);
  return new ScannedPdfPipeline(engine, { ocr, visual });
}

async function scan(pdf: Uint8Array, options: PdfOptions = {}, pipeline = pipelineFor()) {
  const events: PipelinePageEvent[] = [];
  const all = {
    mode: 'detect-only',
    onPageProcessed: (event: PipelinePageEvent) => void events.push(event),
    ...options,
  };
  return { events, ...(await pipeline.processScannedPdf(pdf, 'scan.pdf', undefined, all)) };
}

const boxesOf = ({ meta }: PIIMatch): Rect[] => meta.bboxes ?? (meta.bbox ? [meta.bbox] : []);

describe('boxes', () => {
  it.each([
    ['upright', 0, 0],
    ['skewed', 3, 0],
    ['on its side, turned by the user', 270, 90],
    ['on its side, as it lies', 90, 0],
  ])('cover their characters and spare the neighbours: %s', async (_name, degrees, rotation) => {
    const drawn = await drawScan(LINES, degrees);
    const result = await scan(await pdfOf(drawn), { manualPageRotations: { 1: rotation } });
    const boxes = result.matches.flatMap(boxesOf);
    const covered = (ink: Rect) =>
      boxes.reduce((sum, box) => sum + intersectionArea(box, ink), 0) / (ink.width * ink.height);
    expect(SECRETS.filter((word) => drawn.inkOf(word).some((ink) => covered(ink) < 0.8))).toEqual([]);
    const isHit = (ink: Rect) => boxes.some((box) => holdsCentre(box, ink));
    expect(NEIGHBOURS.filter((word) => drawn.inkOf(word).some(isHit))).toEqual([]);
  });

  it('leave an export in which OCR finds the neighbours and no secret', async () => {
    const { pdfBuffer } = await scan(await pdfOf(await drawScan(LINES)), { mode: 'export' });
    writeFileSync(join(folder, 'masked.pdf'), pdfBuffer!);
    execFileSync('pdftoppm', ['-r', '72', '-png', '-singlefile', 'masked.pdf', 'masked'], { cwd: folder });
    const { texts } = await ocr.runner.recognizeImage(join(folder, 'masked.png'));
    const read = texts.map(({ text }) => text).join('');
    expect([...SECRETS, '欧阳', '明华', '5678', ...NEIGHBOURS].filter((word) => read.includes(word))).toEqual(
      NEIGHBOURS,
    );
  });
});

describe('a document', () => {
  const drawn = Promise.all([drawScan(['附件清单：星河贸易往来账册一本']), drawScan(LINES)]).then((scans) =>
    pdfOf(...scans),
  );
  const twoPages = async () => (await drawn).slice();
  const answer = (text: string) => ({
    ...failedOcrResult('', ''),
    success: true,
    texts: [speltLine(text, 100, 100)],
  });

  it.each(['0', '1'])('is read once for any resolution (prewarm %s)', async (prewarm) => {
    vi.stubEnv('MORVEK_SCANNED_PREWARM', prewarm);
    const recognize = vi.spyOn(ocr.runner, 'recognizeImage');
    const pdf = await twoPages();
    const first = await scan(pdf);
    expect(first.events.slice(0, 3).map(({ phase }) => phase)).toEqual(['ocr_plan', 'page', 'page']);
    expect(first.matches.find(({ pageNumber }) => pageNumber === 1)).toMatchObject({
      original: '星河贸易',
      meta: { bboxMappingStatus: 'mapped' },
    });
    for (const { original, position } of first.matches) {
      expect(first.originalText!.slice(position.start, position.end)).toBe(original);
    }
    // Another rendering's record still puts the boxes in their place.
    vi.spyOn(ocr.engine, 'resolveActiveQualityPlan').mockResolvedValue({ dpi: 300 } as never);
    const phone = ({ matches }: typeof first) =>
      matches.find(({ original }) => original === '13812345678')!.meta.bbox!;
    expect(phone(await scan(pdf)).y).toBeCloseTo(2 * phone(first).y, -1);
    expect(recognize).toHaveBeenCalledTimes(2);
  });

  it('gives an early page a name that only a later one shows to be one', async () => {
    vi.spyOn(ocr.runner, 'recognizeImage')
      .mockResolvedValueOnce(answer('当日的万里云层很厚，航班延误。'))
      .mockResolvedValueOnce(answer('原告：万里云，男，汉族。'));
    const { events, desensitizedText } = await scan(await twoPages());
    expect(events.at(-1)).toMatchObject({
      phase: 'supplement',
      pageNumber: 1,
      matches: [{ original: '万里云', meta: { bbox: { x: 157, width: 66 } } }],
    });
    expect(desensitizedText).not.toContain('万里云');
  });

  it('places the findings of a table in their cells', async () => {
    const rows = [
      ['姓名', '联系电话', '持股比例'],
      ['王建国', '13812345678', '60%'],
      ['李娜', '13987654321', '40%'],
    ];
    const texts = rows.flatMap((cells, row) =>
      cells.map((cell, column) => speltLine(cell, 100 + 300 * column, 100 + 50 * row)),
    );
    vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue({
      ...failedOcrResult('', ''),
      success: true,
      texts,
    });
    const { matches } = await scan(await pdfOf(await drawScan(LINES)));
    const isMasked = ({ bbox }: OcrLine) =>
      matches.flatMap(boxesOf).some((box) => shareWithin(boundsOfPoints(bbox), box) > 0.99);
    expect(texts.filter(isMasked).map(({ text }) => text)).toEqual([
      '王建国',
      '13812345678',
      '李娜',
      '13987654321',
    ]);
  });

  it('marks a finding that has no place, and makes no export that would show it', async () => {
    const block = {
      ...plainLine('电话13812345678', 0, 0),
      bbox: cornersOf({ x: 0, y: 0, width: SIDE, height: SIDE }),
    };
    vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue({ ...answer(''), texts: [block] });
    const pdf = await pdfOf(await drawScan(LINES));
    expect((await scan(pdf)).matches).toMatchObject([{ meta: { anchorStatus: 'missing' } }]);
    expect((await scan(pdf, { mode: 'export' })).error).toContain('第 1 页遮盖范围无法定位');
  });

  it('has its faces, signatures and QR codes found and painted over', async () => {
    const places = {
      signature: { x: 500, y: 700, width: 240, height: 90 },
      face: { x: 100, y: 100, width: 260, height: 340 },
      qr_code: { x: 650, y: 120, width: 200, height: 200 },
    };
    const marks = [signature(places.signature), portrait(places.face), qrCode(places.qr_code)];
    const pdf = await pdfOf({ png: await drawSheet(marks, { width: SIDE, height: SIDE }) });
    vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue({ ...answer(''), texts: [] });
    const { matches, pdfBuffer } = await scan(pdf, { mode: 'export' }, pipelineFor(true));
    for (const [type, place] of Object.entries(places)) {
      const found = matches.filter((match) => match.type === type).flatMap(boxesOf);
      expect(
        found.some((box) => holdsCentre(box, place)),
        type,
      ).toBe(true);
    }
    const page = execFileSync('pdftoppm', ['-r', '150', '-png', '-singlefile', '-'], { input: pdfBuffer });
    expect([await visual.faceDetector.detect(page), await visual.qrCodeDetector.detect(page)]).toEqual([
      [],
      [],
    ]);
  });

  it('stops at a page that cannot be read, or names it when told to go on', async () => {
    const recognize = vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer('附件清单'));
    recognize.mockRejectedValueOnce(new Error('超时')).mockResolvedValueOnce(failedOcrResult('', '引擎退出'));
    const pdf = await twoPages();
    const stopped = await scan(pdf);
    expect(stopped.error).toBe('OCR识别失败（第 1 页，共 1/2 页），已停止处理以避免静默漏敏：引擎退出');
    expect(recognize.mock.calls.map(([, options]) => options?.charBoxes)).toEqual([true, false]);
    expect(existsSync(dirname(recognize.mock.calls[0][0]))).toBe(false);

    vi.stubEnv('MORVEK_OCR_CONTINUE_ON_PAGE_FAILURE', '1');
    recognize.mockResolvedValueOnce(failedOcrResult('', '引擎退出'));
    expect((await scan(pdf)).pdfOcrOutcome).toMatchObject({
      completedPageNumbers: [2],
      failures: [{ pageNumber: 1 }],
    });
  });

  it('has chosen pages read, blank ones too, and keeps the record of the others', async () => {
    const recognize = vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer('电话13812345678'));
    const pdf = await pdfOf(await drawScan([]), await drawScan([]));
    const engine = new DesensitizationEngine({ ocr, visual });
    const checks = visual.checks.startVisualCheckTask({ docId: visualCheckId(pdf) });
    checks.ok('face', 1, 3);
    const onPage = vi.fn();
    const { matches } = await engine.processPdfWithForcedOcr(pdf, 'scan.pdf', onPage, [2]);
    expect(matches).toMatchObject([{ original: '13812345678', pageNumber: 2 }]);
    expect(onPage).toHaveBeenCalledWith(expect.objectContaining({ pageNumber: 2, phase: 'page' }));
    expect(recognize).toHaveBeenCalledOnce();
    const { pages } = visual.checks.getVisualCheckMatrix(visualCheckId(pdf))!.types.face!;
    expect(pages).toMatchObject({ 1: { hits: 3 }, 2: { hits: 0 } });
  });

  it('answers a cancellation and pages that it does not have', async () => {
    vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer('附件清单'));
    const cancel = new AbortController();
    const pdf = await twoPages();
    const onPageProcessed = ({ phase }: PipelinePageEvent) => void (phase === 'page' && cancel.abort());
    expect(await scan(pdf, { cancelSignal: cancel.signal, onPageProcessed })).toMatchObject({
      success: false,
      error: '任务已取消',
    });
    expect((await scan(pdf, { pageNumbers: [9] })).error).toBe('无法从 PDF 中提取页面，请确认文件未损坏');
  });
});

describe('seals', () => {
  const drawn = Promise.all([drawScan([]), drawScan([], 0, true)]).then((scans) => pdfOf(...scans));
  const sealed = async () => (await drawn).slice();
  const middle = { x: 336, y: 336, width: 0, height: 0 };

  it('are found on a page without text, in points at any resolution', async () => {
    vi.spyOn(ocr.engine, 'resolveActiveQualityPlan').mockResolvedValue({ dpi: 200 } as never);
    const meta = { total_chars: 0, total_lines: 0, avg_confidence: 0 };
    const recognize = vi
      .spyOn(ocr.runner, 'recognizeImage')
      .mockResolvedValue({ success: true, image_path: '', texts: [], meta });
    const { matches } = await scan(await sealed(), {}, pipelineFor(true));
    expect(matches).toMatchObject([{ type: 'seal', pageNumber: 2 }]);
    expect(holdsCentre(matches[0].meta.bbox!, middle)).toBe(true);
    expect(recognize).toHaveBeenCalledOnce();
  });

  it('are not looked for after a failed search for faces, which stops the run', async () => {
    vi.spyOn(visual.faceDetector, 'detect').mockRejectedValue(new Error('模型损坏'));
    const pdf = await sealed();
    expect((await scan(pdf, {}, pipelineFor(true))).error).toBe(
      '第 1 页人脸检测不可用，已停止识别：模型损坏',
    );
    expect(visual.checks.getVisualCheckMatrix(visualCheckId(pdf))?.types.face?.pages[1].status).toBe(
      'failed',
    );
  });
});
