// Every failure of an export reaches the user with a well-formed code, whoever raised it.

// EACCES, PSEUDONYM_REVIEW_CHANGED
const WELL_FORMED = /^[A-Z][A-Z0-9_]{2,63}$/;
/** Well-formed, but it says nothing. */
const UNCLASSIFIED = 'UNKNOWN';

export interface ExportErrorCode {
  errorCode: string;
  unclassifiedCode?: string;
}

export interface ExportError extends Error {
  code: string;
  unclassifiedCode?: string;
  /** What the export was doing. */
  exportStage: string;
}

export function asGateCode(value: unknown): string | undefined {
  return typeof value === 'string' && WELL_FORMED.test(value) ? value : undefined;
}

export function normalizeExportErrorCode(value: unknown): ExportErrorCode {
  const code = asGateCode(value);
  if (code === UNCLASSIFIED) return { errorCode: 'EXPORT_FAILED', unclassifiedCode: code };
  return { errorCode: code ?? 'EXPORT_FAILED' };
}

/** Stamps a failure where it is still known what was going on. */
export function attachExportErrorCode(error: unknown, defaultCode: string, stage: string): ExportError {
  const stamped = (error instanceof Error ? error : new Error('文件处理未能完成')) as ExportError;
  const own = asGateCode(stamped.code);
  stamped.code = own && own !== UNCLASSIFIED ? own : defaultCode;
  stamped.unclassifiedCode = own === UNCLASSIFIED ? own : undefined;
  stamped.exportStage ||= stage;
  return stamped;
}
