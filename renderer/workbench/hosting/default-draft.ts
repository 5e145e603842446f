import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import { inheritedPseudonymRegistry } from '#renderer/review/model/decisions/inherited-pseudonyms.ts';
import type { BatchItem, ReviewDraft } from '../documents/batch-item.ts';
import { useDocuments } from '../documents/documents.ts';
import { exportModeFlags } from '../documents/export-modes.ts';
import { starsBlockedBy } from '../job/export-mode.ts';
import { resolveItemProfile } from '../job/profile-in-force.ts';
import { DOCUMENT_KINDS } from '../kinds/document-kinds.ts';
import { type DraftDefaults, draftDefaultsOf } from '../kinds/draft-defaults.ts';

export function draftDefaultsFor(item: BatchItem): DraftDefaults {
  const defaults = draftDefaultsOf(item.fileKind, resolveItemProfile(item), {
    isBatch: useDocuments().isBatch,
    inheritsPseudonyms: inheritedPseudonymRegistry.enabled,
  });
  // In unified mode all documents share their pseudonyms, and some copies must be restored, whatever the profile says.
  const lacksPseudonyms = useProjectModeStore().isUnifiedMode && !exportModeFlags(defaults.mode).pseudonym;
  return lacksPseudonyms || starsBlockedBy(item) ? { ...defaults, mode: 'custom_pseudonym' } : defaults;
}

/** Without pseudonyms: the view draws them, and the export does for a document that was never opened. */
export function defaultReviewDraft(item: BatchItem): ReviewDraft {
  return DOCUMENT_KINDS[item.fileKind].emptyDraft(item, draftDefaultsFor(item));
}
