// What detection has not looked at in a PDF file or a picture, so that a lack of findings there means nothing.
import { type BatchItem, pageDraftOf } from './batch-item.ts';
import { unreadPagesOf } from './page-reading.ts';

const MARK_NAMES = { seal: '印章', signature: '手写签名' };

export const unreadKeptPagesOf = (item: BatchItem): number[] =>
  unreadPagesOf(item.pages, pageDraftOf(item)?.deletedPageNumbers);

export const lacksSealCheck = ({ pages }: BatchItem): boolean => pages.sealProgress?.status === 'deferred';

function uncheckedPictureNoteOf({ pages }: BatchItem): string {
  const names = pages.uncheckedVisualTypes.map((type) => MARK_NAMES[type]).join('、');
  return names && `${names}自动检查未完成，请以人工检查结果为准`;
}

/** Empty when all was looked at. */
export function uncheckedNoteOf(item: BatchItem): string {
  const unread = unreadKeptPagesOf(item).length;
  if (unread > 0) return `仍有 ${unread} 页目标 OCR 未完成；请核对未识别范围`;
  return lacksSealCheck(item) ? '印章自动检查未完成，请以人工检查结果为准' : uncheckedPictureNoteOf(item);
}
