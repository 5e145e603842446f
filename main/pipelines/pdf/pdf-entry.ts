// Which way a PDF goes.
import { environment } from '#platform/environment.ts';
import { TASK_CANCELLED_TEXT, throwIfAborted } from '#shared/abort-error.ts';
import type { PdfTask } from '../document-options.ts';
import type { PdfResult } from '../document-results.ts';
import type { EngineServices } from '../engine-services.ts';
import { processPdfByClass } from './old-road/old-road.ts';
import { type PdfEngine, TextPdfPipeline } from './text/text-pdf-pipeline.ts';

/** Every PDF takes the text pipeline, which has the pages and regions without text recognised. */
export async function processPdf(
  engine: PdfEngine,
  services: EngineServices,
  task: PdfTask,
): Promise<PdfResult> {
  const { bytes, fileName, onProgress, options } = task;
  throwIfAborted(options.cancelSignal, TASK_CANCELLED_TEXT);
  if (environment.MORVEK_PDF_PIPELINE === 'legacy') return processPdfByClass(engine, services, task);
  return new TextPdfPipeline(engine, services).processTextPdf(bytes, fileName, onProgress, options);
}
