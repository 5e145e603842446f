import { NOTHING_READ, UNCLEAR_PICTURE } from '#renderer/workbench/documents/page-reading.ts';
import { type DetectionReader, keepResultText } from './detection-reader.ts';

export const IMAGE_READER: DetectionReader = {
  startMessage: '正在获取并识别全部图片内容',
  doneMessage: '已完成辅助识别，您可以开启人工核查',

  takeProgress(item, { message, currentPage = 0, totalPages, previewBBoxes = [] }) {
    item.streamMessage = message || item.streamMessage;
    if (totalPages) {
      item.pages = {
        ...item.pages,
        stream: { processed: currentPage, total: totalPages, isSupplement: false },
      };
    }
    // A long picture shows what its first parts hold while the rest is read.
    if (previewBBoxes.length === 0) return null;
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

  takeResult(item, result) {
    const { pdfOcrOutcome, uncheckedVisualTypes = [] } = result;
    // Only a picture that could not be read well says how it was read.
    item.pages = { ...(pdfOcrOutcome ? UNCLEAR_PICTURE : NOTHING_READ), uncheckedVisualTypes };
    return keepResultText(item, result);
  },
};
