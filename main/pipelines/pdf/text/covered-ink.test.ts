// What leaves is looked at as a picture: no stroke of a name stands beside its mask, and the lines around it stay.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  concatTransformationMatrix,
  popGraphicsState,
  pushGraphicsState,
  setCharacterSqueeze,
  setTextRenderingMode,
  TextRenderingMode,
} from '@cantoo/pdf-lib';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { failedOcrResult, type OcrLine } from '#main/ocr/ocr-result.ts';
import { createOcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { renderPageImages } from '#main/pdf/render/page-images.ts';
import { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { plainLine } from '#tests/helpers/documents/ocr-lines.ts';
import {
  drawChinese,
  embedChineseFont,
  makePdf,
  PAGE_HEIGHT,
  PAGE_WIDTH,
  type PdfTools,
} from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { useModelOfPersons } from '#tests/helpers/name-model.ts';
import { greyRegionOf } from './extraction/grey-region.ts';
import { TextPdfPipeline } from './text-pdf-pipeline.ts';

const folder = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
const ocr = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
const services = { ocr, visual: createVisualServices() };

afterEach(() => void vi.restoreAllMocks());
afterAll(async () => {
  await ocr.stop();
  disposeNerService();
  rmSync(folder, { recursive: true });
});

const DPI = 144;
const SCALE = DPI / 72;
const SIZE = 12;
const STEP = 1.5 * SIZE;
const START = { x: 60, y: 700 };
const LINES = [
  '本院依照合同法的规定认为双方的约定有效并应履行',
  '原告宋蕾与被告董宇芳先后到庭并且陈述了案件事实',
  '审判长宣布休庭并告知当事人有关诉讼的权利与义务',
];
const NAMES = ['宋蕾', '董宇芳'];

/** From the page as it would lie straight. */
function turned([x, y]: Point, angle: number): Point {
  const [cos, sin] = [Math.cos, Math.sin].map((of) => of((angle * Math.PI) / 180));
  const [across, up] = [x - START.x, y - START.y];
  return [START.x + across * cos - up * sin, START.y + across * sin + up * cos];
}

function drawTurned({ page }: PdfTools, angle: number, draw: () => void): void {
  const [origin, right, above] = [
    [0, 0],
    [1, 0],
    [0, 1],
  ].map((point) => turned(point as Point, angle));
  const axes = [right, above].flatMap(([x, y]) => [x - origin[0], y - origin[1]]);
  const [a, b, c, d] = axes;
  page.pushOperators(pushGraphicsState(), concatTransformationMatrix(a, b, c, d, ...origin));
  draw();
  page.pushOperators(popGraphicsState());
}

const writeLines = (tools: PdfTools, size = SIZE): void => {
  for (const [at, line] of LINES.entries())
    drawChinese(tools, line, { ...START, y: START.y - at * STEP, size });
};

const withAscent = (ascent: number, angle: number) => (tools: PdfTools) =>
  drawTurned(tools, angle, () => writeLines({ ...tools, chinese: embedChineseFont(tools.document, ascent) }));

/** Its invisible text is written smaller than the print. */
const scanWith = (share: number, angle: number) => async (tools: PdfTools) => {
  const { png } = drawTextPicture(
    { width: PAGE_WIDTH * SCALE, height: PAGE_HEIGHT * SCALE },
    LINES.map((text, at) => ({
      text,
      x: START.x * SCALE,
      y: (PAGE_HEIGHT - START.y + at * STEP) * SCALE,
      size: SIZE * SCALE,
    })),
  );
  const picture = await tools.document.embedPng(png);
  drawTurned(tools, angle, () => {
    tools.page.drawImage(picture, { x: 0, y: 0, width: PAGE_WIDTH, height: PAGE_HEIGHT });
    tools.page.pushOperators(
      setTextRenderingMode(TextRenderingMode.Invisible),
      setCharacterSqueeze(100 / share),
    );
    writeLines({ ...tools, chinese: embedChineseFont(tools.document, 750) }, share * SIZE);
  });
};

async function greysOf(pdf: Uint8Array) {
  for await (const { buffer, width, height } of renderPageImages(pdf, { dpi: DPI })) {
    const { greys } = await greyRegionOf(buffer, { left: 0, top: 0, width, height }, SCALE);
    return ([x, y]: Point) => greys[Math.floor((PAGE_HEIGHT - y) * SCALE) * width + Math.floor(x * SCALE)];
  }
  throw new Error('No page.');
}

async function mask(pdf: Uint8Array) {
  const engine = new DesensitizationEngine(services);
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  const result = await new TextPdfPipeline(engine, services).processTextPdf(pdf, 'a.pdf');
  return { ...result, pdfBuffer: result.pdfBuffer! };
}

/** Points all over a stretch of a line, from below its baseline to above its characters. */
function pointsOver(line: number, from: number, to: number, angle: number): Point[] {
  const points: Point[] = [];
  for (let along = from * SIZE; along < to * SIZE; along += 0.5) {
    for (let up = -0.15 * SIZE; up < 0.92 * SIZE; up += 0.5)
      points.push(turned([START.x + along, START.y - line * STEP + up], angle));
  }
  return points;
}

test.each<[string, number, (tools: PdfTools) => void | Promise<void>]>([
  ['a sound font', 0, withAscent(880, 0)],
  ['a font that states a tenth of its ascent', 0, withAscent(107, 0)],
  ['a font that states none', 0, withAscent(0, 0)],
  ['lines that rise by 1°', 1, withAscent(880, 1)],
  ['lines that fall by 3°', -3, withAscent(880, -3)],
  ['a scan whose layer is as high as its print', 0, scanWith(1, 0)],
  ['a scan whose layer is lower', 0, scanWith(0.85, 0)],
  ['a scan whose layer is lower and falls by 3°', -3, scanWith(0.85, -3)],
])('a mask covers the whole name and no other line: %s', async (_, angle, draw) => {
  useModelOfPersons(new RegExp(NAMES.join('|'), 'g'));
  vi.spyOn(ocr.runner, 'canRecognize').mockReturnValue(false);
  const source = await makePdf(draw);
  const { pdfBuffer } = await mask(source);
  const [before, after] = [await greysOf(source), await greysOf(pdfBuffer)];
  const isInk = (point: Point) => before(point) < 128;
  const isMasked = (point: Point) => after(point) < 8;
  for (const name of NAMES) {
    const from = LINES[1].indexOf(name);
    const ink = pointsOver(1, from, from + name.length, angle).filter(isInk);
    expect(ink.length).toBeGreaterThan(50);
    expect(ink.filter((point) => !isMasked(point))).toEqual([]);
  }
  const beside = [0, 2].flatMap((line) => pointsOver(line, 0, LINES[line].length, angle));
  const hidden = beside.filter((point) => before(point) > 250 && isMasked(point));
  expect(hidden.length / beside.length).toBeLessThan(0.01);
});

const MARK = '韦立群13788001122';
/** Rises by one point in two. */
function markAt(x: number, y: number, text = MARK): OcrLine {
  const corners = (from: number, to: number): Point[] => [
    [x + 10 * from, y - 5 * from],
    [x + 10 * to, y - 5 * to],
    [x + 10 * to + 5, y - 5 * to + 10],
    [x + 10 * from + 5, y - 5 * from + 10],
  ];
  const charBoxes = [...text].map((char, at) => ({ char, bbox: corners(at, at + 1) }));
  return { text, confidence: 1, bbox: corners(0, text.length), charBoxes };
}

test('the marks of a watermark that nobody could read are covered on a page too', async () => {
  useModelOfPersons(/韦立群/g);
  const places = [0, 1, 2, 3].flatMap((row) =>
    [0, 1, 2].map((column) => [40 + 380 * column, 200 + 350 * row] as const),
  );
  const [unread, read] = [places.slice(4, 5), places.toSpliced(4, 1)];
  vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue({
    ...failedOcrResult('', ''),
    success: true,
    texts: [
      ...LINES.map((line, at) => plainLine(line, 60, 300 + 350 * at)),
      ...read.map(([x, y]) => markAt(x, y)),
    ],
  });
  const { matches } = await mask(
    await makePdf(({ page, picture }) => page.drawImage(picture, page.getSize())),
  );
  const scale = 150 / 72;
  const boxes = matches.flatMap(({ meta }) => meta.bboxes ?? [meta.bbox!]);
  const [[x, y]] = unread;
  const open = [...MARK].filter((_, at) => {
    const middle = [x + 10 * at + 7, y - 5 * at + 3].map((place) => place / scale);
    return !boxes.some(
      (box) =>
        middle[0] > box.x &&
        middle[0] < box.x + box.width &&
        middle[1] > box.y &&
        middle[1] < box.y + box.height,
    );
  });
  expect(open).toEqual([]);
});
