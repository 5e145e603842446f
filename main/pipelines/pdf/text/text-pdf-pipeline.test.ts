import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { degrees, PDFDocument, setTextRenderingMode, TextRenderingMode } from '@cantoo/pdf-lib';
import sharp from 'sharp';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { failedOcrResult, type OcrLine } from '#main/ocr/ocr-result.ts';
import { createOcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { PipelinePageEvent } from '#main/pipelines/pipeline-events.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { Point } from '#shared/geometry/boxes.ts';
import { restoreOcrCachePages, serializeOcrCachePages } from '#shared/ocr-cache-pages.ts';
import { validateOcrCachePages } from '#shared/workspace/validate-progress.ts';
import { plainLine, speltLine } from '#tests/helpers/documents/ocr-lines.ts';
import { drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { useModelOfPersons } from '#tests/helpers/name-model.ts';
import { textLineCache } from './extraction/text-line-cache.ts';
import { TextPdfPipeline } from './text-pdf-pipeline.ts';

const PHONE = '13812345678';
const CALL = `联系电话：${PHONE}`;
const folder = mkdtempSync(join(tmpdir(), 'tavrin-test-'));
const ocr = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
const services = { ocr, visual: createVisualServices() };

afterEach(() => {
  vi.restoreAllMocks();
  textLineCache.clear();
});
afterAll(async () => {
  await ocr.stop();
  disposeNerService();
  rmSync(folder, { recursive: true });
});

const written = (text: string) => (tools: PdfTools) => drawChinese(tools, text, { x: 50, y: 700 });
const scanned = ({ page, picture }: PdfTools) => page.drawImage(picture, page.getSize());
const answer = (...texts: OcrLine[]) => ({ ...failedOcrResult('', ''), success: true, texts });

async function run(
  pdf: Uint8Array,
  options: PdfOptions = { mode: 'detect-only' },
  engine = new DesensitizationEngine(services),
) {
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  const events: PipelinePageEvent[] = [];
  const result = await new TextPdfPipeline(engine, services).processTextPdf(pdf, 'a.pdf', undefined, {
    onPageProcessed: (event) => void events.push(event),
    ...options,
  });
  return { ...result, events };
}

test('a page alone has the names that another one introduces', async () => {
  useModelOfPersons(/(?<=被告：)司徒浩然/g);
  const pdf = await makePdf(written('付款由司徒浩然经手。'), written('被告：司徒浩然，男，汉族。'));
  const { matches } = await run(pdf, { mode: 'detect-only', pageNumbers: [1] });
  expect(matches).toContainEqual(expect.objectContaining({ original: '司徒浩然', pageNumber: 1 }));
});

test.each(['name_cn', 'other'])(
  'names are found within a longer text that the user added as %s',
  async (type) => {
    useModelOfPersons(/王建国|李秀英/g);
    const engine = new DesensitizationEngine(services);
    engine.applyRuntimeRuleUpdate({ entityType: type, pattern: '原告王建国与李秀英' });
    const pdf = await makePdf(written('原告王建国与李秀英到庭。'));
    const { matches, events } = await run(pdf, undefined, engine);
    for (const found of [matches, events.find(({ phase }) => phase === 'page')!.matches])
      expect(found.map(({ original }) => original).sort()).toEqual([
        '原告王建国与李秀英',
        '李秀英',
        '王建国',
      ]);
  },
);

test.each(['mineru', 'cpu_paddle'])(
  'the coarse blocks of %s are read again only if it needs that',
  async (engine) => {
    vi.spyOn(ocr.engine, 'resolveDispatchEngine').mockResolvedValue({ engine } as never);
    vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer(plainLine(CALL, 100, 100)));
    vi.spyOn(ocr.runner, 'recognizeImages').mockResolvedValue([answer(speltLine(CALL, 3, 3))]);
    const { matches, events } = await run(await makePdf(scanned));
    const bboxSource = engine === 'mineru' ? 'line-refined' : 'block-proportional';
    const found = [{ original: PHONE, meta: { bboxSource } }];
    expect([matches, events.at(-1)?.matches]).toMatchObject([found, found]);
  },
);

test.each([0, 90, 180, 270])('a number that wraps is masked on a page shown turned by %i°', async (angle) => {
  const pdf = await makePdf((tools) => {
    tools.page.setRotation(degrees(angle));
    drawChinese(tools, '原告的公民身份号码为11010519', { x: 50, y: 700, size: 10 });
    drawChinese(tools, '491231002X，特此说明。', { x: 50, y: 680, size: 10 });
  });
  const { matches, events } = await run(pdf);
  const masks = matches.map(({ original, meta }) => [
    original.replace(/\s/g, ''),
    meta.bboxes?.map(({ x, y, width, height }) => [x, y, width, height].map(Math.round)),
  ]);
  const upright = [
    [150, 91, 80, 10],
    [50, 111, 100, 10],
  ];
  const turned = upright.map(([x, y, width, height]) => {
    if (angle === 90) return [800 - y - height, x, height, width];
    if (angle === 180) return [600 - x - width, 800 - y - height, width, height];
    return angle === 270 ? [y, 600 - x - width, height, width] : [x, y, width, height];
  });
  expect(masks).toEqual([['11010519491231002X', turned]]);
  const { pageWidth, lines } = events.find(({ phase }) => phase === 'page')!.ocrCachePage!;
  expect([pageWidth, lines[1].charBoxes?.[0].char]).toEqual([
    angle % 180 ? 800 : 600,
    angle ? '4' : undefined,
  ]);
});

test.each([0, 90])(
  'what a page end cuts in two is masked on both pages, the second turned by %i°',
  async (angle) => {
    // Below its running title, the rest of the name reads like another one.
    useModelOfPersons(/欧阳\s?建国|张建\n建国/g);
    const cut = (page: number, first: string, last: string) => (tools: PdfTools) => {
      drawChinese(tools, '案卷主张建', { x: 250, y: 770, size: 10 });
      drawChinese(tools, first, { x: 50, y: 700, size: 10 });
      drawChinese(tools, last, { x: 50, y: 80, size: 10 });
      drawChinese(tools, `第${page}页`, { x: 280, y: 30, size: 10 });
      if (page === 2) tools.page.setRotation(degrees(angle));
    };
    const pdf = await makePdf(
      cut(1, '借款合同', '甲方指定的联系电话为1381234'),
      cut(2, '5678，由乙方记录。', '本合同由双方签字后生效，丙方为保证人欧阳'),
      cut(3, '建国，保证期间为两年。', '一式两份。'),
    );
    const { matches } = await run(pdf);
    const masks = matches.map(({ original, meta }) => [
      original.replace(/\s/g, ''),
      meta.bboxes?.map(({ pageNumber, ...box }) => [
        pageNumber,
        ...[box.x, box.y, box.width, box.height].map(Math.round),
      ]),
    ]);
    const onSecond = ([x, y, width, height]: number[]) =>
      angle === 0 ? [2, x, y, width, height] : [2, 800 - y - height, x, height, width];
    expect(masks).toEqual([
      [PHONE, [[1, 150, 711, 70, 10], onSecond([50, 91, 40, 10])]],
      ['欧阳建国', [onSecond([230, 711, 20, 10]), [3, 50, 91, 20, 10]]],
    ]);
  },
);

test('a clause that several pages begin with still parts what stands around it', async () => {
  useModelOfPersons(/欧阳\s?建国/g);
  const clause = '作为见证人到场，双方对此均无异议。';
  const pages = [
    ['本案的代理人姓欧阳', ''],
    [clause, '建国路上的房屋由乙方使用。'],
    ['双方约定按月支付租金。', '租金已经付清。'],
    [clause, '一式两份。'],
    ['本合同自签字之日起生效。', '附件一份。'],
  ].map((lines) => (tools: PdfTools) => {
    drawChinese(tools, '案件材料', { x: 250, y: 770, size: 10 });
    for (const [row, line] of lines.entries())
      if (line) drawChinese(tools, line, { x: 50, y: 700 - 20 * row, size: 10 });
  });
  expect((await run(await makePdf(...pages))).matches).toEqual([]);
});

/** Lines of 10 points in the middle of each cell; `xs` are the places of the vertical lines. */
function drawTable(tools: PdfTools, xs: number[], top: number, rows: string[][][]) {
  const line = (from: [number, number], to: [number, number]) =>
    tools.page.drawLine({ start: { x: from[0], y: from[1] }, end: { x: to[0], y: to[1] } });
  let y = top;
  line([xs[0], y], [xs.at(-1)!, y]);
  for (const row of rows) {
    const height = 12 * Math.max(...row.map((cell) => cell.length)) + 4;
    for (const [column, texts] of row.entries()) {
      const first = y - (height - 12 * texts.length) / 2 - 10;
      for (const [at, text] of texts.entries())
        drawChinese(tools, text, { x: xs[column] + 2, y: first - 12 * at, size: 10 });
    }
    for (const x of xs) line([x, y], [x, y - height]);
    y -= height;
    line([xs[0], y], [xs.at(-1)!, y]);
  }
}

test('what wraps in a cell of a table is read and masked as one text', async () => {
  const pdf = await makePdf((tools) => {
    drawTable(tools, [50, 65, 119, 203, 300], 700, [
      [['1'], ['经办人与童', '立群'], ['11010519', '49123100', '2X'], ['无']],
      [['2'], ['张三', '李四'], ['无'], ['有']],
    ]);
    // A box for each digit, and a name that is longer than its cell, which the library reads as one with its label.
    const boxes = [50, 72, ...Array.from({ length: 11 }, (_, at) => 90 + 18 * at)];
    drawTable(tools, boxes, 500, [
      [['电话'], ...[...PHONE].map((digit) => [digit])],
      [['姓名'], ['欧阳建国']],
    ]);
    drawChinese(tools, '以上属实。', { x: 50, y: 400 });
  });
  const { originalText, matches } = await run(pdf);
  expect(originalText).toBe(
    `1 经办人与童立群 11010519491231002X 无\n2\n张三\n李四\n无 有\n电话 ${PHONE}\n姓名 欧阳建国\n以上属实。`,
  );
  const maskedWidth = (type: string) => {
    const found = matches.find((match) => match.type === type);
    return (found?.bboxes ?? [found!.bbox!]).map(({ width }) => Math.round(width));
  };
  expect(maskedWidth('id_card')).toEqual([80, 80, 20]);
  expect(maskedWidth('mobile')).toEqual([190]);
});

/** A table at the foot of a scanned page, which is turned by an angle in degrees, and by the user before it is read. */
async function runScannedTable(angle: number, manualRotation = 0) {
  const [width, height, top] = [1250, 1667, 1320];
  const lines = [0, 60, 90]
    .map((y) => `M100 ${top + y}H420`)
    .concat([100, 140, 250, 420].map((x) => `M${x} ${top}v90`));
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="white"/>
    <path transform="rotate(${angle} ${width / 2} ${height / 2})" stroke="grey" stroke-width="2" d="${lines.join('')}"/></svg>`;
  const read = ((angle + manualRotation) * Math.PI) / 180;
  const [cos, sin] = [Math.cos(read), Math.sin(read)];
  const [readWidth, readHeight] = manualRotation % 180 === 0 ? [width, height] : [height, width];
  const turned = ([x, y]: Point): Point => {
    const [across, down] = [x - width / 2, y - height / 2];
    return [readWidth / 2 + across * cos - down * sin, readHeight / 2 + across * sin + down * cos];
  };
  const written = (text: string, x: number, y: number): OcrLine => {
    const line = speltLine(text, x, top + y);
    const charBoxes = line.charBoxes!.map(({ char, bbox }) => ({ char, bbox: bbox.map(turned) }));
    return { ...line, bbox: line.bbox.map(turned), charBoxes };
  };
  vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(
    answer(
      ...[written('1', 105, 20), written('经办人与童', 145, 5), written('立群', 145, 32)],
      ...[written(PHONE.slice(0, 8), 255, 5), written(PHONE.slice(8), 255, 32)],
      ...[written('2', 105, 65), written('李明', 145, 65), written('无', 255, 65)],
    ),
  );
  const document = await PDFDocument.load(await makePdf(() => {}));
  const png = await sharp(Buffer.from(svg)).png().toBuffer();
  document.getPage(0).drawImage(await document.embedPng(png), { width: 600, height: 800 });
  return run(await document.save(), {
    mode: 'detect-only',
    manualPageRotations: { 1: manualRotation },
  });
}

test.each([
  ['askew', 1, 0],
  ['on its side', 90, 0],
  ['on its head', 180, 0],
  ['on its side and is turned by the user', 90, 270],
])('so is what wraps in a cell on a scan that lies %s', async (_, angle, manualRotation) => {
  const { originalText, matches } = await runScannedTable(angle, manualRotation);
  expect(originalText).toBe(`1 经办人与童立群 ${PHONE}\n2 李明 无`);
  expect(matches.find(({ type }) => type === 'mobile')?.bboxes).toHaveLength(2);
});

test.each([
  ['is believed where it says what is printed', '原告张明与被告李华', 0, '原告张明与被告李华'],
  ['is believed on a page on its side', '原告张明与被告李华', 90, '原告张明与被告李华'],
  ['is read anew where it misreads the print', '原告张朋与被告李毕', 0, CALL],
])('the invisible text of a scan %s', async (_, layer, angle, expected) => {
  vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer(speltLine(CALL, 100, 100)));
  const { png } = drawTextPicture({ width: 1250, height: 1667 }, [
    { text: '原告张明与被告李华', x: 200, y: 400, size: 30 },
  ]);
  const document = await PDFDocument.load(
    await makePdf((tools) => {
      tools.page.pushOperators(setTextRenderingMode(TextRenderingMode.Invisible));
      drawChinese(tools, layer, { x: 96, y: 608, size: 14.4 });
      tools.page.setRotation(degrees(angle));
    }),
  );
  document.getPage(0).drawImage(await document.embedPng(png), { width: 600, height: 800 });
  expect((await run(await document.save())).originalText).toBe(expected);
});

test('each page says whether its text was read from a picture', async () => {
  vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer(speltLine('没有敏感内容', 100, 100)));
  const { events } = await run(await makePdf(written(CALL), scanned));
  const pages = events.filter(({ phase }) => phase === 'page');
  expect(pages.map(({ hasOnlyOwnText }) => hasOnlyOwnText)).toEqual([true, false]);
});

test('only its pictures are searched for what screenshots say', async () => {
  vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer(speltLine('交易卡号 尾号3356', 100, 100)));
  const { matches } = await run(await makePdf(written('被告尾号3356的账户'), scanned));
  expect(matches).toMatchObject([{ original: '尾号3356', pageNumber: 2 }]);
});

test('beside a picture that was read, the own text has a place for each character', async () => {
  vi.spyOn(ocr.runner, 'recognizeImage').mockResolvedValue(answer(speltLine('没有敏感内容', 100, 100)));
  const pdf = await makePdf((tools) => {
    drawChinese(tools, '第三条　乙方', { x: 50, y: 700, size: 10 });
    tools.page.drawImage(tools.picture, { x: 50, y: 100, width: 400, height: 300 });
  });
  const { ocrCachePage } = (await run(pdf)).events.find(({ phase }) => phase === 'page')!;
  const line = ocrCachePage!.lines.find(({ text }) => text.includes('乙方'));
  expect(line?.charBoxes?.find(({ char }) => char === '乙')?.bbox?.[0]?.[0]).toBeCloseTo(90, 0);
});

test.each<[string, number, { read?: object; engine?: string; width?: number }]>([
  ['is not read again', 0, {}],
  ['is read again by another engine', 1, { engine: 'glm_ocr:1' }],
  [
    'is read again where it was read poorly',
    1,
    { read: { texts: [{ ...speltLine(CALL, 9, 9), confidence: 0.3 }] } },
  ],
  ['is read again where the chosen engine had failed', 1, { read: { engineFallback: {} } }],
  ['is read again where its lines were damaged', 1, { width: 0 }],
])('after a restart, a picture beside text %s', async (_, times, { read, engine, width }) => {
  const recognize = vi.spyOn(ocr.runner, 'recognizeImage');
  recognize.mockResolvedValue({ ...answer(speltLine(CALL, 9, 9)), ...read });
  const pdf = await makePdf((tools) => {
    written('本合同由双方签字后生效。')(tools);
    tools.page.drawImage(tools.picture, { x: 50, y: 100, width: 400, height: 300 });
  });
  const first = await run(pdf);
  expect(first.matches).toMatchObject([{ original: PHONE }]);

  const pages = serializeOcrCachePages(first.events.flatMap(({ ocrCachePage = [] }) => ocrCachePage));
  const stored = JSON.parse(JSON.stringify(pages));
  validateOcrCachePages(stored);
  const earlierPictures = restoreOcrCachePages(stored).flatMap(({ pictures = [] }) => pictures);
  if (width !== undefined) earlierPictures[0].lines[0].bbox.width = width;
  if (engine) vi.spyOn(ocr.engine, 'resolveOcrCacheScope').mockResolvedValue({ keySuffix: engine } as never);
  textLineCache.clear();
  recognize.mockClear();
  const second = await run(pdf, { mode: 'detect-only', earlierPictures });
  expect(recognize).toHaveBeenCalledTimes(times);
  expect(second.matches).toEqual(first.matches);
});

const tableOfPeople =
  (top: number, ...rows: string[][][]) =>
  (tools: PdfTools) => {
    drawChinese(tools, '案件材料', { x: 250, y: 770, size: 10 });
    drawTable(tools, [50, 70, 94, 178, 300], top, [[['序'], ['姓名'], ['证件号码'], ['经办']], ...rows]);
  };

test('a row that a page end cuts goes on below the headings that its table repeats', async () => {
  useModelOfPersons(/欧阳建国|欧阳|张三|李四/g);
  const pdf = await makePdf(
    tableOfPeople(120, [['1'], ['欧阳'], ['11010519'], ['张三']]),
    tableOfPeople(740, [[], ['建国'], ['49123100', '2X'], ['李四']], [['2'], ['某甲'], ['无'], ['无']]),
  );
  const { matches, desensitizedText } = await run(pdf, {});
  expect(desensitizedText).not.toMatch(/欧阳|建国|11010519|49123100/);
  const masks = matches.map(({ original, bboxes, bbox }) => [
    original,
    (bboxes ?? [bbox!]).map(({ pageNumber }) => pageNumber),
  ]);
  expect(masks).toEqual(
    expect.arrayContaining([
      ['欧阳建国', [1, 2]],
      ['11010519491231002X', [1, 2, 2]],
    ]),
  );
  expect(masks.map(([original]) => original).sort()).toEqual([
    '11010519491231002X',
    '张三',
    '李四',
    '欧阳建国',
  ]);
});

test.each([['1'], []])(
  'a numbered row is none that the page before has begun, below %s',
  async (...above) => {
    useModelOfPersons(/张三李四|张三|李四/g);
    const pdf = await makePdf(
      tableOfPeople(120, [above, ['张三'], ['无'], ['无']]),
      tableOfPeople(740, [['2'], ['李四'], ['无'], ['无']]),
    );
    const { matches } = await run(pdf, {});
    expect(matches.map(({ original }) => original).sort()).toEqual(['张三', '李四']);
  },
);

test('so does one whose rest stands alone on the next page, for which there are no other rows', async () => {
  const columns = [50, 70, 114, 198, 302, 398];
  const pdf = await makePdf(
    (tools) =>
      drawTable(tools, columns, 140, [
        [['序'], ['姓名'], ['证件号码'], ['邮箱'], ['住址']],
        [['1'], ['某甲'], ['11010519'], ['qian.yue@e'], ['柳石路8号翠湖人家']],
      ]),
    (tools) => drawTable(tools, columns, 740, [[[], [], ['49123100', '2X'], ['xample.cn'], ['3幢201室']]]),
  );
  const { matches } = await run(pdf);
  const masks = matches.map(({ original, bboxes = [] }) => [original, bboxes.map((box) => box.pageNumber)]);
  expect(masks).toEqual(
    expect.arrayContaining([
      ['11010519491231002X', [1, 2, 2]],
      ['qian.yue@example.cn', [1, 2]],
      ['柳石路8号翠湖人家3幢201室', [1, 2]],
    ]),
  );
});

test('a single line that a cell leaves on the next page belongs to it, though no table shows there', async () => {
  const columns = [50, 110, 194, 330];
  const pdf = await makePdf(
    (tools) =>
      drawTable(tools, columns, 120, [
        [['序'], ['证件号码'], ['说明']],
        [['1'], ['11010519'], ['无']],
      ]),
    (tools) => drawChinese(tools, '491231002X', { x: 114, y: 740, size: 10 }),
  );
  const { desensitizedText } = await run(pdf, {});
  expect(desensitizedText).not.toMatch(/11010519|491231002X/);
});
