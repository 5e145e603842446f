import { expect, test, vi } from 'vitest';
import { OcrTextDocument } from '#main/canonical/ocr-canonical-text.ts';
import { fromImageCanonicalText } from '#main/canonical/sidecar/from-image.ts';
import { MarkdownInputAdapter } from '#main/markdown/markdown-input-adapter.ts';
import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { useReviewHistory } from '#renderer/review/screen/review-history.ts';
import type { OcrTextCorrectionRequest } from '#renderer/review/screen/view-contract.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import { useToastStore } from '#renderer/shell/toast-store.ts';
import { manualPictureFinding } from '#renderer/views/document-review/docx-preview/manual-region.ts';
import { manualMark } from '#renderer/views/sheet-review/draft/marks.ts';
import {
  type BatchItem,
  createBatchItem,
  type ReviewableKind,
  sheetDraftOf,
} from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useReviewRules } from '#renderer/workbench/documents/review-rules.ts';
import { useSession } from '#renderer/workbench/documents/session.ts';
import { useReadableTexts } from '#renderer/workbench/export/settings/readable-texts.ts';
import type { Stage } from '#renderer/workbench/export/write/preparation.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import { getItemEntities } from '#renderer/workbench/kinds/item-facts.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PlacedBox } from '#shared/geometry/boxes.ts';
import { selectedExcelEntities } from '#shared/tables/table-entities.ts';
import { emptySheet, type SheetCell } from '#shared/tables/workbook.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { useProjectNotice } from '../project-notice.ts';
import { addAuditMatches } from './add-matches.ts';
import { auditEntityAcrossProject } from './project-audit.ts';
import { useProjectEdits } from './project-edits.ts';
import { findReadableTexts } from './readable-texts.ts';

const SIZE = { width: 600, height: 800 };

// The PDF library and the decoding of pictures need a browser; `tests/project-edits.test.ts` has one.
vi.mock('#renderer/workbench/kinds/audit/page-texts.ts', () => ({
  openPdfTextLayer: async (item: BatchItem) => ({
    search: async (text: string) => ({
      metrics: { 1: SIZE, 2: SIZE },
      places: OWN_TEXT[item.file.name]?.[text] ?? [],
      failedPages: 0,
      garbledPages: [],
    }),
    close: () => {},
  }),
  measurePicture: async () => ({ 1: SIZE }),
}));

const boxAt = (pageNumber: number, y: number): PlacedBox => ({
  pageNumber,
  x: 100,
  y,
  width: 60,
  height: 20,
});
const placeAt = (pageNumber: number, y: number) => ({ pageNumber, boxes: [boxAt(pageNumber, y)] });

const OWN_TEXT: Record<string, Record<string, ReturnType<typeof placeAt>[]>> = {
  '合同.pdf': { 张三丰: [placeAt(1, 100)] },
};
/** By file and text. The first hit in the contract is the one in its own text. */
const RECOGNISED: Record<string, Record<string, PlacedBox[]>> = {
  '合同.pdf': { 张三丰: [boxAt(1, 101), boxAt(2, 300)], 张三车: [boxAt(2, 500), boxAt(2, 600)] },
  '照片.png': { 张三丰: [boxAt(1, 50)], 张三车: [boxAt(1, 90)] },
};

function found(original: string, start: number, more: Partial<PIIMatch> = {}): PIIMatch {
  const position = { start, end: start + original.length };
  return { type: 'name_cn', original, masked: '*', confidence: 0.9, position, meta: {}, ...more };
}

function add(name: string, fileKind: ReviewableKind, fields: Partial<BatchItem>, matches: PIIMatch[] = []) {
  const file = { name, path: name, size: 1, type: '', sourceRef: { id: name, fileName: name } };
  const item = createBatchItem(file, fileKind);
  Object.assign(item, { detectStatus: 'ready' }, fields);
  useDocuments().add([item]);
  if (fileKind === 'excel') useActiveReview().editSheet(item, (draft) => ({ ...draft }));
  else useActiveReview().takeFindings(item, matches, { isFinal: true });
  return item;
}

const cell = (ref: string, text: string) =>
  ({ ref, row: 0, col: 0, text, display: text, type: 's', styleId: 0, literals: [] }) as unknown as SheetCell;

/** Each holds the name, and none has it among its findings. */
function startProject() {
  const page = startPage({
    'image-review:batch-search': ({ fileName, searchText }) => {
      const places = RECOGNISED[fileName];
      if (!places) return { success: false, error: '', errorCode: 'OCR_PAGES_MISSING' };
      const results = (places[searchText] ?? []).map((box) => ({
        ...box,
        matchedLine: searchText,
        matchedLineSearchStart: 0,
        matchedLineSearchEnd: searchText.length,
      }));
      return { success: true, checkedPageNumbers: [1, 2], results };
    },
  });
  const markdownSource = '# 张三丰\n\n被告张三丰。\n';
  const { sidecar, scanText } = new MarkdownInputAdapter().parse('答辩.md', Buffer.from(markdownSource));
  const sheet = { ...emptySheet('1', '名单', ''), cells: [cell('A1', '张三丰'), cell('A2', '李四')] };
  const line = (text: string, y: number) => ({
    text,
    bbox: [
      [0, y],
      [90, y],
      [90, y + 20],
      [0, y + 20],
    ],
  });
  const items = {
    word: add(
      '判决.docx',
      'docx',
      {
        documentText: '原告张 三丰，住张三丰路8号。李四到庭。',
        ocrImageInfos: [
          {
            path: 'word/media/1.png',
            width: 90,
            height: 90,
            lines: [line('张三丰签', 0), line('张三车签', 40)],
          },
        ],
      },
      [found('张三丰路8号', 8, { type: 'address' }), found('李四', 16)],
    ),
    markdown: add('答辩.md', 'markdown', {
      markdownSource,
      markdownSourceSidecar: sidecar,
      documentText: scanText,
    }),
    pdf: add('合同.pdf', 'pdf', {
      documentText: '张三丰签字。\n张三丰',
      pages: {
        ...createBatchItem({ name: '', size: 0, type: '' }, 'pdf').pages,
        pdfType: 'hybrid',
        totalPages: 2,
        targetPages: [2],
      },
    }),
    picture: add('照片.png', 'image', { documentText: '张三丰' }),
    sheet: add('名单.xlsx', 'excel', {
      excelDocument: {
        sessionId: 's',
        fileName: '名单.xlsx',
        sourceRef: { id: '名单.xlsx', fileName: '名单.xlsx' },
        book: { sourceFingerprint: '', sheets: [sheet], warnings: [], cellCount: 2 },
      } as never,
    }),
  };
  useProjectModeStore().isUnifiedMode = true;
  return { page, items, edits: useProjectEdits() };
}

const textsIn = (item: BatchItem) => getItemEntities(item).map(({ text }) => text);
const countIn = (items: Record<string, BatchItem>, text: string) =>
  Object.values(items).map((item) => textsIn(item).filter((own) => own.replace(/\s/g, '') === text).length);

async function answer(title: string, choice: 'confirm' | 'cancel') {
  await expect.poll(() => useConfirmStore().active?.title).toBe(title);
  const details = useConfirmStore().active?.details?.map(({ value }) => value);
  useConfirmStore()[choice]();
  return details;
}

test('a check finds the places that nothing masks in every kind of document, and adds each of them once', async () => {
  const { items } = startProject();
  const unread = add('未读.docx', 'docx', { detectStatus: 'detecting' });
  const lost = add('回单.png', 'image', { documentText: '收款' });
  const canonicalText = OcrTextDocument.fromOCR([{ success: true, texts: [] }], 'a');
  add('风景.png', 'image', {
    canonicalDocument: fromImageCanonicalText({ fileName: '风景.png', canonicalText }),
  });
  const before = await auditEntityAcrossProject(' 张三丰 ', 'name_cn');
  expect(before.fileSummaries.map(({ fileName, missed }) => [fileName, missed])).toEqual([
    ['判决.docx', 2],
    ['答辩.md', 2],
    ['合同.pdf', 2],
    ['照片.png', 1],
    ['名单.xlsx', 1],
  ]);
  expect(before.skippedFiles).toEqual([
    { fileId: unread.id, fileName: '未读.docx', reason: '文件尚未识别完成' },
    { fileId: lost.id, fileName: '回单.png', reason: '图片OCR缓存搜索失败' },
  ]);

  const inPdf = before.uncoveredMatches.filter(({ fileId }) => fileId === items.pdf.id);
  expect(await addAuditMatches(inPdf, '张三丰', 'name_cn')).toBe(2);
  expect(await addAuditMatches(before.uncoveredMatches, '张三丰', 'name_cn')).toBe(6);
  expect(await addAuditMatches(before.uncoveredMatches, '张三丰', 'name_cn')).toBe(0);
  const after = await auditEntityAcrossProject('张三丰', 'name_cn');
  const kinds = after.matches.map(({ covering }) => covering?.kind).sort();
  expect(kinds).toEqual(['other', ...Array(8).fill('same')]);
  expect((await auditEntityAcrossProject('\u3000', 'name_cn')).matches).toEqual([]);
});

test('a name that is masked in part counts as readable, and adding it takes in the shorter marks', async () => {
  const { items, edits } = startProject();
  const name = { text: '张三丰', type: 'name_cn' };
  useActiveReview().takeFindings(items.markdown, [found('三丰', 3)]);
  useActiveReview().editSheet(items.sheet, (draft) => {
    const place = { sheetId: '1', cellRef: 'A1', target: 'value', type: 'address' } as const;
    return { ...draft, entities: [manualMark(draft, { ...place, text: '三', start: 1, end: 2 })] };
  });
  const missed = async () =>
    (await auditEntityAcrossProject(name.text, name.type)).fileSummaries.map((file) => file.missed);
  expect(await missed()).toEqual([2, 2, 2, 1, 1]);
  await edits.addEntityAcrossProject({ ...name, source: 'panel' });
  expect(await missed()).toEqual([0, 0, 0, 0, 0]);
  expect(textsIn(items.sheet)).toEqual(['张三丰']);
});

test('a text is added and deleted in all documents, after a question that says how many places that are', async () => {
  const { items, edits } = startProject();
  const name = { text: '张三丰', type: 'name_cn' };
  for (const choice of ['cancel', 'confirm'] as const) {
    const adding = edits.addEntityAcrossProject(name);
    expect(await answer('项目内全部添加', choice)).toEqual(['张三丰', '5 份', '9 处']);
    await adding;
    expect(countIn(items, '张三丰')).toEqual(choice === 'cancel' ? [0, 0, 0, 0, 0] : [3, 2, 2, 1, 1]);
  }
  expect(useProjectModeStore().getFileOccurrencesForKey('name_cn:张三丰')).toHaveLength(5);

  const deleting = edits.deleteEntityAcrossProject({ text: '张 三丰', type: 'name_cn' });
  expect(await answer('项目内全部删除', 'confirm')).toEqual(['张 三丰', '5 份', '9 处']);
  await deleting;
  expect(countIn(items, '张三丰')).toEqual([0, 0, 0, 0, 0]);
  expect(textsIn(items.word)).toContain('李四');
  expect(useProjectModeStore().getFileOccurrencesForKey('name_cn:张三丰')).toEqual([]);

  const takesBackIn = (item: BatchItem) => useReviewHistory().takeLast(item.id)?.takeBack?.();
  expect(await takesBackIn(items.picture)).toBe('已撤销删除：“张三丰” 9 处（共 5 份文档）');
  expect(countIn(items, '张三丰')).toEqual([3, 2, 2, 1, 1]);
  expect(await takesBackIn(items.sheet)).toBe(
    '已撤销补录：“张三丰” 9 处，其中识别到的 1 处仍会脱敏（共 5 份文档）',
  );
  expect(countIn(items, '张三丰')).toEqual([0, 0, 0, 0, 0]);
  await edits.addEntityAcrossProject({ ...name, source: 'panel' });
  expect(countIn(items, '张三丰')).toEqual([3, 2, 2, 1, 1]);

  // One place needs no question.
  await edits.addEntityAcrossProject({ text: '被告', type: 'other' });
  expect(textsIn(items.markdown)).toContain('被告');
  await edits.addEntityAcrossProject({ text: '张三峰', type: 'name_cn', source: 'panel' });
  expect(useProjectNotice().notice).toBe('全部文档中没有需要补录的「张三峰」');
});

test('a text that is added everywhere reaches the document that is being read', async () => {
  const { page, edits } = startProject();
  const run = { detectRequestId: 'run', detectSessionId: 'session' };
  add('在读.docx', 'docx', { detectStatus: 'detecting', ...run });
  for (const text of ['张三丰', '张三峰'])
    await edits.addEntityAcrossProject({ text, type: 'name_cn', source: 'panel' });
  expect(page.calls('desensitization:update-runtime-rules')).toMatchObject(
    ['张三丰', '张三峰'].map((pattern) => ({ sessionId: 'session', scope: 'project', pattern })),
  );
});

test('a deletion in all documents is taken back where it was asked for, an addition only where it shows', async () => {
  const { items, edits } = startProject();
  const shown = add('回执.docx', 'docx', { documentText: '收到。' });
  useDocuments().activeBatchDocId = shown.id;
  await edits.addEntityAcrossProject({ text: '张三丰', type: 'name_cn', source: 'panel' });
  expect(useReviewHistory().takeLast(shown.id)).toBeUndefined();
  const deleting = edits.deleteEntityAcrossProject({ text: '张三丰', type: 'name_cn' });
  await answer('项目内全部删除', 'confirm');
  await deleting;
  await useReviewHistory().takeLast(shown.id)?.takeBack?.();
  expect(countIn(items, '张三丰')).toEqual([3, 2, 2, 1, 1]);
});

test('who deletes a text of the black list everywhere is told that later documents mask it again', async () => {
  const { edits } = startProject();
  await edits.addEntityAcrossProject({ text: '张三丰', type: 'name_cn', source: 'panel' });
  const entries = [{ kind: 'forceDetect', enabled: true, entityType: 'name_cn', pattern: '三丰' }];
  for (const ruleSet of [null, { entries }]) {
    useReviewRules().pick(ruleSet as never);
    const deleting = edits.deleteEntityAcrossProject({ text: '张三丰', type: 'name_cn' });
    await expect.poll(() => useConfirmStore().active).toBeTruthy();
    expect(useConfirmStore().active?.description?.includes('黑名单')).toBe(ruleSet !== null);
    useConfirmStore().cancel();
    await deleting;
  }
});

test('a step holds only what the user changed, and is none of a file that was removed and picked again', async () => {
  const { items, edits } = startProject();
  const name = { text: '张三丰', type: 'name_cn', source: 'panel' } as const;
  await edits.addEntityAcrossProject(name);
  // In the Markdown document alone.
  await edits.addEntityAcrossProject({ text: '被告', type: 'other' });
  expect(useReviewHistory().takeLast(items.markdown.id)?.size).toBe(1);

  await useSession().removeDocuments([items.word]);
  const again = add('判决.docx', 'docx', { documentText: '张三丰到庭。' });
  expect(again.id).toBe(items.word.id);
  expect(useReviewHistory().takeLast(again.id)).toBeUndefined();
  expect(await useReviewHistory().takeLast(items.pdf.id)?.takeBack?.()).toContain('共 4 份文档');
});

test('a misread text is corrected in all pictures, and the right text is added where it was missing', async () => {
  const { items, edits } = startProject();
  const { x, y, width, height } = boxAt(2, 500);
  const misread = found('张三车', 0, {
    pageNumber: 2,
    meta: { bbox: { x, y, width, height }, bboxCoordinateSpace: 'pdf-page-top', textSource: 'pdf_image_ocr' },
  });
  useActiveReview().takeFindings(items.pdf, [misread], { isFinal: true });
  const [{ id }] = getItemEntities(items.pdf);
  useDocuments().activeBatchDocId = items.pdf.id;
  const request: OcrTextCorrectionRequest = {
    recognizedText: '张三车',
    correctedText: '张三丰',
    originalType: 'name_cn',
    targetType: 'name_cn',
    scope: 'project',
    source: 'highlight-context-menu',
    sourceEntityId: id,
    sourceFileName: '合同.pdf',
  };
  const preview = await edits.handleProjectOcrTextCorrection(request, 'preview');
  // Misread and unmarked: one place each in the contract, the photo and the judgment's picture.
  expect(preview).toMatchObject({ sameEntityCount: 1, uncoveredCount: 3 + 7 });
  expect(useToastStore().items).toEqual([]);
  expect(countIn(items, '张三丰')).toEqual([0, 0, 0, 0, 0]);
  expect(await edits.handleProjectOcrTextCorrection(request, 'apply')).toEqual(preview);
  expect(countIn(items, '张三丰')).toEqual([3, 2, 4, 2, 0]);
  expect(getItemEntities(items.pdf).find((entity) => entity.id === id)).toMatchObject({
    text: '张三丰',
    meta: { ocrTextCorrection: { recognizedText: '张三车' } },
  });
  items.word.detectStatus = 'queued';
  expect(await edits.handleProjectOcrTextCorrection(request, 'preview')).toMatchObject({ uncoveredCount: 0 });
  expect(useToastStore().items).toMatchObject([{ description: '判决.docx' }]);
});

test('a text that was drawn on a picture is added elsewhere, but not once more under the drawn box', async () => {
  const { items, edits } = startProject();
  const wordItem = items.word;
  useDocuments().activeBatchDocId = wordItem.id;
  const bbox = { x: 0, y: 2, width: 66, height: 16 };
  const request: OcrTextCorrectionRequest = {
    recognizedText: '张三丰',
    correctedText: '张三丰',
    originalType: 'name_cn',
    targetType: 'name_cn',
    scope: 'project',
    source: 'manual-draw',
    sourceFileName: '判决.docx',
    sourceAnchor: { ...bbox, pageNumber: 1 },
  };
  const preview = await edits.handleProjectOcrTextCorrection(request, 'preview');
  expect(preview).toMatchObject({ uncoveredCount: 6, affectedCount: 7 });
  // The view adds the drawn box itself before it asks for the rest.
  const drawn = {
    ...bbox,
    imagePath: 'word/media/1.png',
    imageDomId: '',
    imageDomIndex: 0,
    imageWidth: 90,
    imageHeight: 90,
  };
  const finding = manualPictureFinding(
    { ...drawn, bbox, displayRatioBbox: bbox },
    { kind: 'text', type: 'name_cn', correctedText: '张三丰' },
    [],
    wordItem.documentText,
  );
  useActiveReview().editFindings(
    wordItem,
    (draft) => ({ ...draft, entities: [...draft.entities, finding] }) as never,
  );
  expect(await edits.handleProjectOcrTextCorrection(request, 'apply')).toMatchObject({ affectedCount: 7 });
  expect(countIn(items, '张三丰')).toEqual([2, 2, 2, 1, 0]);
});

test('what one document masks leaves no other one readable without a question, however tokens are numbered', async () => {
  const { items } = startProject();
  useProjectModeStore().isUnifiedMode = false;
  const review = useActiveReview();
  const asUsers = (item: BatchItem, changes: object) =>
    review.editFindings(item, (draft) => {
      const finding = { id: 'own', type: 'name_cn', text: '张三丰', startOffset: 0, endOffset: 0, score: 1 };
      const meta = { operationSource: 'user' };
      return {
        ...draft,
        entities: [...draft.entities, { ...finding, masked: '', meta, ...changes }],
      } as never;
    });
  asUsers(items.word, { startOffset: 2, endOffset: 6, confirmed: true });
  // The label of a drawn box is no text.
  asUsers(items.word, { id: 'box', type: 'seal', text: '被告', startOffset: 90, endOffset: 92 });
  // Here alone the user has said no.
  asUsers(items.markdown, { deleted: true });

  const gate = useReadableTexts();
  const leaving = Object.values(items);
  const stage: Stage = async (_text, _waitsFor, step) => step();
  const asked = async () => {
    await expect.poll(() => gate.question).not.toBeNull();
    return gate.question?.map(({ text, places }) => [
      text,
      ...new Set(places.map((place) => place.fileName)),
    ]);
  };
  // Found in the judgment by itself.
  const missedInSheet = ['李四', '名单.xlsx'];

  const stopped = gate.settleReadableTexts(stage, leaving, true);
  const inPicture = '判决.docx';
  const missed = [inPicture, '合同.pdf', '照片.png', '名单.xlsx'];
  const deleted = ['张三丰', '答辩.md'];
  expect(await asked()).toEqual([['张三丰', ...missed], deleted, missedInSheet]);
  expect(gate.question?.map(({ isDeleted = false }) => isDeleted)).toEqual([false, true, false]);
  gate.answer(null);
  expect(await stopped).toBe(false);

  const masked = gate.settleReadableTexts(stage, [items.pdf, items.picture], true);
  await asked();
  gate.answer(gate.question);
  expect(await masked).toBe(true);
  expect(countIn(items, '张三丰')).toEqual([1, 0, 2, 1, 0]);

  const kept = gate.settleReadableTexts(stage, leaving, true);
  expect(await asked()).toEqual([['张三丰', inPicture, '名单.xlsx'], deleted, missedInSheet]);
  gate.answer([]);
  expect(await kept).toBe(true);
  expect(await gate.settleReadableTexts(stage, leaving, true)).toBe(true);
  expect(countIn(items, '张三丰')).toEqual([1, 0, 2, 1, 0]);
});

test('a text that is masked elsewhere is sought too where detection has found some of its places', async () => {
  const { items } = startProject();
  const finding = { id: 'first', type: 'name_cn', text: '张三丰', startOffset: 0, endOffset: 0, score: 1 };
  const meta = { bbox: boxAt(1, 100), pageNumber: 1 };
  useActiveReview().editFindings(
    items.pdf,
    (draft) => ({ ...draft, entities: [{ ...finding, ...meta, masked: '', meta }] }) as never,
  );
  items.pdf.documentText = '张三丰';
  const leaving = [items.pdf, items.sheet];
  const [{ places }] = await findReadableTexts(leaving);
  expect(places.map(({ fileName }) => fileName)).toEqual(['合同.pdf', '名单.xlsx']);
  const stage: Stage = async (_text, _waitsFor, step) => step();
  expect(await useReadableTexts().settleReadableTexts(stage, leaving, false)).toBe(true);
  expect(countIn(items, '张三丰')).toEqual([0, 0, 2, 0, 1]);
});

test('of one document the user hears what he has masked at some of its places, until he has answered', async () => {
  startPage();
  useDocuments().reviewing = true;
  const documentText = '证人高兴到庭。高兴签字。编号007，电话13800071234。李四到庭，李四签字。';
  const places = [2, 7].map((start) => found('高兴', start));
  const others = [found('007', 14), ...[32, 37].map((start) => found('李四', start))];
  const item = add('笔录.docx', 'docx', { documentText }, [...places, ...others]);
  const review = useActiveReview();
  const deleteWhere = (isMeant: (start: number, text: string) => boolean, meta = {}) =>
    review.editFindings(item, (draft) => ({
      ...draft,
      entities: draft.entities.map((entity) =>
        isMeant(entity.startOffset, entity.text)
          ? { ...entity, deleted: true, meta: { ...entity.meta, ...meta } }
          : entity,
      ) as never,
    }));
  expect(await findReadableTexts([item])).toEqual([]);
  // Gone everywhere, or with its whole type, it's no news.
  deleteWhere((_, text) => text === '李四');
  expect(await findReadableTexts([item])).toEqual([]);
  deleteWhere((start) => start === 2);
  const readable = await findReadableTexts([item]);
  expect(readable).toMatchObject([{ text: '高兴', places: [{ match: { start: 2 } }] }]);

  const gate = useReadableTexts();
  const stage: Stage = async (_text, _waitsFor, step) => step();
  const masked = gate.settleReadableTexts(stage, [item], true);
  await expect.poll(() => gate.question).toHaveLength(1);
  gate.answer(gate.question);
  expect(await masked).toBe(true);
  expect(await findReadableTexts([item])).toEqual([]);
});

test('a name that stays readable at one place is offered whole, not as its given name', async () => {
  startPage();
  useDocuments().reviewing = true;
  const documentText = '宋知礼到庭。宋知礼签字，知礼离开。';
  const item = add(
    '笔录.docx',
    'docx',
    { documentText },
    [0, 6].map((start) => found('宋知礼', start)),
  );
  useActiveReview().editFindings(item, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity, index) => (index ? { ...entity, deleted: true } : entity)) as never,
  }));
  const readable = await findReadableTexts([item]);
  expect(readable.map(({ text, places }) => [text, places.length])).toEqual([
    ['宋知礼', 1],
    ['知礼', 1],
  ]);
});

test('a table is held against its own marks, and against sums that other documents mask', async () => {
  const { items } = startProject();
  const texts = ['张三丰', '联系张三丰', '80000', '180000', '13800071234', '500'];
  const cells = texts.map((text, row) => ({ ...cell(`A${row + 1}`, text), row }));
  const { excelDocument } = items.sheet;
  excelDocument!.book = { ...excelDocument!.book, sheets: [{ ...emptySheet('1', '名单', ''), cells }] };
  useActiveReview().editSheet(items.sheet, (draft) => {
    const place = { sheetId: '1', target: 'value', type: 'name_cn', start: 0 } as const;
    const marks = [
      manualMark(draft, { ...place, cellRef: 'A1', text: '张三丰', end: 3 }),
      manualMark(draft, { ...place, cellRef: 'A5', text: '138', type: 'other', end: 3 }),
    ];
    return { ...draft, entities: marks };
  });
  const sums = ['8万元', '500元'].map((text, index) => found(text, index * 4, { type: 'contract_amount' }));
  add('合同.docx', 'docx', { documentText: '8万元，500元' }, sums);
  const readable = await findReadableTexts([items.sheet]);
  expect(readable.flatMap(({ places }) => places.map(({ id }) => id))).toEqual([
    '1:A2:value:2:5',
    '1:A3:value:0:5',
  ]);

  const kept = async () =>
    (await findReadableTexts([items.sheet])).map(({ isTableSum = false }) => isTableSum);
  const searchSums = (isOn: boolean) =>
    useActiveReview().editSheet(items.sheet, (draft) => ({
      ...draft,
      enabledTypes: isOn ? ['name_cn', 'contract_amount'] : ['name_cn'],
    }));
  searchSums(false);
  expect(await kept()).toEqual([false, true]);
  searchSums(true);
  expect(await kept()).toEqual([false, false]);
});

test('a sum that is to be masked goes in whatever way a table writes it', async () => {
  const { items } = startProject();
  const texts = [
    '350,000元',
    '350000',
    '借款350000元，已还',
    '共35万元',
    '叁拾伍万元整',
    '1350000元',
    '35万股',
  ];
  const cells = texts.map((text, row) => ({ ...cell(`A${row + 1}`, text), row }));
  const { excelDocument } = items.sheet;
  excelDocument!.book = { ...excelDocument!.book, sheets: [{ ...emptySheet('1', '目录', ''), cells }] };
  const sum = found('350,000元', 0, { type: 'contract_amount' });
  add('合同.docx', 'docx', { documentText: '350,000元' }, [sum]);
  const stage: Stage = async (_text, _waitsFor, step) => step();
  const asking = useReadableTexts();
  const settled = asking.settleReadableTexts(stage, [items.sheet], true);
  await expect.poll(() => asking.question?.map(({ places }) => places.length)).toEqual([5]);
  asking.answer(asking.question);
  expect(await settled).toBe(true);
  const masked = selectedExcelEntities(sheetDraftOf(items.sheet)!.entities);
  expect(masked.map(({ text }) => text).sort()).toEqual(
    ['350,000元', '350000', '350000元', '35万元', '叁拾伍万元整'].sort(),
  );
});

test('a Latin name that detection has missed in capitals is asked about where it was found in other letters', async () => {
  startPage();
  useDocuments().reviewing = true;
  const documentText = 'Yizhu与YIZHU付款';
  add('甲.docx', 'docx', { documentText: 'YIZHU签约' }, [found('YIZHU', 0, { type: 'org_name' })]);
  const missed = add('乙.docx', 'docx', { documentText }, [found('Yizhu', 0, { type: 'org_name' })]);
  const readable = await findReadableTexts([missed]);
  expect(readable.flatMap(({ places }) => places)).toMatchObject([{ match: { start: 6, end: 11 } }]);
});

test('whom one document names is known by the given name in another, where mere words are not taken for people', async () => {
  startPage();
  useDocuments().reviewing = true;
  const people = ['宋知礼', '安宁', '方可'].map((name, index) => found(name, 4 * index));
  add('起诉状.docx', 'docx', { documentText: '宋知礼、安宁、、方可到庭' }, people);
  const documentText = '知礼负责对接。保持现场安宁，付款后方可提货。';
  const minutes = add('纪要.docx', 'docx', { documentText });
  const asked = async () =>
    (await findReadableTexts([minutes])).map(({ text, isDoubtful }) => [text, isDoubtful]);
  expect(await asked()).toEqual([
    ['知礼', undefined],
    ['安宁', true],
  ]);

  // The given name says as much as the whole one, which the user has deleted here.
  const left = { id: 'own', type: 'name_cn', text: '宋知礼', deleted: true, startOffset: 0, endOffset: 0 };
  useActiveReview().editFindings(minutes, (draft) => ({
    ...draft,
    entities: [...draft.entities, { ...left, masked: '', meta: {} }] as never,
  }));
  expect(await asked()).toHaveLength(2);

  // With nobody to ask, it may be the person.
  const stage: Stage = async (_text, _waitsFor, step) => step();
  expect(await useReadableTexts().settleReadableTexts(stage, [minutes], false)).toBe(true);
  expect(await asked()).toEqual([]);
});

test('a bare number of one document is only offered in another, where it may count anything', async () => {
  startPage();
  useDocuments().reviewing = true;
  const numbers = ['512', '52718'].map((text, index) => ({ ...found(text, 6 * index), type: 'cert_no' }));
  add('花名册.docx', 'docx', { documentText: '工号 512 52718' }, numbers);
  const minutes = add('纪要.docx', 'docx', { documentText: '共 512 份，见 52718' });
  expect((await findReadableTexts([minutes])).map(({ text, isDoubtful }) => [text, isDoubtful])).toEqual([
    ['52718', undefined],
    ['512', true],
  ]);
});

test('of short addresses those are asked about that name a place, where they stand alone', async () => {
  startPage();
  useDocuments().reviewing = true;
  const address = (text: string, start: number) => found(text, start, { type: 'address' });
  const masked = [address('望鹤苑', 0), address('36号', 4), address('二楼商铺', 8)];
  add('合同.docx', 'docx', { documentText: '望鹤苑 36号 二楼商铺' }, masked);
  const list = add('清单.docx', 'docx', { documentText: '望鹤苑\n36号\n二楼商铺' });
  expect((await findReadableTexts([list])).map(({ text }) => text)).toEqual(['二楼商铺', '望鹤苑']);
});

test('a mere word stays readable beside a person of that name', async () => {
  startPage();
  useDocuments().reviewing = true;
  add('起诉状.docx', 'docx', { documentText: '安宁到庭' }, [found('安宁', 0)]);
  const markdownSource = '安宁说**居民**生活安宁。';
  const { sidecar, scanText: documentText } = new MarkdownInputAdapter().parse(
    '笔录.md',
    Buffer.from(markdownSource),
  );
  const notes = { markdownSource, markdownSourceSidecar: sidecar, documentText };
  const askedIn = async (item: BatchItem) =>
    (await findReadableTexts([item])).map(({ places, isDoubtful }) => [places.length, isDoubtful]);
  const files = [add('笔录.md', 'markdown', notes), add('笔录.docx', 'docx', { documentText })];
  for (const item of files)
    expect(await askedIn(item)).toEqual([
      [1, undefined],
      [1, true],
    ]);
  // What detection has found once is masked at both places.
  add('纪要.docx', 'docx', { documentText }, [found('安宁', 0)]);
  const others = (await findReadableTexts(useDocuments().batchItems)).flatMap(({ places }) => places);
  expect(new Set(others.map(({ fileName }) => fileName))).toEqual(new Set(['笔录.md', '笔录.docx']));
});

test('a name that detection has marked at some of its places only is asked about at the others', async () => {
  startPage();
  useDocuments().reviewing = true;
  const markdownSource = '大地供货，**大地**开票。春回大地。安宁说居民生活安宁。李四到庭。';
  const { sidecar, scanText } = new MarkdownInputAdapter().parse('对账.md', Buffer.from(markdownSource));
  const fields = { documentText: scanText, markdownSource, markdownSourceSidecar: sidecar };
  const people = ['安宁', '李四'].map((name) => found(name, scanText.indexOf(name)));
  const notes = add('对账.md', 'markdown', fields, [found('大地', 0, { type: 'org_name' }), ...people]);
  const readable = await findReadableTexts([notes]);
  expect(readable.map(({ text, places, isDoubtful }) => [text, places.length, isDoubtful])).toEqual([
    ['大地', 1, undefined],
    ['大地', 1, true],
    ['安宁', 1, true],
  ]);
});

test('nobody is asked about what the export of a Markdown file leaves out by itself', async () => {
  startPage();
  useDocuments().reviewing = true;
  const markdownSource = [
    '<!-- 张三丰整理 -->',
    '附图![图](张三丰.png)，见注[^张三丰]和[网页](https://a.cn "张三丰")。',
    '<table><tr><td title="张三丰">甲<!-- 张三丰 --></td></tr></table>',
    '[^张三丰]: 证人张三丰。',
  ].join('\n\n');
  const { sidecar, scanText } = new MarkdownInputAdapter().parse('笔录.md', Buffer.from(markdownSource));
  add('判决.docx', 'docx', { documentText: '张三丰到庭' }, [found('张三丰', 0)]);
  const fields = { documentText: scanText, markdownSource, markdownSourceSidecar: sidecar };
  const notes = add('笔录.md', 'markdown', fields);
  const [{ places }] = await findReadableTexts([notes]);
  const start = markdownSource.lastIndexOf('张三丰');
  expect(places).toMatchObject([{ match: { start, end: start + 3 } }]);
});
