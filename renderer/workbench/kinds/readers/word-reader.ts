import type { DesensitizationProgressEvent } from '#bridge/contract/detection.ts';
import { detectionStageMessage } from '#renderer/review/components/recognition/recognition-texts.ts';
import { NO_IMAGE_SCAN } from '#renderer/workbench/documents/batch-item.ts';
import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import { textOf } from '#shared/unknown-values.ts';
import { type DetectionReader, keepResultText } from './detection-reader.ts';

/** 正在识别敏感信息 · 已完成 40%；… */
const OWN_STAGE_LINE = /^正在.*?(?:识别敏感信息|检查表格|识别图片文字|完成识别检查)/;
const DETECTING_FROM_PERCENT = 28;
const FINISHING_FROM_PERCENT = 94;

function docxProgressText(
  { message = '', percent = 0 }: Pick<DesensitizationProgressEvent, 'message' | 'percent'>,
  hasDocumentText: boolean,
): string {
  if (OWN_STAGE_LINE.test(message)) return message;
  if (message.includes('图片')) return detectionStageMessage('image');
  if (percent >= FINISHING_FROM_PERCENT) return detectionStageMessage('finalize');
  return detectionStageMessage(percent >= DETECTING_FROM_PERCENT || hasDocumentText ? 'text' : 'read');
}

/** A face or a QR code that was found in a picture does not mean that its text was read. */
export const holdsText = ({ lines }: DocxOcrImageInfo) => lines.some(({ type }) => type === undefined);

export const WORD_READER: DetectionReader = {
  startMessage: detectionStageMessage('read'),
  doneMessage: detectionStageMessage('complete'),

  takeProgress(item, event) {
    item.streamMessage = docxProgressText(event, item.documentText !== '');
    return null;
  },

  takePage(item, event) {
    // The body comes first, to be read while the model starts. A second run already has more than that.
    if (event.phase === 'text_ready' && event.ocrText) {
      item.documentText ||= event.ocrText;
      return [];
    }
    if (event.phase !== 'docx_progress') return null;
    item.documentText = textOf(event.originalText) || item.documentText;
    item.streamStage = textOf(event.stage) || 'text';
    item.streamMessage = textOf(event.message) || detectionStageMessage('text');
    return item.documentText ? event.matches : null;
  },

  takeResult(item, result) {
    const recognized = result.ocrImageInfos.some(holdsText);
    item.hasHeaderFooter = result.hasHeaderFooter === true;
    item.docxStructuredInput = result.docxStructuredInput ?? null;
    item.docxImageScan = {
      ...NO_IMAGE_SCAN,
      ...result.docxImageScan,
      recognized,
      status: recognized ? 'done' : 'idle',
    };
    item.ocrImageInfos = result.ocrImageInfos;
    item.unexaminedContent = result.unexaminedContent ?? null;
    return keepResultText(item, result);
  },
};
