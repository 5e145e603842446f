import type { UnmaskedFinding } from '#shared/docx/masking-run.ts';
import type { Failure } from './envelope.ts';

/** What the page keeps of a processed file. Reports read the fields that are named here. */
export interface FileResult {
  fileName?: string;
  fileType?: string;
  success?: boolean;
  matches?: { type?: string; [field: string]: unknown }[];
  /** Of the export, in milliseconds. */
  processingTime?: number;
  /** Of the recognition in this session. */
  recognitionTime?: number;
  ocr_similarity?: number;
  /** Pictures in the output that nobody has looked at. */
  uncheckedImages?: number;
  /** As the export answered them. A file with any is reported as no success. */
  unmaskedFindings?: UnmaskedFinding[];
  /** What the report makes of them: their number, without their texts. */
  unmaskedCount?: number;
  /** What nobody has examined, in the words of the result dialog, which quote no document. */
  openPoints?: string[];
  /** Places that the user wanted to leave readable. */
  leftReadable?: number;
  /** Written by the export. A report holds their names and digests in place of them. */
  outputPaths?: string[];
  outputs?: { name: string; sha256: string }[];
}

export interface ReportMeta {
  engine_version?: string;
  ruleset_hash?: string;
  ocr_sample_rate?: number;
  ocr_similarity_threshold?: number;
  copy_export_test?: string;
  page_continuity_check?: string;
  network_out_bytes?: number;
  /** Since the application was started. */
  network_requests?: number;
  network_requests_blocked?: number;
  elapsed_seconds?: number;
  manual_ops_count?: number;
  restricted_pdf_detected?: boolean;
  restricted_pdf_handling_strategy?: string;
  restricted_pdf_reason?: string;
  dpi_used?: number;
  source_checksum_sha256?: string;
  output_checksum_sha256?: string;
  pages_total?: number;
  pages_processed?: number;
  signature_seal_count?: number;
  qr_detector_version?: string;
  ocr_similarity_measured?: number;
}

export interface DesensitizationReport {
  report_id: string;
  /** ISO 8601, as UTC. */
  timestamp: string;
  meta: ReportMeta;
  summary: {
    total_files: number;
    successful_files: number;
    failed_files: number;
    /** Of the successful ones, those with open points. */
    files_to_check: number;
    total_matches: number;
    by_type: Record<string, number>;
  };
  files: FileResult[];
  rules_applied: string[];
  zero_upload_guarantee: true;
}

export interface ReportRequests {
  'desensitization:generate-reports'(request: {
    results: FileResult[];
    outputDir: string;
    /** What the documents were searched for, in the user's words. */
    enabledRules?: string[];
  }): { success: true; report: DesensitizationReport; outputDir: string } | Failure;
}
