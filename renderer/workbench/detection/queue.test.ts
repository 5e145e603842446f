import { expect, onTestFinished, test, vi } from 'vitest';
import { nextTick } from 'vue';
import type { DetectOnlyResult } from '#bridge/contract/detection.ts';
import { hideEntityByType } from '#renderer/review/model/decisions/type-visibility.ts';
import { useConfirmStore } from '#renderer/shell/confirm-store.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import { isRejectedEntity } from '#shared/workspace/finding-origin.ts';
import { matchAt } from '#tests/helpers/placed-match.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import { type BatchItem, createBatchItem } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { useSession } from '../documents/session.ts';
import { useActiveReview } from '../hosting/active-review.ts';
import { uncheckedNoteOf } from '../kinds/item-facts.ts';
import { useContentNotice } from './content-notice.ts';
import { useEntityScope } from './entity-scope.ts';
import { useFurtherRecognition } from './further-recognition.ts';
import { useDetectionQueue } from './queue.ts';
import { useSupplements } from './supplements.ts';

const DETECT = 'desensitization:detect-only';
const PICTURES = 'desensitization:recognize-docx-images';
const TEXT = '原告 张建国，被告李小明，电话13812345678。';

const found = (original: string, type = 'name_cn', text = TEXT) =>
  matchAt(type, original, text.indexOf(original));

function result(matches: PIIMatch[], more?: Partial<DetectOnlyResult>): DetectOnlyResult {
  return {
    success: true,
    fileName: '',
    originalText: TEXT,
    matches,
    ocrImageInfos: [],
    markdownBlockers: [],
    ...more,
  };
}

function listed(...names: string[]): BatchItem[] {
  const documents = useDocuments();
  documents.reviewing = true;
  const entry = (name: string) => ({ name, size: 1, type: '.docx', sourceRef: { id: name, fileName: name } });
  return documents.add(names.map((name) => createBatchItem(entry(name), 'docx')));
}

const liveTexts = ({ reviewDraft }: BatchItem) =>
  reviewDraft?.entities.flatMap((entity) => (isRejectedEntity(entity) ? [] : entity.text));

function hide(item: BatchItem, text: string): void {
  useActiveReview().editFindings(item, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) => (entity.text === text ? hideEntityByType(entity) : entity)),
  }));
}

test('findings stream in; the result replaces them and keeps what the user has decided', async () => {
  const page = startPage();
  const [item] = listed('甲.docx');
  useEntityScope().setTypeEnabled('phone', false);
  const done = useDetectionQueue().enqueue([item]);
  const { request, answer } = await page.next(DETECT);
  const stream = (requestId: string | undefined, matches: PIIMatch[]) =>
    page.send('desensitization:page-processed', {
      requestId,
      fileName: '甲.docx',
      pageNumber: 1,
      phase: 'docx_progress',
      originalText: TEXT,
      matches,
    });

  stream('an earlier run', [found('电话')]);
  stream(request.requestId, [found('被告'), found('李小明'), found('13812345678', 'phone')]);
  expect([item.detectStatus, liveTexts(item)]).toEqual(['streaming', ['被告', '李小明']]);
  hide(item, '李小明');

  const unexaminedContent = { embeddedFiles: 1, chartsWithNumbers: 0 };
  answer(result([found(' 张建国'), found('李小明')], { unexaminedContent }));
  await done;
  expect(item).toMatchObject({ detectStatus: 'ready', unexaminedContent });
  expect(liveTexts(item)).toEqual(['张建国']);
});

test('the stage that the back end names gives the step and the line of a Word run', async () => {
  const page = startPage();
  const [item] = listed('甲.docx');
  void useDetectionQueue().enqueue([item]);
  const { requestId } = (await page.next(DETECT)).request;
  const shownAt = (stage: string) => {
    page.send('desensitization:progress', { requestId, type: 'page', stage });
    const { recognition, processingBannerText } = useSupplements().viewProps(item);
    return [recognition?.segment, processingBannerText?.slice(0, 6)];
  };
  expect(['read', 'text', 'image', 'finalize'].map(shownAt)).toEqual([
    [1, '正在打开文档'],
    [2, '正在识别敏感'],
    [2, '正在识别图片'],
    [3, '正在完成识别'],
  ]);
});

test('a batch goes on past a failure and a removal, one request at a time', async () => {
  const page = startPage();
  const [broken, removed, good] = listed('坏.docx', '删.docx', '好.docx');
  const queue = useDetectionQueue();
  void queue.enqueue([broken, removed, good]);
  const done = queue.enqueue([broken, removed, good]);
  (await page.next(DETECT)).answer({
    success: false,
    error: "EIO: i/o error, read '/案件/坏.docx'",
    errorCode: 'EIO',
  });

  const second = await page.next(DETECT);
  const removal = useSession().removeDocuments([removed]);
  await expect
    .poll(() => page.calls('desensitization:cancel'))
    .toEqual([{ requestId: second.request.requestId }]);
  expect(page.calls('desensitization:release-sources')).toEqual([]);
  second.answer({ success: false, canceled: true, error: '已取消当前任务' });
  await removal;

  (await page.next(DETECT)).answer(result([found('张建国')]));
  await done;
  expect(page.calls(DETECT).map(({ fileName }) => fileName)).toEqual(['坏.docx', '删.docx', '好.docx']);
  expect(broken.detectError).toMatch(/^识别失败（错误码 EIO）\n/);
  expect([broken.detectStatus, good.detectStatus]).toEqual(['error', 'ready']);
  expect(page.toasts()).toEqual([]);
});

test('the late answer of a cancelled run does not pass for that of the next', async () => {
  const page = startPage();
  const [item] = listed('甲.docx');
  const queue = useDetectionQueue();
  void queue.enqueue([item]);
  const first = await page.next(DETECT);
  void queue.stop(item);
  expect(item.detectStatus).toBe('canceled');
  const done = queue.enqueue([item]);
  first.answer(result([found('被告')]));
  (await page.next(DETECT)).answer(result([found('张建国')]));
  await done;
  expect(liveTexts(item)).toEqual(['张建国']);
});

test('a single run is given up after two silent minutes, not while it reports', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const page = startPage();
  const [item] = listed('甲.docx');
  void useDetectionQueue().enqueue([item]);
  await vi.advanceTimersByTimeAsync(100_000);
  page.send('desensitization:progress', { requestId: item.detectRequestId!, type: 'heartbeat' });
  await vi.advanceTimersByTimeAsync(100_000);
  expect(item.detectStatus).toBe('detecting');
  await vi.advanceTimersByTimeAsync(40_000);
  expect(page.calls('desensitization:cancel')).toHaveLength(1);
  expect(item.detectError).toContain('识别长时间无进展');
});

async function reviewed(page: ReturnType<typeof startPage>, detected: DetectOnlyResult): Promise<BatchItem> {
  const [item] = listed('甲.docx');
  const done = useDetectionQueue().enqueue([item]);
  (await page.next(DETECT)).answer(detected);
  await done;
  return item;
}

test('adding types restores what was hidden at once, and searches for them all', async () => {
  const page = startPage();
  useEntityScope().setTypeEnabled('phone', false);
  const item = await reviewed(page, result([found('张建国')]));
  hide(item, '张建国');
  const further = useFurtherRecognition();

  const done = further.addEntityTypes(item, ['name', 'phone']);
  const { request, answer } = await page.next(DETECT);
  expect(liveTexts(item)).toEqual(['张建国']);
  expect(request.enabledRules).toEqual(expect.arrayContaining(['name', 'phone']));
  answer(result([found('张建国'), found('李小明'), found('13812345678', 'mobile')]));
  await done;
  expect(liveTexts(item)).toEqual(['张建国', '李小明', '13812345678']);
  expect(further.addTypeStatusOf(item)?.text).toBe('已恢复1处，新增识别2处');
  expect(useEntityScope().selectedTypeIds).toContain('phone');
});

test('pictures are offered for reading although a face was found in one; a second press cancels', async () => {
  const page = startPage();
  useContentNotice();
  const picture = { path: 'word/media/image1.png', width: 9, height: 9 };
  const docxImageScan = { count: 1, candidates: [{ ...picture, size: 9 }] };
  const face = { ...picture, lines: [{ text: '', bbox: [], type: 'face' }] };
  const item = await reviewed(page, result([found('张建国')], { docxImageScan, ocrImageInfos: [face] }));
  await expect.poll(() => useConfirmStore().active?.title).toBe('尝试识别图片文字 Beta？');
  useConfirmStore().confirm();

  const further = useFurtherRecognition();
  const first = await page.next(PICTURES);
  expect(first.request.enabledRules).toContain('visual_face');
  const cancelled = further.recognizeDocxImages(item);
  first.answer({ success: false, canceled: true, error: '' });
  await cancelled;
  expect(item.docxImageScan).toMatchObject({ status: 'canceled', recognized: false });

  const done = further.recognizeDocxImages(item);
  const originalText = `${TEXT}\n[图片OCR] 王芳`;
  const matches = [{ ...found('王芳', 'name_cn', originalText), meta: { region: 'image_ocr' } }];
  (await page.next(PICTURES)).answer({
    ...result(matches, { originalText }),
    success: true,
    docxStructuredInput: null,
    canonicalDocument: null,
  });
  await done;
  await nextTick();
  expect(liveTexts(item)).toEqual(['张建国', '王芳']);
  expect(page.toasts().at(-1)).toMatch(/已补充 1 条.*印章和签名请自行查看并框选$/);
  expect(useConfirmStore().active).toBeNull();
});

test('a check for faces in a Word file looks at its pictures', async () => {
  const page = startPage();
  const picture = { path: 'word/media/image1.png', width: 9, height: 9 };
  const docxImageScan = { count: 1, candidates: [{ ...picture, size: 9 }] };
  const item = await reviewed(page, result([found('张建国')], { docxImageScan }));
  const done = useFurtherRecognition().addEntityTypes(item, ['face']);
  const { request, answer } = await page.next(PICTURES);
  expect(request.enabledRules).toEqual(expect.arrayContaining(['visual_face', 'phone']));
  const originalText = `${TEXT}\n[图片OCR] 王芳`;
  const matches = [{ ...found('王芳', 'name_cn', originalText), meta: { region: 'image_ocr' } }];
  answer({
    ...result(matches, { originalText }),
    success: true,
    docxStructuredInput: null,
    canonicalDocument: null,
  });
  await done;
  expect([liveTexts(item), item.docxImageScan.recognized]).toEqual([['张建国', '王芳'], true]);
});

test('a picture that is read explains the text beside it, and later searches read it too', async () => {
  const page = startPage();
  const picture = { path: 'word/media/image1.png', width: 9, height: 9 };
  const docxImageScan = { count: 1, candidates: [{ ...picture, size: 9 }] };
  const item = await reviewed(page, result([found('张建国'), found('李小明')], { docxImageScan }));
  useActiveReview().editFindings(item, (draft) => ({
    ...draft,
    entities: draft.entities.map((entity) =>
      entity.text === '李小明' ? { ...entity, deleted: true } : entity,
    ),
  }));
  const originalText = `${TEXT}\n[图片OCR] 王芳 A1234567`;
  const inPicture = (text: string, type?: string) => ({
    ...found(text, type, originalText),
    meta: { region: 'image_ocr' },
  });
  const answerWith = async (matches: PIIMatch[]) =>
    (await page.next(PICTURES)).answer({
      ...result(matches, { originalText, docxImageScan }),
      success: true,
      docxStructuredInput: null,
      canonicalDocument: null,
    });
  const further = useFurtherRecognition();
  const reading = further.recognizeDocxImages(item);
  const inText = [found('张建国'), found('被告李小明'), found('13812345678', 'bank_card')];
  await answerWith([...inText, inPicture('王芳')]);
  await reading;
  expect(liveTexts(item)).toEqual(['张建国', '13812345678', '王芳']);

  const adding = further.addEntityTypes(item, ['cert_no']);
  await answerWith([...inText, inPicture('王芳'), inPicture('A1234567', 'cert_no')]);
  await adding;
  expect(liveTexts(item)).toEqual(['张建国', '13812345678', '王芳', 'A1234567']);
});

test('a search for signatures says when it has failed, and one that succeeds takes the warning back', async () => {
  const page = startPage();
  const file = { name: '签字页.png', size: 1, type: '.png', sourceRef: { id: 'a', fileName: '签字页.png' } };
  useDocuments().reviewing = true;
  const [item] = useDocuments().add([createBatchItem(file, 'image')]);
  item.detectStatus = 'ready';
  useActiveReview().takeFindings(item, [], { isFinal: true });
  const further = useFurtherRecognition();
  for (const [uncheckedVisualTypes, note] of [
    [['signature'], '手写签名自动检查未完成'],
    [undefined, ''],
  ] as const) {
    const done = further.addEntityTypes(item, ['signature']);
    (await page.next(DETECT)).answer(
      result([], { uncheckedVisualTypes: uncheckedVisualTypes && [...uncheckedVisualTypes] }),
    );
    await done;
    expect(uncheckedNoteOf(item)).toContain(note);
    expect([item.pages.uncheckedVisualTypes.length > 0, !further.addTypeStatusOf(item)]).toEqual([
      note !== '',
      note !== '',
    ]);
  }
  expect(page.toasts()).toEqual([expect.stringContaining('手写签名自动检查未完成')]);
});
