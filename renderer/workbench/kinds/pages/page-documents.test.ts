import { expect, test, vi } from 'vitest';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import type { VisualCheckMatrix } from '#bridge/contract/visual-check.ts';
import { openingSelection } from '#renderer/review/components/export-options.ts';
import {
  recognitionAction,
  recognitionStatusLine,
} from '#renderer/review/components/recognition/recognition-status.ts';
import type { PdfImageOcrState } from '#renderer/review/components/sidebar/image-ocr-rows.ts';
import type { ReviewEntity, ReviewEntityMeta } from '#renderer/review/model/review-entity.ts';
import { useFurtherRecognition } from '#renderer/workbench/detection/further-recognition.ts';
import { usePageRechecks } from '#renderer/workbench/detection/page-rechecks.ts';
import { useDetectionQueue } from '#renderer/workbench/detection/queue.ts';
import { useSupplements } from '#renderer/workbench/detection/supplements.ts';
import { type BatchItem, createBatchItem, pageDraftOf } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { hasSourceWatermarks } from '#renderer/workbench/documents/page-reading.ts';
import { uncheckedMarksOf } from '#renderer/workbench/documents/unchecked-parts.ts';
import { useExport } from '#renderer/workbench/export/export.ts';
import { useUnlocatedGate } from '#renderer/workbench/export/settings/unlocated-gate.ts';
import { writeDocuments } from '#renderer/workbench/export/write/write-documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { batchItemStatusText, uncheckedNoteOf } from '#renderer/workbench/kinds/item-facts.ts';
import { PDF } from '#renderer/workbench/kinds/pdf.ts';
import {
  buildRecognitionProgressRecord,
  storedDetectStatus,
} from '#renderer/workbench/review-file/stored-progress.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { validateDocumentV2 } from '#shared/workspace/validate-document-v2.ts';
import { validateReviewDocumentDraftV1 } from '#shared/workspace/validate-draft.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import {
  restoreImageDocument,
  restorePdfDocument,
  storeImageDocument,
  storePdfDocument,
} from '../stored/pages.ts';
import { mergePageFindings } from './merge-findings.ts';
import { pageRecognitionState } from './page-kind.ts';

vi.mock('#renderer/workbench/review-file/saving.ts', () => ({
  useSaving: () => ({ flushRecoveryPoint: async () => {} }),
}));

const DETECT = 'desensitization:detect-only';
/** Read at two pixels to the point. */
const SCANNED = { ocrImageWidth: 1200, ocrImageHeight: 1600, ocrCropWidthPts: 600, ocrCropHeightPts: 800 };

function found(original: string, pageNumber: number, y = 100, meta: ReviewEntityMeta = {}): PIIMatch {
  const bbox = { x: 100, y, width: 120, height: 40 };
  const position = { start: y, end: y + original.length };
  return {
    type: 'name_cn',
    original,
    masked: '*',
    confidence: 0.9,
    position,
    pageNumber,
    meta: { ...SCANNED, bbox, ...meta },
  };
}

function result(matches: PIIMatch[], more?: Partial<DetectOnlyResult>): DetectOnlyResult {
  return {
    success: true,
    fileName: '',
    originalText: '文',
    matches,
    ocrImageInfos: [],
    markdownBlockers: [],
    ...more,
  };
}

const entitiesOf = (...matches: PIIMatch[]) => mergePageFindings([], matches, true);
const liveTexts = (entities: readonly ReviewEntity[] = []) =>
  entities.flatMap(({ deleted, text }) => (deleted ? [] : text));
const textsOf = (item: BatchItem) => liveTexts(pageDraftOf(item)?.entities);

function listedScan(): BatchItem {
  const documents = useDocuments();
  documents.reviewing = true;
  const file = { name: '扫描.pdf', size: 1, type: '.pdf', sourceRef: { id: 's', fileName: '扫描.pdf' } };
  return documents.add([createBatchItem(file, 'pdf')])[0];
}

function listedPicture(): BatchItem {
  const file = { name: '照片.jpg', size: 1, type: '.jpg', sourceRef: { id: 'p', fileName: '照片.jpg' } };
  return useDocuments().add([createBatchItem(file, 'image')])[0];
}

async function detectedScan(
  page: ReturnType<typeof startPage>,
  matches: PIIMatch[],
  more?: Partial<DetectOnlyResult>,
) {
  const item = listedScan();
  const done = useDetectionQueue().enqueue([item]);
  (await page.next(DETECT)).answer(result(matches, more));
  await done;
  return item;
}

function storedPdf(item: BatchItem) {
  const stored = storePdfDocument(item, pageDraftOf(item)!, buildRecognitionProgressRecord(item, 'now'));
  validateDocumentV2(stored, new Set());
  validateReviewDocumentDraftV1(stored.review);
  return JSON.parse(JSON.stringify(stored)) as typeof stored;
}

test.each<[string, Partial<ReviewEntity['meta']>, PIIMatch, string[]]>([
  ['the same again', {}, found('张三', 1, 102), []],
  [
    'the same, after its box was brought into points',
    { bbox: { x: 50, y: 50, width: 60, height: 20 }, bboxCoordinateSpace: 'pdf-page-top' },
    found('张三', 1, 102),
    [],
  ],
  [
    'the same, after its box was dragged away',
    { bbox: { x: 9, y: 900, width: 9, height: 9 }, userAdjusted: true },
    found('张三', 1),
    [],
  ],
  ['the next line, whose box touches it', {}, found('张三', 1, 135), ['张三']],
  ['the same place on another page', {}, found('张三', 2), ['张三']],
  [
    'a longer text around it',
    {},
    found('张三与李四', 1, 100, { bbox: { x: 100, y: 100, width: 300, height: 40 } }),
    ['张三与李四'],
  ],
  [
    'the whole name, of which it was the most part',
    {},
    found('张三丰', 1, 100, { bbox: { x: 100, y: 100, width: 130, height: 40 } }),
    ['张三丰'],
  ],
  [
    'another name that lies partly under it',
    {},
    found('李四', 1, 100, { bbox: { x: 140, y: 100, width: 120, height: 40 } }),
    ['李四'],
  ],
  ['another reading of the same characters', {}, found('张叁', 1, 102), []],
])('a deleted finding and %s', (_name, meta, newcomer, live) => {
  const [entity] = entitiesOf(found('张三', 1));
  const deleted = { ...entity, deleted: true, meta: { ...entity.meta, ...meta } };
  expect(liveTexts(mergePageFindings([deleted], [newcomer], true))).toEqual(live);
});

test.each([
  ['an addition', { manual: true }, {}, ['张三、李四', '张三', '李四']],
  ['an addition that was deleted', { manual: true }, { deleted: true }, ['张三', '李四']],
  ['a box that was drawn wider', { userAdjusted: true }, {}, ['张三、李四', '张三', '李四']],
])('what is found under %s is kept', (_name, meta, more, live) => {
  const wide = { bbox: { x: 100, y: 100, width: 260, height: 40 } };
  const [entity] = entitiesOf(found('张三、李四', 1, 100, { ...wide, ...meta }));
  const second = found('李四', 1, 100, { bbox: { x: 240, y: 100, width: 120, height: 40 } });
  expect(liveTexts(mergePageFindings([{ ...entity, ...more }], [found('张三', 1), second], true))).toEqual(
    live,
  );
});

test('a scan opens with its first page; when OCR dies, what was read stays and the rest is read later', async () => {
  const ok = { status: 'ok', hits: 0 } as const;
  const checked = (...pages: number[]) => ({
    pages: Object.fromEntries(pages.map((number) => [number, ok])),
    summary: { okPages: pages.length, failedPages: 0, skippedPages: 0 },
  });
  const types = { signature: checked(2, 3), face: checked(1, 2, 3), qr: checked(1, 2, 3) };
  const page = startPage({
    'visual-check:matrix:get': ({ docId }) => ({
      success: true,
      found: true,
      active: false,
      matrix: { docId, types },
    }),
  });
  const item = listedScan();
  let done = useDetectionQueue().enqueue([item]);
  const first = await page.next(DETECT);
  page.send('desensitization:page-processed', {
    requestId: first.request.requestId,
    fileName: '扫描.pdf',
    pageNumber: 1,
    matches: [found('张三', 1)],
    ocrMode: 'required',
    ocrTargetPageNumbers: [1, 2, 3],
    ocrDocumentTotalPages: 3,
    ocrCachePage: { pageNumber: 1, ocrText: '张三', lines: [] },
    watermarks: {
      version: 1,
      format: 'pdf',
      pages: [{ pageNumber: 1, operators: [4], texts: [], textItemKeys: [] }],
    },
  });
  page.send('desensitization:page-processed', {
    requestId: first.request.requestId,
    fileName: '扫描.pdf',
    pageNumber: 1,
    matches: [],
    phase: 'ocr_plan',
    watermarks: { version: 1, format: 'pdf', pages: [] },
  });
  // The preview leaves it out, so the export has to.
  expect(hasSourceWatermarks(item.pages)).toBe(true);
  expect([item.detectStatus, textsOf(item)]).toEqual(['streaming', ['张三']]);
  expect(storedDetectStatus(storedPdf(item))).toBe('queued');

  first.answer({ success: false, error: 'OCR识别失败' });
  await done;
  expect([item.detectStatus, textsOf(item)]).toEqual(['ready', ['张三']]);
  expect(page.toasts()).toEqual([expect.stringContaining('第 2、3 页')]);

  const stored = storedPdf(item);
  expect(storedDetectStatus(stored)).toBe('ready');
  Object.assign(item, restorePdfDocument(stored, item));
  expect(await uncheckedMarksOf(item)).toContain('手写签名');
  done = useDetectionQueue().enqueue([item]);
  const second = await page.next(DETECT);
  // The last page may introduce a name that the first one mentions.
  expect([second.request.pageNumbers, second.request.recognizedPages]).toEqual([undefined, [1]]);
  const message = '正在检查签名：第 2 / 3 页';
  page.send('desensitization:progress', {
    ...{ requestId: second.request.requestId, fileName: '扫描.pdf', type: 'page', stage: 'finalize' },
    ...{ message, currentPage: 2, totalPages: 3 },
  });
  expect(pageRecognitionState(item, 'page')).toMatchObject({ segment: 3, statusTextOverride: message });
  second.answer(
    result([found('张三', 1), found('李四', 1, 300), found('李四', 3)], {
      canonicalDocument: { units: [], reviewSource: { sourceSha256: 'ab'.repeat(32) } } as never,
      pdfOcrOutcome: { targetPageNumbers: [1, 2, 3], completedPageNumbers: [1, 2, 3], failures: [] },
      sealProgress: { status: 'deferred', completedPageNumbers: [2, 3] },
    }),
  );
  await done;
  expect(textsOf(item)).toEqual(['张三', '李四', '李四']);
  expect(item.pages.cachePages).toHaveLength(1);
  // The record of the search for signatures lacks the first page.
  expect(await uncheckedMarksOf(item)).toBe('手写签名、印章');

  const seals = usePageRechecks().runSealSupplement(item);
  const third = await page.next(DETECT);
  expect(third.request).toMatchObject({ sealsOnly: true, completedSealPages: [2, 3] });
  const sealProgress = { status: 'complete' as const, completedPageNumbers: [1, 2, 3] };
  third.answer({ success: true, matches: [{ ...found('印章', 1, 900), type: 'seal' }], sealProgress });
  await seals;
  expect(textsOf(item)).toEqual(['张三', '李四', '李四', '印章']);
  expect(uncheckedNoteOf(item)).not.toContain('印章');
});

test('pages that are still to be read wait their turn, and leave the others in review when that is stopped', async () => {
  const page = startPage();
  const failures = [2, 3].map((pageNumber) => ({ pageNumber, reason: 'timeout' as const }));
  const item = await detectedScan(page, [found('张三', 1)], {
    pdfOcrOutcome: { targetPageNumbers: [1, 2, 3], completedPageNumbers: [1], failures },
  });
  const queue = useDetectionQueue();
  void queue.enqueue([listedPicture()]);
  const other = await page.next(DETECT);
  const { viewProps, viewListeners } = useSupplements();
  viewListeners(item)['recognition-retry']({ scope: 'failed-pages' });
  expect(batchItemStatusText(item)).toBe('等待重试未完成页');
  other.answer(result([]));
  await page.next(DETECT);
  expect(recognitionStatusLine(viewProps(item).recognition!)).toBe('正在重试第 2、3 页…');
  void queue.stop(item);
  expect([item.detectStatus, textsOf(item)]).toEqual(['ready', ['张三']]);

  const failedPagesWithout = (...deletedPageNumbers: number[]) => {
    item.reviewDraft = { ...pageDraftOf(item)!, deletedPageNumbers };
    const { pdfOcrProgress } = PDF.viewProps(item) as { pdfOcrProgress: PdfImageOcrState };
    return [pageRecognitionState(item, 'page').failure?.failedPages, pdfOcrProgress.remainingCount];
  };
  expect([failedPagesWithout(2), failedPagesWithout(2, 3)]).toEqual([
    [[3], 1],
    [undefined, 0],
  ]);
});

test('a page is known as a scan without a finding on it, and keeps its lines, also after reopening', async () => {
  const page = startPage();
  const item = listedScan();
  const done = useDetectionQueue().enqueue([item]);
  const { request, answer } = await page.next(DETECT);
  for (const pageNumber of [1, 2]) {
    page.send('desensitization:page-processed', {
      requestId: request.requestId,
      fileName: '扫描.pdf',
      pageNumber,
      totalPages: 2,
      matches: [],
      ocrCachePage: { pageNumber, lines: [{ text: '乙方' }] },
      hasOnlyOwnText: pageNumber === 1,
    });
  }
  const packedUnits = [{ pageNumber: 1, isInFile: true, content: '' }];
  answer(result([], { canonicalDocument: { units: [], packedUnits } as never }));
  await done;
  const { recognizedPages, cachePages } = restorePdfDocument(storedPdf(item), item).pages!;
  expect(recognizedPages).toEqual([2]);
  // A search counts the pages that it was given as checked.
  expect(cachePages.map(({ lines }) => lines.length)).toEqual([0, 1]);
});

test('recognised pages in traditional characters ask for a look at their names', () => {
  startPage();
  const line = '這份合約書由電話確認，說明各點';
  const pageOf = (pageNumber: number, ocrText: string) => ({ pageNumber, ocrText, lines: [] }) as never;
  const scan = listedScan();
  scan.pages = {
    ...scan.pages,
    recognizedPages: [1, 2],
    cachePages: [pageOf(1, '这份合同'), pageOf(2, line), pageOf(3, line)],
  };
  expect(uncheckedNoteOf(scan)).toContain('第 2 页为繁体字');
  const picture = listedPicture();
  expect(uncheckedNoteOf(picture)).toBe('');
  picture.documentText = line;
  expect(uncheckedNoteOf(picture)).toContain('图片为繁体字');
});

test.each(['pdf', 'image'] as const)(
  'a %s that is too blurred to be read is left to the user, also after reopening, and is not read again',
  async (kind) => {
    const page = startPage();
    const item = kind === 'pdf' ? listedScan() : listedPicture();
    const done = useDetectionQueue().enqueue([item]);
    const { request, answer } = await page.next(DETECT);
    if (kind === 'pdf')
      page.send('desensitization:page-processed', {
        requestId: request.requestId,
        fileName: item.file.name,
        pageNumber: 1,
        totalPages: 1,
        matches: [],
        ocrCachePage: { pageNumber: 1, lines: [] },
      });
    const failures = [{ pageNumber: 1, reason: 'recognition' as const }];
    answer(
      result([], {
        canonicalDocument: { units: [] } as never,
        pdfOcrOutcome: { targetPageNumbers: [1], completedPageNumbers: [], failures },
      }),
    );
    await done;
    const note = `${kind === 'pdf' ? '第 1 页' : '图片'}不够清晰，文字未能可靠识别，请人工检查`;
    const state = pageRecognitionState(item, 'page');
    expect([state.statusTextOverride, recognitionAction(state)?.kind]).toEqual([note, 'enter-review']);

    const progress = buildRecognitionProgressRecord(item, 'now');
    const stored = kind === 'pdf' ? storedPdf(item) : storeImageDocument(item, pageDraftOf(item)!, progress);
    validateDocumentV2(stored, new Set());
    const restored = (kind === 'pdf' ? restorePdfDocument : restoreImageDocument)(stored, item);
    expect([storedDetectStatus(stored), uncheckedNoteOf({ ...item, ...restored })]).toEqual(['ready', note]);
  },
);

test.each(['pdf', 'image'] as const)(
  'a %s whose recognition fails stays on screen to be masked by hand, and says so after reopening',
  async (kind) => {
    const page = startPage();
    const item = kind === 'pdf' ? listedScan() : listedPicture();
    const fail = async () => {
      const done = useDetectionQueue().enqueue([item]);
      const { request, answer } = await page.next(DETECT);
      const about = { requestId: request.requestId, fileName: item.file.name };
      if (kind === 'image') page.send('desensitization:progress', { ...about, type: 'page' });
      else
        page.send('desensitization:page-processed', {
          ...{ ...about, pageNumber: 1, matches: [], phase: 'ocr_plan', ocrMode: 'required' },
          ...{ ocrTargetPageNumbers: [1, 2], ocrDocumentTotalPages: 2 },
        });
      expect(item.detectStatus).toBe('streaming');
      answer({ success: false, error: 'OCR识别失败: killed', errorCode: 'OCR_FAILED' });
      await done;
      expect(item.detectStatus).toBe('ready');
      return recognitionAction(pageRecognitionState(item, 'page'))?.kind;
    };
    expect([await fail(), await fail()]).toEqual(['retry', 'enter-review']);
    expect(page.toasts()).toContain('OCR识别失败: killed。可尝试重新识别。');

    const progress = buildRecognitionProgressRecord(item, 'now');
    const stored = kind === 'pdf' ? storedPdf(item) : storeImageDocument(item, pageDraftOf(item)!, progress);
    validateDocumentV2(stored, new Set());
    const restored = (kind === 'pdf' ? restorePdfDocument : restoreImageDocument)(stored, item);
    const note = kind === 'pdf' ? '仍有 2 页目标 OCR 未完成' : '图片文字未能识别';
    expect(storedDetectStatus(stored)).toBe('ready');
    expect(uncheckedNoteOf({ ...item, ...restored })).toContain(note);
    expect(await uncheckedMarksOf({ ...item, ...restored })).toContain('印章');
  },
);

test('a failed search for signatures is still told after reopening, until it was repeated', async () => {
  let hasFailed = true;
  const matrixOf = (docId: string): VisualCheckMatrix => ({
    docId,
    types: {
      signature: {
        pages: {
          1: hasFailed ? { status: 'failed', reasonCode: 'timeout', hits: 0 } : { status: 'ok', hits: 0 },
        },
        summary: { okPages: hasFailed ? 0 : 1, failedPages: hasFailed ? 1 : 0, skippedPages: 0 },
      },
    },
  });
  const page = startPage({
    'visual-check:matrix:get': ({ docId }) => ({
      success: true,
      found: true,
      active: false,
      matrix: matrixOf(docId),
    }),
  });
  const canonicalDocument = { reviewSource: { sourceSha256: 'a'.repeat(64) } } as CanonicalDocumentSidecar;
  const sealProgress = { status: 'complete' as const, completedPageNumbers: [1] };
  const item = await detectedScan(page, [found('张三', 1)], { canonicalDocument, sealProgress });
  const reopened = () => restorePdfDocument(storedPdf(item), item).pages?.uncheckedVisualTypes;
  expect(reopened()).toEqual(['signature']);
  hasFailed = false;
  // The same file was read for another review.
  expect(await uncheckedMarksOf(item)).toBe('手写签名');
  await usePageRechecks().followVisualCheck(item, Promise.resolve([]));
  expect(reopened()).toEqual([]);
  item.pages = { ...item.pages, uncheckedVisualTypes: ['signature'] };
  const turned = usePageRechecks().redetectRotatedPages(item, { pageNumbers: [1], pageRotations: { 1: 90 } });
  (await page.next(DETECT)).answer(result([]));
  await turned;
  expect(reopened()).toEqual([]);
});

test('a repeated visual check holds the export back, and its findings reach a document that left the screen', async () => {
  const item = await detectedScan(startPage(), [found('张三', 1)]);
  let end = (_findings: PIIMatch[]) => {};
  const followed = usePageRechecks().followVisualCheck(item, new Promise((resolve) => (end = resolve)));
  expect(useFurtherRecognition().busy).toBe(true);
  end([{ ...found('印章', 1, 900), type: 'seal' }]);
  await followed;
  expect([textsOf(item), useFurtherRecognition().busy]).toEqual([['张三', '印章'], false]);
});

test('a turned page is detected again while another document is on screen, and keeps the boxes of the user', async () => {
  const page = startPage();
  const item = await detectedScan(page, [
    found('张三', 1),
    found('误认', 2),
    found('手画', 2, 500, { manual: true }),
  ]);
  const turn = { pageNumbers: [2], pageRotations: { 2: 90 } };

  let done = usePageRechecks().redetectRotatedPages(item, turn);
  const failures = [{ pageNumber: 2, reason: 'timeout' as const }];
  (await page.next(DETECT)).answer(
    result([], { pdfOcrOutcome: { targetPageNumbers: [2], completedPageNumbers: [], failures } }),
  );
  await done;
  expect([textsOf(item), pageDraftOf(item)?.pageRotations]).toEqual([['张三', '误认', '手画'], {}]);

  done = usePageRechecks().redetectRotatedPages(item, turn);
  useDocuments().activeBatchDocId = null;
  // In points, and after the ten characters of the first page.
  const rects = [{ x: 20, y: 150, width: 100, height: 20 }];
  const unit = { text: '与李四', globalStart: 10, pageNumber: 2, anchors: [{ rects }] };
  const canonicalDocument = {
    text: '全文',
    units: [unit],
    pages: [{ pageNumber: 2, width: 600, height: 800 }],
  } as CanonicalDocumentSidecar;
  (await page.next(DETECT)).answer(result([found('李四', 2, 300)], { canonicalDocument }));
  await done;
  expect([textsOf(item), pageDraftOf(item)?.pageRotations]).toEqual([['张三', '手画', '李四'], { 2: 90 }]);
  expect(item.reviewDraft?.entities.at(-1)).toMatchObject({ startOffset: 11, endOffset: 13 });
});

test('findings that cannot be painted stop the export until the user has decided, and are then not sent', async () => {
  const page = startPage({
    'desensitization:select-save-path': () => ({ canceled: false, filePath: '/出/扫描.pdf' }),
  });
  const guess = { anchorStatus: 'approximate', anchorReason: '回退默认框' };
  const item = await detectedScan(page, [
    found('张三', 1),
    found('李四', 1, 300, { bbox: undefined, anchorStatus: 'missing' }),
    found('王五', 2, 300, guess),
    found('赵六', 3, 300, guess),
  ]);
  useActiveReview().editReview(item, (draft) => ({ ...draft, deletedPageNumbers: [3] }));
  const [exporting, gate] = [useExport(), useUnlocatedGate()];
  for (const outcome of ['cancel', 'manual', 'export'] as const) {
    expect(page.calls('desensitization:select-save-path')).toEqual([]);
    exporting.optionsItem = item;
    const asked = exporting.confirmExportOptions(
      openingSelection({ mode: 'pdf', shownMode: 'default_star' }),
    );
    await expect.poll(() => gate.currentUnlocatedGatePrompt?.total).toBe(2);
    gate.resolveUnlocatedExportGate(outcome);
    if (outcome !== 'export') await asked;
  }
  const { request } = await page.next('desensitization:apply');
  expect(request).toMatchObject({
    deletedPageNumbers: [3],
    matches: [{ original: '张三', pageNumber: 1, meta: SCANNED }],
  });
});

test('a search for marks that failed or was put off is named in the result of the export', async () => {
  const failed = (pageNumber: number) => ({
    pages: { [pageNumber]: { status: 'failed', reasonCode: 'error', hits: 0 } as const },
    summary: { okPages: 0, failedPages: 1, skippedPages: 0 },
  });
  const page = startPage({
    'visual-check:matrix:get': ({ docId }) => ({
      success: true,
      found: true,
      active: false,
      matrix: { docId, types: { signature: failed(1), face: failed(2) } },
    }),
  });
  const item = await detectedScan(page, [found('张三', 1)], {
    canonicalDocument: { units: [], reviewSource: { sourceSha256: 'ab'.repeat(32) } } as never,
    sealProgress: { status: 'deferred', completedPageNumbers: [] },
  });
  useActiveReview().editReview(item, (draft) => ({ ...draft, deletedPageNumbers: [2] }));
  const plan = { matches: [], unlocated: [], request: {}, review: item, paintsMasks: true };
  const writing = writeDocuments([{ item, plan } as never], { placeOf: async () => ({}) } as never, 'single');
  (await page.next('desensitization:apply')).answer({
    success: true,
    outputPath: '/出.pdf',
    result: {
      textLayerNotDeleted: false,
      _formatPreserved: true,
      _formatPreserveError: null,
      _formatPreserveErrorType: null,
    },
  });
  expect((await writing).items[0].notices).toMatchObject([{ title: '手写签名、印章自动检查未完成' }]);
});

test('a picture comes back from a review file with its round, wrapped, deleted and unplaced findings', async () => {
  const item = await detectedScan(startPage(), [
    found('圆', 1, 100, { shape: 'circle', manual: true }),
    found('换行', 1, 200, { bboxes: [200, 260].map((y) => ({ x: 1, y, width: 50, height: 40 })) }),
    found('误认', 1, 400, { reviewState: { status: 'rejected' } }),
    found('无位', 1, 500, { bbox: undefined, anchorStatus: 'missing' }),
  ]);
  item.canonicalDocument = {
    pages: [{ pageNumber: 1, width: 1200, height: 900 }],
  } as CanonicalDocumentSidecar;
  const stored = storeImageDocument(item, pageDraftOf(item)!, buildRecognitionProgressRecord(item, 'now'));
  validateDocumentV2(stored, new Set());
  validateReviewDocumentDraftV1(stored.review);
  expect(stored.detection.ocrImageInfos).toMatchObject([{ width: 1200, height: 900 }]);
  expect(restoreImageDocument(JSON.parse(JSON.stringify(stored)), item).reviewDraft?.entities).toMatchObject([
    { text: '圆', meta: { manual: true, bboxes: [{ y: 100, shape: 'circle' }] } },
    { text: '换行', meta: { bboxes: [{ y: 200 }, { y: 260 }] } },
    { text: '误认', deleted: true },
    { text: '无位', deleted: false, meta: { anchorStatus: 'missing' } },
  ]);
});
