// The canonical document that a detection result carries, one builder for each kind of input.
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { CanonicalDocumentSidecar } from '../../src/shared/pdf/canonical-sidecar.ts';
import type { CanonicalSidecarSummary } from '../engine/pipeline-services.ts';
import { fromDocxStructuredInput } from './sidecar-docx.ts';
import { fromImageCanonicalText } from './sidecar-image.ts';
import { fromPdfOcrPages } from './sidecar-pdf-ocr.ts';
import { fromPdfTextExtraction } from './sidecar-pdf-text.ts';

function summarize(sidecar: CanonicalDocumentSidecar): CanonicalSidecarSummary {
  return {
    schemaVersion: sidecar.schemaVersion,
    fileType: sidecar.fileType,
    textLength: sidecar.text.length,
    unitCount: sidecar.units.length,
    anchorCount: sidecar.units.reduce((count, unit) => count + unit.anchors.length, 0),
    pageCount: sidecar.pages?.length ?? 0,
  };
}

async function save(sidecar: CanonicalDocumentSidecar, path: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, JSON.stringify(sidecar, null, 2), 'utf8');
}

export const CanonicalDocumentBuilder = {
  fromDocxStructuredInput,
  fromImageCanonicalText,
  fromPdfTextExtraction,
  fromPdfOcrPages,
  summarize,
  save,
};
