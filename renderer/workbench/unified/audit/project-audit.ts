// Where one text stands in all documents, and which of its places no finding covers.

import type { ProjectPanelAudit } from '#renderer/project/panel/panel-contract.ts';
import { yieldToPage } from '#renderer/shell/yield-to-page.ts';
import { sourcePathOf } from '#renderer/workbench/documents/batch-item.ts';
import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { useActiveReview } from '#renderer/workbench/hosting/active-review.ts';
import type { AuditedPlace } from '#renderer/workbench/kinds/audit/document-audit.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { throwIfAborted } from '#shared/abort-error.ts';
import { comparePinyin } from '#shared/pinyin-order.ts';
import { isReviewed, wantedTextOf } from './document-edits.ts';

export type ProjectAuditMatch = AuditedPlace & { fileId: string; fileName: string };

/** A document that could not be searched, or not in full. */
interface SkippedDocument {
  fileId: string;
  fileName: string;
  reason: string;
}

export interface ProjectAuditResult {
  text: string;
  type: string;
  uncoveredMatches: ProjectAuditMatch[];
  skippedFiles: SkippedDocument[];
  /** Of each document that has the text, in the order of the list. */
  fileSummaries: ProjectPanelAudit['rows'];
  matches: ProjectAuditMatch[];
}

/** By file name. */
export function projectAuditRows({ fileSummaries }: ProjectAuditResult): ProjectPanelAudit['rows'] {
  return fileSummaries.toSorted((a, b) => comparePinyin(a.fileName, b.fileName));
}

/** Rejects with an abort error when the signal ends it. */
export async function auditEntityAcrossProject(
  text: string,
  type: string,
  signal?: AbortSignal,
): Promise<ProjectAuditResult> {
  const wanted = wantedTextOf({ text, type });
  const matches: ProjectAuditMatch[] = [];
  const skippedFiles: SkippedDocument[] = [];
  const fileSummaries: ProjectPanelAudit['rows'][number][] = [];
  useActiveReview().syncActiveReviewIntoItem();
  for (const item of useDocuments().batchItems) {
    await yieldToPage();
    throwIfAborted(signal);
    const file = { fileId: item.id, fileName: sourcePathOf(item) };
    if (!isReviewed(item)) {
      skippedFiles.push({ ...file, reason: '文件尚未识别完成' });
      continue;
    }
    const { places, gaps } = await kindOf(item).audit.find(item, item.reviewDraft, wanted, signal);
    skippedFiles.push(...gaps.map((reason) => ({ ...file, reason })));
    if (places.length === 0) continue;
    fileSummaries.push({ ...file, missed: places.filter(({ covering }) => !covering).length });
    matches.push(...places.map((place) => ({ ...place, ...file })));
  }
  return {
    ...wanted,
    uncoveredMatches: matches.filter(({ covering }) => !covering),
    skippedFiles,
    fileSummaries,
    matches,
  };
}
