import { normalizeForMatch } from '../canonical/normalize-for-match.ts';
import { CanonicalDocumentBuilder } from '../canonical/sidecar-builder.ts';
import {
  applyAddressLabelAnchors,
  resolveOverlappingNameMatches,
} from '../canonical/tables/table-text-reconcile.ts';
import {
  buildPdfPageMappingIndex,
  findPdfPageIndexForOffset,
  generateDefaultBboxForPage,
  normalizeForMatching,
  normalizeNumericConfusables,
  transformPointFromRotatedToOriginal,
} from '../canonical/tables/text-utilities.ts';
import { plugInPipelineServices } from '../engine/pipeline-services.ts';
import { readMarkdownDocument } from '../markdown/markdown-thread.ts';
import { createOfficeServices } from '../office/office-services.ts';
import { createReportServices } from '../service/reports/report-channel.ts';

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
        const adapter = await import('../canonical/docx-adapter.ts');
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
