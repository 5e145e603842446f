// What the export of a document as Markdown needs of the conversion.
import type { MarkdownExportReport } from '#bridge/contract/export.ts';
import type {
  MarkdownCandidateFailure,
  MarkdownExportRequest,
  MarkdownExportResult,
} from '#main/markdown/copy/records/export-request.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';
import type { CanonicalDocumentSidecar } from '#shared/pdf/canonical-sidecar.ts';

export interface MarkdownConverter {
  export(request: MarkdownExportRequest): Promise<MarkdownExportResult>;
  normalizeReviewedMatchCoordinates(
    matches: readonly PIIMatch[],
    text: string,
    document: CanonicalDocumentSidecar | undefined,
  ): PIIMatch[];
  markdownFailureReport(failures: readonly MarkdownCandidateFailure[]): MarkdownExportReport;
  markdownWriteFailureReport(options: { beforeConversion: boolean }): MarkdownExportReport;
}
