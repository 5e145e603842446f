// Whom the documents of a project mean by a short name: 晨曦公司 is one company here and another there.

import {
  canonicalKeyOf,
  type FileRegistration,
  type ProjectPseudonyms,
  typeOfKey,
} from './project-pseudonyms.ts';

/** Without `fullKeys` it says nothing any more. */
export function noteFullKeys(
  { fullKeysByDocument }: ProjectPseudonyms,
  documentId: string,
  earlier: FileRegistration | undefined,
  fullKeys: ReadonlyMap<string, string> = new Map(),
): void {
  for (const key of earlier?.fullKeys?.keys() ?? []) {
    const documents = fullKeysByDocument.get(key);
    if (documents?.delete(documentId) && documents.size === 0) fullKeysByDocument.delete(key);
  }
  for (const [key, fullKey] of fullKeys) {
    const documents = fullKeysByDocument.get(key) ?? new Map<string, string>();
    fullKeysByDocument.set(key, documents.set(documentId, fullKey));
  }
}

/** Then a document that doesn't say whom it means may mean any of them. */
export function meansSeveral(project: ProjectPseudonyms, key: string): boolean {
  const fullKeys = [...(project.fullKeysByDocument.get(key)?.values() ?? [])];
  const companies = fullKeys.filter((fullKey) => typeOfKey(fullKey) === 'org_name');
  if (companies.length === 0) return project.entityOccurrences.hasSeveralWholeNames(key);
  return new Set(companies.map((each) => (each === key ? key : canonicalKeyOf(project, each)))).size > 1;
}
