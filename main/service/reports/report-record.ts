import type { DesensitizationReport, FileResult, ReportMeta } from '#bridge/contract/reports.ts';
import { countUnmasked } from '#shared/docx/unmasked.ts';

/** ds-20261221T18304: the date, the hour, the minute and the tens of the seconds, as UTC. */
function reportId(timestamp: string): string {
  return `ds-${timestamp.replace(/[-:]/g, '').slice(0, 14)}`;
}

/** A file in which a confirmed finding still stands was written, but it is no success. */
function judged(result: FileResult): FileResult {
  const unmaskedCount = countUnmasked(result);
  return unmaskedCount > 0 ? { ...result, success: false, unmaskedCount } : result;
}

/** Callers that know no open points may still name pictures. */
export function openPointsOf({ openPoints, uncheckedImages }: FileResult): readonly string[] {
  return openPoints ?? (uncheckedImages ? [`${uncheckedImages} 张图片未经检查`] : []);
}

export function generateReport(
  given: FileResult[],
  meta: ReportMeta = {},
  enabledRules: readonly string[] = [],
): DesensitizationReport {
  const results = given.map(judged);
  const timestamp = new Date().toISOString();
  const successful = results.filter(({ success }) => success === true);
  const matches = results.flatMap((result) => result.matches ?? []);
  const counts = new Map<string, number>();
  for (const { type = 'other' } of matches) counts.set(type, (counts.get(type) ?? 0) + 1);
  return {
    report_id: reportId(timestamp),
    timestamp,
    meta: {
      engine_version: meta.engine_version,
      ruleset_hash: meta.ruleset_hash,
      ocr_sample_rate: meta.ocr_sample_rate,
      ocr_similarity_threshold: meta.ocr_similarity_threshold,
      copy_export_test: meta.copy_export_test,
      page_continuity_check: meta.page_continuity_check,
      network_out_bytes: meta.network_out_bytes,
      network_requests: meta.network_requests,
      network_requests_blocked: meta.network_requests_blocked,
      elapsed_seconds: meta.elapsed_seconds,
      manual_ops_count: meta.manual_ops_count,
      restricted_pdf_detected: meta.restricted_pdf_detected,
      restricted_pdf_handling_strategy: meta.restricted_pdf_handling_strategy,
      restricted_pdf_reason: meta.restricted_pdf_reason,
      dpi_used: meta.dpi_used,
      source_checksum_sha256: meta.source_checksum_sha256,
      output_checksum_sha256: meta.output_checksum_sha256,
      pages_total: meta.pages_total,
      pages_processed: meta.pages_processed,
      signature_seal_count: meta.signature_seal_count,
      qr_detector_version: meta.qr_detector_version,
      ...(meta.ocr_similarity_measured === undefined
        ? {}
        : { ocr_similarity_measured: meta.ocr_similarity_measured }),
    },
    summary: {
      total_files: results.length,
      successful_files: successful.length,
      failed_files: results.length - successful.length,
      files_to_check: successful.filter((file) => openPointsOf(file).length > 0).length,
      total_matches: matches.length,
      by_type: Object.fromEntries(counts),
    },
    files: results,
    rules_applied: [...enabledRules],
    zero_upload_guarantee: true,
  };
}

/**
 * The report as it is stored. It lies beside the masked documents and goes where they go, so of the results it
 * keeps what was done, and nothing that the masking hides.
 */
export function withoutDocumentTexts(report: DesensitizationReport): DesensitizationReport {
  const files = report.files.map(
    ({
      fileName,
      fileType,
      success,
      processingTime,
      recognitionTime,
      ocr_similarity,
      uncheckedImages,
      unmaskedCount,
      openPoints,
      leftReadable,
      outputs,
      matches,
    }): FileResult => ({
      fileName,
      fileType,
      success,
      processingTime,
      recognitionTime,
      ocr_similarity,
      uncheckedImages,
      unmaskedCount,
      openPoints,
      leftReadable,
      outputs,
      matches: matches?.map(({ type, masked, pageNumber, confidence }) => ({
        type,
        masked,
        pageNumber,
        confidence,
      })),
    }),
  );
  return { ...report, files };
}
