// A document may leave as text too: as Markdown, which people hand to an AI tool, and a PDF also as a Word file.

import type { DesensitizationApplyRequest, ReviewInputSnapshot } from '#bridge/contract/export.ts';
import { sha256 } from '#renderer/shell/sha256.ts';
import type { BatchItem } from '#renderer/workbench/documents/batch-item.ts';

export type CopyFormat = 'docx' | 'markdown';

export const COPY_FORMATS: Readonly<Record<CopyFormat, { name: string; extension: string }>> = {
  docx: { name: 'Word 文档', extension: 'docx' },
  markdown: { name: 'Markdown', extension: 'md' },
};

export function copyRequestFields(
  { canonicalDocument }: BatchItem,
  copy: CopyFormat,
): Partial<DesensitizationApplyRequest> {
  return {
    ...(copy === 'docx' ? { _exportAsDocx: true } : { _exportAsMarkdown: true }),
    ...(canonicalDocument && { reviewCanonicalDocument: canonicalDocument }),
  };
}

/** The back end takes the same fingerprints, and writes no Markdown from anything but what was reviewed. */
export async function reviewSnapshotOf(request: DesensitizationApplyRequest): Promise<ReviewInputSnapshot> {
  const {
    sourceRef,
    reviewDocumentText = '',
    reviewCanonicalDocument,
    pageRotations,
    deletedPageNumbers,
  } = request;
  const [textSha256, canonicalSha256, scopeSha256] = await Promise.all(
    [
      reviewDocumentText,
      JSON.stringify(reviewCanonicalDocument ?? null),
      JSON.stringify([pageRotations ?? null, deletedPageNumbers ?? []]),
    ].map(sha256),
  );
  return { version: 1, sourceRefId: sourceRef.id, textSha256, canonicalSha256, scopeSha256 };
}
