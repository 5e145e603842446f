// One PDF on its way through the text pipeline.
import type { StrategyRouter } from '#main/engine/routing/document-type-router.ts';
import type { StageEngine } from '#main/engine/stages.ts';
import type { createPdfRenderClient } from '#main/pdf/render/pdf-render-client.ts';
import type { PdfOptions } from '#main/pipelines/document-options.ts';
import type { PipelineProgress } from '#main/pipelines/pipeline-events.ts';
import { isAbortError, TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';

/** What the search in the text needs of the task. */
export interface TextPdfEngine extends StageEngine {
  readonly router: StrategyRouter;
}

export interface TextPdfRun {
  engine: TextPdfEngine;
  bytes: Uint8Array;
  /** Without its folder. */
  fileName: string;
  options: PdfOptions;
  startedAt: number;
  /** For one stage after another. */
  createRenderClient: typeof createPdfRenderClient;
  /** The type is "page" unless the event names another. */
  report(progress: Partial<PipelineProgress>): void;
}

export function throwIfCancelled({ options }: Pick<TextPdfRun, 'options'>): void {
  throwIfAborted(options.cancelSignal, TASK_CANCELLED_TEXT);
}

/** For a step whose failure the run outlives: a cancellation still ends it. */
export function passOnCancellation(run: Pick<TextPdfRun, 'options'>, error: unknown): void {
  throwIfCancelled(run);
  if (isAbortError(error)) throw error;
}

export const elapsedOf = ({ startedAt }: Pick<TextPdfRun, 'startedAt'>): number =>
  Math.max(0, Date.now() - startedAt);
