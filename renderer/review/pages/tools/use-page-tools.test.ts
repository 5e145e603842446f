import { expect, onTestFinished, test, vi } from 'vitest';
import { effectScope } from 'vue';
import type { OcrSearchHit } from '#bridge/contract/image-review.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { RegionAmountCandidate } from '#shared/pdf/region-amount-candidate.ts';
import { type BackEnd, startPage } from '#tests/helpers/workbench-page.ts';
import { inPlaceOnPages } from '../findings/listed-entities.ts';
import { pageEntitiesFrom } from '../findings/page-entity.ts';
import type { DrawnBox, MetricsByPage, PageSurfaceHandle } from '../surface-contract.ts';
import { usePageReview } from '../use-page-review.ts';
import { manualEntity } from './manual-entity.ts';
import { looksGarbled } from './text/garbled-selection.ts';

const A4 = { width: 600, height: 800 };
const BYTES = Uint8Array.of(1);
const box = (pageNumber: number, y: number, width = 60) => ({ pageNumber, x: 100, y, width, height: 20 });
const drawn = (pageNumber: number, y: number): DrawnBox => ({
  ...box(pageNumber, y, 100),
  shape: 'rect',
  page: A4,
});
const finding = (text: string, at: ReturnType<typeof box>, type = 'name_cn') =>
  manualEntity({ text, type }, [at], {});
const hit = (at: ReturnType<typeof box>, matchedLine = '', start = 0, end = 0): OcrSearchHit => ({
  ...at,
  matchedLine,
  matchedLineSearchStart: start,
  matchedLineSearchEnd: end,
});
const finds = (results: OcrSearchHit[], checkedPageNumbers = [1, 2]): BackEnd => ({
  'image-review:batch-search': () => ({ success: true, results, checkedPageNumbers }),
});

function open(
  entities: ReturnType<typeof finding>[],
  backEnd: BackEnd = {},
  metrics: MetricsByPage = { 1: A4, 2: A4 },
) {
  const page = startPage(backEnd);
  Object.assign(window, { getSelection: () => null });
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const review = scope.run(() =>
    usePageReview(
      { fileName: 'a.pdf', ocrCacheKey: 'source:a', pdfType: 'scanned', requestId: 'run' },
      () => {},
      {
        zoomBounds: { least: 1, most: 2, step: 1 },
        ocrPages: () => [1, 2],
        amountSource: { buffer: () => BYTES, watermarkHints: () => [] },
      },
    ),
  )!;
  review.pane.surface.value = {
    measurePages: async () => metrics,
    searchTextLayer: async () => ({ places: [], searchedPages: 2, failedPages: 0 }),
    locateTextOnPage: async () => null,
    scrollToBox: async () => {},
    scrollElement: () => null,
    scrollToEntity: async () => false,
    clientRectOf: () => ({ left: 0, bottom: 0 }),
  } as unknown as PageSurfaceHandle;
  review.pane.isRendered.value = true;
  review.pages.setTotalPages(Math.max(...Object.keys(metrics).map(Number)));
  review.findings.entities.value = pageEntitiesFrom(entities);
  const listed = () =>
    review.findings.masked.value
      .map(({ text, pageNumber, meta }) => `${text} ${pageNumber}:${meta.bbox?.y}`)
      .sort();
  async function reads(text: string): Promise<void> {
    (await page.next('image-review:ocr-region')).answer({ success: true, text, ocrBbox: null });
    await new Promise((resolve) => setTimeout(resolve));
  }
  return { ...review, page, listed, reads };
}

test('a drawn box masks all that it encloses, and the text that runs on beyond it', async () => {
  const { tools, pane, findings, reads } = open([]);
  const lines = [box(1, 100), box(1, 140), box(1, 180)];
  pane.surface.value!.locateTextOnPage = async () => ({
    pageNumber: 1,
    boxes: lines,
    union: lines[0],
    source: 'ocr',
  });
  tools.onBoxDrawn({ ...drawn(1, 100), height: 60 });
  await reads('张三，');
  await tools.corrections.submitScope('occurrence');
  expect(findings.masked.value).toMatchObject([
    {
      text: '张三',
      meta: {
        bboxes: [
          { y: 100, width: 100, height: 60 },
          { y: 180, width: 60 },
        ],
      },
    },
  ]);
  expect(tools.outlines.value).toEqual([]);
});

test('a drawn box in which nothing can be read masks its place without a text', async () => {
  const { tools, findings, reads } = open([]);
  tools.onBoxDrawn(drawn(1, 100));
  await reads('');
  await tools.corrections.submitScope('occurrence');
  expect(findings.masked.value).toMatchObject([
    { text: '手动遮盖区域001', type: 'other', meta: { bbox: { width: 100 }, manualRegionOnly: true } },
  ]);
});

test('by key, the findings of a page come in the order of the text, and what was added where it lies', () => {
  const found = (text: string, at: ReturnType<typeof box>) => ({ ...finding(text, at), meta: { bbox: at } });
  const entities = pageEntitiesFrom([
    found('左上', box(1, 100)),
    found('左下', box(1, 300)),
    found('右上', { ...box(1, 100), x: 400 }),
    finding('补录二', { ...box(1, 302), x: 20 }),
    finding('补录一', box(1, 200)),
    found('次页', box(2, 100)),
  ]);
  expect(inPlaceOnPages(entities).map(({ text }) => text)).toEqual([
    '左上',
    '补录一',
    '补录二',
    '左下',
    '右上',
    '次页',
  ]);
});

test('taking back an addition around a name says that the name stays masked', async () => {
  const review = open([finding('张三', box(1, 100))]);
  review.findings.add([finding('原告张三到庭', { ...box(1, 98, 200), x: 60 }, 'other')]);
  expect(review.listed()).toEqual(['原告张三到庭 1:98', '张三 1:100']);
  await review.undo();
  expect(review.pane.notice.value).toBe('已撤销补录：“原告张三到庭”，其中识别到的 1 处仍会脱敏');
});

test('a box drawn for a finding whose place is only guessed is not taken for its duplicate', async () => {
  const { tools, listed, reads } = open([
    manualEntity({ text: '张三', type: 'name_cn' }, [{ ...box(1, 100, 100), height: 30 }], {
      source: 'text_pdf_image_ocr',
      ocrSpanCoverage: { complete: false },
    }),
  ]);
  tools.onBoxDrawn(drawn(1, 100));
  await reads('张三');
  await tools.corrections.submitScope('occurrence');
  expect(listed()).toEqual(['张三 1:100', '张三 1:100']);
});

test('a text added everywhere reaches the running detection, also when the pages read so far need no box', async () => {
  const told = vi.fn();
  const { tools } = open([finding('张三', box(1, 100))], {
    ...finds([hit(box(1, 100))], [1]),
    'desensitization:update-runtime-rules': told,
  });
  await tools.textAdd.confirmBatchAdd({ text: '张三', type: 'name_cn' });
  await expect.poll(() => told).toHaveBeenCalledOnce();
  expect(told.mock.calls[0]).toMatchObject([{ requestId: 'run', pattern: '张三', entityType: 'name_cn' }]);
});

test('a text added everywhere as something else is that wherever it was found', async () => {
  const at = [box(1, 100), box(2, 100)];
  const { tools, findings } = open(
    [...at.map((place) => finding('禾川', place)), finding('禾川公司', box(1, 200, 90))],
    finds([...at, box(1, 200)].map((place) => hit(place))),
  );
  const adding = tools.textAdd.confirmBatchAdd({ text: '禾川', type: 'org_name' });
  await expect.poll(() => useConfirmStore().active?.details?.at(-1)?.value).toBe('2处');
  useConfirmStore().confirm();
  await adding;
  expect(findings.masked.value.map(({ text, type }) => `${text} ${type}`).sort()).toEqual([
    '禾川 org_name',
    '禾川 org_name',
    '禾川公司 name_cn',
  ]);
});

test('a drawn box is added although the search for the rest of its text never answers', async () => {
  const { tools, pane, listed, reads } = open([]);
  pane.surface.value!.locateTextOnPage = () => new Promise(() => {});
  tools.onBoxDrawn(drawn(1, 100));
  await reads('张三');
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  void tools.corrections.submitScope('occurrence');
  await vi.advanceTimersByTimeAsync(2000);
  expect(listed()).toEqual(['张三 1:100']);
});

test('a late reading changes nothing that the user has decided, and Escape loses no piece', async () => {
  const { tools, findings, reads } = open([]);
  tools.onBoxDrawn(drawn(1, 100));
  tools.region.setType('bank_card');
  await reads('13800138000');
  expect(tools.region.form.value).toMatchObject({ correctedText: '13800138000', targetType: 'bank_card' });
  tools.region.close();
  tools.onBoxDrawn(drawn(2, 100));
  tools.region.setType('seal');
  await reads('有限公司');
  expect(tools.region.form.value?.correctedText).toBe('印章');
  tools.continueManualDraw();
  tools.onBoxDrawn({ ...drawn(1, 300), shape: 'circle' });
  tools.continueManualDraw();
  tools.cancelDrawing();
  await tools.corrections.submitScope('occurrence');
  expect(findings.masked.value).toMatchObject([
    {
      type: 'seal',
      pageNumber: 1,
      meta: {
        bboxes: [
          { y: 300, shape: 'circle' },
          { pageNumber: 2, shape: 'rect' },
        ],
      },
    },
  ]);
});

test('a correction in the whole document corrects its like, adds what is uncovered and leaves a conflict alone', async () => {
  const places = [box(1, 100), box(1, 200), box(2, 100), box(2, 200)];
  const { tools, findings, listed } = open(
    [
      finding('张兰', places[0]),
      finding('张兰', places[1]),
      finding('张兰路8号', box(2, 200, 120), 'address'),
    ],
    finds(places.map((place) => hit(place))),
  );
  tools.region.openFor(findings.entities.value[0]);
  tools.region.change({ correctedText: '张三', scope: 'document' });
  await tools.corrections.preview();
  expect(tools.region.form.value?.summary).toMatchObject({
    sameEntityCount: 2,
    uncoveredCount: 1,
    conflictCount: 1,
    affectedCount: 3,
  });
  await tools.corrections.commitOcrTextCorrection();
  expect(listed()).toEqual(['张三 1:100', '张三 1:200', '张三 2:100', '张兰路8号 2:200']);
});

test('the unlisted copies of a finding go with it, when it is corrected and when it is deleted', async () => {
  const { tools, findings, deletion } = open(
    ['张兰（A）', '张兰(Ａ)', '张兰（A）'].map((text) => finding(text, box(1, 100))),
  );
  const listed = () => findings.listed.value.map(({ text, type }) => `${text} ${type}`);
  expect(listed()).toEqual(['张兰（A） name_cn']);
  tools.region.openFor(findings.listed.value[0]);
  tools.region.change({ correctedText: '张三（A）', targetType: 'org_name', scope: 'occurrence' });
  await tools.corrections.commitOcrTextCorrection();
  expect(listed()).toEqual(['张三（A） org_name']);
  deletion.deleteEntities([findings.listed.value[0].id]);
  expect(findings.masked.value).toEqual([]);
});

test('the full-text check sorts the places, tells of pages that were not read, and stays closed', async () => {
  const places = [box(1, 100), box(1, 200), box(1, 300)];
  const { tools } = open(
    [finding('张三', places[0]), finding('张三公司', box(1, 200, 120), 'org_name')],
    finds(
      places.map((place) => hit(place)),
      [1],
    ),
  );
  const { audit } = tools;
  await audit.inspectEntityText({ text: '张三', type: 'name_cn' });
  expect(audit.state.value).toMatchObject({
    sameTypeCount: 1,
    otherTypeMatches: [{ entityText: '张三公司' }],
    uncoveredMatches: [{ boxes: [{ y: 300 }] }],
    warning: '1 页未能检查，结果可能不完整',
  });
  await audit.replace(audit.state.value!.otherTypeMatches[0]);
  const adding = audit.addAll();
  audit.close();
  await adding;
  expect(audit.state.value).toBeNull();
  await audit.inspectEntityText({ text: '张三', type: 'name_cn' });
  expect(audit.state.value?.sameTypeCount).toBe(3);
});

test('an amount is not added inside a longer number, and not twice', async () => {
  const { tools, listed } = open(
    [],
    finds([hit(box(1, 100), '计 100 元', 1, 4), hit(box(1, 200), '计2,100元', 3, 6)]),
  );
  const amount = { text: '100', type: 'contract_amount' };
  await tools.textAdd.confirmBatchAdd(amount);
  await tools.textAdd.confirmBatchAdd(amount);
  expect(listed()).toEqual(['100 1:100']);
});

test('a missed text is walked through: first where it was deleted, then where it was never found', async () => {
  const { tools, handle, findings, listed } = open(
    [finding('张三', box(2, 100))],
    finds([hit(box(1, 100)), hit(box(2, 100))]),
  );
  findings.remove([findings.entities.value[0].id]);
  expect(await handle.showProjectMissedCandidate({ text: '张三', type: 'name_cn' })).toBe(true);
  await tools.selectionAdd.addSelectionHere();
  expect(tools.outlines.value).toMatchObject([{ pageNumber: 1, look: 'missed' }]);
  await tools.selectionAdd.ignoreMissedCandidate();
  expect([tools.selectionAdd.popup.value, listed(), findings.entities.value.length]).toEqual([
    null,
    ['张三 2:100'],
    1,
  ]);
});

test('a search hit is added at its place, and what was not found can be typed on', async () => {
  const { tools, listed } = open([]);
  tools.addSearchHit(' 20万 ', { pageNumber: 2, boxes: [box(2, 300)], source: 'ocr', inEntity: false });
  await expect.poll(() => tools.selectionAdd.popup.value?.text).toBe('20万');
  await tools.selectionAdd.addSelectionHere();
  expect(listed()).toEqual(['20万 2:300']);
  tools.addSearchHit('李四', null);
  expect(tools.textAdd.dialog.manualTextAddRows.value).toMatchObject([{ text: '李四' }]);
});

test('a finding without a place leads to where its text stands, and one press masks it there', async () => {
  const { tools, handle, findings, listed } = open(
    [{ ...finding('张三', box(1, 100)), meta: { anchorStatus: 'missing' } }],
    finds([hit(box(1, 300))]),
  );
  expect(handle.focusFirstUnlocatedEntity()).toBe(true);
  await expect.poll(() => tools.selectionAdd.popup.value?.text).toBe('张三');
  await tools.selectionAdd.addSelectionHere();
  expect(listed()).toContain('张三 1:300');
  expect(findings.unlocated.value).toEqual([]);
});

test('a box goes to the same place of every page that fits and is not masked there, and back', async () => {
  const metrics = {
    1: A4,
    2: { width: 1200, height: 1600 },
    3: { width: 800, height: 600 },
    4: A4,
    5: A4,
    7: A4,
  };
  const { tools, pages, listed } = open(
    [finding('甲', box(4, 100, 90), 'other'), finding('乙', box(7, 100, 89), 'address')],
    {},
    metrics,
  );
  pages.setDeletedPages([5]);
  const before = listed();
  tools.onBoxDrawn(drawn(1, 100));
  tools.region.setType('other');
  tools.region.setManualDirectRegion(true);
  await tools.samePosition.runSamePositionBatch();
  expect(tools.samePosition.result.value).toMatchObject({
    addedCount: 3,
    incompatiblePages: [3],
    coveredPages: [4],
    deletedPages: [5],
    failedPages: [6],
  });
  expect(listed().filter((line) => !before.includes(line))).toEqual(
    ['1:100', '2:200', '7:100'].map((at) => `手动遮盖区域001 ${at}`),
  );
  tools.samePosition.undo();
  expect(listed()).toEqual(before);
});

const amount = (text: string, y: number, precise = true, width = 60): RegionAmountCandidate => ({
  key: text,
  text,
  bbox: { x: 100, y, width, height: 20 },
  confidence: 1,
  source: 'crop',
  precise,
});

test('a framed column gets its new amounts, framed again those that were deleted', async () => {
  const drawnIn = manualEntity({ text: '700.00', type: 'contract_amount' }, [box(1, 350, 46)], {
    userAdjusted: true,
  });
  const { tools, pane, findings, page, listed } = open([
    finding('80,000.00元', box(1, 100), 'contract_amount'),
    finding('500.00元', box(1, 200), 'contract_amount'),
    finding('1,000,00', box(1, 300, 52), 'contract_amount'),
    drawnIn,
  ]);
  findings.remove([findings.entities.value[0].id]);
  async function frames(): Promise<void> {
    tools.startRegionAmounts();
    tools.onBoxDrawn(drawn(1, 100));
    void tools.amounts.recognize();
    const candidates = [
      amount('80,000.00', 100, true, 49),
      amount('80,000.00元', 100),
      amount('500.00', 200, true, 49),
      amount('1,000,000', 300),
      amount('700.00', 350),
      amount('万元', 400, false),
    ];
    const result = { pageNumber: 1, pageWidth: 600, pageHeight: 800, candidates, usedCropOcr: true };
    (await page.next('pdf-review:region-amounts')).answer({ success: true, result });
    await expect.poll(() => tools.amounts.phase.value).toBe('done');
  }
  await frames();
  expect(pane.notice.value).toBe('已添加 2 处敏感信息；已删除的 1 处金额仍可读，再次框选即可补录');
  const masked = ['1,000,000 1:300', '500.00元 1:200', '700.00 1:350'];
  expect(listed()).toEqual(masked);
  await frames();
  expect(pane.notice.value).toBe('已添加 1 处敏感信息');
  expect(listed()).toEqual([...masked, '80,000.00元 1:100']);
});

test('amounts of a region: deleted ones come back alone, each gets its whole box, a retry shares the undo', async () => {
  const { tools, findings, page, listed } = open([
    finding('100元', box(1, 100), 'contract_amount'),
    finding('章', box(1, 200, 20), 'seal'),
  ]);
  findings.remove([findings.entities.value[0].id]);
  async function answers(...candidates: RegionAmountCandidate[]): Promise<void> {
    const result = { pageNumber: 1, pageWidth: 600, pageHeight: 800, candidates, usedCropOcr: true };
    (await page.next('pdf-review:region-amounts')).answer({ success: true, result });
    await expect.poll(() => tools.amounts.phase.value).toBe('done');
  }
  tools.startRegionAmounts();
  tools.onBoxDrawn(drawn(1, 100));
  void tools.amounts.recognize();
  (await page.next('pdf-review:region-amounts')).answer({ success: false, code: 'SOURCE_UNAVAILABLE' });
  const [deleted, other] = [amount('100元', 100), amount('200元', 200)];
  await answers(deleted, other, amount('300元', 300, false));
  expect(page.calls('pdf-review:region-amounts').map(({ pdfBuffer }) => !!pdfBuffer)).toEqual([false, true]);
  expect(tools.amounts.failure.value).toEqual({ code: 'TEXT_UNLOCATED', retried: false });
  expect(findings.entities.value.at(-1)?.meta.bboxes).toMatchObject([{ x: 100, width: 60 }]);
  void tools.amounts.recognize();
  await answers(deleted, other);
  expect(listed()).toEqual(['200元 1:200', '章 1:200']);
  tools.amounts.undo();
  expect(listed()).toEqual(['章 1:200']);

  tools.startRegionAmounts();
  tools.onBoxDrawn(drawn(1, 100));
  void tools.amounts.recognize();
  await answers(deleted);
  expect(listed()).toEqual(['100元 1:100', '章 1:200']);
});

test.each([
  ['fIl1jJa', true],
  ['张�', true],
  ['1,111.11', false],
  ['Il1', false],
  ['第111号', false],
])('the selection %s is garbled: %s', (text, isGarbled) => expect(looksGarbled(text)).toBe(isGarbled));
