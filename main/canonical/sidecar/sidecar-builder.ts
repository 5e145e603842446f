// The canonical document that a detection result carries, one builder for each kind of input.
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { fromDocxStructuredInput } from './from-docx.ts';
import { fromImageCanonicalText } from './from-image.ts';
import { fromPdfOcrPages } from './from-pdf-ocr.ts';
import { fromPdfTextExtraction } from './from-pdf-text.ts';

export interface CanonicalSidecarSummary {
  /**
   * Copied from the sidecar, so a summary can be read without loading the full document text.
   */
  schemaVersion: string;
  fileType: string;
  /**
   * Counted in UTF-16 code units, as string offsets are, so a character outside the basic plane
   * counts as two.
   */
  textLength: number;
  unitCount: number;
  anchorCount: number;
  /**
   * Zero when the sidecar carries no list of pages, which is optional.
   */
  pageCount: number;
}

/**
 * Anchors are summed over the units: three units with 2, 0 and 1 anchors give 3, while unitCount
 * stays 3 whatever they hold.
 */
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
  // writeFile doesn't create folders, so the parent has to exist first; with recursive set, one
  // that is there already is no error.
  await mkdir(dirname(path), { recursive: true });
  // An existing file at the path is replaced.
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
