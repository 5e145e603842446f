import type { OfficeServices } from '../engine/pipeline-services.ts';
import { DocxCompatibilityError } from './docx-error.ts';
import { DocxPipeline, type DocxPipelineOptions } from './docx-pipeline.ts';
import { extractDocxText } from './docx-text.ts';

/** What the start-up code plugs into the engine. Without an OCR the pictures count as unread. */
export function createOfficeServices(options: DocxPipelineOptions = {}): OfficeServices {
  return {
    createDocxPipeline: (engine) => new DocxPipeline(engine, options),
    extractDocxText,
    docxCompatibilityCode: (error) => (error instanceof DocxCompatibilityError ? error.code : undefined),
  };
}
