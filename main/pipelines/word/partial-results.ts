// What the page is shown while the recognition still runs.

import type { NerProgressCallback } from '#main/engine/ner/ner-direct.ts';
import {
  docxRegionForOffset,
  type ScannedDocxText,
  withoutLinePrefixes,
} from '#main/office/reading/scanned-text.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import { detectionStageMessage } from '#shared/docx/detection-stage.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { PipelinePageCallback } from '../pipeline-events.ts';

const EMISSION_PAUSE_MS = 200;
/** The page works through all that it shows whenever more comes, and would answer nobody in between. */
const PAUSE_PER_FINDING_MS = 0.5;

export interface PartialResultsOptions {
  scanned: ScannedDocxText;
  onPageProcessed: PipelinePageCallback;
  applyWorkspaceForceSkip: (matches: PIIMatch[]) => PIIMatch[];
  cancelSignal?: AbortSignal;
}

export class DocxPartialResults {
  readonly #options: PartialResultsOptions;
  /** The recogniser reports again what it has reviewed; the page needs it once, and the result tells the rest. */
  readonly #known = new Set<string>();
  #pending: PIIMatch[] = [];
  #lastEmission: number | undefined;
  #hasSentText = false;

  constructor(options: PartialResultsOptions) {
    this.#options = options;
  }

  /** Collects what the recogniser reports and passes it on a few times a second, and more seldom the more there is. */
  readonly onRecognized: NerProgressCallback = async ({ matches, processedTextEnd, totalTextLength }) => {
    for (const match of matches) {
      const key = `${match.type}:${match.position.start}:${match.position.end}`;
      if (this.#known.has(key)) continue;
      this.#known.add(key);
      this.#pending.push(match);
    }
    const now = Date.now();
    const pause = EMISSION_PAUSE_MS + PAUSE_PER_FINDING_MS * this.#known.size;
    const isDue = this.#lastEmission === undefined || now - this.#lastEmission >= pause;
    if (!isDue && processedTextEnd < totalTextLength) return;
    this.#lastEmission = now;
    const { scanned, applyWorkspaceForceSkip } = this.#options;
    const found = withoutLinePrefixes(applyWorkspaceForceSkip(this.#pending), scanned).map((match) => ({
      ...match,
      meta: { ...match.meta, region: docxRegionForOffset(match.position.start, scanned) },
    }));
    this.#pending = [];
    await this.#emit('text', found, {
      processedTextEnd,
      totalTextLength,
      message: detectionStageMessage('text', processedTextEnd, totalTextLength),
    });
  };

  /** The findings come again with the result, so a page that can't take them now loses nothing. */
  async showTables(matches: PIIMatch[]): Promise<void> {
    if (matches.length === 0) return;
    const message = detectionStageMessage('table');
    try {
      await this.#emit('table', this.#options.applyWorkspaceForceSkip(matches), { message });
    } catch (error) {
      if (isAbortError(error)) throw error;
    }
  }

  async #emit(stage: string, matches: PIIMatch[], more: object): Promise<void> {
    const { scanned, onPageProcessed, cancelSignal } = this.#options;
    throwIfAborted(cancelSignal, TASK_CANCELLED_TEXT);
    const originalText = this.#hasSentText ? {} : { originalText: scanned.text };
    this.#hasSentText = true;
    await onPageProcessed({
      phase: 'docx_progress',
      stage,
      pageNumber: 1,
      ...originalText,
      matches,
      ...more,
    });
  }
}
