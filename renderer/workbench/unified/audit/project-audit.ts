// Where one text stands in all documents, and which of its places no finding covers.
import type { AuditedPlace, PlaceCoverage } from '../../kinds/audit/document-audit.ts';

export type AuditCoverage = PlaceCoverage;

export type ProjectAuditMatch = AuditedPlace & { fileId: string; fileName: string };

/** A document that could not be searched, or not in full. */
export interface SkippedDocument {
  fileId: string;
  fileName: string;
  reason: string;
}

export interface DocumentAuditSummary {
  fileId: string;
  fileName: string;
  total: number;
  same: number;
  other: number;
  missed: number;
}

export interface ProjectAuditResult {
  text: string;
  type: string;
  totalCount: number;
  sameTypeCount: number;
  otherTypeMatches: ProjectAuditMatch[];
  uncoveredMatches: ProjectAuditMatch[];
  skippedFiles: SkippedDocument[];
  /** Of each document that has the text, in the order of the list. */
  fileSummaries: DocumentAuditSummary[];
  matches: ProjectAuditMatch[];
}

/** What the project panel shows of a check. */
export interface ProjectAuditPayload {
  /** The row that is checked. */
  key: string;
  /** Grows with every check. */
  nonce: number;
  loading: boolean;
  submitting: boolean;
  rows: Pick<DocumentAuditSummary, 'fileId' | 'fileName' | 'missed'>[];
}

/** By file name. */
export function projectAuditRows({ fileSummaries }: ProjectAuditResult): ProjectAuditPayload['rows'] {
  return fileSummaries
    .map(({ fileId, fileName, missed }) => ({ fileId, fileName, missed }))
    .sort((a, b) => a.fileName.localeCompare(b.fileName, 'zh-Hans-CN'));
}

/** Rejects with an abort error when the signal ends it. */
export async function auditEntityAcrossProject(
  _text: string,
  _type: string,
  _signal?: AbortSignal,
): Promise<ProjectAuditResult> {
  throw new Error('in progress');
}
