import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { afterAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DetectOnlyRequest, DetectOnlyResult } from '#bridge/contract/detection.ts';
import { setUserDataPath } from '#main/base/paths.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import { DesensitizationEngine } from '#main/pipelines/desensitization-engine.ts';
import type { DocxOptions, PdfTask } from '#main/pipelines/document-options.ts';
import { EngineFactory } from '#main/pipelines/engine-factory.ts';
import type { EngineServices } from '#main/pipelines/engine-services.ts';
import { createVisualServices } from '#main/visual/visual-services.ts';
import type { AppPage } from '#platform/types.ts';
import { createAbortError } from '#shared/abort-error.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { withAllUnits } from '#shared/pdf/packed-units.ts';
import type { MaterialRouteKey } from '#shared/user-rules/rule-set.ts';
import { serviceStateWith } from '#tests/helpers/service-state.ts';
import { drawSheet, seal } from '#tests/helpers/visual-marks.ts';
import type { ServiceState } from '../service-state.ts';
import { cancelRequest } from '../tasks/long-tasks.ts';
import { DETECTION_RUNS, detectOnly } from './detect-request.ts';
import { recognizeDocxImages } from './docx-images.ts';
import type { DetectionRuns } from './runs/detection-run.ts';
import { detectPdf, type PdfDetector } from './runs/pdf.ts';

const userData = mkdtempSync(join(tmpdir(), 'detect-request-'));
const processDocx = vi.fn();
const processTextPdf = vi.fn();
const sent: { channel: string; payload: Record<string, unknown> }[] = [];
const page = {
  id: 1,
  send: (channel: string, payload: Record<string, unknown>) => sent.push({ channel, payload }),
} as unknown as AppPage;
const pdf: PdfDetector = {
  processPdf: processTextPdf,
  lookupOcrPagesForBuffer: async () => null,
  restoreCompletedSealPages: () => undefined,
  getSealProgress: () => ({ status: 'complete', completedPageNumbers: [] }),
  pauseSealDetection: () => undefined,
};
const withPdf: DetectionRuns = { ...DETECTION_RUNS, pdf: (task) => detectPdf(task, pdf) };

let state: ServiceState;
let ocrPages: Map<string, StoredOcrPage[]>;

beforeEach(() => {
  vi.resetAllMocks();
  setUserDataPath(userData);
  sent.length = 0;
  ocrPages = new Map();
  state = serviceStateWith({
    ocr: {
      pages: {
        get: (key: string) => ocrPages.get(key),
        set: (key: string, pages: StoredOcrPage[]) => ocrPages.set(key, pages),
        put: (key: string, added: StoredOcrPage) => ocrPages.set(key, [...(ocrPages.get(key) ?? []), added]),
      },
      cacheScope: () => undefined,
      results: { generateKey: () => 'key', get: () => ({}) },
    } as unknown as ServiceState['ocr'],
  });
  vi.spyOn(DesensitizationEngine.prototype, 'processDocx').mockImplementation(processDocx);
});
afterAll(() => rmSync(userData, { recursive: true, force: true }));

async function detect(fileName: string, request: Partial<DetectOnlyRequest> = {}, runs = DETECTION_RUNS) {
  const { sourceRef } = await state.registry.register({ fileName, fileBuffer: Buffer.from(fileName) });
  return detectOnly(state, page, { sourceRef, enabledRules: [], ...request }, runs);
}

const TEXT = '甲方星河与张三约定';
const found = (type: string, original: string): PIIMatch => {
  const start = TEXT.indexOf(original);
  const position = { start, end: start + original.length };
  return { type, original, position, confidence: 0.9, meta: { source: 'ner_direct' } };
};
const docxResult = (matches: PIIMatch[]) => ({
  fileName: 'a.docx',
  fileType: 'docx',
  success: true,
  originalText: TEXT,
  matches,
  _ocrImageInfos: [{ path: 'word/media/1.png' }],
});

const ruleSet = (routes: MaterialRouteKey[]) => ({
  id: 'r',
  schemaVersion: 1 as const,
  name: '',
  description: '',
  source: 'user' as const,
  readonly: false,
  applicability: { mode: 'materialTypes' as const, materialRouteKeys: routes },
  createdAt: '',
  updatedAt: '',
  entries: [
    {
      id: 'e',
      kind: 'forceDetect' as const,
      pattern: '星河',
      normalizedPattern: '星河',
      entityType: 'org_name',
      matchMode: 'exact' as const,
      enabled: true,
      source: 'manual' as const,
      createdAt: 'now',
      updatedAt: 'now',
    },
  ],
});

describe('a Word document', () => {
  it('keeps a bracket readable whose other half stands outside the name', async () => {
    const text = '（以下简称阿芝服装店）民间借贷纠纷，（杭州）青禾（商贸）';
    const names = ['阿芝服装店）', '（杭州）青禾（商贸）'];
    const matches = names.map((original): PIIMatch => {
      const position = { start: text.indexOf(original), end: text.indexOf(original) + original.length };
      return { ...found('org_name', '星河'), original, position };
    });
    processDocx.mockResolvedValue({ ...docxResult(matches), originalText: text });
    const answer = (await detect('a.docx')) as DetectOnlyResult;
    expect(answer.matches.map(({ original, position }) => [original, position])).toEqual([
      ['阿芝服装店', { start: 5, end: 10 }],
      [names[1], matches[1].position],
    ]);
  });

  it('is searched, and every event names the request', async () => {
    processDocx.mockImplementation(async (_bytes, _name, options: DocxOptions) => {
      options.onProgress?.({ type: 'page', percent: 50 });
      await options.onPageProcessed?.({ pageNumber: 1, matches: [found('name_cn', '张三')], phase: 'text' });
      return docxResult([found('name_cn', '张三')]);
    });
    const answer = (await detect('a.docx', { requestId: ' r1 ' })) as DetectOnlyResult;
    expect(answer).toMatchObject({
      success: true,
      originalText: TEXT,
      matches: [{ original: '张三' }],
      markdownBlockers: [],
      minimalDetectionResult: { schemaVersion: 'minimal-1.0', entities: [{ text: '张三' }] },
    });
    expect(sent.map(({ payload }) => [payload.requestId, payload.type ?? payload.phase])).toEqual([
      ['r1', 'start'],
      ['r1', 'page'],
      ['r1', 'text'],
      ['r1', 'done'],
    ]);
    expect(processDocx.mock.lastCall![2]).toMatchObject({ skipImageOcr: true, mode: 'detect-only' });
    expect(state.requests.size).toBe(0);
  });

  it('gives the page its findings without the reasons, and of its structure the comments', async () => {
    const { meta, ...finding } = found('name_cn', '张三');
    const ner = { supported: true, score: 0.9 };
    const units = [{ sourceRegion: 'body' }, { sourceRegion: 'comment' }];
    const result = docxResult([{ ...finding, context: TEXT, meta: { ...meta, ner, region: 'body' } }]);
    processDocx.mockResolvedValue({ ...result, docxStructuredInput: { units, unsupportedRegions: [] } });
    const answer = (await detect('a.docx')) as DetectOnlyResult;
    const source = 'ner_direct';
    expect(answer.matches).toEqual([
      { ...finding, masked: '张*', meta: { source, detectionSource: source, region: 'body' } },
    ]);
    expect(answer.docxStructuredInput).toEqual({ units: units.slice(1), unsupportedRegions: [] });
  });

  const correction = {
    id: 'c',
    kind: 'forceSkip' as const,
    pattern: '张三',
    entityType: 'name_cn',
    matchMode: 'exact',
    enabled: true,
  };
  it.each([
    ['without rules', { ruleSetSnapshot: null }, ['张三']],
    ['with a rule set for its route', { ruleSetSnapshot: ruleSet(['pleading']) }, ['星河', '张三']],
    ['with one for another route', { ruleSetSnapshot: ruleSet(['contract']) }, ['张三']],
    ['with a correction of the user', { workspaceCorrections: [correction] }, []],
  ])('honours the user %s', async (_name, request, originals) => {
    processDocx.mockResolvedValue(docxResult([found('name_cn', '张三')]));
    const answer = await detect('a.docx', { overrideDocType: 'reply', ...request });
    expect((answer as DetectOnlyResult).matches.map(({ original }) => original)).toEqual(originals);
  });

  it('whose detection is cancelled is no failure', async () => {
    processDocx.mockImplementation(async (_bytes, _name, { cancelSignal }: DocxOptions) => {
      expect(cancelRequest(state.requests, 'r1')).toMatchObject({ canceled: true });
      return { ...docxResult([]), success: false, error: cancelSignal?.reason.message };
    });
    expect(await detect('a.docx', { requestId: 'r1' })).toEqual({
      success: false,
      canceled: true,
      error: '已取消当前任务',
    });
    expect(sent.at(-1)!.payload).toMatchObject({ type: 'canceled', requestId: 'r1' });
    expect(state.requests.size).toBe(0);
  });

  it('has its pictures read on demand', async () => {
    const inPicture: PIIMatch = {
      ...found('name_cn', '张三'),
      meta: { source: 'ner_direct', region: 'image_ocr' },
    };
    processDocx.mockResolvedValueOnce(docxResult([found('org_name', '星河'), inPicture]));
    const { sourceRef } = await state.registry.register({ fileName: 'a.docx', fileBuffer: Buffer.from('a') });
    const request = { sourceRef };
    expect(await recognizeDocxImages(state, page, request)).toMatchObject({
      success: true,
      // What only a picture gives away is found in the text, too.
      matches: [{ original: '星河' }, { original: '张三' }],
    });
    expect(state.registry.get(sourceRef.id)?.docxPictures?.infos).toHaveLength(1);
    const { contexts } = vi.mocked(DesensitizationEngine.prototype.processDocx).mock;
    const accepts = () => (contexts.at(-1) as DesensitizationEngine).nameSearch.acceptsRulesAlone;
    expect(accepts()).toBe(false);
    // The user knows already that names are looked for by rules alone.
    state.registry.get(sourceRef.id)!.hasOnlyRules = true;
    // A document whose pictures nobody could read must not look like one without names in its pictures.
    processDocx.mockResolvedValueOnce({ ...docxResult([]), success: false, error: '图片文字识别不可用' });
    expect(await recognizeDocxImages(state, page, request)).toEqual({
      success: false,
      error: '图片文字识别不可用',
    });
    expect(accepts()).toBe(true);
  });
});

describe('a PDF', () => {
  const unit = (pageNumber: number, text: string) => ({
    unitId: `p${pageNumber}`,
    order: 0,
    text,
    kind: 'text_block',
    sourceRegion: 'body',
    globalStart: 0,
    globalEnd: text.length,
    pageNumber,
    anchors: [],
  });
  const result = (pageNumber: number, text: string) => ({
    fileName: 'a.pdf',
    fileType: 'pdf',
    success: true,
    matches: [],
    originalText: text,
    canonicalDocument: {
      schemaVersion: 'canonical-document-sidecar-0.1',
      fileType: 'pdf',
      text,
      units: [unit(pageNumber, text)],
      extractionMeta: { builtAt: '', builderVersion: '', adapter: '', sourceContracts: [] },
    },
  });

  it('keeps what earlier runs found of its other pages, and the pages that were recognised', async () => {
    const { sourceRef } = await state.registry.register({ fileName: 'a.pdf', fileBuffer: Buffer.from('x') });
    const run = (pageNumber: number) =>
      detectOnly(state, page, { sourceRef, enabledRules: [], pageNumbers: [pageNumber] }, withPdf);
    processTextPdf.mockResolvedValueOnce(result(1, '第一页'));
    await run(1);
    processTextPdf.mockImplementationOnce(async ({ options }: PdfTask) => {
      const ocrCachePage = { pageNumber: 2, pageWidth: 10, pageHeight: 10, lines: [{ text: '扫描页' }] };
      await options.onPageProcessed?.({ pageNumber: 2, matches: [], ocrMode: 'required', ocrCachePage });
      return result(3, '第三页');
    });
    const answer = (await run(3)) as DetectOnlyResult;
    const known = state.canonicalDocumentsBySource.get(sourceRef.id)!;
    expect(known.units.map(({ text }) => text)).toEqual(['第一页', '扫描页', '第三页']);
    expect(known.reviewSource?.sourceSha256).toMatch(/^[0-9a-f]{64}$/);
    expect(withAllUnits(answer.canonicalDocument!)).toEqual(known);
    expect(ocrPages.get(`source:${sourceRef.id}`)).toHaveLength(1);
    const event = sent.find(({ channel }) => channel === 'desensitization:page-processed')!.payload;
    expect(event).toMatchObject({ fileName: 'a.pdf', ocrCompleted: true, ocrCachePage: { pageNumber: 2 } });
  });

  it('that was cancelled says so', async () => {
    processTextPdf.mockRejectedValue(createAbortError('任务已取消'));
    expect(await detect('a.pdf', {}, withPdf)).toEqual({
      success: false,
      canceled: true,
      error: '已取消当前任务',
    });
  });
});

it('searches a PDF for seals alone, on the pages that are neither done nor left out', async () => {
  const document = await PDFDocument.create();
  const sheet = await document.embedPng(
    await drawSheet([seal({ x: 800, y: 1300, width: 250, height: 250 })]),
  );
  for (let count = 0; count < 3; count++) document.addPage().drawImage(sheet, { width: 595, height: 842 });
  state = serviceStateWith({
    engines: new EngineFactory({ ocr: {}, visual: createVisualServices() } as EngineServices),
  });
  const fileBuffer = Buffer.from(await document.save());
  const { sourceRef } = await state.registry.register({ fileName: 'a.pdf', fileBuffer });
  const request = {
    sealsOnly: true,
    enabledRules: ['visual_seal'],
    completedSealPages: [1],
    excludedSealPages: [3],
  };
  expect(await detectOnly(state, page, { sourceRef, ...request }, DETECTION_RUNS)).toMatchObject({
    matches: [{ type: 'seal', pageNumber: 2 }],
    sealProgress: { status: 'complete', completedPageNumbers: [1, 2] },
  });
});

it.each([
  ['a.xlsx', {}, { error: expect.stringContaining('不支持该文件格式') }],
  ['a.docx', { sealsOnly: true }, { error: '印章补检仅支持 PDF' }],
  ['a.docx', { ruleSetSnapshot: {} as never }, { error: 'RuleSetV1.schemaVersion must be 1' }],
  [
    'a.docx',
    { sourceRef: { id: 'gone', fileName: '' } },
    { error: 'sourceRef 已失效，请重新选择文件', errorCode: 'SOURCE_REF_EXPIRED' },
  ],
])('refuses %s with %j and notes it in the log', async (fileName, request, answer) => {
  expect(await detect(fileName, { fileName, ...request })).toEqual({ success: false, ...answer });
  expect(processDocx).not.toHaveBeenCalled();
  const log = readFileSync(join(userData, 'crash.log'), 'utf8');
  expect(log).toContain(`detect-only 处理异常 (${fileName.slice(1)})`);
  expect(log).not.toContain(fileName);
  if (typeof answer.error === 'string') expect(log).not.toContain(answer.error);
});
