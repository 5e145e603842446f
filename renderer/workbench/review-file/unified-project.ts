// Turns unified mode on again for an opened project, with the tokens that it was saved with.

import { useProjectModeStore } from '#renderer/project/pseudonyms/project-mode.ts';
import type { ProjectModeSnapshot } from '#shared/workspace/pseudonyms.ts';
import type { BatchItem } from '../documents/batch-item.ts';
import { useMappingSync } from '../unified/mapping-sync.ts';

/** 【姓名001】 */
const AUTOMATIC_TOKEN = /^【\D+\d{3}】$/;

/** The documents are listed already. Their drafts show the project's tokens when this resolves. */
export async function restoreUnifiedProject(
  record: ProjectModeSnapshot | null,
  items: readonly BatchItem[],
): Promise<void> {
  const project = useProjectModeStore();
  project.applySnapshot(record);
  if (!record || !project.isUnifiedMode) return;
  adoptEarlierTokens(record, items);
  await useMappingSync().rebuildUnifiedMapping();
}

/** Earlier releases did not keep apart which tokens the user had chosen, and for which documents. */
function adoptEarlierTokens(record: ProjectModeSnapshot, items: readonly BatchItem[]): void {
  const project = useProjectModeStore();
  const { sharedMapping, defaultMapping, customMapping, customConsumers, fileOverrides } = record;
  if (!defaultMapping && !customMapping) {
    for (const { id, reviewDraft } of items) {
      if (!reviewDraft?.enablePseudonymization) continue;
      const { pseudonymStyle, pseudonymEntries } = reviewDraft;
      const used = pseudonymEntries.filter(
        ({ action }) => pseudonymStyle !== 'selective' || action === 'pseudonym',
      );
      for (const { key, currentValue } of used)
        project.adoptLegacyCustomToken(key, project.sharedMapping.get(key) ?? currentValue);
      const keys = used.map(({ key }) => key);
      project.setDocumentPseudonymStyle(id, pseudonymStyle, keys);
    }
  }
  if (!customMapping) {
    for (const [key, token] of sharedMapping)
      if (!AUTOMATIC_TOKEN.test(token.trim())) project.adoptLegacyCustomToken(key, token);
  }
  if (!customConsumers) {
    for (const { documentId } of fileOverrides) project.setDocumentPseudonymStyle(documentId, 'custom');
  }
}
