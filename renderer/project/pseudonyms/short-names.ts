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

const companiesCalled = ({ fullKeysByDocument }: ProjectPseudonyms, key: string) =>
  [...(fullKeysByDocument.get(key)?.values() ?? [])].filter((fullKey) => typeOfKey(fullKey) === 'org_name');

/** Whether some file has left with its token. */
export function hasLeft(project: ProjectPseudonyms, key: string): boolean {
  const token = project.defaultMapping.get(canonicalKeyOf(project, key));
  return token !== undefined && project.reservedTokens.has(token);
}

/**
 * Whom other documents name in full. Where one explains a company's short name, that counts, and not how names look. Two
 * that have left under two tokens stay two.
 */
export function wholeNameOf(project: ProjectPseudonyms, key: string): string | undefined {
  if (companiesCalled(project, key).length > 0) return undefined;
  const whole = project.entityOccurrences.wholeNameOf(key);
  const isOne = !whole || canonicalKeyOf(project, whole) === canonicalKeyOf(project, key);
  return isOne || !hasLeft(project, key) || !hasLeft(project, whole) ? whole : undefined;
}

/** Then a document that doesn't say whom it means may mean any of them. */
export function meansSeveral(project: ProjectPseudonyms, key: string): boolean {
  const companies = companiesCalled(project, key);
  if (companies.length === 0) return project.entityOccurrences.hasSeveralWholeNames(key);
  return new Set(companies.map((each) => (each === key ? key : canonicalKeyOf(project, each)))).size > 1;
}
