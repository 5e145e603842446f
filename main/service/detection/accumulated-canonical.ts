// A PDF is read in several runs, each over some of its pages. What they found of its structure and text is kept
// together until the source is released, because the export works on the whole document.

import { sha256 } from '#main/base/sha256.ts';
import {
  mergeAccumulatedPdfOcrCanonical,
  mergeCanonicalDocumentsByPage,
  protectedPages,
} from '#main/canonical/sidecar/canonical-merge.ts';
import { CanonicalDocumentBuilder } from '#main/canonical/sidecar/sidecar-builder.ts';
import type { StoredOcrPage } from '#main/ocr/pages/ocr-data-cache.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import type { ServiceState } from '../service-state.ts';

export interface CanonicalRun {
  document: CanonicalDocumentSidecar | undefined;
  sourceId: string;
  bytes: Buffer;
  fileName: string;
  /** PDF only: the recognised pages of the source, and those that this run had to recognise. */
  ocrPages?: StoredOcrPage[];
  recognizedPages?: ReadonlySet<number>;
}

/** Marks the document with the content from which it was read. */
export function withReviewSource(
  document: CanonicalDocumentSidecar,
  bytes: Uint8Array,
): CanonicalDocumentSidecar {
  const sourceSha256 = sha256(bytes);
  return { ...document, reviewSource: { version: 1, sourceSha256 } };
}

/** The canonical document of the source after this run. */
export function accumulateCanonicalDocument(
  { registry, canonicalDocumentsBySource }: Pick<ServiceState, 'registry' | 'canonicalDocumentsBySource'>,
  run: CanonicalRun,
): CanonicalDocumentSidecar | undefined {
  const stored = canonicalDocumentsBySource.get(run.sourceId);
  const replacePageNumbers = pagesToReplace(run);
  const document = addRecognizedPages(run, stored, replacePageNumbers);
  if (!run.sourceId || !document?.units.length) return document && withReviewSource(document, run.bytes);
  const merged = mergeCanonicalDocumentsByPage(stored, document, { replacePageNumbers }) ?? document;
  const marked = withReviewSource(merged, run.bytes);
  // Released meanwhile: nobody would take it out again.
  if (registry.get(run.sourceId)) canonicalDocumentsBySource.set(run.sourceId, marked);
  return marked;
}

function pagesToReplace({ document, ocrPages = [], recognizedPages }: CanonicalRun): number[] {
  const known = [...new Set(ocrPages.map(({ pageNumber }) => pageNumber).filter((page) => page > 0))];
  known.sort((a, b) => a - b);
  return document?.fileType === 'scanned_pdf' ? known : known.filter((page) => recognizedPages?.has(page));
}

function addRecognizedPages(
  { document, fileName, ocrPages }: CanonicalRun,
  stored: CanonicalDocumentSidecar | undefined,
  replacePageNumbers: number[],
): CanonicalDocumentSidecar | undefined {
  // Analysed pages keep their own text, which is nearly all of a long document.
  const analysed = new Set([...protectedPages(document), ...protectedPages(stored)]);
  const pages = ocrPages?.filter(({ pageNumber }) => !analysed.has(pageNumber)) ?? [];
  if (pages.length === 0) return document;
  const recognized = CanonicalDocumentBuilder.fromPdfOcrPages({
    fileName,
    fileType: document?.fileType === 'scanned_pdf' ? 'scanned_pdf' : 'mixed',
    pages: pages.map((page) => ({ ...page, lines: page.lines ?? [] })) as Parameters<
      typeof CanonicalDocumentBuilder.fromPdfOcrPages
    >[0]['pages'][number][],
  });
  const options = { replacePageNumbers, protectedDocument: stored };
  return mergeAccumulatedPdfOcrCanonical(document, recognized, options) ?? undefined;
}
