import { DocxCompatibilityError } from '#main/office/reading/docx-error.ts';
import { extractDocxText } from '#main/office/reading/docx-text.ts';
import type { OfficeServices } from '../pipeline-services.ts';
import { DocxPipeline, type DocxPipelineOptions } from './docx-pipeline.ts';

/** What the start-up code plugs into the engine. Without an OCR the pictures count as unread. */
export function createOfficeServices(options: DocxPipelineOptions = {}): OfficeServices {
  return {
    createDocxPipeline: (engine) => new DocxPipeline(engine, options),
    extractDocxText,
    docxCompatibilityCode: (error) => (error instanceof DocxCompatibilityError ? error.code : undefined),
  };
}
