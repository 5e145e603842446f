// What is stored of a document whatever its kind. Each fact stands in both functions: what only one of them knows is
// forgotten when the review is opened again.

import type { WorkspaceDocument } from '#shared/workspace/documents.ts';
import type { BatchItem } from '../documents/batch-item.ts';

/** Lists that are empty are left out, as earlier versions did that have none of them. */
const listed = <Entry>(entries: Iterable<Entry>) => {
  const list = [...entries];
  return list.length > 0 ? list : undefined;
};

export function storeFacts(item: BatchItem, { detection, exportState }: WorkspaceDocument): void {
  detection.searchedTypes = item.searchedTypes ? [...item.searchedTypes] : undefined;
  detection.missingRulePacks = listed(item.missingRulePacks);
  detection.hasOnlyRules = item.hasOnlyRules || undefined;
  exportState.issuedPseudonyms = listed(item.issuedPseudonyms);
  exportState.keptReadable = listed(item.keptReadable);
}

export function takeFacts(item: BatchItem, { detection, exportState }: WorkspaceDocument): void {
  item.searchedTypes = detection.searchedTypes ?? null;
  item.missingRulePacks = detection.missingRulePacks ?? [];
  item.hasOnlyRules = detection.hasOnlyRules ?? false;
  item.issuedPseudonyms = exportState.issuedPseudonyms ?? [];
  item.keptReadable = new Set(exportState.keptReadable);
  item.pseudonymTableName = exportState.pseudonymTableName || item.pseudonymTableName;
}
