import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { NerProgressCallback } from './ner/ner-direct.ts';
import type { DocumentType, DocumentTypeDetection, StrategyRouter } from './routing/document-type-router.ts';
import type { DetectionStrategy } from './strategies/base-strategy.ts';

export interface RecognitionRequest {
  text: string;
  fileName: string;
  /** As the user confirmed it. */
  overrideDocType?: DocumentType;
  routeHint?: string;
  cancelSignal?: AbortSignal;
  onProgress?: NerProgressCallback;
}

export interface RecognitionResult {
  strategy: DetectionStrategy;
  detection: DocumentTypeDetection;
  /** With positions in the text as it was given. */
  matches: PIIMatch[];
}

/** Brings a text into the script that the rules are written in, and the findings back to the text as it was. */
export interface LanguageAdapter {
  normalize(text: string): { text: string; isTraditional: boolean };
  restore(matches: PIIMatch[], rawText: string): PIIMatch[];
}

export type CancellationCheck = (signal?: AbortSignal) => void;

/** The first step of every reading of a whole text: it chooses the strategy and runs it. */
export class TextRecognitionCore {
  private readonly router: StrategyRouter;
  private readonly language: LanguageAdapter;
  private readonly throwIfCancelled: CancellationCheck;

  constructor(router: StrategyRouter, language: LanguageAdapter, throwIfCancelled: CancellationCheck) {
    this.router = router;
    this.language = language;
    this.throwIfCancelled = throwIfCancelled;
  }

  async recognize(request: RecognitionRequest): Promise<RecognitionResult> {
    const { text: rawText, fileName, overrideDocType, routeHint, cancelSignal, onProgress } = request;
    this.throwIfCancelled(cancelSignal);
    const { strategy, detection } = this.router.selectStrategy(rawText, fileName, overrideDocType);
    const { text, isTraditional } = this.language.normalize(rawText);
    const context = {
      fileName,
      fullText: text,
      documentType: detection.type,
      routeHint,
      cancelSignal,
      onNerProgress: onProgress,
    };
    const matches = strategy.processAsync
      ? await strategy.processAsync(text, context)
      : strategy.process(text, context);
    this.throwIfCancelled(cancelSignal);
    return {
      strategy,
      detection,
      matches: isTraditional ? this.language.restore(matches, rawText) : matches,
    };
  }
}
