import { normalizeForMatch } from '#main/canonical/normalize-for-match.ts';
import { CanonicalDocumentBuilder } from '#main/canonical/sidecar/sidecar-builder.ts';
import {
  applyAddressLabelAnchors,
  resolveOverlappingNameMatches,
} from '#main/canonical/tables/table-text-reconcile.ts';
import {
  buildPdfPageMappingIndex,
  findPdfPageIndexForOffset,
  generateDefaultBboxForPage,
  normalizeForMatching,
  normalizeNumericConfusables,
  transformPointFromRotatedToOriginal,
} from '#main/canonical/tables/text-utilities.ts';
import { readMarkdownDocument } from '#main/markdown/markdown-thread.ts';
import { plugInPipelineServices } from '#main/pipelines/pipeline-services.ts';
import { createOfficeServices } from '#main/pipelines/word/office-services.ts';
import { createReportServices } from '#main/service/reports/report-channel.ts';

/** The engine stands below the subsystems whose help it needs, so it gets them here. */
export function plugInDocumentServices(): void {
  plugInPipelineServices({
    text: {
      normalizeForMatch,
      resolveOverlappingNameMatches,
      applyAddressLabelAnchors,
      normalizeNumericConfusables,
      normalizeForMatching,
    },
    canonical: {
      buildPdfPageMappingIndex,
      findPdfPageIndexForOffset,
      generateDefaultBboxForPage,
      transformPointFromRotatedToOriginal,
      saveSidecar: CanonicalDocumentBuilder.save,
      summarizeSidecar: CanonicalDocumentBuilder.summarize,
      docxSidecarToSourceDocumentChecked: async (input) => {
        const adapter = await import('#main/canonical/docx-adapter.ts');
        return adapter.docxSidecarToSourceDocumentChecked(input);
      },
    },
    office: createOfficeServices(),
    markdown: {
      readScanText: async (fileName, bytes) => (await readMarkdownDocument(fileName, bytes)).scanText,
    },
    reports: createReportServices(),
  });
}
