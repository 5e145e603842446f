import { fromPdfTextExtraction } from '#main/canonical/sidecar/from-pdf-text.ts';
import { taskMetrics } from '#main/engine/diagnostic-counters.ts';
import { detectRunningHeadersFooters } from '#main/pdf/text/running-headers-footers.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';
import { PDF_SOURCE_PIPELINE_VERSION } from '#shared/pdf/page-geometry.ts';
import type { PdfSourcePage } from '#shared/pdf/source-page.ts';
import type { StructureProjection } from '#shared/pdf/structure-projection.ts';
import type { PdfText } from './pdf-text.ts';

const A4 = { width: 595, height: 842 };

export function buildCanonicalDocument(
  fileName: string,
  { text, pages }: PdfText,
  hasPictures: boolean,
): CanonicalDocumentSidecar {
  return fromPdfTextExtraction({
    fileName,
    fileType: hasPictures ? 'mixed' : 'pdf',
    fullText: text,
    pageTexts: pages,
  });
}

/** Adds what only analysed pages know: their watermarks, their doubts, their running headers and footers. */
export function withPageSources(
  document: CanonicalDocumentSidecar,
  pages: readonly PdfSourcePage[],
  bufferHash: string,
): CanonicalDocumentSidecar {
  const warnings = pages.flatMap(({ pageNumber, sourceWarnings }) =>
    sourceWarnings.map((warning) => `page-${pageNumber}:${warning}`),
  );
  return {
    ...document,
    extractionMeta: { ...document.extractionMeta, pdfSourceVersion: PDF_SOURCE_PIPELINE_VERSION },
    watermarks: { version: 1, format: 'pdf', pages: pages.flatMap((page) => page.watermarks ?? []) },
    warnings: [...new Set(warnings)],
    structureProjection: projectStructure(pages, bufferHash),
  };
}

function projectStructure(pages: readonly PdfSourcePage[], bufferHash: string): StructureProjection {
  const bandPages = pages.map(({ pageNumber, pageWidth, pageHeight, textBlocks }) => ({
    pageNumber,
    pageWidth: pageWidth || A4.width,
    pageHeight: pageHeight || A4.height,
    blocks: textBlocks.map(({ sourceId, textStart = 0, text, x, y, width, height, fontHeight = 0 }) => ({
      unitId: sourceId ?? `p${pageNumber}:${textStart}`,
      text,
      x,
      y,
      width,
      height,
      fontSize: fontHeight,
    })),
  }));
  const projection = detectRunningHeadersFooters(bandPages, bufferHash);
  const regions = projection.pages.flatMap((page) => page.regions);
  const regionsByKind: Record<string, number> = {};
  for (const { kind } of regions) regionsByKind[kind] = (regionsByKind[kind] ?? 0) + 1;
  const repeatPatternHits = regions.filter(({ lineage }) => lineage === 'repeat-pattern').length;
  taskMetrics.recordStructureProjection({
    pages: pages.length,
    regionsByKind,
    repeatPatternHits,
    positionBandOnlyHits: regions.length - repeatPatternHits,
    belowThresholdDropped: 0,
  });
  return projection;
}
