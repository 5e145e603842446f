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
  /** With positions in the text as it was given. */
  matches: PIIMatch[];
}

/**
 * Brings a text into the script of the rules, and the findings back to the text as it was. For callers outside the
 * application: its own strategies read both scripts.
 */
export interface LanguageAdapter {
  normalize(text: string): { text: string; isTraditional: boolean };
  restore(matches: PIIMatch[], rawText: string): PIIMatch[];
}

const UNCHANGED: LanguageAdapter = {
  normalize: (text) => ({ text, isTraditional: false }),
  restore: (matches) => matches,
};

/** The first step of every reading of a whole text: it chooses the strategy and runs it. */
export class TextRecognitionCore {
  private readonly router: StrategyRouter;
  private readonly language: LanguageAdapter;

  constructor(router: StrategyRouter, language = UNCHANGED) {
    this.router = router;
    this.language = language;
  }

  async recognize(request: RecognitionRequest): Promise<RecognitionResult> {
    const { text: rawText, fileName, overrideDocType, isTable, cancelSignal, onProgress } = request;
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    const { strategy, detection } = this.router.selectStrategy(rawText, fileName, overrideDocType);
    const { text, isTraditional } = this.language.normalize(rawText);
    const context = { isTable, cancelSignal, onNerProgress: onProgress };
    const matches = strategy.processAsync
      ? await strategy.processAsync(text, context)
      : strategy.process(text, context);
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    return {
      strategy,
      detection,
      matches: isTraditional ? this.language.restore(matches, rawText) : matches,
    };
  }
}
