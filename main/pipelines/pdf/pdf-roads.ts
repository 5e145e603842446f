import { PdfTypeClassifier } from '#main/pdf/text/pdf-type-classifier.ts';
import type { EngineServices } from '../engine-services.ts';
import { type PdfRoads, rememberOcrAvailability } from './pdf-entry.ts';
import { ScannedPdfPipeline } from './scanned/scanned-pdf-pipeline.ts';
import type { ScannedPdfEngine } from './scanned/scanned-run.ts';
import { TextPdfPipeline } from './text/text-pdf-pipeline.ts';

export type TaskPdfRoads = PdfRoads & Pick<ScannedPdfPipeline, 'detectPdfSealsOnly'>;

export function createPdfRoads(engine: ScannedPdfEngine, services: EngineServices): TaskPdfRoads {
  const text = new TextPdfPipeline(engine, services);
  const scanned = new ScannedPdfPipeline(engine, services);
  return {
    pdfClassifier: new PdfTypeClassifier(),
    checkOcrAvailability: rememberOcrAvailability(() => services.ocr.runner.checkAvailability()),
    processTextPdf: (...request) => text.processTextPdf(...request),
    processScannedPdf: (...request) => scanned.processScannedPdf(...request),
    detectPdfSealsOnly: (...request) => scanned.detectPdfSealsOnly(...request),
  };
}
