import { NOTHING_READ, UNCLEAR_PICTURE, unreadPagesOf } from '#renderer/workbench/documents/page-reading.ts';
import { type DetectionReader, keepResultText, marksToCheck } from './detection-reader.ts';

export const IMAGE_READER: DetectionReader = {
  startMessage: '正在获取并识别全部图片内容',
  doneMessage: '已完成辅助识别，您可以开启人工核查',

  begin(item, { enabledRules }) {
    const { retryCount } = item.pages;
    item.pages = {
      ...NOTHING_READ,
      uncheckedVisualTypes: marksToCheck(enabledRules),
      retryCount: unreadPagesOf(item.pages).length > 0 ? retryCount + 1 : 0,
    };
    return {};
  },

  takeProgress(item, { type, message, currentPage = 0, totalPages, previewBBoxes = [] }) {
    item.streamMessage = message || item.streamMessage;
    if (totalPages) {
      item.pages = {
        ...item.pages,
        stream: { processed: currentPage, total: totalPages, isSupplement: false },
      };
    }
    // The file has opened, so the picture can be looked at. A long one shows what its first parts hold meanwhile.
    if (previewBBoxes.length === 0) return type === 'page' ? [] : null;
    return previewBBoxes.map(({ type, text, x, y, width, height }) => ({
      type,
      original: text,
      masked: '***',
      position: { start: 0, end: 0 },
      confidence: 1,
      pageNumber: 1,
      meta: { bbox: { x, y, width, height } },
    }));
  },

  takePage: () => null,

  takeResult(item, result) {
    const { pdfOcrOutcome, uncheckedVisualTypes = [] } = result;
    // Only a picture that could not be read well says how it was read.
    item.pages = { ...(pdfOcrOutcome ? UNCLEAR_PICTURE : NOTHING_READ), uncheckedVisualTypes };
    return keepResultText(item, result);
  },

  keepsPartialResult: () => false,
  unread: ({ pages }) => ({ ...pages, targetPages: [1] }),
};
