// The document that the masks are written into: the one that was read, or one unit with the reviewed text when that
// one can't be trusted to hold it all.

import { canonicalTextCoverage } from '#main/canonical/sidecar/canonical-merge.ts';
import {
  CANONICAL_SIDECAR_VERSION,
  type CanonicalDocumentSidecar,
  type CanonicalSidecarPage,
  type CanonicalSidecarUnit,
} from '#shared/pdf/canonical-sidecar.ts';
import type { MarkdownExportRequest } from '../records/export-request.ts';

/** Says that the document has no pages of its own. */
const FALLBACK_CONTRACT = 'markdown-export-fallback';

const MIN_COVERAGE = 0.98;
const FILE_TYPES = {
  docx: 'docx',
  image: 'image',
  'scanned-pdf': 'scanned_pdf',
  'mixed-pdf': 'mixed',
  'text-pdf': 'pdf',
} as const;
const ADAPTERS: Readonly<Record<string, string>> = {
  docx: 'docx-structured-input',
  pdf: 'canonical-text-pdf',
};
const PAGE_SPACES: Readonly<Record<string, string>> = { docx: 'docx_text', image: 'image' };
const PICTURE_TYPES: ReadonlySet<string> = new Set(['image', 'scanned_pdf']);

export type DocumentSource = Pick<
  MarkdownExportRequest,
  'sourceKind' | 'fileName' | 'originalText' | 'canonicalDocument'
>;

export function workingDocument(source: DocumentSource): CanonicalDocumentSidecar {
  const { canonicalDocument: document, sourceKind, originalText } = source;
  if (!document?.units?.length || !hasDistinctUnits(document.units)) return flatDocument(source);
  const isCovered =
    sourceKind === 'docx' || !originalText || canonicalTextCoverage(document, originalText) >= MIN_COVERAGE;
  return isCovered ? withoutCopiedText(document) : flatDocument(source);
}

/** A mask is written by unit id: a second unit of that id would keep its text. */
function hasDistinctUnits(units: readonly CanonicalSidecarUnit[]): boolean {
  return new Set(units.map(({ unitId }) => unitId)).size === units.length;
}

/** What else repeats the document's texts isn't masked, so it doesn't come along. */
function withoutCopiedText({
  offsetMap: _offsets,
  watermarks: _watermarks,
  pdfRegionEvidence: _evidence,
  ...document
}: CanonicalDocumentSidecar): CanonicalDocumentSidecar {
  const units = document.units.map(({ offsetMap: _unitOffsets, context: _neighbours, ...unit }) => unit);
  return { ...document, units };
}

function flatDocument({ sourceKind, fileName, originalText }: DocumentSource): CanonicalDocumentSidecar {
  const fileType = FILE_TYPES[sourceKind];
  return {
    schemaVersion: CANONICAL_SIDECAR_VERSION,
    fileName,
    fileType,
    text: originalText,
    units: originalText ? [flatUnit(originalText, sourceKind === 'docx' ? 'docx_text' : 'pdf_text')] : [],
    pages: originalText ? [flatPage(fileType)] : [],
    extractionMeta: {
      // The same input gives the same document.
      builtAt: new Date(0).toISOString(),
      builderVersion: 'markdown-anchor-first-1',
      adapter: ADAPTERS[fileType] ?? 'pdf-ocr-pages',
      sourceContracts: [FALLBACK_CONTRACT],
    },
  };
}

function flatUnit(text: string, coordinateSpace: string): CanonicalSidecarUnit {
  const unitId = 'markdown-flat-source-1';
  const { length: end } = text;
  return {
    unitId,
    order: 0,
    text,
    kind: 'plain_text',
    sourceRegion: 'body',
    globalStart: 0,
    globalEnd: end,
    pageNumber: 1,
    anchors: [{ anchorId: `${unitId}-anchor`, status: 'ok', coordinateSpace, pageNumber: 1, start: 0, end }],
    quality: { source: 'manual' },
  };
}

function flatPage(fileType: string): CanonicalSidecarPage {
  return {
    pageId: 'markdown-flat-page-1',
    pageNumber: 1,
    assetType: PICTURE_TYPES.has(fileType) ? 'rendered_page' : 'source_image',
    coordinateSpace: PAGE_SPACES[fileType] ?? 'pdf_text',
  };
}
