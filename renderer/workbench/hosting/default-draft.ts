import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import type { BatchItem, ReviewDraft } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { resolveItemProfile } from '../documents/profile-in-force.ts';
import { DOCUMENT_KINDS } from '../kinds/document-kinds.ts';
import { draftDefaultsOf } from '../kinds/draft-defaults.ts';

/** Without pseudonyms: the view draws them, and the export does for a document that was never opened. */
export function defaultReviewDraft(item: BatchItem): ReviewDraft {
  const defaults = draftDefaultsOf(item.fileKind, resolveItemProfile(), {
    isBatch: useDocuments().isBatch,
    inheritsPseudonyms: inheritedPseudonymRegistry.enabled,
  });
  return DOCUMENT_KINDS[item.fileKind].emptyDraft(item, defaults);
}
