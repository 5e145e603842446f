// Turns places that a check has found uncovered into findings.

import { useDocuments } from '#renderer/workbench/documents/documents.ts';
import { kindOf } from '#renderer/workbench/kinds/document-kinds.ts';
import { groupBy } from '#shared/group-by.ts';
import { useMappingSync } from '../mapping-sync.ts';
import { applyEdit, isReviewed, wantedTextOf } from './document-edits.ts';
import type { ProjectAuditMatch } from './project-audit.ts';

/** Answers how many findings were added: a place that is covered meanwhile gets none. */
export async function addAuditMatches(
  matches: readonly ProjectAuditMatch[],
  text: string,
  type: string,
): Promise<number> {
  const documents = useDocuments();
  const wanted = wantedTextOf({ text, type });
  if (!wanted.text) return 0;
  let count = 0;
  for (const [fileId, places] of groupBy(matches, (match) => match.fileId)) {
    const item = documents.findItemById(fileId);
    if (!isReviewed(item)) continue;
    // The caller checks again, and then finds what is still missing in a document that could not be read.
    const addition = await kindOf(item)
      .audit.prepareAddition(item, { ...wanted, places, origin: 'audit' })
      .catch(() => null);
    if (addition && documents.findItemById(fileId) === item)
      count += applyEdit(item, (draft) => addition.addTo(draft));
  }
  if (count > 0) await useMappingSync().rebuildUnifiedMapping();
  return count;
}
