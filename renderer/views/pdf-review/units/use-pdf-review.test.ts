import { createPinia, setActivePinia } from 'pinia';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { effectScope, nextTick, shallowReactive } from 'vue';
import { approvedConflictOf } from '#renderer/review/model/entities/conflicts/page-conflicts.ts';
import type { IncomingEntity, ReviewEntityMeta } from '#renderer/review/model/review-entity.ts';
import { uncertainOcrPages } from '#renderer/review/pages/findings/doubtful-pages.ts';
import type { PdfReviewProps } from '#renderer/review/pages/page-review-contract.ts';
import { manualEntity } from '#renderer/review/pages/tools/manual-entity.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { idsOf } from '#tests/helpers/review-entities.ts';
import { processingBannerOf } from './run-display.ts';
import { usePdfReview } from './use-pdf-review.ts';

const boxAt = (pageNumber: number, x = 0, y = 0) => ({ pageNumber, x, y, width: 40, height: 10 });

function found(
  id: string,
  original: string,
  pageNumber: number,
  meta: ReviewEntityMeta = {},
): IncomingEntity {
  return { id, type: 'name_cn', original, pageNumber, meta: { bbox: boxAt(pageNumber), ...meta } };
}

const THREE_PAGES = [found('a', '张三', 1), found('b', '李四', 2), found('c', '张三', 3)];

function open(detectedEntities = THREE_PAGES, given: Partial<PdfReviewProps> = {}) {
  setActivePinia(createPinia());
  const props = shallowReactive<PdfReviewProps>({
    fileName: '判决.pdf',
    pdfType: 'text',
    detectedEntities,
    ...given,
  });
  const emit = vi.fn();
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const pdf = scope.run(() => usePdfReview(props, emit))!;
  pdf.surfaceListeners.loaded(3);
  pdf.surfaceListeners.rendered();
  const { findings, pages } = pdf.review;

  async function confirms(): Promise<void> {
    useConfirmStore().confirm();
    await new Promise((resolve) => setTimeout(resolve));
  }

  return {
    ...pdf.review,
    ...pdf,
    props,
    confirms,
    masked: () => idsOf(findings.masked.value),
    listed: () => idsOf(findings.listed.value),
    emitted: (event: string) =>
      emit.mock.calls.filter(([name]) => name === event).map(([, payload]) => payload),
    turns(page: number) {
      pages.currentPage.value = page;
      pdf.rotation.rotateCurrentPage();
    },
  };
}

describe('the list', () => {
  it("shows a place once, the user's box first, and deletes and restores its copies with it", async () => {
    const pdf = open([
      found('detected', '张三', 1),
      found('drawn', '张三', 1, { operationSource: 'user', bbox: boxAt(1, 20) }),
      found('below', '张三', 1, { bbox: boxAt(1, 0, 50) }),
    ]);
    expect(pdf.listed()).toEqual(['drawn', 'below']);
    expect(pdf.masked()).toEqual(['detected', 'drawn', 'below']);
    pdf.deletion.deleteEntities(['drawn']);
    expect(pdf.masked()).toEqual(['below']);
    await pdf.undo();
    expect(pdf.masked()).toHaveLength(3);
    expect(pdf.pane.notice.value).toBe('已撤销删除：“张三”');
  });

  it('gives a place the type that the user chose last, and its pseudonym, until he deletes it', () => {
    const given = { initialReviewDraft: { enablePseudonymization: true } };
    const pdf = open([found('a', '禾川', 1)], given);
    for (const type of ['phone', 'org_name'])
      pdf.findings.add([manualEntity({ text: '禾川', type }, [boxAt(1)], {})]);
    const later = open([], { initialReviewDraft: pdf.handle.getReviewDraft() });
    for (const { findings, masking, deletion } of [pdf, later]) {
      masking.settle();
      expect(findings.masked.value).toMatchObject([{ type: 'org_name' }]);
      expect(findings.conflicts.value).toEqual([]);
      expect(masking.rules.value.entries).toMatchObject([
        { entityType: 'org_name', currentValue: expect.not.stringContaining('禾') },
      ]);
      deletion.deleteEntities(findings.listed.value.map(({ id }) => id));
      expect(findings.masked.value).toEqual([]);
    }
  });

  it('lets neither a guessed box nor a missing one hide a finding', () => {
    const pdf = open([
      found('guess', '张三', 1, { ocrSpanCoverage: { complete: false } }),
      found('placed', '张三', 1),
      found('nowhere', '张三', 1, { bbox: undefined, anchorStatus: 'missing' }),
    ]);
    expect(pdf.listed()).toEqual(['guess', 'placed', 'nowhere']);
  });

  it('asks for a box where a place is missing until one is drawn, and sees no conflict between the two', () => {
    const nowhere = found('nowhere', '13812345678', 1, { bbox: undefined, anchorStatus: 'missing' });
    const pdf = open([...THREE_PAGES, nowhere]);
    expect(idsOf(pdf.findings.unlocated.value)).toEqual(['nowhere']);
    const drawn = { operationSource: 'user', bbox: boxAt(1, 99) } as const;
    pdf.findings.add([{ ...found('other', '13812345678。', 1, drawn), type: 'phone' }]);
    expect(idsOf(pdf.findings.unlocated.value)).toEqual(['nowhere']);
    pdf.findings.add([found('mine', '13812345678', 1, { ...drawn, bbox: boxAt(1, 199) })]);
    expect(pdf.findings.unlocated.value).toEqual([]);
    expect(pdf.listed()).not.toContain('nowhere');
    expect(pdf.findings.conflicts.value).toEqual([]);
  });

  it('takes later pages in a returning draft without disturbing the user', async () => {
    const pdf = open([found('a', '张三', 1), found('x', '王五', 1, { bbox: boxAt(1, 99) })], {
      entityStreamActive: true,
    });
    pdf.pane.zoom.value = 1.5;
    pdf.deletion.deleteEntities(['x']);
    pdf.navigation.selection.selectEntity('a');
    const draft = pdf.handle.getReviewDraft();
    const rotations = pdf.pages.shownRotations.value;
    pdf.pane.zoom.value = 2;

    const longer = { ...draft, entities: [...draft.entities, found('a', '李四', 2)] };
    pdf.handle.applyReviewDraft(longer);
    pdf.findings.add([found('mine', '赵六', 3, { operationSource: 'user' })]);
    pdf.props.initialReviewDraft = longer;
    await nextTick();

    expect(pdf.findings.masked.value.map(({ text }) => text)).toEqual(['张三', '李四', '赵六']);
    expect(new Set(pdf.masked()).size).toBe(3);
    expect([pdf.pane.zoom.value, pdf.navigation.selection.selectedEntityId.value]).toEqual([2, 'a']);
    expect(pdf.pages.shownRotations.value).toBe(rotations);
  });
});

describe('rotation', () => {
  it('keeps the findings and stops the export until it is decided; four turns change nothing', async () => {
    const pdf = open();
    pdf.turns(2);
    expect(idsOf(pdf.surfaceProps.value.entities)).toEqual(['a', 'c']);
    expect(pdf.handle.getReviewDraft().entities.some(({ deleted }) => deleted)).toBe(false);
    await pdf.handle.triggerConfirm();
    expect(pdf.emitted('review-complete')).toEqual([]);

    for (let turn = 0; turn < 3; turn++) pdf.turns(2);
    await pdf.handle.triggerConfirm();
    expect(idsOf(pdf.emitted('review-complete')[0])).toEqual(['a', 'b', 'c']);
  });

  it('keeps Ctrl+Z from taking away a mark in its place', async () => {
    const pdf = open();
    pdf.findings.add([manualEntity({ text: '王五', type: 'name_cn' }, [boxAt(2, 99)], {})]);
    await nextTick();
    pdf.turns(2);
    await pdf.undo();
    expect([pdf.masked().length, pdf.pane.warning.value]).toEqual([4, '请先处理已旋转的页面']);
    for (let turn = 0; turn < 3; turn++) pdf.turns(2);
    await pdf.undo();
    expect(pdf.masked()).toEqual(['a', 'b', 'c']);
    expect(pdf.pane.noticeStatus.value?.kind).toBe('success');
  });

  it('asks for the total angles, and sets a page that is upright again without a detection', async () => {
    const pdf = open();
    pdf.handle.applyReviewDraft({ pageRotations: { 1: 90, 3: 270 }, manualOnlyRotationPages: [1] });
    pdf.turns(1);
    pdf.turns(3);
    pdf.rotation.requestRotationRedetect();
    expect(pdf.emitted('rotation-redetect-request')).toEqual([
      { pageRotations: { 1: 180 }, pageNumbers: [1] },
    ]);
    pdf.handle.markRotationRedetectComplete({ 1: 180 });
    expect(pdf.handle.getReviewDraft()).toMatchObject({
      pageRotations: { 1: 180 },
      manualOnlyRotationPages: [],
    });
  });

  it("can be kept after a failed detection, which voids all but the user's boxes", async () => {
    const pdf = open([
      ...THREE_PAGES,
      found('mine', '王五', 2, { operationSource: 'user', bbox: boxAt(2, 99) }),
    ]);
    pdf.turns(2);
    pdf.rotation.requestRotationRedetect();
    pdf.handle.markRotationRedetectFailed();
    void pdf.rotation.keepRotationForManualReview();
    await pdf.confirms();
    expect(pdf.masked()).toEqual(['a', 'mine', 'c']);
    expect(pdf.handle.getReviewDraft()).toMatchObject({
      pageRotations: { 2: 90 },
      manualOnlyRotationPages: [2],
    });

    expect(idsOf(pdf.findings.entities.value), 'nothing in the way of a later detection').not.toContain('b');

    await pdf.undo();
    expect(pdf.pane.notice.value).toBe('已撤销页面旋转，1 处标记恢复脱敏');
    expect(pdf.masked()).toEqual(['a', 'mine', 'b', 'c']);
    expect(pdf.handle.getReviewDraft()).toMatchObject({ pageRotations: {}, manualOnlyRotationPages: [] });

    pdf.turns(2);
    void pdf.rotation.keepRotationForManualReview();
    expect(useConfirmStore().active?.details).toEqual([{ label: '第 2 页将移除', value: '李四 1 处' }]);
    await pdf.confirms();
    for (let turn = 0; turn < 3; turn++) pdf.turns(2);
    pdf.rotation.requestRotationRedetect();
    expect(pdf.emitted('rotation-redetect-request').at(-1)).toEqual({
      pageRotations: { 2: 0 },
      pageNumbers: [2],
    });
    pdf.handle.markRotationRedetectComplete({ 2: 0 });
    expect(pdf.handle.getReviewDraft()).toMatchObject({ pageRotations: {}, manualOnlyRotationPages: [] });
  });
});

describe('deleting pages', () => {
  it('hides their findings but for one that runs on, and always keeps a page', async () => {
    const pdf = open([...THREE_PAGES, found('both', '王五', 3, { bboxes: [boxAt(3, 99), boxAt(2, 99)] })]);
    pdf.pages.currentPage.value = 3;
    pdf.removal.deleteCurrentPage();
    expect([pdf.pages.currentPage.value, pdf.masked()]).toEqual([2, ['a', 'b', 'both']]);
    pdf.removal.undoDeletion();
    expect(pdf.masked()).toContain('c');
    await pdf.undo();
    expect(pdf.pages.deletedPageNumbers.value).toEqual([]);

    pdf.handle.applyReviewDraft({ deletedPageNumbers: [3, 2, 1, 9] });
    pdf.removal.deleteCurrentPage();
    expect(pdf.handle.getReviewDraft().deletedPageNumbers).toEqual([2, 3]);
  });
});

it('greys a tool for a reason that it names, and the tool then does nothing', () => {
  const pdf = open();
  const reasons = () => [pdf.blockedBy.value.rotate, pdf.blockedBy.value.remove, pdf.blockedBy.value.seal];
  expect([...reasons(), pdf.blockedBy.value.restore]).toEqual(['', '', '', '没有已删除的页面']);
  pdf.turns(2);
  pdf.removal.deleteCurrentPage();
  expect(pdf.pages.deletedPageNumbers.value).toEqual([]);
  expect(reasons()).toEqual(['', '请先处理已旋转的页面', '']);
  pdf.masking.setPreviewMode(true);
  expect(reasons()).toEqual(['返回审查后可用', '返回审查后可用', '']);
  pdf.props.sealSupplementActive = true;
  expect(reasons()).toEqual(['印章补检完成后可用', '印章补检完成后可用', '正在检查']);
});

describe('the export', () => {
  it('gets pseudonyms only as the user last saw them', async () => {
    const pdf = open();
    pdf.handle.applyReviewDraft({ enablePseudonymization: true });
    pdf.handle.setPreviewMode(true);
    pdf.handle.setPreviewMode(false);
    pdf.masking.setMaskStyle('purple');
    await pdf.handle.triggerConfirm();
    const tokens = pdf.masking.preview.value?.pseudonyms;
    expect(tokens?.get('a')).toMatch(/^【.+】$/);
    expect(tokens?.get('c')).toBe(tokens?.get('a'));
    expect(pdf.emitted('review-complete')).toEqual([]);
    pdf.masking.setMaskStyle('white');
    await pdf.handle.triggerConfirm();
    expect(pdf.emitted('review-complete')).toHaveLength(1);
  });

  it('follows the preview at once, also after a wrapped text was added', async () => {
    const pdf = open([]);
    const metrics = { 1: { width: 600, height: 800 } };
    pdf.pane.metrics.value = metrics;
    await nextTick();
    pdf.pane.surface.value = { measurePages: async () => metrics } as never;
    const lines = [100, 130].map((y) => ({ x: 50, y, width: 40, height: 20, pageNumber: 1 }));
    pdf.findings.add([manualEntity({ text: '张三丰', type: 'name_cn' }, lines, {})]);
    pdf.masking.setPreviewMode(true, { applyEntryDefaults: true });
    await pdf.handle.triggerConfirm();
    expect(pdf.emitted('review-complete')).toHaveLength(1);
  });

  it('gets the crossing boxes as approved, also on the second page of a finding', async () => {
    const address = { ...found('long', '张三路一号', 1, { bboxes: [boxAt(1), boxAt(2)] }), type: 'address' };
    const pdf = open([address, found('short', '张三', 2, { operationSource: 'user' })]);
    expect(pdf.findings.conflicts.value.map(approvedConflictOf)).toMatchObject([
      { operationIds: ['long', 'short'] },
    ]);
  });
});

describe('the notices', () => {
  it.each([
    [{ pdfOcrControlState: 'paused', processingStage: 'ocr' }, ''],
    [{ pdfOcrControlState: 'paused', processingStage: 'ner' }, '识别中'],
    [
      { pdfOcrControlState: 'paused', processingStage: 'ocr', sealSupplementActive: true },
      '正在补检印章，已有审查结果保留',
    ],
  ] as const)('with %o say "%s"', (run, banner) => {
    expect(processingBannerOf({ processingBannerText: '识别中', ...run })).toBe(banner);
  });

  it('name a page as uncertain only when it holds such a finding', () => {
    const pdf = open([found('a', '张三', 1), found('b', '李四', 2, { pdfSourceRole: 'uncertain_ocr' })]);
    const warnings = [1, 2].map((page) => `page-${page}:native_visual_text_conflict`);
    expect(uncertainOcrPages([...warnings, 'other'], () => pdf.findings.masked.value)).toEqual([2]);
  });
});
