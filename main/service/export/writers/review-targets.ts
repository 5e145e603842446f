import type { MarkdownReviewTarget } from '#bridge/contract/export.ts';
import type { PIIMatch } from '#shared/entities/pii-match.ts';

type ReviewedMatch = PIIMatch & { id?: unknown; startOffset?: number; endOffset?: number };

/** The matches that stopped an export, for the page to show. */
export function reviewTargetsOf(
  matches: readonly PIIMatch[],
  operationIds: readonly string[],
): MarkdownReviewTarget[] {
  const wanted = new Set(operationIds);
  return (matches as readonly ReviewedMatch[]).flatMap((match, index) => {
    const entityId = match.id ? String(match.id) : `${match.type || 'entity'}:${index}`;
    if (!wanted.has(entityId)) return [];
    const start = match.position?.start ?? match.startOffset ?? -1;
    const end = match.position?.end ?? match.endOffset ?? -1;
    return [
      {
        entityId,
        ...(match.pageNumber! > 0 && { pageNumber: match.pageNumber }),
        ...(start >= 0 && { start }),
        ...(end > start && start >= 0 && { end }),
      },
    ];
  });
}
