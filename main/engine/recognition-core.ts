import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { DocumentType } from '#shared/document-type.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { NerProgressCallback } from './ner/ner-direct.ts';
import type { DocumentTypeDetection, StrategyRouter } from './routing/document-type-router.ts';
import type { DetectionStrategy } from './strategies/base-strategy.ts';

export interface RecognitionRequest {
  text: string;
  fileName: string;
  /** As the user confirmed it. */
  overrideDocType?: DocumentType;
  /** For the text of a spreadsheet. */
  isTable?: boolean;
  cancelSignal?: AbortSignal;
  onProgress?: NerProgressCallback;
}

export interface RecognitionResult {
  strategy: DetectionStrategy;
  detection: DocumentTypeDetection;
  matches: PIIMatch[];
}

/** The first step of every reading of a whole text: it chooses the strategy and runs it. */
export class TextRecognitionCore {
  private readonly router: StrategyRouter;

  constructor(router: StrategyRouter) {
    this.router = router;
  }

  async recognize(request: RecognitionRequest): Promise<RecognitionResult> {
    const { text, fileName, overrideDocType, isTable, cancelSignal, onProgress } = request;
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    const { strategy, detection } = this.router.selectStrategy(text, fileName, overrideDocType);
    const context = { isTable, cancelSignal, onNerProgress: onProgress };
    const matches = strategy.processAsync
      ? await strategy.processAsync(text, context)
      : strategy.process(text, context);
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    return { strategy, detection, matches };
  }
}
