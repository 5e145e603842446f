import { expect, test } from 'vitest';
import { createExcelReviewDraft } from '#renderer/views/sheet-review/draft/review-draft.ts';
import { startPage } from '#tests/helpers/workbench-page.ts';
import {
  type BatchItem,
  createBatchItem,
  NO_IMAGE_SCAN,
  type ReviewableKind,
} from '../documents/batch-item.ts';
import { NOTHING_READ, UNREAD_PICTURE } from '../documents/page-reading.ts';
import { kindOf } from './document-kinds.ts';
import { batchItemStatusText, railDocumentOf } from './item-facts.ts';

const emptyDraftOf = (item: BatchItem) =>
  kindOf(item).emptyDraft(item, { profile: null, mode: 'default_star' });
const PICTURES = { docxImageScan: { ...NO_IMAGE_SCAN, count: 2 } };
const unfound = (...types: BatchItem['pages']['uncheckedVisualTypes']): Partial<BatchItem> => ({
  pages: { ...NOTHING_READ, uncheckedVisualTypes: types },
});

test.each<[ReviewableKind, Partial<BatchItem>, string[]]>([
  ['docx', PICTURES, ['2 张图片尚未识别']],
  ['docx', { ...PICTURES, hasOnlyRules: true }, ['2 张图片尚未识别', '仅按规则查找']],
  ['markdown', { missingRulePacks: ['金融'] }, ['能力包 金融 无法读取']],
  [
    'excel',
    { reviewDraft: { ...createExcelReviewDraft(), automaticDetectionIncomplete: true } },
    ['未自动识别'],
  ],
  ['image', { pages: UNREAD_PICTURE }, ['图片文字未能识别']],
  ['image', unfound('seal', 'signature'), ['印章、手写签名自动检查未完成']],
  [
    'pdf',
    { pages: { ...unfound('face').pages!, sealProgress: { status: 'deferred', completedPageNumbers: [] } } },
    ['印章、人脸自动检查未完成'],
  ],
])('the rail warns of all that detection has not looked at in a %s document', (kind, changes, notes) => {
  startPage();
  const item = createBatchItem({ name: 'a', size: 1, type: '' }, kind);
  Object.assign(item, { detectStatus: 'ready', reviewDraft: emptyDraftOf(item) });
  expect([batchItemStatusText(item), railDocumentOf(item, true).warning]).toEqual(['可人工审查', false]);
  Object.assign(item, changes);
  for (const note of notes) expect(batchItemStatusText(item)).toContain(note);
  expect(railDocumentOf(item, true).warning).toBe(true);
});

test('pictures that the export removes need no reading', () => {
  startPage();
  const item = createBatchItem({ name: 'a', size: 1, type: '' }, 'docx');
  const reviewDraft = { ...emptyDraftOf(item), removeImages: true };
  Object.assign(item, { ...PICTURES, detectStatus: 'ready', reviewDraft });
  expect(batchItemStatusText(item)).toBe('可人工审查');
});
