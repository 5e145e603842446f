// Real documents on their whole way to a Markdown copy. What is written is searched for the reviewed texts as somebody
// who wants to find them would: across lines, table cells and pages.
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest';
import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import type { ApplySuccess, DesensitizationApplyRequest } from '#bridge/contract/export.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import { disposeNerService } from '#main/engine/ner/ner-service.ts';
import { MarkdownExportWorkerClient } from '#main/markdown/copy/worker/markdown-export-worker-client.ts';
import { createOcrServices, type OcrServices } from '#main/ocr/ocr-services.ts';
import { resolveOcrSetup } from '#main/ocr/runner/runner-setup.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { AppPage } from '#platform/types.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { buildReviewedPseudonymPlan } from '#shared/entities/reviewed-plan.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { makeDocx, paragraph, readDocx, run, table } from '#tests/helpers/documents/docx-fixtures.ts';
import { drawChinese, makePdf, type PdfTools } from '#tests/helpers/documents/pdf-fixtures.ts';
import { createTestTables } from '#tests/helpers/documents/pseudonym-tables.ts';
import { drawTextPicture } from '#tests/helpers/documents/text-pictures.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import type { ServiceState } from '../service-state.ts';
import { SourceRegistry } from '../sources/source-registry.ts';
import { cancelRequest } from '../tasks/long-tasks.ts';
import { applyDocument } from './apply-request.ts';
import { exportRoads } from './export-roads.ts';

const SECRETS = [
  { type: 'org_name', original: '上海贝壳鲸网络科技有限公司', token: '【公司001】' },
  { type: 'name_cn', original: '欧阳明月', token: '【姓名001】' },
  { type: 'mobile', original: '13812345678', token: '【电话001】' },
  { type: 'address', original: '北京市朝阳区建国路88号', token: '【地址001】' },
];

let folder: string;
let ocr: OcrServices;
let state: ServiceState;
let onProgress: (event: DesensitizationProgressEvent) => void = () => undefined;
const page = {
  id: 1,
  send: (_: string, event: DesensitizationProgressEvent) => onProgress(event),
} as AppPage;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'markdown-copies-'));
  setUserDataPath(join(folder, 'data'));
  ocr = createOcrServices({ userDataPath: folder, setup: resolveOcrSetup(false) });
  state = serviceStateWith({
    registry: new SourceRegistry({ rootPath: join(folder, 'sources') }),
    engines: new EngineFactory({ ocr, visual: createVisualServices() }),
  });
});
afterEach(() => {
  onProgress = () => undefined;
});
afterAll(async () => {
  await ocr.stop();
  disposeNerService();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const wordFile = () =>
  makeDocx({
    body: [
      '房屋租赁合同',
      paragraph(
        '出租方：上海贝壳鲸',
        run('网络'),
        '<w:r><w:br/></w:r>',
        run('科技有限公司'),
        '（以下简称甲方）',
      ),
      // A number in a cell is no list that the copy has lost.
      table(['联系人', '电话'], ['欧阳明月', '13812345678'], ['1. 备用', '无']),
      '房屋位于北京市朝阳区建国路88号，租期两年。',
      '租期届满后，经欧阳明月书面同意可以续租。',
    ],
  });

const pdfFile = () => {
  const lines =
    (...texts: string[]) =>
    (tools: PdfTools) =>
      texts.forEach((text, row) => {
        drawChinese(tools, text, { x: 60, y: 720 - 24 * row });
      });
  const grid = (tools: PdfTools) => {
    for (const y of [600, 570, 540]) tools.page.drawLine({ start: { x: 60, y }, end: { x: 460, y } });
    for (const x of [60, 260, 460]) tools.page.drawLine({ start: { x, y: 600 }, end: { x, y: 540 } });
    drawChinese(tools, '联系电话', { x: 70, y: 580 });
    drawChinese(tools, '13812345678', { x: 270, y: 580 });
    drawChinese(tools, '北京市朝阳区', { x: 70, y: 550 });
    drawChinese(tools, '建国路88号', { x: 270, y: 550 });
  };
  return makePdf(
    (tools) => {
      lines('本合同由下列双方订立，出租方为上海贝壳鲸网络', '科技有限公司，承租方另行签字确认。')(tools);
      grid(tools);
      drawChinese(tools, '本合同一式两份，由出租方的委托代理人欧阳', { x: 60, y: 60 });
    },
    lines('明月负责保管，双方各执一份。', '租期届满后可以续租。'),
  );
};

/** Has the name once, and three times its two halves apart. */
const piecesFile = () =>
  makePdf((tools) => {
    const texts = [
      '出租方的联系人为欧阳明月，承租方的联系人另行通知，双方',
      '应当将房屋的钥匙由欧阳转交明月楼的保安，并由保安转交欧阳',
      '明月楼的保安应当出具收条。',
    ];
    for (const [row, text] of texts.entries()) drawChinese(tools, text, { x: 60, y: 720 - 20 * row });
    drawChinese(tools, '欧阳', { x: 60, y: 600 });
    drawChinese(tools, '明月', { x: 240, y: 600 });
  });

const picture = async () =>
  drawTextPicture({ width: 1000, height: 400 }, [
    { text: '出租方上海贝壳鲸网络科技有限公司的联系人为欧阳', x: 60, y: 80 },
    { text: '明月，电话为13812345678。', x: 60, y: 140 },
    { text: '房屋位于北京市朝阳区建国路88号。', x: 60, y: 200 },
    { text: '租期届满后可以续租。', x: 60, y: 260 },
  ]).png;

const DOCUMENTS = { docx: wordFile, wps: wordFile, pdf: pdfFile, 'pieces.pdf': piecesFile, png: picture };
type Kind = keyof typeof DOCUMENTS;

async function read(kind: Kind) {
  const bytes = await DOCUMENTS[kind]();
  const engine = await state.engines.forTask();
  for (const id of engine.getAllRuleIds()) engine.setRuleEnabled(id, false);
  const options = { mode: 'detect-only' };
  if (kind === 'png') return { bytes, ...(await engine.processImage(bytes, true, undefined, options)) };
  if (kind.endsWith('pdf')) {
    const task = { bytes, fileName: undefined, onProgress: undefined, options };
    return { bytes, ...(await engine.processPdf(task)) };
  }
  return { bytes, ...(await engine.processDocx(bytes, undefined, options)) };
}

/** Every place of the secrets, whatever blanks tear them apart. */
function findAll(text: string, document: CanonicalDocumentSidecar | undefined): PIIMatch[] {
  return SECRETS.flatMap(({ type, original: secret }) =>
    [...text.matchAll(new RegExp([...secret].join('\\s*'), 'g'))].map(({ 0: original, index: start }) => ({
      type,
      original,
      masked: `${secret[0]}${'*'.repeat(secret.length - 1)}`,
      position: { start, end: start + original.length },
      pageNumber: document?.units.find(({ globalEnd }) => start < globalEnd)?.pageNumber,
      confidence: 1,
      meta: {},
    })),
  );
}

const asPseudonyms = (matches: PIIMatch[]): PIIMatch[] =>
  matches.map((match) => ({
    ...match,
    masked: SECRETS.find(({ type }) => type === match.type)!.token,
    meta: { pseudonym: true },
  }));

const readings = new Map<Kind, ReturnType<typeof read>>();

async function reviewed(kind: Kind): Promise<DesensitizationApplyRequest> {
  if (!readings.has(kind)) readings.set(kind, read(kind));
  const { bytes, originalText = '', canonicalDocument } = await readings.get(kind)!;
  const filePath = join(folder, `合同.${kind}`);
  await writeFile(filePath, bytes);
  const { sourceRef } = await state.registry.register({ filePath });
  return {
    sourceRef,
    outputDir: await mkdtemp(join(folder, 'output-')),
    matches: findAll(originalText, canonicalDocument),
    reviewDocumentText: originalText,
    reviewCanonicalDocument: canonicalDocument,
    _exportAsMarkdown: true,
    _nonInteractiveSave: true,
  };
}

async function apply(request: DesensitizationApplyRequest, services = state) {
  const roads = exportRoads(services, (await createTestTables()).tables);
  return applyDocument(page, request, services, roads);
}

/** Without the marks of pages and everything that is neither letter nor digit. */
const charactersOf = (markdown: string) =>
  markdown.replace(/^(?:-{11}原文第.*|【系统定位说明：.*)$/gm, '').replace(/[^\p{L}\p{N}]/gu, '');

it.each([
  ['docx', 'stars'],
  ['wps', 'pseudonyms'],
  ['pdf', 'stars'],
  ['pdf', 'pseudonyms'],
  ['png', 'pseudonyms'],
] as const)('a copy of a %s file has %s in place of what was reviewed', async (kind, mode) => {
  const request = await reviewed(kind);
  expect(new Set(request.matches.map(({ type }) => type)).size).toBe(SECRETS.length);
  if (mode === 'pseudonyms') {
    request.matches = asPseudonyms(request.matches);
    request.reviewedPseudonymPlan = buildReviewedPseudonymPlan(request.matches, true);
    request.pseudonymExportMode = 'custom_pseudonym';
  }
  const answer = (await apply(request)) as ApplySuccess;
  expect(answer).toMatchObject({ success: true, result: { markdownReport: { status: 'success' } } });
  const markdown = await readFile(answer.outputPath, 'utf8');
  const text = charactersOf(markdown);
  for (const { original } of SECRETS) expect(text).not.toContain(original);
  for (const { masked } of request.matches) expect(markdown).toContain(masked!.replaceAll('*', '\\*'));
  expect(text).toContain('租期届满后');
});

it('makes no reviewed text of pieces that come to stand together', async () => {
  const request = await reviewed('pieces.pdf');
  const { units } = request.reviewCanonicalDocument!;
  const boxBetween = (before: string, after: string) => {
    const unit = units.find(({ text }) => text.includes(before) && text.includes(after))!;
    const [{ x, y, width, height }] = unit.anchors[0].rects!;
    const start = unit.text.indexOf(before) + before.length;
    const character = width / unit.text.length;
    return { x: x + character * start, y, width: character * (unit.text.indexOf(after) - start), height };
  };
  // Without a mask in its second line, what stood around it would read as a name.
  const drawn = {
    ...request.matches[0],
    original: '手动框选',
    masked: '***',
    position: { start: 0, end: 0 },
    meta: {
      manual: true,
      manualRegionOnly: true,
      bboxes: [boxBetween('承租方', '，双方'), boxBetween('钥匙由欧阳', '明月楼')],
    },
  };
  request.matches = [request.matches[0], drawn];
  const answer = (await apply(request)) as ApplySuccess;
  expect(answer).toMatchObject({ success: true });
  const markdown = await readFile(answer.outputPath, 'utf8');
  expect(markdown).toContain('钥匙由欧阳\\*\\*明月楼的保安');
  expect(markdown).not.toContain('欧阳明月');
});

it('hides of a line in a picture what lies under a drawn box, and no more', async () => {
  const request = await reviewed('png');
  const bboxes = [{ x: 218, y: 228, width: 68, height: 42 }];
  const meta = { manual: true, manualRegionOnly: true, bboxes };
  const position = { start: 0, end: 0 };
  request.matches = [
    { type: 'other', original: '手动框选', masked: '某', position, pageNumber: 1, confidence: 1, meta },
  ];
  const { outputPath } = (await apply(request)) as ApplySuccess;
  expect(await readFile(outputPath, 'utf8')).toContain('租期届满后某续租。');
});

it('the text of a PDF makes a Word file with its paragraphs', async () => {
  const request = { ...(await reviewed('pdf')), _exportAsMarkdown: false, _exportAsDocx: true };
  const { outputPath } = (await apply(request)) as ApplySuccess;
  const xml = readDocx(await readFile(outputPath)).text('word/document.xml');
  const paragraphs = [...xml.matchAll(/<w:p>.*?<\/w:p>/gs)].map(([paragraph]) =>
    paragraph.replace(/<.*?>/g, ''),
  );
  expect(paragraphs).toContain('租期届满后可以续租。');
  for (const { original } of SECRETS) expect(charactersOf(paragraphs.join(''))).not.toContain(original);
});

describe('a copy that does not come about', () => {
  const left = async ({ outputDir = '' }) =>
    (await readdir(outputDir, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());

  it.each(['markdown-render', 'write'])(
    'leaves nothing when it is cancelled in the stage "%s"',
    async (stage) => {
      const request = await reviewed('docx');
      onProgress = (event) => {
        if (event.stage === stage) cancelRequest(state.requests, stage);
      };
      const answer = await apply({ ...request, requestId: stage });
      expect(answer).toMatchObject({ success: false, canceled: true });
      expect(await left(request)).toEqual([]);
    },
  );

  it('tells that it can be tried again when its thread is lost', async () => {
    const request = await reviewed('docx');
    const markdownExport = new MarkdownExportWorkerClient(join(folder, 'missing.js'));
    const answer = await apply(request, { ...state, markdownExport });
    expect(answer).toMatchObject({ success: false, markdownReport: { issueCode: 'MD-E104' } });
    expect(await left(request)).toEqual([]);
  });
});
