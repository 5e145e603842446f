import { NO_IMAGE_SCAN } from '#renderer/workbench/documents/batch-item.ts';
import { detectionStageMessage } from '#shared/docx/detection-stage.ts';
import type { DocxOcrImageInfo } from '#shared/docx/pictures.ts';
import { textOf } from '#shared/unknown-values.ts';
import { type DetectionReader, IN_ONE_GO, keepResultText } from './detection-reader.ts';

/** A face or a QR code that was found in a picture does not mean that its text was read. */
export const holdsText = ({ lines }: DocxOcrImageInfo) => lines.some(({ type }) => type === undefined);

export const WORD_READER: DetectionReader = {
  ...IN_ONE_GO,
  startMessage: detectionStageMessage('read'),
  doneMessage: detectionStageMessage('complete'),

  takeProgress(item, event) {
    // A second run has the text already.
    if (event.stage === 'read' && item.documentText) item.streamStage = 'text';
    item.streamMessage = detectionStageMessage(item.streamStage);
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
