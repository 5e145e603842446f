// The process that analyses and draws the pages of one PDF.
import { startPdfRenderWorker } from '#main/pdf/render/pdf-render-worker.ts';
import { parentPort } from '#platform/utility-process.ts';

startPdfRenderWorker(process.connected ? parentPort : undefined);
